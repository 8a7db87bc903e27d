/*
 * Builds two lookups from the user's hints, confirmed aliases and replacements. One leads from
 * words around the caret to the words that the recogniser should expect, the other from a heard
 * key to the entries it may stand for. The constructor fills both, and afterwards only the memory
 * of recent picks changes, under its mutex. For a dictation, select_recognizer_vocabulary collects
 * exact matches, then matches by sound, then the newest words, and prefer_recent reorders the
 * exact ones in between.
 */
#include "text/dictionary/vocabulary.h"

#include <algorithm>

#include "text/cleanup/text.h"
#include "text/cleanup/units.h"
#include "text/dictionary/correction_words.h"

namespace quillvox::dictionary {
namespace {

using std::string_view;

constexpr std::size_t kMostWords = 40;  // that the recogniser is told of
// The room includes what each word costs beyond its own bytes, as counted in
// select_recognizer_vocabulary.
constexpr std::size_t kRoom = 400;      // for all of them, in bytes
constexpr std::size_t kMostContextWords = 96;
constexpr std::size_t kShortestBySound = 5;  // characters
constexpr std::size_t kMostPicks = 24;
// Counted from the last time the word was matched, as each match renews the time.
constexpr std::chrono::seconds kPickLasts{300};

bool is_ascii_letter(char32_t character) {
  return character < 0x80 && cleanup::is_letter(character);
}
bool is_ascii_capital(char32_t character) {
  return character >= 'A' && character <= 'Z';
}
// Ё and ё lie outside the range from А to я in Unicode, so they are named apart.
bool is_cyrillic(char32_t character) {
  return (character >= U'А' && character <= U'я') || character == U'Ё' || character == U'ё';
}

// The length is in bytes, so 48 allow 24 Cyrillic letters. Up to three words pass, and the double
// negation asks for at least one letter: "C++" passes, "2+2" doesn't.
bool is_valid_vocabulary_phrase(string_view text) {
  return text.size() >= 2 && text.size() <= 48 && cleanup::trim(text) == text &&
         cleanup::split_words(text).size() <= 3 &&
         !cleanup::all_characters(text, [](char32_t each) { return !cleanup::is_letter(each); }) &&
         cleanup::all_characters(text, [](char32_t each) {
           return cleanup::is_alphanumeric(each) || std::u32string_view(U" #'+-").contains(each);
         });
}

}  // namespace

// Lower case comes first, so one replacement covers the capital as well: "Ёлка" becomes "елка".
std::string normalize_vocabulary_word(string_view text) {
  return cleanup::replace_all(cleanup::lower_case(text), "ё", "е");
}

VocabularyIndex::VocabularyIndex(const std::vector<HintWord>& hints,
                                 const std::vector<HeardAs>& aliases,
                                 const std::vector<WordRule>& rules) {
  // Whoever expects a word that sounds like a common one hears it everywhere.
  std::unordered_set<string_view> guarded;
  // Has to be complete before the first add_word, which asks it. A guarded word isn't offered to
  // the recogniser under this spelling, but its aliases still get their entries below.
  for (const HeardAs& alias : aliases) {
    aliased_words_.insert(normalize_vocabulary_word(alias.word.text));
    if (!alias.context.empty() ||
        is_common_or_ambiguous_word(normalize_vocabulary_word(alias.source))) {
      guarded.insert(alias.word.text);
    }
  }

  std::unordered_map<std::string, Word> known;
  // Answers the word's place in words_, or nothing if it is refused. Spellings with the same key
  // share one place, and the first one added is kept.
  const auto add_word = [&](const std::string& text) -> std::optional<Word> {
    std::string key = normalize_vocabulary_word(text);
    if (!is_valid_vocabulary_phrase(text) || guarded.contains(text) ||
        is_common_or_ambiguous_word(key)) {
      return {};
    }
    const auto [place, is_new] = known.try_emplace(std::move(key), words_.size());
    if (is_new) words_.push_back(text);
    return place->second;
  };
  // Only a word that add_word has just appended has the place next. A refused or known one returns
  // early, so its key and sound aren't entered twice.
  const auto add_taught_word = [&](const std::string& text) {
    const Word next = words_.size();
    const auto word = add_word(text);
    if (word != next) return word;
    word_keys_[normalize_vocabulary_word(text)].push_back(next);
    if (cleanup::count_characters(text) >= kShortestBySound && cleanup::letters_only(text)) {
      // The second word with the same sound empties the slot instead of replacing the first, since
      // the sound no longer tells which is meant. The slot stays, so a third word can't claim it.
      const auto [sound, is_new] = by_sound_.try_emplace(transliterate_to_latin(text), next);
      if (!is_new) sound->second.reset();
    }
    return word;
  };
  for (const HeardAs& alias : aliases) add_taught_word(alias.word.text);
  for (const HintWord& hint : hints) {
    const auto word = add_taught_word(hint.text);
    // A hint that came in through its alias already has a place and still counts as new here.
    // Repeated places do no harm, as select drops them.
    if (word && newest_words_.size() < kMostWords) newest_words_.push_back(*word);
  }

  for (const HeardAs& alias : aliases) {
    const auto& [word, source, context] = alias;
    const std::string heard = normalize_vocabulary_word(source);
    // Lets the heard form around the caret bring up the word, too. Words that were refused have no
    // place to point to.
    if (const auto index = known.find(normalize_vocabulary_word(word.text)); index != known.end()) {
      word_keys_[heard].push_back(index->second);
    }
    add_entry(word, source, context);
    // "АПИ" for "API" is sometimes written in Latin letters.
    if (context.empty() && cleanup::all_characters(word.text, is_ascii_capital) &&
        cleanup::all_characters(source, is_cyrillic) && !is_common_or_ambiguous_word(heard)) {
      const std::string latin = transliterate_to_latin(source);
      // The length keeps out short spellings, which are easily something else. A spelling that is
      // itself one of the known words is left to that word.
      if (latin.size() >= 5 && latin.size() <= 32 && !is_common_or_ambiguous_word(latin) &&
          latin != cleanup::lower_case(word.text) && !known.contains(latin)) {
        add_entry(word, latin, {}, true);
      }
    }
    // Entries are found by their whole key, so the inflected forms need entries of their own.
    if (heard == "кодекс" && cleanup::lower_case(word.text) == "codex") {
      for (const char* form : {"кодексу", "кодекса", "кодексе", "кодексом"}) {
        add_entry(word, form, context);
      }
    }
  }

  // A replacement without a capital letter is ordinary text and is passed over. The others join
  // neither the newest words nor the sounds, so they are offered only when the text around the
  // caret has them.
  for (const WordRule& rule : rules) {
    if (cleanup::all_characters(rule.replacement,
                                [](char32_t each) { return !cleanup::is_uppercase(each); })) {
      continue;
    }
    if (const auto index = add_word(rule.replacement)) {
      word_keys_[normalize_vocabulary_word(rule.replacement)].push_back(*index);
    }
  }

  // Makes the word's own spelling a key, to restore its capitals. The capital must come after the
  // first letter: "ChatGPT" meets that, "Telegram" doesn't.
  for (const HintWord& hint : hints) {
    const string_view text = hint.text;
    if (text.size() >= 3 && text.size() <= 48 && cleanup::all_characters(text, is_ascii_letter) &&
        std::ranges::any_of(text.substr(1), is_ascii_capital) &&
        !is_common_or_ambiguous_word(cleanup::lower_case(text))) {
      add_entry(hint, text);
    }
  }
}

void VocabularyIndex::add_entry(const HintWord& word, string_view heard, string_view context,
                                bool vocabulary_only) {
  const std::string key = normalize_vocabulary_word(heard);
  const auto changes_meaning = [](string_view each) {
    return is_protected_correction_word(each) || is_measurement_unit_word(each);
  };
  // Refuses keys without a letter and keys with a word whose replacement could change the meaning,
  // such as a unit. These checks come before entries_ is touched, so find never meets an empty
  // list.
  if (cleanup::all_characters(key, [](char32_t each) { return !cleanup::is_letter(each); }) ||
      std::ranges::any_of(cleanup::split_words(key), changes_meaning) ||
      cleanup::contains_any(word.text, "<>/:@\\\n\r") || word.text.size() > 128) {
    return;
  }
  std::string near = normalize_vocabulary_word(context);
  auto& entries = entries_[key];
  const auto same = std::ranges::find_if(entries, [&](const VocabularyEntry& entry) {
    return entry.target == word.id && entry.context == near;
  });
  if (same != entries.end()) {
    // The entry stays restricted only while each addition of it was; one without the restriction
    // lifts it for good.
    same->vocabulary_only &= vocabulary_only;
    return;
  }
  entries.push_back(
      {.source = word.text,
       .context = std::move(near),
       .target = word.id,
       .risky = is_common_or_ambiguous_word(key) || cleanup::count_characters(key) < 3,
       .codex = key == "codex" || key == "кодекс" || cleanup::lower_case(word.text) == "codex",
       .vocabulary_only = vocabulary_only});
  // For those who search a text: begins_key tells whether a key can start at a word, and
  // longest_key, in bytes, how far to look.
  const auto words = cleanup::words_in(key);
  first_words_.emplace(words.empty() ? "" : words.front());
  longest_key_ = std::max(longest_key_, key.size());
}

// The pointer holds as long as the index, since entries_ doesn't change after the constructor.
const std::vector<VocabularyEntry>* VocabularyIndex::find(const std::string& key) const {
  const auto found = entries_.find(key);
  return found == entries_.end() ? nullptr : &found->second;
}

RecognizerVocabulary VocabularyIndex::select_recognizer_vocabulary(
    std::span<const std::string> context_words, std::optional<std::uint64_t> place) const {
  RecognizerVocabulary vocabulary;
  std::vector<Word> selected;
  // Answers whether the word was added, so that a repeated one or one beyond the limit doesn't
  // count as matched.
  const auto select = [&](Word word) {
    if (selected.size() == kMostWords || std::ranges::count(selected, word) > 0) return false;
    selected.push_back(word);
    return true;
  };
  context_words = context_words.first(std::min(context_words.size(), kMostContextWords));
  for (const std::string& each : context_words) {
    if (selected.size() == kMostWords) break;
    const std::string key = normalize_vocabulary_word(each);
    if (aliased_words_.contains(key)) vocabulary.matched.insert(key);
    const auto words = word_keys_.find(key);
    if (words == word_keys_.end()) continue;
    for (const Word word : words->second) {
      if (select(word)) vocabulary.matched.insert(normalize_vocabulary_word(words_[word]));
    }
  }
  // Matches by sound follow after this point, so prefer_recent leaves them behind the exact ones.
  const std::size_t matches = selected.size();
  for (const std::string& each : context_words) {
    if (by_sound_.empty() || cleanup::count_characters(each) < kShortestBySound) continue;
    const auto word = by_sound_.find(transliterate_to_latin(each));
    if (word != by_sound_.end() && word->second &&
        !is_common_or_ambiguous_word(normalize_vocabulary_word(each))) {
      select(*word->second);
    }
  }
  prefer_recent(std::span(selected).first(matches), place);
  for (const Word word : newest_words_) select(word);

  std::size_t room = kRoom;
  // The first word costs one byte more than its length, each later one two: "API" takes 4 of the
  // 400, "GitHub" after it 8, which leaves 388. A word that doesn't fit is skipped, and a shorter
  // one may still follow.
  for (const Word word : selected) {
    const std::size_t cost = words_[word].size() + (vocabulary.words.empty() ? 1 : 2);
    if (cost > room) continue;
    room -= cost;
    vocabulary.words.push_back(words_[word]);
  }
  return vocabulary;
}

// Whoever writes several texts in one place speaks of the same things. Nobody waits for this.
void VocabularyIndex::prefer_recent(std::span<Word> matches,
                                    std::optional<std::uint64_t> place) const {
  // If another thread has the lock, the matches simply keep their order.
  const std::unique_lock lock(mutex_, std::try_to_lock);
  if (!lock) return;
  const auto now = base::Clock::system().monotonic();
  // Picks belong to one place. Another place, or none, forgets them.
  if (place != last_place_ || !place) recent_picks_.clear();
  last_place_ = place;
  if (!place) return;
  std::erase_if(recent_picks_,
                [&](const RecentPick& pick) { return now - pick.time >= kPickLasts; });
  // Only the first six matches are remembered, and a count stops at 5, so an old favourite can be
  // caught up with.
  for (const Word word : matches.first(std::min<std::size_t>(matches.size(), 6))) {
    const auto pick = std::ranges::find(recent_picks_, word, &RecentPick::word);
    if (pick == recent_picks_.end()) {
      recent_picks_.push_back({now, word, 1});
    } else {
      *pick = {now, word, std::min(pick->count + 1, 5)};
    }
  }
  // The most frequent come first, and the latest among equals, so the cut drops the rarest and
  // oldest.
  std::ranges::stable_sort(recent_picks_, std::greater(),
                           [](const RecentPick& pick) { return std::pair(pick.count, pick.time); });
  if (recent_picks_.size() > kMostPicks) recent_picks_.resize(kMostPicks);
  // The sort is stable, so words with equal counts stay nearest first. A word with count 3 moves
  // ahead of a nearer one with count 1.
  std::ranges::stable_sort(matches, std::greater(), [&](Word word) {
    const auto pick = std::ranges::find(recent_picks_, word, &RecentPick::word);
    return pick == recent_picks_.end() ? 0 : pick->count;
  });
}

}  // namespace quillvox::dictionary
