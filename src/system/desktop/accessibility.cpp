#include "system/desktop/accessibility.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <expected>
#include <future>
#include <mutex>
#include <thread>
#include <utility>
#include <vector>

#include "base/hand_over.h"
#include "base/thread.h"
#include "system/desktop/dbus.h"

// The accessibility bus is spoken to directly. GTK, which shares this process, speaks to it through
// libatspi, and that library is for one thread only.

namespace quillvox::desktop {
namespace {

using std::chrono::steady_clock;

constexpr int kPatience = 500;  // milliseconds, for each answer
constexpr auto kSearchPatience = std::chrono::milliseconds(500);
constexpr int kLongestSearch = 3000;  // elements

constexpr char kRoot[] = "/org/a11y/atspi/accessible/root";
constexpr char kRegistry[] = "org.a11y.atspi.Registry";
constexpr char kRegistryPath[] = "/org/a11y/atspi/registry";
constexpr char kAccessible[] = "org.a11y.atspi.Accessible";
constexpr char kText[] = "org.a11y.atspi.Text";
constexpr char kEditableText[] = "org.a11y.atspi.EditableText";
// GTK 4 says of nothing but its windows that it is showing. GTK 3 calls itself "gtk".
constexpr std::string_view kGtk4 = "GTK";
constexpr char kEvent[] = "org.a11y.atspi.Event.Object";

// Bits of an element's states, and its roles, as the bus numbers them.
enum State : unsigned {
  kActive = 1,
  kEditable = 7,
  kEnabled = 8,
  kFocused = 12,
  kSensitive = 24,
  kShowing = 25,
  kVisible = 30,
  kManagesDescendants = 31
};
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

enum class CallError { Refused, Hangs };

class Bus {
 public:
  static std::unique_ptr<Bus> connect() {
    auto session = connect_to(G_BUS_TYPE_SESSION);
    if (!session) return {};
    const Bus desktop(std::move(session));
    // Asking for the address starts the accessibility bus where it doesn't run yet.
    auto answer = desktop.call("org.a11y.Bus", "/org/a11y/bus", "org.a11y.Bus", "GetAddress",
                               nullptr, "(s)", 5000);
    if (!answer) return {};
    // Browsers tell nothing, not even that a field is for a password, before somebody listens.
    desktop.call(
        "org.a11y.Bus", "/org/a11y/bus", "org.freedesktop.DBus.Properties", "Set",
        g_variant_new("(ssv)", "org.a11y.Status", "IsEnabled", g_variant_new_boolean(true)), "()");
    const char* accessibility = nullptr;
    g_variant_get(answer->get(), "(&s)", &accessibility);
    auto bus = connect_to(accessibility);
    return bus ? std::make_unique<Bus>(std::move(bus)) : nullptr;
  }

  explicit Bus(GOwned<GDBusConnection> connection) : connection_(std::move(connection)) {}
  GDBusConnection* connection() const { return connection_.get(); }

  std::expected<GOwned<GVariant>, CallError> call(const char* program, const char* path,
                                                  const char* interface, const char* method,
                                                  GVariant* arguments, const char* answer_type,
                                                  int patience = kPatience) const {
    GError* failure = nullptr;
    GOwned<GVariant> answer(g_dbus_connection_call_sync(
        connection_.get(), program, path, interface, method, arguments, G_VARIANT_TYPE(answer_type),
        G_DBUS_CALL_FLAGS_NONE, patience, nullptr, &failure));
    if (answer) return answer;
    GOwned<GError> error(failure);
    return std::unexpected(g_error_matches(failure, G_IO_ERROR, G_IO_ERROR_TIMED_OUT)
                               ? CallError::Hangs
                               : CallError::Refused);
  }

  std::expected<GOwned<GVariant>, CallError> call(const AccessibleElement& element,
                                                  const char* interface, const char* method,
                                                  GVariant* arguments,
                                                  const char* answer_type) const {
    return call(element.program.c_str(), element.path.c_str(), interface, method, arguments,
                answer_type);
  }

