// Everything behind the windows, put together: from the key press to the pasted text.
#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "dictation/delivery/join.h"
#include "dictation/results/delivery_ledger.h"
#include "dictation/state/dictation_view.h"
#include "store/settings/product_settings.h"
#include "windows/commands/app.h"
#include "windows/commands/events.h"
#include "windows/commands/indicator_controls.h"

namespace quillvox::keys {
class Listener;
}

namespace quillvox::program {

// Built before the windows and gone after them. A part that can't start is left out, and the
// commands that need it say so. Any thread may call the members.
class Core {
 public:
  struct Windows {
    commands::Events::Send send;                                 // an event to a page
    std::function<void(const state::DictationView&)> indicator;  // each new state of the dictation
    std::function<void(const commands::LearningNotice&)> learned = [](auto&&...) {};
    std::function<bool()> main_in_front;  // whether the user works in the main window
    std::function<bool()> main_hidden = [] { return false; };
    // Puts a text into the field of the setup's practice.
    std::function<results::OwnedDeliveryOutcome(const base::Uuid& field, std::string_view text,
                                                const delivery::Seams& seams)>
        practise = {};
    // What the pages call something, in the language that the setting `app_language` stands for.
    std::function<std::string(const std::string& app_language, std::string_view key)> text =
        [](auto, auto key) { return std::string(key); };
  };

  // `data` has no link in it.
  Core(const std::filesystem::path& data, Windows windows);
  ~Core();

  App& app() const;

  // Why no dictation is possible, in the words of the parts that can't start. Empty: it is.
  const std::string& trouble() const;
  // The reason is a profile that another key or folder belongs to: only the user can mend that.
  bool has_foreign_profile() const;
  // The profile was damaged; what is there now may lack some things of the last day.
  bool has_mended_profile() const;

  // What a second start of the program was for. May wait for the disk. Not while in trouble.
  void started_again(const std::vector<std::string>& arguments,
                     const std::function<void()>& show_main_window);

  // The desktop opened a link with the program. True: it signs in, and the page about the account
  // tells how that goes.
  bool open_link(std::string_view link);

  keys::Listener* listener() const;  // null: no keys can be heard

  settings::IndicatorPosition indicator_position() const;
  // The user answered the indicator. False: it shows something else by now.
  bool answer_indicator(std::uint64_t revision, bool open_settings);
  // It offers them the result of this revision.
  void prolong_result(std::uint64_t revision);
  // The word that was learned last.
  void undo_learned();

  // The main page has gone, or can't be seen: what it had begun ends. Blocks.
  void page_gone();
  // The user went from it to another window. Blocks.
  void page_left();

  // Whether speech becomes text: a new version that has no model gives way to the one before it.
  // Waits for up to two minutes while the model is being looked at.
  bool has_speech_model(const std::stop_token& stop) const;
  // This version doesn't work here, so the one before it is back. The user hears of it.
  void tell_of_failed_update(const std::string& version);

  // What the history may keep no longer goes from now on, and newer versions are looked for. A new
  // one waits with that until it has proved itself: the old one couldn't bring anything back.
  void begin_upkeep();

  // The end: no dictation starts any more, the live one stops recording and is sealed, and the
  // clipboard passes on. Blocks. False: after five seconds something still isn't safe on disk; then
  // the program stays.
  bool prepare_exit();
  // After it: a newer version that is ready gets its turn. Blocks for three seconds at most, when
  // no window should be seen any more. Answers the arguments of a start that must follow at once.
  std::optional<std::vector<std::string>> make_way_for_update();

 private:
  struct Parts;
  std::unique_ptr<Parts> parts_;
};

}  // namespace quillvox::program
