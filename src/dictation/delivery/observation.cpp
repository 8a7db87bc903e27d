/*
 * Keeps the state that decides whether a delivery may go on: the first retirement, two flags that
 * can each be taken once, and the current focus. A delivery must pass claim_delivery and then
 * begin_dispatch; an empty answer lets it go on, any other names what stopped it. The retirement
 * and the flags change atomically, while the mutex guards the focus.
 */
#include "dictation/delivery/observation.h"

#include <array>

namespace quillvox::delivery {

PasteDiagnostic usual_diagnostic(OrdinaryFailure failure) {
  using enum PasteDiagnostic;
  // Indexed by the failure's value without a range check, so the entries must keep the order of
  // OrdinaryFailure.
  static constexpr std::array kUsual{Unqualified,       Busy,    Revoked,   Changed,     Unknown,
                                     ObservationFailed, Retired, Authority, AlreadyTaken};
  return kUsual[static_cast<std::size_t>(failure)];
}

void OrdinaryObservation::retire(OrdinaryFailure reason,
                                 std::optional<PasteDiagnostic> diagnostic) {
  Retirement none;
  // Succeeds only while nothing is recorded, so the first reason stays. Reason and diagnostic go
  // in together, and no reader sees one without the other.
  retirement_.compare_exchange_strong(
      none, {static_cast<std::uint8_t>(reason),
             static_cast<std::uint8_t>(diagnostic.value_or(usual_diagnostic(reason)))});
}

std::optional<OrdinaryFailure> OrdinaryObservation::retirement_reason() const {
  auto reason = retirement_.load().reason;
  if (reason == kNone) return {};
  return static_cast<OrdinaryFailure>(reason);
}

std::optional<PasteDiagnostic> OrdinaryObservation::diagnostic() const {
  auto diagnostic = retirement_.load().diagnostic;
  if (diagnostic == kNone) return {};
  return static_cast<PasteDiagnostic>(diagnostic);
}

std::optional<OrdinaryFailure> OrdinaryObservation::claim_delivery() {
  if (auto reason = retirement_reason()) return reason;
  // Of several callers, exchange lets one through. The check after it catches a retirement that
  // came in between; the claim stays taken even then.
  if (delivery_claimed_.exchange(true)) return OrdinaryFailure::AlreadyTaken;
  return retirement_reason();
}

std::optional<OrdinaryFailure> OrdinaryObservation::begin_dispatch() {
  if (!delivery_claimed_) return OrdinaryFailure::Authority;
  if (auto reason = retirement_reason()) return reason;
  if (dispatch_begun_.exchange(true)) return OrdinaryFailure::AlreadyTaken;
  return retirement_reason();
}

desktop::Focus OrdinaryObservation::focus() const {
  std::lock_guard lock(mutex_);
  return focus_;
}

std::optional<desktop::AccessibleElement> OrdinaryObservation::field() const {
  auto now = focus();
  if (now.kind != desktop::FocusKind::TextField) return {};
  // Moves out of the copy that focus() made, so the shared focus keeps its element.
  return std::move(now.element);
}

void OrdinaryObservation::set_focus(desktop::Focus focus) {
  std::lock_guard lock(mutex_);
  focus_ = std::move(focus);
}

}  // namespace quillvox::delivery
