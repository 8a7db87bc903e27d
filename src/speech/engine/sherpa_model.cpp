/*
 * Recognises speech through the C interface of sherpa-onnx, whose functions are looked up at run
 * time. load_sherpa_model() asks library() whether they are there and only then makes a
 * SherpaModel, which turns the model's parts into a configuration and that into a recogniser. For
 * each piece of sound recognise() makes a stream, decodes it under a FailureWatch and converts the
 * result into text, words and language. Built without QUILLVOX_HAS_SHERPA, the loader just
 * refuses.
 */
#include "speech/engine/sherpa_model.h"

#ifdef QUILLVOX_HAS_SHERPA

#include <dlfcn.h>
#include <fcntl.h>
#include <sherpa-onnx/c-api/c-api.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <stdexcept>

#include "base/bytes.h"
#include "base/files.h"
#include "speech/engine/onnx_runtime.h"

namespace quillvox::engine {
namespace {

// The library's functions. Loaded once, and kept until the process ends.
struct Library {
  // Converts itself to whatever function pointer it is assigned to, so that FUNCTION needs no
  // cast.
  struct Symbol {
    void* address;
    template <class Function>
    operator Function*() const {
      return reinterpret_cast<Function*>(address);
    }
  };
  Symbol find(const char* name) const {
    void* address = dlsym(handle, name);
    if (!address) throw std::runtime_error(std::string("the library lacks ") + name);
    return {address};
  }

  // Must stay the first member: the initialisers below call find(), which reads it, and members
  // are initialised in the order of their declaration.
  void* handle;
// FUNCTION(GetVersionStr) declares a pointer GetVersionStr with the type from the library's header
// and looks up "SherpaOnnxGetVersionStr".
#define FUNCTION(name) decltype(::SherpaOnnx##name)* name = find("SherpaOnnx" #name)
  FUNCTION(GetVersionStr);
  FUNCTION(CreateOfflineRecognizer);
  FUNCTION(OfflineRecognizerSetConfig);
  FUNCTION(DestroyOfflineRecognizer);
  FUNCTION(CreateOfflineStream);
  FUNCTION(DestroyOfflineStream);
  FUNCTION(AcceptWaveformOffline);
  FUNCTION(DecodeOfflineStream);
  FUNCTION(GetOfflineStreamResult);
  FUNCTION(DestroyOfflineRecognizerResult);
#undef FUNCTION
};

// An absent library is remembered as null. A lacking function throws out of the initialiser
// instead, so the next call tries again.
const Library* library() {
  static const Library* const library = []() -> const Library* {
    // The runtime first: it mustn't report home, whoever loads it.
    void* handle = onnx::version().empty()
                       ? nullptr
                       : dlopen((onnx::speech_folder() / "libsherpa-onnx-c-api.so").c_str(),
                                RTLD_NOW | RTLD_LOCAL);
    return handle ? new Library{handle} : nullptr;
  }();
  return library;
}

// The library hands out const pointers, each kind with its own function to destroy it, which is
// therefore kept beside the pointer.
template <class T>
using Owned = std::unique_ptr<const T, void (*)(const T*)>;
using Recogniser = Owned<SherpaOnnxOfflineRecognizer>;

// Some families answer a failed run with an empty text, as if nobody had spoken, and only print
// what happened. This notices it: nothing of standard error gets out while the object lives, all of
// it afterwards.
class FailureWatch {
 public:
  // The output goes to a file in memory, while a copy of the descriptor keeps the way back. The
  // copy gets a number above that of standard error, so it can't take the place of a closed
  // standard stream. Standard error belongs to the whole process: what other threads print
  // meanwhile lands here, too.
  FailureWatch()
      : printed_(memfd_create("speech-library", MFD_CLOEXEC)),
        standard_error_(fcntl(STDERR_FILENO, F_DUPFD_CLOEXEC, STDERR_FILENO + 1)) {
    if (printed_ && standard_error_) dup2(printed_.get(), STDERR_FILENO);
  }
  FailureWatch(const FailureWatch&) = delete;
  ~FailureWatch() {
    if (!printed_ || !standard_error_) return;
    // The old target has to be back before the text is written, or it would go into the memory
    // file again.
    dup2(standard_error_.get(), STDERR_FILENO);
    (void)base::write_all(STDERR_FILENO, base::as_bytes(printed()));
  }

