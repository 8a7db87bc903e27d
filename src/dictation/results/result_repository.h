// The results of dictations: the texts that became of them, as the history and the pages have them.
//
// A result is a row that names one or two texts: the original, as it was recognised, and perhaps a
// prepared one. It exists as long as something holds it: the history (it is archived), a receipt
// for recovery, or a session, whose last result it is. What is published can't be changed behind
// anybody's back: the texts' files are never written again, and each edit makes a new revision.
#pragma once

#include <expected>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <variant>

#include "base/budget.h"
#include "dictation/results/result_error.h"
#include "dictation/results/result_texts.h"
#include "dictation/results/text_window.h"
#include "dictation/state/result_view.h"
#include "store/profile/access_store.h"

namespace quillvox::results {

using state::Completeness;

inline constexpr std::uint64_t kPreviewLength = 512;  // bytes of a text's beginning

// What a dictation publishes. Its job is committed, in the same transaction or before, and has
// staged exactly these texts.
struct Publication {
  TextArtifactDescriptor original;
  std::optional<TextArtifactDescriptor> ready;
  Completeness completeness = Completeness::Unknown;
  // The text waits for the user among the unfinished dictations: it gets a receipt and doesn't
  // become the session's last result.
  bool receipt = false;

  // Both run inside the transaction, once the result's row is there. An ordinary dictation needs
  // the first, which answers whether the history has taken the result; a practice dictation needs
  // the second.
  std::function<std::expected<bool, ResultError>(base::Sqlite&, const Publication&)> archive = {};
  std::function<std::expected<void, ResultError>(base::Sqlite&, const Publication&)> practise = {};
};

struct Result {
  base::Uuid operation_id;
  base::Uuid account_id;
  std::uint64_t generation = 0;  // of the job
  std::uint64_t revision = 0;    // 1 as it was published
  base::Uuid original;
  std::optional<base::Uuid> ready;
  state::ResultVariant effective{};
  bool archived = false;
  Completeness completeness{};
  std::optional<base::Uuid> undo_token;
  std::optional<base::Uuid> previous_ready;  // what the undo brings back
  state::ResultDelivery delivery;
};

// A result as the caller saw it.
struct ResultReference {
  base::Uuid id;
  std::uint64_t revision = 0;
  // The receipt of a dictation that the user recovered: a copy that no edit changes.
  bool is_receipt = false;
};

// What the user does to a result's prepared text.
struct NewText {
  std::string text;
  // What else changes with it, in the same transaction. An error rolls all of it back.
  std::function<std::expected<void, ResultError>(base::Sqlite&)> also = {};
};
struct WorkingCopy {};  // gives it one that equals the original, unless there is one
struct Undo {
  base::Uuid token;
};
struct Edit {
  ResultReference result;
  std::variant<NewText, WorkingCopy, Undo> change;
};
// Brings the entry of a result that the history has up to date, in the same transaction.
using ArchiveEdit =
    std::function<void(base::Sqlite&, std::string_view original, std::string_view ready)>;

// While a copy of this lives, the text's file stays, whatever happens to the result.
struct PinnedText {
  TextArtifactDescriptor text;
  std::shared_ptr<const void> in_use;
};

// Start-up makes one for each profile. Any thread may call it, but the GTK thread shouldn't: it
// waits for the store and reads files.
class ResultRepository {
 public:
  // The store must outlive it.
  ResultRepository(profile::AccessStore& store, ResultTexts texts);

  const ResultTexts& texts() const { return texts_; }
  // Of this run of the program.
  const base::Uuid& session_id() const { return session_id_; }

  // Called once each, when no dictation runs. Results of earlier runs that the history doesn't have
  // are gone after the first, those of this run after the second.
  std::expected<void, ResultError> start();
  std::expected<void, ResultError> finish();

  // ---- Inside an operation of the store ----

  // The caller sets the job's `published` in the same transaction, which can't commit without it.
  // Roll everything back on an error.
  std::expected<void, ResultError> publish(base::Sqlite& db, const Publication& publication) const;

