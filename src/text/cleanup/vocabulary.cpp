/*
 * Answers what a word or a short phrase stands for in English and Russian: a number, a day, a
 * time, a unit, a request, a hedge. The single-word tests look words up in fixed lists, mostly by
 * exact match, so callers pass them in lower case and without marks. On top of these stand the
 * number and date parsers, and on those the two classifiers that turn a phrase into a slot. Tests
 * for whole clauses combine the lists to rule out numbers, negations and doubt. Nothing here keeps
 * state between calls.
 */
#include "text/cleanup/vocabulary.h"

#include <algorithm>
#include <charconv>

namespace quillvox::cleanup {
namespace {

using std::string_view;

struct NumberWord {
  string_view word;
  std::uint32_t value;
};
// Single words; "twenty one" is two of them, and neither table joins them. English hundreds are
// missing here, as "hundred" is a scale word in is_number_word, while Russian has a word of its
// own for each hundred.
constexpr NumberWord kEnglishNumbers[] = {
    {"zero", 0},     {"one", 1},      {"two", 2},        {"three", 3},     {"four", 4},
    {"five", 5},     {"six", 6},      {"seven", 7},      {"eight", 8},     {"nine", 9},
    {"ten", 10},     {"eleven", 11},  {"twelve", 12},    {"thirteen", 13}, {"fourteen", 14},
    {"fifteen", 15}, {"sixteen", 16}, {"seventeen", 17}, {"eighteen", 18}, {"nineteen", 19},
    {"twenty", 20},  {"thirty", 30},  {"forty", 40},     {"fifty", 50},    {"sixty", 60},
    {"seventy", 70}, {"eighty", 80},  {"ninety", 90}};
constexpr NumberWord kRussianNumbers[] = {
    {"ноль", 0},        {"один", 1},          {"одна", 1},          {"одно", 1},
    {"два", 2},         {"две", 2},           {"три", 3},           {"четыре", 4},
    {"пять", 5},        {"шесть", 6},         {"семь", 7},          {"восемь", 8},
    {"девять", 9},      {"десять", 10},       {"одиннадцать", 11},  {"двенадцать", 12},
    {"тринадцать", 13}, {"четырнадцать", 14}, {"пятнадцать", 15},   {"шестнадцать", 16},
    {"семнадцать", 17}, {"восемнадцать", 18}, {"девятнадцать", 19}, {"двадцать", 20},
    {"тридцать", 30},   {"сорок", 40},        {"пятьдесят", 50},    {"шестьдесят", 60},
    {"семьдесят", 70},  {"восемьдесят", 80},  {"девяносто", 90},    {"сто", 100},
    {"двести", 200},    {"триста", 300},      {"четыреста", 400},   {"пятьсот", 500},
    {"шестьсот", 600},  {"семьсот", 700},     {"восемьсот", 800},   {"девятьсот", 900}};

// Dates beyond the twentieth, but for the thirtieth, take two words and aren't found here.
constexpr NumberWord kEnglishDays[] = {{"first", 1},       {"second", 2},       {"third", 3},
                                       {"fourth", 4},      {"fifth", 5},        {"sixth", 6},
                                       {"seventh", 7},     {"eighth", 8},       {"ninth", 9},
                                       {"tenth", 10},      {"eleventh", 11},    {"twelfth", 12},
                                       {"thirteenth", 13}, {"fourteenth", 14},  {"fifteenth", 15},
                                       {"sixteenth", 16},  {"seventeenth", 17}, {"eighteenth", 18},
                                       {"nineteenth", 19}, {"twentieth", 20},   {"thirtieth", 30}};
// The genitive, as in "первого мая". The fourth stands twice because ё is often written as е.
constexpr NumberWord kRussianDays[] = {
    {"первого", 1},        {"второго", 2},       {"третьего", 3},        {"четвёртого", 4},
    {"четвертого", 4},     {"пятого", 5},        {"шестого", 6},         {"седьмого", 7},
    {"восьмого", 8},       {"девятого", 9},      {"десятого", 10},       {"одиннадцатого", 11},
    {"двенадцатого", 12},  {"тринадцатого", 13}, {"четырнадцатого", 14}, {"пятнадцатого", 15},
    {"шестнадцатого", 16}, {"семнадцатого", 17}, {"восемнадцатого", 18}, {"девятнадцатого", 19},
    {"двадцатого", 20},    {"тридцатого", 30}};

// Russian names are in the genitive that follows a day: "5 мая". February has 29 days, since no
// year is known when a date is checked.
constexpr Month kMonths[] = {
    {"January", "января", 31},  {"February", "февраля", 29}, {"March", "марта", 31},
    {"April", "апреля", 30},    {"May", "мая", 31},          {"June", "июня", 30},
    {"July", "июля", 31},       {"August", "августа", 31},   {"September", "сентября", 30},
    {"October", "октября", 31}, {"November", "ноября", 30},  {"December", "декабря", 31}};

template <std::size_t N>
std::optional<std::uint32_t> value_in(const NumberWord (&table)[N], string_view word) {
  // Exact comparison, so "Five" with a capital isn't found.
  auto found = std::ranges::find(table, word, &NumberWord::word);
  if (found == std::end(table)) return {};
  return found->value;
}

bool equal_ignoring_ascii_case(string_view one, string_view other) {
  return std::ranges::equal(one, other, [](char a, char b) {
    // 'J' (0x4A) and 'j' (0x6A) differ in bit 0x20 alone. So do '@' and '`', hence the letter
    // test; and the limit 0x80 keeps out bytes of longer characters, which could pass for Latin
    // letters.
    return a == b || ((a ^ b) == 0x20 && is_letter(static_cast<unsigned char>(a)) &&
                      static_cast<unsigned char>(a) < 0x80);
  });
}

// A missing value is in no range, so results of the parsers can be passed on unchecked.
bool in_range(std::optional<std::uint16_t> value, int first, int last) {
  return value && *value >= first && *value <= last;
}

}  // namespace

bool is_filler_token(const WordToken& token) {
  static constexpr string_view kSounds[] = {
      "um",   "uh", "umm", "uhh",  "hmm", "ummm", "uhhh", "hmmm",  "hmmmm", "хм",   "хмм",
      "хммм", "эм", "эмм", "эм-м", "ээ",  "эээ",  "э-э",  "э-э-э", "м-м",   "м-м-м"};
  // The comma shows that the speaker hesitated.
  if (token.lower == "э") return token.raw.ends_with(',');  // otherwise it's a letter
  // A question or exclamation mark, a colon or a semicolon gives the sound a meaning, so it stays.
  // At least one small letter is needed: "Um" is a filler, while "UM" may be an abbreviation.
  return is_one_of(token.lower, kSounds) && !ends_with_any(token.raw, "?!:;") &&
         !all_characters(token.raw, [](char32_t each) { return !is_lowercase(each); });
}

bool is_request_verb(string_view word) {
  static constexpr string_view kWords[] = {
      "call",  "send",  "book",   "keep",   "save",    "check",   "delete",  "reserve", "deliver",
      "удали", "отдай", "закажи", "пришли", "позвони", "передай", "проверь", "отправь", "сохрани"};
  return is_one_of(word, kWords);
}
// Wider than is_request_verb: it adds verbs of asking and polite plural forms, so whatever passes
// there passes here too.
bool is_request_or_ask_verb(string_view word) {
  static constexpr string_view kWords[] = {"скажи",    "открой",    "скажите",   "подскажи",
                                           "пришлите", "проверьте", "отправьте", "подскажите"};
  return is_request_verb(word) || is_one_of(word, kWords);
}
bool is_need_or_order_verb(string_view word) {
  static constexpr string_view kWords[] = {"buy",    "use",    "add",     "need",     "want",
                                           "needs",  "wants",  "bring",   "order",    "надо",
                                           "купи",   "нужно",  "нужны",   "возьми",   "купить",
                                           "закажи", "добавь", "принеси", "требуется"};
  return is_one_of(word, kWords);
}
bool is_can_you_word(string_view word) {
  return is_one_of(word, {"можешь", "можете", "сможешь", "сможете"});
}
// The first `skip` words aren't looked at; if there are no more than that, the answer is false.
bool any_can_you_word_after(const WordTokens& tokens, std::size_t skip) {
  for (std::size_t i = skip; i < tokens.size(); ++i) {
    if (is_can_you_word(tokens[i].lower)) return true;
  }
  return false;
}
// Whole words are compared, so "don't" isn't found here; is_number_or_hedge_word catches it by its
// ending.
bool has_condition_word(const WordTokens& tokens) {
  static constexpr string_view kWords[] = {"no",   "if",   "or",   "и",     "not",    "and",
                                           "when", "не",   "ни",   "never", "unless", "без",
                                           "или",  "если", "пока", "когда"};
  return any_token_in(tokens, kWords);
}
bool has_back_reference(const WordTokens& tokens) {
  static constexpr string_view kWords[] = {"it",  "her", "him", "his", "them",  "ей",
                                           "им",  "её",  "ее",  "их",  "their", "there",
                                           "ему", "его", "там", "туда"};
  return any_token_in(tokens, kWords);
}
bool contains_word_pair(const WordTokens& tokens, string_view first, string_view second) {
  // Counting from 1 and looking back keeps an empty list from wrapping around. A mark between the
  // two words doesn't part them, since the lower form has none.
  for (std::size_t i = 1; i < tokens.size(); ++i) {
    if (tokens[i - 1].lower == first && tokens[i].lower == second) return true;
  }
  return false;
}
// Takes the word as written: "Email:" is a label as well as "email".
bool is_email_label(string_view word) {
  return is_one_of(lower_case(trim_end(word, U":")), {"email", "почта"});
}
bool is_sentence_connector(string_view word) {
  static constexpr string_view kWords[] = {"and",  "or",  "but", "if",  "to", "the", "a",
                                           "with", "for", "и",   "или", "но", "а",   "если",
                                           "что",  "в",   "на",  "с",   "к",  "для", "не"};
  return is_one_of(word, kWords);
}

std::optional<std::uint32_t> number_word_value(string_view word, Language language) {
  return language == Language::English ? value_in(kEnglishNumbers, word)
                                       : value_in(kRussianNumbers, word);
}
std::optional<std::uint16_t> parse_decimal_u16(string_view text) {
  // Digits alone aren't enough: "07" is refused for its leading zero, though "0" is a number. An
  // empty text fails digits_only, so text[0] exists when it's read.
  if (!digits_only(text) || (text[0] == '0' && text.size() > 1)) return {};
  std::uint16_t value;
  auto read = std::from_chars(text.data(), text.data() + text.size(), value);
  // "65536" doesn't fit into 16 bits and gives nothing. Since the text has nothing but digits,
  // success means that it was read to its end.
  if (read.ec != std::errc()) return {};
  return value;
}
// The limit of 20 holds for number words alone: "thirty" gives nothing, but "30" gives 30.
std::optional<std::uint16_t> parse_small_number(string_view word) {
  for (Language language : {Language::English, Language::Russian}) {
    auto value = number_word_value(word, language);
    // "Одно" is rather "one thing" than a number.
    if (value && *value <= 20 && word != "одно") return static_cast<std::uint16_t>(*value);
  }
  return parse_decimal_u16(word);
}
bool is_number_word(string_view word) {
  static constexpr string_view kScales[] = {"hundred", "thousand", "тысяч", "тысяча"};
  // An empty optional compares as less than 20, so unknown words fall through to the next test.
  // The first call is asked whether it has a value, not what it is, so "0" counts as a number.
  return parse_small_number(word) || number_word_value(word, Language::English) > 20u ||
         number_word_value(word, Language::Russian) > 20u || is_one_of(word, kScales);
}
bool is_number_or_hedge_word(string_view word) {
  static constexpr string_view kHedges[] = {
      "no",      "if",       "or",       "not",      "said",          "says",
      "не",      "ни",       "never",    "maybe",    "about",         "quote",
      "unless",  "either",   "around",   "cancel",   "нет",           "или",
      "perhaps", "probably", "если",     "либо",     "может",         "около",
      "отмена",  "отмени",   "сказал",   "цитата",   "approximately", "никогда",
      "отменим", "сказала",  "наверное", "примерно", "приблизительно"};
  // "n't" is matched with the straight apostrophe; is_plain_event_clause replaces the curly one
  // before it asks.
  return is_number_word(word) || word.ends_with("n't") || is_one_of(word, kHedges);
}

// The table's 32-bit values end at 30, so the narrower result loses nothing.
std::optional<std::uint16_t> ordinal_day_value(string_view word, Language language) {
  return language == Language::English ? value_in(kEnglishDays, word)
                                       : value_in(kRussianDays, word);
}
bool is_weekday(string_view word, Language language) {
  static constexpr string_view kEnglish[] = {"monday", "tuesday",  "wednesday", "thursday",
                                             "friday", "saturday", "sunday"};
  // The accusative, as it follows "в": "в среду". The nominative "среда" isn't found.
  static constexpr string_view kRussian[] = {"понедельник", "вторник", "среду",      "четверг",
                                             "пятницу",     "субботу", "воскресенье"};
  return language == Language::English ? is_one_of(word, kEnglish) : is_one_of(word, kRussian);
}
// The result points into the constant table and stays valid; it's null for an unknown name.
// English matches in either case, Russian just in small letters.
const Month* match_month_name(string_view word, Language language) {
  auto found = std::ranges::find_if(kMonths, [&](const Month& month) {
    return language == Language::English ? equal_ignoring_ascii_case(month.english, word)
                                         : month.russian == word;
  });
  return found == std::end(kMonths) ? nullptr : found;
}
// The day must be in digits: "March 31" is valid, "April 31" and "May fifth" are not.
bool is_valid_month_day(string_view month, string_view day, Language language) {
  const Month* found = match_month_name(month, language);
  return found && in_range(parse_decimal_u16(day), 1, found->last_day);
}

bool is_unit_word(string_view word, Language language) {
  static constexpr string_view kEnglish[] = {
      "ton",        "mile",       "yard",       "foot",       "inch",
      "gram",       "pint",       "meter",      "metre",      "tonne",
      "ounce",      "liter",      "litre",      "quart",      "gallon",
      "kilogram",   "kilometer",  "kilometre",  "milligram",  "millimeter",
      "millimetre", "centimeter", "centimetre", "milliliter", "millilitre"};
  static constexpr string_view kRussian[] = {
      "метр",      "метра",      "метров",      "тонн",      "тонна",      "тонны",
      "литр",      "литра",      "литров",      "грамм",     "грамма",     "граммов",
      "километр",  "километра",  "километров",  "килограмм", "килограмма", "килограммов",
      "миллиметр", "миллиметра", "миллиметров", "сантиметр", "сантиметра", "сантиметров",
      "миллилитр", "миллилитра", "миллилитров"};
  if (language == Language::Russian) return is_one_of(word, kRussian);
  // Plurals that the next step can't undo: taking the s off "inches" leaves "inche".
  if (word == "feet" || word == "inches") return true;
  // One list of singulars serves both forms: "miles" is looked up as "mile". Russian endings vary
  // too much for that, so its forms are written out.
  if (word.ends_with('s')) word.remove_suffix(1);
  return is_one_of(word, kEnglish);
}
bool is_cents_word(string_view word) {
  return is_one_of(word,
                   {"cent", "cents", "цент", "цента", "центов", "копеек", "копейка", "копейки"});
}
// Plurals in both languages, as they follow a count; "hour" and "час" aren't among them.
bool is_count_unit_word(string_view word) {
  static constexpr string_view kWords[] = {
      "box",    "boxes",   "hours",   "copies",    "liters",  "litres",    "meters",
      "metres", "tickets", "minutes", "kilograms", "минут",   "часов",     "копий",
      "рублей", "литров",  "метров",  "коробок",   "билетов", "процентов", "килограммов"};
  return is_one_of(word, kWords);
}

bool is_clock_time(string_view word, string_view preposition) {
  std::size_t colon = word.find(':');
  // A bare number is read by the habit of the language: "at 15" is no time, as English stops at
  // 12, but "в 15" is one. With a colon the preposition doesn't matter.
  if (colon == word.npos)
    return in_range(parse_small_number(word), 1, preposition == "at" ? 12 : 23);
  string_view hour = word.substr(0, colon), minute = word.substr(colon + 1);
  // Two-digit texts compare like numbers, so "09" passes and "24" fails. A one-digit hour needs no
  // limit, but the minute must have two digits: "7:05" passes, "7:5" doesn't.
  return digits_only(hour) && hour.size() <= 2 && digits_only(minute) && minute.size() == 2 &&
         (hour.size() == 1 || hour <= "23") && minute <= "59";
}

// Names the kind of a phrase such as "on March 5", "at 7:30", "в среду" or "20 minutes". The
// second value of the slot tells apart phrases of one kind by preposition, language or unit. The
// number or name itself isn't kept, so "at 5" and "at 6" give equal slots.
std::optional<Slot> classify_time_phrase(Words words) {
  using enum SlotKind;
  if (words.size() == 3 && words[0] == "on" &&
      is_valid_month_day(words[1], words[2], Language::English)) {
    return Slot{Date, "en", ""};
  }
  if (words.size() != 2) return {};
  string_view first = words[0], second = words[1];
  if ((first == "at" || first == "в") && is_clock_time(second, first)) {
    return Slot{ClockTime, std::string(first), ""};
  }
  if ((first == "on" && is_weekday(second, Language::English)) ||
      (first == "в" && is_weekday(second, Language::Russian))) {
    return Slot{Weekday, std::string(first), ""};
  }
  // Russian puts the day first, so the arguments change places: in "5 мая" the month is the second
  // word.
  if (is_valid_month_day(second, first, Language::Russian)) return Slot{Date, "ru", ""};
  if (parse_small_number(first) && is_count_unit_word(second)) {
    // The unit is kept as spoken, which tells "20 minutes" from "20 copies".
    return Slot{Quantity, std::string(second), ""};
  }
  return {};
}

// Accepts shorter and looser phrases than classify_time_phrase: a weekday alone, "March 5" without
// "on", "во вторник". It also knows phrases of three words around a number, but no quantities.
std::optional<Slot> classify_repair_slot(Words words) {
  using enum SlotKind;
  if (words.size() == 1) {
    if (is_weekday(words[0], Language::English)) return Slot{Weekday, "en", ""};
    // Alone, a time must show its colon, since a bare "7" could be a count of something.
    if (words[0].find(':') != words[0].npos && is_clock_time(words[0], "at")) {
      return Slot{ClockTime, "time", ""};
    }
    return {};
  }
  if (words.size() == 2) {
    string_view first = words[0], second = words[1];
    if ((first == "at" || first == "в") && is_clock_time(second, first)) {
      return Slot{ClockTime, std::string(first), ""};
    }
    if (is_one_of(first, {"в", "во", "на"}) && is_weekday(second, Language::Russian)) {
      return Slot{Weekday, "ru", ""};
    }
    if (first == "on" && is_weekday(second, Language::English)) return Slot{Weekday, "en", ""};
    // English has the month first, Russian the day, so the same two words are tried both ways
    // round.
    if (is_valid_month_day(first, second, Language::English)) return Slot{Date, "en", ""};
    if (is_valid_month_day(second, first, Language::Russian)) return Slot{Date, "ru", ""};
    return {};
  }
  if (words.size() != 3) return {};
  string_view first = words[0], third = words[2];
  if (first == "on" && is_valid_month_day(words[1], third, Language::English)) {
    return Slot{Date, "en", ""};
  }
  // Here the number stands in the middle, as a word or in digits: "в 5 вечера", "in two hours".
  auto number = parse_small_number(words[1]);
  if (!number) return {};
  bool is_hour_word = is_one_of(third, {"час", "часа", "часов"});
  bool is_part_of_day = is_one_of(third, {"дня", "утра", "ночи", "вечера"});
  // At most one of the tests below matches, so their order doesn't matter. An empty unit at the
  // end means that none did.
  string_view unit;
  // "В 15 часов" names an hour of the day, hence the limit of 23. With a part of the day, as in "в
  // 5 вечера", the clock has 12 hours.
  if (first == "в" && is_hour_word && in_range(number, 1, 23)) unit = "час";
  if ((first == "в" || first == "на") && is_part_of_day && in_range(number, 1, 12)) unit = third;
  // A span of time has no upper limit. Singular and plural are brought to one unit, so "in one
  // hour" and "in 2 hours" give equal slots, as do "через час" forms with a number.
  if (first == "in" && is_one_of(third, {"hour", "hours"})) unit = "hour";
  if (first == "in" && is_one_of(third, {"minute", "minutes"})) unit = "minute";
  if (first == "через" && is_hour_word) unit = "час";
  if (first == "через" && is_one_of(third, {"минут", "минуту", "минуты"})) unit = "минута";
  if (unit.empty()) return {};
  // Spans in minutes have this kind as well; it's the unit that sets them apart from hours.
  return Slot{HourPhrase, std::string(first), std::string(unit)};
}

bool is_slot_follower_word(string_view word) {
  static constexpr string_view kWords[] = {
      "at",        "by",     "in",    "of",    "on",      "в",       "у",       "к",        "с",
      "for",       "near",   "from",  "with",  "на",      "за",      "до",      "after",    "today",
      "before",    "during", "под",   "для",   "tonight", "morning", "evening", "tomorrow", "днём",
      "afternoon", "после",  "утром", "ночью", "завтра",  "вечером", "сегодня"};
  return is_one_of(word, kWords);
}
bool is_case_preposition(string_view word) {
  return is_one_of(word, {"у", "с", "в", "для", "из", "на", "по"});
}
bool is_language_phrase(string_view preposition, string_view word) {
  static constexpr string_view kEnglish[] = {"english",  "russian", "german",     "french",
                                             "spanish",  "italian", "portuguese", "chinese",
                                             "japanese", "korean",  "arabic",     "ukrainian"};
  static constexpr string_view kRussian[] = {
      "русском",       "английском", "немецком", "французском", "испанском", "итальянском",
      "португальском", "китайском",  "японском", "корейском",   "арабском",  "украинском"};
  // Preposition and language must belong together: "in english" or "на русском", with the language
  // word in small letters.
  return (preposition == "in" && is_one_of(word, kEnglish)) ||
         (preposition == "на" && is_one_of(word, kRussian));
}

bool is_name_word(string_view word) {
  std::size_t place = 0;
  if (word.empty() || !is_uppercase(next_character(word, place))) return false;
  // At least one small letter must follow the capital, and nothing else may: "Anna" passes, while
  // "I", "NASA", "McDonald" and "Anna," don't.
  return place < word.size() && all_characters(word.substr(place), is_lowercase);
}
bool is_plain_content_word(string_view word) {
  static constexpr string_view kOthers[] = {"и",  "and",   "but",  "when", "но",
                                            "ой", "until", "пока", "когда"};
  // The letter test also refuses marks, digits and apostrophes, so "hello," and "don't" aren't
  // plain. An empty word would pass, but split_words gives none.
  return letters_only(word) && !is_number_or_hedge_word(word) && !is_one_of(word, kOthers);
}
// Not the same as asking is_plain_content_word for each: "then" and "затем" are refused here,
// while "until", "пока" and "ой" are let through. True for an empty list.
bool all_plain_content_words(Words words) {
  static constexpr string_view kOthers[] = {"и",    "and", "but",   "then",
                                            "when", "но",  "затем", "когда"};
  return std::ranges::all_of(words, [](string_view word) {
    return letters_only(word) && !is_number_or_hedge_word(word) && !is_one_of(word, kOthers);
  });
}
// Words keep their marks when the text is split, so a single comma makes the answer false. An
// empty text gives true.
bool all_plain_words(string_view text) {
  return std::ranges::all_of(split_words(text), is_plain_content_word);
}
// Stricter than all_plain_words: words that join a place, a means or an exception to the rest are
// refused too.
bool all_plain_words_without_link(string_view text) {
  static constexpr string_view kLinks[] = {"to",      "в",       "via",   "both",   "then",
                                           "from",    "во",      "из",    "except", "без",
                                           "without", "through", "затем", "кроме",  "через"};
  return std::ranges::all_of(split_words(text), [](string_view word) {
    return is_plain_content_word(word) && !is_one_of(word, kLinks);
  });
}

// True for a statement with no number, negation or doubt in it, such as "we meet tomorrow". The
// flag asks in addition for a word of meeting, calling, starting or coming.
bool is_plain_event_clause(string_view clause, bool want_meeting_verb) {
  static constexpr string_view kQuestionWords[] = {"do",     "is",    "can",   "did",
                                                   "are",    "does",  "could", "would",
                                                   "should", "разве", "когда", "можно"};
  static constexpr string_view kMeetingWords[] = {
      "see",      "meet",     "call",       "start",      "begin",      "leave",
      "starts",   "begins",   "arrive",     "meeting",    "arrives",    "приду",
      "начнём",   "приеду",   "встреча",    "позвони",    "позвоню",    "начнётся",
      "начнется", "увидимся", "встретимся", "начинается", "встречаемся"};
  clause = trim(clause);
  // An empty clause fails here, as its last character is 0, so words[0] below exists. The dashes
  // are searched as whole strings because contains_any compares single bytes and would hit parts
  // of other characters.
  if (!is_letter(last_character(clause)) || contains_any(clause, "().:;[]") ||
      clause.find("–") != clause.npos || clause.find("—") != clause.npos) {
    return false;
  }
  std::string lower = replace_all(lower_case(clause), "’", "'");
  // The words are views into the lower-case copy, which therefore has a name and lives as long as
  // they do.
  std::vector<string_view> words = split_words(lower);
  if (is_one_of(words[0], kQuestionWords)) return false;
  if (std::ranges::any_of(words, is_number_or_hedge_word)) return false;
  return !want_meeting_verb || std::ranges::any_of(words, [](string_view word) {
    return is_one_of(word, kMeetingWords);
  });
}

// Whether what follows a unit can belong to it. The unit must not be empty: its first byte tells
// English from Russian. "Liters of water" needs a word behind the preposition, so "liters of"
// alone fails.
bool is_unit_phrase_tail(string_view unit, Words following) {
  if (following.empty()) return true;
  string_view next = following[0];
  if (is_letter(static_cast<unsigned char>(unit[0])) &&
      static_cast<unsigned char>(unit[0]) < 0x80) {
    return is_one_of(next, {"from", "with", "for", "of", "in", "on"}) && following.size() > 1;
  }
  if (is_case_preposition(next)) return following.size() > 1;
  // A guess by the last letter: in "литров воды" the "ы" may mark a genitive. The word must end
  // the phrase or stand before a preposition, as in "литров воды для".
  bool can_be_genitive =
      next.ends_with("а") || next.ends_with("и") || next.ends_with("ы") || next.ends_with("я");
  return can_be_genitive && (following.size() == 1 || is_case_preposition(following[1]));
}

// Gives the length that remains, not a text: "book a table" without two words leaves 5, as the
// blank behind "book" stays. Too few words give nothing, which differs from 0, the result when the
// words run out exactly.
std::optional<std::size_t> strip_last_words(string_view text, int count) {
  for (; count > 0; --count) {
    text = trim_end(text);
    if (text.empty()) return {};
    text.remove_suffix(last_word(text).size());
  }
  return text.size();
}

}  // namespace quillvox::cleanup
