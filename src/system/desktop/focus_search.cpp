#include "system/desktop/focus_search.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <string_view>
#include <utility>

namespace quillvox::desktop {
namespace {

using std::chrono::steady_clock;

constexpr auto kSearchPatience = std::chrono::milliseconds(500);
constexpr int kLongestSearch = 3000;  // elements

// Roles, as the bus numbers them.
constexpr unsigned kMenuBar = 34;
constexpr unsigned kPasswordText = 40;
constexpr unsigned kTerminal = 60;
constexpr unsigned kWebPage = 95;
// Elements of these roles may be anything: programs that draw their text themselves show no better.
constexpr std::array<unsigned, 17> kTellingNothing{
    0,  6,  18, 20, 23, 24, 30, 37,
    39,  // invalid, canvas, drawing area, filler, frame, panes, tab, panel
    46, 49, 67, 68, 69, 70, 75, 78,  // root pane, scroll pane, unknown, viewport, window, embedded
};

int child_count(const Bus& bus, const AccessibleElement& element) {
  auto count = property(bus, element, kAccessible, "ChildCount", G_VARIANT_TYPE_INT32);
  return count ? g_variant_get_int32(count.get()) : 0;
}

std::optional<AccessibleElement> first_child(const Bus& bus, const AccessibleElement& element) {
  auto answer =
      bus.call(element, kAccessible, "GetChildAtIndex", g_variant_new("(i)", 0), "((so))");
  if (!answer) return {};
  const char *program, *path;
  g_variant_get(answer->get(), "((&s&o))", &program, &path);
  if (!*program) return {};
  return AccessibleElement{program, path};
}

std::optional<unsigned> role_of(const Bus& bus, const AccessibleElement& element) {
  auto answer = bus.call(element, kAccessible, "GetRole", nullptr, "(u)");
  if (!answer) return {};
  std::uint32_t role = 0;
  g_variant_get(answer->get(), "(u)", &role);
  return role;
}

std::optional<AccessibleElement> find_program(const Bus& bus, pid_t process) {
  auto programs = children(bus, {kRegistry, kRoot});
  if (!programs || process == 0) return {};
  for (auto& program : *programs) {
    if (process_of(bus, program) == process) return program;
  }
  return {};
}

// The program looks for them itself, with all that the window holds: a spreadsheet would go through
// every cell it could have. For web pages it is the only way that is fast enough.
Elements focused_parts(const Bus& bus, const AccessibleElement& window) {
  // Anything with all of these states, in the order of the page.
  auto* question = g_variant_new_parsed(
      "(([%i, 0], 1, @a{ss} {}, 1, @ai [], 1, @as [], 1, false), uint32 1, 0, true)",
      1 << kFocused);
  return elements_in(
             bus.call(window, "org.a11y.atspi.Collection", "GetMatches", question, "(a(so))"))
      .value_or(Elements());
}

// Goes through the elements of a program's active window until it meets the one that is meant.
class FocusSearch {
 public:
  FocusSearch(const Bus& bus, std::string toolkit) : bus_(bus), toolkit_(std::move(toolkit)) {}

  struct Found {
    AccessibleElement element;
    std::uint64_t states;
  };
  // Nothing: there is none, or the program hangs, or it takes too long.
  std::optional<Found> run(const Elements& windows) {
    for (const auto& window : windows) {
      const auto window_states = states(bus_, window);
      if (!window_states) return {};
      if (has(*window_states, kActive)) to_visit_.push_back(window);
    }
    if (toolkit_ == "Gecko" || toolkit_ == "Chromium") ask_browser();
    const auto end = steady_clock::now() + kSearchPatience;
    for (int visited = 0; !to_visit_.empty() || !doubtful_.empty(); ++visited) {
      if (visited == kLongestSearch || steady_clock::now() > end) return {};
      const bool in_doubt = to_visit_.empty();
      auto& next = in_doubt ? doubtful_ : to_visit_;
      auto element = std::move(next.back());
      next.pop_back();
      const Step step = visit(std::move(element), in_doubt);
      if (step == Step::Hangs) return {};
      if (step == Step::Found) break;
    }
    return focused_;
  }

 private:
  enum class Step : std::uint8_t { GoOn, Found, Hangs };

