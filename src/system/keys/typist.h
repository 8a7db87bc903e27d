// Typing a whole text, in place of pasting it.
#pragma once

#include <functional>
#include <string_view>
#include <vector>

#include "system/keys/key_sender.h"

namespace quillvox::keys {

// Types a text with keys, and needs no key for a character: what the user's layout lacks is lent a
// free code of the keyboard. Programs look up what a code means when they get to its event, so the
// object must live until the text was seen to arrive, or time enough has passed.
class Typist {
 public:
  explicit Typist(KeySender& keys) : keys_(keys) {}
  ~Typist();  // takes the lent codes back
  Typist(const Typist&) = delete;

  // Returns when the program has read so many characters, or doesn't seem to do so.
  using Wait = std::function<void(std::size_t characters)>;

  // False: only a part was typed, or nothing. Where the layout lacks more characters than there are
  // free codes for, some 40, they are lent anew each time that the program has read what there is.
  bool type(std::string_view text, const Wait& wait);

 private:
  struct Layout;

  KeySender& keys_;
  std::vector<std::uint8_t> lent_;  // key codes
};

}  // namespace quillvox::keys
