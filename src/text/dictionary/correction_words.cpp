/*
 * Sorts words by lists and patterns, and spells text in Latin letters by sound, so that Cyrillic
 * and Latin writings of a name come out alike. The word tests compare a whole word and don't fold
 * case themselves. follows_credential_label() differs: it searches a longer text and ignores case.
 * The word set and the patterns are built at the first call and only read after that.
 */
#include "text/dictionary/correction_words.h"

#include <unordered_set>

#include "base/pattern.h"
#include "text/cleanup/text.h"

namespace quillvox::dictionary {
namespace {

using std::string_view;

// One string that is_common_word() splits. Each line ends with a space because adjacent literals
// are joined as they stand: without it, "any" and "around" would become "anyaround".
constexpr string_view kCommonWords =
    "about above accept access across affect after again all already also always am any "
    "around as ask back bad bag bank base bat bear beat bed been before beg begin below best "
    "big bill bit black blue book both box break bring buy by cable call can cap car care "
    "case cash cast casual cat cause cell change check city class clear close coat code cold "
    "color come cost could course cut date day dead dear desk did dig do does dog done down "
    "draw drop each eat effect end even ever every everyday far fast fat feel feet fell few "
    "file fill find fine fire first fit fix food for form found free friend from full game "
    "get give go good got gray great group guess had has have he head hear heard heart heat "
    "hello help her here high him his hit hold home hope hot house how i idea if in inside "
    "into is it its job just keep key kind know land last late lead learn leave left lend let "
    "lie life light like line link list live load loan lock long look lose loss lost lot love "
    "low main make man many map mark match may me mean meat meet meeting men might miss month "
    "more most move much must my name near need new next night no note notebook now of off "
    "old on one only or order our out over page paid pair part pass past pay peace pear pen "
    "pet pie place plan play please pm point poor post present press price put question quick "
    "quiet quite race rain read real red rent rest right ring rise road rock room rule run "
    "said same save say sea seat second see seem sell send sent set share she ship shop shot "
    "should show shut side sign since sit site size sleep slip slow small so some something "
    "song soon sound space stay step still stop store street such sure take talk team tear "
    "tell test than thank that the their them then there these they thing think this those "
    "though thought through thus tie time to together too top town tree trip true try turn "
    "under until up us use very vote wait walk want warm was watch water way we wear week "
    "well went were what when where whether which while white who why wide will wind wish "
    "with woman word work world would write wrong year yes yet you your "
    "адрес а без был была были быть в вам вас весь вид во вода вот все всё всегда где глаз да "
    "дал день дело для до дом друг даже его её еще ещё есть жена за зачем здесь и из или им "
    "имя их к как какой когда кому кот кто куда ли лист лес лук луч мало мать мел мера место "
    "мир мне мой мог мочь мыл мыло мы на над надо наш него неё ней не нет ни них но новый ну "
    "о об один он она они оно опять от отец очки очень под пол пора после потому почему пока "
    "поле при про пусть путь раз ребенок река рот рука с сам свет свой сидеть сила слово со "
    "сон так там твой те тело тем теперь то тоже только том тот тут ты у уже улица ум час "
    "чего чем что чтобы шла шёл это эта эти я ";

// Compared as whole words, so an inflected form counts only when it is listed: "кодексом" has its
// own entry, while "диск" doesn't cover "диска".
constexpr string_view kAmbiguousWords[] = {
    "go",      "го",      "word",    "zoom",    "rust",    "java",    "codex",  "teams",
    "apple",   "notion",  "зум",     "python",  "мир",     "windows", "ворд",   "тимс",
    "диск",    "банк",    "вера",    "питон",   "лента",   "алиса",   "салют",  "почта",
    "точка",   "кодекс",  "магнит",  "оплата",  "январь",  "облако",  "маркет", "любовь",
    "кодекса", "кодексу", "кодексе", "надежда", "кодексом"};

// (?x) makes the pattern ignore blanks and line breaks. A unit may have a prefix: "khz" is "k" and
// "hz". As the prefix may be missing, a single letter such as "m" or "в" counts, too. The micro
// sign and the Greek mu look alike but are two characters, so both are listed. Pascal stands apart
// because it takes more prefixes, as in "hpa".
constexpr char kMeasurementSymbols[] = R"((?x)^(?:
  (?:m|c|d|k|µ|μ|n|g)?(?:m|l|g|w|v|a|hz|b)|(?:м|с|д|к|мк|н)?(?:м|л|г|вт|в|а|гц)
  |(?:da|[qryzafpnumcdhkgteµμ])?pa|(?:да|мк|[кмсднгтпф])?па
)$)";

