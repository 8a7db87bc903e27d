/*
 * Holds the model's edits to a closed list of shapes. A reply is parsed and matched to its
 * segment, then a Proposal takes its edits one by one, turning unit numbers into byte offsets and
 * comparing each edit with the text around it. For most kinds the model's text must equal what the
 * code itself builds or lists; for a self-repair the text is cut from the user's own words. The
 * new text grows beside the old one and replaces it only after the last edit has passed, so a
 * refusal leaves the segment as it was.
 */
#include "text/editor/policy.h"

#include <algorithm>
#include <optional>

#include "text/cleanup/units.h"
#include "text/cleanup/vocabulary.h"
#include "text/editor/replies.h"

namespace quillvox::editor {
namespace {

using cleanup::is_letter;
using cleanup::is_one_of;
using cleanup::Language;
using cleanup::letters_only;
using cleanup::lower_case;
using cleanup::Span;
using cleanup::with_upper_first;
using settings::ProductTextStyle;
using std::string_view;
using Words = std::vector<string_view>;

// Bounds on the bytes of a reply, the edits in it and the steps of one self-repair. Going over any
// of them refuses the reply as a whole.
constexpr std::size_t kLongestReply = 65536, kMostEdits = 128, kMostSteps = 8;

bool is_day(string_view word) {
  return cleanup::ordinal_day_value(word, Language::Russian).has_value();
}
bool is_weekday(string_view word) {
  return cleanup::is_weekday(word, Language::Russian);
}
// Goes by the ending alone, so a noun such as "мать" counts too. The result only serves to forbid
// edits, so a wrong match leaves the text alone. "ться" is listed because it doesn't end in "ть".
bool is_infinitive(string_view word) {
  return word.ends_with("ть") || word.ends_with("ти") || word.ends_with("ться");
}
bool is_measure(string_view word) {
  return is_one_of(word, {"л", "usd", "eur", "кг", "мл", "евро", "штук", "рубля", "рубль", "минут",
                          "рублей", "метров"});
}
bool is_amount(string_view word) {
  return cleanup::digits_only(word) && word.size() <= 12;
}

// Nothing but space before the place counts as well: that is where the text starts.
bool begins_sentence(string_view before) {
  before = cleanup::trim_end(before);
  return before.empty() || cleanup::ends_with_any(before, cleanup::kSentenceEnds);
}

// Both are views into the text that was cut, which has to outlive them.
struct Cut {
  string_view head, tail;
};
// Cuts at the first separator, which goes to neither side: "скажите где" at a space gives
// "скажите" and "где". Without a separator there is no cut.
std::optional<Cut> cut_at(string_view text, string_view separator) {
  const std::size_t place = text.find(separator);
  if (place == text.npos) return {};
  return Cut{text.substr(0, place), text.substr(place + separator.size())};
}

// An edit, with the text around it.
struct Change {
  // before and after run on into the segment's context, so a check can tell the end of a segment
  // from the end of the text. All four are views and own nothing.
  string_view before, old, text, after;

  // A self-repair never passes here, since its text doesn't come from the reply; Proposal::repair
  // judges it instead. The style matters to Style edits alone.
  bool is_allowed(EditKind kind, ProductTextStyle style) const {
    switch (kind) {
      case EditKind::Format:
        return ends_text() || splits_sentence() || sets_off_question();
      case EditKind::Style:
        return rewrites_request(style);
      case EditKind::Disfluency:
        return drops_hesitation() || drops_first_hesitation() || drops_false_start();
      case EditKind::SelfRepair:
        break;
    }
    return false;
  }

