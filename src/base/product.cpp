/*
 * Defines the version constant from a build macro, with no run-time initialization.
 */
#include "base/product.h"

namespace quillvox::base {

constinit const std::string_view kVersion = QUILLVOX_VERSION;

}  // namespace quillvox::base
