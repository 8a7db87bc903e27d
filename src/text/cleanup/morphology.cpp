#include "text/cleanup/morphology.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <memory>
#include <span>

#include "text/cleanup/language_files.h"
#include "text/cleanup/text.h"

namespace quillvox::cleanup {
namespace {

// The files are written with the lowest byte first, as the machines are that this program runs on.
template <class Number>
std::span<const Number> numbers_at(std::string_view bytes, std::size_t place, std::size_t count) {
  if (place > bytes.size() || (bytes.size() - place) / sizeof(Number) < count) return {};
  return {reinterpret_cast<const Number*>(bytes.data() + place), count};
}

// A JSON list of texts without escapes.
std::vector<std::string_view> read_texts(std::string_view json) {
  std::vector<std::string_view> texts;
  for (std::size_t start; (start = json.find('"')) != json.npos;) {
    const auto end = json.find('"', start + 1);
    if (end == json.npos) break;
    texts.push_back(json.substr(start + 1, end - start - 1));
    json.remove_prefix(end + 1);
  }
  return texts;
}

// Words, letter by letter in Windows-1251, with numbers behind each. A unit knows where the next
// letter's unit is: at its own place ^ its offset ^ the letter.
class Graph {
 public:
  Graph() = default;
  explicit Graph(std::string_view file) {
    const auto count = numbers_at<std::uint32_t>(file, 0, 1);
    if (count.empty()) return;
    units_ = numbers_at<std::uint32_t>(file, 4, count[0]);
    guide_ =
        numbers_at<std::uint8_t>(file, 8 + 4 * std::size_t(count[0]), 2 * std::size_t(count[0]));
    if (guide_.empty()) units_ = {};
  }
  bool valid() const { return !units_.empty(); }

  // Tells the numbers behind a word of small Russian letters, as the graph spells it: "е" also
  // stands for "ё".
  using Found =
      std::function<void(const std::string& word, std::span<const std::uint16_t> numbers)>;
  void find(const std::string& word, const Found& found) const {
    std::string spelling = word;
    find_from(0, 0, spelling, found);
  }

 private:
  // 0, the root's own place, when there is no such letter.
  std::uint32_t follow(std::uint32_t place, std::uint8_t letter) const {
    const std::uint32_t unit = units_[place];
    const std::uint32_t next = place ^ ((unit >> 10) << ((unit & 0x200) >> 6)) ^ letter;
    return next < units_.size() && (units_[next] & 0x800000ff) == letter ? next : 0;
  }

  void find_from(std::uint32_t place, std::size_t at, std::string& word, const Found& found) const {
    constexpr std::uint8_t kNumbersFollow = 1, kYo = 0xb8;
    if (at == word.size()) {
      const std::uint32_t next = follow(place, kNumbersFollow);
      std::string bytes;
      if (next) numbers_below(next, bytes, word, found);
      return;
    }
    std::size_t end = at;
    const char32_t letter = next_character(word, end);
    const auto code = letter == U'ё' ? kYo : std::uint8_t(letter - U'а' + 0xe0);
    if (const auto next = follow(place, code)) find_from(next, end, word, found);
    if (letter != U'е') return;
    if (const auto next = follow(place, kYo)) {
      word.replace(at, end - at, "ё");
      find_from(next, end, word, found);
      word.replace(at, end - at, "е");
    }
  }

  void numbers_below(std::uint32_t place, std::string& bytes, const std::string& word,
                     const Found& found) const {
    constexpr std::size_t kMost = 3;
    if (units_[place] & 0x100) {
      std::uint16_t numbers[kMost];
      const std::size_t count = bytes.size() / 2;
      for (std::size_t i = 0; i < count; ++i) {
        numbers[i] = std::uint16_t(((std::uint8_t(bytes[2 * i]) ^ 1) << 6) +
                                   (std::uint8_t(bytes[2 * i + 1]) >> 1));
      }
      found(word, {numbers, count});
    }
    if (bytes.size() == 2 * kMost) return;
    // The guide has the first letter below a unit, and the next one beside it.
    for (std::uint8_t letter = guide_[2 * place]; letter;) {
      const std::uint32_t next = follow(place, letter);
      if (!next) return;
      bytes.push_back(char(letter));
      numbers_below(next, bytes, word, found);
      bytes.pop_back();
      letter = guide_[2 * next + 1];
    }
  }

  std::span<const std::uint32_t> units_;
  std::span<const std::uint8_t> guide_;
};

// The pattern by which a word changes. Each form is a prefix, what all forms share, and a suffix.
constexpr std::string_view kPrefixes[] = {"", "по", "наи"};

struct Paradigm {
  std::span<const std::uint16_t> numbers;  // of the suffixes, then the tags, then the prefixes

