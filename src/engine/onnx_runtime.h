// The few calls of the neural runtime (onnxruntime) that the voice detector makes. The library
// comes without headers, so its table of functions is declared here by hand; its places have been
// the same in all releases, since it only ever grows.
#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>

namespace quillvox::engine::onnx {

// Objects of the library.
struct Status;
struct Environment;
struct SessionOptions;
struct Session;
struct MemoryInfo;
struct Tensor;
struct RunOptions;

enum class ElementType : int { Float = 1, Int64 = 7 };

// Calls that answer a Status succeeded when it is null; otherwise it holds the reason and is given
// back with release_status.
struct Functions {
  void* unused_0;
  void* unused_1;
  const char* (*error_text)(const Status*);
  Status* (*create_environment)(int least_log_level, const char* name, Environment**);
  void* unused_4_to_6[3];
  Status* (*create_session)(const Environment*, const char* path, const SessionOptions*, Session**);
  void* unused_8;
  Status* (*run)(Session*, const RunOptions*, const char* const* input_names,
                 const Tensor* const* inputs, std::size_t input_count,
                 const char* const* output_names, std::size_t output_count, Tensor** outputs);
  Status* (*create_session_options)(SessionOptions**);
  void* unused_11_to_23[13];
  Status* (*set_threads_within_operation)(SessionOptions*, int);
  Status* (*set_threads_between_operations)(SessionOptions*, int);
  void* unused_26_to_29[4];
  Status* (*input_count)(const Session*, std::size_t*);
  Status* (*output_count)(const Session*, std::size_t*);
  void* unused_32_to_48[17];
  Status* (*create_tensor)(const MemoryInfo*, void* data, std::size_t bytes,
                           const std::int64_t* shape, std::size_t dimensions, ElementType,
                           Tensor**);
  void* unused_50;
  Status* (*tensor_data)(Tensor*, void**);
  void* unused_52_to_68[17];
  Status* (*create_cpu_memory)(int allocator, int memory_type, MemoryInfo**);
  void* unused_70_to_91[22];
  void (*release_environment)(Environment*);
  void (*release_status)(Status*);
  void (*release_memory)(MemoryInfo*);
  void (*release_session)(Session*);
  void (*release_tensor)(Tensor*);
  void* unused_97_to_99[3];
  void (*release_session_options)(SessionOptions*);
};
static_assert(offsetof(Functions, release_session_options) == 100 * sizeof(void*));

// The folder of the library, of those that stand on it, and of the voice detector's network.
std::filesystem::path speech_folder();

// The library's functions; null when it can't be loaded. Loaded once, by the first call, and kept
// until the process ends.
const Functions* functions();

}  // namespace quillvox::engine::onnx
