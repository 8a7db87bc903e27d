/*
 * Asks a language model behind an editing server to work on a text, and distrusts each answer
 * until it has been checked. open waits for the server, compares its settings with what is
 * expected and with the model's file, and keeps the sizes of the context and the vocabulary. ask
 * relies on those sizes: it tokenises the text, has the server apply the chat template, measures
 * the prompt and requests one completion bound by a grammar. All exchanges go through request,
 * which turns records into JSON and back, and a failure at any step ends the call.
 */
#include "text/editor/channel.h"

#include <algorithm>

#include "speech/models/gguf.h"
#include "text/cleanup/text.h"
#include "text/editor/prompts.h"

namespace quillvox::editor {
namespace {

using std::string_view;
using namespace std::chrono_literals;

// The server must report exactly this string, so a change of the server's build needs a change
// here.
constexpr string_view kBuild = "b12977-1579b0254";
// Used twice: as the limit that the server is given, and as the room that ask keeps free after the
// prompt.
constexpr std::uint64_t kMostPredicted = 1024;
constexpr std::size_t kLongestReply = 65536;
constexpr std::size_t kLongestMetadata = 32 << 20;

// ---- What the server answers ----

struct Health {
  std::string status;
};
RECORD_AS(Health, "Health", Strict, FIELD(status))

struct GenerationSettings {
  std::uint64_t n_ctx = 0;
};
RECORD(GenerationSettings, FIELD(n_ctx))
struct Props {
  std::uint64_t total_slots = 0;
  std::string model_path, build_info, chat_template;
  GenerationSettings default_generation_settings;
  // open turns the server away if even one of these is true.
  bool ui = false, endpoint_slots = false, ui_agent = false, cors_proxy_enabled = false,
       is_sleeping = false;
};
RECORD(Props, FIELD(total_slots), FIELD(model_path), FIELD(build_info), FIELD(chat_template),
       FIELD(default_generation_settings), FIELD(ui), FIELD(endpoint_slots),
       FIELD(ui_agent, Defaulted), FIELD(cors_proxy_enabled), FIELD(is_sleeping))

struct ModelMeta {
  // Signed like the tokens it is compared with; open refuses 0 and less. n_ctx is the context the
  // server runs with, n_ctx_train the one that the model's file states.
  std::int32_t n_vocab = 0;
  std::uint64_t n_ctx = 0;
  std::uint32_t n_ctx_train = 0;
};
RECORD(ModelMeta, FIELD(n_vocab), FIELD(n_ctx), FIELD(n_ctx_train))
struct ModelInfo {
  ModelMeta meta;
};
RECORD(ModelInfo, FIELD(meta))
struct ModelList {
  std::vector<ModelInfo> data;
};
RECORD(ModelList, FIELD(data))

struct Template {
  std::string prompt;
};
RECORD_AS(Template, "Template", Strict, FIELD(prompt))
struct Tokens {
  std::vector<std::int32_t> tokens;
};
RECORD_AS(Tokens, "Tokens", Strict, FIELD(tokens))
struct Final {
  bool stop = false;
  std::string stop_type;
  bool truncated = false;
  std::uint32_t id_slot = 0;
  std::string content;
  std::uint64_t tokens_predicted = 0, tokens_evaluated = 0;
};
RECORD_AS(Final, "Final", Strict, FIELD(stop), FIELD(stop_type), FIELD(truncated), FIELD(id_slot),
          FIELD(content), FIELD(tokens_predicted), FIELD(tokens_evaluated))

// ---- What it is asked ----

struct Nothing {};
struct TokenizeRequest {
  std::string content;
  bool add_special = false, parse_special = false, with_pieces = false;
};
RECORD(TokenizeRequest, FIELD(content), FIELD(add_special), FIELD(parse_special),
       FIELD(with_pieces))
struct Message {
  std::string role, content;
};
RECORD(Message, FIELD(role), FIELD(content))
struct TemplateOptions {
  bool enable_thinking = false;
};
RECORD(TemplateOptions, FIELD(enable_thinking))
struct TemplateRequest {
  std::vector<Message> messages;
  TemplateOptions chat_template_kwargs;
};
RECORD(TemplateRequest, FIELD(messages), FIELD(chat_template_kwargs))
struct CompletionRequest {
  std::vector<std::int32_t> prompt;
  std::string grammar;
  // The same seven fields that Final reads, so both lists have to change together.
  std::vector<std::string> response_fields = {
      "stop",    "stop_type",        "truncated",       "id_slot",
      "content", "tokens_predicted", "tokens_evaluated"};
  std::uint64_t n_predict = kMostPredicted;
  // Temperature 0 takes the likeliest token each time instead of drawing one. Slot 0 is the only
  // one, as open insists on a single slot, and without streaming the answer arrives as one JSON
  // text.
  double temperature = 0;
  std::uint32_t id_slot = 0;
  bool stream = false, cache_prompt = false;
};
RECORD(CompletionRequest, FIELD(prompt), FIELD(grammar), FIELD(response_fields), FIELD(n_predict),
       FIELD(temperature), FIELD(id_slot), FIELD(stream), FIELD(cache_prompt))

template <class Answer, class Question>
std::expected<Answer, Failure> request(EditingServer& server, std::uint16_t port, Endpoint endpoint,
                                       const Question& question,
                                       const base::OperationBudget& budget) {
  base::SecretBytes body;
  // Nothing stands for a request without a body. Otherwise the JSON may hold the user's text, so
  // the plain string is wiped as soon as SecretBytes has its copy.
  if constexpr (!std::is_same_v<Question, Nothing>) {
    std::string text = records::to_json(question, records::Layout::Sorted);
    body = base::secret_copy(base::as_bytes(text));
    base::wipe(text.data(), text.size());
  }
  const auto answer = send_request(server, port, endpoint, body, budget);
  if (!answer) return std::unexpected(answer.error());
  // Failures of sending are passed on as they are, which lets open recognise ServerLoading. An
  // answer that doesn't fit the record is Malformed.
  auto read = records::from_json<Answer>(base::as_text(*answer));
  if (!read) return std::unexpected(Failure::Malformed);
  return std::move(*read);
}

// The server answers with what the model's file says.
std::expected<void, Failure> compare_with_file(const std::filesystem::path& file,
                                               const Props& props, const ModelMeta& meta) {
  // With an error code the check doesn't throw: a missing or unreadable file simply isn't a
  // regular one.
  std::error_code error;
  if (!std::filesystem::is_regular_file(file, error))
    return std::unexpected(Failure::InstallInvalid);
  // Reads one key at a time, because the name of the last one depends on the architecture read
  // before it. An unreadable file and a missing key both give nothing, which ends as
  // IncompatibleServer.
  const auto read = [&](string_view key) -> std::optional<models::GgufValue> {
    const string_view wanted[] = {key};
    auto metadata = models::read_gguf_file(file, wanted, kLongestMetadata);
    if (!metadata || !metadata->contains(key)) return {};
    return metadata->find(key)->second;
  };
  const auto chat_template = read("tokenizer.chat_template");
  const auto architecture = read("general.architecture");
  if (!chat_template || chat_template->type != models::GgufType::String ||
      chat_template->text != props.chat_template || !architecture ||
      architecture->type != models::GgufType::String) {
    return std::unexpected(Failure::IncompatibleServer);
  }
  // For the architecture "llama" the key is "llama.context_length". The type is checked before the
  // number, so a value stored in another type is refused.
  const auto context = read(architecture->text + ".context_length");
  if (!context || context->type != models::GgufType::Uint32 ||
      context->integer != meta.n_ctx_train) {
    return std::unexpected(Failure::IncompatibleServer);
  }
  return {};
}

// Counts without overlap: "aa" is found twice in "aaaa". The part must not be empty, or the search
// would stay where it is.
std::size_t count(string_view text, string_view part) {
  std::size_t found = 0;
  for (std::size_t place = 0; (place = text.find(part, place)) != text.npos; place += part.size()) {
    ++found;
  }
  return found;
}

}  // namespace

std::expected<EditChannel, Failure> EditChannel::open(EditingServer& server,
                                                      const base::OperationBudget& budget) {
  // All steps of opening share these 60 seconds. The channel gets the caller's own budget, so
  // later requests aren't bound by them.
  const auto opening = budget.child(std::chrono::steady_clock::now() + 60s);
  const auto port = server.wait_for_port(opening);
  if (!port) return std::unexpected(port.error());
  auto health = request<Health>(server, *port, Endpoint::Health, Nothing(), opening);
  // Only a server that is still loading is asked again; any other failure ends the opening. The
  // loop doesn't count its tries and leans on the budget for its end.
  while (!health && health.error() == Failure::ServerLoading) {
    opening.sleep_for(50ms);
    health = request<Health>(server, *port, Endpoint::Health, Nothing(), opening);
  }
  if (!health) return std::unexpected(health.error());
  if (health->status != "ok") return std::unexpected(Failure::Malformed);

  const auto props = request<Props>(server, *port, Endpoint::Props, Nothing(), opening);
  if (!props) return std::unexpected(props.error());
  const std::uint64_t context = props->default_generation_settings.n_ctx;
  // The server must have loaded the very file that compare_with_file reads later, or that
  // comparison would say nothing about it.
  if (props->total_slots != 1 || props->model_path != server.model() ||
      props->build_info != kBuild || props->chat_template.empty() || props->ui ||
      props->endpoint_slots || props->ui_agent || props->cors_proxy_enabled || props->is_sleeping ||
      context < 1024 || context > 8192) {
    return std::unexpected(Failure::IncompatibleServer);
  }
  const auto models = request<ModelList>(server, *port, Endpoint::Models, Nothing(), opening);
  if (!models) return std::unexpected(models.error());
  // Two endpoints have to agree on the size of the context, as ask reckons with it.
  if (models->data.size() != 1 || models->data[0].meta.n_ctx != context ||
      models->data[0].meta.n_vocab <= 0) {
    return std::unexpected(Failure::IncompatibleServer);
  }
  const ModelMeta& meta = models->data[0].meta;
  if (auto same = compare_with_file(server.model(), *props, meta); !same) {
    return std::unexpected(same.error());
  }
  // Built only after every check has passed, so whoever gets a channel from here has its sizes
  // set.
  EditChannel channel(server, budget, *port);
  channel.context_ = context;
  channel.vocabulary_ = meta.n_vocab;
  return channel;
}

// with_control_tokens lets the text's control tokens be recognised as such, and is_prompt asks for
// the special tokens that belong to a whole prompt.
std::expected<std::vector<std::int32_t>, Failure> EditChannel::tokenize(string_view text,
                                                                        bool with_control_tokens,
                                                                        bool is_prompt) const {
  const TokenizeRequest question{
      .content = std::string(text), .add_special = is_prompt, .parse_special = with_control_tokens};
  auto answer = request<Tokens>(server_, port_, Endpoint::Tokenize, question, budget_);
  if (!answer) return std::unexpected(answer.error());
  const std::vector<std::int32_t>& tokens = answer->tokens;
  // Identifiers run from 0 to one less than the size of the vocabulary. One outside, an empty list
  // and a list longer than the context are all reported as OverLimit.
  const auto is_token = [&](std::int32_t each) { return each >= 0 && each < vocabulary_; };
  if (tokens.empty() || tokens.size() > context_ || !std::ranges::all_of(tokens, is_token)) {
    return std::unexpected(Failure::OverLimit);
  }
  return std::move(answer->tokens);
}

std::expected<std::string, Failure> EditChannel::ask(string_view question, About about) {
  // The brackets stand in JSON's texts only, and mean the same there.
  const std::string text =
      cleanup::replace_all(cleanup::replace_all(question, "<", "\\u003c"), ">", "\\u003e");
  // Tokenised once with control tokens taken literally and once with them recognised. If the
  // results differ, the text holds something that the model would read as a control token, and it
  // is refused.
  const auto plain = tokenize(text, false, false);
  if (!plain) return std::unexpected(plain.error());
  const auto parsed = tokenize(text, true, false);
  if (!parsed) return std::unexpected(parsed.error());
  if (*plain != *parsed) return std::unexpected(Failure::Malformed);

  const bool is_selection = about == About::Selection;
  const string_view task = is_selection ? kSelectionPrompt : kEditPrompt;
  const auto prompt =
      request<Template>(server_, port_, Endpoint::ApplyTemplate,
                        TemplateRequest{.messages = {{"system", std::string(task)}, {"user", text}},
                                        .chat_template_kwargs = {}},
                        budget_);
  if (!prompt) return std::unexpected(prompt.error());
  // The template has to carry the task and the whole text unchanged. A text that appears twice is
  // refused as well, for instance one that also occurs in the task.
  if (count(prompt->prompt, text) != 1 || !prompt->prompt.contains(task)) {
    return std::unexpected(Failure::Malformed);
  }
  // Here control tokens must be recognised, since the template's own marks separate the system's
  // part from the user's. The check above has shown that the text brings none.
  auto tokens = tokenize(prompt->prompt, true, true);
  if (!tokens) return std::unexpected(tokens.error());
  const std::size_t length = tokens->size();
  // With a context of 4096 the prompt may have 3071 tokens, as 3071 + 1024 + 1 is 4096.
  if (length + kMostPredicted + 1 > context_) return std::unexpected(Failure::OverLimit);

  const string_view grammar = is_selection ? kSelectionGrammar : kEditGrammar;
  auto answer =
      request<Final>(server_, port_, Endpoint::Completion,
                     CompletionRequest{.prompt = std::move(*tokens),
                                       .grammar = cleanup::replace_all(grammar, "\n", "\r\n")},
                     budget_);
  if (!answer) return std::unexpected(answer.error());
  // Only a reply that the model ended itself is taken; one cut off at the limit could be half an
  // edit. tokens_evaluated must equal the length measured above, which shows that the server read
  // the prompt as it was sent.
  if (!answer->stop || answer->stop_type != "eos" || answer->truncated || answer->id_slot != 0 ||
      answer->tokens_predicted < 1 || answer->tokens_predicted > kMostPredicted ||
      answer->tokens_evaluated != length || answer->content.size() > kLongestReply) {
    return std::unexpected(Failure::Malformed);
  }
  return std::move(answer->content);
}

}  // namespace quillvox::editor
