/*
 * Checks how hotkeys are read from text, written back, compared and named, mostly through tables
 * of cases. parse_hotkey turns text into modifiers and a key, and format_hotkey and display_text
 * turn these into two spellings. matches and same_chord compare modifiers by side, and key_at
 * picks a key from its place and the symbol on it. No keyboard or display is needed, and the tests
 * share no state.
 */
#include "system/keys/hotkey.h"

#include <gtest/gtest.h>

#include <linux/input-event-codes.h>

#include <unicode/unistr.h>

namespace quillvox::keys {
namespace {

TEST(Hotkey, ReadsWhatUsersWrite) {
  struct Case {
    std::string_view text;
    Hotkey hotkey;
    std::string_view formatted, displayed;
  };
  // Both sides of a modifier together are the plain one, so ctrl_left+ctrl_right+x is written as
  // ctrl+x. Fn is displayed but left out by format_hotkey: Fn with F1 becomes f1, and Fn alone
  // becomes empty text.
  for (auto& [text, hotkey, formatted, displayed] : std::initializer_list<Case>{
           {"\u00a0 CTRL+SHIFT+a ", {Ctrl | Shift, Key::A}, "ctrl+shift+a", "Ctrl+Shift+A"},
           {"a+ctrl+ctrl", {Ctrl, Key::A}, "ctrl+a", "Ctrl+A"},
           {"ctrl++a", {Ctrl, Key::A}, "ctrl+a", "Ctrl+A"},
           {"ctrl+ a", {Ctrl, Key::A}, "ctrl+a", "Ctrl+A"},
           {"ctrl_right", {CtrlRight, Key::None}, "ctrl_right", "CtrlRight"},
           {"ctrl_left+ctrl_right+x", {Ctrl, Key(23)}, "ctrl+x", "Ctrl+X"},
           {"CTRL+ALT+DEL",
            {Ctrl | Opt, Key(69)},
            "ctrl+alt+forwarddelete",
            "Ctrl+Opt+ForwardDelete"},
           {"AltGr+e", {OptRight, Key(4)}, "alt_right+e", "OptRight+E"},
           {"Windows_Left+lShift+rOption",
            {CmdLeft | ShiftLeft | OptRight, Key::None},
            "alt_right+shift_left+super_left",
            "OptRight+ShiftLeft+CmdLeft"},
           {"fn+f1", {Fn, Key(40)}, "f1", "Fn+F1"},
           {"fn", {Fn, Key::None}, "", "Fn"},
           {"num5", {0, Key(31)}, "5", "5"},
           {"mouse4", {0, Key::MouseX1}, "mousex1", "MouseX1"},
           {"英数", {0, Key(94)}, "eisu", "Eisu"},
           {"\u212a", {0, Key(10)}, "k", "K"},  // the Kelvin sign's small letter is a plain k
       }) {
    auto read = parse_hotkey(text);
    ASSERT_TRUE(read) << text << ": " << read.error().text();
    EXPECT_EQ(*read, hotkey) << text;
    EXPECT_EQ(format_hotkey(hotkey), formatted);
    EXPECT_EQ(display_text(hotkey), displayed);
  }
}

TEST(Hotkey, SaysWhatIsWrong) {
  // A space before the plus spoils a modifier, while one before the key does no harm: "ctrl + a"
  // fails where "ctrl+ a" reads. Empty parts are skipped, so "ctrl+keypad+" comes down to ctrl and
  // the unknown name keypad.
  for (auto [text, error] : std::initializer_list<std::pair<std::string_view, std::string_view>>{
           {"", "Hotkey cannot be empty (must have at least a key or modifiers)"},
           {" \t", "Hotkey cannot be empty (must have at least a key or modifiers)"},
           {"++", "Hotkey cannot be empty (must have at least a key or modifiers)"},
           {"ctrl + a", "Unknown key: ctrl"},
           {"ctrl+ Foo", "Unknown key: Foo"},
           {"ctrl+keypad+", "Unknown key: keypad"},
           {"lwin+a", "Unknown key: lwin"},
           {"ctrl+ +a", "Unknown key: "},
           {"a+ XyZ",
            "Invalid hotkey format: Multiple keys specified: already have a key, found "
            "' XyZ'"},
       }) {
    auto read = parse_hotkey(text);
    ASSERT_FALSE(read) << text;
    EXPECT_EQ(read.error().text(), error);
  }
}

TEST(Hotkey, EveryNameAndEveryHotkeyReadsBack) {
  // Two codes with the same name could not both read back, so this also keeps the names distinct.
  for (int code = 0; code < kKeyCount; ++code) {
    std::string name;
    icu::UnicodeString::fromUTF8(std::string(name_of(Key(code)))).toLower().toUTF8String(name);
    EXPECT_EQ(parse_hotkey(name), (Hotkey{0, Key(code)})) << name;
  }
  EXPECT_EQ(name_of(Key::None), "");
  for (Modifiers modifiers = 0; modifiers < 0x200; ++modifiers) {
    // Fn is lost in the formatted text, so such a hotkey cannot come back as it was.
    if (modifiers & Fn) continue;
    for (auto key : {Key::None, Key::A, Key(108), Key::MouseX2}) {
      if (modifiers == 0 && key == Key::None) continue;
      EXPECT_EQ(parse_hotkey(format_hotkey({modifiers, key})), (Hotkey{modifiers, key}));
    }
  }
}

TEST(Hotkey, TellsTheSidesApart) {
  struct Case {
    Modifiers wanted, held;
    bool fits;
  };
  // A plain modifier takes either side or both. A sided one needs its own side and does not mind
  // the other, and a further kind of modifier spoils the match.
  for (auto [wanted, held, fits] : std::initializer_list<Case>{
           {Ctrl, CtrlLeft, true},
           {Ctrl, Ctrl, true},
           {CtrlRight, CtrlLeft, false},
           {CtrlRight, Ctrl, true},
           {Ctrl, 0, false},
           {Ctrl, CtrlLeft | ShiftLeft, false},
           {0, ShiftRight, false},
           {Fn, 0, false},
       }) {
    EXPECT_EQ(matches(wanted, held), fits) << wanted << " " << held;
  }
  // Ctrl without a side overlaps with the right one, while left and right are two different
  // chords.
  EXPECT_TRUE(same_chord({Ctrl, Key::A}, {CtrlRight, Key::A}));
  EXPECT_FALSE(same_chord({CtrlLeft, Key::A}, {CtrlRight, Key::A}));
  EXPECT_FALSE(same_chord({Ctrl, Key::A}, {Ctrl | ShiftLeft, Key::A}));
}

TEST(Hotkey, NamesKeysByLetterAndPunctuationByPlace) {
  struct Case {
    std::uint32_t position, symbol;
    std::string_view name;
  };
  // A Latin letter on the key wins over the place, so KEY_Q with 'a' is A. Punctuation wins only
  // where the place is a letter's: KEY_Q with an apostrophe is the apostrophe, but KEY_MINUS with
  // '[' stays the minus.
  for (auto [position, symbol, name] : std::initializer_list<Case>{
           {KEY_Q, 'a', "A"},                // French
           {KEY_SEMICOLON, 'm', "M"},        // French
           {KEY_M, ',', ","},                // French
           {KEY_SEMICOLON, 0xf6, ";"},       // German o with dots
           {KEY_MINUS, '[', "-"},            // Dvorak
           {KEY_Q, '\'', "'"},               // Dvorak
           {KEY_A, 0x6c6, "A"},              // Russian only
           {KEY_1, '&', "1"},                // French
           {KEY_KP7, 0xff95, "Keypad7"},     // whatever Num Lock says
           {KEY_F13, 0x1008ff81, "F13"},     // X calls it "Tools"
           {KEY_CAPSLOCK, 0xff1b, "Escape"}  // as many people set it
       }) {
    EXPECT_EQ(name_of(key_at(position, symbol)), name);
  }
  EXPECT_EQ(key_at(KEY_VOLUMEUP, 0x1008ff13), Key::None);
}

}  // namespace
}  // namespace quillvox::keys
