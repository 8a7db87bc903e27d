// For what one thread gives to another through GLib. The thread sanitizer doesn't see GLib's locks,
// and would take each use of it on the other thread for a race.
#pragma once

#ifdef __SANITIZE_THREAD__
#include <sanitizer/tsan_interface.h>
#endif

namespace quillvox::base {

// On the thread that gives, before GLib gets it.
inline void hand_over([[maybe_unused]] void* what) {
#ifdef __SANITIZE_THREAD__
  __tsan_release(what);
#endif
}

// On the thread that GLib gave it to, before its first use.
inline void take_over([[maybe_unused]] void* what) {
#ifdef __SANITIZE_THREAD__
  __tsan_acquire(what);
#endif
}

}  // namespace quillvox::base
