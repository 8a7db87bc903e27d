/*
 * Runs Clipboard objects against a real X server, each with its own connection, so that one can
 * act as the user's program and the other as ours. A stamp tells which state of the clipboard was
 * seen: save() returns one with the content, and replace() takes one and succeeds if nothing
 * changed since. SimpleOwner and SlowReader speak the selection protocol by hand, to play programs
 * that answer badly or read slowly.
 */
#include "system/desktop/clipboard.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <thread>

#include "base/random.h"

namespace quillvox::desktop {
namespace {

using base::SecretBytes;

std::shared_ptr<const ClipboardContent> shared(ClipboardContent content) {
  return std::make_shared<const ClipboardContent>(std::move(content));
}

std::shared_ptr<const ClipboardContent> text(std::string_view text) {
  return shared(passing_text(text));
}

// Each object is a client of its own to the X server, as two programs would be.
class ClipboardTest : public testing::Test {
 protected:
  // Throws when no X server can be reached, which fails the test before its body runs.
  std::unique_ptr<Clipboard> ours = Clipboard::open().value();
  std::unique_ptr<Clipboard> theirs = Clipboard::open().value();

  // The fresh stamp is needed because replace() refuses an outdated one. A failed ASSERT leaves
  // just this helper, and the calling test goes on.
  void copy_as_other_program(std::shared_ptr<const ClipboardContent> content) {
    ASSERT_TRUE(theirs->replace(theirs->stamp().value(), std::move(content)));
  }
};

TEST_F(ClipboardTest, SavesWhatAnotherProgramCopiedBitForBit) {
  // The three extra bytes keep the end of the picture off a round boundary, where a mistake in
  // joining pieces could hide.
  SecretBytes picture(8 * 1024 * 1024 + 3);
  base::fill_random(picture);
  SecretBytes numbers(12);
  base::fill_random(numbers);
  // The empty form has to come back as a form without bytes, not vanish. The last item is 12 bytes
  // in 32-bit units, so three values, and its unit must survive as well.
  ClipboardContent content{
      {"UTF8_STRING", "UTF8_STRING", 8, base::secret_copy(base::as_bytes("Привет"))},
      {"text/html", "text/html", 8, base::secret_copy(base::as_bytes("<b>hi</b>"))},
      {"image/png", "image/png", 8, picture},
      {"_EMPTY", "STRING", 8, {}},
      {"_NUMBERS", "INTEGER", 32, numbers},
  };
  copy_as_other_program(shared(content));

  auto saved = ours->save();
  ASSERT_TRUE(saved);
  EXPECT_TRUE(*saved->content == content);  // not EXPECT_EQ: it would print the picture
  // Saving leaves the clipboard as it was, so the stamp can be handed to replace() afterwards.
  EXPECT_EQ(saved->stamp, ours->stamp());
}

TEST_F(ClipboardTest, KeepsOnePictureFormatAndNothingThatIsNoContent) {
  auto bytes = base::secret_copy(base::as_bytes("x"));
  ClipboardContent content;
  // PNG stands second, so it is chosen for its format and not for its place. DELETE and
  // SAVE_TARGETS are requests to do something: asking for them would make the owner act.
  for (auto* target : {"image/bmp", "image/png", "image/tiff", "DELETE", "SAVE_TARGETS"}) {
    content.push_back({target, "STRING", 8, bytes});
  }
  copy_as_other_program(shared(content));
  auto saved = ours->save();
  ASSERT_TRUE(saved);
  ASSERT_EQ(saved->content->size(), 1u);
  EXPECT_EQ(saved->content->front().target, "image/png");
}

TEST_F(ClipboardTest, RefusesMoreThanItCanPutBack) {
  ClipboardContent many, large;
  // Runs up to and including the limit, which makes one form too many. After pop_back() the count
  // is exactly at the limit and has to pass.
  for (std::size_t i = 0; i <= kMostClipboardForms; ++i) {
    many.push_back({"_FORM" + std::to_string(i), "STRING", 8, SecretBytes(1)});
  }
  copy_as_other_program(shared(many));
  EXPECT_EQ(ours->save().error(), ClipboardError::TooLarge);
  many.pop_back();
  copy_as_other_program(shared(many));
  EXPECT_TRUE(ours->save().value().content->size() == kMostClipboardForms);

  large.push_back({"_LARGE", "STRING", 8, SecretBytes(kMostClipboardBytes + 1)});
  copy_as_other_program(shared(large));
  EXPECT_EQ(ours->save().error(), ClipboardError::TooLarge);
}

// Knows only its text, and hands it out whatever it is asked for. With a list of forms, it takes
// its time for the first one. One that `gives_once` has nothing left after its text.
class SimpleOwner {
 public:
  // Returns with the clipboard already taken: synchronize() waits until the server has handled the
  // requests, so a save() right after finds this owner. From then on the thread answers requests
  // one after another.
  explicit SimpleOwner(std::vector<std::string> forms = {}, bool gives_once = false) {
    for (auto& form : forms) forms_.push_back(x_.atom(form));
    xcb_create_window(x_, XCB_COPY_FROM_PARENT, window_, x_.root(), 0, 0, 1, 1, 0,
                      XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT, 0, nullptr);
    xcb_set_selection_owner(x_, window_, x_.atom("CLIPBOARD"), XCB_CURRENT_TIME);
    x_.synchronize();
    thread_ = std::thread([this, gives_once] {
      while (X11Owned<xcb_generic_event_t> event{xcb_wait_for_event(x_)}) {
        // The mask removes the bit that marks events sent by another client. A clear event means
        // that somebody else owns the clipboard now, and it ends the thread.
        if ((event->response_type & 0x7f) == XCB_SELECTION_CLEAR) return;
        if ((event->response_type & 0x7f) != XCB_SELECTION_REQUEST) continue;
        auto& request = reinterpret_cast<xcb_selection_request_event_t&>(*event);
        // Without forms, even the request for TARGETS falls through to the text below, so the
        // asker gets a STRING where a list of atoms belongs.
        if (!forms_.empty() && request.target == x_.atom("TARGETS")) {
          xcb_change_property(x_, XCB_PROP_MODE_REPLACE, request.requestor, request.property,
                              XCB_ATOM_ATOM, 32, static_cast<std::uint32_t>(forms_.size()),
                              forms_.data());
        } else {
          if (!forms_.empty() && !gives_once && request.target == forms_.front()) {
            // Longer than the patience of save(). The thread sleeps here, so later requests wait
            // as well.
            std::this_thread::sleep_for(std::chrono::milliseconds(3300));
          }
          xcb_change_property(x_, XCB_PROP_MODE_REPLACE, request.requestor, request.property,
                              XCB_ATOM_STRING, 8, 8, "the text");
        }
        // Sent after the property was written, because this event tells the requestor that it can
        // read the property.
        xcb_selection_notify_event_t answer{.response_type = XCB_SELECTION_NOTIFY,
                                            .pad0 = 0,
                                            .sequence = 0,
                                            .time = request.time,
                                            .requestor = request.requestor,
                                            .selection = request.selection,
                                            .target = request.target,
                                            .property = request.property};
        xcb_send_event(x_, false, request.requestor, 0, reinterpret_cast<char*>(&answer));
        // Asking for the list does not use up the content. After the first real form the owner
        // gives up the clipboard by itself, and the thread ends without a clear event.
        if (gives_once && request.target != x_.atom("TARGETS")) {
          xcb_set_selection_owner(x_, XCB_NONE, x_.atom("CLIPBOARD"), XCB_CURRENT_TIME);
          xcb_flush(x_);
          return;
        }
        xcb_flush(x_);
      }
    });
  }
  // Unless the owner gives once, the thread runs until another program copies. Tests therefore
  // copy before an ASSERT that could end them early, or this join would wait forever.
  ~SimpleOwner() { thread_.join(); }  // once somebody else has copied