  std::size_t size() const { return numbers.size() / 3; }
  std::size_t suffix(std::size_t form) const { return numbers[form]; }
  std::size_t tag(std::size_t form) const { return numbers[size() + form]; }
  std::size_t prefix(std::size_t form) const { return numbers[2 * size() + form]; }
};

struct Dictionary {
  Graph words;
  Graph endings[std::size(kPrefixes)];  // for the words that the dictionary doesn't have
  std::vector<std::string_view> suffixes, tags;
  std::vector<Paradigm> paradigms;

  bool open() {
    words = Graph(map_language_file("words.dawg"));
    if (!words.valid()) return false;
    for (std::size_t i = 0; i < std::size(kPrefixes); ++i) {
      endings[i] = Graph(map_language_file("prediction-suffixes-" + std::to_string(i) + ".dawg"));
      if (!endings[i].valid()) return false;
    }
    suffixes = read_texts(map_language_file("suffixes.json"));
    tags = read_texts(map_language_file("gramtab-opencorpora-int.json"));
    return read_paradigms(map_language_file("paradigms.array"));
  }

  // Checks them, so that no word leads outside of the dictionary.
  bool read_paradigms(std::string_view file) {
    const auto count = numbers_at<std::uint16_t>(file, 0, 1);
    std::size_t place = 2;
    for (std::size_t i = 0; !count.empty() && i < count[0]; ++i) {
      const auto length = numbers_at<std::uint16_t>(file, place, 1);
      if (length.empty()) return false;
      const Paradigm paradigm{numbers_at<std::uint16_t>(file, place + 2, length[0])};
      if (paradigm.numbers.empty()) return false;
      for (std::size_t form = 0; form < paradigm.size(); ++form) {
        if (paradigm.suffix(form) >= suffixes.size() || paradigm.tag(form) >= tags.size() ||
            paradigm.prefix(form) >= std::size(kPrefixes)) {
          return false;
        }
      }
      paradigms.push_back(paradigm);
      place += 2 + 2 * std::size_t(length[0]);
    }
    return !paradigms.empty();
  }

  std::string form(const Paradigm& paradigm, std::size_t number, std::string_view stem) const {
    std::string word(kPrefixes[paradigm.prefix(number)]);
    return word.append(stem).append(suffixes[paradigm.suffix(number)]);
  }

  // What all forms share, when the word can be that form.
  std::optional<std::string_view> stem(std::string_view word, const Paradigm& paradigm,
                                       std::size_t number) const {
    const auto prefix = kPrefixes[paradigm.prefix(number)];
    const auto suffix = suffixes[paradigm.suffix(number)];
    if (word.size() < prefix.size() + suffix.size() || !word.starts_with(prefix) ||
        !word.ends_with(suffix)) {
      return std::nullopt;
    }
    return word.substr(prefix.size(), word.size() - prefix.size() - suffix.size());
  }