  // NotFound unless the result is in the history or this session's last one.
  std::expected<Result, ResultError> load(base::Sqlite& db, const base::Uuid& operation_id) const;
  // InvalidVariant when it has no such text.
  std::expected<PinnedText, ResultError> pin(base::Sqlite& db, const Result& result,
                                             state::ResultVariant variant);

  // Names a text that is stored, so that a result may.
  static void pin_published(base::Sqlite& db, const TextArtifactDescriptor& text);
  // Removes the result unless the history or a session holds it. Without an operation: all such.
  static void release_unheld(base::Sqlite& db, const std::optional<base::Uuid>& operation_id = {});

  // ---- Operations of their own ----

  // The session's last result; of this account only, if one is given.
  std::expected<std::optional<Result>, ResultError> last_result(
      const std::optional<base::Uuid>& account_id = {});
  // The whole text, for the clipboard. StaleRevision when the result has another revision by now.
  std::expected<base::SecretBytes, ResultError> read_text(const ResultReference& result,
                                                          state::ResultVariant variant);
  // Does what can't be taken back, such as a copy of the text: only if the result still is as the
  // caller saw it, and nobody can delete it meanwhile.
  std::expected<void, ResultError> while_it_holds(
      const ResultReference& reference,
      const std::function<std::expected<void, ResultError>()>& act) const;
  // A page of it, for the screen.
  std::expected<ResultTextWindow, ResultError> read_window(const ResultReference& result,
                                                           state::ResultVariant variant,
                                                           std::uint64_t start,
                                                           std::uint64_t length);
  // Into a file, which stays as it was unless all of the text can be written and still holds then.
  std::expected<void, ResultError> export_text(const ResultReference& result,
                                               state::ResultVariant variant,
                                               const std::filesystem::path& path);
  // The beginning of a text.
  std::expected<std::string, ResultError> preview(const PinnedText& pinned) const;
  std::expected<state::ResultView, ResultError> view(const base::Uuid& operation_id);
  std::expected<std::optional<state::ResultView>, ResultError> last_result_view();

  // Makes a new revision, and answers it. A new text can be undone once. Called by History::edit,
  // which keeps its entry in step.
  std::expected<state::ResultView, ResultError> edit(const Edit& edit, const ArchiveEdit& archive);
  // The user is done with a recovered text. The history keeps its own.
  std::expected<void, ResultError> remove_receipt(const ResultReference& receipt);

  // Removes the files of the texts that nothing needs any more. Run it after results went; what
  // can't be removed now is tried again by the next call.
  void retire_texts(const base::OperationBudget& budget = {});
  // Removes those that nothing ever named: the program was killed just after it wrote them, or
  // their job was thrown away. Once in each run, on a thread that has time: it looks at all texts.
  void remove_unnamed_texts();

 private:
  using Use = std::function<std::expected<void, ResultError>(base::Sqlite&, const Result&)>;
  // Receipts are of the signed-in account.
  std::expected<std::optional<profile::Identity>, ResultError> reader_of(
      const ResultReference& reference) const;
  // StaleRevision when the result has another revision by now.
  std::expected<Result, ResultError> find(base::Sqlite& db, const ResultReference& reference,
                                          const std::optional<profile::Identity>& who) const;
  // Runs an operation on the result.
  std::expected<void, ResultError> with(const ResultReference& reference, const Use& use);
  std::expected<PinnedText, ResultError> pin_revision(const ResultReference& reference,
                                                      state::ResultVariant variant);
  std::expected<PinnedText, ResultError> pin(base::Sqlite& db, const Result& result,
                                             const base::Uuid& artifact_id);
  struct Change;
  std::expected<void, ResultError> apply(const Change& change, const NewText* text,
                                         const ArchiveEdit& archive);
  bool retire_text(base::Sqlite& db, const base::Uuid& artifact_id);

  profile::AccessStore& store_;
  const ResultTexts texts_;
  const base::Uuid session_id_ = base::Uuid::random();
  const base::Uuid practice_session_id_ = base::Uuid::random();
  // Touched only inside operations of the store, whose lock guards it.
  std::map<base::Uuid, std::weak_ptr<const void>> texts_in_use_;
};

}  // namespace quillvox::results
