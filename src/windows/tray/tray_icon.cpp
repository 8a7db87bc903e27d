// GTK calls its status icons old. The newer kinds tell of no right click on some desktops, and not
// of its place on others.
#define GDK_DISABLE_DEPRECATION_WARNINGS
#include "windows/tray/tray_icon.h"

#include <gtk/gtk.h>

#include <utility>

#include "system/desktop/x11_connection.h"
#include "windows/web/pages.h"

namespace quillvox::windows {
namespace {

// Whether the panel tells in which colours its icons are seen.
bool panel_has_colours() {
  // The owner of this selection is the panel of the first screen. One value of its colours is
  // enough to know that it tells them, so no more is read; a failed step counts as no colours.
  auto x = desktop::X11Connection::open();
  if (!x) return false;
  const xcb_atom_t tray = x->atom("_NET_SYSTEM_TRAY_S0");
  const auto panel = x->reply(xcb_get_selection_owner_reply, xcb_get_selection_owner(*x, tray));
  if (!panel) return false;
  const auto colours =
      x->reply(xcb_get_property_reply,
               xcb_get_property(*x, 0, (*panel)->owner, x->atom("_NET_SYSTEM_TRAY_COLORS"),
                                XCB_ATOM_CARDINAL, 0, 1));
  return colours && (*colours)->value_len > 0;
}

// An item without text becomes a separator whatever else it holds. A mark of false still makes a
// radio entry, just not the chosen one; no mark at all makes a plain entry.
GtkWidget* make_entry(const MenuItem& item) {
  if (item.text.empty()) return gtk_separator_menu_item_new();
  if (!item.marked) return gtk_menu_item_new_with_label(item.text.c_str());
  GtkWidget* entry = gtk_check_menu_item_new_with_label(item.text.c_str());
  gtk_check_menu_item_set_draw_as_radio(GTK_CHECK_MENU_ITEM(entry), true);
  // Setting this to true emits "activate". It does no harm here because make_menu() connects the
  // handler afterwards; connected earlier, building the menu would already choose the item.
  gtk_check_menu_item_set_active(GTK_CHECK_MENU_ITEM(entry), *item.marked);
  return entry;
}

GtkWidget* make_menu(const std::vector<MenuItem>& items) {
  GtkWidget* menu = gtk_menu_new();
  using Chosen = std::function<void()>;
  for (const MenuItem& item : items) {
    GtkWidget* entry = make_entry(item);
    gtk_widget_set_sensitive(entry, item.enabled);
    if (!item.below.empty()) gtk_menu_item_set_submenu(GTK_MENU_ITEM(entry), make_menu(item.below));
    if (item.chosen) {
      // The entry owns a copy of the function, which GTK deletes along with the signal's closure.
      // The items can therefore go away as soon as the menu is built.
      g_signal_connect_data(
          entry, "activate", G_CALLBACK(+[](GtkMenuItem*, Chosen* act) { (*act)(); }),
          new Chosen(item.chosen),
          [](gpointer act, GClosure*) { delete static_cast<Chosen*>(act); }, GConnectFlags(0));
    }
    gtk_menu_shell_append(GTK_MENU_SHELL(menu), entry);
  }
  return menu;
}

}  // namespace

TrayIcon::TrayIcon(Events events) : events_(std::move(events)) {
  built_pages();  // with the pictures
  icon_ = gtk_status_icon_new();
  auto clicked = +[](TrayIcon* self) { self->events_.clicked(); };
  g_signal_connect_swapped(icon_, "activate", G_CALLBACK(clicked), this);
  auto menu = +[](GtkStatusIcon*, guint button, guint time, TrayIcon* self) {
    // Button 0 means the keyboard. For the mouse, the handler of the button's release below opens
    // the window instead.
    if (button == 0) self->open_menu(time);
  };
  g_signal_connect(icon_, "popup-menu", G_CALLBACK(menu), this);
  auto released = +[](GtkStatusIcon*, GdkEventButton* event, TrayIcon* self) -> gboolean {
    if (event->button == GDK_BUTTON_SECONDARY) self->events_.right_clicked();
    return FALSE;
  };
  g_signal_connect(icon_, "button-release-event", G_CALLBACK(released), this);
  auto changed = +[](TrayIcon* self) {
    // Another panel may differ in this, so it is asked anew and the icon redrawn before the others
    // are told.
    self->panel_has_colours_ = panel_has_colours();
    self->draw();
    self->events_.panel_changed();
  };
  g_signal_connect_swapped(icon_, "notify::embedded", G_CALLBACK(changed), this);
}

TrayIcon::~TrayIcon() {
  // Goes first, so that no signal reaches this object while it is being destroyed.
  g_signal_handlers_disconnect_by_data(icon_, this);
  g_object_unref(icon_);
  if (menu_) gtk_widget_destroy(menu_);
}

void TrayIcon::show(const std::string& picture, const std::string& tooltip) {
  // Kept so that draw() can choose between the two kinds again when the panel changes:
  // "quillvox-idle" or "quillvox-idle-symbolic".
  picture_ = picture;
  draw();
  gtk_status_icon_set_title(icon_, tooltip.c_str());
  gtk_status_icon_set_tooltip_text(icon_, tooltip.c_str());
}

// GTK draws a symbolic icon in the colour of the panel's text, and in black where it can't know it:
// on a dark panel nobody would see it.
void TrayIcon::draw() {
  const std::string name = picture_ + (panel_has_colours_ ? "-symbolic" : "");
  gtk_status_icon_set_from_icon_name(icon_, name.c_str());
}

bool TrayIcon::is_in_panel() const {
  return gtk_status_icon_is_embedded(icon_);
}

void TrayIcon::set_visible(bool visible) {
  gtk_status_icon_set_visible(icon_, visible);
}

void TrayIcon::open_menu(unsigned time) {
  // The last menu stays until the next opening or the destructor, as its entries hold the
  // functions that a choice runs.
  if (menu_) gtk_widget_destroy(menu_);
  menu_ = make_menu(events_.menu());
  gtk_widget_show_all(menu_);
  gtk_menu_popup(GTK_MENU(menu_), nullptr, nullptr, gtk_status_icon_position_menu, icon_, 0, time);
}

}  // namespace quillvox::windows
