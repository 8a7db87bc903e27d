/*
 * Types a text by sending key strokes to the X server, lending unused key codes to characters that
 * the layout lacks. Each round of type() reads the layout, gives missing characters a code, reads
 * the layout again and sends strokes up to the first character that still has none. The codes stay
 * in lent_ across rounds and calls, and the destructor clears their meanings. Both lending and
 * clearing go through set_meanings(), which rewrites one continuous range of keys.
 */
#include "system/keys/typist.h"

#include <unicode/utf8.h>
#define explicit explicit_  // a C header that uses the word as a name
#include <xcb/xkb.h>
#undef explicit

#include <algorithm>
#include <array>
#include <cstring>
#include <map>
#include <string>

#include "base/bytes.h"
#include "system/keys/xkb_keyboard.h"

namespace quillvox::keys {
namespace {

// Decodes UTF-8 and drops malformed bytes, for which U8_NEXT gives a negative value. "a\r\nb"
// becomes a, one carriage return and b, so a Windows line end doesn't type two new lines.
std::u32string characters(std::string_view text) {
  std::u32string result;
  const auto size = static_cast<std::int32_t>(text.size());
  for (std::int32_t at = 0; at < size;) {
    UChar32 character;
    U8_NEXT(reinterpret_cast<const std::uint8_t*>(text.data()), at, size, character);
    if (character == '\r') continue;
    // The key of a new line gives a carriage return.
    if (character >= 0) result.push_back(character == '\n' ? U'\r' : char32_t(character));
  }
  return result;
}

// The two symbols of a key, without and with Shift.
using Meanings = std::map<std::uint8_t, std::array<std::uint32_t, 2>>;

// In one request: each one makes every program on the desktop read the whole keyboard anew.
bool set_meanings(const desktop::X11Connection& x, const Meanings& meanings) {
  constexpr std::uint8_t kTwoLevels = 1;  // the number of that type of key, which is always there
  // The map is sorted, so its ends give the range; it must not be empty. Keys 97 and 100 make a
  // count of 4, and 98 and 99 are sent back as they were read.
  const auto first = meanings.begin()->first;
  const auto count = static_cast<std::uint8_t>(meanings.rbegin()->first - first + 1);
  constexpr auto kSymbols = XCB_XKB_MAP_PART_KEY_SYMS;
  const auto now = x.reply(xcb_xkb_get_map_reply,
                           xcb_xkb_get_map(x, XCB_XKB_ID_USE_CORE_KBD, 0, kSymbols, 0, 0, first,
                                           count, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0));
  if (!now) return false;

  // What lies between the keys stays as it is.
  base::Bytes map;
  // The total over all keys in the range. It goes into the request and must agree with the symbols
  // in the data.
  std::uint16_t symbols = 0;
  const auto append = [&](const xcb_xkb_key_sym_map_t& key, const void* its_symbols) {
    auto* head = reinterpret_cast<const std::uint8_t*>(&key);
    auto* body = static_cast<const std::uint8_t*>(its_symbols);
    map.insert(map.end(), head, head + sizeof key);
    map.insert(map.end(), body, body + key.nSyms * sizeof(xcb_keysym_t));
    symbols += key.nSyms;
  };
  auto* at = static_cast<const std::uint8_t*>(xcb_xkb_get_map_map(now->get()));
  for (int i = 0; i < count; ++i) {
    xcb_xkb_key_sym_map_t key;
    std::memcpy(&key, at, sizeof key);
    const auto wanted = meanings.find(static_cast<std::uint8_t>(first + i));
    if (wanted == meanings.end()) {
      append(key, at + sizeof key);
    } else if (wanted->second[0] == XKB_KEY_NoSymbol) {
      // A head of zeros has no groups and no symbols, which makes the key one without a meaning.
      // Layout::read() then finds it free again.
      append({}, nullptr);
    } else {
      // One group, two levels wide, with two symbols.
      append({{kTwoLevels}, 1, 2, 2}, wanted->second.data());
    }
    // Entries vary in length, so the step uses the symbol count just read from the server and not
    // that of the new entry.
    at += sizeof key + key.nSyms * sizeof(xcb_keysym_t);
  }
  return x
      .check(xcb_xkb_set_map_checked(x, XCB_XKB_ID_USE_CORE_KBD, kSymbols, 0,
                                     xcb_get_setup(x)->min_keycode, xcb_get_setup(x)->max_keycode,
                                     0, 0, first, count, symbols, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0,
                                     0, 0, 0, 0, 0, map.data()))
      .has_value();
}

}  // namespace

// What each key types now, as the user has switched the keyboard.
struct Typist::Layout {
  struct Stroke {
    std::uint8_t key;
    bool shift;
  };
  std::map<char32_t, Stroke> strokes;
  std::vector<std::uint8_t> free;
  std::uint8_t shift_key = 0;

