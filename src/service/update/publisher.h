// Who publishes this program, and what they offer now.
#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "system/network/network.h"

namespace quillvox::update {

struct Publisher {
  std::string origin;      // ORIGIN/updates is what setup/release has made
  std::string public_key;  // of what they sign, in base64url
  std::string authority;  // the only one that may vouch for the origin, as PEM. Empty: the system's
};

// The block "desktop-update" of the program's own "deployment.json". None: the program has no
// updates, as one that was built from the sources. Nobody is asked for any then.
std::optional<Publisher> read_publisher(const std::filesystem::path& deployment);

// A file that lies beside "stable.json".
network::Request request_for(const Publisher& publisher, const std::string& file);

// "stable.json" as it came. Nothing in it may be believed before verify_release.
std::expected<std::string, network::Failure> ask_for_release(const Publisher& publisher,
                                                             const base::OperationBudget& budget);

}  // namespace quillvox::update
