/*
 * Lays a GTK text view over the web page so that it passes for a part of it. The constructor
 * builds it hidden and connects the signals; show() turns the page's measures into window pixels
 * and stores the visible part, which the overlay's position handler hands to GTK. When the page
 * changes its size or zoom, the owner is told, so that it can call show() again. Focus passes
 * between page and field through Tab in both directions. insert() replaces the selection and
 * compares the outcome with what content() should then give.
 */
#include "windows/main/practice_field.h"

#include <gtk/gtk.h>
#include <webkit2/webkit2.h>

#include <algorithm>
#include <cmath>
#include <utility>

#include "windows/web/monitors.h"

namespace quillvox::windows {

using namespace std::chrono_literals;
using std::chrono::steady_clock;

namespace {

// Characters, not bytes. Both insert() and the buffer's own handler keep to it.
constexpr int kLongestText = 1 << 20;  // characters

// At the page's usual size, in its own pixels.
constexpr double kLeast = 24, kSide = 9, kTop = 11, kCorner = 9, kFontSize = 15;

struct Colours {
  const char *background, *text, *placeholder, *accent;
};
constexpr Colours kLight{"#ffffff", "#172133", "#677489", "#1365de"};
constexpr Colours kDark{"#222a38", "#ebf0fc", "#a2aec4", "#78b0ff"};
// Who needs strong contrasts has chosen the desktop's own colours for them.
constexpr Colours kStrong{"@theme_base_color", "@theme_text_color", "@theme_text_color",
                          "@theme_selected_bg_color"};

Colours colours(bool dark) {
  char* theme = nullptr;
  g_object_get(gtk_settings_get_default(), "gtk-theme-name", &theme, nullptr);
  // A prefix, so that variants such as "HighContrastInverse" match as well. Strong contrast wins
  // over `dark`.
  const bool is_strong = theme && g_str_has_prefix(theme, "HighContrast");
  g_free(theme);
  return is_strong ? kStrong : dark ? kDark : kLight;
}

// How large the page's pixels are in the window.
double scale_of(GtkWidget* page) {
  // The factors multiply: a zoom of 1.5 and a text scale of 1.2 make 1.8.
  return webkit_web_view_get_zoom_level(WEBKIT_WEB_VIEW(page)) *
         text_scale(gtk_widget_get_screen(page));
}

GdkRectangle scaled(const PracticeField::Area& area, double scale) {
  const auto pixels = [scale](double length) { return int(std::lround(length * scale)); };
  const int x = pixels(area.x), y = pixels(area.y);
  // Rounds the edges rather than the lengths, so that neighbouring areas still meet. At scale
  // 1.25, x 10 and width 10 give the edges 13 and 25, so 12 pixels; the width rounded alone would
  // be 13 and end at 26.
  return {x, y, pixels(area.x + area.width) - x, pixels(area.y + area.height) - y};
}

GtkTextBuffer* buffer_of(GtkWidget* text) {
  return gtk_text_view_get_buffer(GTK_TEXT_VIEW(text));
}

std::string text_between(GtkTextBuffer* buffer, const GtkTextIter& start, const GtkTextIter& end) {
  char* text = gtk_text_buffer_get_text(buffer, &start, &end, TRUE);
  std::string copy = text;
  g_free(text);
  return copy;
}

// As if there were no field, unless that has more text than it can show.
gboolean scroll_page(GtkWidget* frame, const GdkEvent* event, GtkWidget* page) {
  GtkAdjustment* text = gtk_scrolled_window_get_vadjustment(GTK_SCROLLED_WINDOW(frame));
  // FALSE leaves the event to the scrolled window, which can move the text itself.
  if (gtk_adjustment_get_upper(text) > gtk_adjustment_get_page_size(text)) return FALSE;
  GdkEvent* moved = gdk_event_copy(event);
  GdkEventScroll& scroll = moved->scroll;
  // The copy owns a reference to its window, which gdk_event_free() gives up. g_set_object() drops
  // the old one and takes one on the page's window, so the counts stay even.
  g_set_object(&scroll.window, gtk_widget_get_window(page));
  int x = 0, y = 0;
  gdk_window_get_origin(scroll.window, &x, &y);
  // The position must be relative to the page's window now: 500 on the screen with the window's
  // origin at 120 becomes 380.
  scroll.x = scroll.x_root - x;
  scroll.y = scroll.y_root - y;
  const gboolean done = gtk_widget_event(page, moved);
  gdk_event_free(moved);
  return done;
}

bool is_tab(const GdkEventKey* key) {
  // With Shift held, X usually reports Tab under the second name.
  return key->keyval == GDK_KEY_Tab || key->keyval == GDK_KEY_ISO_Left_Tab;
}
bool is_backwards(const GdkEventKey* key) {
  return key->state & GDK_SHIFT_MASK;
}

}  // namespace

PracticeField::PracticeField(GtkWidget* overlay, GtkWidget* page, Events events)
    : overlay_(overlay),
      page_(page),
      events_(std::move(events)),
      sight_(gtk_layout_new(nullptr, nullptr)),
      frame_(gtk_scrolled_window_new(nullptr, nullptr)),
      text_(gtk_text_view_new()),
      placeholder_(gtk_label_new(nullptr)),
      style_(gtk_css_provider_new()) {
  gtk_style_context_add_provider_for_screen(gtk_widget_get_screen(page), GTK_STYLE_PROVIDER(style_),
                                            GTK_STYLE_PROVIDER_PRIORITY_APPLICATION);
  gtk_widget_set_name(sight_, "practice");
  // No scrolling sideways, so long lines wrap; up and down it scrolls without a bar.
  gtk_scrolled_window_set_policy(GTK_SCROLLED_WINDOW(frame_), GTK_POLICY_NEVER,
                                 GTK_POLICY_EXTERNAL);
  gtk_text_view_set_wrap_mode(GTK_TEXT_VIEW(text_), GTK_WRAP_WORD_CHAR);
  gtk_label_set_line_wrap(GTK_LABEL(placeholder_), TRUE);
  gtk_label_set_xalign(GTK_LABEL(placeholder_), 0);
  gtk_container_add(GTK_CONTAINER(frame_), text_);
  // A GtkLayout takes children larger than itself and at negative places, and clips them. show()
  // relies on this when only a part of the field is visible.
  gtk_layout_put(GTK_LAYOUT(sight_), frame_, 0, 0);
  gtk_layout_put(GTK_LAYOUT(sight_), placeholder_, 0, 0);
  gtk_widget_show_all(sight_);
  gtk_widget_hide(sight_);
  // Keeps a gtk_widget_show_all() on the window from revealing the field before show() has given
  // it a place.
  gtk_widget_set_no_show_all(sight_, TRUE);
  gtk_overlay_add_overlay(GTK_OVERLAY(overlay), sight_);

  auto position =
      +[](GtkOverlay*, GtkWidget* child, GdkRectangle* place, PracticeField* self) -> gboolean {
    // FALSE leaves the overlay's other children to GTK's own placing.
    if (child != self->sight_) return FALSE;
    *place = {self->x_, self->y_, self->width_, self->height_};
    return TRUE;
  };
  g_signal_connect(overlay, "get-child-position", G_CALLBACK(position), this);

  // Runs before the buffer's default handler, so stopping the signal drops the whole piece, typed
  // or pasted, without cutting it. With 1,048,570 characters there, 6 more fit and 7 don't.
  auto insert = +[](GtkTextBuffer* buffer, GtkTextIter*, char* text, int size) {
    if (gtk_text_buffer_get_char_count(buffer) + g_utf8_strlen(text, size) > kLongestText)
      g_signal_stop_emission_by_name(buffer, "insert-text");
  };
  g_signal_connect(buffer_of(text_), "insert-text", G_CALLBACK(insert), nullptr);
  auto changed = +[](GtkTextBuffer* buffer, GtkWidget* placeholder) {
    gtk_widget_set_visible(placeholder, gtk_text_buffer_get_char_count(buffer) == 0);
  };
  g_signal_connect(buffer_of(text_), "changed", G_CALLBACK(changed), placeholder_);

  auto focused = +[](GtkWidget*, GdkEventFocus* event, PracticeField* self) {
    self->events_.focus(event->in);
    return FALSE;
  };
  g_signal_connect(text_, "focus-in-event", G_CALLBACK(focused), this);
  g_signal_connect(text_, "focus-out-event", G_CALLBACK(focused), this);
  auto pressed = +[](GtkWidget*, GdkEventKey* key, PracticeField* self) -> gboolean {
    if (!is_tab(key)) return FALSE;
    // The page gets the focus before it hears of Tab, so that it can pass it on to its next
    // element. TRUE keeps the Tab out of the text.
    gtk_widget_grab_focus(self->page_);
    self->events_.tab(is_backwards(key));
    return TRUE;
  };
  g_signal_connect(text_, "key-press-event", G_CALLBACK(pressed), this);
  // The page decides where the field comes in the order of Tab. GTK would put it behind the page.
  auto passed = +[](GtkWidget* sight, GtkDirectionType) -> gboolean {
    // Without the default handler GTK can't move the focus in here by itself; take_focus() still
    // can, since it grabs it directly.
    g_signal_stop_emission_by_name(sight, "focus");
    return FALSE;
  };
  g_signal_connect(sight_, "focus", G_CALLBACK(passed), nullptr);
  g_signal_connect(frame_, "scroll-event", G_CALLBACK(scroll_page), page);

  // Notes the press for take_focus_for_tab(). The repeat has the same time stamp and is skipped,
  // otherwise a press already used would count again. FALSE lets the page have the key in either
  // case.
  auto pressed_in_page = +[](GtkWidget*, GdkEventKey* key, PracticeField* self) -> gboolean {
    // What the page didn't use comes a second time.
    if (is_tab(key) && !(key->state & (GDK_CONTROL_MASK | GDK_MOD1_MASK)) &&
        std::exchange(self->last_tab_, key->time) != key->time)
      self->tab_ = {steady_clock::now(), is_backwards(key)};
    return FALSE;
  };
  g_signal_connect(page, "key-press-event", G_CALLBACK(pressed_in_page), this);
  auto sized = +[](GtkWidget*, GdkRectangle* size, PracticeField* self) {
    // GTK allocates also when nothing has changed, and telling that would make good layouts stale.
    // Both exchanges run each time, so width and height are both up to date.
    const bool is_new = std::exchange(self->page_width_, size->width) != size->width;
    if (std::exchange(self->page_height_, size->height) != size->height || is_new)
      self->events_.page_changed();
  };
  page_width_ = gtk_widget_get_allocated_width(page);
  page_height_ = gtk_widget_get_allocated_height(page);
  g_signal_connect(page, "size-allocate", G_CALLBACK(sized), this);
  // A zoom changes the scale but not the allocated size, so it needs a signal of its own.
  auto zoomed = +[](PracticeField* self) { self->events_.page_changed(); };
  g_signal_connect_swapped(page, "notify::zoom-level", G_CALLBACK(zoomed), this);
  auto loads = +[](PracticeField* self) { self->hide(); };
  g_signal_connect_swapped(page, "load-changed", G_CALLBACK(loads), this);
}

PracticeField::~PracticeField() {
  // First, while the page can still take the focus back. The page and the overlay must outlive
  // this object, and their handlers hold a pointer to it, so these are disconnected next.
  hide();
  g_signal_handlers_disconnect_by_data(page_, this);
  g_signal_handlers_disconnect_by_data(overlay_, this);
  g_signal_handlers_disconnect_by_data(text_, this);
  gtk_widget_destroy(sight_);
  // The style belongs to the whole screen and wouldn't go with the widgets.
  gtk_style_context_remove_provider_for_screen(gtk_widget_get_screen(page_),
                                               GTK_STYLE_PROVIDER(style_));
  g_object_unref(style_);
}

bool PracticeField::show(const Look& look) {
  const double scale = scale_of(page_);
  const GdkRectangle place = scaled(look.area, scale);
  const GdkRectangle visible = scaled(look.visible, scale);
  const GdkRectangle page{0, 0, page_width_, page_height_};
  GdkRectangle sight;
  // The least size grows with the scale: at 1.5 the shorter side needs 36 pixels. It applies to
  // the whole field, while the part in sight may be smaller.
  if (scale < 0.1 || scale > 16 || std::min(place.width, place.height) < int(kLeast * scale) ||
      !gdk_rectangle_intersect(&place, &visible, &sight) ||
      !gdk_rectangle_intersect(&sight, &page, &sight)) {
    hide();
    return false;
  }
  set_look(look, scale);
  std::tie(x_, y_, width_, height_) = std::tie(sight.x, sight.y, sight.width, sight.height);

  GtkLayout* layout = GTK_LAYOUT(sight_);
  // Where the whole field begins within its visible part, zero or less. A field at y 100 that is
  // visible from 140 gets -40, so its upper 40 pixels are clipped.
  const int x = place.x - sight.x, y = place.y - sight.y;
  const int side = int(kSide * scale), top = int(kTop * scale);
  // The full size even when partly covered, so that the lines don't wrap anew while the page
  // scrolls.
  gtk_widget_set_size_request(frame_, place.width, place.height);
  gtk_layout_move(layout, frame_, x, y);
  gtk_widget_set_size_request(placeholder_, place.width - 2 * side, -1);
  gtk_layout_move(layout, placeholder_, x + side, y + top);
  GtkTextView* text = GTK_TEXT_VIEW(text_);
  gtk_text_view_set_left_margin(text, side);
  gtk_text_view_set_right_margin(text, side);
  gtk_text_view_set_top_margin(text, top);
  gtk_text_view_set_bottom_margin(text, top);
  // GTK doesn't know x_ and y_. Without this it might not ask the position handler again when the
  // field has only moved.
  gtk_widget_queue_resize(sight_);
  gtk_widget_show(sight_);
  return true;
}

void PracticeField::set_look(const Look& look, double scale) {
  const Colours now = colours(look.dark);
  // The first rule clears the desktop theme's look from all parts; the later ones set what the
  // field needs. Only numbers and the colours above go into the CSS, none of the page's strings.
  char* css = g_strdup_printf(
      "#practice, #practice * { background: none; border: none; font-size: %dpx; }"
      "#practice scrolledwindow { background: %s; border-radius: %dpx; }"
      "#practice text { color: %s; caret-color: %s; }"
      "#practice selection { color: %s; background: %s; }"
      "#practice label { color: %s; }",
      int(kFontSize * scale), now.background, int(kCorner * scale), now.text, now.accent,
      now.background, now.accent, now.placeholder);
  gtk_css_provider_load_from_data(style_, css, -1, nullptr);
  g_free(css);
  gtk_label_set_text(GTK_LABEL(placeholder_), look.placeholder.c_str());
  AtkObject* read_out = gtk_widget_get_accessible(text_);
  atk_object_set_name(read_out, look.name.c_str());
  atk_object_set_description(read_out, look.description.c_str());
}

void PracticeField::hide() {
  // Asked before hiding, which takes the focus away. The keys then go to the page instead of
  // nowhere.
  const bool had_focus = gtk_widget_is_focus(text_);
  gtk_widget_hide(sight_);
  if (had_focus) gtk_widget_grab_focus(page_);
}

bool PracticeField::is_in_front() const {
  return gtk_widget_get_visible(sight_) &&
         gtk_window_is_active(GTK_WINDOW(gtk_widget_get_toplevel(overlay_)));
}

PracticeField::Content PracticeField::content() const {
  GtkTextBuffer* buffer = buffer_of(text_);
  GtkTextIter start, end;
  gtk_text_buffer_get_bounds(buffer, &start, &end);
  Content content{.text = text_between(buffer, start, end)};
  // The bounds come in order whichever way the user selected; without a selection both are the
  // caret.
  gtk_text_buffer_get_selection_bounds(buffer, &start, &end);
  content.from = gtk_text_iter_get_offset(&start);
  content.to = gtk_text_iter_get_offset(&end);
  return content;
}

delivery::Surroundings PracticeField::surroundings() const {
  GtkTextBuffer* buffer = buffer_of(text_);
  GtkTextIter start, from, to, end;
  gtk_text_buffer_get_bounds(buffer, &start, &end);
  gtk_text_buffer_get_selection_bounds(buffer, &from, &to);
  // The selected text is in neither part, because an insertion replaces it.
  return {text_between(buffer, start, from), text_between(buffer, to, end)};
}

bool PracticeField::insert(std::string_view text) {
  const Content before = content();
  const char* whole = before.text.c_str();
  const int caret = before.from + int(g_utf8_strlen(text.data(), gssize(text.size())));
  GtkTextBuffer* buffer = buffer_of(text_);
  // Checked before anything is deleted, or the buffer's handler could refuse the text once the
  // selection is gone. For "abcde" with 1 to 3 selected, "XY" puts the caret at 3 and makes 3 + 5
  // - 3 = 5 characters, "aXYde".
  if (caret + gtk_text_buffer_get_char_count(buffer) - before.to > kLongestText) return false;
  // GTK counts characters, std::string bytes: after three Cyrillic letters, character 3 is byte 6.
  const auto place = [whole](int character) {
    return std::size_t(g_utf8_offset_to_pointer(whole, character) - whole);
  };
  const Content expected{.text = before.text.substr(0, place(before.from))
                                     .append(text)
                                     .append(before.text, place(before.to)),
                         .from = caret,
                         .to = caret};
  gtk_text_buffer_begin_user_action(buffer);
  gtk_text_buffer_delete_selection(buffer, TRUE, TRUE);
  gtk_text_buffer_insert_at_cursor(buffer, text.data(), int(text.size()));
  gtk_text_buffer_end_user_action(buffer);
  gtk_text_view_scroll_mark_onscreen(GTK_TEXT_VIEW(text_), gtk_text_buffer_get_insert(buffer));
  return content() == expected;
}

void PracticeField::select_all() {
  GtkTextBuffer* buffer = buffer_of(text_);
  GtkTextIter start, end;
  gtk_text_buffer_get_bounds(buffer, &start, &end);
  gtk_text_buffer_select_range(buffer, &start, &end);
}

void PracticeField::take_focus() {
  gtk_widget_grab_focus(text_);
}

bool PracticeField::take_focus_for_tab(bool backwards) {
  // The page can take the focus here only for a Tab the user has just pressed in it, in the same
  // direction: 300 ms later is in time, 700 ms is not.
  if (!tab_ || tab_->backwards != backwards || steady_clock::now() - tab_->pressed > 500ms ||
      !gtk_widget_has_focus(page_) || !is_in_front())
    return false;
  // One press counts once; a second call for it is refused.
  tab_.reset();
  take_focus();
  return true;
}

}  // namespace quillvox::windows
