// Cleans each line of the input and tells which rule changed it into what:
//   echo "um we dont know" | cleanup-steps [--light] [--language en]
// With --result only the last text of each line is printed, its line breaks as "\n".
#include <iostream>
#include <span>
#include <string>
#include <string_view>

#include "text/cleanup/cleanup.h"

int main(int count, char** arguments) {
  using namespace quillvox::cleanup;
  Level level = Level::Full;
  bool tells_steps = true;
  std::string_view language, last;
  for (std::string_view argument : std::span(arguments, count).subspan(1)) {
    if (last == "--language") language = argument;
    last = argument;
    if (argument == "--light") level = Level::Light;
    if (argument == "--result") tells_steps = false;
  }
  for (std::string line; std::getline(std::cin, line);) {
    std::string result = clean({.text = line, .language = language}, level,
                               [&](std::string_view rule, std::string_view text) {
                                 if (tells_steps) std::cout << rule << ": " << text << '\n';
                               });
    if (!tells_steps) std::cout << replace_all(result, "\n", "\\n") << '\n';
    if (tells_steps) std::cout << "= " << result << '\n';
  }
}
