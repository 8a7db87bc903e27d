// How the history becomes a file that the user can read.
#include <set>
#include <utility>

#include "base/files.h"
#include "dictation/history/found.h"

namespace quillvox::history {

using base::Sqlite;
using base::Uuid;
using state::ResultVariant;
using enum ResultError::Kind;

// One dictation as the file shows it. A text that can't be read is left empty here, just like a
// ready text that never existed; only the count of Export::lacking tells the two apart.
struct ExportedEntry {
  Uuid id;
  records::Counter revision;
  std::string created_at;
  std::optional<std::string> app;
  ResultVariant effective{};
  std::optional<std::string> original, ready;
};
RECORD(ExportedEntry, FIELD(id), FIELD(revision), FIELD(created_at, "createdAt"),
       FIELD(app, "appLabel"), FIELD(effective, "effectiveVariant"), FIELD(original), FIELD(ready))

namespace {

// The size of a page in read_all, which takes a shorter page for the last one, so the limit given
// to find and the one compared with must be the same.
constexpr std::size_t kAtOnce = 50;  // entries

// The head line holds date, id and revision, such as "r2" for the second. A text that is lacking
// takes its heading with it, so no empty section appears.
std::string text_of(const ExportedEntry& entry) {
  std::string out = entry.created_at + "  " + entry.id.text() + "  r" +
                    std::to_string(entry.revision.value) + '\n';
  if (entry.app) out += *entry.app + '\n';
  if (entry.original) out += "Original\n" + *entry.original + '\n';
  if (entry.ready) out += "Ready\n" + *entry.ready + '\n';
  return out;
}

// Collects entries in `out_` and writes them to the staged file after each batch, so memory holds
// one batch of texts at most. Call finish once, after the last add: it closes the JSON array.
class Export {
 public:
  Export(const results::ResultTexts& texts, ExportFormat format, const base::StagedFile& file)
      : texts_(texts), is_json_(format == ExportFormat::Json), file_(file) {}

  std::expected<void, ResultError> add(const std::vector<Found>& entries) {
    for (const Found& one : entries) {
      ExportedEntry exported{.id = one.entry.place.operation_id,
                             .revision = {one.entry.result.revision},
                             .created_at = one.entry.place.created_at,
                             .app = one.entry.app,
                             .effective = one.entry.result.effective,
                             .original = read(one.original)};
      if (one.ready) exported.ready = read(*one.ready);
      // Adds 0 or 1, so a dictation that lacks both texts counts once. A ready text counts as
      // lacking only if the entry has one.
      lacking_ += !exported.original || (one.ready && !exported.ready);
      // `is_first_` lives as long as the export, not the batch: batches of 50 and 10 entries get
      // 59 separators, also one between the batches.
      if (!std::exchange(is_first_, false)) out_ += is_json_ ? ',' : '\n';
      out_ += is_json_ ? records::to_json(exported) : text_of(exported);
    }
    return write();
  }
  std::expected<void, ResultError> finish() {
    if (is_json_) out_ += "]}";
    return write();
  }
  std::uint32_t lacking() const { return lacking_; }  // how many dictations lack a text

 private:
  std::optional<std::string> read(const results::PinnedText& pinned) const {
    const auto text = texts_.read(pinned.text);
    return text ? std::optional(std::string(base::as_text(*text))) : std::nullopt;
  }
  std::expected<void, ResultError> write() {
    // The exchange empties `out_`, so nothing is written twice. The JSON head waits in there for
    // the first write; with no entries the file becomes {"schemaVersion":1,"entries":[]}.
    if (!base::write_all(file_.descriptor(), base::as_bytes(std::exchange(out_, {})))) {
      return std::unexpected(ResultStorage);
    }
    return {};
  }

  const results::ResultTexts& texts_;
  const bool is_json_;
  const base::StagedFile& file_;
  std::string out_ = is_json_ ? R"({"schemaVersion":1,"entries":[)" : "";
  bool is_first_ = true;
  std::uint32_t lacking_ = 0;
};

}  // namespace

std::expected<void, ResultError> History::read_all(
    const Selection& selection,
    const std::function<std::expected<void, ResultError>(const std::vector<Found>&)>& use) {
  if (selection.only) {
    std::vector<Found> found;
    // Without the set, an id given twice would make the sizes below differ although every entry
    // was found.
    const std::set<Uuid> ids(selection.only->begin(), selection.only->end());
    if (auto done = read({ids.begin(), ids.end()}, found); !done) return done;
    if (found.size() != ids.size()) return std::unexpected(NotFound);
    sort_newest_first(found);
    return use(found);
  }
  for (PageFilter filter = selection.filter;;) {
    const auto found = find(filter, kAtOnce);
    if (!found) return std::unexpected(found.error());
    // 120 entries come as 50, 50 and 20; 100 come as 50, 50 and an empty page, which `use` must
    // bear. Past this line the page is full, so back() has an element.
    if (auto used = use(*found); !used || found->size() < kAtOnce) return used;
    filter.after = found->back().entry.place;
  }
}

std::expected<std::uint32_t, ResultError> History::write(const Selection& selection,
                                                         ExportFormat format,
                                                         const std::filesystem::path& path) {
  const settings::HistoryPolicy policy = policy_.snapshot();
  // Purging comes before the revision is read, or its own removals could make the export look
  // stale at the end.
  if (auto purged = purge_expired(); !purged) return std::unexpected(purged.error());
  const auto before = revision();
  if (!before) return std::unexpected(before.error());
  auto file = base::StagedFile::create(path);
  if (!file) return std::unexpected(ResultStorage);

  Export all(results_.texts(), format, *file);
  auto done = read_all(selection, [&](const auto& found) { return all.add(found); });
  if (done) done = all.finish();
  if (!done) return std::unexpected(done.error());
  if (!file->finish()) return std::unexpected(ResultStorage);
  // Nothing that was deleted meanwhile may be in it.
  return store_.write([&](Sqlite& db) -> std::expected<std::uint32_t, ResultError> {
    // Checked in the same store operation that publishes, so no change to the store can slip in
    // between. The long reading before it doesn't hold up the store.
    if (revision_of(db) != *before || policy_.snapshot() != policy) {
      return std::unexpected(StaleRevision);
    }
    if (!file->publish()) return std::unexpected(ResultStorage);
    return all.lacking();
  });
}

}  // namespace quillvox::history