 private:
  X11Connection x_ = X11Connection::open().value();
  xcb_window_t window_ = xcb_generate_id(x_);
  std::vector<xcb_atom_t> forms_;
  std::thread thread_;
};

// An office program needs seconds to put together one form of a long document.
TEST_F(ClipboardTest, AFormThatTakesTooLongIsLeftOutAndTheOthersAreSaved) {
  // UTF8_STRING is answered after the 3.3 seconds spent on _SLOW. So save() has to go on waiting
  // for the second form after the first was too late, and must not mix up their answers.
  SimpleOwner owner({"_SLOW", "UTF8_STRING"});
  auto saved = ours->save();
  copy_as_other_program(text("the end"));
  ASSERT_TRUE(saved);
  ASSERT_EQ(saved->content->size(), 1u);
  EXPECT_EQ(saved->content->front().target, "UTF8_STRING");
  EXPECT_EQ(base::as_text(saved->content->front().bytes), "the text");
}

// The text waits for it.
TEST_F(ClipboardTest, AnOwnerThatGivesNothingIsAskedOnlyForASecond) {
  SimpleOwner owner({"_SLOW"});
  // The owner sleeps through both calls. The first may take up to two seconds, the second has to
  // fail within half a second: an owner that just gave no answer is not waited for as long again.
  for (auto longest : {std::chrono::milliseconds(2000), std::chrono::milliseconds(500)}) {
    const auto before = std::chrono::steady_clock::now();
    EXPECT_EQ(ours->save().error(), ClipboardError::NoAnswer);
    EXPECT_LT(std::chrono::steady_clock::now() - before, longest);
  }
  // The new copy is saved as usual, so the silence of the earlier owner is not held against the
  // next one.
  copy_as_other_program(text("the end"));
  EXPECT_TRUE(ours->save());
}

// As file managers do with what was cut.
TEST_F(ClipboardTest, WhatAnOwnerGivesOnlyOnceIsOfferedInItsPlace) {
  SimpleOwner owner({"_CUT_FILES"}, true);
  const auto saved = ours->save();
  ASSERT_TRUE(saved);
  // Reading used up the only copy. We own the clipboard now, under the stamp that save() returned,
  // and the other program gets the text from us.
  EXPECT_TRUE(ours->serves(saved->stamp));
  EXPECT_EQ(base::as_text(theirs->read("_CUT_FILES").value().bytes), "the text");
}

TEST_F(ClipboardTest, DoesNotTakeAnOwnerWithoutAListForAnEmptyClipboard) {
  SimpleOwner owner;
  auto saved = ours->save();
  copy_as_other_program(text("the end"));
  ASSERT_FALSE(saved);
  // Treated as empty, this clipboard would later be put back as empty and the user's content would
  // be lost.
  EXPECT_EQ(saved.error(), ClipboardError::Unreadable);
}

TEST_F(ClipboardTest, AnEmptyClipboardIsSavedAndPutBackAsSuch) {
  copy_as_other_program(text("gone soon"));
  // The clipboard belongs to a connection, so its content goes when the program does.
  theirs.reset();
  auto empty = ours->save();
  ASSERT_TRUE(empty);
  EXPECT_TRUE(empty->content->empty());

  auto offered = ours->replace(empty->stamp, text("dictated"));
  ASSERT_TRUE(offered);
  auto restored = ours->replace(*offered, empty->content);
  ASSERT_TRUE(restored);
  // Putting back nothing leaves the clipboard without an owner, which is how it was found. We do
  // not stay on as the owner of an empty list.
  EXPECT_EQ(restored->owner, 0u);
}

TEST_F(ClipboardTest, NeverReplacesACopyThatItDidNotSee) {
  std::atomic<bool> done = false;
  std::atomic<int> copies = 0;
  // Copies without pause until done is set. The jthread is joined at the end of the test and its
  // function takes no stop token, so done must be set before that.
  std::jthread user([&] {
    for (; !done; ++copies) theirs->replace(theirs->stamp().value(), text("the user's"));
  });
  int replaced = 0;
  for (int i = 0; i < 2000; ++i) {
    auto before = ours->stamp().value();
    // Lets the round end with a wait for a further copy by the user, so the next round does not
    // start from our own text.
    auto copies_before = copies.load();
    auto now = ours->replace(before, text("dictated"));
    // Between the two stamps lies our own change and no other.
    if (now) {
      // With a foreign copy in between, the number would have grown by two or more.
      EXPECT_EQ(now->changes, before.changes + 1);
      ++replaced;
    }
    while (copies == copies_before) std::this_thread::yield();
  }
  done = true;
  // If no attempt had succeeded, the check in the loop would never have run.
  EXPECT_GT(replaced, 0);
}

TEST_F(ClipboardTest, TellsWhoTookTheText) {
  auto offer = ours->replace(ours->stamp().value(), text("dictated"));
  ASSERT_TRUE(offer);
  // Both clipboards live in this test process, so its own process id stands for the reader.
  // Process 1 has read nothing from us.
  const WindowOwner reader{.client = 0, .process = getpid()}, stranger{.client = 0, .process = 1};
  auto before = std::chrono::steady_clock::now();
  EXPECT_EQ(theirs->read("TARGETS")->type, "ATOM");
  EXPECT_FALSE(ours->last_taken(*offer, reader)) << "asking for the forms takes nothing";

  auto item = theirs->read("UTF8_STRING");
  ASSERT_TRUE(item);
  EXPECT_EQ(base::as_text(item->bytes), "dictated");
  // The time lies after the start of the test, so it belongs to this reading. The same question
  // about the stranger finds nothing.
  EXPECT_GE(ours->last_taken(*offer, reader).value(), before);
  EXPECT_FALSE(ours->last_taken(*offer, stranger));
}

// Reads as slowly as the test wants.
class SlowReader {
 public:
  // Asks for the picture and returns once the owner has announced that it will send it in pieces.
  // The window has to ask for property events first, or the pieces would arrive unnoticed.
  void ask() {
    std::uint32_t events = XCB_EVENT_MASK_PROPERTY_CHANGE;
    xcb_create_window(x_, XCB_COPY_FROM_PARENT, window_, x_.root(), 0, 0, 1, 1, 0,
                      XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT, XCB_CW_EVENT_MASK,
                      &events);
    xcb_convert_selection(x_, window_, x_.atom("CLIPBOARD"), x_.atom("image/png"), property_,
                          XCB_CURRENT_TIME);
    wait(XCB_SELECTION_NOTIFY);
    next_piece();  // the announcement
  }

