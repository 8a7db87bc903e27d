// The mouse button that stands in for the dictation key, as the user chooses it.
#pragma once

#include <cstdint>
#include <expected>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "base/budget.h"
#include "store/settings/settings_store.h"
#include "system/keys/gate.h"

namespace quillvox::shortcut {

// Any thread may call it but the GTK thread.
class MouseButton {
 public:
  // `change` is held while any of the keys is changed. All of these must outlive it.
  MouseButton(settings::SettingsStore& settings, std::mutex& change,
              std::function<bool()> page_is_in_front)
      : settings_(settings), change_(change), page_is_in_front_(std::move(page_is_in_front)) {}

  // The dictation key that it stands in for from now on; null: there is none.
  void stand_in_for(std::shared_ptr<keys::PhysicalGate> key);

  // "middle", "back" or "forward"; nothing: no button does. The errors are codes for the pages.
  using Name = std::optional<std::string>;
  Name name() const;
  std::expected<Name, std::string> choose(const Name& name);

  // Waits until the user presses one in the main window, or the capture with this number, which is
  // a new one each time, is cancelled.
  std::expected<std::string, std::string> capture(std::uint32_t session);
  void cancel_capture(std::uint32_t session);
  void cancel_captures();

 private:
  void use();

  settings::SettingsStore& settings_;
  std::mutex& change_;
  const std::function<bool()> page_is_in_front_;

  std::mutex mutex_;
  std::shared_ptr<keys::PhysicalGate> key_;
  std::map<std::uint32_t, base::OperationBudget> captures_;  // that wait
  std::optional<std::uint32_t> cancelled_;                   // before it had begun
};

}  // namespace quillvox::shortcut