  std::optional<Parse> parse(const std::string& word, std::uint16_t paradigm,
                             std::uint16_t number) const {
    if (paradigm >= paradigms.size() || number >= paradigms[paradigm].size()) return std::nullopt;
    const Paradigm& pattern = paradigms[paradigm];
    const auto shared = stem(word, pattern, number);
    if (!shared) return std::nullopt;
    return Parse{word, form(pattern, 0, *shared), Tag(tags[pattern.tag(number)]), paradigm, number};
  }
};

// Null when it's missing or damaged.
const Dictionary* dictionary() {
  static const Dictionary* const opened = [] {
    auto created = std::make_unique<Dictionary>();
    return created->open() ? created.release() : nullptr;
  }();
  return opened;
}

// Abbreviations turn "в" into a noun, slips of other writers "их" into anything.
bool is_wanted(const Tag& tag) {
  return !tag.has("Abbr") && !tag.has("Infr");
}

// By the longest ending that the dictionary's words have in common with this one, the commonest
// patterns first. Words that no new ones are made like are out of question.
Parses predict(const Dictionary& dictionary, const std::string& word) {
  constexpr std::size_t kShortest = 4, kLongestEnding = 5, kLetter = 2;  // a letter has two bytes
  constexpr std::string_view kClosed[] = {"NUMR", "NPRO", "PRED", "PREP",
                                          "CONJ", "PRCL", "INTJ", "Apro"};
  std::vector<std::pair<std::uint16_t, Parse>> found;
  if (word.size() < kShortest * kLetter) return {};
  for (std::size_t prefix = std::size(kPrefixes); prefix-- > 0;) {
    if (!word.starts_with(kPrefixes[prefix])) continue;
    const std::size_t before = found.size();
    for (std::size_t length = kLongestEnding; length > 0 && found.size() == before; --length) {
      if (word.size() <= length * kLetter) continue;
      const std::size_t end = word.size() - length * kLetter;
      dictionary.endings[prefix].find(
          word.substr(end), [&](const std::string& ending, auto numbers) {
            if (numbers.size() != 3) return;
            auto parse = dictionary.parse(word.substr(0, end) + ending, numbers[1], numbers[2]);
            if (!parse || !is_wanted(parse->tag)) return;
            for (std::string_view closed : kClosed) {
              if (parse->tag.has(closed)) return;
            }
            parse->guessed = true;
            found.emplace_back(numbers[0], std::move(*parse));
          });
    }
  }
  std::ranges::stable_sort(found, std::greater(), [](const auto& each) { return each.first; });
  Parses parses;
  for (auto& [count, parse] : found) parses.push_back(std::move(parse));
  return parses;
}

// Calls for each of the names in "NOUN,inan,femn sing,nomn" or "NOUN gent".
template <class Call>
void each_name(std::string_view names, Call&& call) {
  constexpr std::size_t kLength = 4;
  for (std::size_t i = 0; i + kLength <= names.size(); i += kLength + 1) {
    call(names.substr(i, kLength));
  }
}

}  // namespace

bool Tag::has(std::string_view names) const {
  bool all = true;
  each_name(names, [&](std::string_view name) { all = all && text_.find(name) != text_.npos; });
  return all;
}

std::string_view Tag::one_of(std::string_view names) const {
  std::string_view first;
  each_name(names, [&](std::string_view name) {
    if (first.empty() && has(name)) first = name;
  });
  return first;
}

bool is_common_noun(const Parse& parse) {
  return parse.tag.has("NOUN") && !is_proper_name(parse);
}
bool is_proper_name(const Parse& parse) {
  return !parse.tag.one_of("Name Surn Patr Geox Orgn Trad").empty();
}

bool has_russian_dictionary() {
  return dictionary() != nullptr;
}

Parses parse_russian_word(std::string_view word) {
  const std::string lower = lower_case(word);
  if (lower.empty() || !all_characters(lower, is_small_russian_letter) || !dictionary()) return {};
  Parses parses;
  bool known = false;
  dictionary()->words.find(lower, [&](const std::string& spelling, auto numbers) {
    if (numbers.size() != 2) return;
    known = true;
    auto parse = dictionary()->parse(spelling, numbers[0], numbers[1]);
    if (parse && is_wanted(parse->tag)) parses.push_back(std::move(*parse));
  });
  if (!known) return predict(*dictionary(), lower);
  std::ranges::stable_sort(
      parses, {}, [](const Parse& parse) { return std::pair(parse.paradigm, parse.form); });
  return parses;
}

Parses forms_of(const Parse& parse) {
  const Paradigm& paradigm = dictionary()->paradigms[parse.paradigm];
  const auto stem = dictionary()->stem(parse.word, paradigm, parse.form);
  Parses forms;
  for (std::size_t i = 0; stem && i < paradigm.size(); ++i) {
    const Tag tag(dictionary()->tags[paradigm.tag(i)]);
    if (tag.has("Abbr")) continue;
    forms.push_back({dictionary()->form(paradigm, i, *stem), parse.normal_form, tag, parse.paradigm,
                     std::uint16_t(i)});
  }
  return forms;
}

std::optional<Parse> inflect(const Parse& parse, std::string_view names) {
  // Of each kind a form has one: the wanted names take the place of the parse's own.
  constexpr std::string_view kKinds[] = {kCases,  kNumbers, kGenders,
                                         kTenses, kPersons, "impr indc"};
  const Tag asked(names);
  std::vector<std::string_view> wanted;
  each_name(names, [&](std::string_view name) { wanted.push_back(name); });
  each_name(parse.tag.text(), [&](std::string_view name) {
    if (asked.has(name)) return;
    for (std::string_view kind : kKinds) {
      if (Tag(kind).has(name) && !asked.one_of(kind).empty()) return;
    }
    wanted.push_back(name);
  });

  std::optional<Parse> best;
  int best_score = 0;
  for (Parse& form : forms_of(parse)) {
    if (!form.tag.has(names)) continue;
    const auto shared =
        std::ranges::count_if(wanted, [&](auto name) { return form.tag.has(name); });
    const auto all = (form.tag.text().size() + 1) / 5;
    const int score = int(12 * shared) - int(wanted.size() + all);
    if (!best || score > best_score) {
      best = std::move(form);
      best_score = score;
    }
  }
  return best;
}

}  // namespace quillvox::cleanup
