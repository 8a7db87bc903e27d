/*
 * Shows a web view in a popup window near the pointer and calls back when it has gone unused. GDK
 * gives positions in pixels before scaling while the placement arithmetic wants the screen's own,
 * so showing the window converts there and back. If there is a callback, showing also starts a
 * timer, which each event in the visible view restarts; hiding or destroying the window stops it.
 */
#include "windows/tray/tray_window.h"

#include <gtk/gtk.h>

#include <utility>

#include "base/product.h"
#include "windows/web/monitors.h"

namespace quillvox::windows {
namespace {

constexpr int kCornerRadius = 23;
constexpr unsigned kIsUnused = 5;  // seconds

GdkPoint pointer_position(GdkDisplay* display) {
  GdkPoint at{};
  GdkDevice* pointer = gdk_seat_get_pointer(gdk_display_get_default_seat(display));
  gdk_device_get_position(pointer, nullptr, &at.x, &at.y);
  return at;
}

// Works without a compositor, too.
void round_corners(GtkWidget* window, int width, int height) {
  cairo_surface_t* shape = cairo_image_surface_create(CAIRO_FORMAT_A8, width, height);
  cairo_t* canvas = cairo_create(shape);
  // Angles grow clockwise, as y points down: the arcs go bottom right, bottom left, top left, top
  // right. Cairo joins each to the next with a straight line.
  for (int corner = 0; corner < 4; corner++) {
    cairo_arc(canvas, corner == 0 || corner == 3 ? width - kCornerRadius : kCornerRadius,
              corner < 2 ? height - kCornerRadius : kCornerRadius, kCornerRadius, corner * G_PI / 2,
              (corner + 1) * G_PI / 2);
  }
  cairo_fill(canvas);
  cairo_destroy(canvas);
  cairo_region_t* region = gdk_cairo_region_create_from_surface(shape);
  gtk_widget_shape_combine_region(window, region);
  cairo_region_destroy(region);
  cairo_surface_destroy(shape);
}

}  // namespace

TrayWindow::TrayWindow(WebHost& host, std::function<void()> unused)
    : unused_(std::move(unused)), window_(gtk_window_new(GTK_WINDOW_POPUP)) {
  gtk_window_set_accept_focus(GTK_WINDOW(window_), FALSE);
  GtkWidget* view =
      host.open(base::kTrayWindow, base::kTrayPage, DrawnBy::Processor, base::kMainWindow);
  gtk_container_add(GTK_CONTAINER(window_), view);
  gtk_widget_show(view);
  if (!unused_) return;
  // FALSE leaves the event to the view itself. One that arrives while the window is hidden must
  // not start the timer.
  auto used = +[](TrayWindow* self, GdkEvent*) -> gboolean {
    if (gtk_widget_get_visible(self->window_)) self->await_use();
    return FALSE;
  };
  g_signal_connect_swapped(view, "event", G_CALLBACK(used), this);
}

void TrayWindow::await_use() {
  stop_awaiting();
  auto is_unused = +[](TrayWindow* self) -> gboolean {
    // Cleared before the callback, which may hide the window or show it again: stop_awaiting then
    // leaves this running source alone, and a new timer's number isn't overwritten.
    self->timer_ = 0;
    self->unused_();
    return G_SOURCE_REMOVE;
  };
  timer_ = g_timeout_add_seconds(kIsUnused, G_SOURCE_FUNC(is_unused), this);
}

void TrayWindow::stop_awaiting() {
  if (timer_) g_source_remove(std::exchange(timer_, 0));
}

TrayWindow::~TrayWindow() {
  stop_awaiting();
  gtk_widget_destroy(window_);
}

void TrayWindow::set_title(const std::string& title) {
  gtk_window_set_title(GTK_WINDOW(window_), title.c_str());
}

void TrayWindow::show_at_pointer() {
  GdkDisplay* display = gtk_widget_get_display(window_);
  const GdkPoint at = pointer_position(display);
  const Monitor monitor = describe_monitor(gdk_display_get_monitor_at_point(display, at.x, at.y));
  const int scale = int(monitor.scale);
  // With scale 2, a pointer that GDK reports at (900, 500) counts as (1800, 1000) here, and a
  // place 760 wide becomes 380 for GTK.
  const Rectangle place = place_tray_window(at.x * scale, at.y * scale, monitor,
                                            text_scale(gtk_widget_get_screen(window_)));
  const int width = place.width / scale, height = place.height / scale;
  gtk_window_resize(GTK_WINDOW(window_), width, height);
  gtk_window_move(GTK_WINDOW(window_), place.x / scale, place.y / scale);
  gtk_widget_show(window_);
  round_corners(window_, width, height);
  gdk_window_raise(gtk_widget_get_window(window_));
  if (unused_) await_use();
}

void TrayWindow::hide() {
  stop_awaiting();
  gtk_widget_hide(window_);
}

bool TrayWindow::is_under_pointer() const {
  const GdkPoint at = pointer_position(gtk_widget_get_display(window_));
  int x = 0, y = 0, width = 0, height = 0;
  gtk_window_get_position(GTK_WINDOW(window_), &x, &y);
  gtk_window_get_size(GTK_WINDOW(window_), &width, &height);
  // The right and bottom edges are exclusive: at x 100 with width 380, 479 is inside and 480
  // isn't.
  return at.x >= x && at.y >= y && at.x < x + width && at.y < y + height;
}

}  // namespace quillvox::windows
