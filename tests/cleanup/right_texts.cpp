// Sentences that are right must stay right. Reads those of Debian's packages fortunes, fortunes-ru
// and wordnet-base, prints what the rules of grammar make of them where it's something else, and
// fails when they change more than one in 2,000. Some changes are right: the sentences have
// mistakes.
#include <filesystem>
#include <fstream>
#include <iostream>
#include <iterator>

#include "text/cleanup/english.h"
#include "text/cleanup/russian.h"
#include "text/cleanup/sentences.h"
#include "text/cleanup/text.h"

namespace quillvox::cleanup {
namespace {

using Sentences = std::vector<std::string>;

std::string read(const std::filesystem::path& path) {
  std::ifstream file(path);
  return {std::istreambuf_iterator<char>(file), {}};
}

// The sentences of a text: a capital, some words, a mark.
void add_sentences(Sentences& sentences, std::string_view text) {
  constexpr std::size_t kFewestWords = 3;
  std::string sentence;
  std::size_t words = 0;
  for (std::string_view word : split_words(text)) {
    sentence.append(words++ ? " " : "").append(word);
    if (!ends_with_any(word, kSentenceEnds)) continue;
    if (words >= kFewestWords && is_uppercase(first_character(sentence)))
      sentences.push_back(sentence);
    sentence.clear();
    words = 0;
  }
}

// Entries stand between lines with "%"; who said it stands behind "--".
void add_fortunes(Sentences& sentences, const std::filesystem::path& folder) {
  for (const auto& entry : std::filesystem::directory_iterator(folder)) {
    if (!entry.is_regular_file() || entry.is_symlink() || entry.path().extension() == ".dat") {
      continue;
    }
    std::ifstream file(entry.path());
    std::string text;
    for (std::string line; std::getline(file, line);) {
      if (line == "%") {
        add_sentences(sentences, text);
        text.clear();
      } else if (!trim_start(line).starts_with("--")) {
        text.append(line).append(" ");
      }
    }
    add_sentences(sentences, text);
  }
}

// The examples behind the definitions, in quotation marks and without a full stop.
void add_examples(Sentences& sentences) {
  constexpr std::size_t kFewestWords = 3;
  for (const char* part : {"noun", "verb", "adj", "adv"}) {
    const std::string text = read("/usr/share/wordnet/data." + std::string(part));
    for (std::size_t start = 0; (start = text.find('"', start)) != text.npos;) {
      const std::size_t end = text.find_first_of("\"\n", start + 1);
      if (end == text.npos) break;
      const auto example = std::string_view(text).substr(start + 1, end - start - 1);
      if (split_words(example).size() >= kFewestWords) {
        sentences.push_back(with_upper_first(example) + (ends_sentence(example) ? "" : "."));
      }
      start = end + 1;
    }
  }
}

// What people see: words, not punctuation.
std::string words_alone(std::string_view text) {
  std::string words;
  for (const auto& token : tokenize_number_words(text)) words.append(token.text).append(" ");
  return words;
}

bool changes_few(const char* language, const std::vector<void (*)(std::string&)>& rules,
                 const Sentences& sentences) {
  constexpr std::size_t kOneIn = 2000;
  std::size_t changed = 0;
  for (const std::string& sentence : sentences) {
    std::string text = sentence;
    for (auto rule : rules) rule(text);
    if (words_alone(text) == words_alone(sentence)) continue;
    std::cout << sentence << "\n  " << text << "\n";
    ++changed;
  }
  std::cout << language << ": " << changed << " of " << sentences.size()
            << " sentences were changed\n\n";
  return changed * kOneIn <= sentences.size() && !sentences.empty();
}

}  // namespace
}  // namespace quillvox::cleanup

int main() {
  using namespace quillvox::cleanup;
  Sentences english, russian;
  add_examples(english);
  add_fortunes(english, "/usr/share/games/fortunes");
  add_fortunes(russian, "/usr/share/games/fortunes/ru");
  const bool keeps_english =
      changes_few("English", {fix_subject_verb_agreement, fix_noun_number_after_quantity}, english);
  const bool keeps_russian =
      changes_few("Russian", {punctuate_russian_sentences, apply_russian_prose_rules}, russian);
  return keeps_english && keeps_russian ? 0 : 1;
}
