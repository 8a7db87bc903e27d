/*
 * Keeps a GTK popup with a WebKit page mapped all the time and only moves it: into its place and
 * to the top when shown, far off and to the bottom when hidden. Rectangles come in the pixels of X
 * and are divided by GTK's scale factor before they are kept. The window has two separate shapes.
 * The input shape follows set_click_through() and the rectangle from place(). The bounding shape
 * matters only where the window can't be transparent: the page then sends its outline, which waits
 * for the next drawing and is cut out through a separate X connection.
 */
#include "windows/indicator/indicator_window.h"

#include <gdk/gdkx.h>
#include <gtk/gtk.h>
#include <webkit2/webkit2.h>
#include <xcb/xfixes.h>

#include <cmath>
#include <cstdlib>
#include <sstream>
#include <string_view>
#include <utility>
#include <vector>

#include "base/log.h"
#include "base/product.h"
#include "system/desktop/active_window.h"
#include "windows/web/monitors.h"

namespace quillvox::windows {
namespace {

// Left of and above everything. The window is never unmapped: a page that can't be seen stops
// drawing, and the next dictation would begin with the last picture of the one before.
constexpr int kOutOfSight = -10000;

// Pieces of the window, each "x y width height radius", as rows of pixels.
std::vector<xcb_rectangle_t> rows_of(const std::string& pieces, double scale) {
  std::vector<xcb_rectangle_t> rows;
  std::istringstream numbers(pieces);
  // Reading ends at the first piece that isn't five whole numbers. An empty text gives no rows,
  // and so a window of which nothing is seen.
  for (int x, y, width, height, radius; numbers >> x >> y >> width >> height >> radius;) {
    for (int* length : {&x, &y, &width, &height, &radius})
      *length = int(std::lround(*length * scale));
    for (int row = 0; row < height; row++) {
      // The distance to the nearer edge serves the top and bottom corners alike, and the half
      // measures from the middle of the pixel row. For "0 0 10 10 5" at scale 1, row 0 has a rise
      // of 4.5, the root of 25 - 20.25 rounds to 2, and the inset is 3: four pixels from x 3. Row
      // 4 has inset 0 and is full.
      const double rise = std::max(0.0, radius - std::min(row, height - 1 - row) - 0.5);
      const int inset =
          radius - int(std::lround(std::sqrt(std::max(0.0, radius * radius - rise * rise))));
      // Nothing is left of such a row, and a negative width would wrap round in the unsigned
      // field.
      if (2 * inset >= width) continue;
      rows.push_back(
          {std::int16_t(x + inset), std::int16_t(y + row), std::uint16_t(width - 2 * inset), 1});
    }
  }
  return rows;
}

// The centre of the window in front, as X counts.
std::optional<std::pair<int, int>> working_point(desktop::X11Connection& x) {
  const xcb_window_t window = desktop::active_window(x).active;
  if (!window) return {};
  // The position in this reply counts from the parent, which may be a frame of the window
  // manager's. Only the size is used, and the centre is translated to the root window.
  auto geometry = x.reply(xcb_get_geometry_reply, xcb_get_geometry(x, window));
  if (!geometry) return {};
  auto centre =
      x.reply(xcb_translate_coordinates_reply,
              xcb_translate_coordinates(x, window, x.root(), std::int16_t((*geometry)->width / 2),
                                        std::int16_t((*geometry)->height / 2)));
  if (!centre) return {};
  return std::pair((*centre)->dst_x, (*centre)->dst_y);
}

// People set this because of their graphics driver. A transparent page is then drawn over its last
// picture.
bool leaves_pictures() {
  const char* setting = std::getenv("WEBKIT_DISABLE_COMPOSITING_MODE");
  return setting && std::string_view(setting) != "0";
}

}  // namespace

// GTK's handlers keep the address of this, so it must stay in one place as long as they are
// connected.
struct IndicatorWindow::State {
  GtkWidget* window = nullptr;
  WebKitWebView* view = nullptr;
  // May hold an error instead. Then no bounding shape is set, and working_monitor() falls back to
  // the primary monitor.
  std::expected<desktop::X11Connection, desktop::X11Error> x = desktop::X11Connection::open();
  Rectangle place;
  Rectangle clicked;  // within it
  bool click_through = true;
  bool visible = false;
  std::function<void()> monitors_changed = [] {};
  std::optional<std::string> outline;  // of what the page draws next
  // Under a page that has yet to draw what comes into sight; without a compositor it would be
  // black.
  GdkRGBA ground{1, 1, 1, 1};
  int scale() const { return gtk_widget_get_scale_factor(window); }