  // Throws what stands between the two marks: "Caught exception:", a line with "bad shape" and
  // then "Return an empty result" give "bad shape". Other output is no failure.
  void check() const {
    const std::string text = printed();
    constexpr std::string_view kBefore = "Caught exception:";
    const auto end = text.find("Return an empty result");
    const auto start = text.find(kBefore);
    // A missing beginning is covered as well, since npos is greater than any place.
    if (end == text.npos || start > end) return;
    std::string reason = text.substr(start + kBefore.size(), end - start - kBefore.size());
    std::erase(reason, '\n');
    throw std::runtime_error(reason);
  }

 private:
  // Takes up to 4096 bytes from the beginning. pread leaves the file's position alone, which
  // standard error shares, so later output still lands behind the earlier one. A failed read
  // counts as no text.
  std::string printed() const {
    std::string text(4096, 0);
    text.resize(std::max<ssize_t>(pread(printed_.get(), text.data(), text.size(), 0), 0));
    return text;
  }
  const base::FileDescriptor printed_, standard_error_;
};

// Removes blanks only, and returns a view into the same text.
std::string_view trim(std::string_view text) {
  const auto first = text.find_first_not_of(' ');
  return first == text.npos ? "" : text.substr(first, text.find_last_not_of(' ') - first + 1);
}

// Tokens are parts of words; a blank stands before each that begins one. A word lasts until the
// next begins, unless the model says how long.
std::vector<Word> words_of(const SherpaOnnxOfflineRecognizerResult& result,
                           std::size_t piece_length) {
  // Without durations, " he", "llo" and " you" at 0.2, 0.4 and 0.9 s in a piece of 2 s become
  // "hello" from 200 to 900 ms and "you" from 900 to 2000 ms.
  std::vector<Word> words;
  if (!result.timestamps || !result.tokens_arr) return words;
  const auto milliseconds = [](double seconds) { return std::int64_t(seconds * 1000 + 0.5); };
  for (std::int32_t i = 0; i < result.count; ++i) {
    const std::string_view token = result.tokens_arr[i];
    const std::int64_t start = milliseconds(result.timestamps[i]);
    // The first token opens a word even without a blank, so back() below has something to refer
    // to.
    if (words.empty() || token.starts_with(' ')) {
      if (!words.empty() && !result.durations) words.back().t1_ms = start;
      words.push_back({.t0_ms = start, .text = ""});
    }
    // Trimmed while the word is still empty: a token may be a lone blank, with the letters in the
    // next one.
    words.back().text += words.back().text.empty() ? trim(token) : token;
    // Provisional: a further token of the word sets it anew, and without durations the next word
    // moves it from the end of the piece to its own start.
    words.back().t1_ms = result.durations
                             ? milliseconds(double(result.timestamps[i]) + result.durations[i])
                             : std::int64_t(piece_length * 1000 / kSampleRate);
  }
  return words;
}

// Refers to the texts of `parts`.
SherpaOnnxOfflineRecognizerConfig configure(const std::string& architecture,
                                            const ModelParts& parts) {
  // A part that the model didn't name becomes null.
  const auto part = [&](const char* name) {
    const auto found = parts.find(name);
    return found == parts.end() ? nullptr : found->second.c_str();
  };
  SherpaOnnxOfflineRecognizerConfig config{};
  config.feat_config = {.sample_rate = kSampleRate, .feature_dim = 80};
  config.decoding_method = "greedy_search";
  auto& model = config.model_config;
  model.tokens = part("tokens");
  model.num_threads = recognition_threads();
  model.provider = "cpu";
  if (architecture == "moonshine") {
    // Serves both forms of this family: the parts of the other form stay null.
    model.moonshine = {.preprocessor = part("preprocessor"),
                       .encoder = part("encoder"),
                       .uncached_decoder = part("uncached_decoder"),
                       .cached_decoder = part("cached_decoder"),
                       .merged_decoder = part("merged_decoder")};
  } else if (architecture == "sensevoice") {
    model.sense_voice = {.model = part("model"), .language = nullptr, .use_itn = 1};
  } else if (part("joiner")) {
    // The joiner tells this form from the single networks below. Gigaam, parakeet and zipformer
    // share it and differ in the model type.
    model.transducer = {part("encoder"), part("decoder"), part("joiner")};
    model.model_type = architecture == "zipformer" ? "transducer" : "nemo_transducer";
  } else if (architecture == "zipformer") {
    model.zipformer_ctc.model = part("model");
  } else {
    model.nemo_ctc.model = part("model");
  }
  return config;
}

// The order of the members matters: config_ points into parts_, the model's own copy, and
// recogniser_ is made from config_. They are destroyed in reverse, the recogniser first.
class SherpaModel final : public CpuModel {
 public:
  SherpaModel(const ModelFile& file, const ModelParts& parts)
      : CpuModel(file,
                 file.architecture == "moonshine" ? TimestampKind::Segment : TimestampKind::Word),
        parts_(parts),
        config_(configure(file.architecture, parts_)),
        recogniser_(library_.CreateOfflineRecognizer(&config_), library_.DestroyOfflineRecognizer) {
    // The constructor can't return an error. load_neural_model() catches this and puts it into its
    // answer.
    if (!recogniser_) throw std::runtime_error("damaged, or of another kind of model");
    library = std::string("sherpa-onnx ") + library_.GetVersionStr();
    // Whatever can't be told a language writes the one that it hears.
    capabilities_.supports_language_detect = capabilities_.languages.size() != 1;
  }

