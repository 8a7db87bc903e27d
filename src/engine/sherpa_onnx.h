// The calls of sherpa-onnx that recognise a recording as a whole. The library stands on the neural
// runtime beside it and comes without headers, so what it reads and writes is declared by hand.
//
// It ends the process over some files that don't fit each other, and throws over others. It must
// only run in a worker.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <expected>
#include <map>
#include <optional>
#include <string>

#include "base/files.h"

namespace quillvox::engine::sherpa {

// Where the members of the library's configuration lie, in bytes. Later versions add some at the
// end; functions() refuses a version in which these lie elsewhere.
enum class Number : std::size_t {
  SampleRate = 0,
  Features = 4,
  Threads = 112,
  Verbose = 116,
  SenseVoiceDigits = 176,
};
enum class Text : std::size_t {
  TransducerEncoder = 8,
  TransducerDecoder = 16,
  TransducerJoiner = 24,
  NemoCtc = 40,
  WhisperEncoder = 48,
  WhisperDecoder = 56,
  WhisperLanguage = 64,
  WhisperTask = 72,
  Tokens = 104,
  Provider = 120,
  ModelType = 128,
  SenseVoice = 160,
  SenseVoiceLanguage = 168,
  MoonshinePreprocessor = 184,
  MoonshineEncoder = 192,
  MoonshineUncachedDecoder = 200,
  MoonshineCachedDecoder = 208,
  MoonshineMergedDecoder = 216,
  ZipformerCtc = 248,
  DecodingMethod = 528,
};

class Config {
 public:
  Config() = default;
  Config(const Config&) = delete;  // it holds pointers into itself

  void set(Number member, std::int32_t value);
  void set(Text member, std::string value);
  void clear(Text member);
  const void* data() const { return block_.data(); }

 private:
  std::map<Text, std::string> texts_;
  alignas(8) std::array<std::byte, 2048> block_{};  // three times what the library reads
};

// Objects of the library.
struct Recogniser;
struct Stream;

// Null where a family has no such thing. Times are in seconds.
struct Result {
  const char* text;
  const float* starts;
  std::int32_t token_count;
  const char* joined_tokens;
  const char* const* tokens;  // " hel", "lo"
  const char* json;
  const char* language;
  const char* emotion;
  const char* event;
  const float* durations;
};

struct Functions {
  const char* (*version)();
  Recogniser* (*create_recogniser)(const void* config);
  void (*set_config)(Recogniser*, const void* config);
  void (*destroy_recogniser)(Recogniser*);
  Stream* (*create_stream)(Recogniser*);
  void (*set_option)(Stream*, const char* name, const char* value);
  void (*accept_waveform)(Stream*, std::int32_t rate, const float* samples, std::int32_t count);
  void (*decode)(Recogniser*, Stream*);
  const Result* (*result)(Stream*);
  void (*destroy_result)(const Result*);
  void (*destroy_stream)(Stream*);
};

// Some families answer a failed run with an empty text, as if nobody had spoken, and only print
// what happened. This notices it: nothing of standard error gets out while the object lives, all of
// it afterwards.
class FailureWatch {
 public:
  FailureWatch();
  FailureWatch(const FailureWatch&) = delete;
  ~FailureWatch();
  std::optional<std::string> failure() const;

 private:
  std::string printed() const;
  const base::FileDescriptor printed_, standard_error_;
};

// Loaded and checked by the first call, and kept until the process ends. The error is for the user.
const std::expected<Functions, std::string>& functions();

}  // namespace quillvox::engine::sherpa
