#include "text/editor/model.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>
#include <sstream>
#include <thread>

#include "editor_fixture.h"
#include "support/eventually.h"
#include "support/gguf_file.h"

namespace quillvox::editor {
namespace {

using settings::ProductTextStyle;
using namespace std::chrono_literals;

// With a language model, whose server follows a script.
class LanguageModel : public EditorTest {
 protected:
  // The context length of 4096 has to agree with the n_ctx_train that the server reports, and the
  // chat template is what the server repeats in its properties. Even an empty script is a file
  // with one blank line, and that is enough to make the server record what it hears. Full stops
  // are kept so that they show in the results.
  LanguageModel() {
    tests::GgufFile()
        .set("tokenizer.chat_template", "{{ messages }}")
        .set("general.architecture", "tiny")
        .key("tiny.context_length", models::GgufType::Uint32)
        .put<std::uint32_t>(4096)
        .save(model);
    does("");
    choose({.omit_short_period = false});
    servers = {{.program = SCRIPTED_SERVER, .model = model, .launcher = SCRIPTED_SERVER}};
  }
  // The temporary stream closes at the end of the statement, so the script is on disk before a
  // server can start.
  void does(const std::string& script) { std::ofstream(model + ".script") << script << '\n'; }
  void answers(const std::string& reply) { std::ofstream(model + ".reply") << reply; }
  // The segment is fixed at 0, so this suits texts that are cut into a single segment.
  void proposes(const std::string& edits) {
    answers(R"({"version":1,"segment":0,"decision":"propose","edits":[)" + edits + "]}");
  }
  // A file that doesn't exist reads as an empty text, which is how tests see that nothing was
  // sent.
  std::string heard() const {
    std::stringstream text;
    text << std::ifstream(model + ".heard").rdbuf();
    return text.str();
  }
  // Goes past the editor and its rules to the first server only; no value means success.
  std::optional<Failure> failure(const std::string& text = "so um we go home") {
    auto segments = *cut_into_segments(text);
    return ask_model(segments, ProductTextStyle::SoftEdit, servers[0], base::OperationBudget());
  }