 private:
  GOwned<GDBusConnection> connection_;
};

std::expected<std::uint64_t, CallError> states(const Bus& bus, const AccessibleElement& element) {
  auto answer = bus.call(element, kAccessible, "GetState", nullptr, "(au)");
  if (!answer) return std::unexpected(answer.error());
  GOwned<GVariant> words(g_variant_get_child_value(answer->get(), 0));
  std::uint64_t result = 0;
  for (gsize i = 0; i < std::min<gsize>(2, g_variant_n_children(words.get())); ++i) {
    std::uint32_t word;
    g_variant_get_child(words.get(), i, "u", &word);
    result |= std::uint64_t{word} << (32 * i);
  }
  return result;
}

GOwned<GVariant> property(const Bus& bus, const AccessibleElement& element, const char* interface,
                          const char* name, const GVariantType* type) {
  auto answer = bus.call(element, "org.freedesktop.DBus.Properties", "Get",
                         g_variant_new("(ss)", interface, name), "(v)");
  if (!answer) return {};
  GOwned<GVariant> box(g_variant_get_child_value(answer->get(), 0));
  GOwned<GVariant> value(g_variant_get_variant(box.get()));
  if (!g_variant_is_of_type(value.get(), type)) return {};
  return value;
}

bool has(std::uint64_t states, State state) {
  return (states >> state & 1) != 0;
}

using Elements = std::vector<AccessibleElement>;
std::expected<Elements, CallError> elements_in(std::expected<GOwned<GVariant>, CallError> answer) {
  if (!answer) return std::unexpected(answer.error());
  GOwned<GVariant> list(g_variant_get_child_value(answer->get(), 0));
  Elements result;
  for (gsize i = 0; i < g_variant_n_children(list.get()); ++i) {
    const char *program, *path;
    g_variant_get_child(list.get(), i, "(&s&o)", &program, &path);
    if (*program) result.push_back({program, path});
  }
  return result;
}

std::expected<Elements, CallError> children(const Bus& bus, const AccessibleElement& element) {
  return elements_in(bus.call(element, kAccessible, "GetChildren", nullptr, "(a(so))"));
}

int child_count(const Bus& bus, const AccessibleElement& element) {
  auto count = property(bus, element, kAccessible, "ChildCount", G_VARIANT_TYPE_INT32);
  return count ? g_variant_get_int32(count.get()) : 0;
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

void register_event(const Bus& bus, const char* event) {
  bus.call(kRegistry, kRegistryPath, kRegistry, "RegisterEvent",
           g_variant_new("(s@ass)", event, g_variant_new_strv(nullptr, 0), ""), "()");
}

constexpr std::array kFieldEvents{"object:text-changed", "object:text-selection-changed",
                                  "object:state-changed"};

std::optional<Accessibility::Range> marked(const Bus& bus, const AccessibleElement& field) {
  auto answer = bus.call(field, kText, "GetSelection", g_variant_new("(i)", 0), "(ii)");
  if (!answer) return {};
  int from = 0, to = 0;
  g_variant_get(answer->get(), "(ii)", &from, &to);
  if (from < 0 || from >= to) return {};
  return Accessibility::Range{from, to};
}

std::string toolkit(const Bus& bus, const AccessibleElement& element) {
  auto name = property(bus, {element.program, kRoot}, "org.a11y.atspi.Application", "ToolkitName",
                       G_VARIANT_TYPE_STRING);
  return name ? g_variant_get_string(name.get(), nullptr) : "";
}

int characters(std::string_view text) {
  return static_cast<int>(
      std::ranges::count_if(text, [](char byte) { return (byte & 0xc0) != 0x80; }));
}

// The toolkits disagree on what the length of an inserted text counts: bytes, or for Qt units of
// UTF-16, and it reads on behind the text when there are fewer of them.
int length_for(const Bus& bus, const AccessibleElement& field, std::string_view text) {
  return static_cast<int>(toolkit(bus, field) == "Qt" ? utf16_units(text) : text.size());
}

// Asks only the bus, never the programs: one that hangs must not stand in another's way. 0: the
// program has ended.
pid_t process_of(const Bus& bus, const AccessibleElement& element) {
  auto answer = bus.call(kBus, kBusPath, kBus, "GetConnectionUnixProcessID",
                         g_variant_new("(s)", element.program.c_str()), "(u)");
  std::uint32_t number = 0;
  if (answer) g_variant_get(answer->get(), "(u)", &number);
  return static_cast<pid_t>(number);
}

std::optional<AccessibleElement> find_program(const Bus& bus, pid_t process) {
  auto programs = children(bus, {kRegistry, kRoot});
  if (!programs || process == 0) return {};
  for (auto& program : *programs) {
    if (process_of(bus, program) == process) return program;
  }
  return {};
}

std::optional<AccessibleElement> find_active_window(const Bus& bus) {
  for (auto& program : children(bus, {kRegistry, kRoot}).value_or(Elements())) {
    for (auto& window : children(bus, program).value_or(Elements())) {
      if (has(states(bus, window).value_or(0), kActive)) return window;
    }
  }
  return {};
}

// The only ones that lie in the program itself.
bool is_window(const Bus& bus, const AccessibleElement& element) {
  auto parent = property(bus, element, kAccessible, "Parent", G_VARIANT_TYPE("(so)"));
  if (!parent) return false;
  const char *program, *path;
  g_variant_get(parent.get(), "(&s&o)", &program, &path);
  return AccessibleElement{program, path} == AccessibleElement{element.program, kRoot};
}

// What a signal of an element tells, as in "focused" and true. More comes with it that nobody needs
// here.
struct Told {
  std::string_view what;
  bool on;
};
std::optional<Told> told_by(GVariant* arguments) {
  if (!g_variant_is_of_type(arguments, G_VARIANT_TYPE_TUPLE) ||
      g_variant_n_children(arguments) < 2) {
    return {};
  }
  GOwned<GVariant> first(g_variant_get_child_value(arguments, 0));
  GOwned<GVariant> second(g_variant_get_child_value(arguments, 1));
  if (!g_variant_is_of_type(first.get(), G_VARIANT_TYPE_STRING) ||
      !g_variant_is_of_type(second.get(), G_VARIANT_TYPE_INT32)) {
    return {};
  }
  // The text belongs to the arguments.
  return Told{g_variant_get_string(first.get(), nullptr), g_variant_get_int32(second.get()) != 0};
}

}  // namespace

std::size_t utf16_units(std::string_view text) {
  std::size_t units = 0;
  for (unsigned char byte : text) {
    if ((byte & 0xc0) != 0x80) units += byte >= 0xf0 ? 2 : 1;
  }
  return units;
}

struct Accessibility::State {
  std::unique_ptr<Bus> bus;
  // Events arrive in this context, which the thread runs.
  GOwned<GMainContext> context{g_main_context_new()};
  GOwned<GMainLoop> loop{g_main_loop_new(context.get(), false)};
  std::jthread thread;
  int watches = 0;  // only touched on the thread

