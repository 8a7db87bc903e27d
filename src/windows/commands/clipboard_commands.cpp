// The copy of the user's clipboard, which a paste keeps while a text stands in its place. Where the
// text was seen to arrive, the program gives it back by itself. No page asks for it.
#include "base/time.h"
#include "dictation/delivery/desk.h"
#include "windows/commands/all_commands.h"
#include "windows/commands/result_controls.h"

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

using delivery::BackupReturn;
using delivery::ClipboardBackups;
using results::ResultError;

ClipboardBackupPage list_clipboard_backups(const ClipboardBackups& backups,
                                           std::optional<base::Uuid> after) {
  ClipboardBackupPage page;
  if (after) return page;  // all of them stand on the first
  for (const auto& [id, saved] : backups.list()) {
    constexpr std::size_t kToTheSecond = sizeof "2026-12-31T23:59:59" - 1;
    page.entries.push_back({id.text(), base::format_utc(saved).substr(0, kToTheSecond) + 'Z'});
  }
  return page;
}

// It goes back where it was, and into no file.
std::expected<std::string, ResultError> save_clipboard_backup(const ClipboardBackups&,
                                                              std::optional<base::Uuid> /*id*/) {
  return std::unexpected(ResultError::NotFound);
}

std::string last_clipboard_restore_available(const ClipboardBackups& backups, ResultControls& all,
                                             base::Uuid id, records::Counter revision) {
  if (backups.empty()) return "not_attempted";
  return all.on_clipboard({id, revision.value}) ? "needs_recovery" : "busy";
}

// In place of this result's text.
std::string restore_last_clipboard(delivery::UsersDesk& desk, ResultControls& all, base::Uuid id,
                                   records::Counter revision) {
  if (!all.on_clipboard({id, revision.value})) return "not_attempted";
  const auto returned = desk.return_clipboard();
  if (!returned) return "not_attempted";
  switch (*returned) {
    case BackupReturn::Done:
      return "restored";
    case BackupReturn::ClipboardChanged:
      return "clipboard_changed";
    case BackupReturn::Unreadable:
      break;
  }
  return "needs_recovery";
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
