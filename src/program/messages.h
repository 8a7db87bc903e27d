// Messages in windows of their own, for what the pages can't show. Main thread only.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace quillvox::program {

// What the program is called in the language that `app_language`, the user's setting, stands for.
std::string visible_name(const std::string& app_language);

struct Message {
  std::string_view text;    // its key, such as "v7.message.stays_open"
  std::string detail = {};  // in the words of the part that failed
  std::string file = {};    // that the text names
};

// In the same language. Doesn't wait.
void show_message(const std::string& app_language, const Message& message);

// Waits for an answer: the place of the button, or -1. "Enter" is the first one. In the language of
// the desktop; both are keys, too.
int ask(std::string_view question, const std::vector<std::string_view>& buttons);

// Says why the program can't start, in a window too if there is a display, and waits until the user
// has read it. Answers the exit status.
int refuse_start(const std::string& reason);

}  // namespace quillvox::program
