// The program's icon in the panel, with a plain menu. Main thread only.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

using GtkStatusIcon = struct _GtkStatusIcon;
using GtkWidget = struct _GtkWidget;

namespace quillvox::windows {

struct MenuItem {  // a line between others when it has no text
  std::string text = {};
  std::function<void()> chosen = {};
  std::optional<bool> marked = {};  // one of several to choose from
  bool enabled = true;
  std::vector<MenuItem> below = {};
};

// What the tray's logic asks of its icon.
class TrayIcon {
 public:
  struct Events {
    std::function<void()> clicked;  // or chosen with the keyboard
    std::function<void()> right_clicked;
    std::function<std::vector<MenuItem>()> menu;  // opened with the keyboard
    std::function<void()> panel_changed;          // one took the icon, or went away
  };

  explicit TrayIcon(Events events);
  ~TrayIcon();
  TrayIcon(const TrayIcon&) = delete;

  // The picture is the name of an icon in the pages' bundle.
  void show(const std::string& picture, const std::string& tooltip);
  bool is_in_panel() const;
  void set_visible(bool visible);

 private:
  void draw();
  void open_menu(unsigned time);

  const Events events_;
  GtkStatusIcon* icon_;
  std::string picture_ = "quillvox";
  bool panel_has_colours_ = false;
  GtkWidget* menu_ = nullptr;
};

}  // namespace quillvox::windows
