// What the program and its recognition workers say to each other, and the results that travel in
// these messages; frames.h carries them. Times are in milliseconds, audio is mono at 16 kHz.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/records.h"

namespace quillvox::engine {

// 16 samples make a millisecond. CpuStream waits for this many new samples before it hears again,
// and frames.cpp works out minutes of audio from it.
inline constexpr std::uint32_t kSampleRate = 16'000;

// ---- Devices and models ----

enum class DeviceType : std::uint8_t { Cpu, Gpu, Igpu, Accel, Unknown };
// A value added to the enum needs its text here as well.
TEXTS(DeviceType, {Cpu, "Cpu"}, {Gpu, "Gpu"}, {Igpu, "Igpu"}, {Accel, "Accel"},
      {Unknown, "Unknown"})

// A device that can run a model.
struct DeviceInfo {
  // Serves as the label when there is no description, and in the key when there is no identifier.
  std::string name;
  std::string description;
  // The first part of the key, so equal identifiers of different kinds stay apart.
  std::string kind;
  DeviceType device_type = DeviceType::Unknown;
  // For device_key, an empty identifier is the same as none.
  std::optional<std::string> device_id;
  std::uint64_t memory_total = 0;      // bytes
  std::optional<std::uint64_t> index;  // its place in the engine's list
  // Nothing here keeps it in step with the fields it is made from. After a change of kind,
  // device_id or name it must be set again with device_key.
  std::string key;                     // what settings remember it by

  // A GPU built into the processor counts, too. Accel and Unknown don't, so a device whose type
  // was never set is no GPU.
  bool is_gpu() const { return device_type == DeviceType::Gpu || device_type == DeviceType::Igpu; }
  // Refers to a string inside this device and mustn't outlive it.
  const std::string& label() const { return description.empty() ? name : description; }
  // Compares every field, the index included: the same device at another place in the list is not
  // equal. To find a device again, compare keys.
  bool operator==(const DeviceInfo&) const = default;
};
RECORD(DeviceInfo, FIELD(name), FIELD(description), FIELD(kind), FIELD(device_type),
       FIELD(device_id), FIELD(memory_total), FIELD(index), FIELD(key))

// The key of a device: the JSON list of its kind and its identifier, or its name when it has none.
std::string device_key(const DeviceInfo& device);

enum class EngineBackend : std::uint8_t { Auto, Cpu, CpuAccel, Metal, Vulkan, Cuda, Rocm };
TEXTS(EngineBackend, {Auto, "Auto"}, {Cpu, "Cpu"}, {CpuAccel, "CpuAccel"}, {Metal, "Metal"},
      {Vulkan, "Vulkan"}, {Cuda, "Cuda"}, {Rocm, "Rocm"})

// Which device a model goes to.
struct AutoDevice {
  // Without members, two of them are equal at all times. The operator is needed because a variant
  // can be compared only if each alternative can.
  bool operator==(const AutoDevice&) const = default;
};
struct PreferredDevice {  // this GPU, or the engine's choice when it is gone
  std::string key;
  bool operator==(const PreferredDevice&) const = default;
};
struct ExactDevice {  // this GPU and no other
  std::string key;
  bool operator==(const ExactDevice&) const = default;
};
struct DeviceAtIndex {
  // Unlike a key, it may mean another device once the list changes.
  std::uint64_t index = 0;
  bool operator==(const DeviceAtIndex&) const = default;
};
using DeviceSelector = std::variant<AutoDevice, PreferredDevice, ExactDevice, DeviceAtIndex>;

// A struct with one member takes the JSON form of that member.
inline const records::Type& describe(records::Tag<PreferredDevice>) {
  // Holds only while the string is the sole member; with a second one the struct would need a
  // RECORD. ExactDevice has the same form, and only the name in the union below tells the two
  // apart.
  return records::type_of<std::string>();
}
inline const records::Type& describe(records::Tag<ExactDevice>) {
  return records::type_of<std::string>();
}
inline const records::Type& describe(records::Tag<DeviceAtIndex>) {
  return records::type_of<std::uint64_t>();
}
// The names stand in the order of the variant's alternatives, so the two lists must change
// together.
UNION(DeviceSelector, External, "Auto", "Key", "ExactKey", "Index")

enum class TimestampKind : std::uint8_t { None, Auto, Segment, Word, Token };
TEXTS(TimestampKind, {None, "None"}, {Auto, "Auto"}, {Segment, "Segment"}, {Word, "Word"},
      {Token, "Token"})

struct Capabilities {
  std::int32_t native_sample_rate = 0;
  std::vector<std::string> languages;
  std::vector<std::string> translate_target_languages;
  TimestampKind max_timestamp_kind = TimestampKind::None;
  bool supports_language_detect = false;
  bool supports_translate = false;
  bool supports_streaming = false;
  bool supports_spec_decode = false;
  std::int64_t max_audio_ms = 0;  // 0: no limit

