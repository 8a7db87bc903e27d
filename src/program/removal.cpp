// "Remove Parlomo" in the desktop's menu: one question, and then the script that has installed the
// program takes it away.
#include <gtk/gtk.h>
#include <unistd.h>

#include <cstdio>

#include "base/data_folders.h"
#include "base/files.h"
#include "program/application.h"
#include "program/messages.h"

namespace quillvox::program {

extern "C" int quillvox_remove() {
  const auto beside_us = [](const char* name) {
    return base::executable_path().replace_filename(name).string();
  };
  const std::string installer = beside_us("install");
  // Without a display the question can't be asked, so nothing is removed and the user gets the
  // command instead.
  if (!gtk_init_check(nullptr, nullptr)) {
    std::fprintf(stderr, "Without an X11 display, this removes Parlomo:\n\n    %s --remove\n",
                 installer.c_str());
    return 1;
  }
  gtk_window_set_default_icon_from_file(beside_us("quillvox.svg").c_str(), nullptr);
  const auto answer =
      ask("v7.message.remove",
          {"v7.message.remove_cancel", "v7.message.remove_keep", "v7.message.remove_delete"});
  // Place 0 is cancel and -1 is no answer; both leave everything in place.
  if (answer != 1 && answer != 2) return 0;
  int ends[2];
  // The script will read the answer as its standard input. Two bytes fit into the pipe's buffer,
  // so writing them doesn't wait for a reader.
  if (pipe(ends) != 0) return 1;
  (void)base::write_all(ends[1], base::as_bytes(answer == 2 ? "y\n" : "n\n"));
  // Otherwise the script would never see the end of its input.
  close(ends[1]);
  dup2(ends[0], STDIN_FILENO);
  // Returns only if the script couldn't be started.
  execl(installer.c_str(), installer.c_str(), "--remove", nullptr);
  std::perror(installer.c_str());
  return 1;
}

}  // namespace quillvox::program
