#pragma once

namespace quillvox::shell {

// What a build offers. Each executable links its own definition of `features`; all else is the
// same.
struct Features {
  bool tool_commands_restricted;
  bool tool_commands_enabled;
  bool tool_commands_available() const {
    return !tool_commands_restricted || tool_commands_enabled;
  }
};
extern const Features features;

}  // namespace quillvox::shell
