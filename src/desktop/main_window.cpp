#include "desktop/main_window.h"

#include <gdk/gdkx.h>
#include <gtk/gtk.h>

#include <algorithm>
#include <utility>

#include "base/product.h"
#include "desktop/monitors.h"

namespace quillvox::desktop {
namespace {

// Not every window manager fetches a window from a monitor that was taken away.
void bring_into_sight(GtkWindow* window) {
  int x = 0, y = 0, width = 0, height = 0;
  gtk_window_get_position(window, &x, &y);
  gtk_window_get_size(window, &width, &height);
  const GdkPoint centre{x + width / 2, y + height / 2};
  GdkMonitor* nearest = gdk_display_get_monitor_at_point(gtk_widget_get_display(GTK_WIDGET(window)),
                                                         centre.x, centre.y);
  if (!nearest) return;
  GdkRectangle area;
  gdk_monitor_get_geometry(nearest, &area);
  if (centre.x >= area.x && centre.x < area.x + area.width && centre.y >= area.y &&
      centre.y < area.y + area.height)
    return;
  gdk_monitor_get_workarea(nearest, &area);
  gtk_window_move(window, area.x + std::max(0, (area.width - width) / 2),
                  area.y + std::max(0, (area.height - height) / 2));
}

// Anything but "light" and "dark" leaves the choice to GTK's theme.
void prefer(std::string_view colours) {
  constexpr char kSetting[] = "gtk-application-prefer-dark-theme";
  GtkSettings* settings = gtk_settings_get_default();
  if (colours == "light" || colours == "dark")
    g_object_set(settings, kSetting, gboolean(colours == "dark"), nullptr);
  else
    gtk_settings_reset_property(settings, kSetting);
}

// Where newer desktops keep the user's choice, which GTK 3 doesn't know; null: on this one nowhere.
GSettings* desktop_colours() {
  GSettingsSchemaSource* schemas = g_settings_schema_source_get_default();
  GSettingsSchema* schema =
      schemas ? g_settings_schema_source_lookup(schemas, "org.gnome.desktop.interface", TRUE)
              : nullptr;
  if (!schema) return nullptr;
  const bool known = g_settings_schema_has_key(schema, "color-scheme");
  g_settings_schema_unref(schema);
  return known ? g_settings_new("org.gnome.desktop.interface") : nullptr;
}

void follow(GSettings* desktop, const char*, gpointer) {
  char* scheme = g_settings_get_string(desktop, "color-scheme");  // "default" or "prefer-dark"
  prefer(std::string_view(scheme).substr(std::string_view(scheme).find('-') + 1));
  g_free(scheme);
}

}  // namespace

MainWindow::MainWindow(WebHost& host, const std::string& title)
    : window_(gtk_window_new(GTK_WINDOW_TOPLEVEL)) {
  GtkWindow* window = GTK_WINDOW(window_);
  set_title(title);
  gtk_window_set_position(window, GTK_WIN_POS_CENTER);

  GdkDisplay* display = gtk_widget_get_display(window_);
  GdkMonitor* monitor = gdk_display_get_primary_monitor(display);
  if (!monitor) monitor = gdk_display_get_monitor(display, 0);
  if (monitor) {
    const MainWindowSize size = main_window_size(describe_monitor(monitor));
    GdkGeometry limits{};
    limits.min_width = size.least_width;
    limits.min_height = size.least_height;
    gtk_window_set_geometry_hints(window, nullptr, &limits, GDK_HINT_MIN_SIZE);
    gtk_window_set_default_size(window, size.width, size.height);
  }

  g_signal_connect(window, "delete-event", G_CALLBACK(gtk_widget_hide_on_delete), nullptr);

  GtkWidget* view = host.open(base::kMainWindow, base::kMainPage, DrawnBy::Processor);
  gtk_container_add(GTK_CONTAINER(window), view);
  gtk_widget_show(view);
}

MainWindow::~MainWindow() {
  gtk_widget_destroy(window_);
}

void MainWindow::set_title(const std::string& title) {
  gtk_window_set_title(GTK_WINDOW(window_), title.c_str());
}

void MainWindow::present() {
  // The user was at another window when they asked for this one. Many window managers leave it
  // behind that one unless it tells of a later time than their last key there. The first time GTK
  // knows when they started the program.
  if (gtk_widget_get_realized(window_)) {
    GdkWindow* window = gtk_widget_get_window(window_);
    gdk_x11_window_set_user_time(window, gdk_x11_get_server_time(window));
    bring_into_sight(GTK_WINDOW(window_));
  }
  gtk_window_present(GTK_WINDOW(window_));
}

void use_theme(std::string_view theme) {
  static GSettings* const desktop = desktop_colours();
  static gulong following = 0;
  if (following) g_signal_handler_disconnect(desktop, std::exchange(following, 0));
  prefer(theme);
  if (theme != "system" || !desktop) return;
  following = g_signal_connect(desktop, "changed::color-scheme", G_CALLBACK(follow), nullptr);
  follow(desktop, nullptr, nullptr);
}

}  // namespace quillvox::desktop