  // Without a compositor a window can't be transparent. It is then cut to what its page shows.
  bool transparent() const {
    // Asked anew each time, because a compositor can start or stop while the program runs.
    return !leaves_pictures() && gdk_screen_is_composited(gtk_widget_get_screen(window));
  }

  // The page answers with its outline when it has to be cut out.
  void dress() {
    // No region means no shape: the window is whole again after it had been cut.
    if (transparent()) set_shape(XCB_NONE);
    webkit_web_view_evaluate_javascript(view,
                                        transparent()
                                            ? "delete document.documentElement.dataset.surface"
                                            : "document.documentElement.dataset.surface = 'panel'",
                                        -1, nullptr, nullptr, nullptr, nullptr, nullptr);
  }

  void cut_out(const std::string& pieces) {
    // An outline that was still waiting when a compositor started must not cut the window again.
    if (transparent() || !x) return;
    const double larger = windows::text_scale(gtk_widget_get_screen(window));  // the page is
    // From the page's lengths to X's pixels: at a scale factor of 2 and a text scale of 1.25, a
    // length of 100 becomes 250.
    const auto rows = rows_of(pieces, scale() * larger);
    const xcb_xfixes_region_t region = xcb_generate_id(*x);
    xcb_xfixes_create_region(*x, region, std::uint32_t(rows.size()), rows.data());
    set_shape(region);
    // The window keeps its shape without the region.
    xcb_xfixes_destroy_region(*x, region);
    x->synchronize();
    gtk_widget_queue_draw(window);
  }