  void ask_browser() {
    for (auto& window : std::exchange(to_visit_, {})) {
      // Chromium tells of its pages only after somebody asked for this.
      bus_.call(window, kAccessible, "GetAttributes", nullptr, "(a{ss})");
      for (auto& element : focused_parts(bus_, window)) {
        if (is_meant(element, states(bus_, element).value_or(0))) break;
      }
    }
  }

  Step visit(AccessibleElement element, bool in_doubt) {
    const auto its_states = states(bus_, element);
    if (!its_states) return its_states.error() == CallError::Hangs ? Step::Hangs : Step::GoOn;
    const bool showing = is_showing(*its_states);
    // Hidden with what surrounds it.
    if (has(*its_states, kVisible) && !showing) return Step::GoOn;
    // A web view's frame claims to be neither, and is on the screen. So do the hundreds of entries
    // in the closed menus of a Qt program, and are not: they come last.
    if (!showing && !in_doubt) {
      doubtful_.push_back(std::move(element));
      return Step::GoOn;
    }
    if (is_meant(element, *its_states)) return Step::Found;
    return visit_later(element, *its_states);
  }

  // What the element holds.
  Step visit_later(const AccessibleElement& element, std::uint64_t its_states) {
    // A spreadsheet has more cells than it could ever list.
    if (has(its_states, kManagesDescendants) && child_count(bus_, element) > kLongestSearch) {
      return Step::GoOn;
    }
    const auto inner = children(bus_, element);
    if (!inner) return inner.error() == CallError::Hangs ? Step::Hangs : Step::GoOn;
    // An office program has a thousand entries in its menus, and takes milliseconds for each.
    if (inner->size() > 5 && role_of(bus_, element) == kMenuBar) return Step::GoOn;
    to_visit_.insert(to_visit_.end(), inner->rbegin(), inner->rend());
    // The place of a web page, which another process draws. It has no states and keeps the page out
    // of the list of what it holds.
    if (inner->empty() && its_states == 0) {
      if (auto page = first_child(bus_, element)) to_visit_.push_back(*page);
    }
    return Step::GoOn;
  }

  // Containers may call themselves focused as well; the innermost one that takes text is meant.
  bool is_meant(const AccessibleElement& element, std::uint64_t its_states) {
    if (!has(its_states, kFocused)) return false;
    focused_ = {element, its_states};
    if (!has(its_states, kEditable)) return role_of(bus_, element) == kTerminal;
    return is_showing(its_states);
  }

  // GTK 4 says of nothing but its windows that it is showing. GTK 3 calls itself "gtk".
  bool is_showing(std::uint64_t its_states) const {
    return has(its_states, kShowing) || toolkit_ == "GTK";
  }

  const Bus& bus_;
  const std::string toolkit_;
  Elements to_visit_, doubtful_;  // the next one last
  std::optional<Found> focused_;
};

}  // namespace

Focus find_focus(const Bus& bus, pid_t process) {
  const auto program = find_program(bus, process);
  if (!program) return {};
  const auto windows = children(bus, *program);
  if (!windows) return {};
  const auto focused = FocusSearch(bus, toolkit(bus, *program)).run(*windows);
  if (!focused) return {};
  const auto kind = classify(bus, focused->element, focused->states);
  if (kind == FocusKind::Untold) return {};
  return {kind, focused->element};
}

FocusKind classify(const Bus& bus, const AccessibleElement& element, std::uint64_t states) {
  auto role = role_of(bus, element);
  if (!role) return FocusKind::Untold;
  if (role == kPasswordText) return FocusKind::Other;
  if (role == kTerminal) return FocusKind::Terminal;
  if (has(states, kEditable)) {
    return has(states, kEnabled) || has(states, kSensitive) ? FocusKind::TextField
                                                            : FocusKind::Other;
  }
  // Browsers give a page the focus when the user clicks beside all of its fields, and drop what is
  // pasted then. An empty one has not told of its fields yet.
  if (role == kWebPage) return child_count(bus, element) > 0 ? FocusKind::Other : FocusKind::Untold;
  return std::ranges::find(kTellingNothing, *role) != kTellingNothing.end() ? FocusKind::Untold
                                                                            : FocusKind::Other;
}

}  // namespace quillvox::desktop
