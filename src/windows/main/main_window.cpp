/*
 * Runs the main window: a GTK window without the window manager's frame, filled by a WebKit page
 * that draws the title bar and sends its buttons back to act(). The constructor builds the window
 * and connects the signals but doesn't show it; present() or appear() does that. Size and limits
 * come from fit_to_monitor(), by the monitor, the text scale and the present content. Changes of
 * focus and of maximising are stored in members as GTK reports them, and is_in_front() reads them
 * without asking GTK. The choice between light and dark is made for the whole program by
 * use_theme().
 */
#include "windows/main/main_window.h"

#include <gdk/gdkx.h>
#include <gtk/gtk.h>
#include <webkit2/webkit2.h>

#include <algorithm>
#include <memory>
#include <utility>

#include "base/product.h"
#include "system/desktop/active_window.h"
#include "windows/web/monitors.h"

namespace quillvox::windows {
namespace {

// Not every window manager fetches a window from a monitor that was taken away.
void bring_into_sight(GtkWindow* window) {
  int x = 0, y = 0, width = 0, height = 0;
  gtk_window_get_position(window, &x, &y);
  gtk_window_get_size(window, &width, &height);
  // The centre decides: a window that only hangs over an edge stays where the user put it.
  const GdkPoint centre{x + width / 2, y + height / 2};
  GdkMonitor* nearest = gdk_display_get_monitor_at_point(gtk_widget_get_display(GTK_WIDGET(window)),
                                                         centre.x, centre.y);
  if (!nearest) return;
  GdkRectangle area;
  gdk_monitor_get_geometry(nearest, &area);
  // GDK gives the nearest monitor even for a point that lies on none, so this has to be checked.
  if (centre.x >= area.x && centre.x < area.x + area.width && centre.y >= area.y &&
      centre.y < area.y + area.height)
    return;
  gdk_monitor_get_workarea(nearest, &area);
  // In a free area of 1920 by 1040 a window of 1000 by 700 goes to 460, 170. A larger one starts
  // at the area's corner, so that its title bar can be reached.
  gtk_window_move(window, area.x + std::max(0, (area.width - width) / 2),
                  area.y + std::max(0, (area.height - height) / 2));
}

// Anything but "light" and "dark" leaves the choice to GTK's theme.
void prefer(std::string_view colours) {
  constexpr char kSetting[] = "gtk-application-prefer-dark-theme";
  GtkSettings* settings = gtk_settings_get_default();
  if (colours == "light" || colours == "dark")
    return g_object_set(settings, kSetting, gboolean(colours == "dark"), nullptr);
  // Takes back an earlier choice of light or dark, which would otherwise outlast the change to the
  // theme's own.
  gtk_settings_reset_property(settings, kSetting);
  char* theme = nullptr;
  g_object_get(settings, "gtk-theme-name", &theme, nullptr);
  // White on black, which WebKit doesn't know for a dark theme.
  if (theme && g_str_has_suffix(theme, "Inverse")) g_object_set(settings, kSetting, TRUE, nullptr);
  g_free(theme);
}

// Where newer desktops keep the user's choice, which GTK 3 doesn't know; null: on this one nowhere.
GSettings* desktop_colours() {
  // GSettings ends the program when a schema or a key is missing, so both are looked up before
  // anything is opened.
  GSettingsSchemaSource* schemas = g_settings_schema_source_get_default();
  GSettingsSchema* schema =
      schemas ? g_settings_schema_source_lookup(schemas, "org.gnome.desktop.interface", TRUE)
              : nullptr;
  if (!schema) return nullptr;
  const bool known = g_settings_schema_has_key(schema, "color-scheme");
  g_settings_schema_unref(schema);
  return known ? g_settings_new("org.gnome.desktop.interface") : nullptr;
}

// The same as the radius in the style below; change both together.
constexpr int kCornerRadius = 19;

// With a compositor GTK draws a shadow around the window's corners, otherwise an edge to pull.
constexpr char kFrameStyle[] = R"(
  #quillvox-main { background: none; }
  #quillvox-main.csd:not(.maximized):not(.fullscreen):not(.tiled) decoration { border-radius: 19px; }
  #quillvox-main.solid-csd decoration {
    margin: 0;
    padding: 3px;
    border: none;
    box-shadow: none;
    background: mix(@theme_bg_color, @theme_fg_color, 0.25);
  }
)";

