// Texts edited by a language model elsewhere, which the program doesn't offer: the settings hold no
// provider, and nothing reads the prompts. Whoever repairs settings with core-console can change
// what is kept of them; no window may.
#include <algorithm>
#include <chrono>

#include "windows/commands/all_commands.h"
#include "windows/commands/setters.h"

namespace quillvox::commands {
namespace {

using settings::AppSettings;
using settings::LLMPrompt;
using settings::PostProcessProvider;
using settings::SettingsStore;

// What was changed, or why nothing was.
using Edited = std::expected<void, std::string>;
// Each change to the settings in these commands that needs a check goes through here. The change
// works on the settings in place and may refuse halfway, as the copy taken first is put back
// whole.
Edited edit(SettingsStore& settings, const std::function<Edited(AppSettings&)>& change) {
  Edited done;
  const auto stored = settings.update([&](AppSettings& now) {
    const AppSettings before = now;
    done = change(now);
    if (!done) now = before;
  });
  // The refusal of the change itself comes first, as it says more. "settings_storage" is the
  // answer only when the change was accepted but couldn't be stored.
  if (done && !stored) return std::unexpected("settings_storage");
  return done;
}

// ---- Providers ----

Edited edit_provider(SettingsStore& settings, const std::string& id,
                     const std::function<Edited(AppSettings&, PostProcessProvider&)>& change) {
  // Looks the provider up inside the update, so the check and the change see the same settings.
  // For an unknown id the change isn't called at all. The reference it gets points into the list
  // and holds only during the call.
  return edit(settings, [&](AppSettings& now) -> Edited {
    auto& all = now.post_process_providers;
    const auto provider = std::ranges::find(all, id, &PostProcessProvider::id);
    if (provider == all.end()) return std::unexpected("Provider '" + id + "' not found");
    return change(now, *provider);
  });
}

Edited set_post_process_provider(SettingsStore& settings, std::string id) {
  return edit_provider(settings, id, [&](AppSettings& now, auto&) -> Edited {
    // Reached only if the provider exists, so the choice can't be set to an unknown id.
    now.post_process_provider_id = id;
    return {};
  });
}

// One body for the models and the API keys, which differ only in the map that kMember points to.
// The index adds a missing entry or overwrites the old one, and the lookup before it keeps out ids
// that belong to no provider.
template <auto kMember>  // a map from providers
Edited set_of_provider(SettingsStore& settings, std::string id, std::string value) {
  return edit_provider(settings, id, [&](AppSettings& now, auto&) -> Edited {
    (now.*kMember)[id] = value;
    return {};
  });
}

Edited change_post_process_base_url_setting(SettingsStore& settings, std::string id,
                                            std::string url) {
  return edit_provider(settings, id, [&](auto&, PostProcessProvider& provider) -> Edited {
    // The id decides, while the message names the label. Every provider but "custom" keeps its
    // address.
    if (provider.id != "custom") {
      return std::unexpected("Provider '" + provider.label +
                             "' does not allow editing the base URL");
    }
    provider.base_url = url;
    return {};
  });
}

Edited change_post_process_api_format_setting(SettingsStore& settings, std::string id,
                                              settings::PostProcessApiFormat format) {
  return edit_provider(settings, id, [&](auto&, PostProcessProvider& provider) -> Edited {
    // The same rule as for the base URL: only "custom" may change.
    if (provider.id != "custom") {
      return std::unexpected("Provider '" + provider.label +
                             "' does not allow changing the API format");
    }
    provider.api_format = format;
    return {};
  });
}

// The parameter is unused but must stay, since the command is added with the key "providerId" for
// it.
std::expected<std::vector<std::string>, std::string> fetch_post_process_models(std::string) {
  return std::unexpected("Remote providers are disabled in Quillvox");
}

bool check_apple_intelligence_available() {
  return false;
}

// ---- Prompts ----

Edited no_prompt(const std::string& id) {
  return std::unexpected("Prompt with id '" + id + "' not found");
}

std::expected<LLMPrompt, std::string> add_post_process_prompt(SettingsStore& settings,
                                                              std::string name,
                                                              std::string prompt) {
  // Lives outside the change so that the id chosen in there can be returned to the caller with the
  // rest.
  LLMPrompt added{.name = std::move(name), .prompt = std::move(prompt)};
  const auto done = edit(settings, [&](AppSettings& now) -> Edited {
    auto& all = now.post_process_prompts;
    // The id starts from the milliseconds since the epoch and counts up until it is free: if
    // "prompt_1000" is taken, "prompt_1001" is tried next. Search and insertion happen in one
    // update, so no other prompt can take the id in between.
    auto number = std::chrono::duration_cast<std::chrono::milliseconds>(
                      std::chrono::system_clock::now().time_since_epoch())
                      .count();
    do {
      added.id = "prompt_" + std::to_string(number++);
    } while (std::ranges::count(all, added.id, &LLMPrompt::id) > 0);
    all.push_back(added);
    return {};
  });
  if (!done) return std::unexpected(done.error());
  return added;
}

Edited update_post_process_prompt(SettingsStore& settings, std::string id, std::string name,
                                  std::string prompt) {
  return edit(settings, [&](AppSettings& now) -> Edited {
    // The entry is replaced where it stands and keeps its id, so the order of the prompts and the
    // selection stay valid.
    const auto found = std::ranges::find(now.post_process_prompts, id, &LLMPrompt::id);
    if (found == now.post_process_prompts.end()) return no_prompt(id);
    *found = {id, name, prompt};
    return {};
  });
}

Edited delete_post_process_prompt(SettingsStore& settings, std::string id) {
  return edit(settings, [&](AppSettings& now) -> Edited {
    auto& all = now.post_process_prompts;
    // Tested before the id is looked up. With a single prompt left, even an unknown id gets this
    // answer and not "not found".
    if (all.size() <= 1) return std::unexpected("Cannot delete the last prompt");
    if (std::erase_if(all, [&](const LLMPrompt& one) { return one.id == id; }) == 0) {
      return no_prompt(id);
    }
    auto& selected = now.post_process_selected_prompt_id;
    // The selection must not point to a deleted prompt. With a and b stored and a selected,
    // deleting a selects b; deleting b leaves a selected. The list can be empty here only if all
    // its prompts shared the id, and then nothing is selected.
    if (selected == id) {
      selected = all.empty() ? std::nullopt : std::optional(all.front().id);
    }
    return {};
  });
}

Edited set_post_process_selected_prompt(SettingsStore& settings, std::string id) {
  return edit(settings, [&](AppSettings& now) -> Edited {
    // Refused before anything is written, so the earlier selection stays.
    if (std::ranges::count(now.post_process_prompts, id, &LLMPrompt::id) == 0) return no_prompt(id);
    now.post_process_selected_prompt_id = id;
    return {};
  });
}

}  // namespace

void add_editing_commands(Commands& c) {
  // Adds each command with From::Nobody, which is what closes them to the windows: the dispatcher
  // answers the main window and the indicator as if the name didn't exist. Another value here
  // would open them all at once.
  const auto add = [&](const char* name, auto body, auto... keys) {
    c.add({}, name, From::Nobody, On::Turn, body, keys...);
  };
  add("change_post_process_enabled_setting", &set<&AppSettings::post_process_enabled>, "enabled");
  add("set_post_process_provider", &set_post_process_provider, "providerId");
  add("change_post_process_model_setting", &set_of_provider<&AppSettings::post_process_models>,
      "providerId", "model");
  add("change_post_process_api_key_setting", &set_of_provider<&AppSettings::post_process_api_keys>,
      "providerId", "apiKey");
  add("change_post_process_base_url_setting", &change_post_process_base_url_setting, "providerId",
      "baseUrl");
  add("change_post_process_api_format_setting", &change_post_process_api_format_setting,
      "providerId", "apiFormat");
  add("fetch_post_process_models", &fetch_post_process_models, "providerId");
  add("check_apple_intelligence_available", &check_apple_intelligence_available);

  add("add_post_process_prompt", &add_post_process_prompt, "name", "prompt");
  add("update_post_process_prompt", &update_post_process_prompt, "id", "name", "prompt");
  add("delete_post_process_prompt", &delete_post_process_prompt, "id");
  add("set_post_process_selected_prompt", &set_post_process_selected_prompt, "id");
}

}  // namespace quillvox::commands
