// Saves the clipboard while the user still speaks: large copies take their program seconds to hand
// out. Any thread may call it.
#pragma once

#include <future>
#include <memory>
#include <mutex>
#include <optional>

#include "base/budget.h"
#include "base/thread.h"
#include "dictation/delivery/target_watch.h"
#include "system/desktop/clipboard.h"

namespace quillvox::delivery {

class EarlyCopy {
 public:
  // It must outlive this.
  explicit EarlyCopy(desktop::Clipboard& clipboard) : clipboard_(clipboard) {}

  void begin(const std::shared_ptr<TargetWatch>& dictation);  // waits for nothing
  // What was saved during this dictation; waits a second at most.
  std::optional<desktop::ClipboardSnapshot> take(const TargetWatch& dictation);
  void stop();

 private:
  struct Copy {
    base::Uuid dictation_id;
    base::OperationBudget waiting;  // for the dictation to be meant
    std::future<std::optional<desktop::ClipboardSnapshot>> content;
  };

  desktop::Clipboard& clipboard_;
  std::mutex mutex_;
  std::optional<Copy> last_;
  base::TaskPool pool_{1, "save-clipboard"};
};

}  // namespace quillvox::delivery
