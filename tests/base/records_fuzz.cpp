// For libFuzzer: whatever the text, reading it ends in an error or in a record that is written and
// read back as the same. Built and run by fuzz-records.
#include <cstdlib>
#include <string_view>

#include "dictation/state/result_view.h"

namespace quillvox {

struct Everything {
  std::map<std::string, std::vector<std::optional<double>>> numbers;
  std::optional<state::ResultView> result;
  std::vector<state::CorrectionOutcome> outcomes;
  state::Completeness completeness{};
  records::Counter counter;
  records::Value rest;
  float small = 0;
  std::int32_t number = 0;
};
RECORD_AS(Everything, "Everything", Defaulted, FIELD(numbers, "n"), FIELD(result, "r"),
          FIELD(outcomes, "o", Omit), FIELD(completeness, "p"), FIELD(counter, "c"),
          FIELD(rest, "v"), FIELD(small, "f"), FIELD(number, "i"))

void check(bool held) {
  if (!held) std::abort();
}

void run(std::string_view text) {
  auto value = records::parse(text);
  if (auto record = records::from_json<Everything>(text)) {
    check(value.has_value());
    const std::string written = records::to_json(*record);
    auto again = records::from_json<Everything>(written);
    check(again && records::to_json(*again) == written);
  }
  if (!value) return;
  const std::string written = records::to_json(*value);
  auto again = records::parse(written);
  check(again && records::to_json(*again) == written);
  records::sort_keys(*value);
  (void)records::from_value<Everything>(*value);
  check(records::parse(records::to_json(*value, records::Layout::Indented)).has_value());
}

}  // namespace quillvox

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  quillvox::run({reinterpret_cast<const char*>(data), size});
  return 0;
}
