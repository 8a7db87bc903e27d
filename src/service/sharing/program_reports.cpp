/*
 * Collects steps and their times into reports and sends them, oldest first, while the gate gives a
 * permission. `add` makes a report that carries the terms of that moment; `send` copies the one in
 * front, asks the service, and drops it by its id once it is settled. A report stays queued until
 * then, so an attempt that failed can be made again. The mutex guards the queue alone and is free
 * during a request, so `add` doesn't wait for the network.
 */
#include "service/sharing/program_reports.h"

#include <algorithm>

#include "base/product.h"

namespace quillvox::sharing {

using state::Step;

namespace {

constexpr Route kSend{"/v1/diagnostics/v2/submit", Route::Checks};
constexpr std::size_t kMostWaiting = 64, kMostSteps = 48;

// So that no time tells who it was.
std::uint32_t rounded(std::chrono::nanoseconds time) {
  // Times go up to the next of these: 120 ms becomes 200, exactly 100 stays 100, and whatever is
  // beyond 120000 becomes 120000.
  constexpr std::uint32_t kSteps[] = {10,   25,   50,   100,   200,   400,   800,
                                      1500, 3000, 5000, 10000, 30000, 60000, 120000};
  const auto* step = std::ranges::find_if(
      kSteps, [&](std::uint32_t most) { return time <= std::chrono::milliseconds(most); });
  return step == std::end(kSteps) ? kSteps[std::size(kSteps) - 1] : *step;
}

}  // namespace

struct ReportedStep {
  std::string code;
  std::optional<std::uint32_t> ms;
};
RECORD(ReportedStep, FIELD(code), FIELD(ms, Omit))

struct ProgramReport {
  Uuid id, consent;
  std::uint32_t version = 2;  // of this form
  std::string build;
  std::vector<ReportedStep> steps;
};
RECORD(ProgramReport, FIELD(id, "eventId"), FIELD(consent, "consentId"), FIELD(version),
       FIELD(build), FIELD(steps, "checks"))

struct ProgramReportTaken {
  bool accepted = false;
};
RECORD(ProgramReportTaken, FIELD(accepted))

bool ProgramReports::add(const state::Finished& dictation) {
  const auto permission = consent_.gate().now();
  // A dictation that ended under this permission but began before it is left out.
  const bool is_covered = permission && dictation.began >= permission->since;
  if (!is_covered || dictation.is_practice || dictation.steps.empty()) return false;
  queue(*permission, dictation.steps);
  return true;
}

bool ProgramReports::add(const Step& step) {
  const auto permission = consent_.gate().now();
  if (permission) queue(*permission, {step});
  return permission.has_value();
}

// What happened twice counts once, with the longer time.
void ProgramReports::queue(const Permission& permission, const std::vector<Step>& steps) {
  Report report{.id = Uuid::random(), .terms = permission.terms};
  for (const Step& step : steps) {
    const auto known = std::ranges::find(report.steps, step.name, &Step::name);
    if (known != report.steps.end()) {
      // A missing time is less than any other here, so a step that was measured once keeps its
      // measure.
      known->time = std::max(known->time, step.time);
    } else if (report.steps.size() < kMostSteps) {
      report.steps.push_back(step);
    }
  }
  std::lock_guard lock(mutex_);
  // With 64 waiting, the newcomer is let go and the older ones keep their places.
  if (waiting_.size() < kMostWaiting) waiting_.push_back(std::move(report));
}

bool ProgramReports::send() {
  const auto permission = consent_.gate().now();
  if (!permission) {
    drop({});
    return false;
  }
  const auto& [who, consent, policy] = permission->terms;
  bool is_confirmed = false;
  while (const auto report = next(permission->terms)) {
    // Asked once in each run, and not at all if nothing waits. If the permission was stopped
    // meanwhile the answer is false, so that nobody tries again for it.
    if (!is_confirmed && !consent_.confirm(*permission)) return permission->holds.may_continue();
    is_confirmed = true;
    ProgramReport content{
        .id = report->id, .consent = consent, .build = std::string(base::kVersion)};
    for (const Step& step : report->steps) {
      content.steps.push_back({std::string(step.name)});
      if (step.time) content.steps.back().ms = rounded(*step.time);
    }
    const auto taken =
        requests_.ask<ProgramReportTaken>(who, kSend, Body(content), permission->holds);
    if (!taken && taken.error() == Refusal::ChecksDenied) {
      drop({});
      (void)consent_.confirm(*permission);  // it may have come to an end
      return false;
    }
    // A report that the service calls invalid is through as well, or it would stay in front and
    // hold up those behind it.
    const bool is_through = taken ? taken->accepted : taken.error() == Refusal::ChecksInvalid;
    if (!is_through) return permission->holds.may_continue();
    drop(report->id);
  }
  return false;
}

// Those of earlier terms go.
std::optional<ProgramReports::Report> ProgramReports::next(const Terms& terms) {
  std::lock_guard lock(mutex_);
  std::erase_if(waiting_, [&](const Report& report) { return report.terms != terms; });
  return waiting_.empty() ? std::nullopt : std::optional(waiting_.front());
}

void ProgramReports::drop(const std::optional<Uuid>& report) {
  std::lock_guard lock(mutex_);
  std::erase_if(waiting_, [&](const Report& one) { return !report || one.id == *report; });
}

}  // namespace quillvox::sharing
