// Tells the makers how the program runs, as long as the user's consent holds: names of steps and
// rounded times, in one report for each dictation. They wait in memory alone.
#pragma once

#include <deque>

#include "dictation/state/finished.h"
#include "service/sharing/consent.h"

namespace quillvox::sharing {

// Any thread may call it; only `send` waits for anything.
class ProgramReports {
 public:
  // Both outlive this.
  ProgramReports(Consent& consent, const Requests& requests)
      : consent_(consent), requests_(requests) {}

  // Answers whether it is to be sent.
  bool add(const state::Finished& dictation);
  // What isn't part of a dictation, such as how a speech pack came.
  bool add(const state::Step& step);

  // Sends what waits. Answers whether something is left, for which it is too early.
  bool send();

 private:
  struct Report {
    Uuid id;
    Terms terms;
    std::vector<state::Step> steps;
  };
  void queue(const Permission& permission, const std::vector<state::Step>& steps);
  std::optional<Report> next(const Terms& terms);
  void drop(const std::optional<Uuid>& report);

  Consent& consent_;
  const Requests& requests_;
  std::mutex mutex_;
  std::deque<Report> waiting_;
};

}  // namespace quillvox::sharing
