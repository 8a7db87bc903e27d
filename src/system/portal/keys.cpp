/*
 * Binds the program's global shortcuts through the desktop's portal and keeps the names of the
 * keys that work. A bind opens a fresh session, has the portal list or bind the keys, and turns
 * the reply into names; later signals of that session come on another thread and replace the names
 * or report presses. Two locks share the work: `binding_` makes whole binds take turns, while
 * `mutex_` guards the names alone, so they can be read while the user is still deciding.
 */
#include "system/portal/keys.h"

#include <libintl.h>

#include <algorithm>
#include <optional>
#include <set>

#include "system/portal/key_name.h"
#include "system/portal/session.h"

namespace quillvox::portal {
namespace {

// GNOME says "Press F9", in the user's language.
std::string_view key_in(std::string_view description) {
  // A translation may put words on both sides of the key, so the text is split at "%s" and both
  // parts must match before they are cut off. "Press F9" gives "F9"; a description in another form
  // comes back whole.
  const std::string_view around = dgettext("xdg-desktop-portal-gnome", "Press %s");
  const auto place = around.find("%s");
  if (place == around.npos) return description;
  const auto before = around.substr(0, place), behind = around.substr(place + 2);
  if (description.starts_with(before) && description.ends_with(behind)) {
    description.remove_prefix(before.size());
    description.remove_suffix(behind.size());
  }
  return description;
}

Keys::Names names_in(GVariant* list) {
  Keys::Names names;
  // The type must fit before the format strings below are used on it. A reply without a list gives
  // no names.
  if (!list || !g_variant_is_of_type(list, G_VARIANT_TYPE("a(sa{sv})"))) return names;
  for (gsize i = 0; i < g_variant_n_children(list); ++i) {
    const char *id, *description = nullptr;
    GVariant* about;
    g_variant_get_child(list, i, "(&s@a{sv})", &id, &about);
    // The "@" in the format hands out a reference, which is released here; `id` is merely borrowed
    // from the list, and the map copies it.
    const GOwned<GVariant> owned(about);
    if (g_variant_lookup(about, "trigger_description", "&s", &description) && *description) {
      names[id] = key_name(key_in(description));
    }
  }
  return names;
}

// Ids that nobody asked for don't matter. The set holds views into `list`, which outlives it.
bool has_all(GVariant* list, const std::vector<Key>& keys) {
  if (!list || !g_variant_is_of_type(list, G_VARIANT_TYPE("a(sa{sv})"))) return false;
  std::set<std::string_view> ids;
  for (gsize i = 0; i < g_variant_n_children(list); ++i) {
    const char* id;
    g_variant_get_child(list, i, "(&s@a{sv})", &id, nullptr);
    ids.insert(id);
  }
  return std::ranges::all_of(keys, [&](const Key& key) { return ids.contains(key.id); });
}

// Nothing: this isn't Plasma, or it has never had any.
std::optional<bool> plasma_keeps_keys() {
  const auto bus = desktop::connect_to(G_BUS_TYPE_SESSION);
  if (!bus) return {};
  // Without auto-start, the question can't launch the service on a desktop that doesn't run it:
  // the call fails, and there is no answer.
  const GOwned<GVariant> answer(g_dbus_connection_call_sync(
      bus.get(), "org.kde.kglobalaccel", "/component/local_quillvox",
      "org.kde.kglobalaccel.Component", "isActive", nullptr, G_VARIANT_TYPE("(b)"),
      G_DBUS_CALL_FLAGS_NO_AUTO_START, -1, nullptr, nullptr));
  if (!answer) return {};
  gboolean keeps;
  g_variant_get(answer.get(), "(b)", &keeps);
  return keeps;
}

// The result is a floating reference, which `g_variant_new` takes over in `bind_once`.
GVariant* description_of(const std::vector<Key>& keys) {
  GVariantBuilder list;
  g_variant_builder_init(&list, G_VARIANT_TYPE("a(sa{sv})"));
  for (const Key& key : keys) {
    GVariantBuilder about;
    g_variant_builder_init(&about, G_VARIANT_TYPE_VARDICT);
    add(about, "description", g_variant_new_string(key.label.c_str()));
    add(about, "preferred_trigger", g_variant_new_string(key.proposal.c_str()));
    g_variant_builder_add(&list, "(sa{sv})", key.id.c_str(), &about);
  }
  return g_variant_builder_end(&list);
}

}  // namespace

// Turns "<Shift><Alt>c" into "Shift+Alt+C". Text that doesn't begin with "<", such as "F9", stays
// as it is.
std::string key_name(std::string_view accelerator) {
  if (!accelerator.starts_with('<')) return std::string(accelerator);
  std::string name;
  for (const char letter : accelerator) {
    if (letter == '>') name += '+';
    if (letter != '<' && letter != '>') name += letter;
  }
  // A single last character behind a plus becomes a capital. In "Alt+F9" the last but one is "F",
  // so nothing changes.
  if (name.size() > 1 && name[name.size() - 2] == '+') name.back() = g_ascii_toupper(name.back());
  return name;
}

Keys::Keys(Listener listener) : listener_(std::move(listener)) {}
Keys::~Keys() = default;

Answer Keys::bind(const std::vector<Key>& keys, const std::string& window,
                  const base::OperationBudget& patience) {
  std::lock_guard lock(binding_);
  const auto answer = bind_once(keys, window, patience);
  // Plasma tells only the next session if another program has a key already.
  const bool may_be_taken =
      answer == Answer::Agreed && !window.empty() && plasma_keeps_keys().has_value();
  // The empty window makes the second round look at the new session's list first, and its answer
  // is the one that counts.
  return may_be_taken ? bind_once(keys, {}, patience) : answer;
}

Answer Keys::bind_once(const std::vector<Key>& keys, const std::string& window,
                       const base::OperationBudget& patience) {
  // The old session goes first: its destructor waits for a running callback and drops both, so no
  // late signal can bring old names back after they are cleared.
  session_.reset();
  set_names({});
  session_ = Session::open(
      "GlobalShortcuts",
      [this](std::string_view signal, GVariant* values) {
        if (signal == "ShortcutsChanged") {
          const GOwned<GVariant> list(g_variant_get_child_value(values, 1));
          return set_names(names_in(list.get()));
        }
        const bool is_down = signal == "Activated";
        if (!is_down && signal != "Deactivated") return;
        const char* id = nullptr;
        g_variant_get_child(values, 1, "&s", &id);
        listener_.pressed(id, is_down);
      },
      [this] {
        set_names({});
        listener_.lost();
      });
  if (!session_) return Answer::Unable;
  const char* const path = session_->path().c_str();
  const auto list_from = [](const GOwned<GVariant>& answer) {
    return GOwned<GVariant>(answer ? g_variant_lookup_value(answer.get(), "shortcuts", nullptr)
                                   : nullptr);
  };
  // Plasma has them already, and opens its settings for whoever binds them.
  GOwned<GVariant> list;
  if (window.empty()) {
    list = list_from(session_->ask("ListShortcuts", patience, [&](GVariantBuilder* options) {
      return g_variant_new("(oa{sv})", path, options);
    }));
  }
  // With a window, the list is still null here, so the keys are bound in any case. Without one,
  // they are bound if at least one is missing from the list.
  if (!has_all(list.get(), keys)) {
    list = list_from(session_->ask("BindShortcuts", patience, [&](GVariantBuilder* options) {
      return g_variant_new("(o@a(sa{sv})sa{sv})", path, description_of(keys), window.c_str(),
                           options);
    }));
  }
  set_names(names_in(list.get()));
  // All ids in the list are a yes even if none has a description. Otherwise a single name is
  // enough, so a partial yes is Agreed too.
  return has_all(list.get(), keys) || !this->names().empty() ? Answer::Agreed : Answer::Refused;
}

Keys::Names Keys::names() const {
  std::lock_guard lock(mutex_);
  return names_;
}

bool Keys::are_forgotten() const {
  // An empty optional doesn't equal false, so a desktop that gives no answer hasn't forgotten
  // anything.
  return plasma_keeps_keys() == false;
}

void Keys::set_names(Names names) {
  {
    std::lock_guard lock(mutex_);
    if (names_ == names) return;
    names_ = std::move(names);
  }
  // The lock is released by now, since the listener may call `names`, which takes it again.
  listener_.changed();
}

}  // namespace quillvox::portal
