// Runs neural networks with the library onnxruntime, which lies in the folder `speech` beside the
// program. What the library refuses is thrown as a Failure.
#pragma once

#include <cstdint>
#include <filesystem>
#include <initializer_list>
#include <memory>
#include <span>
#include <stdexcept>
#include <stop_token>
#include <string>
#include <vector>

namespace quillvox::engine::onnx {

struct Failure : std::runtime_error {
  using std::runtime_error::runtime_error;
};

// The folder of the library, of those that stand on it, and of the networks that the program ships.
std::filesystem::path speech_folder();

// Its version; empty when it isn't there. Without it nothing below may be called. Loaded by the
// first call, and kept until the process ends.
const std::string& version();

// Objects of the library.
struct Session;
struct Value;
struct Release {
  void operator()(Session* object) const;
  void operator()(Value* object) const;
};
template <class T>
using Owned = std::unique_ptr<T, Release>;

// Numbers that go into a network or come out of it.
class Tensor {
 public:
  using Shape = std::vector<std::int64_t>;
  // Refers to the numbers, which must outlive it.
  Tensor(std::span<const float> numbers, const Shape& shape);
  Tensor(std::span<const std::int64_t> numbers, const Shape& shape);
  explicit Tensor(Owned<Value> value) : value_(std::move(value)) {}

  std::span<const float> numbers() const;
  const Value* value() const { return value_.get(); }

 private:
  Owned<Value> value_;
};

class Network {
 public:
  Network(const std::filesystem::path& file, int threads);

  struct Input {
    const char* name;
    const Tensor& tensor;
  };
  // Several threads may call it at once. A stop ends it within some milliseconds, with a Failure.
  std::vector<Tensor> run(std::initializer_list<Input> inputs,
                          std::initializer_list<const char*> outputs,
                          const std::stop_token& stop = {}) const;

  // What the file says of itself under this key; empty when it says nothing.
  std::string property(const char* key) const;

 private:
  Owned<Session> session_;
};

}  // namespace quillvox::engine::onnx
