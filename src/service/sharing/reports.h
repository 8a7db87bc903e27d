// Reports on single dictations that were recognised wrongly. The user sends each by hand, having
// seen and heard what goes: the texts as they were dictated, whatever was written into them since.
//
// The profile keeps a row for each (history_feedback), so that the history can show it and the user
// can have it deleted. What the service says of its reports overrules these rows.
//
// A dictation may also be the local user's, who has signed in since.
#pragma once

#include <mutex>

#include "dictation/history/history.h"
#include "dictation/history/kept_recordings.h"
#include "service/sharing/requests.h"

namespace quillvox::sharing {

struct ReportPreview {
  std::string original, ready;
  bool reported = false;
  bool deleted = false;  // by the user, or its time is over
  std::optional<std::string> expires_at;
  std::optional<std::string> number;  // by which people call it
};
RECORD(ReportPreview, FIELD(original), FIELD(ready), FIELD(reported), FIELD(deleted),
       FIELD(expires_at, "expiresAt"), FIELD(number, "displayNumber"))

struct SentReport {
  bool was_known = false;  // the service keeps an earlier one
  std::string number;
  std::optional<bool> has_audio;
};
RECORD(SentReport, FIELD(was_known, "alreadyReported"), FIELD(number, "displayNumber"),
       FIELD(has_audio, "hasAudio"))

struct ListedReport {
  Uuid operation_id;
  records::Counter revision;  // of the dictation's text; 0: it needn't be there
  std::string expires_at;
  std::string number;
  // Only of those that the service has told of:
  std::optional<Uuid> report_id;
  std::optional<std::string> submitted_at;
  std::optional<bool> has_audio;
};
RECORD(ListedReport, FIELD(operation_id, "id"), FIELD(revision), FIELD(expires_at, "expiresAt"),
       FIELD(number, "displayNumber"), FIELD(report_id, "reportId", Omit),
       FIELD(submitted_at, "submittedAt", Omit), FIELD(has_audio, "hasAudio", Omit))

struct ReportList {
  std::vector<ListedReport> reports;
  bool offline = false;  // only what this computer knows
};
RECORD(ReportList, FIELD(reports), FIELD(offline))

struct Receipt;
struct ReceiptPage;
struct ReceiptsAfter;
struct ReportRow;

// A dictation as the user saw it.
struct Dictation {
  Uuid id;
  std::uint64_t revision = 0;
};

// What the user wants to send of it.
struct Report {
  Dictation dictation;
  std::string correction;  // empty: none
  bool with_recording = false;
};

// Any thread may call it but the GTK thread. While one of these asks the service, the next one is
// refused (Busy).
class Reports {
 public:
  // All must outlive it.
  Reports(const Requests& requests, profile::AccessStore& store, history::History& history,
          results::ResultRepository& results, history::KeptRecordings& recordings)
      : requests_(requests),
        store_(store),
        history_(history),
        results_(results),
        recordings_(recordings) {}

  Or<ReportPreview> preview(const Dictation& dictation);
  Or<SentReport> send(const Report& report);
  Or<ReportList> list();
  // With its own number, if the list told it: then the dictation needn't be there any more.
  Or<> remove(const Dictation& dictation, const std::optional<Uuid>& report_id);

 private:
  Or<Identity> reader();
  Or<std::optional<ReportRow>> find(const Identity& who, const Dictation& dictation);
  Or<SentReport> submit(const Identity& who, const Report& report);
  Or<ReceiptPage> receipts(const Identity& who, const ReceiptsAfter& question) const;
  Or<std::vector<Receipt>> all_receipts(const Identity& who) const;
  Or<std::optional<SentReport>> find_at_service(const Identity& who, const Uuid& dictation);
  Or<> record(const Identity& who, const Receipt& receipt);
  Or<> compare(const Identity& who, const std::vector<Receipt>& receipts);
  Or<ReportList> list_offline(const Identity& who);

  const Requests& requests_;
  profile::AccessStore& store_;
  history::History& history_;
  results::ResultRepository& results_;
  history::KeptRecordings& recordings_;
  std::mutex one_;  // at a time
};

}  // namespace quillvox::sharing
