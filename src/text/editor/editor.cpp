/*
 * Turns a recognised text into the one to paste, in two passes over the same segments. The text is
 * cut around the dictionary's replacements, the language model may change the segments within a
 * time limit of its own, and the rules then clean and join them. A failure of the model is only
 * logged, while a failure of the rules becomes a Fallback. An edit of a selection has no rules to
 * fall back on, so there the model's failure goes to the caller. Both ways try the servers in the
 * order found and hold one_server_ during each attempt.
 */
#include "text/editor/editor.h"

#include <algorithm>

#include "base/log.h"
#include "text/cleanup/punctuation.h"
#include "text/editor/model.h"
#include "text/editor/policy.h"
#include "text/editor/voice_edit.h"

namespace quillvox::editor {
namespace {

using settings::ProductSettings;
using settings::ProductTextStyle;
using std::string_view;
using namespace std::chrono_literals;

constexpr std::size_t kShortText = 512;  // a longer one keeps its last full stop

// A failure without a case of its own comes out as WorkerUnavailable, and that includes Cancelled.
Fallback fallback_for(Failure failure) {
  switch (failure) {
    case Failure::DeadlinePassed:
      return Fallback::Deadline;
    case Failure::Refused:
      return Fallback::MeaningUncertain;
    case Failure::CleanedToNothing:
    case Failure::OverLimit:
    case Failure::Inconsistent:
      return Fallback::Incomplete;
    case Failure::StorageFailed:
      return Fallback::CandidateUnavailable;
    default:
      return Fallback::WorkerUnavailable;
  }
}

// One minute plus a second for each full 32 bytes: 3200 bytes get 160 seconds. The clock starts
// here, before one_server_ is taken, so waiting for another edit uses up the same time.
base::MonotonicTime time_for(string_view text) {
  return std::chrono::steady_clock::now() + 60s + std::chrono::seconds(text.size() / 32);
}

// With these two failures the next server in the list gets its turn; after any other one the loops
// stop.
bool may_work_without_gpu(Failure failure) {
  return failure == Failure::GpuFailure || failure == Failure::ServerCrashed;
}

// "Dear Mr. Brown" gets its comma once the letter goes on.
bool greets_by_title(string_view text) {
  // In "Dear Mr. Brown" the only dot is at 7 and "Dear Mr" ends with an r. Without a dot both
  // searches give npos and the whole text is looked at, which does no harm: the caller then has no
  // dot to overlook.
  const std::size_t dot = text.find('.');
  return text.rfind('.') == dot && text.substr(0, dot).ends_with('r') &&
         cleanup::mark_before_break(text) == ",";
}

// "See you tomorrow." needs no full stop; "Ask J." does, and so does what has other marks.
string_view without_final_period(string_view text) {
  // A lone "." stays, as nothing would be left of it.
  if (text.size() < 2 || !text.ends_with('.')) return text;
  const string_view whole = text.substr(0, text.size() - 1);
  // Line breaks that were said first belong to what stands before the text.
  const string_view rest = whole.substr(std::min(whole.find_first_not_of('\n'), whole.size()));
  const auto words = cleanup::split_words(rest);
  // The stop stays if the rest has another mark or an inner line break, more than 80 characters,
  // no words or more than 10, or a single capital as its last word. A greeting by title only takes
  // the dot off the list of marks, so "Dear Mr. Brown." can still lose its last one.
  if (cleanup::contains_any(rest, greets_by_title(rest) ? "\n\r!/?@" : "\n\r!./?@") ||
      rest.contains("…") || cleanup::count_characters(rest) > 80 || words.empty() ||
      words.size() > 10 ||
      (cleanup::count_characters(words.back()) == 1 &&
       cleanup::is_uppercase(cleanup::first_character(words.back())))) {
    return text;
  }
  // This is a prefix of the text, leading line breaks included, so the caller can cut its string
  // to this size.
  return whole;
}

// Which keeps the capital that the user gave it.
bool begins_with_own_word(string_view text, const dictionary::JobDictionary& words,
                          const std::vector<Replacement>& replacements) {
  return (!replacements.empty() && replacements.front().start == 0) ||
         std::ranges::any_of(words.expected.words,
                             [&](const std::string& word) { return text.starts_with(word); });
}

// With the dictionary's replacements alone.
std::string joined(const std::vector<Segment>& segments) {
  std::string text;
  for (const Segment& segment : segments) text += segment.prepared;
  return text;
}

std::expected<std::string, Failure> edit_by_rules(const std::vector<Segment>& segments,
                                                  string_view language, ProductTextStyle style,
                                                  const base::OperationBudget& budget) {
  // A segment with protected wording goes in as the dictionary left it, and the others are cleaned
  // as the style asks. One such segment among three doesn't spoil the result.
  std::string result;
  // "Hello " followed by "\nBye" becomes "Hello\nBye".
  const auto append = [&](string_view part) {
    // The blank before it belongs to the last segment.
    if (part.starts_with('\n')) result.resize(cleanup::trim_end(result, U" ").size());
    result += part;
  };
  std::size_t refused = 0;
  for (const Segment& segment : segments) {
    // Asked before each segment, so that a cancelled edit of a long text stops between two of
    // them.
    if (auto failure = ended(budget)) return std::unexpected(*failure);
    cleanup::Piece piece = segment.piece();
    piece.language = language;
    if (has_protected_wording(segment)) {
      result += segment.prepared;
      ++refused;
      continue;
    }
    switch (style) {
      case ProductTextStyle::YourVoice:
        append(cleanup::clean(piece, cleanup::Level::Light));
        break;
      case ProductTextStyle::SoftEdit:
        append(cleanup::clean(piece, cleanup::Level::Full));
        break;
      default:
        result += segment.prepared;
    }
  }
  // Only a text in which every segment was protected counts as refused. This comes before the
  // check for an empty result, so edit() can tell the two apart and use the dictionary's
  // replacements.
  if (refused > 0 && refused == segments.size()) return std::unexpected(Failure::Refused);
  if (result.empty()) return std::unexpected(Failure::CleanedToNothing);
  return result;
}

// What the rules have brought stands in the edited text as it was, in the same order.
std::vector<std::size_t> line_breaks_of(const std::vector<Replacement>& replacements,
                                        string_view text) {
  // Byte positions in the edited text. Each search starts behind the last match, so equal
  // replacements are found one after the other: two "\n" in "a\nb\nc" give 1 and 3.
  std::vector<std::size_t> places;
  std::size_t place = 0;
  for (const Replacement& each : replacements) {
    const std::size_t found = text.find(each.text, place);
    // The edit may have changed or dropped this one; the search for the next goes on from the same
    // place.
    if (found == text.npos) continue;
    place = found + each.text.size();
    for (std::size_t i = found; i < place; ++i) {
      if (text[i] == '\n' || text[i] == '\r') places.push_back(i);
    }
  }
  return places;
}

}  // namespace

// No usable pack or no model in it gives an empty list, and takes_long() is then false. The other
// roles are read without a check, so a pack that names a model must also name its backend and the
// runtimes used below.
std::vector<ServerFiles> servers_in(pack::SpeechPack& speech_pack) {
  const auto pack = speech_pack.ready();
  if (!pack || !(*pack)->roles().editor_model) return {};
  const pack::Roles& roles = (*pack)->roles();
  const auto server = [&](const std::string& runtime, bool on_gpu) {
    return ServerFiles{.program = (*pack)->path_of(runtime),
                       .model = (*pack)->path_of(*roles.editor_model),
                       .on_gpu = on_gpu};
  };
  if (*roles.editor_backend == pack::EditorBackend::Cpu) {
    return {server(*roles.editor_runtime, false)};
  }
  // The order counts: the second is tried only after the first has failed in a way that
  // may_work_without_gpu() accepts.
  return {server(*roles.editor_runtime, true), server(*roles.editor_cpu_runtime, false)};
}

Edit Editor::edit(string_view text, const dictionary::JobDictionary& words,
                  const base::OperationBudget& budget, string_view language) {
  // A replacement for the whole phrase wins over everything else: neither settings, model nor
  // rules touch it. It is passed as replacement and as text, so each of its line breaks is
  // reported.
  if (auto phrase = dictionary::find_phrase_replacement(words, text)) {
    return {.text = phrase, .rule_breaks = line_breaks_of({{.text = *phrase}}, *phrase)};
  }
  // Settings that can't be had are replaced by the defaults.
  const ProductSettings settings = settings_.current().value_or(ProductSettings());
  const auto replacements = dictionary::find_dictionary_replacements(words, text);
  if (!replacements) return {.fallback = Fallback::Incomplete};
  auto segments = cut_into_segments(text, *replacements);
  if (!segments) return {.fallback = fallback_for(segments.error())};
  const bool is_ours = cleanup::has_rules_for(language);
  // The model gets a child budget and the rules get the parent, so the rules can still work once
  // the model has used up its time.
  if (is_ours) edit_by_model(*segments, settings.text_style, budget.child(time_for(text)));
  auto edited = edit_by_rules(*segments, language, settings.text_style, budget);
  if (!edited && edited.error() == Failure::Refused && !replacements->empty()) {
    // What the user asked for can't change the meaning.
    edited = joined(*segments);
  }
  if (!edited) return {.fallback = fallback_for(edited.error())};
  // The length is that of the recognised text in bytes, not of the edited one.
  if (is_ours && settings.omit_short_period && text.size() <= kShortText) {
    edited->resize(without_final_period(*edited).size());
  }
  // Looked at after the full stop may have gone, so "See you tomorrow" counts as lacking one.
  const bool lacks_stop = is_ours && cleanup::is_alphanumeric(cleanup::last_character(*edited));
  const bool may_go_on = is_ours && !begins_with_own_word(text, words, *replacements);
  // No text means no change, but the two flags still hold for the text that the caller has.
  if (*edited == text) return {.lacks_stop = lacks_stop, .may_go_on = may_go_on};
  // Must come before the edited text is moved into the result.
  auto breaks = line_breaks_of(*replacements, *edited);
  return {.text = std::move(*edited),
          .lacks_stop = lacks_stop,
          .may_go_on = may_go_on,
          .rule_breaks = std::move(breaks)};
}

bool Editor::asks_for_edit(string_view said) const {
  // The words are parsed first, so servers are looked for only if they are an instruction.
  return parse_voice_instruction(said) && takes_long();
}

std::expected<std::string, Failure> Editor::edit_selection(string_view selection, string_view said,
                                                           const base::OperationBudget& budget) {
  const auto limited = budget.child(time_for(selection));
  // This is the answer if there is no server at all.
  std::expected<std::string, Failure> edited = std::unexpected(Failure::ServerUnavailable);
  for (const ServerFiles& files : find_servers_()) {
    // Taken anew for each server, so another thread's edit may come between two attempts. The time
    // limit was set once and covers them all.
    std::lock_guard lock(one_server_);
    edited = editor::edit_selection(selection, said, files, limited);
    if (edited || !may_work_without_gpu(edited.error())) break;
  }
  if (!edited) {
    base::log_diagnostic(base::LogLevel::Warn, "A selected text wasn't edited: " +
                                                   std::string(records::name_of(edited.error())));
  }
  return edited;
}

void Editor::edit_by_model(std::vector<Segment>& segments, ProductTextStyle style,
                           const base::OperationBudget& budget) {
  for (const ServerFiles& files : find_servers_()) {
    std::lock_guard lock(one_server_);
    // Each attempt works on a copy, so after a failed one the next server starts from the same
    // segments.
    std::vector<Segment> edited = segments;
    const auto failure = ask_model(edited, style, files, budget);
    // After a refusal the segments are kept as ask_model() left them; after other failures the
    // copy is dropped.
    if (!failure || failure == Failure::Refused) segments = std::move(edited);
    if (failure) {
      base::log_diagnostic(base::LogLevel::Warn, "The language model didn't edit all of a text: " +
                                                     std::string(records::name_of(*failure)));
    } else {
      base::log_diagnostic(base::LogLevel::Info, "The language model has seen a text");
    }
    if (!failure || !may_work_without_gpu(*failure)) return;
  }
}

}  // namespace quillvox::editor
