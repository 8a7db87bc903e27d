// Brings a kept recording to the service, as a sound file that any program plays. A short one goes
// into the request that names it, a longer one ahead of that, in pieces. Each is read from the disk
// when its turn has come, so that nothing goes of a recording that was deleted meanwhile.
#pragma once

#include <functional>

#include "base/digest.h"
#include "dictation/history/kept_recordings.h"
#include "service/sharing/requests.h"

namespace quillvox::sharing {

struct SoundUpload {
  base::SecretBytes whole;    // of a short one: it isn't sent yet
  std::uint64_t pieces = 0;   // of a longer one
  base::Sha256Digest digest;  // of all of it

  // How the request speaks of it.
  std::optional<std::uint64_t> chunks() const {
    return pieces ? std::optional(pieces) : std::nullopt;
  }
  void put_into(Body& body) {
    if (!whole.empty()) body.put_first("audioWav", std::exchange(whole, {}));
  }
};

// What the service answers to a piece.
struct PieceReceived {
  bool received = false;
};
RECORD(PieceReceived, FIELD(received))

// `send` answers whether the service took the piece. TooLarge: it takes none as long as this.
using SendPiece = std::function<Or<PieceReceived>(std::uint64_t index, base::SecretBytes piece)>;
Or<SoundUpload> upload_sound(history::KeptRecordings& recordings,
                             const history::KeptRecording& recording, const SendPiece& send);

}  // namespace quillvox::sharing
