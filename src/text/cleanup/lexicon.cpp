/*
 * Answers what an English word can be and turns verbs and nouns into their other forms. The facts
 * come from two sources: the mapped word list, searched by word_classes, and the tables of
 * irregular verbs and nouns below. Forms are found by trying: an ending is taken off, and the
 * result counts only if the list knows it as a verb or a noun. For nouns, the plural built from it
 * must also give back the word asked about, so singular, plural and noun_number all lean on
 * plural_of_singular. The list is mapped on first use and only read afterwards.
 */
#include "text/cleanup/lexicon.h"

#include <array>

#include "text/cleanup/language_files.h"
#include "text/cleanup/text.h"

namespace quillvox::cleanup {
namespace {

// A line for each word, in the order of the alphabet: "team nv".
std::string_view all_words() {
  // The first call maps the file, and C++ makes other threads wait for it. A missing file gives an
  // empty list for the rest of the run, as it isn't tried again.
  static const std::string_view words = map_language_file("english_words.txt");
  return words;
}

// clang-format off: long lists
struct IrregularVerb {
  std::string_view base, past, participle;
};
// Verbs whose forms are all the same, such as "put", are here as well: is_irregular_past finds
// them, while irregular_base_form passes over them.
constexpr IrregularVerb kIrregularVerbs[] = {
    {"arise", "arose", "arisen"},
    {"awake", "awoke", "awoken"},
    {"bear", "bore", "born"},
    {"become", "became", "become"},
    {"begin", "began", "begun"},
    {"bend", "bent", "bent"},
    {"bet", "bet", "bet"},
    {"bid", "bade", "bidden"},
    {"bind", "bound", "bound"},
    {"bite", "bit", "bitten"},
    {"bleed", "bled", "bled"},
    {"blow", "blew", "blown"},
    {"break", "broke", "broken"},
    {"breed", "bred", "bred"},
    {"bring", "brought", "brought"},
    {"build", "built", "built"},
    {"burst", "burst", "burst"},
    {"buy", "bought", "bought"},
    {"catch", "caught", "caught"},
    {"choose", "chose", "chosen"},
    {"come", "came", "come"},
    {"cost", "cost", "cost"},
    {"cut", "cut", "cut"},
    {"dig", "dug", "dug"},
    {"dive", "dove", "dove"},
    {"do", "did", "done"},
    {"draw", "drew", "drawn"},
    {"drink", "drank", "drunk"},
    {"drive", "drove", "driven"},
    {"eat", "ate", "eaten"},
    {"fall", "fell", "fallen"},
    {"feed", "fed", "fed"},
    {"feel", "felt", "felt"},
    {"fight", "fought", "fought"},
    {"find", "found", "found"},
    {"fly", "flew", "flown"},
    {"forget", "forgot", "forgotten"},
    {"forgo", "forwent", "forgone"},
    {"freeze", "froze", "frozen"},
    {"gatekeep", "gatekept", "gatekept"},
    {"get", "got", "got"},
    {"give", "gave", "given"},
    {"go", "went", "gone"},
    {"grow", "grew", "grown"},
    {"have", "had", "had"},
    {"hear", "heard", "heard"},
    {"hit", "hit", "hit"},
    {"hold", "held", "held"},
    {"hurt", "hurt", "hurt"},
    {"input", "input", "input"},
    {"keep", "kept", "kept"},
    {"kneel", "knelt", "knelt"},
    {"know", "knew", "known"},
    {"lay", "laid", "laid"},
    {"lead", "led", "led"},
    {"leave", "left", "left"},
    {"lend", "lent", "lent"},
    {"let", "let", "let"},
    {"lie", "lay", "lain"},
    {"light", "lit", "lit"},
    {"lose", "lost", "lost"},
    {"make", "made", "made"},
    {"mean", "meant", "meant"},
    {"meet", "met", "met"},
    {"mistake", "mistook", "mistaken"},
    {"output", "output", "output"},
    {"overtake", "overtook", "overtaken"},
    {"overthrow", "overthrew", "overthrown"},
    {"overwind", "overwound", "overwound"},
    {"overwrite", "overwrote", "overwritten"},
    {"partake", "partook", "partaken"},
    {"pay", "paid", "paid"},
    {"prebind", "prebound", "prebound"},
    {"put", "put", "put"},
    {"read", "read", "read"},
    {"redo", "redid", "redone"},
    {"remake", "remade", "remade"},
    {"reread", "reread", "reread"},
    {"reset", "reset", "reset"},
    {"ride", "rode", "ridden"},
    {"ring", "rang", "rung"},
    {"rise", "rose", "risen"},
    {"run", "ran", "run"},
    {"see", "saw", "seen"},
    {"sell", "sold", "sold"},
    {"send", "sent", "sent"},
    {"set", "set", "set"},
    {"sew", "sewed", "sewn"},
    {"shake", "shook", "shaken"},
    {"shed", "shed", "shed"},
    {"shine", "shone", "shone"},
    {"shoe", "shod", "shod"},
    {"shoot", "shot", "shot"},
    {"show", "showed", "shown"},
    {"shrink", "shrank", "shrunk"},
    {"shut", "shut", "shut"},
    {"sing", "sang", "sung"},
    {"sink", "sank", "sunk"},
    {"sit", "sat", "sat"},
    {"slay", "slew", "slain"},
    {"sleep", "slept", "slept"},
    {"slide", "slid", "slid"},
    {"slit", "slit", "slit"},
    {"speak", "spoke", "spoken"},
    {"spend", "spent", "spent"},
    {"spin", "spun", "spun"},
    {"spit", "spat", "spat"},
    {"split", "split", "split"},
    {"spread", "spread", "spread"},
    {"spring", "sprang", "sprung"},
    {"stand", "stood", "stood"},
    {"steal", "stole", "stolen"},
    {"stick", "stuck", "stuck"},
    {"sting", "stung", "stung"},
    {"stink", "stank", "stunk"},
    {"stride", "strode", "stridden"},
    {"strike", "struck", "stricken"},
    {"string", "strung", "strung"},
    {"strive", "strove", "striven"},
    {"swear", "swore", "sworn"},
    {"sweep", "swept", "swept"},
    {"swell", "swelled", "swollen"},
    {"swim", "swam", "swum"},
    {"swing", "swung", "swung"},
    {"take", "took", "taken"},
    {"teach", "taught", "taught"},
    {"tear", "tore", "torn"},
    {"think", "thought", "thought"},
    {"throw", "threw", "thrown"},
    {"tread", "trod", "trodden"},
    {"undergo", "underwent", "undergone"},
    {"understand", "understood", "understood"},
    {"undo", "undid", "undone"},
    {"wake", "woke", "woken"},
    {"wear", "wore", "worn"},
    {"weave", "wove", "woven"},
    {"weep", "wept", "wept"},
    {"wet", "wet", "wet"},
    {"win", "won", "won"},
    {"wind", "wound", "wound"},
    {"write", "wrote", "written"},
};

// Singular and plural, of compounds too: "salesperson", "bookshelf". The first that fits counts.
struct IrregularNoun {
  std::string_view singular, plural;
};
// The order matters, since the end of a word is compared: "human" has to come before "man", or its
// plural would be "humen", and "mongoose" before "goose". Some regular plurals are here to keep
// them from a later rule: "stomach" would become "stomaches" because of its "ch".
constexpr IrregularNoun kIrregularNouns[] = {
    {"human", "humans"},        {"german", "germans"},
    {"roman", "romans"},        {"shaman", "shamans"},
    {"talisman", "talismans"},  {"mongoose", "mongooses"},
    {"blouse", "blouses"},      {"man", "men"},
    {"person", "people"},       {"child", "children"},
    {"foot", "feet"},           {"tooth", "teeth"},
    {"goose", "geese"},         {"mouse", "mice"},
    {"louse", "lice"},          {"ox", "oxen"},
    {"knife", "knives"},        {"wife", "wives"},
    {"life", "lives"},          {"leaf", "leaves"},
    {"loaf", "loaves"},         {"thief", "thieves"},
    {"half", "halves"},         {"calf", "calves"},
    {"elf", "elves"},           {"wolf", "wolves"},
    {"quiz", "quizzes"},        {"potato", "potatoes"},
    {"tomato", "tomatoes"},     {"hero", "heroes"},
    {"echo", "echoes"},         {"veto", "vetoes"},
    {"torpedo", "torpedoes"},   {"embargo", "embargoes"},
    {"mosquito", "mosquitoes"}, {"stomach", "stomachs"},
    {"monarch", "monarchs"},    {"patriarch", "patriarchs"},
    {"epoch", "epochs"},        {"tech", "techs"},
    {"criterion", "criteria"},  {"phenomenon", "phenomena"},
    {"bacterium", "bacteria"},  {"curriculum", "curricula"},
    {"stimulus", "stimuli"},    {"nucleus", "nuclei"},
    {"radius", "radii"},        {"fungus", "fungi"},
    {"alumnus", "alumni"},      {"matrix", "matrices"},
    {"appendix", "appendices"}, {"vertex", "vertices"},
};
// clang-format on

std::string with_ending(std::string_view word, std::size_t without, std::string_view ending) {
  // Takes off the last "without" bytes, then adds the ending: ("salesperson", 6, "people") gives
  // "salespeople".
  return std::string(word.substr(0, word.size() - without)).append(ending);
}

// "box" and "dish" take "es". Words like "monarch", where the "ch" sounds like a "k", are caught
// earlier by the table of irregular nouns.
bool takes_es(std::string_view word) {
  return ends_with_any(word, "sxz") || word.ends_with("ch") || word.ends_with("sh");
}

// "clothes", "odds", but not "bus", "boss", "basis", "gas" and "lens".
bool is_plural_only(std::string_view noun) {
  // An "s" behind one of these letters is taken for a part of the singular. Plurals such as
  // "teams" pass this test, too, and so plural_of_singular leaves them as they are.
  constexpr std::string_view kBefore = "aisu";
  return noun.size() > 1 && noun.ends_with('s') && noun != "lens" &&
         kBefore.find(noun[noun.size() - 2]) == kBefore.npos;
}

// Goes from the special to the general: unchanging nouns, irregular ones, then the rules of
// spelling. It doesn't ask whether the word is a noun; that is up to the callers.
std::string plural_of_singular(std::string_view noun) {
  if (has_class(noun, 'i') || is_plural_only(noun)) return std::string(noun);
  for (auto [singular, plural] : kIrregularNouns) {
    // "box" isn't made of "ox".
    if (noun == singular || (singular.size() > 2 && noun.ends_with(singular))) {
      return with_ending(noun, singular.size(), plural);
    }
  }
  // Has to come before the rule for "es", which would make "analysises" of "analysis" instead of
  // "analyses".
  if (noun.ends_with("sis") || noun.ends_with("xis")) return with_ending(noun, 2, "es");
  if (takes_es(noun)) return with_ending(noun, 0, "es");
  // "city" becomes "cities", but "day" becomes "days" because of the vowel before the "y".
  if (noun.ends_with('y') && noun.size() > 1 &&
      !ends_with_any(noun.substr(0, noun.size() - 1), "aeiou")) {
    return with_ending(noun, 1, "ies");
  }
  return with_ending(noun, 0, "s");
}

}  // namespace

bool has_english_words() {
  return !all_words().empty();
}

// A binary search over bytes, not lines: each step takes the line around the middle byte. In "go
// v", "team nv" with 13 bytes, the middle is 6, its line starts at 5, and "team" is found at once;
// for "go" the search goes on in the first 5 bytes. The words must be sorted by their bytes, as
// string_view compares them. The result points into the mapped file.
std::string_view word_classes(std::string_view word) {
  // The line that we look for begins in [first, last).
  const std::string_view words = all_words();
  std::size_t first = 0, last = words.size();
  while (first < last) {
    const std::size_t middle = first + (last - first) / 2;
    const std::size_t before = words.substr(0, middle).rfind('\n');
    // Without a line break in front of the middle, this is the first line.
    const std::size_t start = before == words.npos ? 0 : before + 1;
    const std::string_view line = words.substr(start, words.find('\n', middle) - start);
    const std::string_view found = line.substr(0, line.find(' '));
    // Each line needs a space behind its word: without one, this position would lie past the end
    // of the line, and substr would throw.
    if (found == word) return line.substr(found.size() + 1);
    if (found < word) {
      // Both bounds stay at the beginning of a line or at the end of the list. As the start is
      // never behind the middle, the range shrinks with each step.
      first = start + line.size() + 1;
    } else {
      last = start;
    }
  }
  return {};
}

bool is_verb(std::string_view word) {
  return has_class(word, 'v');
}

bool is_frequency_adverb(std::string_view word) {
  // The words named here are known even without the list.
  return has_class(word, 'f') ||
         is_one_of(word, {"also", "just", "still", "never", "often", "rarely", "already"});
}

bool is_irregular_past(std::string_view word) {
  for (const auto& verb : kIrregularVerbs) {
    if (verb.past == word) return true;
  }
  return false;
}

std::optional<std::string_view> irregular_base_form(std::string_view word) {
  for (const auto& verb : kIrregularVerbs) {
    // A verb's own base form is passed over, so "put" and "become" give nothing here.
    if (verb.base != word && (verb.past == word || verb.participle == word)) return verb.base;
  }
  return std::nullopt;
}

std::string base_form(std::string_view verb) {
  // The irregular forms come first, so "saw" gives "see" without a look at the list.
  if (auto base = irregular_base_form(verb)) return std::string(*base);
  if (is_verb(verb)) return std::string(verb);
  for (std::string_view ending : {"s", "es", "ed", "ing"}) {
    // At least two letters must be left, because the test for a doubled letter reads the last two.
    if (!verb.ends_with(ending) || verb.size() < ending.size() + 2) continue;
    const std::string_view stem = verb.substr(0, verb.size() - ending.size());
    const bool is_doubled = stem.back() == stem[stem.size() - 2];  // "logged"
    // Tries the stem itself, with an "e", and without a doubled letter. "making" leaves "mak" and
    // fits as "make"; "logged" leaves "logg" and fits as "log".
    for (const std::string& base :
         {std::string(stem), std::string(stem) + 'e',
          std::string(stem.substr(0, stem.size() - (is_doubled ? 1 : 0)))}) {
      if (is_verb(base)) return base;
    }
  }
  return std::string(verb);
}

std::string singular(std::string_view noun) {
  // A candidate must be a known noun, and its plural must be the word we came from. So "glass"
  // doesn't become "glas", whose plural would be "glases". Without the list no candidate passes,
  // and singular() gives back what it got.
  auto gives_it = [&](const std::string& candidate) {
    return candidate.size() > 1 && candidate != noun && has_class(candidate, 'n') &&
           plural_of_singular(candidate) == noun;
  };
  for (const auto& irregular : kIrregularNouns) {
    // An ending that fits by chance does no harm: "olives" ends with "lives", but "olife" is no
    // noun, and the search goes on until "olive".
    if (!noun.ends_with(irregular.plural)) continue;
    if (auto candidate = with_ending(noun, irregular.plural.size(), irregular.singular);
        gives_it(candidate)) {
      return candidate;
    }
  }
  // Tried in this order, the least cut first. "cities" fails as "citie" and "citi" and fits as
  // "city"; "analyses" gets to "analysis" by the last pair.
  constexpr std::pair<std::string_view, std::string_view> kEndings[] = {
      {"s", ""}, {"es", ""}, {"ies", "y"}, {"es", "is"}};
  for (auto [ending, before] : kEndings) {
    if (!noun.ends_with(ending)) continue;
    if (auto candidate = with_ending(noun, ending.size(), before); gives_it(candidate))
      return candidate;
  }
  return std::string(noun);
}

std::string plural(std::string_view noun) {
  // If there is another singular, the word is a plural already and stays: "reports" has "report".
  // Otherwise its plural is built.
  return singular(noun) == noun ? plural_of_singular(noun) : std::string(noun);
}

NounNumber noun_number(std::string_view word) {
  using enum NounNumber;
  // Names with a capital, words with a hyphen or an apostrophe and single letters get no number.
  if (word.size() < 2 || !all_characters(word, [](char32_t c) { return c >= 'a' && c <= 'z'; }))
    return Undetermined;
  // These are settled before the list is asked, so they are plural even where it's missing.
  if (is_one_of(word, {"people", "men", "feet", "mice", "women", "teeth", "geese", "children"}))
    return Plural;
  if (has_class(word, 'i') || has_class(word, 'm')) return Undetermined;
  // These go with either number of the verb.
  if (is_one_of(word, {"series",     "species",  "means",        "staff",    "family", "team",
                       "police",     "data",     "headquarters", "media",    "crew",   "public",
                       "committee",  "jury",     "band",         "company",  "group",  "class",
                       "club",       "board",    "council",      "audience", "crowd",  "management",
                       "government", "couple",   "pair",         "lot",      "number", "rest",
                       "majority",   "minority", "handful",      "bunch",    "half",   "score",
                       "dozen",      "youth",    "personnel",    "savings",  "woods",  "bacteria",
                       "percentage", "masters",  "remainder"})) {
    return Undetermined;
  }
  const std::string one = singular(word);
  // No noun that the list knows, so nothing can be said about its number.
  if (!has_class(one, 'n')) return Undetermined;
  const std::string many = plural_of_singular(one);
  // A noun with one form for both, as "clothes" has by the rule for plurals only, doesn't show its
  // number. For "reports" the two forms are "report" and "reports", and the word is equal to the
  // second: Plural.
  if (many == one) return Undetermined;
  if (many == word) return Plural;
  return one == word ? Singular : Undetermined;
}

}  // namespace quillvox::cleanup
