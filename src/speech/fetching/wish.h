// What the user wants done about a pack that isn't there. It outlives the program.
#pragma once

#include "speech/pack/place.h"

namespace quillvox::fetching {

enum class Wish : std::uint8_t { Nothing, Fetch, Pause };
TEXTS(Wish, {Nothing, "done"}, {Fetch, "requested"}, {Pause, "paused"})

Wish read_wish(const pack::Place& place);
bool write_wish(const pack::Place& place, Wish wish);

}  // namespace quillvox::fetching
