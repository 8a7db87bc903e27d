// Inserts a stored text once more, into the window that the user works in now.
#pragma once

#include <mutex>
#include <optional>

#include "dictation/delivery/desk.h"
#include "dictation/results/result_repository.h"
#include "dictation/state/listener.h"

namespace quillvox::results {

// A text that the user chose in the main window, to go wherever they ask for it next.
struct ArmedText {
  base::Uuid intent_id, result_id;
  std::uint64_t revision = 0;
  state::ResultVariant variant{};
  std::chrono::milliseconds time_left{0};
};

// Any thread may call it but the GTK thread.
class TextReplay final : public state::Listener {
 public:
  // All must outlive it.
  TextReplay(ResultRepository& results, delivery::Desk& desk,
             const base::Clock& clock = base::Clock::system())
      : results_(results), desk_(desk), clock_(clock) {}

  // For 30 seconds; in place of one that was armed before.
  std::expected<ArmedText, ResultError> arm(const base::Uuid& result_id, std::uint64_t revision,
                                            state::ResultVariant variant);
  void cancel(const base::Uuid& intent_id);  // nothing happens if another one is armed by now
  void disarm();
  void begun(const recordings::DictationId&) override { disarm(); }  // they want something new
  std::optional<ArmedText> armed() const;

  // The armed text, or else the last dictation's. Nothing when there is none, or when a window of
  // ours is in front: the armed one then stays.
  std::optional<delivery::PasteResult> insert();

 private:
  struct Armed {
    ArmedText text;
    base::MonotonicTime deadline;
  };
  std::optional<ArmedText> take_armed();
  std::optional<ArmedText> last_text();

  ResultRepository& results_;
  delivery::Desk& desk_;
  const base::Clock& clock_;
  mutable std::mutex mutex_;
  std::optional<Armed> armed_;
};

}  // namespace quillvox::results