  // Looks the characters up in a fresh state that has only the locked modifiers and the active
  // layout. Keys that the user happens to hold don't distort the result, while Caps Lock does
  // count. Gives nothing if no key yields the left Shift.
  static std::optional<Layout> read(const desktop::X11Connection& x) {
    const auto keyboard = XkbKeyboard::read(x);
    if (!keyboard) return {};
    auto* map = keyboard->map.get();
    const std::unique_ptr<xkb_state, XkbKeyboard::Unref> state(xkb_state_new(map));
    const auto locked = xkb_state_serialize_mods(keyboard->state.get(), XKB_STATE_MODS_LOCKED);
    const auto shift = xkb_mod_mask_t{1} << xkb_keymap_mod_get_index(map, XKB_MOD_NAME_SHIFT);

    Layout layout;
    for (bool with_shift : {false, true}) {
      xkb_state_update_mask(state.get(), with_shift ? shift : 0, 0, locked, 0, 0,
                            keyboard->active_layout());
      for (auto key = xkb_keymap_min_keycode(map); key <= xkb_keymap_max_keycode(map); ++key) {
        const auto code = static_cast<std::uint8_t>(key);
        const auto symbol = xkb_state_key_get_one_sym(state.get(), key);
        const auto character = xkb_keysym_to_utf32(symbol);
        // emplace keeps the first entry, and the pass without Shift comes first: a character that
        // can be had both ways is typed without Shift.
        if (character != 0) layout.strokes.emplace(character, Stroke{code, with_shift});
        if (symbol == XKB_KEY_Shift_L && layout.shift_key == 0) layout.shift_key = code;
        // Tested in the first pass alone, or each free code would be listed twice.
        if (!with_shift && xkb_keymap_num_layouts_for_key(map, key) == 0) {
          layout.free.push_back(code);
        }
      }
    }
    if (layout.shift_key == 0) return {};
    return layout;
  }
};

bool Typist::type(std::string_view text, const Wait& wait) {
  const auto x = desktop::X11Connection::open();
  if (!x) return false;
  const auto wanted = characters(text);
  for (std::size_t done = 0; done < wanted.size();) {
    auto layout = Layout::read(*x);
    if (!layout) return false;
    std::u32string missing;
    // Codes already lent are used up before fresh ones are taken.
    auto codes = lent_;
    codes.insert(codes.end(), layout->free.begin(), layout->free.end());
    for (auto character : std::u32string_view(wanted).substr(done)) {
      if (layout->strokes.contains(character) || missing.contains(character)) continue;
      // Each code holds two characters, so 3 codes are full with 6. The rest waits for a later
      // round.
      if (missing.size() == 2 * codes.size()) break;
      missing.push_back(character);
    }
    if (!missing.empty()) {
      // Codes lent in an earlier round are about to change. A program that hasn't read their
      // strokes yet would see the new characters in place of the old.
      if (done > 0) wait(done);
      Meanings meanings;
      for (std::size_t i = 0; i < missing.size(); ++i) {
        // Two neighbours share a code: the fifth missing character, i = 4, gets the third code
        // without Shift, and the sixth the same code with Shift. With an odd count the last second
        // place stays zero, which is no symbol.
        meanings[codes[i / 2]][i % 2] = xkb_utf32_to_keysym(missing[i]);
      }
      // Noted before the request is made, so that the destructor clears the codes even if it
      // fails.
      for (auto& [code, symbols] : meanings) {
        if (std::ranges::find(lent_, code) == lent_.end()) lent_.push_back(code);
      }
      if (!set_meanings(*x, meanings)) return false;
      layout = Layout::read(*x);
      if (!layout) return false;
    }

    std::vector<KeyStroke> strokes;
    const auto before = done;
    for (; done < wanted.size(); ++done) {
      const auto known = layout->strokes.find(wanted[done]);
      if (known == layout->strokes.end()) break;
      const auto [key, shift] = known->second;
      if (shift) strokes.push_back({layout->shift_key, true});
      strokes.push_back({key, true});
      strokes.push_back({key, false});
      if (shift) strokes.push_back({layout->shift_key, false});
    }
    // Without the first test, a character that has no stroke even after lending would keep the
    // loop going forever.
    if (done == before || keys_.send(strokes) != strokes.size()) return false;
  }
  return true;
}

Typist::~Typist() {
  if (lent_.empty()) return;
  const auto x = desktop::X11Connection::open();
  if (!x) return;
  Meanings none;
  // Two zeros mean no symbol, which set_meanings() turns into an empty key.
  for (auto code : lent_) none[code] = {};
  XkbKeyboard::read(*x);  // introduces us to the keyboard extension
  set_meanings(*x, none);
}

}  // namespace quillvox::keys