 private:
  // Allows only the insertion of a full stop where nothing at all follows. After "Привет" it
  // passes; after "Привет!" the last character is no letter, digit, bracket or closing quote, so
  // it doesn't.
  bool ends_text() const {
    const char32_t last = cleanup::last_character(before);
    return old.empty() && text == "." && after.empty() &&
           (is_letter(last) || cleanup::is_digit(last) || last == ')' || last == U'»');
  }
  // "Он сказал «да», это хорошо": ". Это".
  bool splits_sentence() const {
    // The separator ", " is two bytes long, so what follows it is the word: ", это" gives "это",
    // and the text must be ". Это".
    if (!old.starts_with(", ")) return false;
    const string_view word = old.substr(2);
    if (word.empty() || text != ". " + with_upper_first(word)) return false;
    if (word == "это") return before.ends_with("»");
    const Words words = cleanup::split_words(before);
    const auto ends_in = [](string_view one, auto... endings) {
      return (one.ends_with(endings) || ...);
    };
    return letters_only(word) && ends_in(word, "ала", "ила", "ела") && !words.empty() &&
           ends_in(words.back(), "ю", "у") && after.starts_with("эта ");
  }
  // "скажите где": a comma.
  bool sets_off_question() const {
    // Putting the expected text together from the old words makes the comma the only possible
    // change.
    const auto words = cut_at(old, " ");
    return words &&
           is_one_of(words->head, {"узнать", "скажите", "спросить", "уточнить", "подскажи"}) &&
           is_one_of(words->tail, {"где", "как", "когда", "зачем", "почему"}) &&
           text == std::string(words->head) + ", " + std::string(words->tail);
  }

  // "мы, э-э, пойдём"
  bool drops_hesitation() const {
    // Both commas go with the hesitation and one space stays, which is why a letter must stand on
    // either side: the words would otherwise run into a mark or another space.
    return is_one_of(old, {", э-э, ", ", э-э-э, "}) && text == " " &&
           is_letter(cleanup::last_character(before)) && is_letter(cleanup::first_character(after));
  }
  // "Э-э, пойдём"
  bool drops_first_hesitation() const {
    if (!old.starts_with("э-э-э, ") && !old.starts_with("э-э, ") && !old.starts_with("э-э ")) {
      return false;
    }
    const auto cut = cut_at(old, ", ");
    if (!cut || cut->tail.empty() || !letters_only(cut->tail) || !begins_sentence(before)) {
      return false;
    }
    // Moves past the first character, which may take several bytes. A capital after it marks a
    // word with a spelling of its own: "кВт" stays as it is, while "пойдём" becomes "Пойдём".
    std::size_t second = 0;
    cleanup::next_character(cut->tail, second);
    const bool is_name = !cleanup::all_characters(
        cut->tail.substr(second), [](char32_t each) { return !cleanup::is_uppercase(each); });
    return text == (is_name ? std::string(cut->tail) : with_upper_first(cut->tail));
  }
  // "он при… он пришёл"
  bool drops_false_start() const {
    const Words words = cleanup::split_words(old);
    if (words.size() != 3) return false;
    // The word that was cut off stands between the pronouns.
    const string_view pronoun = words[0];
    string_view stem = words[1];
    if (!is_one_of(lower_case(pronoun), {"я", "мы", "он", "ты", "вы", "она", "они"}) ||
        lower_case(pronoun) != lower_case(words[2]) || !stem.ends_with("…")) {
      return false;
    }
    // The ellipsis is one character but several bytes, so its size is taken from the literal.
    stem.remove_suffix(string_view("…").size());
    if (cleanup::count_characters(stem) < 2 || !letters_only(stem) || !after.starts_with(' ')) {
      return false;
    }
    const Words following = cleanup::split_words(after);
    if (following.empty()) return false;
    const string_view next = cleanup::without_marks(following[0]);
    // The word after the second pronoun must take up the stem, as "пришёл" does "при", or end in
    // one of these.
    const bool is_past = std::ranges::any_of(std::initializer_list<string_view>{"ла", "ли"},
                                             [&](string_view end) { return next.ends_with(end); });
    // One pronoun remains, with a capital only if it opens the sentence: "Он при… он" becomes
    // "Он", and in the middle of a sentence "он".
    const std::string kept = lower_case(pronoun);
    return (next.starts_with(stem) || is_past) &&
           text == (begins_sentence(before) ? with_upper_first(kept) : kept);
  }