constexpr string_view kMeasures[] = {"cup",   "cups",   "bar",   "bars",   "stone",   "stones",
                                     "grain", "grains", "point", "points", "furlong", "furlongs",
                                     "пуд",   "пуда",   "пудов", "стакан", "стакана", "стаканов"};

// Dates, numbers, money, units and negations.
constexpr char kProtectedWords[] = R"((?x)^(?:
  (?:январ|феврал|апрел|июн|июл|сентябр|октябр|ноябр|декабр)(?:ь|я|ю|е|ём|ем)
  |(?:март|август|понедельник|вторник|четверг)(?:а|у|е|ом|и|ов|ам|ами|ах)?
  |(?:сред|пятниц|суббот)(?:а|ы|у|е|ой|ам|ами|ах)|воскресень(?:е|я|ю|ем|ям|ями|ях)|ма[йяею]
  |маем|сегодня|вчера|завтра|послезавтра|позавчера
  |(?:перв|втор|трет|четв[её]рт|пят|шест|седьм|восьм|девят|десят|одиннадцат|двенадцат
  |тринадцат|четырнадцат|пятнадцат|шестнадцат|семнадцат|восемнадцат|девятнадцат|двадцат
  |тридцат)(?:ь|и|ью|ый|ой|ий|ая|яя|ое|ее|ые|ие|ого|его|ому|ему|ую|юю|ым|им|ом|ем|ых|их|ыми
  |ими)|нул(?:ь|я|ю|е|ём|ем)|ноль|од(?:ин|на|но|ну|ни|ного|ной|ним|ними|ному|них)
  |дв(?:а|е|ух|ум|умя|ести|ухсот|умстам)|тр(?:и|[её]х|[её]м|емя|иста|[её]хсот)
  |четыр(?:е|[её]х|[её]м|ьмя|еста)|(?:пять|шесть|семь|восемь|девять)(?:десят|сот)?|семи|восьми
  |сорок[ау]?|девяност[оа]|сто|ста|сот(?:ня|ни|ню|ен)|тысяч\p{L}*|милли(?:он|ард)\p{L}*
  |(?:рубл|копе[йе]|доллар|цент|юан|фунт|франк)\p{L}*|евро|january|february|march|april|may
  |june|july|august|september|october|november|december
  |(?:mon|tues|wednes|thurs|fri|satur|sun)days?|today|tomorrow|yesterday|jan|feb|mar|apr|jun
  |jul|aug|sep|sept|oct|nov|dec|mon|tue|tues|wed|thu|thur|thurs|fri|sat|sun|янв|фев|февр|мар
  |апр|июн|июл|авг|сен|сент|окт|ноя|нояб|дек|пн|вт|ср|чт|пт|сб|вс
  |(?:милли|санти|деци|кило|микро|нано|гекто|мега|гига)?(?:литр|метр|грамм|ватт|вольт|ампер
  |джоул|герц|байт|паскал)(?:ь|а|я|у|ю|е|ом|ем|ы|и|ов|ей|ам|ям|ами|ями|ах|ях)?
  |(?:milli|centi|deci|kilo|micro|nano|hecto|mega|giga)?(?:metre|meter|litre|liter|gram|watt
  |volt|ampere|joule|hertz|byte|bit|pascal)s?|(?:m|c|d|k|µ|μ|n|g)?(?:m|l|g|w|v|a|hz|b)
  |(?:м|с|д|к|мк|н)?(?:м|л|г|вт|в|а|гц)|inches|inch|foot|feet|yards?|miles?|ounces?|gallons?
  |zero|one|two|three|four|five|six|seven|eight|nine|ten|eleven|twelve|first|second|third
  |(?:four|fif|six|seven|eigh|nin|ten|eleven|twelf)th
  |(?:thir|four|fif|six|seven|eigh|nine)teen(?:th)?
  |(?:twen|thir|for|fif|six|seven|eigh|nine)(?:ty|tieth)
  |(?:hundred|thousand|million|billion)(?:s|th)?
  |(?:dollar|cent|pound|ruble|rouble|euro|franc|yuan)s?|usd|eur|rub|нет|нету|не|ни|без|нельзя
  |никогда|никак|no|not|never|none|nothing|without
)$)";

