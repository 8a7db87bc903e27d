// Why an edit came to nothing. Its steps hand the reason on as it is.
#pragma once

#include <cstdint>

#include "base/budget.h"
#include "base/records.h"

namespace quillvox::editor {

enum class Failure : std::uint8_t {
  Cancelled,           // the dictation was cancelled, or the program ends
  CleanedToNothing,    // the text was nothing but hesitations
  DeadlinePassed,      //
  InstallInvalid,      // the model or its server isn't as the speech pack says
  IncompatibleServer,  // another server than the one that we know
  ServerLoading,       // it doesn't answer requests yet
  ServerCrashed,       //
  ServerUnavailable,   // it has ended, or can't be started
  GpuFailure,          //
  Unreachable,         // who answers there isn't our server
  TransportFailed,     // the connection broke
  Malformed,           // the answer can't be used
  OverLimit,           // a text is too long
  Refused,             // the edit could change what the speaker meant
  Inconsistent,        // parts of the text don't fit one another
  StorageFailed,       //
};
TEXTS(Failure, {Cancelled, "cancelled"}, {CleanedToNothing, "cleaned_to_nothing"},
      {DeadlinePassed, "deadline_passed"}, {InstallInvalid, "install_invalid"},
      {IncompatibleServer, "incompatible_server"}, {ServerLoading, "server_loading"},
      {ServerCrashed, "server_crashed"}, {ServerUnavailable, "server_unavailable"},
      {GpuFailure, "gpu_failure"}, {Unreachable, "unreachable"},
      {TransportFailed, "transport_failed"}, {Malformed, "malformed"}, {OverLimit, "over_limit"},
      {Refused, "refused"}, {Inconsistent, "inconsistent"}, {StorageFailed, "storage_failed"})

// What ended the budget; nothing while the work may go on.
inline std::optional<Failure> ended(const base::OperationBudget& budget) {
  switch (budget.status()) {
    case base::BudgetStatus::Stop:
      return Failure::Cancelled;
    case base::BudgetStatus::Expired:
      return Failure::DeadlinePassed;
    case base::BudgetStatus::Continue:
      break;
  }
  return {};
}

}  // namespace quillvox::editor
