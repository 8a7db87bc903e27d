// Stands in for the server that runs the user's language model, and answers as that one does. There
// may be files beside the model, or where its "script.path" says: MODEL.reply with its reply to a
// text, and MODEL.script, whose lines say what it does otherwise:
//
//   PATH|OLD|NEW       this text of the answer to that path is replaced
//   PATH|silence       that path gets no answer
//   PATH|crash         it falls there
//   start|exit         it ends at once;  start|everywhere  it listens to other machines
//
// Where there is a script, all that it hears is added to MODEL.heard.
#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

#include <fstream>
#include <sstream>
#include <thread>

#include "base/records.h"
#include "speech/models/gguf.h"
#include "text/cleanup/text.h"
#include "text/editor/server.h"

namespace {

using namespace quillvox;
using std::string_view;

// Gives nothing when the file can't be read, just as when the key is missing.
std::optional<std::string> told(const std::string& model, string_view key) {
  const string_view keys[] = {key};
  const auto metadata = models::read_gguf_file(model, keys);
  return metadata ? models::gguf_text(*metadata, key) : std::nullopt;
}

// Read anew for each completion. With no file the model changes nothing and answers for segment 0.
std::string reply(const std::string& files) {
  std::ifstream file(files + ".reply");
  if (!file) return R"({"version":1,"segment":0,"decision":"keep_source"})";
  std::stringstream text;
  text << file.rdbuf();
  return text.str();
}

std::string json(string_view text) {
  return records::to_json(std::string(text));
}

// Each byte is a token, and "[END]" a control word.
std::string tokens_of(const std::string& text, bool with_control_words) {
  std::string list;
  for (std::size_t i = 0; i < text.size(); ++i) {
    const bool is_control = with_control_words && text.compare(i, 5, "[END]") == 0;
    // Skips four characters, and the loop the fifth, so the control word becomes the one token
    // 256, which no byte can have. Without the flag it is five ordinary tokens.
    if (is_control) i += 4;
    // Without the cast to an unsigned byte, Cyrillic text would give negative tokens: the byte
    // 0xD0 has to become 208, not -48.
    list +=
        (list.empty() ? "" : ",") + std::to_string(is_control ? 256 : int(std::uint8_t(text[i])));
  }
  return "{\"tokens\":[" + list + "]}";
}

class Server {
 public:
  explicit Server(const std::string& model)
      : model_(model), files_(told(model, "script.path").value_or(model)) {
    std::ifstream script(files_ + ".script");
    for (std::string line; std::getline(script, line);) {
      std::vector<std::string> parts;
      std::stringstream rest(line);
      for (std::string part; std::getline(rest, part, '|');) parts.push_back(part);
      // Fills up short lines, so that "/health|crash" has an empty third part and the others can
      // read all three without checking.
      parts.resize(3);
      script_.push_back(parts);
    }
  }