// With \z: before a line end, "$" would match, too.
constexpr char kCredentialLabel[] =
    R"((?i)\b(?:password|passphrase|passcode|username|credentials?|secret|(?:api|private|access) key)"
    R"(|token|парол(?:ь|я|ю|ем|е|и|ей)|секрет|код доступа|токен|ключ (?:api|доступа)|логин)"
    R"(|пин[- ]код)\b[^.!?\r\n]{0,48}\z)";

}  // namespace

bool is_common_word(string_view word) {
  // Built once; C++ makes other threads wait meanwhile. The set holds views, not copies, so they
  // must point into text that lives as long as the program, as kCommonWords does.
  static const auto words = [] {
    const auto all = cleanup::split_words(kCommonWords);
    return std::unordered_set<string_view>(all.begin(), all.end());
  }();
  return words.contains(word);
}

bool is_common_or_ambiguous_word(string_view word) {
  return cleanup::is_one_of(word, kAmbiguousWords) || is_common_word(word);
}

// Overlaps with is_protected_correction_word(), but neither replaces the other: "kg" passes both,
// "cups" and "kpa" only this one, "kilogram" only the other.
bool is_measurement_unit_word(string_view word) {
  static const base::Pattern symbols(kMeasurementSymbols);
  return cleanup::is_one_of(word, kMeasures) || symbols.matches(word);
}

// The pattern spans the whole word: "may" matches, "mayor" doesn't. Many Russian entries are stems
// with their endings, so "семнадцатого" is found as "семнадцат" and "ого". Some stems, such as
// "тысяч" and "рубл", take any letters after them.
bool is_protected_correction_word(string_view word) {
  static const base::Pattern words(kProtectedWords);
  return words.matches(word);
}

bool follows_credential_label(string_view text) {
  static const base::Pattern label(kCredentialLabel);
  return label.is_in(text);
}

std::string transliterate_to_latin(string_view text) {
  // Indexed by the distance from "а", so the order must be that of the 32 letters "а" to "я" in
  // Unicode: "х" is 21 places on and gives "h". The hard and soft signs give nothing.
  constexpr string_view kLatin[] = {"a",  "b",  "v",  "g",   "d", "e", "zh", "z", "i",  "y", "k",
                                    "l",  "m",  "n",  "o",   "p", "r", "s",  "t", "u",  "f", "h",
                                    "ts", "ch", "sh", "sch", "",  "y", "",   "e", "yu", "ya"};
  const std::string lower = cleanup::lower_case(text);
  std::string latin;
  for (std::size_t place = 0; place < lower.size();) {
    const std::size_t start = place;
    // Moves place past the character; the loop has no other step forward.
    const char32_t character = cleanup::next_character(lower, place);
    if (character >= U'а' && character <= U'я') {
      latin += kLatin[character - U'а'];
    } else if (character == U'ё') {
      // In Unicode "ё" lies outside the range "а" to "я", so the table can't hold it.
      latin += "yo";
    } else if (character == 'c') {
      // Latin letters are brought to the same sound, too: "codex" and "кодекс" both become
      // "kodeks".
      latin += 'k';
    } else if (character == 'x') {
      latin += "ks";
    } else {
      latin += string_view(lower).substr(start, place - start);
    }
  }
  return latin;
}

}  // namespace quillvox::dictionary
