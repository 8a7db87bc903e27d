// The user's own words, replacements and phrases.
#pragma once

#include <expected>
#include <functional>

#include "dictionary/rules.h"
#include "profile/access_store.h"

namespace quillvox::dictionary {

// Start-up makes one. Any thread but GTK's may call it.
class Dictionary {
 public:
  explicit Dictionary(profile::AccessStore& store) : store_(store) {}

  template <class T>
  using Answer = std::expected<T, DictionaryConflict>;

  Answer<DictionaryPage> list(const std::optional<base::Uuid>& cursor, std::uint32_t limit);
  Answer<DictionaryEntry> save(const RuleChange& change);
  Answer<void> remove(const base::Uuid& id, std::uint64_t expected_revision);

  // Whether the program learns words from the user's corrections.
  Answer<bool> learns();
  Answer<bool> set_learning(bool enabled);

 private:
  template <class Body>
  std::invoke_result_t<Body&, base::Sqlite&> run(Body body);

  profile::AccessStore& store_;
};

}  // namespace quillvox::dictionary