  const std::string model = folder / "model.gguf";
};

TEST_F(LanguageModel, EditsBeforeTheRulesDo) {
  choose({.text_style = ProductTextStyle::Business});
  // Spans count units, not bytes: "Маша", the comma and the space are 0 to 2, so "скинь" is [3,4].
  proposes(R"({"kind":"style","span":[3,4],"text":"пришли"})");
  EXPECT_EQ(edited("Маша, скинь мне отчёт"), "Маша, пришли мне отчёт");
  // The units travel as JSON inside a JSON string, hence the escaped quotes.
  EXPECT_TRUE(heard().contains(R"("units\":[\"Маша\",\",\",\" \",\"скинь\",\" \",)"));
  choose({.text_style = ProductTextStyle::SoftEdit});
  // Nine units make up the text, so the empty span [9,9] inserts at its end. The rules then still
  // remove the filler and raise the first letter.
  proposes(R"({"kind":"format","span":[9,9],"text":"."})");
  EXPECT_EQ(edited("so um we go home"), "So we go home.");
}

// Then the rules' text is pasted.
TEST_F(LanguageModel, IsOfNoUse) {
  // Unscripted, the whole exchange succeeds, so each failure below comes from its one line of
  // script. A 9 put before the length, for instance, promises more bytes than are sent, which
  // counts as a failure of transport and not of form.
  EXPECT_EQ(failure(), std::nullopt);
  struct Case {
    const char* script;
    Failure failure;
  };
  using enum Failure;
  for (const auto& [script, expected] : std::initializer_list<Case>{
           {"start|exit", ServerUnavailable},
           {"start|everywhere", Unreachable},
           {"/health|ok|bad", Malformed},
           {"/health|crash", ServerCrashed},
           {"/props|HTTP/1.1|HTTP/1.0", Malformed},
           {"/props|200 OK|503 Service Unavailable", Malformed},
           {"/props|Content-Length|Length", Malformed},
           {"/props|Content-Length: |Content-Length: +", Malformed},
           {"/props|Content-Length: |Content-Length: 9", TransportFailed},
           {"/props|application/json|text/plain", Malformed},
           {"/props|Server|Transfer-Encoding", Malformed},
           {"/props|b12977|b12978", IncompatibleServer},
           {"/props|total_slots\":1|total_slots\":2", IncompatibleServer},
           {"/props|model.gguf|other.gguf", IncompatibleServer},
           {"/props|messages|message_", IncompatibleServer},
           {"/props|\"ui\":false|\"ui\":true_", Malformed},
           {"/v1/models|n_ctx_train\":4096|n_ctx_train\":4097", IncompatibleServer},
           {"/tokenize|{\"tokens\":[|{\"tokens\":[999,", Malformed},
           {"/apply-template|Ты|Мы", Malformed},
           {"/completion|eos|max", Malformed},
           {"/completion|id_slot\":0|id_slot\":1", Malformed},
           {"/completion|keep_source|keep_nobody", Refused},
           {"/completion|segment\\\":0|segment\\\":1", Refused},
           {"/completion|crash", ServerCrashed},
           {"/completion|200 OK|404 Not Found", Malformed}}) {
    does(script);
    EXPECT_EQ(failure(), expected) << script;
  }
  // The last script is still in force: the model fails, and the rules edit the text alone.
  EXPECT_EQ(edited("so um we go home"), "So we go home.");
  does("");
  EXPECT_EQ(failure("so [END] we go home"), Malformed) << "control words";
}

TEST_F(LanguageModel, TellsNothingToAServerThatOthersCanReach) {
  does("start|everywhere");
  EXPECT_EQ(edited("so um we go home"), "So we go home.");
  // Not even a health check is sent before the server's address has been found too open.
  EXPECT_EQ(heard(), "");
}

TEST_F(LanguageModel, IsTriedWithoutTheGraphicsProcessorWhereThatFails) {
  servers.insert(servers.begin(), servers[0]);
  servers[0].on_gpu = true;
  servers[1].model = folder / "none";
  does("/completion|crash");
  (void)edited("so um we go home");
  EXPECT_TRUE(heard().contains("/completion"));
  // Now the first entry has no model file and isn't on_gpu, while the working one stands behind
  // it. Had that one been tried, it would have written the file again, so an empty text shows that
  // the editor stopped at the first. The old file has to go because the server appends to it.
  std::swap(servers[0], servers[1]);
  std::filesystem::remove(model + ".heard");
  (void)edited("so um we go home");
  EXPECT_EQ(heard(), "") << "another failure isn't tried again";
}

TEST_F(LanguageModel, EndsWithTheProgramHoweverThatEnds) {
  does("/completion|silence");
  const pid_t program = fork();
  if (program == 0) {
    (void)failure();
    // Leaves without running destructors, so the child doesn't remove the folder that the parent
    // still uses.
    std::_Exit(0);
  }
  // Waits until the server is in the middle of a request, so that it surely runs when its parent
  // is killed.
  ASSERT_TRUE(tests::eventually([&] { return heard().contains("/completion"); }));
  pid_t server = 0;
  const std::string task = "/proc/" + std::to_string(program);
  std::ifstream(task + "/task/" + std::to_string(program) + "/children") >> server;
  ASSERT_GT(server, 0);
  // This signal can't be caught, so the program has no chance to stop its server.
  kill(program, SIGKILL);
  waitpid(program, nullptr, 0);
  const auto killed = std::chrono::steady_clock::now();
  // Whoever adopts it may not collect it.
  EXPECT_TRUE(tests::eventually([&] {
    std::string word, state;
    // The third field is the state. Z is a process that has ended but wasn't collected, and an
    // empty state means that its entry is gone.
    std::ifstream("/proc/" + std::to_string(server) + "/stat") >> word >> word >> state;
    return state.empty() || state == "Z";
  }));
  EXPECT_LT(std::chrono::steady_clock::now() - killed, 1s);
}

TEST_F(LanguageModel, EndsWithTheDictation) {
  does("/completion|silence");
  const base::OperationBudget budget;
  std::chrono::steady_clock::time_point stopped;
  // Declared after the budget and the time, so it is joined before they are destroyed.
  std::jthread user([&] {
    while (!heard().contains("/completion")) std::this_thread::sleep_for(5ms);
    // Gives the editor time to be truly waiting for the reply when the budget stops.
    std::this_thread::sleep_for(50ms);
    stopped = std::chrono::steady_clock::now();
    budget.stop();
  });
  EXPECT_TRUE(editor.edit("so um we go home", words, budget).fallback);
  EXPECT_LT(std::chrono::steady_clock::now() - stopped, 200ms);
}

}  // namespace
}  // namespace quillvox::editor