  // Subscriptions belong to the thread that receives them.
  void run_on_thread(std::function<void()> body) {
    std::packaged_task<void()> task(std::move(body));
    base::hand_over(&task);
    g_main_context_invoke(
        context.get(),
        [](gpointer work) -> gboolean {
          base::take_over(work);
          (*static_cast<std::packaged_task<void()>*>(work))();
          return G_SOURCE_REMOVE;
        },
        &task);
    task.get_future().wait();
  }

  // Programs send events only while somebody is registered for them.
  void register_events(const char* method) {
    for (auto* event : kFieldEvents) {
      if (method == std::string_view("RegisterEvent")) {
        register_event(*bus, event);
      } else {
        bus->call(kRegistry, kRegistryPath, kRegistry, method, g_variant_new("(s)", event), "()");
      }
    }
  }

  std::once_flag windows_followed;
  base::Watch<AccessibleWindow> active;

  void follow_windows() {
    register_event(*bus, "object:state-changed:active");
    run_on_thread([this] {
      g_main_context_push_thread_default(context.get());
      g_dbus_connection_signal_subscribe(
          bus->connection(), nullptr, kEvent, "StateChanged", nullptr, "active",
          G_DBUS_SIGNAL_FLAGS_NONE,
          [](GDBusConnection*, const char* program, const char* path, const char*, const char*,
             GVariant* arguments, gpointer self) {
            const auto told = told_by(arguments);
            if (told) static_cast<State*>(self)->note_active({program, path}, told->on);
          },
          this, nullptr);
      g_dbus_connection_signal_subscribe(
          bus->connection(), kBus, kBus, "NameOwnerChanged", nullptr, nullptr,
          G_DBUS_SIGNAL_FLAGS_NONE,
          [](GDBusConnection*, const char*, const char*, const char*, const char*,
             GVariant* arguments, gpointer self) {
            const char *name, *owner;
            g_variant_get(arguments, "(&s&s&s)", &name, nullptr, &owner);
            if (!*owner) static_cast<State*>(self)->note_end(name);
          },
          this, nullptr);
      g_main_context_pop_thread_default(context.get());
    });
    look_around();
  }