  bool operator==(const Capabilities&) const = default;
};
// Each member is named a second time here; one that is added to the struct but not to this list
// doesn't travel.
RECORD(Capabilities, FIELD(native_sample_rate), FIELD(languages), FIELD(translate_target_languages),
       FIELD(max_timestamp_kind), FIELD(supports_language_detect), FIELD(supports_translate),
       FIELD(supports_streaming), FIELD(supports_spec_decode), FIELD(max_audio_ms))

// The model that a worker holds.
struct LoadedInfo {
  std::string engine_version;
  std::optional<DeviceInfo> bound_device;
  std::string arch;
  std::string variant;
  std::string backend;
  std::string device;  // for display
  bool on_gpu = false;
  Capabilities capabilities;
  bool supports_initial_prompt = false;
  bool supports_long_form = false;
  bool supports_vocabulary = false;

  // Reaches into bound_device and capabilities, which is why these have comparisons of their own.
  bool operator==(const LoadedInfo&) const = default;
};
RECORD(LoadedInfo, FIELD(engine_version, Defaulted), FIELD(bound_device), FIELD(arch),
       FIELD(variant), FIELD(backend), FIELD(device), FIELD(on_gpu), FIELD(capabilities),
       FIELD(supports_initial_prompt), FIELD(supports_long_form), FIELD(supports_vocabulary))

// ---- Options of a run ----

enum class Task : std::uint8_t { Transcribe, Translate, Instruct };
TEXTS(Task, {Transcribe, "Transcribe"}, {Translate, "Translate"}, {Instruct, "Instruct"})

enum class Toggle : std::uint8_t { Default, Off, On };
// Default is not Off: a request without a wish stays distinct from one that turns something off.
// RunOptions starts all its toggles with Default.
TEXTS(Toggle, {Default, "Default"}, {Off, "Off"}, {On, "On"})

// Absent options keep the engine's own values.
struct WhisperRunOptions {
  std::optional<std::string> initial_prompt;
  // Has three states: on, off, and left to the engine.
  std::optional<bool> condition_on_prev_tokens;
  // Zero is a value like others here; only an absent option leaves the choice to the engine.
  std::optional<float> temperature;
  std::optional<float> temperature_inc;
  std::optional<float> compression_ratio_thold;
  std::optional<float> logprob_thold;
  std::optional<float> no_speech_thold;
  std::optional<std::int32_t> max_prev_context_tokens;
  std::optional<std::uint32_t> seed;
  std::optional<float> max_initial_timestamp;
};
RECORD_AS(WhisperRunOptions, "WhisperRunOptions", Defaulted, FIELD(initial_prompt),
          FIELD(condition_on_prev_tokens), FIELD(temperature), FIELD(temperature_inc),
          FIELD(compression_ratio_thold), FIELD(logprob_thold), FIELD(no_speech_thold),
          FIELD(max_prev_context_tokens), FIELD(seed), FIELD(max_initial_timestamp))
using RunFamily = std::variant<WhisperRunOptions>;
UNION(RunFamily, External, "Whisper")

struct RunOptions {
  Task task = Task::Transcribe;
  TimestampKind timestamps = TimestampKind::None;
  Toggle pnc = Toggle::Default;      // punctuation and capital letters
  Toggle itn = Toggle::Default;      // numbers as digits
  Toggle diarize = Toggle::Default;  // who spoke
  std::optional<std::string> language;
  // Without a language: those to choose from, or all that the model knows when there are none.
  std::vector<std::string> spoken;
  // Separate from language, which is the one spoken in the recording.
  std::optional<std::string> target_language;
  bool keep_special_tags = false;
  std::int32_t spec_k_drafts = 0;
  std::optional<RunFamily> family;
  std::vector<std::string> vocabulary;
  std::optional<std::string> prompt;
  std::optional<std::string> prefix;
};
RECORD_AS(RunOptions, "RunOptions", Defaulted, FIELD(task), FIELD(timestamps), FIELD(pnc),
          FIELD(itn), FIELD(diarize), FIELD(language), FIELD(spoken), FIELD(target_language),
          FIELD(keep_special_tags), FIELD(spec_k_drafts), FIELD(family), FIELD(vocabulary),
          FIELD(prompt), FIELD(prefix))

// ---- Results ----

// A number that an engine may leave undefined: null in a message, not-a-number here.
struct Figure {
  // Starts at 0, which reads as a real result; an undefined one must be set to not-a-number. That
  // is unequal even to itself, so test for it with std::isnan and not with ==.
  float value = 0;
};
// Defined in messages.cpp, for a plain float's reader doesn't do here: null has to become
// not-a-number.
const records::Type& describe(records::Tag<Figure>);

struct Segment {
  std::int64_t t0_ms = 0;
  std::int64_t t1_ms = 0;
  // Together with n_words, a range in Transcript::words: 5 and 3 mean the words 5, 6 and 7. With
  // n_words at 0 the range is empty, whatever first_word says.
  std::int32_t first_word = 0;
  std::int32_t n_words = 0;
  // The same kind of range, in Transcript::tokens.
  std::int32_t first_token = 0;
  std::int32_t n_tokens = 0;
  std::string text;
  std::int32_t speaker_id = 0;
};
RECORD_AS(Segment, "Segment", Defaulted, FIELD(t0_ms), FIELD(t1_ms), FIELD(first_word),
          FIELD(n_words), FIELD(first_token), FIELD(n_tokens), FIELD(text), FIELD(speaker_id))

struct SpeakerSegment {
  std::int64_t t0_ms = 0;
  std::int64_t t1_ms = 0;
  std::int32_t speaker_id = 0;
  Figure p;
};
RECORD_AS(SpeakerSegment, "SpeakerSegment", Defaulted, FIELD(t0_ms), FIELD(t1_ms),
          FIELD(speaker_id), FIELD(p))

struct Word {
  std::int64_t t0_ms = 0;
  std::int64_t t1_ms = 0;
  // A place in Transcript::segments. The default 0 names the first segment and doesn't mean
  // "none". Whoever removes or inserts a segment must renumber this in the words and tokens that
  // follow.
  std::int32_t seg_index = 0;
  std::int32_t first_token = 0;
  std::int32_t n_tokens = 0;
  std::string text;
};
RECORD_AS(Word, "Word", Defaulted, FIELD(t0_ms), FIELD(t1_ms), FIELD(seg_index), FIELD(first_token),
          FIELD(n_tokens), FIELD(text))

struct Token {
  std::int32_t id = 0;
  Figure p;
  std::int64_t t0_ms = 0;
  std::int64_t t1_ms = 0;
  std::int32_t seg_index = 0;
  // The way back from Word::first_token: if word 4 has first_token 9 and n_tokens 2, then tokens 9
  // and 10 have 4 here.
  std::int32_t word_index = 0;
  std::string text;
};
RECORD_AS(Token, "Token", Defaulted, FIELD(id), FIELD(p), FIELD(t0_ms), FIELD(t1_ms),
          FIELD(seg_index), FIELD(word_index), FIELD(text))

struct Timings {
  // Figures and not plain floats, so that an engine can leave a time undefined.
  Figure load_ms;
  Figure mel_ms;
  Figure encode_ms;
  Figure decode_ms;
};
RECORD_AS(Timings, "Timings", Defaulted, FIELD(load_ms), FIELD(mel_ms), FIELD(encode_ms),
          FIELD(decode_ms))

// Segments, words and tokens name each other by their places in these lists.
struct Transcript {
  std::string text;
  std::string raw_text;  // before any processing
  std::optional<std::string> language;
  TimestampKind timestamp_kind = TimestampKind::None;
  std::vector<Segment> segments;
  std::vector<SpeakerSegment> speaker_segments;
  // Removing a word here shifts the places that segments and tokens refer to.
  std::vector<Word> words;
  std::vector<Token> tokens;
  Timings timings;
};
RECORD_AS(Transcript, "Transcript", Defaulted, FIELD(text), FIELD(raw_text), FIELD(language),
          FIELD(timestamp_kind), FIELD(segments), FIELD(speaker_segments), FIELD(words),
          FIELD(tokens), FIELD(timings))

// ---- Live streams ----

enum class CommitPolicy : std::uint8_t { Auto, OnFinalize, StablePrefix };
// CpuStream sets only OnFinalize apart: everything stays tentative until the stream has ended.
// With the other two, text is committed as soon as it stands.
TEXTS(CommitPolicy, {Auto, "Auto"}, {OnFinalize, "OnFinalize"}, {StablePrefix, "StablePrefix"})

struct ParakeetStreamOptions {
  std::optional<std::int32_t> att_context_right;
};
// A RECORD although there is one member, so unlike the device selectors it keeps the name of its
// field in the message.
RECORD(ParakeetStreamOptions, FIELD(att_context_right))
struct ParakeetBufferedStreamOptions {
  std::optional<std::int32_t> left_ms;
  std::optional<std::int32_t> chunk_ms;
  std::optional<std::int32_t> right_ms;
};
RECORD(ParakeetBufferedStreamOptions, FIELD(left_ms), FIELD(chunk_ms), FIELD(right_ms))
struct MoonshineStreamingOptions {
  std::optional<std::int32_t> min_decode_interval_ms;
};
RECORD(MoonshineStreamingOptions, FIELD(min_decode_interval_ms))
struct VoxtralRealtimeStreamOptions {
  std::optional<std::int32_t> num_delay_tokens;
  std::optional<std::int32_t> min_decode_interval_ms;
};
RECORD(VoxtralRealtimeStreamOptions, FIELD(num_delay_tokens), FIELD(min_decode_interval_ms))
using StreamFamily = std::variant<ParakeetStreamOptions, ParakeetBufferedStreamOptions,
                                  MoonshineStreamingOptions, VoxtralRealtimeStreamOptions>;
// The name tells which alternative a message holds. The fields couldn't: min_decode_interval_ms
// occurs in two of them, and all are optional.
UNION(StreamFamily, External, "ParakeetStream", "ParakeetBuffered", "MoonshineStreaming",
      "VoxtralRealtime")

struct StreamOptions {
  CommitPolicy commit_policy = CommitPolicy::Auto;
  std::uint32_t stable_prefix_agreement_n = 0;
  std::optional<StreamFamily> family;
};
RECORD(StreamOptions, FIELD(commit_policy), FIELD(stable_prefix_agreement_n), FIELD(family))

struct StreamUpdate {
  // From CpuStream, this is true when either the committed or the tentative text changed.
  bool result_changed = false;
  bool is_final = false;
  // CpuStream raises it only with a changed text, so an equal revision means that there is nothing
  // new to show.
  std::int32_t revision = 0;
  // In CpuStream, the sum of the next two: 5,000 received are 3,000 committed and 2,000 buffered.
  // Each is rounded down by itself, so the sum may fall short by 1.
  std::int64_t input_received_ms = 0;
  std::int64_t audio_committed_ms = 0;
  std::int64_t buffered_ms = 0;
  bool committed_changed = false;
  bool tentative_changed = false;
};
RECORD_AS(StreamUpdate, "StreamUpdate", Defaulted, FIELD(result_changed), FIELD(is_final),
          FIELD(revision), FIELD(input_received_ms), FIELD(audio_committed_ms), FIELD(buffered_ms),
          FIELD(committed_changed), FIELD(tentative_changed))

struct StreamText {
  // CpuStream joins the other two with a space, but only if neither is empty.
  std::string full;
  std::string committed;  // will not change any more
  // May be replaced as a whole by the next update, so it must not be appended to what was shown
  // before.
  std::string tentative;
};
RECORD_AS(StreamText, "StreamText", Defaulted, FIELD(full), FIELD(committed), FIELD(tentative))

// ---- Requests ----

struct HelloRequest {
  bool list_devices = false;
};
RECORD_AS(HelloRequest, "Request::Hello", {}, FIELD(list_devices))

struct LoadRequest {
  // write_frame refuses a path that JSON can't carry unchanged, so such a request never reaches
  // the worker.
  std::filesystem::path path;
  EngineBackend backend = EngineBackend::Auto;
  // Empty braces choose the variant's first alternative, AutoDevice. Another order there would
  // change this default.
  DeviceSelector device = {};
};
RECORD_AS(LoadRequest, "Request::Load", {}, FIELD(path), FIELD(backend), FIELD(device))

struct RunRequest {  // with the whole recording
  // The samples are no field of the request: they travel in the audio section of its frame and
  // arrive in Frame::samples.
  RunOptions options = {};
};
RECORD_AS(RunRequest, "Request::Run", {}, FIELD(options))

struct StreamBeginRequest {
  // Given once for the whole stream, since the feeds that follow bring only audio.
  RunOptions run;
  StreamOptions stream;
};
RECORD_AS(StreamBeginRequest, "Request::StreamBegin", {}, FIELD(run), FIELD(stream))

struct FeedRequest {};  // with the next piece of audio

struct FinalizeRequest {
  // The answer comes in FinalizedResponse::language.
  bool want_language = false;
};
RECORD_AS(FinalizeRequest, "Request::Finalize", {}, FIELD(want_language))

struct StreamResetRequest {};

// Whoever matches responses to requests by their order must leave this one out of the count.
struct StopRequest {};  // ends the run that goes on as soon as the model can, and has no response

using Request = std::variant<HelloRequest, LoadRequest, RunRequest, StreamBeginRequest, FeedRequest,
                             FinalizeRequest, StreamResetRequest, StopRequest>;
// In the order of the variant. Requests without fields have no RECORD of their own; their name
// says it all.
UNION(Request, External, "Hello", "Load", "Run", "StreamBegin", "Feed", "Finalize", "StreamReset",
      "Stop")

// ---- Responses: exactly one for each other request, in their order ----

struct HelloResponse {
  // Absent when nobody asked; an empty list says that there are no devices.
  std::optional<std::vector<DeviceInfo>> devices;  // when they were asked for
};
RECORD_AS(HelloResponse, "Response::Hello", {}, FIELD(devices))

struct FedResponse {
  StreamUpdate update;
  // Absent means that the last text still holds, so the receiver keeps it and doesn't clear it.
  std::optional<StreamText> text;  // when it changed
};
RECORD_AS(FedResponse, "Response::Fed", {}, FIELD(update), FIELD(text))

struct FinalizedResponse {
  StreamUpdate update;
  // Comes whether it changed or not, unlike the text after a feed.
  StreamText text;
  std::optional<std::string> language;
};
RECORD_AS(FinalizedResponse, "Response::Finalized", {}, FIELD(update), FIELD(text), FIELD(language))

struct OkResponse {};

struct ErrorResponse {
  std::string text;
};
// The counterpart of EngineStatus::Backend. A type of its own lets the receiver tell it from a
// refused request without looking into the text.
struct BackendErrorResponse {  // the device failed, not the request
  std::string text;
};
// Both errors travel as a bare string, and the names in the union below keep them apart.
inline const records::Type& describe(records::Tag<ErrorResponse>) {
  return records::type_of<std::string>();
}
inline const records::Type& describe(records::Tag<BackendErrorResponse>) {
  return records::type_of<std::string>();
}

using Response = std::variant<HelloResponse, LoadedInfo, Transcript, FedResponse, FinalizedResponse,
                              OkResponse, ErrorResponse, BackendErrorResponse>;
// Again in the order of the variant; "Loaded" stands for LoadedInfo.
UNION(Response, External, "Hello", "Loaded", "Transcript", "Fed", "Finalized", "Ok", "Error",
      "BackendError")

}  // namespace quillvox::engine
