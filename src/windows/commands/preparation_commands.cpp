// The speech model: how it comes.
#include <algorithm>
#include <cctype>
#include <memory>

#include "speech/fetching/preparation.h"
#include "system/desktop/clipboard.h"
#include "windows/commands/all_commands.h"
#include "windows/commands/snapshot_owner.h"

namespace quillvox::commands {
namespace {

using fetching::Preparation;
using pack::PreparationError;
using pack::PreparationView;

// Lets the pages steer how the speech model's pack is prepared, and gives support a line about it.
// There are two groups: the first four commands return the Answer of Preparation, refusals
// included, while most of the others return the view as it stands afterwards. Both work on the
// same Preparation object, so a step taken through one group shows in the view that the other
// returns.
constexpr Refusals kWishes{.service = "\"pack_unprovisioned\"", .crash = "\"storage\""};
// The values are JSON texts, hence the quotes inside the quotes. The two constants differ only in
// the answer for `service`.
constexpr Refusals kPreparation{.service = "\"access\"", .crash = "\"storage\""};

Preparation::Answer start_preparation(Preparation& preparation) {
  return preparation.start();
}
Preparation::Answer pause_preparation(Preparation& preparation, std::string id) {
  return preparation.pause(id);
}
Preparation::Answer resume_preparation(Preparation& preparation, std::string id) {
  return preparation.resume(id);
}
Preparation::Answer confirm_download(Preparation& preparation, std::string id,
                                     std::string revision) {
  return preparation.confirm(id, revision);
}

// No page of ours calls the following ones. What comes of them is told as "preparation-state".

PreparationView preparation_snapshot(Preparation& preparation) {
  return preparation.view().value();
}

std::expected<PreparationView, PreparationError> prepare_product(
    Preparation& preparation, SnapshotOwner& owner,
    std::optional<std::string> expected_account_scope) {
  // Without an expected scope nothing is compared, and the preparation starts for whichever
  // account is there.
  if (expected_account_scope) {
    const auto now = owner.build();
    // A snapshot that can't be built counts like one of another account: nothing is started.
    if (!now || now->account_scope_id.text() != *expected_account_scope) {
      return std::unexpected(PreparationError::Access);
    }
  }
  (void)preparation.start();  // a refusal leaves the view as it is
  return preparation.view().value();
}

PreparationView confirm_preparation(Preparation& preparation, std::string id,
                                    std::string revision) {
  (void)preparation.confirm(id, revision);
  // The answer of confirm() is dropped, so a refusal shows only in the view that comes back.
  return preparation.view().value();
}

PreparationView cancel_preparation(Preparation& preparation, std::string id) {
  return preparation.cancel(id);
}

// "awaiting_confirmation": "AwaitingConfirmation"
std::string camel_case(std::string_view name) {
  std::string result;
  // True at the start and after each underscore, which is itself left out. In
  // "awaiting_confirmation" the first a becomes A, the underscore vanishes and the c after it
  // becomes C.
  bool begins = true;
  for (const char c : name) {
    if (c != '_') result += begins ? char(std::toupper(c)) : c;
    begins = c == '_';
  }
  return result;
}

// One line for support, onto the clipboard.
std::expected<void, PreparationError> copy_preparation_diagnostic(Preparation& preparation,
                                                                  desktop::Clipboard& clipboard,
                                                                  std::string id) {
  // One copy of the view serves the whole function, so the id that is checked belongs to the
  // phase, revision and code that are written.
  const PreparationView now = preparation.view().value();
  if (now.id.text() != id) return std::unexpected(PreparationError::Stale);
  // Gives, for example, "pack phase=AwaitingConfirmation revision=3 code=none". "none" stands
  // where the view has no error code.
  const std::string line = "pack phase=" + camel_case(records::name_of(now.phase)) +
                           " revision=" + std::to_string(now.revision.value) +
                           " code=" + now.error_code.value_or("none");
  const auto content =
      std::make_shared<const desktop::ClipboardContent>(desktop::lasting_text(line));
  const auto before = clipboard.stamp();
  // replace() needs the stamp taken just before. A missing stamp and a failed replacement both end
  // as Storage.
  if (before && clipboard.replace(*before, content)) return {};
  return std::unexpected(PreparationError::Storage);
}

}  // namespace

void add_preparation_commands(Commands& c) {
  c.add(kWishes, "start_preparation_v7", From::Main, On::Pool, &start_preparation);
  c.add(kWishes, "pause_preparation", From::Main, On::Pool, &pause_preparation, "id");
  c.add(kWishes, "resume_preparation", From::Main, On::Pool, &resume_preparation, "id");
  c.add(kWishes, "confirm_download_v7", From::Main, On::Pool, &confirm_download, "id", "revision");

  // From here on the commands are open to From::Pages instead of From::Main, and they refuse with
  // kPreparation.
  c.add(kPreparation, "preparation_snapshot", From::Pages, On::Pool, &preparation_snapshot);
  c.add(kPreparation, "prepare_product", From::Pages, On::Pool, &prepare_product,
        "expectedAccountScopeId");
  c.add(kPreparation, "confirm_preparation", From::Pages, On::Pool, &confirm_preparation, "id",
        "revision");
  c.add(kPreparation, "cancel_preparation", From::Pages, On::Pool, &cancel_preparation, "id");
  c.add(kPreparation, "copy_preparation_diagnostic", From::Pages, On::Pool,
        &copy_preparation_diagnostic, "id");
}

}  // namespace quillvox::commands