// Whether the desktop shines through the window's corners.
bool has_corners(GtkWidget* window) {
  // GTK sets these classes itself: csd with a compositor, solid-csd without one. A window that
  // touches the monitor's edges is drawn square.
  GtkStyleContext* style = gtk_widget_get_style_context(window);
  const auto is = [style](const char* name) { return gtk_style_context_has_class(style, name); };
  return is("csd") && !is("maximized") && !is("fullscreen") && !is("tiled");
}

// What is seen before the page has drawn itself, at its start and while the window grows.
void set_ground(GtkWidget* page) {
  GdkRGBA theme{1, 1, 1, 1};
  gtk_style_context_lookup_color(gtk_widget_get_style_context(page), "theme_base_color", &theme);
  // Half way between black, whose parts add up to 0, and white with 3. A theme that doesn't name
  // the colour counts as white.
  const bool is_dark = theme.red + theme.green + theme.blue < 1.5;
  GdkRGBA ground;
  gdk_rgba_parse(&ground, is_dark ? "#191f2a" : "#fff");
  webkit_web_view_set_background_color(WEBKIT_WEB_VIEW(page), &ground);
}

void draw_on_ground(GtkWidget* page, cairo_t* canvas) {
  cairo_push_group(canvas);  // the page clears what lies beneath it
  // The class's own drawing is called directly. Through the signal it would come back to draw()
  // below.
  GTK_WIDGET_GET_CLASS(page)->draw(page, canvas);
  GdkRGBA ground;
  webkit_web_view_get_background_color(WEBKIT_WEB_VIEW(page), &ground);
  gdk_cairo_set_source_rgba(canvas, &ground);
  // Paints beneath what the page has just drawn, so the ground is seen only where the page is
  // still transparent.
  cairo_set_operator(canvas, CAIRO_OPERATOR_DEST_OVER);
  cairo_paint(canvas);
  // Page and ground reach the window as one picture, within the clip that draw() may have set.
  cairo_pop_group_to_source(canvas);
  cairo_paint(canvas);
}

// Returns TRUE in both cases because the page has been drawn here already; GTK would draw it a
// second time, without the corners.
gboolean draw(GtkWidget* page, cairo_t* canvas, GtkWidget* window) {
  if (!has_corners(window)) {
    draw_on_ground(page, canvas);
    return TRUE;
  }
  constexpr double kQuarter = G_PI / 2;
  // The centres of the arcs: on a page 1000 wide the right ones lie at 981. The arcs run clockwise
  // from the top right, and cairo joins them with the straight edges.
  const double right = gtk_widget_get_allocated_width(page) - kCornerRadius;
  const double bottom = gtk_widget_get_allocated_height(page) - kCornerRadius;
  cairo_new_path(canvas);
  cairo_arc(canvas, right, kCornerRadius, kCornerRadius, -kQuarter, 0);
  cairo_arc(canvas, right, bottom, kCornerRadius, 0, kQuarter);
  cairo_arc(canvas, kCornerRadius, bottom, kCornerRadius, kQuarter, 2 * kQuarter);
  cairo_arc(canvas, kCornerRadius, kCornerRadius, kCornerRadius, 2 * kQuarter, 3 * kQuarter);
  cairo_close_path(canvas);
  // Clipping uses up the path, which is needed again for the edge.
  cairo_path_t* outline = cairo_copy_path(canvas);
  cairo_clip(canvas);
  draw_on_ground(page, canvas);

  // An edge that is seen on light and on dark pages. Its outer half is cut off.
  cairo_append_path(canvas, outline);
  cairo_path_destroy(outline);
  cairo_set_source_rgba(canvas, 0.45, 0.56, 0.69, 0.5);
  cairo_set_line_width(canvas, 2);
  cairo_stroke(canvas);
  return TRUE;
}

