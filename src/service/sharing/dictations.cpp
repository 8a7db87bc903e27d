/*
 * Carries finished dictations, and later corrections of them, to the service for as long as the
 * consent holds. add() only queues in memory; send() turns the queue into rows of corpus_operation
 * and works through them: next() picks one, the consent is confirmed, upload() or
 * upload_correction() sends it, and settle() records how that went. A row goes out whole first,
 * with its sound, and afterwards only for a correction, which edit() or correct() has marked in
 * it. mutex_ guards the queue alone; the rows are reached through the store.
 */
#include "service/sharing/dictations.h"

#include <algorithm>

#include "base/encoding.h"
#include "service/sharing/dictated.h"
#include "text/cleanup/text.h"
#include "text/dictionary/correction_pair.h"

namespace quillvox::sharing {

using base::Sqlite;
using results::ResultError;

namespace {

constexpr Route kSend{"/v1/corpus/submit", Route::Dictations, kUpload};
constexpr Route kSendPiece{"/v1/corpus/chunks", Route::Dictations, kUpload};
constexpr Route kSendCorrection{"/v1/corpus/correction", Route::Dictations};

constexpr std::string_view kSealed = "quillvox/product-text/v1";
constexpr std::uint64_t kPerMillisecond = 16;  // samples

// What still has to be sent of a row.
constexpr std::string_view kWaits =
    "consent = ?1 AND iif(sent, "
    "  feedback IS NOT NULL OR (corrected = 1 AND word_revision = revision), "
    "  EXISTS (SELECT 1 FROM history_audio a "
    "          WHERE a.operation_id = q.operation_id AND a.expires > unixepoch())) ";

std::string_view mode_of(settings::ProductTextStyle style) {
  if (style == settings::ProductTextStyle::YourVoice) return "verbatim";
  return style == settings::ProductTextStyle::SoftEdit ? "soft" : "other";
}

// The stored mode tells, too, which language was heard where the user had left that open.
struct Mode {
  std::string mode, language;
};
// Undoes what add() appended. "soft:auto:en" becomes mode "soft:auto" and language "en" if the
// user's choice was "auto", but "soft" and "ru" if it was "ru". A mode without such an ending
// stays whole and goes with the chosen language. The languages listed here have to match those in
// add().
Mode split_mode(const std::string& stored, const std::string& chosen) {
  for (const std::string_view heard : {"en", "ru"}) {
    const std::string end = ":auto:" + std::string(heard);
    if (!stored.ends_with(end)) continue;
    const std::string mode = stored.substr(0, stored.size() - end.size());
    return chosen == "auto" ? Mode{mode + ":auto", std::string(heard)} : Mode{mode, chosen};
  }
  return {stored, chosen};
}

// Only spaces divide words, so punctuation or a hyphen inside the text doesn't.
bool is_one_word(std::string_view text) {
  return cleanup::all_characters(text, [](char32_t c) { return !cleanup::is_space(c); });
}

}  // namespace

// ---- What travels ----

struct DictationPiece {
  Uuid operation_id, consent;
  std::string recorded;
  std::uint64_t index = 0;
};
RECORD(DictationPiece, FIELD(operation_id, "operationId"), FIELD(consent, "consentId"),
       FIELD(recorded, "recordedAt"), FIELD(index))

struct DictationContent {
  Uuid operation_id, consent;
  std::string recorded, original, ready;
  std::optional<std::string> correction;  // which travels by itself
  std::string language;
  std::uint64_t duration = 0;  // milliseconds, as the next
  std::vector<std::uint64_t> cuts;
  std::string model, mode;
  std::optional<std::uint64_t> chunks;
  std::string digest;
};
RECORD(DictationContent, FIELD(operation_id, "operationId"), FIELD(consent, "consentId"),
       FIELD(recorded, "recordedAt"), FIELD(original, "rawText"), FIELD(ready, "finalText"),
       FIELD(correction), FIELD(language), FIELD(duration, "durationMs"),
       FIELD(cuts, "boundariesMs"), FIELD(model), FIELD(mode), FIELD(chunks, "audioChunks", Omit),
       FIELD(digest, "sha256"))

struct DictationCorrection {
  Uuid consent, operation_id;
  std::string correction;
};
RECORD(DictationCorrection, FIELD(consent, "consentId"), FIELD(operation_id, "operationId"),
       FIELD(correction))

struct DictationTaken {
  Uuid id;
};
RECORD(DictationTaken, FIELD(id))

struct SharedDictations::Item {
  Uuid dictation;
  std::string recorded, model, mode, cuts;
  bool was_sent = false;
  // This and the feedback are kept as next() read them, so that settle() can tell whether another
  // correction has come in during the upload.
  std::uint64_t word_revision = 0;
  std::optional<base::Bytes> feedback;
};

// ---- What becomes a row ----

bool SharedDictations::add(const state::Finished& dictation) {
  const auto permission = around_.consent.gate().now();
  // What was begun before the consent was given isn't covered, even if it ends afterwards.
  const bool is_covered = permission && dictation.began >= permission->since;
  if (!is_covered || dictation.is_practice ||
      dictation.outcome.outcome != state::TranscriptionOutcome::Typed) {
    return false;
  }
  // The style is taken when the dictation ends, so changing the setting before the upload doesn't
  // alter its mode. If the settings can't be read, the defaults count.
  const auto settings = around_.settings.current().value_or(settings::ProductSettings());
  std::string mode(mode_of(settings.text_style));
  const bool is_told = dictation.heard == "en" || dictation.heard == "ru";
  if (dictation.language == "auto" && is_told) mode += ":auto:" + dictation.heard;
  std::lock_guard lock(mutex_);
  // The permission is queued along with it, so list() checks against the consent it was spoken
  // under and not one given later.
  spoken_.push_back({dictation, std::move(mode), *permission});
  return true;
}

// Only if its text is in the history, and its recording is kept or about to be.
void SharedDictations::list(const Spoken& spoken) {
  const auto& [dictation, mode, permission] = spoken;
  // The start is known only on the monotonic clock, so the wall time is worked out backwards:
  // begun 90 seconds ago and listed at 12:01:30 gives 12:00:00.
  const auto ago = base::Clock::system().monotonic() - dictation.began;
  std::vector<std::uint64_t> cuts = dictation.cuts;
  if (!cuts.empty()) cuts.pop_back();  // its end
  // Turns samples into milliseconds and rounds down: 24,000 samples become 1,500, and 24,015 do
  // too.
  for (std::uint64_t& cut : cuts) cut /= kPerMillisecond;
  const Identity& who = permission.terms.who;
  (void)around_.store.as(who, [&](Sqlite& db) {
    if (!settings::capture_allows_learning(db, dictation.id.id)) return;
    // Inserts by selecting, so no row appears unless the job is published, stands in the history
    // and has a recording, and the opt-in row still names the same consent. A row that is already
    // there wins over the new one. word_revision starts at 1, from where edit() counts on.
    db.run(
        "INSERT OR IGNORE INTO corpus_operation "
        "(operation_id, consent, recorded, model, mode, boundaries, word_revision) "
        "SELECT operation_id, o.consent, ?2, 'unknown', ?3, ?4, ?5 "
        "FROM job_ledger j JOIN history_entry USING (operation_id) "
        "JOIN corpus_opt_in o ON o.account = ?6 AND o.install = ?7 AND o.consent = ?8 "
        "WHERE operation_id = ?1 AND j.capture_kind = 'dictation' AND j.published = 1 "
        "AND j.account_id = ?9 AND j.install_id = ?10 "
        "AND (operation_id IN (SELECT operation_id FROM history_audio) "
        "  OR operation_id IN (SELECT operation_id FROM history_audio_pending))",
        dictation.id.id, base::format_milliseconds(base::Clock::system().utc() - ago), mode,
        records::to_json(cuts), base::counter_blob(1), who.account.text(), who.install.text(),
        permission.terms.consent.text(), who.account, who.install);
  });
}

// ---- Corrections ----

// As it stands in the history.
std::optional<std::string> SharedDictations::text_of(const results::ResultReference& result) {
  auto text = around_.results.read_text(result, state::ResultVariant::Ready);
  // Only a missing ready variant leads to the original; any other error means that there is no
  // text.
  if (!text && text.error() == ResultError::InvalidVariant) {
    text = around_.results.read_text(result, state::ResultVariant::Original);
  }
  return text ? std::optional(std::string(base::as_text(*text))) : std::nullopt;
}

std::expected<state::ResultView, ResultError> SharedDictations::edit(
    const results::ResultReference& result, std::string text, bool is_typed) {
  results::NewText change{std::move(text)};
  const auto permission = around_.consent.gate().now();
  if (permission && is_typed) {
    // Has to be read before the edit, which replaces it. The pair is learned from the difference
    // between the two texts.
    const auto before = text_of(result);
    const auto pair =
        before ? dictionary::learn_pair_from_correction(*before, change.text) : std::nullopt;
    // Only the exchange of a single word for a single word is shared; any other edit changes the
    // history and leaves the row unmarked.
    if (pair && is_one_word(pair->source) && is_one_word(pair->replacement)) {
      // Refers to `result` and `permission`, so it must run before edit() returns.
      change.also = [&](Sqlite& db) -> std::expected<void, ResultError> {
        // The row is marked only if its word_revision is still the revision being edited. From 1,
        // a first correction moves it to 2; if the next edit is a rewording, the text goes on to 3
        // while the row stays at 2, and later corrections no longer match. Feedback that waits
        // already has precedence.
        db.run(
            "UPDATE corpus_operation SET word_revision = ?4, corrected = 1, retry_at = 0 "
            "WHERE operation_id = ?1 AND consent = ?2 AND word_revision = ?3 "
            "AND feedback IS NULL",
            result.id, permission->terms.consent.text(), base::counter_blob(result.revision),
            base::counter_blob(result.revision + 1));
        return {};
      };
    }
  }
  return around_.history.edit({result, change});
}

// Ties a sealed correction to its account, consent and dictation. correct() and
// upload_correction() have to build the same context, so changing its form affects what is already
// stored.
base::Bytes SharedDictations::context_of(const Permission& permission,
                                         const Uuid& dictation) const {
  const auto& [who, consent, policy] = permission.terms;
  return base::copy_bytes(base::as_bytes("corpus-v1/" + who.account.text() + '/' + consent.text() +
                                         '/' + dictation.text()));
}

bool SharedDictations::correct(const Uuid& dictation, std::string_view text) {
  const auto permission = around_.consent.gate().now();
  if (!permission || text.empty()) return false;
  const auto sealed = around_.store.scoped_protect(kSealed, context_of(*permission, dictation),
                                                   base::as_bytes(text));
  const auto rows = around_.store.as(permission->terms.who, [&](Sqlite& db) {
    // Feedback takes the place of a marked word correction, hence corrected = 0, and retry_at = 0
    // ends any pause. If the dictation itself hasn't been sent, that still goes first.
    return db.run(
        "UPDATE corpus_operation SET feedback = ?, corrected = 0, retry_at = 0 "
        "WHERE operation_id = ? AND consent = ?",
        sealed, dictation, permission->terms.consent.text());
  });
  // False also if there is no row for this dictation under the present consent.
  return rows && *rows == 1;
}

// ---- Sending ----

bool SharedDictations::send() {
  std::vector<Spoken> spoken;
  {
    std::lock_guard lock(mutex_);
    // The queue is emptied under the lock but listed outside it, so add() doesn't wait for the
    // database.
    spoken.swap(spoken_);
  }
  for (const Spoken& one : spoken) list(one);
  const auto permission = around_.consent.gate().now();
  if (!permission) return false;
  // Ends because settle() changes each row: it is marked as sent, cleared, deleted or put off, so
  // next() doesn't pick it again for the same work.
  while (const auto item = next(*permission)) {
    // It may have been taken back on another computer.
    if (!around_.consent.confirm(*permission)) break;
    const auto done =
        item->was_sent ? upload_correction(*permission, *item) : upload(*permission, *item);
    // Comes before the loop can be left, so that a failure puts the row off.
    settle(*permission, *item, done);
    // An invalid dictation says nothing about the others, so the loop goes on. Any other failure
    // is likely to meet the next one too.
    if (!done && done.error() != Refusal::DictationInvalid) break;
  }
  return permission->holds.may_continue() && is_left(*permission);
}

std::optional<SharedDictations::Item> SharedDictations::next(const Permission& permission) {
  std::optional<Item> item;
  (void)around_.store.as(permission.terms.who, [&](Sqlite& db) {
    // The service keeps none for longer either.
    db.run("DELETE FROM corpus_operation WHERE unixepoch(recorded) <= unixepoch() - 30 * 86400");
    // A row waits only if its retry_at lies within one pause from now. With a pause of 600
    // seconds, one due in 300 is skipped, but one due in 5,000 is taken at once. An unsent row
    // also needs a recording that hasn't expired, and a marked correction has to belong to the
    // current revision.
    auto row = db.prepare(
                     "SELECT operation_id, recorded, model, mode, boundaries, sent, word_revision, "
                     "feedback FROM corpus_operation q JOIN result_entry r USING (operation_id) "
                     // Later than after a pause is the time of a clock that was wrong.
                     "WHERE retry_at NOT BETWEEN unixepoch() + 1 AND unixepoch() + ?2 AND " +
                     std::string(kWaits) + "ORDER BY retry_at, recorded LIMIT 1")
                   .bind(permission.terms.consent.text(), around_.pause.count());
    if (!row.step()) return;
    item = {.dictation = row.uuid(0),
            .recorded = row.text(1),
            .model = row.text(2),
            .mode = row.text(3),
            .cuts = row.text(4),
            .was_sent = row.integer(5) != 0,
            .word_revision = row.counter(6),
            .feedback = row.optional_bytes(7)};
  });
  return item;
}

bool SharedDictations::is_left(const Permission& permission) {
  // Leaves out the condition on retry_at, so rows that are put off count as left too.
  const auto left = around_.store.as(permission.terms.who, [&](Sqlite& db) {
    return db
        .prepare(
            "SELECT 1 FROM corpus_operation q JOIN result_entry r USING (operation_id) WHERE " +
            std::string(kWaits))
        .bind(permission.terms.consent.text())
        .step();
  });
  // If the store can't be read, something is taken to be left, so that the caller doesn't stop too
  // early.
  return !left || *left;
}

// The user may have deleted it by now.
Or<> SharedDictations::check(const Permission& permission, const Uuid& dictation) {
  const auto there = around_.store.as(permission.terms.who, [&](Sqlite& db) {
    return db.prepare("SELECT 1 FROM corpus_operation WHERE operation_id = ? AND consent = ?")
        .bind(dictation, permission.terms.consent.text())
        .step();
  });
  return there && *there ? Or<>() : std::unexpected(Refusal::Unavailable);
}

Or<> SharedDictations::upload(const Permission& permission, const Item& item) {
  const auto& [who, consent, policy] = permission.terms;
  // The choice of error below decides what settle() does: Unavailable puts the row off and keeps
  // it, DictationInvalid deletes it.
  const auto kept = around_.recordings.status({&item.dictation, 1});
  if (!kept || kept->recordings.empty()) return std::unexpected(Refusal::Unavailable);
  const history::KeptRecording& recording = kept->recordings.front();
  auto dictated = read_dictated(around_.store, around_.results, who, item.dictation);
  if (!dictated) return std::unexpected(Refusal::Unavailable);
  auto cuts = records::from_json<std::vector<std::uint64_t>>(item.cuts);
  // Stored cuts that can't be parsed won't be any better next time, so the row is given up.
  if (!cuts) return std::unexpected(Refusal::DictationInvalid);

  // The sound goes ahead in pieces, each with the dictation, consent and index it belongs to.
  // `holds` goes with each request, so that a withdrawal can stop the upload between them.
  auto sound = upload_sound(
      around_.recordings, recording, [&](std::uint64_t index, base::SecretBytes piece) {
        Body body(DictationPiece{item.dictation, consent, item.recorded, index});
        body.put_first("chunkBase64", std::move(piece));
        return around_.requests.ask<PieceReceived>(who, kSendPiece, body, permission.holds);
      });
  if (!sound) {
    // A recording that is too large stays so, and trying it again would hold the row for nothing.
    const bool is_too_long = sound.error() == Refusal::TooLarge;
    return std::unexpected(is_too_long ? Refusal::DictationInvalid : sound.error());
  }
  const auto [mode, language] = split_mode(item.mode, dictated->language);
  // The duration is rounded up, the cuts were rounded down: 16,001 samples make 1,001
  // milliseconds, so a cut inside the recording never lies behind its end.
  DictationContent content{.operation_id = item.dictation,
                           .consent = consent,
                           .recorded = item.recorded,
                           .original = std::move(dictated->original),
                           .ready = std::move(dictated->ready),
                           .language = language,
                           .duration = (recording.samples + kPerMillisecond - 1) / kPerMillisecond,
                           .cuts = std::move(*cuts),
                           .model = item.model,
                           .mode = mode,
                           .chunks = sound->chunks(),
                           .digest = base::to_hex(sound->digest)};
  // Leaves the cuts ascending, without repeats and within the duration. Rounding can make two of
  // them equal, as 1,600 and 1,607 samples are both 100 milliseconds. unique() needs them sorted
  // first.
  std::erase_if(content.cuts, [&](std::uint64_t cut) { return cut > content.duration; });
  std::ranges::sort(content.cuts);
  content.cuts.erase(std::ranges::unique(content.cuts).begin(), content.cuts.end());
  Body body(content);
  sound->put_into(body);
  // Asked again here because sending the sound takes time, and the texts shouldn't follow if the
  // row has gone meanwhile.
  if (const auto there = check(permission, item.dictation); !there) return there;
  const auto taken = around_.requests.ask<DictationTaken>(who, kSend, body, permission.holds);
  return taken ? Or<>() : std::unexpected(taken.error());
}

Or<> SharedDictations::upload_correction(const Permission& permission, const Item& item) {
  const auto& [who, consent, policy] = permission.terms;
  DictationCorrection content{.consent = consent, .operation_id = item.dictation};
  // Feedback that the user gave goes before the text in the history.
  if (item.feedback) {
    const auto text = around_.store.scoped_unprotect(
        kSealed, context_of(permission, item.dictation), *item.feedback);
    // As the row was sent already, settle() answers this by clearing the correction, not by
    // deleting the row.
    if (!text) return std::unexpected(Refusal::DictationInvalid);
    content.correction = base::as_text(*text);
  } else {
    // Asks for exactly the revision that was marked, not for whatever the text is by now.
    const auto text = text_of({item.dictation, item.word_revision});
    if (!text) return std::unexpected(Refusal::Unavailable);
    content.correction = *text;
  }
  const auto taken =
      around_.requests.ask<DictationTaken>(who, kSendCorrection, Body(content), permission.holds);
  return taken ? Or<>() : std::unexpected(taken.error());
}

void SharedDictations::settle(const Permission& permission, const Item& item, const Or<>& done) {
  if (!done && !permission.holds.may_continue()) return;  // it was stopped, and hasn't failed
  const std::string consent = permission.terms.consent.text();
  (void)around_.store.as(permission.terms.who, [&](Sqlite& db) {
    // Puts the row off by one pause, which is the furthest that next() accepts as a real waiting
    // time.
    if (!done && done.error() != Refusal::DictationInvalid) {
      db.run(
          "UPDATE corpus_operation SET retry_at = unixepoch() + ? "
          "WHERE operation_id = ? AND consent = ?",
          around_.pause.count(), item.dictation, consent);
    } else if (item.was_sent) {
      // Unless there is another correction by now.
      db.run(
          "UPDATE corpus_operation SET corrected = 0, feedback = NULL WHERE operation_id = ? "
          "AND consent = ? AND word_revision = ? AND feedback IS ?",
          item.dictation, consent, base::counter_blob(item.word_revision), item.feedback);
    } else if (done) {
      // Leaves the marks of a correction alone, so one that came in during the upload is picked up
      // next.
      db.run("UPDATE corpus_operation SET sent = 1 WHERE operation_id = ? AND consent = ?",
             item.dictation, consent);
    } else {
      // An invalid dictation that was never sent leaves nothing to correct later, so its row goes.
      db.run("DELETE FROM corpus_operation WHERE operation_id = ? AND consent = ?", item.dictation,
             consent);
    }
  });
}

}  // namespace quillvox::sharing
