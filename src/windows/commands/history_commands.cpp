// Finding past dictations, exporting and removing them.
#include "base/encoding.h"
#include "dictation/file_jobs/file_jobs.h"
#include "dictation/history/history.h"
#include "dictation/history/kept_recordings.h"
#include "dictation/job/stored_speech.h"
#include "service/sharing/sharing.h"
#include "speech/fetching/preparation.h"
#include "windows/commands/all_commands.h"
#include "windows/commands/main_window_controls.h"
#include "windows/commands/snapshot_owner.h"

namespace quillvox::commands {

// ---- What the pages send and get ----

struct HistoryCursor {
  // Both are taken from the last row of a page and parsed again when they come back with the next
  // query.
  std::string created_at;
  std::string id;
};
RECORD_AS(HistoryCursor, "HistoryCursor", Strict, FIELD(created_at, "createdAt"), FIELD(id))

struct HistoryQuery {
  std::optional<std::string> search;
  std::optional<std::string> app_label;
  std::optional<std::string> from, to;  // `to` itself is left out
  std::optional<HistoryCursor> cursor;  // of the page before
  // The default is no usable value: query_history takes 1 to 100, so the page has to send a limit.
  std::uint32_t limit = 0;
};
RECORD_AS(HistoryQuery, "HistoryQuery", Strict, FIELD(search, Omit),
          FIELD(app_label, "appLabel", Omit), FIELD(from, Omit), FIELD(to, Omit),
          FIELD(cursor, Omit), FIELD(limit))

struct HistoryFilter {
  // A query without cursor and limit, for an export, which isn't divided into pages.
  std::optional<std::string> search;
  std::optional<std::string> app_label;
  std::optional<std::string> from, to;
};
RECORD_AS(HistoryFilter, "HistoryFilter", Strict, FIELD(search, Omit),
          FIELD(app_label, "appLabel", Omit), FIELD(from, Omit), FIELD(to, Omit))

struct AllEntries {};
struct FilteredEntries {
  HistoryFilter query;
};
struct ChosenEntries {
  std::vector<std::string> ids;
};
RECORD_AS(FilteredEntries, "HistorySelection::Filtered", Strict, FIELD(query))
RECORD_AS(ChosenEntries, "HistorySelection::Ids", Strict, FIELD(ids))
using HistorySelection = std::variant<AllEntries, FilteredEntries, ChosenEntries>;
// The names stand in the order of the variant's types. Changing one order without the other would
// turn one kind of selection into another.
UNION(HistorySelection, "kind", "all", "filtered", "ids")

struct HistoryRow {
  base::Uuid id;
  // An index into HistoryPage::icons, so it means nothing outside the page it came with.
  std::optional<std::uint32_t> icon;  // which of the page's
  bool has_ready = false;
  // The page sends it back when it edits or transcribes, and the call is refused if the dictation
  // has changed since.
  records::Counter revision;
  std::string created_at;
  std::optional<std::string> app_label;
  std::string preview;
  std::optional<std::uint32_t> duration_ms;
  std::uint32_t word_count = 0;
  std::string delivery;
  bool reported = false;
  bool audio_only = false;
};
RECORD(HistoryRow, FIELD(id), FIELD(icon, Omit), FIELD(has_ready, "hasReady"), FIELD(revision),
       FIELD(created_at, "createdAt"), FIELD(app_label, "appLabel"), FIELD(preview),
       FIELD(duration_ms, "durationMs", Omit), FIELD(word_count, "wordCount"), FIELD(delivery),
       FIELD(reported), FIELD(audio_only, "audioOnly", Omit))

struct HistoryPage {
  std::vector<HistoryRow> entries;
  // Empty on the last page.
  std::optional<HistoryCursor> next_cursor;
  std::vector<std::string> icons;  // PNG in Base64
};
RECORD(HistoryPage, FIELD(entries), FIELD(next_cursor, "nextCursor"), FIELD(icons, Omit))

struct HistoryTotals {
  std::uint32_t count = 0, words = 0;
  std::optional<std::uint64_t> duration_ms;
};
RECORD(HistoryTotals, FIELD(count), FIELD(words), FIELD(duration_ms, "durationMs"))

struct HistoryAudioRecording {
  base::Uuid id;
  std::uint64_t duration_ms = 0;
};
RECORD(HistoryAudioRecording, FIELD(id), FIELD(duration_ms, "durationMs"))

struct HistoryAudioStatus {
  std::uint32_t days = 0;
  std::uint64_t bytes = 0, limit_bytes = 0, count = 0;
  std::vector<HistoryAudioRecording> recordings;  // of those that were asked for
};
RECORD(HistoryAudioStatus, FIELD(days), FIELD(bytes), FIELD(limit_bytes, "limitBytes"),
       FIELD(count), FIELD(recordings))

// Of a dictation, or of an entry of the older history.
struct HistoryId : std::variant<std::int64_t, std::string> {
  using variant::variant;
};
// The JSON has no tag: a number is an entry of the older history, a string the id of a dictation.
// delete_history_entry chooses its way by the type that is held.
UNION(HistoryId, Untagged, "Legacy", "Product")

struct HistoryTranscript {
  std::string text;  // stored nowhere
};
RECORD(HistoryTranscript, FIELD(text))

namespace {

using history::History;
using history::KeptRecordings;
using results::ResultError;

constexpr Refusals kHistory{.identifier = "\"not_found\"",
                            .service = "\"history_unavailable\"",
                            .crash = "\"history_worker\""};

// Has two layers: the outer one fails if the text is no RFC 3339 time, the inner one is empty if
// there was no text. Callers that surely pass a text therefore dereference twice.
std::expected<std::optional<base::UtcTime>, ResultError> time_of(
    const std::optional<std::string>& text) {
  if (!text) return std::nullopt;
  const auto time = base::parse_rfc3339(*text);
  if (!time) return std::unexpected(ResultError::InvalidSpan);
  return time;
}

// Of a query or a HistoryFilter.
template <class Query>
std::expected<history::PageFilter, ResultError> filter_of(const Query& query) {
  const auto from = time_of(query.from);
  const auto until = time_of(query.to);
  if (!from || !until) return std::unexpected(ResultError::InvalidSpan);
  // A missing search becomes an empty one, while a missing app stays missing. The limit and the
  // place to go on from are not set here: query_history adds them, and export_history leaves them
  // as they are.
  return history::PageFilter{
      .search = query.search.value_or(""), .from = *from, .until = *until, .app = query.app_label};
}

std::expected<HistoryPage, ResultError> query_history(History& all, HistoryQuery query) {
  // Refused, not lowered as in get_history_entries: 0 and 101 both fail.
  if (query.limit < 1 || query.limit > 100) return std::unexpected(ResultError::InvalidSpan);
  auto filter = filter_of(query);
  if (!filter) return std::unexpected(filter.error());
  filter->limit = query.limit;
  if (query.cursor) {
    const auto time = time_of(query.cursor->created_at);
    if (!time) return std::unexpected(ResultError::InvalidSpan);
    const auto id = records::parse_canonical_uuid(query.cursor->id);
    // A malformed id counts as one that doesn't exist, whereas a malformed time is an invalid
    // span.
    if (!id) return std::unexpected(ResultError::NotFound);
    // The time is written anew in UTC, so the form in which it was sent doesn't matter: 12:00 at
    // +02:00 becomes 10:00. The inner value is there, since a cursor always has a created_at.
    filter->after = {base::format_utc(**time), *id};
  }
  auto found = all.page(*filter);
  if (!found) return std::unexpected(found.error());
  HistoryPage page;
  // Not const, because the strings are moved out of the entries. Below this loop they must be read
  // from the page's rows.
  for (history::Entry& entry : found->entries) {
    page.entries.push_back({.id = entry.place.operation_id,
                            .icon = entry.picture,
                            .has_ready = entry.result.ready.has_value(),
                            .revision = {entry.result.revision},
                            .created_at = std::move(entry.place.created_at),
                            .app_label = std::move(entry.app),
                            .preview = std::move(entry.preview),
                            .duration_ms = entry.duration_ms,
                            .word_count = entry.words,
                            .delivery = std::move(entry.delivery),
                            .reported = entry.reported,
                            .audio_only = !entry.has_text});
  }
  // Keeps the order of the pictures, as the rows refer to them by index.
  for (const auto& picture : found->pictures) page.icons.push_back(base::to_base64(picture));
  // Relies on there being at least one row whenever more follow, since back() of an empty list is
  // undefined. The time comes from the new row because the found entry has given its string away.
  if (found->more)
    page.next_cursor = {page.entries.back().created_at, page.entries.back().id.text()};
  return page;
}

// The time is required here: the string becomes an optional that holds a value, so a good result
// always has an inner time.
std::expected<HistoryTotals, ResultError> history_totals(History& all, std::string from) {
  const auto time = time_of(from);
  if (!time) return std::unexpected(time.error());
  const auto totals = all.totals(**time);
  if (!totals) return std::unexpected(totals.error());
  return HistoryTotals{totals->count, totals->words, totals->duration_ms};
}

// Without a path the user is asked for one. Answers how many dictations lack their text, or nothing
// if the user wanted no file.
std::expected<std::optional<std::uint32_t>, ResultError> export_history(
    History& all, MainWindowControls* window, HistorySelection selection,
    history::ExportFormat format, std::optional<std::string> path) {
  // Stays as it is for AllEntries; the two branches below narrow it.
  history::Selection selected;
  if (const auto* filtered = std::get_if<FilteredEntries>(&selection)) {
    const auto filter = filter_of(filtered->query);
    if (!filter) return std::unexpected(filter.error());
    selected.filter = *filter;
  } else if (const auto* chosen = std::get_if<ChosenEntries>(&selection)) {
    // Makes the list present even if no ids follow, so that choosing nothing stays distinct from
    // making no choice.
    selected.only.emplace();
    for (const std::string& text : chosen->ids) {
      const auto id = records::parse_canonical_uuid(text);
      // One malformed id fails the whole export, before the user is asked for a file.
      if (!id) return std::unexpected(ResultError::NotFound);
      selected.only->push_back(*id);
    }
  }
  std::optional<std::filesystem::path> file = path;
  // The selection has been checked by now, so the dialog doesn't open for an export that can't be
  // made. Without a window nobody can be asked, which then answers the same as a user who wants no
  // file.
  if (!file && window) {
    file = window->choose_file("Quillvox." + std::string(records::name_of(format)));
  }
  if (!file) return std::nullopt;
  return all.write(selected, format, *file);
}

// ---- Recordings ----

constexpr Refusals kAudio{.identifier = "\"not_found\"",
                          .revision = "\"invalid_revision\"",
                          .service = "\"history_unavailable\"",
                          .crash = "\"history_worker\"",
                          .window = "\"history_unavailable\""};
// 480,000 samples, which is thirty seconds at 16 samples a millisecond. A longer recording takes
// several calls.
constexpr std::uint64_t kHeard = 30 * 16'000;  // samples in one answer
// Of ids in one question to history_audio_status: 150 pass, 151 are refused.
constexpr std::size_t kMostAskedFor = 150;

std::expected<Bytes, ResultError> read_history_audio(KeptRecordings& recordings, base::Uuid id,
                                                     std::uint64_t offset_ms) {
  // Keeps the multiplication by 16 below from overflowing: 2^60 times 16 would be 2^64, one more
  // than 64 bits hold, while the largest offset let through gives 2^64 - 16.
  if (offset_ms >= std::uint64_t(1) << 60) return std::unexpected(ResultError::InvalidSpan);
  // From milliseconds to samples: an offset of 2,500 starts at sample 40,000.
  const auto samples = recordings.read(id, offset_ms * 16, kHeard);
  if (!samples) return std::unexpected(samples.error());
  // The head is made for the number of samples that were really read, so a shorter last part is a
  // complete sound file too.
  std::string file = history::sound_file_head(samples->size());
  history::append_samples(file, *samples);
  return Bytes{"audio/wav", std::move(file)};
}

std::expected<void, ResultError> delete_history_audio(KeptRecordings& recordings,
                                                      std::optional<std::string> id) {
  // Only a missing id is passed on as nothing. One that is there but malformed is refused below,
  // so a mistake in it can't be taken for a missing one.
  if (!id) return recordings.remove({});
  const auto known = records::parse_canonical_uuid(*id);
  if (!known) return std::unexpected(ResultError::NotFound);
  return recordings.remove(*known);
}

std::expected<void, ResultError> set_history_audio(KeptRecordings& recordings, std::uint32_t days) {
  return recordings.set_days(days);
}

std::expected<HistoryAudioStatus, std::string> history_audio_status(KeptRecordings& recordings,
                                                                    std::vector<std::string> ids) {
  // Comes before the parsing, so a list that is too long costs no work. A single malformed id then
  // fails the whole question.
  if (ids.size() > kMostAskedFor) return std::unexpected("invalid_history_query");
  std::vector<base::Uuid> known;
  for (const std::string& id : ids) {
    const auto parsed = records::parse_canonical_uuid(id);
    if (!parsed) return std::unexpected("not_found");
    known.push_back(*parsed);
  }
  const auto now = recordings.status(known);
  // The errors of this command are plain texts, so that of the recordings is turned into its code
  // here.
  if (!now) return std::unexpected(std::string(results::result_error_code(now.error())));
  HistoryAudioStatus status{.days = now->days,
                            .bytes = now->bytes,
                            .limit_bytes = KeptRecordings::kMostBytes,
                            .count = now->count};
  for (const auto& one : now->recordings) {
    // Rounds up to whole milliseconds: 16 samples give 1, 17 give 2. A recording that holds even
    // one sample is thus never shown with a length of 0.
    status.recordings.push_back({one.operation_id, (one.samples + 15) / 16});
  }
  return status;
}

std::expected<HistoryTranscript, ResultError> transcribe_history_audio(
    History& all, KeptRecordings& recordings, job::StoredSpeech* speech,
    fetching::Preparation* preparation, base::Uuid id, records::Counter revision,
    std::string language) {
  // Either may be absent. This and the language are checked before the history or a recording is
  // touched.
  if (!speech || !preparation) return std::unexpected(ResultError::IntegrationUnavailable);
  if (!preparation->view().value().takes(language)) {
    return std::unexpected(ResultError::InvalidVariant);
  }
  // Refuses a revision that is out of date before the long work of recognising begins.
  if (auto same = all.check(id, revision.value); !same) return std::unexpected(same.error());
  const auto reader = recordings.reader(id);
  if (!reader) return std::unexpected(reader.error());
  auto text = speech->recognise(*reader, language);
  // Whatever went wrong in recognising, the page hears this one error.
  if (!text) return std::unexpected(ResultError::IntegrationUnavailable);
  // While the speech was being recognised, the dictation may have been edited or its recording
  // removed. Both are therefore checked again, and the text is dropped if either no longer holds.
  if (auto same = all.check(id, revision.value); !same) return std::unexpected(same.error());
  if (auto still = recordings.reader(id); !still) return std::unexpected(still.error());
  return HistoryTranscript{std::move(*text)};
}

// ---- Changing and removing ----

std::expected<void, ResultError> edit_history_text(History& all, sharing::Sharing* sharing,
                                                   SnapshotOwner* snapshot, base::Uuid id,
                                                   records::Counter revision, std::string text,
                                                   std::optional<bool> typed_correction) {
  // The page must have seen the current text; otherwise its edit would replace a newer one.
  if (auto same = all.check(id, revision.value); !same) return same;
  const results::ResultReference result{id, revision.value};
  // With sharing the edit goes through it, along with whether the user typed the correction, where
  // a missing answer counts as no. Without sharing the history takes the edit itself, and that
  // answer is not used.
  const auto edited = sharing
                          ? sharing->edit(result, std::move(text), typed_correction.value_or(false))
                          : all.edit({result, results::NewText{std::move(text)}});
  if (!edited) return std::unexpected(edited.error());
  // Only after an edit that succeeded; a refused one leaves the snapshot alone.
  if (snapshot) snapshot->wake();
  return {};
}

// The last result may have gone with it, and its recording goes at once.
std::expected<void, std::string> delete_history_entry(History* all, KeptRecordings* recordings,
                                                      SnapshotOwner* snapshot,
                                                      file_jobs::FileJobs* files, HistoryId id) {
  // Entries of the older history take this way out: they need neither the dictations nor the
  // recordings, and the snapshot isn't woken for them. Ids start at 1.
  if (const auto* older = std::get_if<std::int64_t>(&id)) {
    if (*older <= 0) return std::unexpected("invalid_history_id");
    if (!files) return std::unexpected("legacy_history_unavailable");
    return files->remove(*older);
  }
  // The number was dealt with above, so the variant holds a string here.
  const auto dictation = records::parse_canonical_uuid(std::get<std::string>(id));
  if (!dictation) return std::unexpected("not_found");
  if (!all) return std::unexpected("history_unavailable");
  // The removal itself, put in a function so that it can run either within with_room or, if there
  // are no recordings, directly.
  const auto run = [&] { return all->remove(*dictation); };
  auto removed = recordings ? history::with_room(*recordings, *dictation, run) : run();
  // Comes before the sweep, because the dictation is gone even if the sweep then fails.
  if (removed && snapshot) snapshot->wake();
  // From here on the sweep's result is the answer. An error may thus reach the page although the
  // dictation was removed.
  if (removed && recordings) removed = recordings->sweep();
  if (!removed) return std::unexpected(std::string(results::result_error_code(removed.error())));
  return {};
}

// The same steps as for a single dictation, with no id given to with_room. If clearing fails, the
// snapshot isn't woken and nothing is swept.
std::expected<void, ResultError> clear_history(History& all, KeptRecordings* recordings,
                                               SnapshotOwner* snapshot) {
  const auto run = [&] { return all.clear(); };
  const auto cleared = recordings ? history::with_room(*recordings, {}, run) : run();
  if (!cleared) return cleared;
  if (snapshot) snapshot->wake();
  // By now the history is cleared and the snapshot woken, so a failure told here is that of the
  // sweep alone.
  return recordings ? recordings->sweep() : cleared;
}

}  // namespace

// A group's Refusals go with each of its rows. Pointers among a function's parameters are owners
// that it checks for null itself, such as the window of an export.
void add_history_commands(Commands& c) {
  c.add(kHistory, "query_history", From::Pages, On::Pool, &query_history, "query");
  c.add(kHistory, "history_totals", From::Main, On::Pool, &history_totals, "from");
  c.add(kHistory, "export_history", From::Pages, On::Pool, &export_history, "selection", "format",
        "path");
  c.add(kHistory, "delete_history_entry", From::Pages, On::Pool, &delete_history_entry, "id");
  c.add(kHistory, "clear_history", From::Pages, On::Pool, &clear_history);

  c.add(kAudio, "read_history_audio", From::Main, On::Pool, &read_history_audio, "id", "offsetMs");
  c.add(kAudio, "delete_history_audio", From::Main, On::Pool, &delete_history_audio, "id");
  c.add(kAudio, "set_history_audio", From::Main, On::Pool, &set_history_audio, "days");
  c.add(kAudio, "history_audio_status", From::Main, On::Pool, &history_audio_status, "ids");
  c.add(kAudio, "transcribe_history_audio", From::Main, On::Pool, &transcribe_history_audio, "id",
        "revision", "language");
  // Stands with kAudio, which has a text for an invalid revision; kHistory names none.
  c.add(kAudio, "edit_history_text", From::Main, On::Pool, &edit_history_text, "id", "revision",
        "text", "typedCorrection");
}

}  // namespace quillvox::commands
