// The icon's plain menu, which opens with the keyboard.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "windows/commands/tray_controls.h"
#include "windows/tray/tray_icon.h"

namespace quillvox::windows {

// What can be chosen there, as it is now.
struct TrayChoices {
  std::vector<std::pair<std::string, std::string>> models;  // identifiers and names
  std::string model;                                        // the one that dictates
  bool files_in_work = false;                               // the model can't change now
  bool model_loaded = false;

  std::vector<std::string> spoken, others;  // languages that it knows
  std::string language;                     // or "auto"
};

struct TrayMenu {
  std::string language;                     // of the interface
  std::optional<std::string_view> problem;  // the key of its text
  enum class Doing : std::uint8_t { Nothing, Recording, Transcribing } doing = Doing::Nothing;
  std::string job;  // while it does something
  TrayChoices choices;

  std::function<void(commands::TrayAction)> act;
  std::function<void(std::string id)> choose_model;
  std::function<void()> unload_model;

  std::vector<MenuItem> items() const;
};

}  // namespace quillvox::windows
