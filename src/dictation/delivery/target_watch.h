// What became of the window that a dictation is meant for. Its words may only go there while it is
// the same window, with the focus in the same place, all the time from the key press to the paste.
#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <optional>

#include "base/records.h"
#include "system/desktop/accessibility.h"
#include "system/desktop/active_window.h"

namespace quillvox::delivery {

// The window in front and the place in it that gets the keys.
using TargetWindow = desktop::ActiveWindow;

// Why a text can't go into its target.
enum class PasteFailure : std::uint8_t {
  Unqualified,        // no text can be pasted there
  Busy,               // somebody else holds what the step needs; may be tried again
  Revoked,            // something happened to the target meanwhile, or the job was cancelled
  Changed,            // it is not the same target any more
  Unknown,            // there is no telling which window has the focus
  ObservationFailed,  // the X server doesn't answer
  Retired,            // the watch had ended
  Authority,          // the job may not deliver
  AlreadyTaken,       // the text was delivered before
};
// As reports on the program name them.
TEXTS(PasteFailure, {Unqualified, "unqualified"}, {Busy, "busy"}, {Revoked, "revoked"},
      {Changed, "changed"}, {Unknown, "unavailable"}, {ObservationFailed, "unavailable"},
      {Retired, "revoked"}, {Authority, "rejected"}, {AlreadyTaken, "rejected"})

// What exactly happened.
enum class PasteDiagnostic : std::uint8_t {
  AlreadyTaken,
  AnchorMismatch,
  Authority,
  BackupCapacity,
  BackupFormat,
  BackupIntegrity,
  BackupProtection,
  BackupStorage,
  Busy,
  Changed,
  ClipboardReplaced,
  ClipboardRestored,
  Confirmed,
  DispatchIncomplete,
  ElementChanged,
  Environment,  // the session is locked, another one is in front, or nobody may type there
  EventDestroy,
  EventFocus,
  EventForeground,
  EventHide,
  EventState,
  EventTextSelection,
  EventValue,
  FieldNotWritable,
  KeysDown,
  ObservationFailed,
  OutgoingInvalid,
  ReadFailed,
  RestoreChanged,
  RestoreFailed,
  RestoreSkipped,
  Retired,
  Revoked,
  Sent,
  SnapshotChanged,
  SnapshotInvalid,
  Unknown,
  Unqualified,
  ViaClipboard,
  ViaEdit,
  ViaUnicode,
  WindowUnavailable,
};
TEXTS(PasteDiagnostic, {AlreadyTaken, "paste_already_taken"},
      {AnchorMismatch, "paste_anchor_mismatch"}, {Authority, "paste_authority"},
      {BackupCapacity, "paste_backup_capacity"}, {BackupFormat, "paste_backup_format"},
      {BackupIntegrity, "paste_backup_integrity"}, {BackupProtection, "paste_backup_protection"},
      {BackupStorage, "paste_backup_storage"}, {Busy, "paste_busy"}, {Changed, "paste_changed"},
      {ClipboardReplaced, "paste_clipboard_replaced"},
      {ClipboardRestored, "paste_clipboard_restored"}, {Confirmed, "paste_confirmed"},
      {DispatchIncomplete, "paste_dispatch_incomplete"}, {ElementChanged, "paste_element_changed"},
      {Environment, "paste_environment"}, {EventDestroy, "paste_event_destroy"},
      {EventFocus, "paste_event_focus"}, {EventForeground, "paste_event_foreground"},
      {EventHide, "paste_event_hide"}, {EventState, "paste_event_state"},
      {EventTextSelection, "paste_event_text_selection"}, {EventValue, "paste_event_value"},
      {FieldNotWritable, "paste_field_not_writable"}, {KeysDown, "paste_keys_down"},
      {ObservationFailed, "paste_observation_failed"}, {OutgoingInvalid, "paste_outgoing_invalid"},
      {ReadFailed, "paste_read_failed"}, {RestoreChanged, "paste_restore_changed"},
      {RestoreFailed, "paste_restore_failed"}, {RestoreSkipped, "paste_restore_skipped"},
      {Retired, "paste_retired"}, {Revoked, "paste_revoked"}, {Sent, "paste_sent"},
      {SnapshotChanged, "paste_snapshot_changed"}, {SnapshotInvalid, "paste_snapshot_invalid"},
      {Unknown, "paste_unknown"}, {Unqualified, "paste_unqualified"},
      {ViaClipboard, "paste_via_clipboard"}, {ViaEdit, "paste_via_edit"},
      {ViaUnicode, "paste_via_unicode"}, {WindowUnavailable, "paste_window_unavailable"})
PasteDiagnostic usual_diagnostic(PasteFailure failure);

// Made by TargetObserver::observe and shared by all who take part in the delivery. Any thread may
// call it. The first reason stays, with its diagnostic; later ones are ignored.
class TargetWatch {
 public:
  explicit TargetWatch(const TargetWindow& target_window) : target(target_window) {}

  const base::Uuid id = base::Uuid::random();
  const TargetWindow target;

  // From now on nothing is delivered: the text waits for copying by hand. Call it with Revoked when
  // the dictation is cancelled.
  void retire(PasteFailure reason, std::optional<PasteDiagnostic> diagnostic = {});
  std::optional<PasteFailure> retirement_reason() const;  // nothing: all is well
  std::optional<PasteDiagnostic> diagnostic() const;

  // The steps that happen once. Both answer nothing when the caller may go on. The coordinator
  // claims the delivery when it authorises it; the paste begins the dispatch.
  std::optional<PasteFailure> claim_delivery();
  std::optional<PasteFailure> begin_dispatch();

  // The part with the focus, once it was found. Many programs tell of none.
  desktop::Focus focus() const;
  std::optional<desktop::AccessibleElement> field() const;  // if it is a text field
  void set_focus(desktop::Focus focus);

 private:
  static constexpr std::uint8_t kNone = 255;
  struct Retirement {
    std::uint8_t reason = kNone, diagnostic = kNone;
  };
  std::atomic<Retirement> retirement_ = Retirement{};
  std::atomic<bool> delivery_claimed_ = false, dispatch_begun_ = false;
  mutable std::mutex mutex_;
  desktop::Focus focus_;
};

}  // namespace quillvox::delivery
