#include "results/result_repository.h"

#include "results_fixture.h"

namespace quillvox::results {
namespace {

using base::ResultVariant;
using enum ResultError::Kind;

class Results : public testing::Test {
 protected:
  profile::TemporaryFolder folder;
  Program program{folder.path()};
};

std::string text_of(const std::expected<base::SecretBytes, ResultError>& text) {
  return text ? std::string(base::as_text(*text)) : std::string(result_error_code(text.error()));
}

TEST_F(Results, OnlyTheLastOfASessionStays) {
  const auto first = program.dictate("one");
  const auto second = program.dictate("two", "Two.");
  EXPECT_EQ(program.number("SELECT count(*) FROM result_session_last"), 1);
  EXPECT_EQ(program.results.last_result().value()->operation_id, operation_of(second.original));
  EXPECT_EQ(program.results.last_result_view().value()->preview, "Two.");
  EXPECT_FALSE(program.results.last_result(Uuid::random()).value()) << "it is another account's";
  EXPECT_EQ(
      text_of(program.results.read_text(operation_of(second.original), 1, ResultVariant::Original)),
      "two");

  program.results.retire_texts();
  EXPECT_FALSE(std::filesystem::exists(program.file(first.original)));
  EXPECT_TRUE(std::filesystem::exists(program.file(second.original)));
  EXPECT_TRUE(std::filesystem::exists(program.file(*second.ready)));
}

}  // namespace
}  // namespace quillvox::results
