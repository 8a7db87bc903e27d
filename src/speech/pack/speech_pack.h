// The speech pack that dictation works with.
#pragma once

#include <expected>
#include <memory>

#include "base/watch.h"
#include "speech/pack/preparation_view.h"
#include "speech/pack/verified_pack.h"

namespace quillvox::pack {

// Whoever prepares it is elsewhere: speech/fetching also brings packs over the network, which the
// programs that only use one never load. Any thread may call any member.
class SpeechPack {
 public:
  virtual ~SpeechPack() = default;

  // The verified pack, looked at anew: a file that changed since the check is noticed here. Stale:
  // it is being checked, and will be there soon. Network: it must be fetched first.
  virtual std::expected<std::shared_ptr<const VerifiedPack>, PreparationError> ready() = 0;

  const base::Watch<PreparationView>& view() const { return view_; }
  base::Watch<PreparationView>& view() { return view_; }

 protected:
  base::Watch<PreparationView> view_;
};

}  // namespace quillvox::pack
