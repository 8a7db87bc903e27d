/*
 * Raises and clears notices and checks what the store reports to its listener and still holds. A
 * source has at most one notice, which a newer one replaces, and the list puts the latest first.
 */
#include "dictation/state/notice_store.h"

#include <gtest/gtest.h>

namespace quillvox::state {
namespace {

using enum NoticeCode;

TEST(NoticeStore, KeepsOneNoticeForEachSource) {
  std::vector<std::string> events;
  NoticeStore store([&](const NoticesChanged& event) {
    std::string text = event.raised ? "+" : "-";
    for (const auto& notice : event.notices)
      text += " " + std::string(records::name_of(notice.code));
    events.push_back(text);
  });
  store.raise(NoMicrophone, NoticeSource::Dictation);
  store.raise(AutostartFailed, NoticeSource::Autostart);
  store.raise(PostProcessFailed, NoticeSource::Dictation);
  EXPECT_EQ(store.active()[0].level, NoticeLevel::Warning);
  // Neither this code nor the next source matches a notice, so both calls are silent: six calls,
  // four events.
  store.clear(NoticeSource::Dictation, NoMicrophone);  // the page still showed the old one
  store.clear(NoticeSource::File);
  store.clear(NoticeSource::Dictation);
  EXPECT_EQ(events,
            (std::vector<std::string>{"+ NoMicrophone", "+ AutostartFailed NoMicrophone",
                                      "+ PostProcessFailed AutostartFailed", "- AutostartFailed"}));
}

TEST(NoticeStore, IgnoresAnOlderDictation) {
  NoticeStore store(nullptr);
  auto raise = [&](std::uint64_t generation) {
    // The notices are cleared first, so what refuses 7 after 9 is the remembered generation. An
    // equal generation is accepted.
    store.clear(NoticeSource::Dictation);
    store.raise(PasteFailed, NoticeSource::Dictation, {},
                recordings::DictationId{{}, {generation}});
    return !store.active().empty();
  };
  EXPECT_TRUE(raise(9));
  EXPECT_FALSE(raise(7));
  EXPECT_TRUE(raise(9));
  EXPECT_TRUE(raise(12));
}

}  // namespace
}  // namespace quillvox::state
