/*
 * Reaches onnxruntime through a table of function pointers that is fetched from the library at run
 * time. The first call that needs the table loads the library, and later ones share the result;
 * version() must be asked first, because functions() follows the pointer without a test. A Network
 * holds a session made from a file, and its run() takes Tensors and returns new ones. Statuses
 * pass through check(), which makes a Failure of an error, and owners release what the library
 * hands out.
 */
#include "speech/engine/onnx_runtime.h"

#include <dlfcn.h>

#include <algorithm>
#include <cstddef>
#include <cstdlib>
#include <thread>

#include "base/data_folders.h"
#include "base/log.h"

namespace quillvox::engine::onnx {
namespace {

// Stay incomplete: the program just passes pointers to them around, and the library alone knows
// what is inside.
struct Status;
struct Environment;
struct SessionOptions;
struct RunOptions;
struct MemoryInfo;
struct Description;
struct Metadata;
struct Allocator;

// The values are the library's own numbers for these types and go to it as they are.
enum class ElementType : int { Float = 1, Int64 = 7 };

// The library comes without headers, so its table of functions is declared here by hand. Their
// places have been the same in all releases, since the table only ever grows. Calls that answer a
// Status succeeded when it is null.
struct Functions {
  // Each placeholder is as wide as the pointers it stands for, and its name gives their places
  // counted from 0. Here it fills 0 and 1, so error_text is at 2. To use another function, split
  // the placeholder around its place.
  void* unused_0_to_1[2];
  const char* (*error_text)(const Status*);
  Status* (*create_environment)(int least_log_level, const char* name, Environment**);
  void* unused_4_to_6[3];
  Status* (*create_session)(const Environment*, const char* path, const SessionOptions*, Session**);
  void* unused_8;
  Status* (*run)(Session*, const RunOptions*, const char* const* input_names,
                 const Value* const* inputs, std::size_t input_count,
                 const char* const* output_names, std::size_t output_count, Value** outputs);
  Status* (*create_session_options)(SessionOptions**);
  void* unused_11_to_16[6];
  Status* (*disable_memory_pattern)(SessionOptions*);
  void* unused_18_to_23[6];
  Status* (*set_threads)(SessionOptions*, int);
  void* unused_25_to_38[14];
  Status* (*create_run_options)(RunOptions**);
  void* unused_40_to_45[6];
  Status* (*end_run)(RunOptions*);
  void* unused_47_to_48[2];
  Status* (*create_tensor)(const MemoryInfo*, void* data, std::size_t bytes,
                           const std::int64_t* shape, std::size_t dimensions, ElementType, Value**);
  void* unused_50;
  Status* (*tensor_data)(Value*, void**);
  void* unused_52_to_59[8];
  Status* (*element_type)(const Description*, ElementType*);
  void* unused_61_to_63[3];
  Status* (*element_count)(const Description*, std::size_t*);
  Status* (*describe_tensor)(const Value*, Description**);
  void* unused_66_to_68[3];
  Status* (*create_cpu_memory)(int allocator, int memory_type, MemoryInfo**);
  void* unused_70_to_75[6];
  Status* (*free)(Allocator*, void*);
  void* unused_77;
  Status* (*default_allocator)(Allocator**);
  void* unused_79_to_92[14];
  void (*release_status)(Status*);
  void* unused_94;
  void (*release_session)(Session*);
  void (*release_value)(Value*);
  void (*release_run_options)(RunOptions*);
  void* unused_98;
  void (*release_description)(Description*);
  void (*release_session_options)(SessionOptions*);
  void* unused_101_to_110[10];
  Status* (*metadata)(const Session*, Metadata**);
  void* unused_112_to_115[4];
  Status* (*find_metadata)(const Metadata*, Allocator*, const char* key, char** value);
  void* unused_117;
  void (*release_metadata)(Metadata*);
  void* unused_119_to_129[11];
  Status* (*set_option)(SessionOptions*, const char* key, const char* value);
};
// A placeholder of the wrong length would shift what follows, and calls would land in other
// functions. This stops the build then, as set_option must have exactly 130 pointers before it.
static_assert(offsetof(Functions, set_option) == 130 * sizeof(void*));

// The library reports home unless this variable forbids it before the library is loaded. It is set
// before main, while there is no other thread yet that could be reading the environment.
[[maybe_unused]] const int kNoReports = setenv("ORT_DISABLE_TELEMETRY", "1", 1);

// Without the library the table is null and the version empty; both are set together.
struct Library {
  const Functions* functions = nullptr;
  std::string version;
};

// Each step depends on the one before: the file, its entry function, then the table. A failure at
// any of them leaves `functions` null and ends in the same warning.
Library load() {
  constexpr std::uint32_t kFirstWithAllOfThese = 5;
  // Mirrors the start of what the library's entry function returns, so the order of the two
  // pointers matters.
  struct Base {
    const Functions* (*functions)(std::uint32_t version);
    const char* (*version)();
  };
  // RTLD_NOW lets unresolved functions fail here instead of in the middle of a later call;
  // RTLD_LOCAL keeps the library's symbols out of the lookup for others.
  void* handle = dlopen((speech_folder() / "libonnxruntime.so").c_str(), RTLD_NOW | RTLD_LOCAL);
  auto base =
      handle ? reinterpret_cast<const Base* (*)()>(dlsym(handle, "OrtGetApiBase")) : nullptr;
  const Functions* functions = base ? base()->functions(kFirstWithAllOfThese) : nullptr;
  if (!functions) {
    base::log_diagnostic(base::LogLevel::Warn, "neural_runtime missing");
    return {};
  }
  base::log_diagnostic(base::LogLevel::Info,
                       std::string("neural_runtime version=") + base()->version());
  return {functions, base()->version()};
}

const Library& library() {
  // Never deleted, so that it is still there for whatever releases sessions and tensors while the
  // process ends. A failed load is kept, too, and not tried again.
  static const Library& loaded = *new Library(load());
  return loaded;
}
const Functions& functions() {
  return *library().functions;
}

void check(Status* status) {
  if (!status) return;
  // The text belongs to the status. The Failure copies it first, then the status can be released.
  const Failure failure(functions().error_text(status));
  functions().release_status(status);
  throw failure;
}

// What a function hands out through its last parameter.
template <class T>
T get(const auto& function, auto... arguments) {
  // get<Session*>(f, a, b) calls f(a, b, &result), so T must be exactly what the last parameter
  // points to. On an error check() throws and nothing is returned.
  T result{};
  check(function(arguments..., &result));
  return result;
}

// For objects that Release doesn't cover: the function that releases them travels with the
// pointer.
template <class T>
std::unique_ptr<T, void (*)(T*)> own(T* object, void (*release)(T*)) {
  return {object, release};
}

Owned<Value> make_tensor(const void* numbers, std::size_t bytes, const Tensor::Shape& shape,
                         ElementType type) {
  // One description of plain memory serves all tensors and is never released. The cast below is
  // needed because the library asks for a pointer that isn't const; the numbers aren't copied, and
  // their size is given in bytes.
  constexpr int kPlainAllocator = 0, kDefaultMemory = 0;
  static auto* const memory =
      get<MemoryInfo*>(functions().create_cpu_memory, kPlainAllocator, kDefaultMemory);
  return Owned<Value>(get<Value*>(functions().create_tensor, memory, const_cast<void*>(numbers),
                                  bytes, shape.data(), shape.size(), type));
}

}  // namespace

std::filesystem::path speech_folder() {
  return base::executable_path().parent_path() / "speech";
}

const std::string& version() {
  return library().version;
}

// A unique_ptr calls this for objects that exist, and these come from a loaded library, so the
// table is there.
void Release::operator()(Session* object) const {
  functions().release_session(object);
}
void Release::operator()(Value* object) const {
  functions().release_value(object);
}

Tensor::Tensor(std::span<const float> numbers, const Shape& shape)
    : value_(make_tensor(numbers.data(), numbers.size_bytes(), shape, ElementType::Float)) {}

Tensor::Tensor(std::span<const std::int64_t> numbers, const Shape& shape)
    : value_(make_tensor(numbers.data(), numbers.size_bytes(), shape, ElementType::Int64)) {}

// The span points into the tensor's own memory and is valid as long as the tensor is. The type is
// checked before the cast, as other numbers would be misread as floats. The shape is flattened: 2
// by 3 gives 6 numbers.
std::span<const float> Tensor::numbers() const {
  const auto description = own(get<Description*>(functions().describe_tensor, value_.get()),
                               functions().release_description);
  if (get<ElementType>(functions().element_type, description.get()) != ElementType::Float) {
    throw Failure("the network answers in another form");
  }
  return {static_cast<const float*>(get<void*>(functions().tensor_data, value_.get())),
          get<std::size_t>(functions().element_count, description.get())};
}

Network::Network(const std::filesystem::path& file, int threads) {
  constexpr int kOnlyFatalErrors = 4;
  // Shared by all networks and kept until the process ends, since sessions go on using it.
  static auto* const environment =
      get<Environment*>(functions().create_environment, kOnlyFatalErrors, "quillvox");
  const auto options = own(get<SessionOptions*>(functions().create_session_options),
                           functions().release_session_options);
  // Options count at the moment when the session is created, so all of them have to be set before
  // that.
  check(functions().set_threads(options.get(), threads));
  // Threads that go on waiting for the next run would hinder those of other networks.
  check(functions().set_option(options.get(), "session.force_spinning_stop", "1"));
  // It saves no time where the inputs differ in length, and takes a third more memory.
  check(functions().disable_memory_pattern(options.get()));
  session_.reset(
      get<Session*>(functions().create_session, environment, file.c_str(), options.get()));
}

std::vector<Tensor> Network::run(std::initializer_list<Input> inputs,
                                 std::initializer_list<const char*> outputs,
                                 const std::stop_token& stop) const {
  // Made anew for each run, so that a stop ends this one and not others on the same session.
  const auto options =
      own(get<RunOptions*>(functions().create_run_options), functions().release_run_options);
  // Must be declared after the options: it is destroyed before them, and its destructor waits for
  // a callback that is still running, so end_run() never gets released options. If the stop came
  // earlier, the callback runs right here.
  const std::stop_callback end(stop, [&] { functions().end_run(options.get()); });
  std::vector<const char*> names;
  std::vector<const Value*> given;
  for (const Input& input : inputs) {
    names.push_back(input.name);
    given.push_back(input.tensor.value());
  }
  // Null entries ask the library to allocate the outputs itself. They come in the order of the
  // names.
  std::vector<Value*> made(outputs.size());
  Status* const status =
      functions().run(session_.get(), options.get(), names.data(), given.data(), given.size(),
                      outputs.begin(), outputs.size(), made.data());
  std::vector<Tensor> result;
  // Owners take the outputs before check() may throw; otherwise those already made would leak when
  // a run fails.
  for (Value* value : made) result.emplace_back(Owned<Value>(value));
  check(status);
  return result;
}

std::string Network::property(const char* key) const {
  const auto metadata =
      own(get<Metadata*>(functions().metadata, session_.get()), functions().release_metadata);
  // Belongs to the library and isn't released.
  auto* const allocator = get<Allocator*>(functions().default_allocator);
  char* const value = get<char*>(functions().find_metadata, metadata.get(), allocator, key);
  const std::string text = value ? value : "";
  // The text was allocated for the caller and must go back to the same allocator, after it has
  // been copied. An unknown key gives null, hence the tests.
  if (value) check(functions().free(allocator, value));
  return text;
}

}  // namespace quillvox::engine::onnx