  // A request to somebody who is named before it: "Маша, скинь мне отчёт".
  bool rewrites_request(ProductTextStyle style) const {
    string_view name = cleanup::trim_end(before);
    if (!name.ends_with(',')) return false;
    name.remove_suffix(1);
    // Takes what stands since the last sentence end. With none, npos + 1 wraps to 0 and all of it
    // is taken. "Готово. Маша," leaves "Маша"; "Привет, Маша," fails below, because the inner
    // comma is no letter.
    name = cleanup::trim(name.substr(name.find_last_of(".!?\n") + 1));
    if (name.empty() || !letters_only(name) ||
        !cleanup::is_uppercase(cleanup::first_character(name))) {
      return false;
    }
    if (style == ProductTextStyle::Business) return asks_formally();
    return (style == ProductTextStyle::Friendly || style == ProductTextStyle::Informal) &&
           asks_kindly(style);
  }
  // Only the verb changes, and its singular or plural form is kept. What follows must be "мне",
  // perhaps "пожалуйста", then a listed thing.
  bool asks_formally() const {
    static constexpr string_view kThings[] = {"файл",     "фото",      "отчёт",  "отчет",
                                              "текст",    "письмо",    "ссылку", "черновик",
                                              "документ", "фотографию"};
    if (!(old == "скинь" && text == "пришли") && !(old == "скиньте" && text == "пришлите")) {
      return false;
    }
    const cleanup::WordTokens words = cleanup::tokenize_words(after);
    if (words.size() < 2 || words[0].lower != "мне") return false;
    // In "мне пожалуйста отчёт" the thing is word 2, in "мне отчёт" word 1. The bound is checked
    // again below, as "мне пожалуйста" may be all there is.
    const std::size_t thing = words[1].lower == "пожалуйста" ? 2 : 1;
    return thing < words.size() && is_one_of(words[thing].lower, kThings);
  }
  // The edit must cover the whole request up to the end of the text. "скинь мне, пожалуйста,
  // отчёт, если успеешь" is cut into "скинь мне", "отчёт" and "если успеешь". Informal gives
  // "скинь мне отчёт, если успеешь, пожалуйста", and Friendly "если успеешь, скинь мне отчёт,
  // пожалуйста".
  bool asks_kindly(ProductTextStyle style) const {
    if (!after.empty() && after != "." && after != "!") return false;
    const auto request = cut_at(old, ", пожалуйста, ");
    const auto rest = request ? cut_at(request->tail, ", ") : std::nullopt;
    if (!rest ||
        !is_one_of(request->head,
                   {"передай мне", "отправь мне", "пришли мне", "покажи мне", "скинь мне"}) ||
        !is_one_of(rest->tail, {"если успеешь", "если сможешь"}) || rest->head.empty() ||
        !cleanup::all_characters(rest->head,
                                 [](char32_t each) { return each == ' ' || is_letter(each); })) {
      return false;
    }
    // A conjunction or a negation shows that more than a plain thing is asked for, and moving the
    // condition could then change what it applies to.
    for (string_view word : cleanup::split_words(rest->head)) {
      if (is_one_of(word, {"и", "а", "не", "но", "или", "если", "когда", "чтобы"})) return false;
    }
    const std::string what = std::string(request->head) + ' ' + std::string(rest->head);
    const std::string condition(rest->tail);
    return text == (style == ProductTextStyle::Informal ? what + ", " + condition + ", пожалуйста"
                                                        : condition + ", " + what + ", пожалуйста");
  }
};

// "перенеси встречу на среду, нет, на пятницу": what stands around such a correction.
bool can_be_rescheduled(const Change& change, string_view old_slot, string_view cue) {
  // In a chain of corrections the change stays the same, so each step is judged by the words
  // before the first slot and after the last. A sign or dash right before the slot refuses it, as
  // it might belong to a number.
  const std::string announced = lower_case(cue);
  const string_view before = cleanup::trim_end(change.before);
  if (!is_one_of(announced, {"нет", "ой нет", "точнее", "поправка"}) || before.ends_with('+') ||
      before.ends_with('-') || before.ends_with('/') || before.ends_with("–") ||
      before.ends_with("−")) {
    return false;
  }
  // Marks that stand right before the slot are dropped first, or the search for the last mark
  // would find them and leave an empty head: "Запиши: 5 кг" gives "запиши".
  string_view clause = before;
  while (cleanup::ends_with_any(clause, ".!?\n;:")) clause.remove_suffix(1);
  const std::string head_text = lower_case(clause.substr(clause.find_last_of(".!?\n;:") + 1));
  const std::string tail_text =
      lower_case(change.after.substr(0, change.after.find_first_of(":;\n!?.")));
  const Words head = cleanup::split_words(head_text), tail = cleanup::split_words(tail_text);
  const Words slot = cleanup::split_words(old_slot);

  bool fits = false;
  // An amount with a measure needs one of the verbs below, or "в заказе" and the like with
  // "точнее" or "поправка"; "нет" isn't enough there. A date such as "5 мая" has no measure and
  // goes on to the meeting words.
  if (slot.size() == 2 && is_amount(slot[0]) && is_measure(slot[1])) {
    fits = head.size() == 2
               ? head[0] == "в" && is_one_of(head[1], {"заказе", "счёте", "счете"}) &&
                     (announced == "точнее" || announced == "поправка")
               : head.size() == 1 && is_one_of(head[0], {"отмерь", "взвесь", "добавь", "запиши"});
  } else if (head.size() == 2) {
    fits = is_one_of(head[0], {"перенеси", "назначь"}) && head[1] == "встречу";
  } else {
    fits = head.size() == 1 && is_one_of(head[0], {"срок", "сверка", "запиши", "встреча", "назначь",
                                                   "перенеси", "встретимся", "встречаемся"});
  }
  // Nothing after the correction is fine. Otherwise only a time of day or one of a few two-word
  // phrases may follow, since other words could depend on the slot that is dropped.
  if (!fits || tail.empty()) return fits;
  if (tail.size() == 1) return is_one_of(tail[0], {"днём", "днем", "утром", "завтра", "вечером"});
  return tail.size() == 2 &&
         ((tail[0] == "за" && is_one_of(tail[1], {"доставку", "заказ", "тираж"})) ||
          (tail[0] == "после" && is_one_of(tail[1], {"ужина", "обеда", "завтрака"})));
}

// Both slots must be of one kind and have as many words: "среду" for "пятницу", "на среду" for "на
// пятницу", "5 кг" for "6 кг", "5 мая" for "7 июня". Another measure or another preposition is
// refused, and so is a slot that doesn't change.
bool can_replace(string_view old_slot, string_view chosen) {
  if (old_slot == chosen) return false;
  const Words one = cleanup::split_words(old_slot), other = cleanup::split_words(chosen);
  if (one.size() != other.size()) return false;
  if (one.size() == 1) {
    return (is_day(one[0]) && is_day(other[0])) || (is_weekday(one[0]) && is_weekday(other[0]));
  }
  if (one.size() != 2) return false;
  if (one[0] == other[0] && is_one_of(one[0], {"в", "на"})) {
    return is_weekday(one[1]) && is_weekday(other[1]);
  }
  if (!is_amount(one[0]) || !is_amount(other[0])) return false;
  // The day may be 1 to 31, whatever the month.
  const auto is_date = [](const Words& words) {
    const auto day = cleanup::parse_decimal_u16(words[0]);
    return cleanup::match_month_name(words[1], Language::Russian) && day && *day >= 1 && *day <= 31;
  };
  return (one[1] == other[1] && is_measure(one[1])) || (is_date(one) && is_date(other));
}

// One run of a reply's edits over its segment.
class Proposal {
 public:
  Proposal(const Segment& segment, ProductTextStyle style)
      : segment_(segment),
        style_(style),
        text_(segment.prepared),
        whole_(std::string(segment.before).append(text_).append(segment.after)),
        boundaries_(cleanup::unit_boundaries(text_)) {}