  // Reads the property and deletes it in the same request. The deletion tells the owner to send
  // the next piece, so the test sets the pace. The length counts units of four bytes: 1 << 24
  // allows 64 MiB, more than a whole piece.
  std::vector<std::uint8_t> next_piece() {
    auto piece = x_.reply(xcb_get_property_reply,
                          xcb_get_property(x_, true, window_, property_, XCB_ATOM_ANY, 0, 1 << 24));
    auto* first = static_cast<std::uint8_t*>(xcb_get_property_value(piece->get()));
    return {first, first + xcb_get_property_value_length(piece->get())};
  }

  void wait_for_piece() { wait(XCB_PROPERTY_NOTIFY); }

 private:
  // Requests may still sit in the local buffer, so they are flushed first. Events of other types
  // are thrown away: while ask() waits for the answer, this drops the property event of the
  // announcement, which would otherwise pass for the first piece.
  void wait(int type) {
    xcb_flush(x_);
    while (X11Owned<xcb_generic_event_t> event{xcb_wait_for_event(x_)}) {
      if ((event->response_type & 0x7f) != type) continue;
      if (type != XCB_PROPERTY_NOTIFY) return;
      auto& change = reinterpret_cast<xcb_property_notify_event_t&>(*event);
      // Our own deletions raise property events too, and those are no pieces.
      if (change.state == XCB_PROPERTY_NEW_VALUE) return;
    }
  }

