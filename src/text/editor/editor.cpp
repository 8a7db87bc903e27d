#include "text/editor/editor.h"

#include "base/log.h"
#include "text/editor/model.h"
#include "text/editor/policy.h"

namespace quillvox::editor {
namespace {

using settings::ProductSettings;
using settings::ProductTextStyle;
using std::string_view;
using namespace std::chrono_literals;

constexpr std::size_t kShortText = 512;  // a longer one keeps its last full stop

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

// "See you tomorrow." needs no full stop; "Ask J." does, and so does what has other marks.
string_view without_final_period(string_view text) {
  if (text.size() < 2 || !text.ends_with('.')) return text;
  const string_view rest = text.substr(0, text.size() - 1);
  const auto words = cleanup::split_words(rest);
  if (cleanup::contains_any(rest, "\n\r!./?@") || rest.contains("…") ||
      cleanup::count_characters(rest) > 80 || words.empty() || words.size() > 10 ||
      (cleanup::count_characters(words.back()) == 1 &&
       cleanup::is_uppercase(cleanup::first_character(words.back())))) {
    return text;
  }
  return rest;
}

std::expected<std::string, Failure> edit_by_rules(const std::vector<Segment>& segments,
                                                  ProductTextStyle style,
                                                  const base::OperationBudget& budget) {
  std::string result;
  for (const Segment& segment : segments) {
    if (auto failure = ended(budget)) return std::unexpected(*failure);
    const cleanup::Piece piece = segment.piece();
    if (has_protected_wording(segment)) return std::unexpected(Failure::Refused);
    switch (style) {
      case ProductTextStyle::YourVoice:
        result += cleanup::clean(piece, cleanup::Level::Light);
        break;
      case ProductTextStyle::SoftEdit:
        result += cleanup::clean(piece, cleanup::Level::Full);
        break;
      default:
        result += segment.prepared;
    }
  }
  if (result.empty()) return std::unexpected(Failure::CleanedToNothing);
  return result;
}

}  // namespace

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
  return {server(*roles.editor_runtime, true), server(*roles.editor_cpu_runtime, false)};
}

Edit Editor::edit(string_view text, const dictionary::JobDictionary& words,
                  const base::OperationBudget& budget) {
  if (auto phrase = dictionary::find_phrase_replacement(words, text)) return {.text = phrase};
  const ProductSettings settings = settings_.current().value_or(ProductSettings());
  const auto limited =
      budget.child(std::chrono::steady_clock::now() + 60s + std::chrono::seconds(text.size() / 32));
  const auto replacements = dictionary::find_dictionary_replacements(words, text);
  if (!replacements) return {.fallback = Fallback::Incomplete};
  auto segments = cut_into_segments(text, *replacements);
  if (!segments) return {.fallback = fallback_for(segments.error())};
  edit_by_model(*segments, settings.text_style, limited);
  auto edited = edit_by_rules(*segments, settings.text_style, limited);
  if (!edited && edited.error() == Failure::Refused && !replacements->empty()) {
    // What the user asked for can't change the meaning.
    edited.emplace();
    for (const Segment& segment : *segments) *edited += segment.prepared;
  }
  if (!edited) return {.fallback = fallback_for(edited.error())};
  if (settings.omit_short_period && text.size() <= kShortText) {
    edited->resize(without_final_period(*edited).size());
  }
  if (*edited == text) return {};
  return {.text = std::move(*edited)};
}

void Editor::edit_by_model(std::vector<Segment>& segments, ProductTextStyle style,
                           const base::OperationBudget& budget) {
  for (const ServerFiles& files : find_servers_()) {
    std::lock_guard lock(one_server_);
    std::vector<Segment> edited = segments;
    const auto failure = ask_model(edited, style, files, budget);
    if (!failure || failure == Failure::Refused) segments = std::move(edited);
    if (failure) {
      base::log_diagnostic(base::LogLevel::Warn, "The language model didn't edit all of a text: " +
                                                     std::string(records::name_of(*failure)));
    } else {
      base::log_diagnostic(base::LogLevel::Info, "The language model has seen a text");
    }
    if (failure != Failure::GpuFailure && failure != Failure::ServerCrashed) return;
  }
}

}  // namespace quillvox::editor
