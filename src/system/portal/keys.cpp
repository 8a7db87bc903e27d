#include "system/portal/keys.h"

#include <libintl.h>

#include "system/portal/key_name.h"
#include "system/portal/session.h"

namespace quillvox::portal {
namespace {

// GNOME says "Press F9", in the user's language.
std::string_view key_in(std::string_view description) {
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
  if (!list || !g_variant_is_of_type(list, G_VARIANT_TYPE("a(sa{sv})"))) return names;
  for (gsize i = 0; i < g_variant_n_children(list); ++i) {
    const char *id, *description = nullptr;
    GVariant* about;
    g_variant_get_child(list, i, "(&s@a{sv})", &id, &about);
    const GOwned<GVariant> owned(about);
    if (g_variant_lookup(about, "trigger_description", "&s", &description) && *description) {
      names[id] = key_name(key_in(description));
    }
  }
  return names;
}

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

std::string key_name(std::string_view accelerator) {
  if (!accelerator.starts_with('<')) return std::string(accelerator);
  std::string name;
  for (const char letter : accelerator) {
    if (letter == '>') name += '+';
    if (letter != '<' && letter != '>') name += letter;
  }
  if (name.size() > 1 && name[name.size() - 2] == '+') name.back() = g_ascii_toupper(name.back());
  return name;
}

Keys::Keys(Listener listener) : listener_(std::move(listener)) {}
Keys::~Keys() = default;

Answer Keys::bind(const std::vector<Key>& keys, const std::string& window,
                  const base::OperationBudget& patience) {
  std::lock_guard lock(binding_);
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
  const auto answer = session_->ask("BindShortcuts", patience, [&](GVariantBuilder* options) {
    return g_variant_new("(o@a(sa{sv})sa{sv})", session_->path().c_str(), description_of(keys),
                         window.c_str(), options);
  });
  if (!answer) return Answer::Refused;
  const GOwned<GVariant> list(g_variant_lookup_value(answer.get(), "shortcuts", nullptr));
  auto names = names_in(list.get());
  const bool agreed = !names.empty();
  set_names(std::move(names));
  return agreed ? Answer::Agreed : Answer::Refused;
}

Keys::Names Keys::names() const {
  std::lock_guard lock(mutex_);
  return names_;
}

void Keys::set_names(Names names) {
  {
    std::lock_guard lock(mutex_);
    if (names_ == names) return;
    names_ = std::move(names);
  }
  listener_.changed();
}

}  // namespace quillvox::portal
