/*
 * Keeps the state of one delivery, which moves only forwards: claimed, then dispatched, and at any
 * moment retired for good. Retirement and the two steps are atomics, so observing threads and the
 * paste needn't wait for each other; only the focus has a mutex.
 */
#include "dictation/delivery/target_watch.h"

#include <array>

namespace quillvox::delivery {

PasteDiagnostic usual_diagnostic(PasteFailure failure) {
  using enum PasteDiagnostic;
  // Indexed by the failure's number, so the order must follow PasteFailure: Changed is 3 and finds
  // the fourth entry.
  static constexpr std::array kUsual{Unqualified,       Busy,    Revoked,   Changed,     Unknown,
                                     ObservationFailed, Retired, Authority, AlreadyTaken};
  return kUsual[static_cast<std::size_t>(failure)];
}

void TargetWatch::retire(PasteFailure reason, std::optional<PasteDiagnostic> diagnostic) {
  Retirement none;
  // Succeeds only while nothing is stored. Reason and diagnostic go in as one value, so no reader
  // sees a mixed pair.
  retirement_.compare_exchange_strong(
      none, {static_cast<std::uint8_t>(reason),
             static_cast<std::uint8_t>(diagnostic.value_or(usual_diagnostic(reason)))});
}

std::optional<PasteFailure> TargetWatch::retirement_reason() const {
  auto reason = retirement_.load().reason;
  if (reason == kNone) return {};
  return static_cast<PasteFailure>(reason);
}

std::optional<PasteDiagnostic> TargetWatch::diagnostic() const {
  auto diagnostic = retirement_.load().diagnostic;
  if (diagnostic == kNone) return {};
  return static_cast<PasteDiagnostic>(diagnostic);
}

std::optional<PasteFailure> TargetWatch::claim_delivery() {
  if (auto reason = retirement_reason()) return reason;
  if (delivery_claimed_.exchange(true)) return PasteFailure::AlreadyTaken;
  // Looked at again, as the watch may have been retired since the first look. The claim stays used
  // even then.
  return retirement_reason();
}

std::optional<PasteFailure> TargetWatch::begin_dispatch() {
  // The dispatch needs an earlier claim.
  if (!delivery_claimed_) return PasteFailure::Authority;
  if (auto reason = retirement_reason()) return reason;
  if (dispatch_begun_.exchange(true)) return PasteFailure::AlreadyTaken;
  return retirement_reason();
}

desktop::Focus TargetWatch::focus() const {
  std::lock_guard lock(mutex_);
  return focus_;
}

std::optional<desktop::AccessibleElement> TargetWatch::field() const {
  auto now = focus();
  if (now.kind != desktop::FocusKind::TextField) return {};
  return std::move(now.element);
}

void TargetWatch::set_focus(desktop::Focus focus) {
  std::lock_guard lock(mutex_);
  focus_ = std::move(focus);
}

}  // namespace quillvox::delivery
