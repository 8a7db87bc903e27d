// What the consoles of the makers' service have in common: an account, beside dictations that need
// no desktop, since the microphone, the recogniser and the window are scripted.
#pragma once

#include <iostream>
#include <sstream>

#include "job/scripted_desktop.h"
#include "service/account/account.h"

namespace quillvox::test {

class ServiceConsole {
 protected:
  ServiceConsole(account::Service service, const std::filesystem::path& data, bool keeps_recordings)
      : desktop_(data, keeps_recordings),
        speech_(desktop_.microphone, desktop_.coordinator),
        recovery_(job::recovery_of(desktop_, speech_)),
        account_(std::move(service), *desktop_.stores.store, desktop_.coordinator, recovery_) {}
  ~ServiceConsole() { account_.stop(); }

  job::ScriptedDesktop desktop_;
  job::StoredSpeech speech_;
  job::Recovery recovery_;
  account::Account account_;
};

// `main` of such a program, which is called with the service's deployment.json and a data folder:
// reads commands, and answers each with a line.
template <class Console>
int serve_console(char** arguments) {
  auto service = account::read_service(arguments[1]);
  if (!service) return 1;
  Console console(std::move(*service), arguments[2]);
  for (std::string line; std::getline(std::cin, line);) {
    std::istringstream words(line);
    std::string command;
    words >> command;
    std::cout << console.run(command, words) << std::endl;
  }
  return 0;
}

}  // namespace quillvox::test
