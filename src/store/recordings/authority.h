// Makes sure that audio goes to the dictation that it belongs to.
#pragma once

#include "store/recordings/recording_files.h"

namespace quillvox::recordings {

// Asks for a job's record before its files are touched, and again when the work is done: audio
// never goes to a job that has lost its recording in between.
class AuthorityGuard {
 public:
  AuthorityGuard(const JobRecords& source, const std::array<base::Uuid, 2>& capture_key,
                 const DictationId& dictation, bool reading)
      : source_(source), reading_(reading), record_(need(source(dictation, reading))) {
    const RecordingIdentity& job = record_.identity;
    const auto is_nil = [](const std::optional<base::Uuid>& id) { return id && id->is_nil(); };
    const auto& selection = record_.selection;
    base::require(job.capture_key == capture_key && job.dictation == dictation && is_valid(job) &&
                      !is_nil(record_.extra_id),
                  RecordingError::IdentityMismatch);
    base::require(
        !selection || (!selection->source_id.is_nil() && selection->length > 0 &&
                       !is_nil(selection->source_operation) && !is_nil(selection->result_id)),
        RecordingError::IdentityMismatch);
  }

  static bool is_valid(const RecordingIdentity& job) {
    return !job.capture_key[0].is_nil() && !job.capture_key[1].is_nil() &&
           !job.dictation.id.is_nil() && !job.holder_id.is_nil();
  }

  const JobRecord& record() const { return record_; }
  void recheck() const {
    base::require(need(source_(record_.identity.dictation, reading_)) == record_,
                  RecordingError::IdentityMismatch);
  }

 private:
  const JobRecords& source_;
  bool reading_;
  JobRecord record_;
};

}  // namespace quillvox::recordings
