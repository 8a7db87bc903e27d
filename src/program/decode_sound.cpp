// Turns the first sound track of a sound or video file into samples: 16 kHz, one channel, 16 bits.
//
//   decode-sound FILE
//
// It writes 8 bytes, the number of samples that the file promises (0: it doesn't say), and then the
// samples in blocks, each behind its length in 4 bytes. A block of none is the end. If the file
// ended early, the reason follows, for the user. speech/files/sound_file.h reads all this.
//
// A program of its own: a damaged file can end nobody else, and the libraries take 28 ms and 28 MB
// to load. It ends when nobody reads its output any more.
#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <memory>
#include <stdexcept>
#include <string>
#include <vector>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libavutil/channel_layout.h>
#include <libswresample/swresample.h>
}

namespace {

constexpr int kRate = 16'000;
// Without this list a text file that begins like a playlist makes the library read what it names.
constexpr char kContainers[] =
    "aac,aiff,amr,asf,au,avi,caf,flac,matroska,mov,mp3,mp4,mpeg,mpegts,ogg,w64,wav,webm";

template <auto Free>
struct Freed {
  template <class T>
  void operator()(T* object) const {
    Free(&object);
  }
};

int check(int status, const std::string& what) {
  if (status >= 0) return status;
  char reason[AV_ERROR_MAX_STRING_SIZE] = "";
  av_strerror(status, reason, sizeof reason);
  throw std::runtime_error(what + ": " + reason);
}

// What the decoder gives, on its way out.
class Output {
 public:
  void promise(std::uint64_t samples) { promised_ = samples; }

  void add(const AVFrame& frame) {
    // Broadcasts change between two channels and six.
    if (frame.sample_rate != rate_ || frame.ch_layout.nb_channels != channels_ ||
        frame.format != format_) {
      drain();
      if (rate_ != 0 && frame.sample_rate != rate_) {
        throw std::runtime_error("The file's sample rate changes partway through");
      }
      begin(frame);
    }
    taken_ += frame.nb_samples;
    convert(const_cast<const std::uint8_t**>(frame.extended_data), frame.nb_samples);
  }

  void finish() {
    drain();
    if (!has_begun_) throw std::runtime_error("The file has no audio");
    end({});
  }

  // With the reason why the rest of the file is lost.
  void end(const std::string& reason) {
    write_block({});
    print(reason.data(), reason.size());
    std::fflush(stdout);
  }

 private:
  void begin(const AVFrame& frame) {
    rate_ = frame.sample_rate;
    channels_ = frame.ch_layout.nb_channels;
    format_ = frame.format;
    taken_ = given_ = 0;
    const std::string what = "Failed to set up resampling from " + std::to_string(rate_) + " Hz";
    AVChannelLayout from, to = AV_CHANNEL_LAYOUT_MONO;
    av_channel_layout_default(&from, channels_);
    SwrContext* made = nullptr;
    check(swr_alloc_set_opts2(&made, &to, AV_SAMPLE_FMT_S16, kRate, &from, AVSampleFormat(format_),
                              rate_, 0, nullptr),
          what);
    resampler_.reset(made);
    // Each channel counts the same.
    const std::vector<double> parts(channels_, 1.0 / channels_);
    check(swr_set_matrix(made, parts.data(), channels_), what);
    check(swr_init(made), what);
  }

  // The resampler holds the last samples back. What it has rounded away is silence.
  void drain() {
    if (!resampler_) return;
    convert(nullptr, 0);
    write(std::vector<std::int16_t>(length() - given_));
    resampler_.reset();
  }

  // How many samples there are at 16 kHz, rounded up.
  std::uint64_t length() const { return (taken_ * kRate + rate_ - 1) / rate_; }

  void convert(const std::uint8_t** data, int count) {
    std::vector<std::int16_t> samples(swr_get_out_samples(resampler_.get(), count) + 16);
    auto* to = reinterpret_cast<std::uint8_t*>(samples.data());
    const int got = check(swr_convert(resampler_.get(), &to, int(samples.size()), data, count),
                          "Failed to resample");
    samples.resize(std::min<std::uint64_t>(got, length() - given_));
    write(samples);
  }

  void write(const std::vector<std::int16_t>& samples) {
    given_ += samples.size();
    if (!samples.empty()) write_block(samples);
  }

  void write_block(const std::vector<std::int16_t>& samples) {
    if (!has_begun_) print(&promised_, sizeof promised_);
    has_begun_ = true;
    const auto count = std::uint32_t(samples.size());
    print(&count, sizeof count);
    print(samples.data(), count * sizeof samples[0]);
  }