// The caller owns the dialog, since no parent widget holds it; show() hands it on to its answer,
// which releases it. The dialog takes over the filter.
GtkFileChooser* new_file_dialog(GtkWidget* window, GtkFileChooserAction action,
                                GtkFileFilter* filter) {
  auto* dialog = gtk_file_chooser_native_new(gtk_window_get_title(GTK_WINDOW(window)),
                                             GTK_WINDOW(window), action, nullptr, nullptr);
  gtk_native_dialog_set_modal(GTK_NATIVE_DIALOG(dialog), TRUE);
  gtk_file_chooser_add_filter(GTK_FILE_CHOOSER(dialog), filter);
  return GTK_FILE_CHOOSER(dialog);
}

void show(GtkFileChooser* dialog, MainWindow::FilesAnswer done) {
  const auto answered = [](GtkNativeDialog* asked, int response, gpointer data) {
    // Takes back the copy that was allocated when the signal was connected, so it is freed on each
    // way out.
    const std::unique_ptr<MainWindow::FilesAnswer> answer(
        static_cast<MainWindow::FilesAnswer*>(data));
    std::vector<std::filesystem::path> paths;
    // Cancelling or closing the dialog gives an answer too, with no paths.
    if (response == GTK_RESPONSE_ACCEPT) {
      GSList* names = gtk_file_chooser_get_filenames(GTK_FILE_CHOOSER(asked));
      for (GSList* name = names; name; name = name->next) {
        paths.emplace_back(static_cast<char*>(name->data));
      }
      g_slist_free_full(names, g_free);
    }
    // Released before the answer is given, which may open the next dialog.
    g_object_unref(asked);
    (*answer)(std::move(paths));
  };
  g_signal_connect(dialog, "response",
                   G_CALLBACK(+static_cast<void (*)(GtkNativeDialog*, int, gpointer)>(answered)),
                   new MainWindow::FilesAnswer(std::move(done)));
  gtk_native_dialog_show(GTK_NATIVE_DIALOG(dialog));
}

}  // namespace

