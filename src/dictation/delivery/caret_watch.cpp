#include "dictation/delivery/caret_watch.h"

namespace quillvox::delivery {
namespace {

// Keys that people choose for dictating, and the wheel, leave the caret alone.
bool may_move_caret(const keys::KeyEvent& event) {
  if (event.modifier != 0) return false;
  if (event.place >= keys::kMousePlaces) return event.key != keys::Key::None;
  const auto name = keys::name_of(event.key);
  const bool is_function_key =
      name.size() > 1 && name[0] == 'f' && name[1] >= '1' && name[1] <= '9';
  return !is_function_key && event.key != keys::Key::Pause;
}

}  // namespace

bool CaretWatch::on_key(const keys::KeyEvent& event) {
  if (event.pressed && may_move_caret(event)) ++moves_;
  return false;
}

}  // namespace quillvox::delivery
