/*
 * Fetches the texts of one dictation for an account in two steps. Inside a store operation it
 * checks whose dictation it is and collects the descriptors of its texts; after that it reads the
 * first of them as the original and the last as the ready text.
 */
#include "service/sharing/dictated.h"

#include "dictation/job/job_ledger.h"
#include "text/cleanup/text.h"

namespace quillvox::sharing {

using base::Sqlite;
using profile::AuthRecord;
using results::ResultError;

namespace {

constexpr std::size_t kLongestText = 200'000;  // characters

Or<std::string> read(const results::ResultTexts& texts,
                     const results::TextArtifactDescriptor& text) {
  const auto read = texts.read(text);
  if (!read) return refused(read.error());
  std::string words(base::as_text(*read));
  // The limit counts characters, not bytes: 200,000 Cyrillic letters take 400,000 bytes in UTF-8
  // and still pass.
  if (cleanup::count_characters(words) > kLongestText) return std::unexpected(Refusal::TextTooLong);
  return words;
}

}  // namespace

bool is_theirs(Sqlite& db, const AuthRecord& record, const Identity& who, const Uuid& dictation) {
  return db
      .prepare(
          "SELECT 1 FROM job_ledger WHERE operation_id = ? AND published = 1 "
          "AND capture_kind = 'dictation' AND trial_context_id IS NULL "
          "AND install_id = ? AND account_id IN (?, ?)")
      .bind(dictation, who.install, who.account, record.guest_account)
      .step();
}

Or<Dictated> read_dictated(profile::AccessStore& store, const results::ResultRepository& results,
                           const Identity& who, const Uuid& dictation) {
  std::vector<results::TextArtifactDescriptor> texts;
  Dictated dictated{.language = "auto"};
  const auto found =
      store.as(who, [&](Sqlite& db, const AuthRecord& record) -> std::expected<void, ResultError> {
        if (!is_theirs(db, record, who, dictation)) return std::unexpected(ResultError::NotFound);
        auto row = db.prepare(
                         "SELECT j.account_id, j.generation, d.language FROM job_ledger j "
                         "LEFT JOIN history_details d USING (operation_id) WHERE operation_id = ?")
                       .bind(dictation);
        // The result needs no check, as is_theirs() has just found this row in the same operation,
        // and the left join keeps it without history details.
        row.step();
        // Takes the account from the row, not from `who`, because the job may belong to the guest.
        texts = job::staged_texts(db, results.texts(), row.uuid(0), {dictation, {row.counter(1)}});
        dictated.language = row.optional_text(2).value_or("auto");
        if (texts.empty()) return std::unexpected(ResultError::NotFound);
        return {};
      });
  if (!found) return refused(found.error());
  // If there is only one text, it serves as both. An empty list has already been answered with
  // NotFound.
  auto original = read(results.texts(), texts.front());
  auto ready = read(results.texts(), texts.back());
  if (!original || !ready) return std::unexpected(!original ? original.error() : ready.error());
  dictated.original = std::move(*original);
  dictated.ready = std::move(*ready);
  return dictated;
}

}  // namespace quillvox::sharing