MainWindow::MainWindow(WebHost& host, const std::string& title)
    : host_(host), window_(gtk_window_new(GTK_WINDOW_TOPLEVEL)) {
  GtkWindow* window = GTK_WINDOW(window_);
  // With a title bar of its own a window gets no frame from the window manager, but a shadow and
  // edges to pull from GTK. The page draws what is to be seen.
  gtk_window_set_titlebar(window, gtk_fixed_new());
  gtk_widget_set_name(window_, "quillvox-main");
  GtkCssProvider* style = gtk_css_provider_new();
  gtk_css_provider_load_from_data(style, kFrameStyle, -1, nullptr);
  gtk_style_context_add_provider_for_screen(gtk_widget_get_screen(window_),
                                            GTK_STYLE_PROVIDER(style),
                                            GTK_STYLE_PROVIDER_PRIORITY_APPLICATION);
  g_object_unref(style);
  set_title(title);
  // There is no native window yet, so this only sets the limits and the size for the first
  // showing.
  fit_to_monitor();
  gtk_window_set_position(window, GTK_WIN_POS_CENTER);

  auto closed = +[](GtkWidget*, GdkEvent*, MainWindow* self) -> gboolean {
    self->close();
    // Otherwise GTK would destroy the window; close() decides what becomes of it.
    return TRUE;
  };
  g_signal_connect(window, "delete-event", G_CALLBACK(closed), this);

  page_ = host.open(base::kMainWindow, base::kMainPage, DrawnBy::Processor);
  // The page's handlers hold the address of this. As a member it lasts until the destructor has
  // destroyed the window. The host is kept by reference and must last as long.
  file_drop_ = std::make_unique<FileDrop>(page_, [&host](const commands::DraggedFiles& files) {
    host.emit(base::kMainWindow, files.event_name, records::to_json(files));
  });
  // Lets the practice field lie over the page; lay_over_page() finds it as the page's parent.
  GtkWidget* overlay = gtk_overlay_new();
  gtk_container_add(GTK_CONTAINER(overlay), page_);
  gtk_container_add(GTK_CONTAINER(window), overlay);
  gtk_widget_show_all(overlay);
  g_signal_connect(page_, "draw", G_CALLBACK(draw), window);
  // A change of the theme can turn the ground from light to dark, so it is chosen again.
  g_signal_connect(page_, "style-updated", G_CALLBACK(set_ground), nullptr);
  set_ground(page_);
  auto changed = +[](MainWindow* self) {
    self->maximized_ = gtk_window_is_maximized(GTK_WINDOW(self->window_));
    self->host_.emit(base::kMainWindow, commands::kWindowMaximizedEvent,
                     records::to_json(self->maximized_.load()));
  };
  g_signal_connect_swapped(window, "notify::is-maximized", G_CALLBACK(changed), this);
  auto entered = +[](MainWindow* self) {
    // Remembered for is_in_front(), which compares it with the window that X calls active. It
    // stays 0 until the window has been drawn natively.
    if (GdkWindow* drawn = gtk_widget_get_window(self->window_))
      self->number_ = std::uint32_t(gdk_x11_window_get_xid(drawn));
    self->has_focus_ = gtk_window_is_active(GTK_WINDOW(self->window_));
    if (!self->has_focus_) self->events_.left();
  };
  g_signal_connect_swapped(window, "notify::is-active", G_CALLBACK(entered), this);
  // On a smaller monitor, or with larger texts, the buttons of a setup that can't be resized would
  // be out of reach.
  auto moved = +[](MainWindow* self) {
    // Other contents can be resized, and keep the size that the user gave them.
    if (self->content_ == MainWindowContent::Setup) self->fit_to_monitor();
  };
  g_signal_connect_swapped(gtk_widget_get_screen(window_), "monitors-changed", G_CALLBACK(moved),
                           this);
  g_signal_connect_swapped(gtk_widget_get_screen(window_), "notify::resolution", G_CALLBACK(moved),
                           this);
}

// A key that another program has taken for itself takes the focus away while it is held.
bool MainWindow::is_in_front() const {
  if (has_focus_) return true;
  auto x = desktop::X11Connection::open();
  // X is asked only when GTK reports no focus. Zero stands for no window and must not match an
  // active window of none.
  return x && number_ != 0 && desktop::active_window(*x).active == number_;
}

MainWindow::~MainWindow() {
  // The screen outlives this window, and its signals would call an object that is gone.
  g_signal_handlers_disconnect_by_data(gtk_widget_get_screen(window_), this);
  gtk_widget_destroy(window_);
}

void MainWindow::close() {
  // Where the user has a way to fetch the window back, it vanishes. Otherwise it is minimised, so
  // that it stays within reach, and only closing it while minimised ends the program's run by
  // events_.end(), without closed().
  if (events_.can_come_back())
    gtk_widget_hide(window_);
  else if (gdk_window_get_state(gtk_widget_get_window(window_)) & GDK_WINDOW_STATE_ICONIFIED)
    return events_.end();
  else
    gtk_window_iconify(GTK_WINDOW(window_));
  events_.closed();
}

// A minimised window doesn't count as hidden.
bool MainWindow::is_hidden() const {
  return !gtk_widget_get_visible(window_);
}

// Unlike close(), this tells the events nothing.
void MainWindow::hide() {
  gtk_widget_hide(window_);
}

