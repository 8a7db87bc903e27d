// The journal of a dictation's recognition: one record in the profile for each segment, written
// before the next segment is recognised. The final text is put together from these records alone,
// and pinned beside them; the results take no other text for a dictation.
//
// `segment_worker` counts the records, `segment_checkpoint` holds them, `segment_snapshot` what
// they were made with, and `segment_complete` names the final text. What these rows hold is sealed
// for the user, with the label "quillvox/segment-journal/v1" and, as context, the operation and the
// row's name or number. Inside are the JSON objects of segment_journal.cpp.
#pragma once

#include "speech/recognition/recognition.h"
#include "store/profile/access_store.h"
#include "store/texts/text_artifact.h"

namespace quillvox::recognition {

// Used by the thread of one job. Each call is a transaction, refused (Stale) when the job was
// cancelled, handed to the user or decided meanwhile.
class SegmentJournal {
 public:
  SegmentJournal(profile::AccessStore& store, const profile::Identity& who,
                 const recordings::DictationId& job)
      : store_(store), who_(who), job_(job) {}

  // The next segment, which begins where the last one ended. The first one begins the journal.
  std::expected<void, RecognitionError> append(const AsrModel& model, const Segment& segment);
  // The text of all segments. Integrity: they don't belong together.
  std::expected<std::string, RecognitionError> read_text();
  // Whether the recording was recognised up to there, and there are no words in it.
  bool is_wordless(std::uint64_t end);

  // Inside an operation of the store: pins the stored text. No segment follows.
  void complete(base::Sqlite& db, const texts::TextArtifactDescriptor& text) const;
  // The same for a text whose journal is lost: nothing is left to be recognised.
  void adopt(base::Sqlite& db, const texts::TextArtifactDescriptor& text) const;

 private:
  struct Heard {
    std::string text;
    std::uint64_t end = 0;  // samples
  };
  std::expected<Heard, RecognitionError> read_all();
  std::string context(std::string_view row) const;
  base::Bytes seal(std::string_view row, const std::string& content) const;
  std::optional<Segment> open(std::uint64_t index, base::ByteView payload) const;
  bool may_write(base::Sqlite& db) const;

  profile::AccessStore& store_;
  const profile::Identity who_;
  const recordings::DictationId job_;
};

}  // namespace quillvox::recognition
