// The user's own language model, run by llama.cpp's server: a program that comes with the speech
// pack, if the user has put it there.
#pragma once

#include <cstdint>
#include <expected>
#include <filesystem>
#include <optional>
#include <vector>

#include "base/bytes.h"
#include "base/child_process.h"
#include "text/editor/failure.h"

namespace quillvox::editor {

struct ServerFiles {
  std::filesystem::path program;
  std::filesystem::path model;
  bool on_gpu = false;
  // Whose role starts the server; empty: this very program.
  std::filesystem::path launcher = {};
};

// The role of our executable that becomes the server, with the arguments behind the role's name. So
// the server ends with the process that started it, however that ends.
inline constexpr char kEditingServerRole[] = "--editing-server";
int become_editing_server(const std::vector<std::string>& arguments);

// A child process that ends with the object. It may use nothing but the loopback interface.
class EditingServer {
 public:
  // Doesn't wait until it listens.
  static std::expected<EditingServer, Failure> start(const ServerFiles& files,
                                                     const base::OperationBudget& budget);

  const std::filesystem::path& model() const { return model_; }
  // Who sends it may ask the server.
  const base::SecretBytes& key() const { return key_; }

  // The port that it has chosen.
  std::expected<std::uint16_t, Failure> wait_for_port(const base::OperationBudget& budget);
  // Until the server itself, and nobody else, holds the other end of our connection to its port.
  std::expected<void, Failure> wait_until_accepted(std::uint16_t port, std::uint16_t our_port,
                                                   const base::OperationBudget& budget);
  // It runs, and is still the program that was started.
  std::expected<void, Failure> check_running();
  // Its connection broke because it crashed.
  bool has_crashed();

 private:
  struct Socket;
  EditingServer(base::ChildProcess process, const ServerFiles& files, base::SecretBytes key);
  std::optional<Failure> its_end();
  // Unreachable: one of them leaves the loopback interface.
  std::expected<std::vector<Socket>, Failure> sockets() const;

  base::ChildProcess process_;
  std::filesystem::path program_, model_;
  base::SecretBytes key_;
};

}  // namespace quillvox::editor
