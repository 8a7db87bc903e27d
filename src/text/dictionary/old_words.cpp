/*
 * Takes the custom words of the old settings file into the dictionary as hints, and remembers in
 * the database how far that got. A row in dictionary_import means that it is done; one in
 * dictionary_recovery_source means that a copy waits to be mended, and then the copy is read in
 * place of the settings. With neither, take_over_old_words reads the settings and ends in import()
 * or, when they can't be understood, in keep_copy().
 */
#include "text/dictionary/old_words.h"

#include <unicode/uchar.h>
#include <unicode/unistr.h>

#include <algorithm>

#include "base/encoding.h"
#include "base/files.h"
#include "base/log.h"
#include "base/random.h"
#include "base/records.h"
#include "text/dictionary/keys.h"

namespace quillvox::dictionary {
namespace {

using base::FileError;
using base::Sqlite;
using profile::Refused;

constexpr char kSettings[] = "settings_store.json";
constexpr char kCopy[] = "settings_store.dictionary-recovery.json";
constexpr std::uint64_t kLargestFile = 64 << 20;

void warn(const std::string& text) {
  base::log_diagnostic(base::LogLevel::Warn, text);
}

// An empty word is blank too. Testing UTF-16 units is enough, since no white space lies outside
// the basic plane.
bool is_blank(const std::string& word) {
  const auto text = icu::UnicodeString::fromUTF8(word);
  return std::all_of(text.getBuffer(), text.getBuffer() + text.length(), u_isUWhiteSpace);
}

void import(Sqlite& db, const Words& words) {
  for (const std::string& word : words) {
    if (is_blank(word)) continue;
    if (word.contains('\0')) {
      warn("A word of the older dictionary is left out: it has a zero character");
      continue;
    }
    // A hint with the same composed form stays as it is, so of two equal words in the list the
    // first one counts.
    db.run(
        "INSERT INTO dictionary_rule (id, kind, source, source_nfc, enabled, revision) "
        "VALUES (?, 'hint', ?, ?, 1, ?) ON CONFLICT (kind, source_nfc) DO NOTHING",
        base::Uuid::random(), word, to_nfc(word), base::counter_blob(1));
  }
  // Set for an empty list too, so that later starts don't look for words again.
  db.run("INSERT INTO dictionary_import (id) VALUES (1)");
  db.run("DELETE FROM dictionary_recovery_source");
}

// A copy with this content is there already when the program was killed before it noted that. Any
// other is moved out of the way: somebody may still need it.
std::expected<base::FileIdentity, FileError> keep_copy(const std::filesystem::path& data_folder,
                                                       const base::Bytes& settings) {
  const auto folder = base::open_folder(data_folder);
  if (!folder) return std::unexpected(folder.error());
  // Also true when the copy is missing or can't be read, not only when its content differs.
  if (base::read_file(data_folder / kCopy, kLargestFile) != settings) {
    const std::string aside = std::string(kCopy) + "." + base::to_hex(base::random_bytes<8>());
    auto moved = base::rename_as_new(folder->get(), kCopy, folder->get(), aside);
    // NotFound is the usual case: there was no earlier copy to move.
    if (!moved && moved.error() != FileError::NotFound) return std::unexpected(moved.error());
    auto copy = base::NewFile::create(folder->get(), kCopy);
    if (!copy) return std::unexpected(copy.error());
    auto written = base::write_all(copy->descriptor(), settings);
    // Reached only once all bytes are written; `written` then holds the first failure of the two
    // steps.
    if (written) written = copy->publish();
    if (!written) return std::unexpected(written.error());
  }
  const auto facts = base::facts_at(folder->get(), kCopy);
  if (!facts) return std::unexpected(facts.error());
  return facts->identity;
}

}  // namespace

// A missing "settings" or "custom_words" is no error, but one of the wrong kind is. An empty list
// is answered as a list, not as nothing.
std::expected<std::optional<Words>, std::string> read_old_words(base::ByteView document) {
  using Kind = records::Value::Kind;
  const auto file = records::parse(base::as_text(document));
  if (!file || file->kind != Kind::Object) return std::unexpected("invalid settings store");
  const auto* settings = file->find("settings");
  if (!settings) return std::nullopt;
  if (settings->kind != Kind::Object) return std::unexpected("invalid settings record");
  const auto* stored = settings->find("custom_words");
  if (!stored) return std::nullopt;
  auto words = records::from_value<Words>(*stored);
  if (!words) return std::unexpected("invalid custom words");
  return std::move(*words);
}

std::filesystem::path take_over_old_words(profile::AccessStore& store,
                                          const std::filesystem::path& data_folder) {
  // True: nothing is left to do. False: the copy has to be mended. A failure leaves neither mark,
  // so the next start tries again.
  const auto taken = store.write([&](Sqlite& db) -> std::expected<bool, Refused> {
    const auto failed = [](const std::string& what, FileError error) {
      warn("The older words can't be taken over: " + what + ": " +
           std::string(base::file_error_text(error)));
      return std::unexpected(Refused(Refused::Storage));
    };
    if (db.prepare("SELECT 1 FROM dictionary_import").step()) return true;

    if (db.prepare("SELECT 1 FROM dictionary_recovery_source").step()) {
      const auto copy = base::read_file(data_folder / kCopy, kLargestFile);
      if (copy) {
        const auto words = read_old_words(*copy);
        // Unlike the settings, a copy without any list doesn't count as understood: it goes on
        // waiting.
        if (words && *words) import(db, **words);
        return words && *words;
      }
      // Who has removed the copy doesn't want the words.
      if (copy.error() != FileError::NotFound) return failed(kCopy, copy.error());
      // The settings below are then read as on a first start, and may lead to a new copy.
      db.run("DELETE FROM dictionary_recovery_source");
    }

    const auto settings = base::read_file(data_folder / kSettings, kLargestFile);
    if (!settings && settings.error() != FileError::NotFound) {
      return failed(kSettings, settings.error());
    }
    // Without a settings file the empty object stands in: it has no words, so the import is noted
    // as done.
    const auto words = read_old_words(settings ? base::ByteView(*settings) : base::as_bytes("{}"));
    if (words) {
      import(db, words->value_or(Words()));
      return true;
    }
    // There is a settings file here, since the empty object can't fail to be understood. The copy
    // comes before the row, so the row never points to a copy that wasn't made.
    const auto copy = keep_copy(data_folder, *settings);
    if (!copy) return failed(kCopy, copy.error());
    db.run("INSERT INTO dictionary_recovery_source (id, file_identity) VALUES (1, ?)",
           base::stored_identity(*copy));
    return false;
  });
  // After a failure the answer is empty as well, as there is nothing for anybody to mend.
  if (!taken || *taken) return {};
  warn(std::string("Repair custom_words in place in ") + kCopy + " to resume dictionary import");
  return data_folder / kCopy;
}

}  // namespace quillvox::dictionary
