/*
 * Checks how dictated addresses such as "alpha dot com" are turned into written ones, in English
 * and Russian. Mail addresses are handled by one function and web addresses by another. Both
 * return an empty result when they have nothing to change, and the loops then compare with the
 * input itself. Many cases are therefore texts that must stay exactly as they are.
 */
#include "text/cleanup/addresses.h"

#include <gtest/gtest.h>

namespace quillvox::cleanup {
namespace {

TEST(Addresses, AMailAddressEndsTheText) {
  // Spoken signs become characters and the final "!" is kept. "анна" in Cyrillic is not accepted
  // as a mailbox, and an ordinary sentence like "Look at example dot com" must not become an
  // address.
  const std::pair<const char*, const char*> cases[] = {
      {"Email address is John dash Doe at my dot example dot com!",
       "Email address is John-Doe@my.example.com!"},
      {"почта anna собака mail точка рф", "почта anna@mail.рф"},
      {"почта анна собака mail точка ру", "почта анна собака mail точка ру"},
      {"anna at mail plus dot com", "anna at mail plus dot com"},
      {"Look at example dot com", "Look at example dot com"},
      {"", ""},
  };
  for (const auto& [text, result] : cases) {
    EXPECT_EQ(format_spoken_address(text).value_or(text), result);
  }
}

TEST(Addresses, WebAddressesStandAnywhere) {
  // One more than the 63 characters that DNS allows in a label, so this must not become an
  // address.
  const std::string long_label(64, 'a');
  // After "website is" separate words are joined, so "my alpha" becomes "myalpha", whereas "use
  // alpha" stays two words. Cyrillic names are transliterated, but "café" is left alone. A line
  // break between the parts also prevents a rewrite.
  const std::pair<std::string, std::string> cases[] = {
      {"Compare alpha dot com, beta dot org and gamma.net",
       "Compare alpha.com, beta.org and gamma.net"},
      {"www alpha dot com", "www.alpha.com"},
      {"www alpha.com", "www.alpha.com"},
      {"www.alpha.com", "www.alpha.com"},
      {"triple w dot alpha dot com", "www.alpha.com"},
      {"website is my alpha dot com", "website is myalpha.com"},
      {"наш сайт находится на альфа точка ру", "наш сайт находится на alfa.ru"},
      {"сайт объём точка ру", "сайт obyom.ru"},
      {"use alpha dot com", "use alpha.com"},
      {"сайт café dot com", "сайт café dot com"},
      {"visit " + long_label + " dot com", "visit " + long_label + " dot com"},
      {"a dot\ncom", "a dot\ncom"},
      {"dot com", "dot com"},
  };
  for (const auto& [text, result] : cases) {
    EXPECT_EQ(rewrite_spoken_web_addresses(text).value_or(text), result);
  }
}

}  // namespace
}  // namespace quillvox::cleanup
