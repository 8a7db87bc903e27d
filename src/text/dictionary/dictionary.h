// The user's own words, replacements and phrases.
#pragma once

#include <atomic>
#include <expected>
#include <filesystem>
#include <memory>
#include <mutex>
#include <thread>

#include "store/profile/access_store.h"
#include "text/dictionary/document.h"
#include "text/dictionary/learning.h"
#include "text/dictionary/matching.h"
#include "text/dictionary/rules.h"

namespace quillvox::dictionary {

// Start-up opens one. Any thread but GTK's may call it.
class Dictionary {
 public:
  // Before the settings are opened: see old_words.h.
  static std::unique_ptr<Dictionary> open(profile::AccessStore& store,
                                          const std::filesystem::path& data_folder);
  explicit Dictionary(profile::AccessStore& store);

  template <class T>
  using Answer = std::expected<T, DictionaryConflict>;

  Answer<DictionaryPage> list(const std::optional<base::Uuid>& cursor, std::uint32_t limit);
  // What they change holds for the next dictation.
  Answer<DictionaryEntry> save(const RuleChange& change);
  Answer<void> remove(const base::Uuid& id, std::uint64_t expected_revision);

  // Words that the user corrects in two dictations are learned. Odd numbers: it is on. Each change
  // gives a new one.
  std::uint64_t learning_generation() const { return learning_; }
  Answer<bool> set_learning(bool enabled);
  // Nothing: there was nothing to learn, or it was switched off since that generation.
  Answer<std::optional<LearnedAlias>> learn(const base::Uuid& dictation, std::uint64_t generation,
                                            const CorrectionPair& pair);
  Answer<bool> undo(const LearnedAlias& learned);

  // All rules as a file. An import takes all of it or nothing.
  Answer<void> export_to(const std::filesystem::path& path);
  std::expected<void, RefusedImport> import_from(const std::filesystem::path& path);

  // Where the words of an older version wait to be mended by hand; empty: nowhere.
  const std::filesystem::path& older_words() const { return older_words_; }

  // The rules as they are now; those known before when they can't be read.
  std::shared_ptr<const DictionarySnapshot> snapshot();

 private:
  template <class Body>
  std::invoke_result_t<Body&, base::Sqlite&> run(Body body);

  profile::AccessStore& store_;
  std::filesystem::path older_words_;
  std::atomic<std::uint64_t> learning_ = 0;
  std::mutex mutex_;
  std::shared_ptr<const DictionarySnapshot> snapshot_;
  std::jthread preparing_;  // makes the first snapshot before a dictation wants it; last member
};

}  // namespace quillvox::dictionary