  int run() {
    if (does("start", "exit")) return 0;
    const int listener = socket(AF_INET, SOCK_STREAM, 0);
    // Port 0 lets the system choose a free one, so servers can run side by side.
    sockaddr_in address{.sin_family = AF_INET, .sin_port = 0, .sin_addr = {}, .sin_zero = {}};
    address.sin_addr.s_addr = htonl(does("start", "everywhere") ? INADDR_ANY : INADDR_LOOPBACK);
    if (bind(listener, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0 ||
        listen(listener, 8) != 0) {
      return 1;
    }
    // Connections are served one after another, so a silent request holds up those behind it.
    while (true) {
      const int connection = accept(listener, nullptr, nullptr);
      serve(connection);
      close(connection);
    }
  }

 private:
  // An empty third part is what sets a command apart from a replacement, as in "/health|ok|bad".
  bool does(string_view path, string_view what) const {
    for (const auto& line : script_) {
      if (line[0] == path && line[1] == what && line[2].empty()) return true;
    }
    return false;
  }

  void serve(int connection) {
    std::string heard;
    std::size_t head_end = heard.npos, length = 0;
    // Reads until the head, its blank line of 4 bytes and the announced body are there, since one
    // request may arrive in several pieces. The length is 0 until the head is complete, and a
    // request has to state one.
    while (head_end == heard.npos || heard.size() < head_end + 4 + length) {
      char part[65536];
      const ssize_t got = recv(connection, part, sizeof part, 0);
      if (got <= 0) return;
      heard.append(part, std::size_t(got));
      head_end = heard.find("\r\n\r\n");
      if (head_end != heard.npos) length = std::stoul(heard.substr(heard.find("Length: ") + 8));
    }
    // Written and closed before a crash or a silence, so tests can wait for the request to appear
    // here. Without a script nothing is recorded.
    if (!script_.empty()) std::ofstream(files_ + ".heard", std::ios::app) << heard << '\n';
    // Takes what lies between the first slash and the protocol: "POST /completion HTTP/1.1" gives
    // "/completion".
    const std::string path = heard.substr(heard.find('/'), heard.find(" HTTP") - heard.find('/'));
    if (does(path, "crash")) std::abort();
    if (does(path, "silence")) pause();

    // The variable has to be set when the server starts. A request without this exact header gets
    // an error as its body, though still with status 200.
    const std::string key =
        "Authorization: Bearer " + std::string(getenv("LLAMA_API_KEY")) + "\r\n";
    const std::string body =
        heard.contains(key) ? answer(path, heard.substr(head_end + 4)) : "{\"error\":1}";
    std::string text =
        "HTTP/1.1 200 OK\r\nServer: script\r\nContent-Length: " + std::to_string(body.size()) +
        "\r\nContent-Type: application/json; charset=utf-8\r\n\r\n" + body;
    // Replaces in the finished answer, head included, so a script can spoil the status or a header
    // too. The length was counted before, and a replacement of another size doesn't correct it.
    for (const auto& line : script_) {
      if (line[0] == path) text = cleanup::replace_all(text, line[1], line[2]);
    }
    for (string_view rest = text; !rest.empty();) {
      // May take only part of the text, hence the loop. The flag turns a closed connection into an
      // error here instead of a signal that would end the server.
      const ssize_t sent = send(connection, rest.data(), rest.size(), MSG_NOSIGNAL);
      if (sent <= 0) return;
      rest.remove_prefix(std::size_t(sent));
    }
  }

  // Answers by path, and whatever isn't named gets a completion. The answers have to agree with
  // one another and with the model file: 8192 appears in two of them, and 257 tokens are the 256
  // bytes and the control word.
  std::string answer(const std::string& path, const std::string& body) {
    if (path == "/health") return R"({"status":"ok"})";
    if (path == "/props") {
      return R"({"default_generation_settings":{"n_ctx":8192,"more":1},"total_slots":1,"model_path":)" +
             json(model_) + R"(,"chat_template":)" +
             json(*told(model_, "tokenizer.chat_template")) +
             R"(,"build_info":"b12977-1579b0254","ui":false,"endpoint_slots":false,)"
             R"("cors_proxy_enabled":false,"is_sleeping":false})";
    }
    if (path == "/v1/models") {
      return R"({"data":[{"id":"private-editor","meta":{"n_vocab":257,"n_ctx":8192,"n_ctx_train":4096}}]})";
    }
    const auto question = records::parse(body);
    if (path == "/apply-template") {
      const auto& messages = question->find("messages")->members;
      // Joins the contents of the first two messages into one prompt that ends with the control
      // word.
      return "{\"prompt\":" +
             json("<s>" + messages[0].value.find("content")->text + "\n" +
                  messages[1].value.find("content")->text + "[END]") +
             "}";
    }
    if (path == "/tokenize") {
      return tokens_of(question->find("content")->text, question->find("parse_special")->integer);
    }
    // The prompt comes as a list of tokens, so its number of members is the count of those
    // evaluated.
    return R"({"stop":true,"stop_type":"eos","truncated":false,"id_slot":0,"tokens_predicted":9,)"
           R"("tokens_evaluated":)" +
           std::to_string(question->find("prompt")->members.size()) + R"(,"content":)" +
           json(reply(files_)) + "}";
  }

  const std::string model_, files_;
  std::vector<std::vector<std::string>> script_;
};

}  // namespace

int main(int count, char** values) {
  const std::vector<std::string> arguments(values, values + count);
  // One program plays both parts, since the tests name it as launcher and as server. In the
  // launching role it hands on the arguments after the role; with -m it serves the model named
  // next. Anything else, or too few arguments, ends with 2.
  if (count > 2 && arguments[1] == editor::kEditingServerRole) {
    return editor::become_editing_server({arguments.begin() + 2, arguments.end()});
  }
  return count > 2 && arguments[1] == "-m" ? Server(arguments[2]).run() : 2;
}