  // In their order; false refuses all of them.
  bool add(const ProposedEdit& edit) {
    // Edits go from left to right and may touch but not overlap. After an insertion at 10 another
    // edit can't start at 10, as their order would be unclear; after an edit of 5 to 10 an
    // insertion at 10 is fine.
    const auto span = place_of(edit.span);
    if (!span || span->start < end_ || (last_was_empty_ && span->start == end_)) return false;
    // What the dictionary has put in can't be touched. With a replacement at 5 to 10, an insertion
    // at 7 is refused, but one at 5 or at 10 passes.
    for (const Span& kept : segment_.replaced) {
      if (kept.start < span->end && span->start < kept.end) return false;
    }
    const std::size_t offset = segment_.before.size();
    const string_view whole = whole_;
    cleanup::QuoteDepth quotes = segment_.quotes;
    quotes.scan(whole.substr(0, offset + span->start));
    Change change{.before = whole.substr(0, offset + span->start),
                  .old = part(*span),
                  .text = edit.text ? string_view(*edit.text) : string_view(),
                  .after = whole.substr(offset + span->end)};
    // An edit may neither stand inside a quotation nor take a quotation mark away.
    const bool is_quoted = !cleanup::all_characters(change.old, [](char32_t each) {
      return !std::u32string_view(U"\"'«»‘’“”„").contains(each);
    });
    if (!quotes.is_outside() || is_quoted) return false;

    // A self-repair has steps and no text, every other kind a text and no steps. A mixture is
    // refused.
    if (edit.kind == EditKind::SelfRepair) {
      const auto chosen =
          edit.steps && !edit.text ? repair(change, *span, *edit.steps) : std::nullopt;
      if (!chosen) return false;
      change.text = *chosen;
    } else if (!edit.text || edit.steps || !change.is_allowed(edit.kind, style_)) {
      return false;
    }
    // Has to come before end_ moves, because end_ tells where the uncopied text begins.
    copy_to(span->start);
    result_ += change.text;
    end_ = span->end;
    last_was_empty_ = span->start == span->end;
    return true;
  }

