// The snapshot of everything that the pages draw. Its parts carry revisions, so that a page can
// drop what was overtaken on its way.
#pragma once

#include "base/records.h"
#include "dictation/job/recovery.h"
#include "dictation/results/text_replay.h"
#include "dictation/shortcut/desktop_access.h"
#include "dictation/shortcut/shortcut_status.h"
#include "dictation/state/dictation_view.h"
#include "dictation/state/microphone_test_view.h"
#include "dictation/state/result_view.h"
#include "service/account/account_view.h"
#include "speech/pack/preparation_view.h"
#include "store/settings/history_policy.h"
#include "store/settings/product_settings.h"

namespace quillvox::commands {

// ---- The parts of the snapshot ----

// An armed repetition of the last text.
struct ReplayIntent {
  base::Uuid intent_id;
  base::Uuid result_id;
  records::Counter result_revision;
  state::ResultVariant variant{};
  records::Counter expires_after_ms;  // 1 to 30000
};
RECORD(ReplayIntent, FIELD(intent_id, "intentId"), FIELD(result_id, "resultId"),
       FIELD(result_revision, "resultRevision"), FIELD(variant),
       FIELD(expires_after_ms, "expiresAfterMs"))
inline ReplayIntent intent_of(const results::ArmedText& armed) {
  return {.intent_id = armed.intent_id,
          .result_id = armed.result_id,
          .result_revision = {armed.revision},
          .variant = armed.variant,
          .expires_after_ms = {std::uint64_t(armed.time_left.count())}};
}

// The tray asked to open the last dictation; the result's two members are both there or both not.
struct TrayOpenLast {
  base::Uuid request_id;
  std::optional<base::Uuid> result_id;
  std::optional<records::Counter> revision;
};
RECORD(TrayOpenLast, FIELD(request_id, "requestId"), FIELD(result_id, "resultId"), FIELD(revision))

// ---- The snapshot ----

// The revisions of the parts that also travel alone. They follow from the parts.
struct DomainRevisions {
  records::Counter capture, access, microphone_test;
};
RECORD(DomainRevisions, FIELD(capture), FIELD(access), FIELD(microphone_test, "microphoneTest"))

struct Snapshot {
  static constexpr std::string_view event_name = "product-state";
  base::Uuid account_scope_id;
  std::optional<base::Uuid> draft_scope_id;
  records::Counter revision;         // set by the SnapshotOwner
  DomainRevisions domain_revisions;  // set by the SnapshotOwner
  std::optional<state::DictationView> capture;
  std::optional<account::AccountView> access;  // null: there is no service
  std::optional<state::MicrophoneTestView> microphone_test;
  settings::ProductSettings settings;
  settings::HistoryPolicy history_policy;
  std::optional<pack::PreparationView> preparation;
  std::optional<state::ResultView> last_result;
  std::optional<ReplayIntent> pending_replay;
  std::optional<TrayOpenLast> tray_open_last;
  std::vector<job::RecoveryEntry> recoveries;
  records::Counter pending_revision;  // of the recoveries
  shortcut::ShortcutStates shortcuts;
  std::optional<shortcut::DesktopAccess> desktop_access;  // where the desktop has a say in it
  bool editor_available = false;
  bool onboarding_complete = false;
  // None of these: what is selected is edited without a question
  // (dictation/job/selection_edit.cpp).
  bool selection_edit_available = false;
  std::optional<records::Value> selection_edit, proposal;
};
RECORD(Snapshot, FIELD(account_scope_id, "accountScopeId"),
       FIELD(draft_scope_id, "draftScopeId", Omit), FIELD(revision),
       FIELD(domain_revisions, "domainRevisions"), FIELD(capture), FIELD(access),
       FIELD(microphone_test, "microphoneTest"), FIELD(settings),
       FIELD(history_policy, "historyPolicy"), FIELD(preparation), FIELD(last_result, "lastResult"),
       FIELD(pending_replay, "pendingReplay"), FIELD(tray_open_last, "trayOpenLast"),
       FIELD(recoveries), FIELD(pending_revision, "pendingRevision"), FIELD(shortcuts),
       FIELD(desktop_access, "desktopAccess"), FIELD(editor_available, "editorAvailable"),
       FIELD(onboarding_complete, "onboardingComplete"),
       FIELD(selection_edit_available, "selectionEditAvailable"),
       FIELD(selection_edit, "selectionEdit"), FIELD(proposal))

}  // namespace quillvox::commands
