// The built pages, as a GResource bundle inside the executable. The build passes the bundle's path.
#include "desktop/pages.h"

asm(".section .rodata\n"
    ".balign 16\n"
    "quillvox_pages_begin: .incbin \"" QUILLVOX_PAGES
    "\"\n"
    "quillvox_pages_end:\n"
    ".previous");

extern "C" const char quillvox_pages_begin[], quillvox_pages_end[];

namespace quillvox::desktop {

std::string_view built_pages() {
  return {quillvox_pages_begin, quillvox_pages_end};
}

}  // namespace quillvox::desktop