  static void print(const void* data, std::size_t size) {
    if (size == 0) return;
    if (std::fwrite(data, 1, size, stdout) != size) std::exit(1);  // nobody reads it any more
  }

  std::uint64_t promised_ = 0;
  bool has_begun_ = false;
  std::unique_ptr<SwrContext, Freed<swr_free>> resampler_;
  int rate_ = 0, channels_ = 0, format_ = 0;
  std::uint64_t taken_ = 0, given_ = 0;  // samples since it was set up
};

using File = std::unique_ptr<AVFormatContext, Freed<avformat_close_input>>;
using Decoder = std::unique_ptr<AVCodecContext, Freed<avcodec_free_context>>;

File open(const std::string& path) {
  // The library would call a missing file an unsupported one, and wait for ever at a pipe.
  std::error_code error;
  const bool is_file = std::filesystem::is_regular_file(path, error);
  const std::unique_ptr<FILE, int (*)(FILE*)> there(
      is_file ? std::fopen(path.c_str(), "rb") : nullptr, std::fclose);
  if (!there) {
    throw std::runtime_error("Failed to open " + path + ": " +
                             (error     ? error.message()
                              : is_file ? std::strerror(errno)
                                        : "it is no file"));
  }

  constexpr char kUnknown[] = "Not a supported audio or video file";
  AVDictionary* options = nullptr;
  av_dict_set(&options, "format_whitelist", kContainers, 0);
  av_dict_set(&options, "protocol_whitelist", "file", 0);
  AVFormatContext* opened = nullptr;
  // "file:", or a name with a colon would be an address.
  const int status = avformat_open_input(&opened, ("file:" + path).c_str(), nullptr, &options);
  av_dict_free(&options);
  // What the list refuses is an invalid argument to the library.
  check(status == AVERROR(EINVAL) ? AVERROR_INVALIDDATA : status, kUnknown);
  File file(opened);
  check(avformat_find_stream_info(opened, nullptr), kUnknown);
  return file;
}

// The first sound track. The others, such as a film's pictures, aren't even read.
const AVStream& choose_track(AVFormatContext& file) {
  const AVStream* track = nullptr;
  for (unsigned i = 0; i < file.nb_streams; ++i) {
    AVStream* const stream = file.streams[i];
    if (!track && stream->codecpar->codec_type == AVMEDIA_TYPE_AUDIO) {
      track = stream;
    } else {
      stream->discard = AVDISCARD_ALL;
    }
  }
  if (!track) throw std::runtime_error("The file has no audio track");
  return *track;
}

Decoder make_decoder(const AVStream& track) {
  constexpr char kUnsupported[] = "The file's audio format is not supported";
  const AVCodec* const codec = avcodec_find_decoder(track.codecpar->codec_id);
  check(codec ? 0 : AVERROR_DECODER_NOT_FOUND, kUnsupported);
  Decoder decoder(avcodec_alloc_context3(codec));
  check(avcodec_parameters_to_context(decoder.get(), track.codecpar), kUnsupported);
  decoder->pkt_timebase = track.time_base;
  check(avcodec_open2(decoder.get(), codec, nullptr), kUnsupported);
  return decoder;
}

void decode(const std::string& path, Output& output) {
  const File file = open(path);
  const AVStream& track = choose_track(*file);
  const Decoder decoder = make_decoder(track);
  if (file->duration > 0) output.promise(std::uint64_t(file->duration) * kRate / AV_TIME_BASE);

  const std::unique_ptr<AVPacket, Freed<av_packet_free>> packet(av_packet_alloc());
  const std::unique_ptr<AVFrame, Freed<av_frame_free>> frame(av_frame_alloc());
  for (bool is_end = false; !is_end;) {
    const int read = av_read_frame(file.get(), packet.get());
    is_end = read == AVERROR_EOF;
    if (!is_end) check(read, "Failed to read the file");
    if (is_end || packet->stream_index == track.index) {
      const int sent = avcodec_send_packet(decoder.get(), is_end ? nullptr : packet.get());
      // A damaged packet is left out, whatever the decoder calls it; the rest may be all right.
      if (sent == AVERROR(ENOMEM)) check(sent, "Failed to decode the file");
      while (avcodec_receive_frame(decoder.get(), frame.get()) >= 0) output.add(*frame);
    }
    av_packet_unref(packet.get());
  }
  output.finish();
}

}  // namespace

int main(int count, char** arguments) {
  av_log_set_level(AV_LOG_QUIET);
  if (count != 2) {
    std::fputs("Usage: decode-sound FILE\n", stderr);
    return 2;
  }
  Output output;
  try {
    decode(arguments[1], output);
    return 0;
  } catch (const std::exception& error) {
    output.end(error.what());
    return 1;
  }
}
