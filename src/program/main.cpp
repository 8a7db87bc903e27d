#include <sys/resource.h>

#include <csignal>

#include "program/roles.h"

int main(int count, char** values) {
  // A core file would hold the key that seals the user's data, and what they dictated.
  constexpr rlimit kNone{0, 0};
  setrlimit(RLIMIT_CORE, &kNone);
  // A reader that went away is an error of the write, not the end of the program.
  std::signal(SIGPIPE, SIG_IGN);
  return quillvox::program::run_role({values, values + count}, OFFERS_TOOL);
}
