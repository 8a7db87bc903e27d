// The user's own words, replacements and phrases.
#pragma once

#include <expected>
#include <filesystem>
#include <memory>
#include <mutex>
#include <thread>

#include "dictionary/matching.h"
#include "dictionary/rules.h"
#include "profile/access_store.h"

namespace quillvox::dictionary {

// Start-up opens one. Any thread but GTK's may call it.
class Dictionary {
 public:
  // Before the settings are opened: see old_words.h. Null: it must stay closed.
  static std::unique_ptr<Dictionary> open(profile::AccessStore& store,
                                          const std::filesystem::path& data_folder);
  explicit Dictionary(profile::AccessStore& store);

  template <class T>
  using Answer = std::expected<T, DictionaryConflict>;

  Answer<DictionaryPage> list(const std::optional<base::Uuid>& cursor, std::uint32_t limit);
  // What they change holds for the next dictation.
  Answer<DictionaryEntry> save(const RuleChange& change);
  Answer<void> remove(const base::Uuid& id, std::uint64_t expected_revision);

  // All rules as a file. An import takes all of it or nothing.
  Answer<void> export_to(const std::filesystem::path& path);
  Answer<void> import_from(const std::filesystem::path& path);

  // The rules as they are now; those known before when they can't be read.
  std::shared_ptr<const DictionarySnapshot> snapshot();

 private:
  template <class Body>
  std::invoke_result_t<Body&, base::Sqlite&> run(Body body);

  profile::AccessStore& store_;
  std::mutex mutex_;
  std::shared_ptr<const DictionarySnapshot> snapshot_;
  std::jthread preparing_;  // makes the first snapshot before a dictation wants it; last member
};

}  // namespace quillvox::dictionary
