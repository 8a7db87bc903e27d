/*
 * Writes a settings file that disables microphones into a folder of its own and checks that the
 * program obeys it.
 */
#include "system/microphone/microphone_access.h"

#include <gtest/gtest.h>
#include <stdlib.h>

#include <filesystem>
#include <fstream>

using namespace quillvox;

TEST(MicrophoneAccess, FollowsTheDesktopsSwitch) {
  std::string folder = std::filesystem::temp_directory_path() / "quillvox-settings-XXXXXX";
  // mkdtemp puts the real name into the string itself, so folder is valid only after this.
  ASSERT_TRUE(mkdtemp(folder.data()));
  // The settings library reads these when it is first asked.
  setenv("GSETTINGS_BACKEND", "keyfile", 1);
  setenv("XDG_CONFIG_HOME", folder.c_str(), 1);
  std::filesystem::create_directories(folder + "/glib-2.0/settings");
  std::ofstream(folder + "/glib-2.0/settings/keyfile")
      << "[org/gnome/desktop/privacy]\ndisable-microphone=true\n";
  EXPECT_FALSE(microphone::microphone_allowed());
  std::filesystem::remove_all(folder);
}
