/*
 * Opens the user's key, the database and the parts that build on it, and gives up at the first one
 * that can't do without, naming it as a ProfileTrouble. All parts share the one store, which
 * therefore comes first. Once they exist, texts are taken back into a profile that was mended, and
 * only then do the results start. From there on look_after repeats its upkeep every minute until
 * it is stopped, and finish closes the results. check_data opens the same store on trial, before
 * settings are brought up to date.
 */
#include "program/profile_parts.h"

#include "base/data_folders.h"
#include "base/log.h"
#include "dictation/history/dates.h"
#include "dictation/job/lost_texts.h"
#include "store/profile/guest_session.h"
#include "store/profile/mending.h"
#include "text/dictionary/old_words.h"

namespace quillvox::program {

using namespace std::chrono_literals;

namespace {

// Mending comes before opening, so that a damaged database has had its chance. A store that opens
// but can't be unsealed with this key is Foreign, not Database.
std::expected<std::unique_ptr<profile::AccessStore>, ProfileTrouble> open_store(
    const std::filesystem::path& data, const base::Sealer& user) {
  profile::mend(data, user);
  auto store = profile::AccessStore::open(data, user);
  if (!store) {
    base::log_diagnostic(base::LogLevel::Error, store.error());
    return std::unexpected(ProfileTrouble::Database);
  }
  if (!(*store)->unseal_scope()) return std::unexpected(ProfileTrouble::Foreign);
  return std::move(*store);
}

}  // namespace

// Settings of older versions hold words that the user taught the program, until the profile takes
// them over. Where neither can be read, bringing the settings up to date would lose the words.
std::expected<void, std::string> check_data(const std::filesystem::path& data) {
  // Reads up to 16 MiB (1 << 24 bytes). Without the file there are no old words to lose; any other
  // error leads on to the profile.
  const auto file = base::read_file(data / "settings_store.json", 1 << 24);
  if (!file && file.error() == base::FileError::NotFound) return {};
  if (file && dictionary::read_old_words(*file)) return {};
  const auto sealer = base::Sealer::for_user(base::user_key_path());
  // The store is closed again at once; that it opens is enough. This is more than a look, though,
  // as open_store also mends.
  if (sealer && open_store(data, *sealer)) return {};
  return std::unexpected("cannot protect vocabulary without a readable product profile");
}

std::expected<std::unique_ptr<ProfileParts>, ProfileTrouble> ProfileParts::open(
    const std::filesystem::path& data, settings::SettingsStore& settings) {
  using enum ProfileTrouble;
  auto sealer = base::Sealer::for_user(base::user_key_path());
  if (!sealer) {
    base::log_diagnostic(base::LogLevel::Error,
                         "The user's key: " + std::string(base::file_error_text(sealer.error())));
    return std::unexpected(Key);
  }
  auto store = open_store(data, *sealer);
  if (!store) return std::unexpected(store.error());
  // Dictations belong to an account, and there is no service to sign in with.
  if (!profile::ensure_local_guest_session(**store)) return std::unexpected(Session);
  // Without it there are only fewer words, so it may fail.
  auto words = dictionary::Dictionary::open(**store, data);
  if (!settings::open_with_profile(settings, **store)) return std::unexpected(Settings);
  auto texts = results::ResultTexts::open(data, (*store)->profile_id(), *sealer);
  if (!texts) return std::unexpected(Texts);
  auto backups = delivery::ClipboardBackups::open(data, (*store)->profile_id(), *sealer);
  if (!backups) return std::unexpected(Clipboards);
  // The constructor is private, so std::make_unique can't reach it.
  std::unique_ptr<ProfileParts> opened(
      new ProfileParts(std::move(*store), settings, data, std::move(*texts), std::move(*backups)));
  opened->dictionary = std::move(words);
  // Comes after the line above because it takes the bare pointer, which is null if the dictionary
  // didn't open.
  opened->word_corrections.emplace(*opened->store, opened->results, opened->history,
                                   opened->dictionary.get());
  // Has to run before start(), which tidies up what the last run has left.
  opened->take_back_texts();
  // Which may fail on a full disk; the next start then tidies up more.
  if (!opened->results.start()) {
    base::log_diagnostic(base::LogLevel::Warn, "What the last run has left isn't tidied up");
  }
  return opened;
}

// Members are built in the order of their declaration, whatever the order here. The store must
// stay first, and policy and results ahead of history, since the later ones are given references
// to the earlier.
ProfileParts::ProfileParts(std::unique_ptr<profile::AccessStore> opened,
                           settings::SettingsStore& settings, const std::filesystem::path& data,
                           results::ResultTexts texts, delivery::ClipboardBackups clipboards)
    : store(std::move(opened)),
      policy(settings, *store),
      results(*store, std::move(texts)),
      history(*store, results, policy),
      recordings(*store, policy, data),
      backups(std::make_shared<const delivery::ClipboardBackups>(std::move(clipboards))) {}

void ProfileParts::take_back_texts() {
  const auto& data = store->folder();
  was_mended = profile::is_mended(data);
  if (!was_mended) return;
  // Settled only if the texts were taken back; was_mended stays true either way, for whoever asks
  // later.
  if (job::take_back_texts(*store, results, history, recordings, policy.snapshot(), data)) {
    profile::settle(data);
  }
}

void ProfileParts::look_after(const std::stop_token& stop, const std::function<void()>& changed) {
  base::OperationBudget budget;
  // Stopping the thread stops the budget, which cuts short the sleep and the work that was given
  // it. If the stop has been requested already, this happens right here.
  std::stop_callback with_thread(stop, [&] { budget.stop(); });
  history::HistorySearch& search = history.search();
  history::ClockWatch clock(*store);
  bool completed = false;
  do {
    if (clock.look()) {
      search.release(0s);  // it holds the old dates
      changed();
    }
    // A purge that failed counts as no change.
    if (history.purge_expired().value_or(false)) changed();
    (void)recordings.sweep();
    // exchange answers the old value: false in the first round, true from then on. So the search
    // is completed once per call.
    if (!std::exchange(completed, true)) search.complete(budget);
    profile::keep_copy(*store, budget);
    search.release(5min);
  } while (budget.sleep_for(1min));
}

void ProfileParts::finish() {
  if (!results.finish()) {
    base::log_diagnostic(base::LogLevel::Warn, "Result session cleanup deferred");
  }
}

}  // namespace quillvox::program