  // Adds what follows the last edit. Edits that would leave nothing but space are refused.
  bool finish(Segment& segment) {
    copy_to(text_.size());
    if (cleanup::trim(result_).empty()) return false;
    // text_ views the string that is replaced here, so the proposal can't be used any more
    // afterwards.
    segment.prepared = std::move(result_);
    segment.replaced = std::move(kept_);
    return true;
  }

 private:
  string_view part(const Span& span) const {
    return text_.substr(span.start, span.end - span.start);
  }
  // A range is two boundary numbers, the first no greater than the second. Three units have
  // boundaries 0 to 3; [1, 1] is the empty place before the second unit. Checking the second
  // against the size covers the first too.
  std::optional<Span> place_of(const Range& range) const {
    if (range.size() != 2 || range[0] > range[1] || range[1] >= boundaries_.size()) return {};
    return Span{boundaries_[range[0]], boundaries_[range[1]]};
  }

  // What the user chose in the end.
  std::optional<string_view> repair(const Change& change, const Span& span,
                                    const std::vector<RepairStep>& steps) const {
    // The sentence has to be visible to its end on both sides: the context either reaches the edge
    // of the text or contains a sentence end. Otherwise a word out of sight might speak against
    // the repair.
    const auto is_known = [](string_view context, bool reaches_end) {
      return reaches_end || cleanup::contains_any(context, ".!?\n");
    };
    if (steps.empty() || steps.size() > kMostSteps ||
        !is_known(change.before, segment_.starts_text) ||
        !is_known(change.after, segment_.ends_text)) {
      return {};
    }
    // At least one space, tab or comma and nothing else. Testing the order first also keeps the
    // length in part from wrapping when ranges overlap.
    const auto is_pause = [&](std::size_t start, std::size_t end) {
      return start < end && part({start, end}).find_first_not_of(" \t,") == string_view::npos;
    };
    std::optional<Span> last;
    for (const RepairStep& step : steps) {
      const auto old = place_of(step.old), cue = place_of(step.cue), chosen = place_of(step.chosen);
      if (!old || !cue || !chosen || old->start == old->end || cue->start == cue->end ||
          chosen->start == chosen->end || chosen->end > span.end ||
          !is_pause(old->end, cue->start) || !is_pause(cue->end, chosen->start)) {
        return {};
      }
      // The steps form a chain: the first starts where the edit does, and each later one takes
      // back just what the one before it chose. "на среду, нет, на пятницу, нет, на субботу" goes
      // from среду to пятницу, then from пятницу to субботу.
      const bool follows =
          last ? old->start == last->start && old->end == last->end : old->start == span.start;
      if (!follows || !can_be_rescheduled(change, part(*old), part(*cue)) ||
          !can_replace(part(*old), part(*chosen))) {
        return {};
      }
      last = chosen;
    }
    // The last choice must close the edit, or words after it would vanish unnoticed.
    if (last->end != span.end) return {};
    return part(*last);
  }

