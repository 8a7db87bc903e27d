/*
 * Tests two readings of the command line: tool_option_requested merely looks for certain options,
 * even among arguments that aren't valid, while read_cli_args parses strictly and gives either the
 * options or an error.
 */
#include "program/command_line.h"

#include <gtest/gtest.h>

namespace quillvox::program {
namespace {

TEST(CommandLine, FindsToolOptionsBeforeParsing) {
  // "--repeat=x" counts although x is no number, and "-df" because f may follow another letter.
  for (const char* argument : {"--json", "--json=1", "--repeat=x", "-f", "-df", "--list-models"}) {
    EXPECT_TRUE(tool_option_requested({"quillvox", argument})) << argument;
  }
  // "--jsonl" only begins like "--json" and must not match.
  for (const char* argument : {"-d", "--jsonl", "file", "--", ""}) {
    EXPECT_FALSE(tool_option_requested({"quillvox", argument})) << argument;
  }
  // The first element is the program's name and is skipped.
  EXPECT_FALSE(tool_option_requested({"--json"}));
}

TEST(CommandLine, ReadsTheOptions) {
  auto args =
      read_cli_args({"quillvox", "--start-hidden", "-f", "a.wav", "--repeat", "3", "--json"});
  ASSERT_TRUE(args) << args.error().text;
  EXPECT_TRUE(args->start_hidden && args->json && !args->debug);
  EXPECT_EQ(args->transcribe_file, "a.wav");
  EXPECT_EQ(args->repeat, 3u);
}

TEST(CommandLine, RefusesWhatItDoesNotKnow) {
  using Arguments = std::vector<std::string>;
  for (const Arguments& arguments : {Arguments{"q", "--debug", "--debug"},
                                     {"q", "--debug=false"},
                                     {"q", "--start"},
                                     {"q", "-d"},
                                     {"q", "file"},
                                     {"q", "--repeat", "-1"},
                                     {"q", "--repeat", "many"},
                                     {"q", "--repeat"}}) {
    auto args = read_cli_args(arguments);
    ASSERT_FALSE(args) << arguments[1];
    // A mistake must not pass for a request for help.
    EXPECT_FALSE(args.error().is_help);
  }
}

}  // namespace
}  // namespace quillvox::program
