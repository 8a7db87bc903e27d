// Other programs play more quietly while the user speaks.
#pragma once

#include <optional>

#include "base/child_process.h"

namespace quillvox::recording {

inline constexpr char kQuietPlaybackArgument[] = "--quillvox-quiet-playback";

// For as long as it isn't released. A process of its own sees to that, so that the music is as loud
// as before even when this program is killed: the sound server would remember the low volume.
class QuietPlayback {
 public:
  QuietPlayback();
  ~QuietPlayback();
  void release() { held_.close(); }

 private:
  std::optional<base::ChildProcess> keeper_;
  base::FileDescriptor held_;
};

// That process: until its input ends. Answers its exit status.
int keep_playback_quiet();

}  // namespace quillvox::recording