  // Copies the text from end_ up to the place, and moves the dictionary's spans along. No span
  // straddles the place, since add refuses edits that cut into one.
  void copy_to(std::size_t place) {
    for (const Span& span : segment_.replaced) {
      if (span.start < end_ || span.end > place) continue;
      // Has to be worked out before the text is appended. With 7 bytes in the result and end_ at
      // 10, a span at 12 to 15 lands at 9 to 12.
      const std::size_t start = result_.size() + span.start - end_;
      kept_.push_back({start, start + span.end - span.start});
    }
    result_ += text_.substr(end_, place - end_);
  }

  const Segment& segment_;
  const ProductTextStyle style_;
  // Must stay declared above whole_ and boundaries_: members are initialized in the order of
  // declaration, and both are made from it.
  const string_view text_;
  const std::string whole_;  // with what stands around it
  const std::vector<std::size_t> boundaries_;
  std::size_t end_ = 0;  // of the last edit
  bool last_was_empty_ = false;
  std::string result_;
  std::vector<Span> kept_;  // where the dictionary's replacements stand in the result
};

}  // namespace

bool has_protected_wording(const Segment& segment) {
  const std::string text =
      std::string(segment.before).append(segment.prepared).append(segment.after);
  const std::size_t start = segment.before.size(), end = start + segment.prepared.size();
  const cleanup::WordTokens words = cleanup::tokenize_words(text);
  // The middle word needs a neighbour on each side. Written as i + 1 < size, the test also holds
  // for no words at all, where size - 1 would wrap.
  for (std::size_t i = 1; i + 1 < words.size(); ++i) {
    // Three words that reach into the segment from its context still count; they are skipped only
    // if they lie wholly outside.
    if (words[i + 1].end <= start || words[i - 1].start >= end) continue;  // another segment's
    const string_view left = words[i - 1].lower, word = words[i].lower, right = words[i + 1].lower;
    const auto both = [&](bool (*test)(string_view)) { return test(left) && test(right); };
    if ((word == "или" || word == "либо") && (both(is_day) || both(is_weekday))) return true;
    if (word == "нельзя" && both(is_infinitive)) return true;
  }
  return false;
}

bool apply_reply(Segment& segment, std::uint64_t number, ProductTextStyle style, string_view text) {
  if (text.size() > kLongestReply || has_protected_wording(segment)) return false;
  const auto reply = records::from_json<Reply>(text);
  // The number keeps an answer about another segment from being applied to this one. Edits must be
  // there for a proposal and missing otherwise, so they can be read below without another check.
  if (!reply || reply->version != kReplyVersion || reply->segment != number ||
      reply->edits.has_value() != (reply->decision == Decision::Propose)) {
    return false;
  }
  if (reply->decision == Decision::KeepSource) return true;
  if (reply->edits->size() > kMostEdits) return false;
  Proposal proposal(segment, style);
  // Goes through the edits in order, as add needs, and stops at the first refusal, so that finish
  // never runs on a part of them. A proposal without edits passes and leaves the text the same.
  return std::ranges::all_of(*reply->edits,
                             [&](const ProposedEdit& edit) { return proposal.add(edit); }) &&
         proposal.finish(segment);
}

}  // namespace quillvox::editor
