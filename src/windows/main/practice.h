// The practice at the end of the setup: the page says where the field stands, and the dictation
// brings the text.
#pragma once

#include <atomic>
#include <memory>
#include <optional>

#include "dictation/job/dictation_control.h"
#include "dictation/results/delivery_ledger.h"
#include "windows/commands/events.h"
#include "windows/commands/practice_controls.h"
#include "windows/main/main_window.h"
#include "windows/main/practice_field.h"

namespace quillvox::windows {

// Built and destroyed on the main thread, which the commands wait for.
class Practice final : public commands::PracticeControls {
 public:
  // Without a dictation control nothing can be dictated.
  Practice(windows::MainWindow& window, job::DictationControl* dictation, commands::Events events)
      : window_(window), dictation_(dictation), events_(std::move(events)) {}

  // Any thread: each new state of the dictation.
  void follow(const state::DictationView& view);
  // Main thread. Puts the text where the dictation began, if nothing has changed there since.
  results::OwnedDeliveryOutcome insert(const base::Uuid& context, std::string_view text,
                                       const delivery::Seams& seams = {});

  Result<base::Uuid> open() override;
  Result<void> close(const base::Uuid& context) override;
  Result<records::Counter> placement(const base::Uuid& context) override;
  Result<void> place(const base::Uuid& context, const commands::PracticeLayout& layout) override;
  Result<bool> show_example(const base::Uuid& context, bool english) override;
  Result<void> enter(const base::Uuid& context, bool backwards) override;
  Result<recordings::DictationId> dictate(const base::Uuid& context,
                                          state::DictationStyle style) override;
  Result<void> join(const base::Uuid& context) override;

 private:
  struct Field {
    base::Uuid context;
    std::unique_ptr<windows::PracticeField> shown;
    std::uint64_t placement = 1;
    std::uint64_t sequence = 0;                             // of the last layout
    bool is_placed = false;                                 // at least once
    std::optional<windows::PracticeField::Content> before;  // the dictation
    delivery::OpenLines open = {};
  };
  // On the main thread, with the field of that name. Superseded: there is no such field.
  template <class T>
  Result<T> with(const base::Uuid& context, std::function<Result<T>(Field&)> act);

  windows::MainWindow& window_;
  job::DictationControl* const dictation_;
  const commands::Events events_;
  std::atomic<bool> is_arriving_ = false;  // a text, into the field
  std::optional<Field> field_;             // main thread only
};

}  // namespace quillvox::windows
