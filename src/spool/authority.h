#pragma once

#include "spool/capture_spool.h"

namespace quillvox::spool {

// Asks for a job's record before the spool is touched, and again when the work is done: audio never
// goes to a job that has lost its recording in between.
class AuthorityGuard {
 public:
  AuthorityGuard(const CaptureAuthoritySource& source, const std::array<base::Uuid, 2>& capture_key,
                 const CaptureToken& token, bool reading)
      : source_(source), reading_(reading), record_(need(source(token, reading))) {
    const JobCaptureIdentity& job = record_.identity;
    require(job.capture_key == capture_key && job.token == token && is_valid(job) &&
                !(record_.extra_id && record_.extra_id->is_nil()),
            SpoolError::IdentityMismatch);
  }

  static bool is_valid(const JobCaptureIdentity& job) {
    return !job.capture_key[0].is_nil() && !job.capture_key[1].is_nil() &&
           !job.token.operation_id.is_nil() && !job.holder_id.is_nil();
  }

  const CaptureAuthority& record() const { return record_; }
  void recheck() const {
    require(need(source_(record_.identity.token, reading_)) == record_,
            SpoolError::IdentityMismatch);
  }

 private:
  const CaptureAuthoritySource& source_;
  bool reading_;
  CaptureAuthority record_;
};

}  // namespace quillvox::spool
