// Shares each new dictation, as long as the user's consent holds: its recording, its texts as they
// were dictated, and what the recogniser did with it. Later a corrected word follows, if the user
// has typed it.
//
// What waits to be sent has a row in corpus_operation, which goes with the dictation's entry in the
// history, and with the consent. One is sent after the other.
#pragma once

#include "dictation/history/history.h"
#include "dictation/state/finished.h"
#include "service/sharing/consent.h"
#include "service/sharing/sound_upload.h"
#include "store/settings/product_settings.h"

namespace quillvox::sharing {

// Any thread may call it but the GTK thread.
class SharedDictations {
 public:
  // All of it outlives this.
  struct Around {
    Consent& consent;
    const Requests& requests;
    profile::AccessStore& store;
    results::ResultRepository& results;
    history::History& history;
    history::KeptRecordings& recordings;
    settings::ProductSettingsOwner& settings;
    std::chrono::seconds pause;  // before something that failed is tried again
  };
  explicit SharedDictations(const Around& around) : around_(around) {}

  // Never waits. False: it isn't to be shared.
  bool add(const state::Finished& dictation);

  // Edits a text in the history. Where one word of it was typed anew, the service hears of it, too.
  std::expected<state::ResultView, results::ResultError> edit(
      const results::ResultReference& result, std::string text, bool is_typed);
  // What the user has typed into a report. Answers whether there is something to send by that.
  bool correct(const Uuid& dictation, std::string_view text);

  // Sends what waits. Answers whether something is left, for which it is too early.
  bool send();

 private:
  struct Spoken {
    state::Finished dictation;
    std::string mode;
    Permission permission;
  };
  struct Item;

  void list(const Spoken& spoken);
  std::optional<std::string> text_of(const results::ResultReference& result);
  std::optional<Item> next(const Permission& permission);
  bool is_left(const Permission& permission);
  Or<> upload(const Permission& permission, const Item& item);
  Or<> upload_correction(const Permission& permission, const Item& item);
  Or<> check(const Permission& permission, const Uuid& dictation);
  void settle(const Permission& permission, const Item& item, const Or<>& done);
  base::Bytes context_of(const Permission& permission, const Uuid& dictation) const;

  const Around around_;
  std::mutex mutex_;
  std::vector<Spoken> spoken_;  // that have no row yet
};

}  // namespace quillvox::sharing
