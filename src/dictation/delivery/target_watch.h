// What became of the window that a dictation is meant for. Its words may only go there while it is
// the same window, with the focus in the same place, all the time from the key press to the paste.
#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <optional>

#include "base/uuid.h"
#include "system/desktop/accessibility.h"
#include "system/desktop/active_window.h"

namespace quillvox::delivery {

// The window in front and the place in it that gets the keys.
using TargetWindow = desktop::ActiveWindow;

// Why a text can't go into its target. Diagnostic reports send these numbers.
enum class PasteFailure : std::uint8_t {
  Unqualified = 0,        // no text can be pasted there
  Busy = 1,               // somebody else holds what the step needs; may be tried again
  Revoked = 2,            // something happened to the target meanwhile, or the job was cancelled
  Changed = 3,            // it is not the same target any more
  Unknown = 4,            // there is no telling which window has the focus
  ObservationFailed = 5,  // the X server doesn't answer
  Retired = 6,            // the observation had ended
  Authority = 7,          // the job may not deliver
  AlreadyTaken = 8,       // the text was delivered before
};

// What exactly happened, for diagnostic reports. They send these numbers, which other programs know
// by their names "paste_..."; the ones that can't happen here are left out.
enum class PasteDiagnostic : std::uint8_t {
  AlreadyTaken = 1,
  AnchorMismatch = 2,
  Authority = 7,
  BackupCapacity = 9,
  BackupFormat = 10,
  BackupIntegrity = 11,
  BackupProtection = 13,
  BackupStorage = 14,
  Busy = 16,
  Changed = 18,
  ClipboardReplaced = 25,
  ClipboardRestored = 26,
  Confirmed = 29,
  DispatchIncomplete = 38,
  ElementChanged = 41,
  Environment = 43,  // the session is locked, another one is in front, or nobody may type there
  EventDestroy = 45,
  EventFocus = 46,
  EventForeground = 47,
  EventHide = 48,
  EventState = 54,
  EventTextSelection = 55,
  EventValue = 56,
  FieldNotWritable = 66,
  InventoryFailed = 73,
  KeysDown = 75,
  ObservationFailed = 83,
  OutgoingInvalid = 85,
  ReadFailed = 102,
  RestoreChanged = 105,
  RestoreFailed = 106,
  RestoreSkipped = 107,
  Retired = 110,
  Revoked = 112,
  Sent = 115,
  SnapshotChanged = 118,
  SnapshotInvalid = 119,
  Unknown = 125,
  Unqualified = 126,
  ViaClipboard = 129,
  ViaEdit = 130,
  ViaUnicode = 132,
  WindowUnavailable = 135,
};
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
