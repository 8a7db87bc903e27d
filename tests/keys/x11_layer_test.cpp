#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include "system/keys/listener.h"
#include "target_window.h"

namespace quillvox {
namespace {

using keys::KeyStroke;

TEST(X11Layer, KnowsTheWindowInFrontAndItsProgram) {
  test::TargetWindow target;
  auto x = desktop::X11Connection::open().value();
  EXPECT_TRUE(fcntl(x.descriptor(), F_GETFD) & FD_CLOEXEC);

  auto now = desktop::active_window(x);
  EXPECT_EQ(now.active, target.id());
  EXPECT_TRUE(now.focus_in_active);
  EXPECT_EQ(now.owner.process, getpid());
  EXPECT_EQ(now.owner, desktop::window_owner(x, target.id()));

  auto other = xcb_generate_id(x);  // same process, another client
  xcb_create_window(x, 0, other, x.root(), 0, 0, 1, 1, 0, XCB_WINDOW_CLASS_INPUT_ONLY, 0, 0,
                    nullptr);
  EXPECT_EQ(desktop::window_owner(x, other).process, getpid());
  EXPECT_NE(desktop::window_owner(x, other).client, now.owner.client);
  EXPECT_EQ(desktop::window_owner(x, 0x0fe00001), desktop::WindowOwner{});  // nobody is there
}

TEST(X11Layer, ARefusedStrokeReleasesWhatWasPressed) {
  test::TargetWindow target;
  auto sender = keys::plain_key_sender().value();
  EXPECT_EQ(sender->send(std::vector<KeyStroke>{{37, true}, {55, true}, {55, false}, {37, false}}),
            4u);
  EXPECT_EQ(target.received(), "+37 +55 -55 -37");
  // No keyboard has a key code below 8.
  EXPECT_EQ(sender->send(std::vector<KeyStroke>{{37, true}, {50, true}, {3, true}, {55, true}}),
            2u);
  EXPECT_EQ(target.received(), "+37 +50 -50 -37");
}

// It would stay down for every program, until the user logs out.
TEST(X11Layer, TheNextStartReleasesWhatAKilledSenderHasLeftDown) {
  test::TargetWindow target;
  keys::plain_key_sender().value()->send(std::vector<KeyStroke>{{37, true}});
  EXPECT_EQ(target.received(), "+37");
  base::Watch<desktop::SessionState> session;
  const auto listener = keys::Listener::start(session).value();
  listener->release_left_keys();
  EXPECT_EQ(target.received(), "-37");
}

}  // namespace
}  // namespace quillvox
