/*
 * Checks when a draft field is offered a dictation's text: it must hold the focus, expect that
 * very dictation and be in front. The text can be taken once, and losing the focus ends the
 * expectation for good.
 */
#include "windows/commands/draft_fields.h"

#include <gtest/gtest.h>

namespace quillvox::commands {
namespace {

TEST(DraftFields, TakeTheirOwnDictationWhileTheyHaveTheFocus) {
  bool is_in_front = true;
  int inserted = 0;
  DraftFields drafts([&] { return is_in_front; }, [&](const auto&) { ++inserted; });
  const auto field = base::Uuid::random(), other_field = base::Uuid::random();
  const recordings::DictationId dictation{base::Uuid::random(), {7}};
  const auto is_offered = [&] { return drafts.target(field, dictation.id) == dictation; };

  drafts.focus(field);
  drafts.expect(field, dictation);
  EXPECT_TRUE(is_offered());
  EXPECT_FALSE(drafts.target(field, base::Uuid::random())) << "another dictation's text";
  is_in_front = false;
  EXPECT_FALSE(is_offered());
  is_in_front = true;

  // A late blur from a field without the focus changes nothing.
  drafts.blur(other_field);
  EXPECT_TRUE(is_offered());
  EXPECT_TRUE(drafts.take(dictation));
  EXPECT_FALSE(drafts.take(dictation)) << "once";
  EXPECT_EQ(inserted, 1);

  drafts.expect(field, dictation);
  // Moving the focus drops the expectation, and the other field doesn't inherit it.
  drafts.focus(other_field);
  EXPECT_FALSE(is_offered());
  EXPECT_FALSE(drafts.target(other_field, dictation.id));
  // No new expect() follows, so coming back isn't enough.
  drafts.focus(field);
  drafts.blur(field);
  drafts.focus(field);
  EXPECT_FALSE(is_offered()) << "the user was elsewhere";
}

}  // namespace
}  // namespace quillvox::commands