  void look_around() {
    const auto found = find_active_window(*bus);
    if (!found) return;
    active.change([&, process = process_of(*bus, *found)](AccessibleWindow& now) {
      if (now.process != 0) return false;  // a program has told of another one meanwhile
      now = {*found, process};
      return true;
    });
  }

  void note_active(const AccessibleElement& element, bool is_active) {
    if (is_active) {
      if (is_window(*bus, element)) active.set({element, process_of(*bus, element)});
    } else {
      clear_active([&](const AccessibleElement& now) { return now == element; });
    }
  }
  void note_end(std::string_view program) {
    clear_active([&](const AccessibleElement& now) { return now.program == program; });
  }
  template <class Which>
  void clear_active(Which which) {
    active.change([&](AccessibleWindow& now) {
      if (!which(now.element)) return false;
      now = {};
      return true;
    });
  }
};

std::unique_ptr<Accessibility> Accessibility::connect() {
  auto bus = Bus::connect();
  if (!bus) return {};
  // Chromium says which of its windows is active only while somebody wants to hear of something.
  register_event(*bus, "window:activate");
  auto state = std::make_unique<State>();
  state->bus = std::move(bus);
  return std::unique_ptr<Accessibility>(new Accessibility(std::move(state)));
}

Accessibility::Accessibility(std::unique_ptr<State> state) : state_(std::move(state)) {
  state_->thread = base::start_thread("accessibility", [state = state_.get()](std::stop_token) {
    g_main_loop_run(state->loop.get());
  });
}

Accessibility::~Accessibility() {
  // Posted, so that it also ends a loop that has not begun yet.
  g_main_context_invoke(
      state_->context.get(),
      [](gpointer loop) -> gboolean {
        g_main_loop_quit(static_cast<GMainLoop*>(loop));
        return G_SOURCE_REMOVE;
      },
      state_->loop.get());
  state_->thread.join();
}

base::Watch<AccessibleWindow>& Accessibility::active_window() {
  std::call_once(state_->windows_followed, [&] { state_->follow_windows(); });
  return state_->active;
}

AccessibleWindow Accessibility::look_for_active_window() {
  state_->look_around();
  return state_->active.value();
}

Focus Accessibility::focus(pid_t process) {
  auto& bus = *state_->bus;
  auto program = find_program(bus, process);
  if (!program) return {};
  auto windows = children(bus, *program);
  if (!windows) return {};

  const auto kit = toolkit(bus, *program);
  const bool tells_showing = kit != kGtk4;
  std::optional<std::pair<AccessibleElement, std::uint64_t>> focused;
  // Containers may call themselves focused as well; the innermost one that takes text is meant.
  auto is_meant = [&](const AccessibleElement& element, std::uint64_t its_states) {
    if (!has(its_states, kFocused)) return false;
    focused = {element, its_states};
    if (!has(its_states, kEditable)) return role_of(bus, element) == kTerminal;
    return has(its_states, kShowing) || !tells_showing;
  };

  Elements to_visit, doubtful;
  for (auto& window : *windows) {
    auto window_states = states(bus, window);
    if (!window_states) return {};
    if (has(*window_states, kActive)) to_visit.push_back(window);
  }
  if (kit == "Gecko" || kit == "Chromium") {
    for (auto& window : std::exchange(to_visit, {})) {
      // Chromium tells of its pages only after somebody asked for this.
      bus.call(window, kAccessible, "GetAttributes", nullptr, "(a{ss})");
      for (auto& element : focused_parts(bus, window)) {
        if (is_meant(element, states(bus, element).value_or(0))) break;
      }
    }
  }
  const auto end = steady_clock::now() + kSearchPatience;
  for (int visited = 0; !to_visit.empty() || !doubtful.empty(); ++visited) {
    if (visited == kLongestSearch || steady_clock::now() > end) return {};
    const bool in_doubt = to_visit.empty();
    auto& next = in_doubt ? doubtful : to_visit;
    auto element = std::move(next.back());
    next.pop_back();
    auto element_states = states(bus, element);
    if (!element_states && element_states.error() == CallError::Hangs) return {};
    if (!element_states) continue;
    const bool showing = has(*element_states, kShowing) || !tells_showing;
    // Hidden with what surrounds it.
    if (has(*element_states, kVisible) && !showing) continue;
    // A web view's frame claims to be neither, and is on the screen. So do the hundreds of entries
    // in the closed menus of a Qt program, and are not: they come last.
    if (!showing && !in_doubt) {
      doubtful.push_back(std::move(element));
      continue;
    }
    if (is_meant(element, *element_states)) break;
    // A spreadsheet has more cells than it could ever list.
    if (has(*element_states, kManagesDescendants) && child_count(bus, element) > kLongestSearch) {
      continue;
    }
    auto inner = children(bus, element);
    if (!inner && inner.error() == CallError::Hangs) return {};
    // An office program has a thousand entries in its menus, and takes milliseconds for each.
    if (inner && inner->size() > 5 && role_of(bus, element) == kMenuBar) continue;
    if (inner) to_visit.insert(to_visit.end(), inner->rbegin(), inner->rend());
    // The place of a web page, which another process draws. It has no states and keeps the page out
    // of the list of what it holds.
    if (inner && inner->empty() && *element_states == 0) {
      if (auto page = first_child(bus, element)) to_visit.push_back(*page);
    }
  }
  if (!focused) return {};
  auto kind = classify(bus, focused->first, focused->second);
  if (kind == FocusKind::Untold) return {};
  return {kind, focused->first};
}

FocusKind Accessibility::kind(const AccessibleElement& element) {
  auto element_states = states(*state_->bus, element);
  if (!element_states) {
    return element_states.error() == CallError::Hangs ? FocusKind::Untold : FocusKind::Other;
  }
  if (!has(*element_states, kFocused)) return FocusKind::Other;
  return classify(*state_->bus, element, *element_states);
}

std::optional<Accessibility::Range> Accessibility::selection(const AccessibleElement& field) {
  if (auto selected = marked(*state_->bus, field)) return selected;
  auto value = property(*state_->bus, field, kText, "CaretOffset", G_VARIANT_TYPE_INT32);
  const int caret = value ? g_variant_get_int32(value.get()) : -1;
  return caret < 0 ? std::nullopt : std::optional(Range{caret, caret});
}

std::optional<int> Accessibility::caret(const AccessibleElement& field) {
  const auto selected = selection(field);
  return selected ? std::optional(selected->from) : std::nullopt;
}

std::optional<int> Accessibility::length(const AccessibleElement& field) {
  auto value = property(*state_->bus, field, kText, "CharacterCount", G_VARIANT_TYPE_INT32);
  return value ? std::optional(g_variant_get_int32(value.get())) : std::nullopt;
}

std::optional<std::string> Accessibility::text(const AccessibleElement& field, int from, int to) {
  auto answer = state_->bus->call(field, kText, "GetText", g_variant_new("(ii)", from, to), "(s)");
  if (!answer) return {};
  const char* text = nullptr;
  g_variant_get(answer->get(), "(&s)", &text);
  // Konsole adds a line break to whatever it is asked for.
  const bool is_longer = to > from && g_utf8_strlen(text, -1) > to - from;
  const char* const end = is_longer ? g_utf8_offset_to_pointer(text, to - from) : nullptr;
  return end ? std::string(text, end) : text;
}

Insertion Accessibility::insert(const AccessibleElement& field, std::string_view text) {
  auto& bus = *state_->bus;
  auto place = caret(field);
  if (!place) return Insertion::Refused;
  auto edit = [&](const char* method, GVariant* arguments) {
    auto answer = bus.call(field, kEditableText, method, arguments, "(b)");
    if (!answer) {
      return answer.error() == CallError::Hangs ? Insertion::Uncertain : Insertion::Refused;
    }
    gboolean done = false;
    g_variant_get(answer->get(), "(b)", &done);
    return done ? Insertion::Done : Insertion::Refused;
  };
  if (auto selected = marked(bus, field)) {
    auto deleted = edit("DeleteText", g_variant_new("(ii)", selected->from, selected->to));
    if (deleted != Insertion::Done) return deleted;
  }
  const auto inserted = edit("InsertText", g_variant_new("(isi)", *place, std::string(text).c_str(),
                                                         length_for(bus, field, text)));
  if (inserted != Insertion::Done) return inserted;
  // Firefox says so and inserts nothing. In some editors the caret stays before the text.
  for (int length : {characters(text), static_cast<int>(utf16_units(text))}) {
    if (this->text(field, *place, *place + length) != text) continue;
    if (caret(field) != *place + length) {
      bus.call(field, kText, "SetCaretOffset", g_variant_new("(i)", *place + length), "(b)");
    }
    return Insertion::Done;
  }
  return Insertion::Refused;
}

namespace {

struct FieldWatch {
  AccessibleElement field;
  std::function<void(FieldEvent)> callback;