  // Not through GDK, which would draw each row by itself from then on, and miss some.
  void set_shape(xcb_xfixes_region_t region) {
    if (!x) return;
    // Needs a realized window, so the constructor realizes it before the first cut.
    const auto id = xcb_window_t(gdk_x11_window_get_xid(gtk_widget_get_window(window)));
    xcb_xfixes_set_window_shape_region(*x, id, XCB_SHAPE_SK_BOUNDING, 0, 0, region);
    xcb_flush(*x);
  }
};

IndicatorWindow::IndicatorWindow(WebHost& host) : state_(std::make_unique<State>()) {
  State& state = *state_;
  if (state.x)  // the server wants to be asked before the first use
    state.x->reply(xcb_xfixes_query_version_reply, xcb_xfixes_query_version(*state.x, 5, 0));
  // A popup stands outside the window manager, which could give it the focus or put it below.
  state.window = gtk_window_new(GTK_WINDOW_POPUP);
  GtkWindow* window = GTK_WINDOW(state.window);
  gtk_window_set_title(window, "Recording");
  gtk_window_set_accept_focus(window, FALSE);
  gtk_window_set_focus_on_map(window, FALSE);
  GdkScreen* screen = gtk_widget_get_screen(state.window);
  if (GdkVisual* transparent = gdk_screen_get_rgba_visual(screen))
    gtk_widget_set_visual(state.window, transparent);
  // Keeps GTK from painting the theme's background; the handler below lays the ground instead.
  gtk_widget_set_app_paintable(state.window, TRUE);
  auto draw = +[](GtkWidget*, cairo_t* drawing, State* self) -> gboolean {
    const GdkRGBA nothing{0, 0, 0, 0};
    gdk_cairo_set_source_rgba(drawing, self->transparent() ? &nothing : &self->ground);
    // Replaces the pixels. Laid over them, a transparent colour would change nothing and the last
    // picture would stay. FALSE lets GTK go on to draw the page on top.
    cairo_set_operator(drawing, CAIRO_OPERATOR_SOURCE);
    cairo_paint(drawing);
    cairo_set_operator(drawing, CAIRO_OPERATOR_OVER);
    return FALSE;
  };
  g_signal_connect(state.window, "draw", G_CALLBACK(draw), &state);

  GtkWidget* view = host.open(base::kIndicatorWindow, base::kIndicatorPage, DrawnBy::GraphicsCard);
  state.view = WEBKIT_WEB_VIEW(view);
  const GdkRGBA nothing{0, 0, 0, 0};
  webkit_web_view_set_background_color(state.view, &nothing);
  WebKitUserContentManager* messages = webkit_web_view_get_user_content_manager(state.view);
  // The first line is the colour of the ground, the second the pieces for rows_of(). A newer
  // outline replaces one that was not drawn yet.
  auto outlined = +[](WebKitUserContentManager*, WebKitJavascriptResult* message, State* self) {
    char* told = jsc_value_to_string(webkit_javascript_result_get_js_value(message));
    std::istringstream lines(told);
    g_free(told);
    std::string colour;
    std::getline(lines, colour);
    std::getline(lines, self->outline.emplace());
    gdk_rgba_parse(&self->ground, colour.c_str());
  };
  // Connected before the handler is registered, so that no message is missed in between.
  g_signal_connect(messages, "script-message-received::outline", G_CALLBACK(outlined), &state);
  webkit_user_content_manager_register_script_message_handler(messages, "outline");
  auto drawn = +[](GtkWidget*, cairo_t*, State* self) -> gboolean {
    // Runs after the page has drawn, so shape and picture change together. The outline is taken
    // out first: cut_out() asks for another drawing, which would otherwise cut again without end.
    if (auto pieces = std::exchange(self->outline, {})) self->cut_out(*pieces);
    return FALSE;
  };
  g_signal_connect_after(view, "draw", G_CALLBACK(drawn), &state);
  gtk_container_add(GTK_CONTAINER(state.window), view);
  gtk_widget_show(view);
  gtk_widget_realize(state.window);
  state.cut_out("");  // until the page shows something

  gtk_window_resize(window, 280, 112);
  // Moved before it is mapped, so that it doesn't flash up on a monitor.
  gtk_window_move(window, kOutOfSight, kOutOfSight);
  gtk_widget_show(state.window);
  gdk_window_lower(gtk_widget_get_window(state.window));

  auto changed = +[](State* self) { self->monitors_changed(); };
  g_signal_connect_swapped(screen, "monitors-changed", G_CALLBACK(changed), &state);
  auto dress = +[](State* self) { self->dress(); };
  g_signal_connect_swapped(screen, "composited-changed", G_CALLBACK(dress), &state);
  // Another size needs another outline, which dress() makes the page send.
  g_signal_connect_swapped(state.window, "size-allocate", G_CALLBACK(dress), &state);
  auto loading = +[](State* self) {
    // What the former page showed is no outline for the one that is loading.
    self->cut_out("");
    self->dress();
  };
  g_signal_connect_swapped(state.view, "load-changed", G_CALLBACK(loading), &state);

  if (!set_click_through(true))
    base::log_diagnostic(base::LogLevel::Error,
                         "Failed to initialize recording overlay click-through");
}

IndicatorWindow::~IndicatorWindow() {
  // The screen outlives this window, and its signals would reach a state that is gone.
  g_signal_handlers_disconnect_by_data(gtk_widget_get_screen(state_->window), state_.get());
  g_signal_handlers_disconnect_by_data(state_->view, state_.get());
  g_signal_handlers_disconnect_by_data(webkit_web_view_get_user_content_manager(state_->view),
                                       state_.get());
  gtk_widget_destroy(state_->window);
}

bool IndicatorWindow::set_click_through(bool on) {
  // Without input shapes the window takes the mouse everywhere, so only a wish for that is
  // fulfilled.
  if (!gdk_display_supports_input_shapes(gtk_widget_get_display(state_->window))) return !on;
  state_->click_through = on;
  const auto& [x, y, width, height] = state_->clicked;
  // A region of no size lets every click through. Passing no region at all would give the mouse
  // the whole window again.
  const cairo_rectangle_int_t clicked{x, y, on ? 0 : width, on ? 0 : height};
  cairo_region_t* region = cairo_region_create_rectangle(&clicked);
  gtk_widget_input_shape_combine_region(state_->window, region);
  cairo_region_destroy(region);
  return true;
}

bool IndicatorWindow::place(const Rectangle& where, const Rectangle& clicked) {
  const int scale = state_->scale();
  // At scale 2 a window of 560 by 224 at 200, 100 becomes 280 by 112 at 100, 50. GTK refuses a
  // size of zero, hence at least 1.
  state_->place = {where.x / scale, where.y / scale, std::max(1, where.width / scale),
                   std::max(1, where.height / scale)};
  // Counted from the window's corner, as an input shape is. The call that follows puts the new
  // rectangle into force without changing whether clicks are taken.
  state_->clicked = {(clicked.x - where.x) / scale, (clicked.y - where.y) / scale,
                     clicked.width / scale, clicked.height / scale};
  (void)set_click_through(state_->click_through);
  gtk_window_resize(GTK_WINDOW(state_->window), state_->place.width, state_->place.height);
  // A hidden window only remembers its place; show() moves it there later.
  return !state_->visible || show();
}

bool IndicatorWindow::show() {
  state_->visible = true;
  gtk_window_move(GTK_WINDOW(state_->window), state_->place.x, state_->place.y);
  gdk_window_raise(gtk_widget_get_window(state_->window));
  return gtk_widget_get_mapped(state_->window);
}

void IndicatorWindow::hide() {
  // Cleared so that a later place() doesn't bring the window back into sight.
  state_->visible = false;
  gtk_window_move(GTK_WINDOW(state_->window), kOutOfSight, kOutOfSight);
  // Below all others it doesn't keep a full-screen program from drawing directly.
  gdk_window_lower(gtk_widget_get_window(state_->window));
}

std::optional<Monitor> IndicatorWindow::working_monitor() {
  GdkDisplay* display = gtk_widget_get_display(state_->window);
  if (state_->x) {
    if (auto point = working_point(*state_->x)) {
      const int scale = state_->scale();
      for (int i = 0; i < gdk_display_get_n_monitors(display); i++) {
        GdkMonitor* monitor = gdk_display_get_monitor(display, i);
        GdkRectangle area;
        gdk_monitor_get_geometry(monitor, &area);
        // X counts in pixels, GDK in scaled units. At scale 2 a centre at 5000 becomes 2500, which
        // is 580 within a monitor that begins at 1920.
        const int x = point->first / scale - area.x, y = point->second / scale - area.y;
        if (x >= 0 && y >= 0 && x < area.width && y < area.height) return describe_monitor(monitor);
      }
    }
  }
  // Reached without a connection, without a window in front, or when its centre lies on no
  // monitor. There may be no primary monitor either, then the first one serves.
  GdkMonitor* monitor = gdk_display_get_primary_monitor(display);
  if (!monitor) monitor = gdk_display_get_monitor(display, 0);
  return monitor ? std::optional(describe_monitor(monitor)) : std::nullopt;
}

std::optional<Monitor> IndicatorWindow::monitor() {
  GdkMonitor* monitor = gdk_display_get_monitor_at_window(gtk_widget_get_display(state_->window),
                                                          gtk_widget_get_window(state_->window));
  return monitor ? std::optional(describe_monitor(monitor)) : std::nullopt;
}

double IndicatorWindow::text_scale() {
  return windows::text_scale(gtk_widget_get_screen(state_->window));
}

void IndicatorWindow::when_monitors_change(std::function<void()> tell) {
  // Replaces the former listener. The signal is connected once, in the constructor, and calls
  // whatever is stored here.
  state_->monitors_changed = std::move(tell);
}

}  // namespace quillvox::windows
