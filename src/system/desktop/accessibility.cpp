#include "system/desktop/accessibility.h"

#include <algorithm>
#include <array>
#include <future>
#include <mutex>
#include <thread>

#include "base/hand_over.h"
#include "base/thread.h"
#include "system/desktop/accessibility_bus.h"
#include "system/desktop/focus_search.h"

namespace quillvox::desktop {
namespace {

constexpr char kText[] = "org.a11y.atspi.Text";
constexpr char kEditableText[] = "org.a11y.atspi.EditableText";
constexpr char kEvent[] = "org.a11y.atspi.Event.Object";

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

int characters(std::string_view text) {
  return static_cast<int>(
      std::ranges::count_if(text, [](char byte) { return (byte & 0xc0) != 0x80; }));
}

// The toolkits disagree on what the length of an inserted text counts: bytes, or for Qt units of
// UTF-16, and it reads on behind the text when there are fewer of them.
int length_for(const Bus& bus, const AccessibleElement& field, std::string_view text) {
  return static_cast<int>(toolkit(bus, field) == "Qt" ? utf16_units(text) : text.size());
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
  return find_focus(*state_->bus, process);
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
