/*
 * Follows a pasted text through the accessibility interface and answers how it reads once an edit
 * has rested. await_correction first polls until Place::find sees the text right before the caret,
 * then takes turns between waiting for a change and reading the place again. A Place marks the
 * text by its start and by its distance from the field's end, so the text may grow or shrink while
 * both sides must stay as they were.
 */
#include "dictation/delivery/correction.h"

#include <algorithm>

#include "base/channel.h"

namespace quillvox::delivery {
namespace {

using namespace std::chrono_literals;
using base::SecretBytes;
using desktop::FieldEvent;
using std::chrono::steady_clock;

constexpr auto kSearch = 1200ms, kSearchEvery = 70ms;
constexpr auto kLookEvery = 300ms, kSettled = 900ms;
constexpr int kMostAdded = 33;  // whoever writes more goes on with the text
constexpr int kAround = 16;

// The text within its field. What stands on both sides tells whether it is still the same place.
struct Place {
  static std::optional<Place> find(desktop::Accessibility& fields, const PastedText& pasted) {
    const auto end = fields.caret(pasted.field);
    const auto length = fields.length(pasted.field);
    if (!end || !length || *end <= pasted.start || *end > *length) return {};
    if (fields.text(pasted.field, pasted.start, *end) != base::as_text(pasted.text)) return {};
    // With a start of 10, the caret at 15 and a field of 40, `behind` is 25 and `size` 5. If the
    // user adds two letters, the field has 42 and read takes the end as 42 - 25 = 17.
    Place place{&fields, pasted.field, pasted.start, *length - *end, *end - pasted.start};
    place.around = place.read_around(*length);
    return place;
  }

  std::optional<SecretBytes> read() const {
    const auto length = fields->length(field);
    if (!length) return {};
    const int end = *length - behind;
    // An end before the start means that more is gone than the text itself. An end equal to the
    // start passes here and gives an empty text, which await_correction takes as the end of its
    // search.
    if (end < start || end - start > size + kMostAdded || read_around(*length) != around) return {};
    const auto text = fields->text(field, start, end);
    return text ? std::optional(base::secret_copy(base::as_bytes(*text))) : std::nullopt;
  }

  SecretBytes read_around(int length) const {
    const int end = length - behind;
    const auto before = fields->text(field, std::max(0, start - kAround), start);
    const auto after = fields->text(field, end, std::min(length, end + kAround));
    // The null character keeps the sides apart: "ab" before and "c" after differ from "a" before
    // and "bc" after.
    return base::secret_copy(base::as_bytes(before.value_or("") + '\0' + after.value_or("")));
  }

  desktop::Accessibility* fields;
  desktop::AccessibleElement field;
  int start, behind, size;  // `behind`: how much follows the text
  SecretBytes around = {};
};

}  // namespace

std::optional<SecretBytes> await_correction(desktop::Accessibility& fields,
                                            const PastedText& pasted,
                                            const base::OperationBudget& budget,
                                            const std::function<bool()>& goes_on) {
  // The field tells of changes, so that nobody wakes up while the user leaves the text alone. It
  // tells of each letter; one of them is enough.
  const auto end = budget.deadline().value();
  base::Channel<FieldEvent> changes(1);
  const std::stop_callback stop(budget.stop_token(), [&] { changes.close(); });
  // Watching begins before the search, so that an edit made between finding the text and the first
  // wait still leaves an event.
  const auto events = fields.watch(pasted.field, [&](FieldEvent event) {
    if (event == FieldEvent::Text) changes.try_send(event);
  });

  const auto search_end = steady_clock::now() + kSearch;
  auto place = Place::find(fields, pasted);
  while (!place) {
    if (steady_clock::now() > search_end || !budget.sleep_for(kSearchEvery)) return {};
    place = Place::find(fields, pasted);
  }
  SecretBytes last = pasted.text;
  auto since = steady_clock::now();
  while (budget.sleep_for(kLookEvery) && goes_on()) {
    auto now = place->read();
    if (!now || now->empty()) return {};
    if (*now != last) {
      last = std::move(*now);
      // Each further edit starts the 900 ms anew, which takes about three looks without a change.
      since = steady_clock::now();
    } else if (last != pasted.text && steady_clock::now() - since >= kSettled) {
      return last;
    }
    // Only an untouched text is waited for by event. Once it differs, the loop must go on by the
    // clock, because resting sends no event. An edit that is undone leads back to this wait.
    if (last == pasted.text && !changes.receive(end - steady_clock::now())) return {};
  }
  return {};
}

}  // namespace quillvox::delivery
