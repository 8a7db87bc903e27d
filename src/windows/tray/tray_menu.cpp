/*
 * Builds the plain menu as a tree of items from a snapshot of the tray's state, without touching
 * GTK. Most choices go out as actions through act, while the model is changed and unloaded through
 * functions of their own. The items hold copies of what they need, so they may outlive the
 * TrayMenu they came from. An item without text is a line between groups.
 */
#include "windows/tray/tray_menu.h"

#include <unicode/locid.h>
#include <unicode/unistr.h>

#include <algorithm>

#include "base/product.h"
#include "windows/web/texts.h"

namespace quillvox::windows {
namespace {

// In the words of the interface, with a capital letter.
std::string language_name(const std::string& code, const std::string& interface) {
  const icu::Locale words(interface.c_str());
  icu::UnicodeString name;
  icu::Locale(code.c_str()).getDisplayLanguage(words, name);
  // One whole character, which may take two UTF-16 units, so that none is split. For "de" in a
  // French interface, "allemand" gives 1 and becomes "Allemand". An empty name gives 0 and stays
  // empty.
  const std::int32_t first = name.moveIndex32(0, 1);
  name = icu::UnicodeString(name, 0, first).toUpper(words) + icu::UnicodeString(name, first);
  std::string text;
  return name.toUTF8String(text);
}

using Choices = std::vector<std::pair<std::string, std::string>>;

Choices named(const std::vector<std::string>& codes, const std::string& interface) {
  Choices languages;
  for (const std::string& code : codes)
    languages.emplace_back(code, language_name(code, interface));
  // By name rather than code, and by the bytes of UTF-8: a name that begins with an accented
  // letter comes after Z.
  std::ranges::sort(languages, {}, &Choices::value_type::second);
  return languages;
}

std::vector<MenuItem> offer(const Choices& choices, const std::string& chosen,
                            const std::function<void(std::string)>& choose) {
  std::vector<MenuItem> items;
  for (const auto& [id, name] : choices) {
    // The copies of choose and id live on in the item, after both lists are gone. If the chosen
    // one isn't in the list, no item is marked.
    items.push_back({.text = name, .chosen = [=] { choose(id); }, .marked = id == chosen});
  }
  return items;
}

MenuItem model_menu(const TrayMenu& menu) {
  const TrayChoices& now = menu.choices;
  const auto current =
      std::ranges::find(now.models, now.model, &std::pair<std::string, std::string>::first);
  // A model that is missing from the list leaves the general word as the title. While files are in
  // work the entry can be seen but not opened.
  return {.text = current == now.models.end() ? text(menu.language, "v7.model") : current->second,
          .enabled = !now.files_in_work,
          .below = offer(now.models, now.model, menu.choose_model)};
}

MenuItem language_menu(const TrayMenu& menu) {
  const TrayChoices& now = menu.choices;
  const auto choose = [act = menu.act](std::string code) {
    act(commands::TraySpeech{std::move(code)});
  };
  const std::string automatic = text(menu.language, "v7.language_auto");
  const std::string current =
      now.language == "auto" ? automatic : language_name(now.language, menu.language);
  // The title tells the present language in brackets. Below it come "auto", a line, the spoken
  // languages and, if there are others, a line and a submenu. The mark goes by the code, so it
  // appears in whichever part holds it.
  MenuItem item{.text = text(menu.language, "v7.speech") + " (" + current + ")",
                .below = offer({{"auto", automatic}}, now.language, choose)};
  item.below.emplace_back();
  std::ranges::move(offer(named(now.spoken, menu.language), now.language, choose),
                    std::back_inserter(item.below));
  if (!now.others.empty()) {
    item.below.emplace_back();
    item.below.push_back({.text = text(menu.language, "v7.tray.others"),
                          .below = offer(named(now.others, menu.language), now.language, choose)});
  }
  return item;
}

}  // namespace

std::vector<MenuItem> TrayMenu::items() const {
  std::vector<MenuItem> items{
      {.text = text(language, "v7.product") + " v" + std::string(base::kVersion), .enabled = false},
      {}};
  // The action is bound now, with its job, so a stop or cancel chosen later still names the job
  // that the menu was opened for.
  const auto add = [&](std::string_view title, commands::TrayAction action) {
    items.push_back({.text = text(language, title),
                     .chosen = [act = act, action = std::move(action)] { act(action); }});
  };
  if (problem) {
    add(*problem, commands::TrayOpen{});
    items.emplace_back();
  }
  add("v7.tray.open", commands::TrayOpen{});
  if (doing == Doing::Recording)
    add("v7.tray.stop", commands::TrayStop{job});
  else if (doing == Doing::Transcribing)
    add("v7.tray.cancel", commands::TrayCancel{job});
  else
    add("v7.tray.start", commands::TrayStart{});
  add("v7.tray.copy", commands::TrayCopy{});

  items.emplace_back();

  // Model and language are offered just while nothing is being done, and only if there is more
  // than one to choose from. One spoken language and one other already make two.
  if (doing == Doing::Nothing) {
    if (choices.models.size() > 1) items.push_back(model_menu(*this));
    if (choices.spoken.size() + choices.others.size() > 1) items.push_back(language_menu(*this));
    if (choices.model_loaded && !choices.files_in_work)
      items.push_back({.text = text(language, "v7.tray.unload"), .chosen = unload_model});
    // The last item is still the line from above if nothing was added, and a second one would
    // leave an empty group.
    if (!items.back().text.empty()) items.emplace_back();
  }
  add("v7.settings", commands::TraySettings{});
  items.emplace_back();
  add("v7.tray.quit", commands::TrayQuit{});
  return items;
}

}  // namespace quillvox::windows
