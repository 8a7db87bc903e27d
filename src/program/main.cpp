#include <csignal>

#include "program/roles.h"

int main(int count, char** values) {
  // A reader that went away is an error of the write, not the end of the program.
  std::signal(SIGPIPE, SIG_IGN);
  return quillvox::program::run_role({values, values + count}, OFFERS_TOOL);
}
