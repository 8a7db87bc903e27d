// What the library computes, once more: in double precision, with the definitions in place of quick
// forms.
#pragma once

#include "langid/image.h"

namespace langid {

Table levels(const Table& filters, const Row& sound);  // a row every 10 ms, with the bands in it
Row probabilities(const Image& image, const Row& sound, bool full_window);

}  // namespace langid