void MainWindow::act(commands::WindowAction action) {
  GtkWindow* window = GTK_WINDOW(window_);
  switch (action) {
    case commands::WindowAction::StartDragging: {
      GdkDevice* pointer =
          gdk_seat_get_pointer(gdk_display_get_default_seat(gtk_widget_get_display(window_)));
      int x = 0, y = 0;
      gdk_device_get_position(pointer, nullptr, &x, &y);
      GdkModifierType pressed{};
      // The page's request comes some time after the press, so the button is looked up as it is
      // now.
      gdk_window_get_device_position(gtk_widget_get_window(window_), pointer, nullptr, nullptr,
                                     &pressed);
      // Let go meanwhile: the window would follow the pointer until the next click.
      if (!(pressed & GDK_BUTTON1_MASK)) return;
      gtk_window_begin_move_drag(window, GDK_BUTTON_PRIMARY, x, y, GDK_CURRENT_TIME);
      return;
    }
    case commands::WindowAction::Minimize:
      return gtk_window_iconify(window);
    case commands::WindowAction::ToggleMaximize:
      return gtk_window_is_maximized(window) ? gtk_window_unmaximize(window)
                                             : gtk_window_maximize(window);
    case commands::WindowAction::Close:
      // Sends the same delete-event as the window manager would, and so ends in close().
      return gtk_window_close(window);
  }
}

void MainWindow::set_title(const std::string& title) {
  gtk_window_set_title(GTK_WINDOW(window_), title.c_str());
}

void MainWindow::fit(MainWindowContent content) {
  // Only a change of content resizes the window; naming the same one again leaves the user's size
  // alone.
  if (std::exchange(content_, content) != content) fit_to_monitor();
}

void MainWindow::fit_to_monitor() {
  GtkWindow* window = GTK_WINDOW(window_);
  GdkDisplay* display = gtk_widget_get_display(window_);
  GdkWindow* placed = gtk_widget_get_window(window_);
  // Before the window is realized it stands on no monitor, so the primary one is measured, or the
  // first if none is primary.
  GdkMonitor* monitor = placed ? gdk_display_get_monitor_at_window(display, placed)
                               : gdk_display_get_primary_monitor(display);
  if (!monitor) monitor = gdk_display_get_monitor(display, 0);
  if (!monitor) return;

  const MainWindowSize size = main_window_size(
      describe_monitor(monitor), text_scale(gtk_widget_get_screen(window_)), content_);
  GdkGeometry limits{};
  GdkWindowHints limited = GDK_HINT_MIN_SIZE;
  limits.min_width = size.least_width;
  limits.min_height = size.least_height;
  if (content_ == MainWindowContent::Setup) {
    limited = GdkWindowHints(GDK_HINT_MIN_SIZE | GDK_HINT_MAX_SIZE);
    // Equal limits make the size fixed. For other contents only the least size is set, and the
    // user can enlarge the window.
    limits.min_width = limits.max_width = size.width;
    limits.min_height = limits.max_height = size.height;
  }
  gtk_window_set_geometry_hints(window, nullptr, &limits, limited);
  gtk_window_set_default_size(window, size.width, size.height);
  // A window not yet realized gets its size from the default above. A maximised one must not be
  // moved; the default and the limits are set all the same.
  if (!placed || gtk_window_is_maximized(window)) return;
  GdkRectangle area;
  gdk_monitor_get_workarea(monitor, &area);
  gtk_window_resize(window, size.width, size.height);
  // Centred in what panels leave free: in an area 1920 wide that begins at 1920, a window of 1000
  // goes to 2380.
  gtk_window_move(window, area.x + std::max(0, (area.width - size.width) / 2),
                  area.y + std::max(0, (area.height - size.height) / 2));
}

void MainWindow::present(std::string_view address) {
  if (!address.empty()) host_.go_to(base::kMainWindow, address);
  // The user was at another window when they asked for this one. Many window managers leave it
  // behind that one unless it tells of a later time than their last key there. The first time GTK
  // knows when they started the program.
  if (gtk_widget_get_realized(window_)) {
    GdkWindow* window = gtk_widget_get_window(window_);
    // Asks the X server for its present time, which is later than any key the user has pressed so
    // far.
    gdk_x11_window_set_user_time(window, gdk_x11_get_server_time(window));
    // The monitor may have been taken away while the window was hidden.
    bring_into_sight(GTK_WINDOW(window_));
  }
  gtk_window_present(GTK_WINDOW(window_));
}

