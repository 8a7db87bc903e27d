// Writes model files for tests.
#pragma once

#include <cstdint>
#include <cstring>
#include <fstream>
#include <string>
#include <string_view>
#include <vector>

#include "speech/models/gguf.h"

namespace quillvox::tests {

// Entries gather in body_ while their number is counted apart, because the head, which states that
// number, is put before them only when bytes() is called. Calls chain, and their order is the
// order in the file.
class GgufFile {
 public:
  template <class T>
  GgufFile& put(T number) {
    body_.append(reinterpret_cast<const char*>(&number), sizeof(T));
    return *this;
  }
  GgufFile& text(std::string_view text) {
    put<std::uint64_t>(text.size());
    body_ += text;
    return *this;
  }
  // The head of an entry; its value follows with put() or text().
  GgufFile& key(std::string_view key, models::GgufType type) {
    // Values written with put() or text() alone aren't counted, so an array of three strings still
    // adds one entry.
    ++entries_;
    return text(key).put(type);
  }

  GgufFile& set(std::string_view name, std::string_view value) {
    return key(name, models::GgufType::String).text(value);
  }
  GgufFile& set(std::string_view name, const std::vector<std::string>& values) {
    key(name, models::GgufType::Array)
        .put(models::GgufType::String)
        .put<std::uint64_t>(values.size());
    for (const auto& value : values) text(value);
    return *this;
  }
  GgufFile& set(std::string_view name, std::int64_t value) {
    return key(name, models::GgufType::Int64).put(value);
  }

  std::uint32_t version = 3;
  std::string bytes() const { return bytes(entries_); }
  // Another count than the true one makes a head that disagrees with the entries after it. The
  // zero is the number of tensors.
  std::string bytes(std::uint64_t entries) const {
    GgufFile head;
    head.put(version).put<std::uint64_t>(0).put(entries);
    return "GGUF" + head.body_ + body_;
  }
  void save(const std::string& path) const { std::ofstream(path, std::ios::binary) << bytes(); }

 private:
  std::string body_;
  std::uint64_t entries_ = 0;
};

}  // namespace quillvox::tests