  void see(std::string_view path, std::string_view signal, GVariant* arguments) const {
    const auto told = told_by(arguments);
    if (!told) return;
    const auto [what, on] = *told;
    if (signal == "StateChanged" && what == "focused") {
      // While a program grabs the keyboard, as window managers do for their shortcuts, the field
      // seems to lose the focus and gets it back. So only another one's gain counts.
      if (on && path != field.path) callback(FieldEvent::FocusMoved);
    } else if (path != field.path) {
      return;
    } else if (signal == "TextChanged") {
      callback(FieldEvent::Text);
    } else if (signal == "TextSelectionChanged") {
      callback(FieldEvent::Selection);
    } else if (signal == "StateChanged" &&
               ((!on && (what == "editable" || what == "enabled" || what == "sensitive")) ||
                (on && what == "defunct"))) {
      callback(FieldEvent::State);
    }
  }
};

}  // namespace

base::Subscription Accessibility::watch(const AccessibleElement& field,
                                        std::function<void(FieldEvent)> callback) {
  auto* state = state_.get();
  auto* connection = state->bus->connection();
  unsigned number = 0;
  state->run_on_thread([&] {
    if (state->watches++ == 0) state->register_events("RegisterEvent");
    g_main_context_push_thread_default(state->context.get());
    number = g_dbus_connection_signal_subscribe(
        connection, field.program.c_str(), kEvent, nullptr, nullptr, nullptr,
        G_DBUS_SIGNAL_FLAGS_NONE,
        [](GDBusConnection*, const char*, const char* path, const char*, const char* signal,
           GVariant* arguments,
           gpointer watch) { static_cast<FieldWatch*>(watch)->see(path, signal, arguments); },
        new FieldWatch{field, std::move(callback)},
        [](gpointer watch) { delete static_cast<FieldWatch*>(watch); });
    g_main_context_pop_thread_default(state->context.get());
  });
  return base::Subscription([state, connection, number] {
    state->run_on_thread([&] {
      g_dbus_connection_signal_unsubscribe(connection, number);
      if (--state->watches == 0) state->register_events("DeregisterEvent");
    });
  });
}

}  // namespace quillvox::desktop
