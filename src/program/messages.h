// Messages in windows of their own, for what the pages can't show. Main thread only.
#pragma once

#include <string>
#include <vector>

namespace quillvox::program {

struct Message {
  std::string english;
  std::string russian;
  std::string detail = {};  // in the words of the part that failed
};

// What the program is called in the language that `app_language`, the user's setting, stands for.
std::string visible_name(const std::string& app_language);

// In the same language. Doesn't wait.
void show_message(const std::string& app_language, const Message& message);

// Waits for an answer: the place of the button, or -1. In the language of the desktop. "Enter" is
// the first one.
struct Button {
  std::string english, russian;
};
int ask(const Message& question, const std::vector<Button>& buttons);

// Says why the program can't start, in a window too if there is a display, and waits until the user
// has read it. Answers the exit status.
int refuse_start(const std::string& reason);

}  // namespace quillvox::program
