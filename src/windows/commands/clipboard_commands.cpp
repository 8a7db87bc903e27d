// The copies of the user's clipboard, which a paste keeps while a text stands in its place. The
// program gives them back by itself, at its next start at the latest, so there is hardly ever one.
// No page asks for them.
#include "base/time.h"
#include "dictation/delivery/clipboard_backup.h"
#include "windows/commands/all_commands.h"

namespace quillvox::commands {

struct ClipboardBackupEntry {
  std::string id;
  std::optional<std::string> saved_at;
};
RECORD(ClipboardBackupEntry, FIELD(id), FIELD(saved_at, "savedAt"))
struct ClipboardBackupPage {
  std::vector<ClipboardBackupEntry> entries;
  std::optional<std::string> next;
};
RECORD(ClipboardBackupPage, FIELD(entries), FIELD(next))

namespace {

using delivery::ClipboardBackups;
using results::ResultError;

ClipboardBackupPage list_clipboard_backups(const ClipboardBackups& backups,
                                           std::optional<base::Uuid> after) {
  ClipboardBackupPage page;
  if (after) return page;  // all of them stand on the first
  for (const auto& [id, saved] : backups.list()) {
    page.entries.push_back({id.text(), base::format_utc(saved)});
  }
  return page;
}

// One that there is belongs to the paste that is under way, and is gone before anybody has chosen a
// file for it.
std::expected<std::string, ResultError> save_clipboard_backup(const ClipboardBackups&,
                                                              std::optional<base::Uuid> /*id*/) {
  return std::unexpected(ResultError::NotFound);
}

std::string last_clipboard_restore_available(const ClipboardBackups& backups, base::Uuid /*id*/,
                                             records::Counter /*revision*/) {
  return backups.empty() ? "not_attempted" : "busy";
}
std::string restore_last_clipboard(const ClipboardBackups&, base::Uuid /*id*/,
                                   records::Counter /*revision*/) {
  return "not_attempted";
}

// Nobody issues tickets for selections.
std::expected<void, ResultError> own_selection_ticket() {
  return std::unexpected(ResultError::IntegrationUnavailable);
}

}  // namespace

void add_clipboard_commands(Commands& c) {
  Refusals saving = kCopies, restoring = kCopies;
  saving.arguments = "\"invalid_backup_request\"";
  restoring.arguments = "\"invalid_restore_request\"";
  c.add(saving, "list_clipboard_backups", From::Main, On::Pool, &list_clipboard_backups, "after");
  c.add(saving, "save_clipboard_backup", From::Main, On::Pool, &save_clipboard_backup, "id");
  c.add(restoring, "last_clipboard_restore_available", From::Main, On::Pool,
        &last_clipboard_restore_available, "id", "revision");
  c.add(restoring, "restore_last_clipboard", From::Main, On::Pool, &restore_last_clipboard, "id",
        "revision");
  c.add({.window = kCopies.window}, "own_selection_ticket", From::Main, On::Pool,
        &own_selection_ticket);
}

}  // namespace quillvox::commands
