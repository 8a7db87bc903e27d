#include "text/cleanup/addresses.h"

#include <algorithm>
#include <span>
#include <utility>
#include <vector>

#include "base/pattern.h"
#include "text/cleanup/text.h"
#include "text/cleanup/vocabulary.h"

namespace quillvox::cleanup {
namespace {

using std::string_view;

bool is_at_sign(string_view word) {
  return is_one_of(word, {"at", "собака", "собачка"});
}

bool is_top_level_domain(string_view word) {
  static constexpr string_view kWords[] = {"ру",  "ком", "орг",  "рф",  "ru", "com",
                                           "org", "net", "edu",  "gov", "io", "ai",
                                           "dev", "app", "info", "biz", "uk"};
  return is_one_of(word, kWords);
}
// "Ру" is how people say "ru"; "рф" is a domain of its own.
std::string written_domain(string_view word) {
  return word == "ком" ? "com" : word == "орг" ? "org" : word == "ру" ? "ru" : std::string(word);
}

// How many of the first words introduce the address: "my email is".
std::size_t length_of_introduction(string_view text, const WordTokens& tokens) {
  static constexpr string_view kPhrases[] = {
      "my email is", "email is",    "email address is",  "email address",
      "email",       "website is",  "website",           "мой адрес почты",
      "моя почта",   "адрес почты", "электронная почта", "почта",
      "сайт"};
  // Longer phrases stand before the shorter ones that they begin with, so "email address is" isn't
  // taken for "email" with two words left over.
  for (string_view phrase : kPhrases) {
    const std::size_t count = split_words(phrase).size();
    // At least one word must be left for the address, which also keeps `tokens[count]` in range.
    if (count >= tokens.size()) continue;
    const std::size_t end = tokens[count - 1].end;
    string_view gap = text.substr(end, tokens[count].start - end);
    // The text is compared as a whole, so the words must be parted by single spaces. A colon may
    // follow them, but no line break.
    if (lower_case(trim_end(trim(text.substr(0, end)), U":")) == phrase && !gap.contains('\n')) {
      return count;
    }
  }
  return 0;
}

bool is_ascii_alphanumeric(char32_t character) {
  return character < 0x80 && is_alphanumeric(character);
}
// Hyphens may stand inside but not at either end: "my-site" is a part, "-site" is none.
bool is_address_part(string_view part) {
  return is_ascii_alphanumeric(first_character(part)) &&
         is_ascii_alphanumeric(last_character(part)) && all_characters(part, [](char32_t each) {
           return is_ascii_alphanumeric(each) || each == '-';
         });
}

// What a word between two parts writes; 0 for one that can't stand there.
char separator(string_view word, bool is_mail, bool behind_at) {
  if (is_at_sign(word)) return behind_at ? 0 : '@';
  if (is_one_of(word, {"dot", "точка"})) return '.';
  if (!is_mail) return 0;
  if (is_one_of(word, {"dash", "hyphen", "тире", "дефис"})) return '-';
  if (behind_at) return 0;
  if (is_one_of(word, {"plus", "плюс"})) return '+';
  if (is_one_of(word, {"underscore", "подчёркивание", "подчеркивание"})) return '_';
  return 0;
}

// "dot com", with the domain.
const base::Pattern& spoken_domain() {
  // A written dot may have spaces behind it if it has one before it too. So "alpha.com" and "alpha
  // . com" match, but "the end. Com" doesn't, as that dot ends a sentence.
  static const base::Pattern pattern(
      R"((?i)(?:\.|[ \t]+\.[ \t]*|[ \t]+(?:точка|dot)[ \t]+))"
      R"((ру|ком|орг|рф|ru|com|org|net|edu|gov|io|ai|dev|app|info|biz|uk)\b)");
  return pattern;
}
// What comes before a name: "www", with its spoken forms as the group, or "website".
const base::Pattern& spoken_prefix() {
  // The group stays empty for "website" and "сайт", by which `read_web_address` tells them from
  // "www". The match takes in the dot or spaces behind the prefix, so the name begins where it
  // ends.
  static const base::Pattern pattern(
      R"((?i)\b(?:(www|ввв|3[ \t]*w|(?:три|3)[ \t]+(?:дабл[ -]?(?:ю|вэ)|вэ|w)|)"
      R"((?:three|triple)[ \t]+(?:w|double[ -]?u)|w[ \t]+w[ \t]+w))"
      R"((?:[ \t]*\.[ \t]*|[ \t]+(?:точка|dot)[ \t]+|[ \t]+)|)"
      R"((?:сайт[ае]?|website(?: is)?):?[ \t]+))");
  return pattern;
}
// The words at the end that can make a name, as the group: "my dash site".
const base::Pattern& spoken_name() {
  // Plain spaces break the chain, while dots and dashes, written or spoken, hold it together. In
  // "visit my dash site" the group is "my dash site", since nothing joins "visit" to the rest.
  static const base::Pattern pattern(
      R"((?i)(?:^|[ \t(,:;])([a-zа-яё0-9-]+)"
      R"((?:(?:\.|[ \t]+(?:dot|точка|дефис|тире|dash|hyphen)[ \t]+)[a-zа-яё0-9-]+)*)$)");
  return pattern;
}

// Words that lead to an address and are none of its name: "visit alpha dot com".
bool leads_to_address(string_view word) {
  static constexpr string_view kWords[] = {
      "at",  "on",    "to",    "see",   "на",     "open",    "type",    "visit", "check", "email",
      "это", "введи", "адрес", "почта", "открой", "проверь", "перейди", "use",   "try",   "from"};
  return is_one_of(word, kWords);
}

// Lower case alone, so callers must convert the text first. "ё" is named apart because Unicode
// puts it outside the range from "а" to "я".
bool is_russian_letter(char32_t character) {
  return (character >= U'а' && character <= U'я') || character == U'ё';
}
// The table is indexed by the distance from "а", so its 32 entries must keep the order of the
// alphabet, and any letter but a lower-case Russian one would reach outside it. The hard and the
// soft sign write nothing.
string_view transliterated(char32_t letter) {
  static constexpr string_view kLetters[] = {
      "a", "b", "v", "g", "d", "e",  "zh", "z",  "i",  "y",    "k", "l", "m", "n", "o",  "p",
      "r", "s", "t", "u", "f", "kh", "ts", "ch", "sh", "shch", "",  "y", "",  "e", "yu", "ya"};
  return letter == U'ё' ? "yo" : kLetters[letter - U'а'];
}

// Companies that write themselves in another way than their name sounds.
string_view own_spelling(string_view name) {
  static constexpr std::pair<string_view, string_view> kNames[] = {{"яндекс", "yandex"},
                                                                   {"гугл", "google"},
                                                                   {"мейл", "mail"},
                                                                   {"мэйл", "mail"},
                                                                   {"джимейл", "gmail"},
                                                                   {"жмейл", "gmail"},
                                                                   {"ютуб", "youtube"},
                                                                   {"вконтакте", "vk"},
                                                                   {"фейсбук", "facebook"},
                                                                   {"инстаграм", "instagram"},
                                                                   {"твиттер", "twitter"},
                                                                   {"гитхаб", "github"},
                                                                   {"амазон", "amazon"},
                                                                   {"майкрософт", "microsoft"},
                                                                   {"эппл", "apple"},
                                                                   {"википедия", "wikipedia"},
                                                                   {"букинг", "booking"},
                                                                   {"скайп", "skype"},
                                                                   {"зум", "zoom"},
                                                                   {"озон", "ozon"},
                                                                   {"вайлдберриз", "wildberries"},
                                                                   {"тинькофф", "tinkoff"},
                                                                   {"рамблер", "rambler"},
                                                                   {"хабр", "habr"}};
  auto found = std::ranges::find(kNames, name, &std::pair<string_view, string_view>::first);
  return found == std::end(kNames) ? string_view() : found->second;
}
std::string in_latin_letters(string_view name) {
  // A known name counts as a whole: "гугл" gives "google", but "гуглпочта" is spelt by its letters
  // as "guglpochta".
  if (string_view known = own_spelling(name); !known.empty()) return std::string(known);
  std::string latin;
  for (std::size_t place = 0; place < name.size();) {
    latin += transliterated(next_character(name, place));
  }
  return latin;
}

// The name as a host: "мой дефис сайт" is "moy-sayt". Nothing if a word can't be written there.
std::optional<std::string> write_host(string_view name, bool keeps_russian, bool keeps_dots) {
  std::string host;
  // Nothing is put between the words, so "alpha beta" becomes "alphabeta".
  for (string_view spoken : split_words(name)) {
    const std::string word = lower_case(spoken);
    // With an at sign in it, this is a mail address and no host.
    if (is_at_sign(word)) return {};
    if (is_one_of(word, {"dot", "точка"})) {
      host += '.';
      continue;
    }
    if (is_one_of(word, {"dash", "hyphen", "тире", "дефис", "—", "–"})) {
      host += '-';
      continue;
    }
    std::size_t russian = 0;  // where the Russian letters begin that aren't written yet
    const auto write_russian = [&](std::size_t end) {
      const string_view letters = string_view(word).substr(russian, end - russian);
      host += keeps_russian ? std::string(letters) : in_latin_letters(letters);
    };
    // Russian letters are gathered into runs, since `in_latin_letters` must see a whole name to
    // know its own spelling. In "почта.гугл" the dot ends the first run, which is written as
    // "pochta"; the second is written behind the loop as "google".
    for (std::size_t start = 0, place = 0; place < word.size(); start = place) {
      const char32_t character = next_character(word, place);
      if (is_russian_letter(character)) continue;
      write_russian(start);
      russian = place;
      // The run before the dot has been written already, so dropping the dot joins the two parts.
      if (character == '.' && !keeps_dots) continue;
      // Any other character, such as an underscore, makes the whole name unfit.
      if (!is_ascii_alphanumeric(character) && character != '-' && character != '.') return {};
      host.append(word, start, place - start);
    }
    write_russian(word.size());
  }
  return host;
}

bool is_valid_host(string_view host) {
  // Stepping over the dot is within bounds because the last label, which has none behind it,
  // returns inside the loop.
  for (std::size_t end; !host.empty(); host.remove_prefix(end + 1)) {
    end = std::min(host.find('.'), host.size());
    string_view label = host.substr(0, end);
    // DNS allows labels of 1 to 63 bytes without a hyphen at either end. Two dots in a row make an
    // empty label and fail here.
    if (label.empty() || label.size() > 63 || label.starts_with('-') || label.ends_with('-')) {
      return false;
    }
    if (end == host.size()) return true;
  }
  return false;  // it's empty, or ends with a dot
}

constexpr int kLongestName = 12;  // in words

// `start` counts from the beginning of the whole text and takes in a spoken "www"; `written`
// reaches to the end of the domain.
struct WebAddress {
  std::size_t start;
  std::string written;
};
// The address that ends with this domain. Its name begins behind the domain before it.
std::optional<WebAddress> read_web_address(string_view text, std::size_t segment_start,
                                           const base::Pattern::Match& domain) {
  string_view rest = text.substr(domain.end);
  const bool ends_text = rest.empty() || rest == ".";
  if (rest.starts_with('.')) rest.remove_prefix(1);
  // Behind the domain, after one dot at most, there must be a space, closing punctuation or the
  // end. So "alpha dot com/page" and "alpha dot com.ua" are left alone.
  if (!rest.empty() && !is_space(first_character(rest)) &&
      !ends_with_any(rest.substr(0, 1), ",;!?)]"))
    return {};

  const std::string spoken = lower_case(domain.groups[1]), written = written_domain(spoken);
  // True for "ком", "орг" and "ру"; "рф" is written as it is spoken.
  const bool was_russian = written != spoken;
  string_view segment = text.substr(segment_start, domain.start - segment_start);
  const auto prefixes = spoken_prefix().find_all(segment);
  // Of several prefixes, the last one is nearest to the name.
  const base::Pattern::Match* prefix = prefixes.empty() ? nullptr : &prefixes.back();
  const string_view www = prefix ? prefix->groups[1] : string_view();
  const bool has_www = !www.empty();
  // Works for views into `text` alone, as it subtracts their addresses.
  const auto place_of = [&](string_view part) {
    return static_cast<std::size_t>(part.data() - text.data());
  };
  // "Alpha.com" is written already; only a spoken "www" in front of it isn't.
  if (!was_russian && text[domain.start] == '.' &&
      !(has_www && contains_any(text.substr(place_of(www), domain.start - place_of(www)), " \t"))) {
    return {};
  }

  const auto words = split_words(prefix ? segment.substr(prefix->end) : segment);
  const bool has_lead = std::ranges::any_of(
      words, [](string_view word) { return leads_to_address(lower_case(word)); });
  // "Alpha beta dot com" alone is one name; inside a sentence only the last word is.
  const bool is_alone = segment_start == 0 && ends_text && words.size() == 2 &&
                        std::ranges::all_of(words, [](string_view word) {
                          return all_characters(word, is_alphanumeric);
                        });
  std::size_t name_start = prefix ? prefix->end : 0;
  // Behind "www" the name begins at once, as it does behind "website" or in a lone pair if no word
  // leads to an address. Otherwise the chain of words at the end is the name: "visit my dash site
  // dot com" becomes "visit my-site.com".
  if (!has_www && (has_lead || !(prefix || is_alone))) {
    // Looking for it in the whole of a long text would take its time.
    const std::size_t skipped = strip_last_words(segment, kLongestName + 1).value_or(0);
    const auto names = spoken_name().find_all(segment.substr(skipped));
    if (names.empty()) return {};
    name_start = place_of(names[0].groups[1]) - segment_start;
  }

  const std::size_t start = has_www ? place_of(www) : segment_start + name_start;
  string_view before = text.substr(0, start);
  const char32_t previous = last_character(before);
  // The name must begin the text or follow a space or one of these marks, so that no address is
  // cut out of the middle of a word. At the beginning `previous` is 0.
  if (previous && !is_space(previous) && !ends_with_any(before, "(,;:")) return {};
  const std::string last = lower_case(last_word(before));
  // The name would be the rest of something longer: in "info at alpha dot com" it is "alpha", and
  // making a page of it would spoil a mail address.
  if (is_at_sign(last) || is_one_of(last, {"dot", "точка"})) return {};

  string_view name = segment.substr(name_start);
  // "The dot com bubble"
  if (!has_www && is_one_of(lower_case(trim(name)), {"a", "an", "the", "every", "another"}))
    return {};
  // A name can't go across lines or from one sentence into the next.
  if (contains_any(name, "\r\n") || name.contains(". ") ||
      std::ssize(split_words(name)) > kLongestName)
    return {};
  // In "3w.почта.альфа.ру" the recogniser has written dots for pauses.
  const bool drops_dots = has_www && www.starts_with('3') && was_russian && !name.contains("..") &&
                          all_characters(lower_case(name), [](char32_t each) {
                            return each == '.' || is_russian_letter(each);
                          });
  // Under "рф" the name keeps its Russian letters; under the other domains it is put into Latin
  // ones.
  auto host = write_host(name, written == "рф", !drops_dots);
  if (!host || host->size() + 1 + written.size() > 249 || !is_valid_host(*host)) return {};
  return WebAddress{start, (has_www ? "www." : "") + *host + '.' + written};
}

// Looking for one in each text would take more time than most other rules.
bool may_have_domain(string_view text) {
  // A dot counts if a space stands before it or something other than a space behind it. The full
  // stops in "Well. Yes." have neither, so such text is spared the patterns, while "3.5" goes on
  // to them.
  for (std::size_t dot = text.find('.'); dot != text.npos; dot = text.find('.', dot + 1)) {
    const bool is_apart = dot > 0 && is_space(static_cast<unsigned char>(text[dot - 1]));
    const char32_t next = first_character(text.substr(dot + 1));
    if (is_apart || (next != 0 && !is_space(next))) return true;
  }
  const std::string lower = lower_case(text);
  // These are found inside words too, as in "anecdote". That costs a search but changes nothing,
  // since the patterns decide.
  return lower.contains("dot") || lower.contains("точка");
}

}  // namespace

std::optional<std::string> format_spoken_address(string_view text) {
  const WordTokens tokens = tokenize_words(text);
  if (tokens.size() < 2) return {};
  const WordToken& last = tokens.back();
  string_view domain = trim_end(last.raw, U",.!?");
  // Nothing but closing punctuation may cling to the domain; it is put back at the end.
  if (!is_top_level_domain(last.lower) || lower_case(domain) != last.lower) return {};

  const std::size_t introduction = length_of_introduction(text, tokens);
  const std::span address = std::span(tokens).subspan(introduction);
  // "Look at example dot com" names a page.
  if (introduction == 0 && is_one_of(tokens[0].lower, {"look", "meet"})) return {};
  const std::size_t start = address[0].start;
  // Parts stand at even places and separators at odd ones, so the count is odd, and the shortest
  // address has three words: "alpha dot com".
  if (address.size() < 3 || address.size() % 2 == 0 || text.substr(start).contains('\n')) return {};
  bool is_mail = false;
  // This must be known before the loop below, because a dash is allowed by an at sign that comes
  // later, as in "alpha dash beta at gamma dot com".
  for (std::size_t i = 1; i < address.size(); i += 2) is_mail |= is_at_sign(address[i].lower);

  std::string result(text.substr(0, start));
  bool behind_at = false, behind_dot = false;
  for (std::size_t i = 0; i + 1 < address.size(); i += 2) {
    // The raw word is compared, so a separator with punctuation on it makes the whole text fail.
    const char mark = separator(lower_case(address[i + 1].raw), is_mail, behind_at);
    if (!is_address_part(address[i].raw) || mark == 0) return {};
    result.append(address[i].raw) += mark;
    behind_at |= mark == '@';
    // An at sign sets this back, since the dot must come behind it: "first dot last at com" has
    // none there and is refused. Any other mark leaves it as it was.
    behind_dot = mark == '.' || (behind_dot && mark != '@');
  }
  if (!behind_dot) return {};
  const std::string written = written_domain(last.lower);
  // A domain that needs no translation keeps its capitals, so "Com" stays, while "ком" becomes
  // "com".
  result += written == last.lower ? domain : string_view(written);
  return result.append(last.raw.substr(domain.size()));
}

std::optional<std::string> rewrite_spoken_web_addresses(string_view text) {
  if (!may_have_domain(text)) return {};
  std::string result;
  std::size_t copied_to = 0, segment_start = 0;
  for (const base::Pattern::Match& domain : spoken_domain().find_all(text)) {
    // The exchange hands over the old start and moves it behind this domain, even if no address
    // comes of it. In "alpha dot com and beta dot org" the second search therefore sees " and
    // beta".
    auto address = read_web_address(text, std::exchange(segment_start, domain.end), domain);
    if (!address) continue;
    result.append(text.substr(copied_to, address->start - copied_to)).append(address->written);
    copied_to = domain.end;
    // An address that is the whole text is no sentence.
    if (address->start == 0 && text.substr(copied_to) == ".") ++copied_to;
  }
  // Still 0 means that no address was written, as each one moves it to the end of its domain.
  if (copied_to == 0) return {};
  return result.append(text.substr(copied_to));
}

}  // namespace quillvox::cleanup
