/*
 * Gives each test an editor over settings in a temporary folder of its own. What choose() stores
 * is what the next edited() works by, and tests fill words and servers directly; with servers left
 * empty no language model takes part.
 */
#pragma once

#include <gtest/gtest.h>

#include "support/temporary_folder.h"
#include "text/editor/editor.h"

namespace quillvox::editor {

class EditorTest : public testing::Test {
 protected:
  EditorTest() {
    (void)store.open([] { return true; });
  }
  void choose(const settings::ProductSettingsPatch& patch) {
    ASSERT_TRUE(settings.update(patch, settings.current()->revision.value));
  }
  std::string edited(std::string_view text) {
    // A fallback comes first, as its name; an edit without text means that nothing had to change.
    const Edit edit = editor.edit(text, words, base::OperationBudget());
    if (edit.fallback) return std::string(records::name_of(*edit.fallback));
    return edit.text.value_or("unchanged");
  }

  test::TemporaryFolder folder;
  settings::SettingsStore store{folder.path()};
  settings::ProductSettingsOwner settings{store};
  std::vector<ServerFiles> servers;
  dictionary::JobDictionary words;
  Editor editor{settings, [this] { return servers; }};
};

}  // namespace quillvox::editor
