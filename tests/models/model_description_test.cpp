/*
 * Turns JSON into GGUF metadata with describe_model and reads it back with the GGUF functions, so
 * that both sides are held to the same format.
 */
#include "speech/models/model_description.h"

#include <gtest/gtest.h>

#include "speech/models/gguf.h"

namespace quillvox::models {
namespace {

TEST(ModelDescription, IsReadBackAsWritten) {
  auto file = describe_model(
      R"({"general.name":"Übung","general.languages":["de","en"],"general.architecture":"a","x.flag":true,"x.n":7})");
  ASSERT_TRUE(file) << file.error();
  auto metadata = read_gguf_metadata(
      *file, std::vector<std::string_view>{"general.name", "general.languages", "x.flag", "x.n"});
  ASSERT_TRUE(metadata);
  EXPECT_EQ(gguf_text(*metadata, "general.name"), "Übung");
  EXPECT_EQ(gguf_text_list(*metadata, "general.languages"), (std::vector<std::string>{"de", "en"}));
  EXPECT_EQ(gguf_flag(*metadata, "x.flag"), true);
  // The JSON number has to arrive as an integer, not as text or a fraction.
  EXPECT_EQ(metadata->at("x.n").integer, 7u);
}

TEST(ModelDescription, SaysWhatIsWrong) {
  // Refused are text that is no JSON object, an empty object, a fraction and a list of mixed
  // types.
  for (const char* json :
       {"", "[]", "{}", R"({"general.architecture":1.5})", R"({"general.architecture":["a",1]})"}) {
    EXPECT_FALSE(describe_model(json)) << json;
  }
}

}  // namespace
}  // namespace quillvox::models
