#include "dictation/shortcut/press_classifier.h"

#include <gtest/gtest.h>

#include <sstream>
#include <string>

namespace quillvox::shortcut {
namespace {

// Events are written as kind, press and time: "D1@0" is the first press at 0 ms. P and p: other
// keys are held, or are not any more. Answers what the presses meant, with the event that said so.
std::string meaning_of(const std::string& events) {
  constexpr const char* kMeanings[] = {"", "hold", "hands-free", "end", "abort", "abort if silent"};
  PressClassifier classifier;
  std::string result;
  std::istringstream stream(events);
  for (std::string word; stream >> word;) {
    if (word == "forget") {
      classifier.forget();
      continue;
    }
    using keys::PressKind;
    const auto kind = word[0] == 'D'   ? PressKind::Down
                      : word[0] == 'U' ? PressKind::Up
                      : word[0] == 'M' ? PressKind::MouseUp
                      : word[0] == 'H' ? PressKind::Hold
                      : word[0] == 'S' ? PressKind::Stale
                      : word[0] == 'R' ? PressKind::Reset
                      : word[0] == 'W' ? PressKind::Wheel
                                       : PressKind::Purity;
    const auto at = word.find('@');
    const auto meaning = classifier.step({.kind = kind,
                                          .impure = word[0] == 'P',
                                          .number = at > 1 ? std::stoull(word.substr(1)) : 0,
                                          .time = std::stoull(word.substr(at + 1))});
    if (meaning == PressMeaning::None) continue;
    result += (result.empty() ? "" : ", ") + word + " " + kMeanings[std::size_t(meaning)];
  }
  return result;
}

TEST(PressClassifier, TellsWhatTheUserMeans) {
  struct {
    const char* events;
    const char* meaning;
  } cases[] = {
      {"D1@0 H1@300 U1@2000", "H1@300 hold, U1@2000 end"},
      {"D1@0 U1@120", ""},
      {"D1@0 U1@120 D2@320 U2@420 D3@5000 U3@5900", "U2@420 hands-free, U3@5900 end"},
      {"D1@0 U1@120 D2@420 U2@500", "U2@500 hands-free"},                // just in time
      {"D1@0 U1@120 D2@421 U2@500 D3@600 U3@700", "U3@700 hands-free"},  // a first tap again
      {"D1@0 U1@120 D2@200 H2@500 U2@900", "H2@500 hold, U2@900 end"},
      {"D1@0 M1@900 D2@2000 M2@2100", "M1@900 hands-free, M2@2100 end"},
      {"D1@0 U1@350 D2@400 U2@450", ""},  // held too long for a tap, and nobody noticed

      // Ctrl+C is no dictation, before, in or after one.
      {"D1@0 P@100 H1@300 U1@400 p@500", ""},
      {"D1@0 U1@100 P@150 p@160 D2@200 U2@250", ""},
      {"P@0 D1@10 H1@310 U1@400 p@500 D2@600 H2@900", "H2@900 hold"},
      {"D1@0 H1@300 P@400 U1@500 p@600", "H1@300 hold, P@400 abort"},
      {"D1@0 M1@50 D2@100 P@150 U2@200 p@250 D3@300 U3@400", "M1@50 hands-free, U3@400 end"},

      // Ctrl and the wheel zoom.
      {"D1@0 W1@100 U1@200 D2@300 U2@400", ""},
      {"D1@0 H1@300 W1@400 U1@500", "H1@300 hold, W1@400 abort if silent, U1@500 end"},
      {"D1@0 M1@50 D2@100 W2@150 U2@200 D3@300 U3@400", "M1@50 hands-free, U3@400 end"},

      // The dictation ended in another way while the key was held.
      {"D1@0 H1@300 forget U1@400 D2@500 H2@800", "H1@300 hold, H2@800 hold"},
      {"D1@0 M1@50 forget D2@100 H2@400 U2@500", "M1@50 hands-free, H2@400 hold, U2@500 end"},

      // Presses that can't be trusted end a dictation, and don't throw it away.
      {"D1@0 H1@300 S1@400 U1@500", "H1@300 hold, S1@400 end"},
      {"D1@0 H1@300 U1@200 D2@400 H2@700", "H1@300 hold, U1@200 end, H2@700 hold"},
      {"D1@0 M1@50 R@60 D2@100 U2@150", "M1@50 hands-free, R@60 end"},
      // Events that belong to no press.
      {"D2@0 U1@50 D2@60 H1@300 H2@300 U2@400 D2@500 H2@800", "H2@300 hold, U2@400 end"},
  };
  for (const auto& [events, meaning] : cases) EXPECT_EQ(meaning_of(events), meaning) << events;
}

}  // namespace
}  // namespace quillvox::shortcut