  X11Connection x_ = X11Connection::open().value();
  xcb_window_t window_ = xcb_generate_id(x_);
  xcb_atom_t property_ = x_.atom("_SLOW");
};

TEST_F(ClipboardTest, AReaderGetsTheWholeContentThoughSomebodyCopiesMeanwhile) {
  SecretBytes picture(3 * 1024 * 1024 + 1);
  base::fill_random(picture);
  ASSERT_TRUE(
      ours->replace(ours->stamp().value(), shared({{"image/png", "image/png", 8, picture}})));
  SlowReader reader;
  reader.ask();
  // The transfer has begun but none of the picture has been read. The new copy takes the clipboard
  // away, and we still have to serve this reader to the end.
  copy_as_other_program(text("a new copy"));

  std::vector<std::uint8_t> received;
  for (;;) {
    reader.wait_for_piece();
    auto piece = reader.next_piece();
    // A piece of length zero marks the end of the transfer.
    if (piece.empty()) break;
    received.insert(received.end(), piece.begin(), piece.end());
  }
  EXPECT_TRUE(std::ranges::equal(received, picture));
  // Returns because the other program has already taken the clipboard over.
  ours->wait_until_replaced();
}

TEST(X11ConnectionTest, WhatWasSentBeforeItsEndArrives) {
  auto other = X11Connection::open().value();
  auto ours = std::make_optional(X11Connection::open().value());
  const auto property = other.atom("_LAST_WORDS");
  xcb_grab_server(other);  // it reads nothing from us meanwhile
  // Waits until the server is really held, so that what we send next stays unread there.
  other.synchronize();
  xcb_change_property(*ours, XCB_PROP_MODE_REPLACE, other.root(), property, XCB_ATOM_STRING, 8, 3,
                      "bye");
  xcb_flush(*ours);
  // Closing may have to wait for the server, which answers nobody else while it is held. It runs
  // on a thread of its own so that this one stays free to let the server go.
  std::jthread closing([&] { ours.reset(); });
  // Gives the closing time to begin while the server is still held. A connection that simply
  // dropped its unread requests would lose the text here.
  std::this_thread::sleep_for(std::chrono::milliseconds(50));
  xcb_ungrab_server(other);
  xcb_flush(other);
  closing.join();

  auto heard = other.reply(
      xcb_get_property_reply,
      xcb_get_property(other, true, other.root(), property, XCB_GET_PROPERTY_TYPE_ANY, 0, 1));
  ASSERT_TRUE(heard);
  EXPECT_EQ(xcb_get_property_value_length(heard->get()), 3);
}

}  // namespace
}  // namespace quillvox::desktop
