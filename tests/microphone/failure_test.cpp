#include "system/microphone/failure.h"

#include <gtest/gtest.h>

using namespace quillvox::microphone;
using namespace std::chrono_literals;

TEST(CaptureFailure, SaysWhatHappenedToWhichDeviceAndWhen) {
  const DeviceDescriptor mic{"id", "USB Mic", "PulseAudio"};
  EXPECT_EQ((CaptureFailure{CaptureErrorKind::Stalled, "x", mic, 12340ms}.text()),
            "USB Mic (PulseAudio) stopped delivering audio 12.3 s into the stream: x");
  EXPECT_EQ(CaptureFailure{CaptureErrorKind::NoAudio}.text(),
            "the input device never delivered audio");
  // Not the device's doing, so it isn't named.
  EXPECT_EQ((CaptureFailure{CaptureErrorKind::SinkStalled, "", mic}.text()),
            "the sink stopped returning");
}