void MainWindow::appear() {
  // For this showing only. The setting is put back afterwards, so that a later present() does take
  // the focus.
  gtk_window_set_focus_on_map(GTK_WINDOW(window_), FALSE);
  gtk_widget_show(window_);
  gtk_window_set_focus_on_map(GTK_WINDOW(window_), TRUE);
}

void MainWindow::choose_file(const std::optional<std::string>& new_name, FileAnswer done) {
  GtkFileFilter* filter = gtk_file_filter_new();
  // Without a new name a file is to be opened, and that is always JSON.
  const bool is_text = new_name && new_name->ends_with(".txt");
  gtk_file_filter_set_name(filter, is_text ? "TXT" : "JSON");
  gtk_file_filter_add_pattern(filter, is_text ? "*.txt" : "*.json");
  // The patterns tell capitals from small letters, so both spellings are given.
  gtk_file_filter_add_pattern(filter, is_text ? "*.TXT" : "*.JSON");
  auto* dialog = new_file_dialog(
      window_, new_name ? GTK_FILE_CHOOSER_ACTION_SAVE : GTK_FILE_CHOOSER_ACTION_OPEN, filter);
  if (new_name) {
    gtk_file_chooser_set_current_name(dialog, new_name->c_str());
    gtk_file_chooser_set_do_overwrite_confirmation(dialog, TRUE);
  }
  show(dialog, [done = std::move(done)](const auto& paths) {
    // A cancelled dialog comes back as no path at all, not as an empty one.
    done(paths.empty() ? std::nullopt : std::optional(paths.front()));
  });
}

void MainWindow::choose_media_files(const std::string& kind, FilesAnswer done) {
  GtkFileFilter* filter = gtk_file_filter_new();
  gtk_file_filter_set_name(filter, kind.c_str());
  // Ogg files can have a type that belongs neither to audio nor to video.
  for (const char* type : {"audio/*", "video/*", "application/ogg"}) {
    gtk_file_filter_add_mime_type(filter, type);
  }
  auto* dialog = new_file_dialog(window_, GTK_FILE_CHOOSER_ACTION_OPEN, filter);
  gtk_file_chooser_set_select_multiple(dialog, TRUE);
  // The answer gets an empty list when the user cancels.
  show(dialog, std::move(done));
}

std::unique_ptr<PracticeField> MainWindow::lay_over_page(PracticeField::Events events) {
  return std::make_unique<PracticeField>(gtk_widget_get_parent(page_), page_, std::move(events));
}

void use_theme(std::string_view theme) {
  // These last as long as the program, because the signal handlers below are never disconnected
  // and read them at each change.
  static GSettings* const desktop = desktop_colours();
  static std::string chosen;
  constexpr auto dress = +[] {
    if (chosen != "system" || !desktop) return prefer(chosen);
    char* scheme = g_settings_get_string(desktop, "color-scheme");  // "default" or "prefer-dark"
    // "prefer-dark" has its dash at 6, so "dark" is left from 7 on. "default" has none: npos + 1
    // wraps round to 0, the whole word stays, and prefer() leaves the choice to the theme.
    prefer(std::string_view(scheme).substr(std::string_view(scheme).find('-') + 1));
    g_free(scheme);
  };
  // Nothing chosen yet marks the first call, so the handlers are connected once. A change of theme
  // matters even then, since prefer() looks at its name.
  if (chosen.empty()) {
    g_signal_connect(gtk_settings_get_default(), "notify::gtk-theme-name", G_CALLBACK(dress),
                     nullptr);
    if (desktop) g_signal_connect(desktop, "changed::color-scheme", G_CALLBACK(dress), nullptr);
  }
  // Set after that check and before dress(), which reads it.
  chosen = theme;
  dress();
}

}  // namespace quillvox::windows
