/*
 * Checks the sentences that failures are turned into: device, host in brackets, event, time and
 * detail, with absent parts left out.
 */
#include "system/microphone/failure.h"

#include <gtest/gtest.h>

using namespace quillvox::microphone;
using namespace std::chrono_literals;

TEST(MicrophoneFailure, SaysWhatHappenedToWhichDeviceAndWhen) {
  const DeviceDescriptor mic{"id", "USB Mic", "PulseAudio"};
  // The time is given in seconds with one decimal: 12340 ms read 12.3 s.
  EXPECT_EQ((MicrophoneFailure{MicrophoneFailureKind::Stalled, "x", mic, 12340ms}.text()),
            "USB Mic (PulseAudio) stopped delivering audio 12.3 s into the stream: x");
  EXPECT_EQ(MicrophoneFailure{MicrophoneFailureKind::NoAudio}.text(),
            "the input device never delivered audio");
  // Not the device's doing, so it isn't named.
  EXPECT_EQ((MicrophoneFailure{MicrophoneFailureKind::SinkStalled, "", mic}.text()),
            "the sink stopped returning");
}
