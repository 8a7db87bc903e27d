// The text field that the setup's practice lays over the main window's page. It is a widget of the
// window, not of the page, so that a dictation goes into a real field. Main thread only.
#pragma once

#include <chrono>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "dictation/delivery/join.h"

using GtkCssProvider = struct _GtkCssProvider;
using GtkWidget = struct _GtkWidget;

namespace quillvox::windows {

class PracticeField {
 public:
  struct Events {
    std::function<void(bool focused)> focus;
    std::function<void(bool backwards)> tab;  // which gave the focus back to the page
    std::function<void()> page_changed;       // its size or zoom: the field may stand elsewhere now
  };
  // Hidden at first. The page lies in the overlay, which outlives the field.
  PracticeField(GtkWidget* overlay, GtkWidget* page, Events events);
  ~PracticeField();
  PracticeField(const PracticeField&) = delete;

  struct Area {
    double x = 0, y = 0, width = 0, height = 0;  // in the page's own pixels
  };
  struct Look {
    Area area;
    Area visible;  // what scrolling leaves in sight around it
    std::string name, description, placeholder;
    bool dark = false;
  };
  // False: it is too small or out of sight, and hidden.
  bool show(const Look& look);
  void hide();
  bool is_in_front() const;  // shown, and in the window that the user works in

  struct Content {
    std::string text;
    int from = 0, to = 0;  // what is selected, in characters
    bool operator==(const Content&) const = default;
  };
  Content content() const;
  delivery::Surroundings surroundings() const;  // of what is selected
  // In the place of what is selected. False: it doesn't stand there as it should.
  bool insert(std::string_view text);
  void select_all();

  void take_focus();
  // The same for a press of Tab in the page, if there was one just now that hasn't been used yet.
  bool take_focus_for_tab(bool backwards);

 private:
  void set_look(const Look& look, double scale);

  struct Tab {
    std::chrono::steady_clock::time_point pressed;
    bool backwards = false;
  };

  GtkWidget* const overlay_;
  GtkWidget* const page_;
  const Events events_;
  GtkWidget* const sight_;  // as large as what is in sight, it cuts off the rest
  GtkWidget* const frame_;
  GtkWidget* const text_;
  GtkWidget* const placeholder_;
  GtkCssProvider* const style_;
  std::optional<Tab> tab_;
  unsigned last_tab_ = 0;  // the event's time
  int page_width_ = 0, page_height_ = 0;
  int x_ = 0, y_ = 0, width_ = 0, height_ = 0;  // of what is in sight, within the page
};

}  // namespace quillvox::windows