 private:
  bool takes_language() const { return arch() == "sensevoice"; }  // others only know their own

  // The stop isn't looked at here: a piece once begun is decoded to its end.
  Heard recognise(std::span<const float> piece, const RunOptions& options,
                  const std::stop_token&) override {
    if (takes_language()) {
      // The recogniser keeps its configuration between calls, so this is set each time, back to
      // null as well. The pointer leads into `options` and is good for this call only.
      config_.model_config.sense_voice.language =
          options.language ? options.language->c_str() : nullptr;
      library_.OfflineRecognizerSetConfig(recogniser_.get(), &config_);
    }
    const Owned<SherpaOnnxOfflineStream> stream(library_.CreateOfflineStream(recogniser_.get()),
                                                library_.DestroyOfflineStream);
    library_.AcceptWaveformOffline(stream.get(), kSampleRate, piece.data(),
                                   static_cast<std::int32_t>(piece.size()));
    {
      // Lives just for the decoding. If check() throws, the destructor still gives standard error
      // back.
      const FailureWatch watch;
      library_.DecodeOfflineStream(recogniser_.get(), stream.get());
      watch.check();
    }
    const Owned<SherpaOnnxOfflineRecognizerResult> result(
        library_.GetOfflineStreamResult(stream.get()), library_.DestroyOfflineRecognizerResult);
    if (!result || !result->text) throw std::runtime_error("it gave no result");

    Heard heard;
    heard.text = trim(result->text);
    if (capabilities_.max_timestamp_kind == TimestampKind::Word) {
      heard.words = words_of(*result, piece.size());
    }
    // "ru" or "<|ru|>"
    std::string_view told = result->lang ? result->lang : "";
    // "<|ru|>" has six characters; from the third on, 6 - 4 = 2 are taken, which gives "ru".
    if (told.starts_with("<|") && told.ends_with("|>")) told = told.substr(2, told.size() - 4);
    if (!told.empty()) heard.language = told;
    return heard;
  }

  // Follows the pointer without a test, so load_sherpa_model() must have asked first. Inside the
  // class the plain name means the base's member, hence the qualified call.
  const Library& library_ = *engine::library();
  const ModelParts parts_;
  SherpaOnnxOfflineRecognizerConfig config_;
  const Recogniser recogniser_;
};

}  // namespace

LoadedModel load_sherpa_model(const ModelFile& file, const ModelParts& parts) {
  if (library()) return std::make_unique<SherpaModel>(file, parts);
  return std::unexpected(
      "it needs the library sherpa-onnx, which isn't installed beside the program");
}

}  // namespace quillvox::engine

#else

namespace quillvox::engine {

// The same signature in both builds lets callers do without the macro and get the reason as an
// ordinary error.
LoadedModel load_sherpa_model(const ModelFile&, const ModelParts&) {
  return std::unexpected("it needs the library sherpa-onnx, without which this program was built");
}

}  // namespace quillvox::engine

#endif
