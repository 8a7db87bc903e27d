#include "system/keys/keyboard_layout.h"

#include <gmock/gmock.h>

#include <cstdlib>
#include <string>

#define explicit explicit_  // a C header that uses the word as a name
#include <xcb/xkb.h>
#undef explicit

namespace quillvox::desktop {
namespace {

constexpr int kControl = 37, kShift = 50, kV = 55, kPeriod = 60, kInsert = 118;  // by their places

struct Layouts {
  const char* layouts;
  int active;
  int modifier, key;
};

class PasteChordTest : public testing::TestWithParam<Layouts> {
 protected:
  ~PasteChordTest() override { (void)!std::system("setxkbmap -layout us"); }
};

// What GTK, Qt and WebKit were found to take for "paste" under each of them.
INSTANTIATE_TEST_SUITE_P(Layouts, PasteChordTest,
                         testing::Values(Layouts{"us,ru", 0, kControl, kV},
                                         Layouts{"us,ru", 1, kControl, kV},
                                         Layouts{"dvorak,ru", 1, kControl, kPeriod},
                                         Layouts{"us,dvorak", 0, kControl, kV},
                                         Layouts{"us,dvorak", 1, kControl, kPeriod},
                                         Layouts{"ru", 0, kShift, kInsert}));

TEST_P(PasteChordTest, FollowsTheActiveLayout) {
  auto& expected = GetParam();
  auto command = std::string("setxkbmap -layout ") + expected.layouts;
  ASSERT_EQ(std::system(command.c_str()), 0);
  auto x = X11Connection::open().value();
  ASSERT_TRUE(x.reply(xcb_xkb_use_extension_reply, xcb_xkb_use_extension(x, 1, 0)));
  ASSERT_TRUE(x.check(xcb_xkb_latch_lock_state_checked(x, XCB_XKB_ID_USE_CORE_KBD, 0, 0, true,
                                                       static_cast<std::uint8_t>(expected.active),
                                                       0, 0, 0)));
  auto chord = strokes_of(keys::Shortcut::CtrlV);
  ASSERT_TRUE(chord);
  EXPECT_EQ((*chord)[0].key, expected.modifier);
  EXPECT_EQ((*chord)[1].key, expected.key);
}

}  // namespace
}  // namespace quillvox::desktop
