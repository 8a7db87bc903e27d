#include "system/keys/gate.h"

namespace quillvox::keys {
namespace {

constexpr std::uint64_t kClosed = std::uint64_t{1} << 63;
constexpr int kGenerationShift = 5, kOrdinalShift = 24;
constexpr std::uint64_t kLastGeneration = 0x7ffff;
constexpr std::uint64_t kLastOrdinal = 0x7f'ffff'ffff;

constexpr std::uint64_t kPending = PhysicalGate::Pending, kStopping = PhysicalGate::Stopping,
                        kTerminal = PhysicalGate::Terminal, kEscaped = PhysicalGate::Escaped,
                        kReleased = PhysicalGate::Released;
constexpr std::uint64_t kState = kPending | kStopping | kTerminal | kEscaped | kReleased;

std::uint32_t generation_of(std::uint64_t word) {
  return static_cast<std::uint32_t>(word >> kGenerationShift & kLastGeneration);
}
std::uint64_t ordinal_of(std::uint64_t word) {
  return word >> kOrdinalShift & kLastOrdinal;
}

// Whether of the bits in `looked_at`, which always include "closed", exactly `set` are set.
bool is(std::uint64_t word, std::uint64_t looked_at, std::uint64_t set) {
  return (word & (kClosed | looked_at)) == set;
}

}  // namespace

template <class Allowed, class Next>
std::optional<std::uint64_t> PhysicalGate::update(Allowed&& allowed, Next&& next) {
  auto word = word_.load();
  do {
    if (!allowed(word)) return {};
  } while (!word_.compare_exchange_weak(word, next(word)));
  return word;
}

bool PhysicalGate::is_closed() const {
  return word_.load() & kClosed;
}
void PhysicalGate::close() {
  word_.fetch_or(kClosed | kTerminal);
}

std::optional<std::uint64_t> PhysicalGate::count_event(PressKind kind) {
  auto current = generation_of(word_.load());
  auto same_press = [&](auto word) { return generation_of(word) == current; };

  if (kind == PressKind::Escape &&
      !update(
          [&](auto word) {
            return same_press(word) &&
                   is(word, kPending | kTerminal | kEscaped | kReleased, kPending | kReleased);
          },
          [](auto word) { return word | kEscaped; })) {
    return {};
  }

  auto old = update([](auto word) { return is(word, 0, 0) && ordinal_of(word) < kLastOrdinal; },
                    [&](auto word) {
                      auto terminal = kind == PressKind::Reset ? kTerminal : 0;
                      return (word + (std::uint64_t{1} << kOrdinalShift)) | terminal;
                    });
  if (!old) {
    close();  // it was closed, or can't count further
    return {};
  }

  if (kind == PressKind::Up || kind == PressKind::MouseUp) {
    update(
        [&](auto word) {
          return same_press(word) && is(word, kPending | kTerminal | kReleased, kPending);
        },
        [](auto word) { return word | kReleased; });
  }
  return ordinal_of(*old) + 1;
}

bool PhysicalGate::is_stopping_and_escaped() const {
  return is(word_.load(), kStopping | kEscaped, kStopping | kEscaped);
}

std::optional<PhysicalReservation> PhysicalGate::begin_generation(
    std::shared_ptr<const PhysicalPress> press) {
  auto word = word_.load();
  if (generation_of(word) == kLastGeneration) close();
  if (!is(word, 0, 0) || generation_of(word) == kLastGeneration ||
      ordinal_of(word) != press->ordinal) {
    return {};
  }
  auto generation = generation_of(word) + 1;
  auto next = ordinal_of(word) << kOrdinalShift | std::uint64_t{generation} << kGenerationShift;
  if (!word_.compare_exchange_strong(word, next)) return {};
  return PhysicalReservation(std::move(press), generation);
}

// The generation is the gate's, and the gesture thread has seen all that the listener reported.
bool PhysicalReservation::is_current(std::uint64_t word) const {
  auto consumed = press_->gate->consumed_ordinal();
  return generation_of(word) == generation_ && ordinal_of(word) == consumed &&
         consumed >= press_->ordinal;
}

bool PhysicalReservation::in_state(std::uint8_t state) const {
  auto word = press_->gate->word_.load();
  return is(word, kState, state) && is_current(word);
}

bool PhysicalReservation::is_live() const {
  return in_state(0);
}

bool PhysicalReservation::admit() const {
  auto word = press_->gate->word_.load();
  return is(word, kState, 0) && is_current(word) &&
         press_->gate->word_.compare_exchange_strong(word, word | kPending);
}

bool PhysicalReservation::is_escaped() const {
  auto word = press_->gate->word_.load();
  return generation_of(word) == generation_ && (word & kEscaped) != 0;
}

bool PhysicalReservation::mark(std::uint64_t bits) const {
  return press_->gate
      ->update([&](auto word) { return generation_of(word) == generation_; },
               [&](auto word) { return word | bits; })
      .has_value();
}
bool PhysicalReservation::mark_stopping() const {
  return mark(kStopping);
}
bool PhysicalReservation::mark_terminal() const {
  return mark(kTerminal);
}

}  // namespace quillvox::keys
