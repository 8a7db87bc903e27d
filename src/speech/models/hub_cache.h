// The cache of files from a hub of models, in the layout that all tools of such hubs share. Each
// repository, such as "us/small", has a folder "models--us--small" with
//   refs/main                 the commit that this name stands for
//   snapshots/COMMIT/FILE     a link to the content, or the file itself
//   blobs/NAME-OF-CONTENT     which several snapshots may have in common
#pragma once

#include <expected>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace quillvox::models {

// Looks at the disk at each call: other programs use the cache, too.
class HubCache {
 public:
  // Below the folder that HF_HOME names, else the user's.
  HubCache();
  explicit HubCache(std::filesystem::path root) : root_(std::move(root)) {}

  std::vector<std::string> repositories() const;
  std::filesystem::path folder_of(std::string_view repository) const;
  // The folders of a repository's snapshots: that of the revision first, then that of "main".
  std::vector<std::filesystem::path> snapshots(std::string_view repository,
                                               const std::string& revision) const;
  std::optional<std::filesystem::path> find(std::string_view repository,
                                            const std::string& revision,
                                            const std::string& file) const;

  // The content of this name; a file that grows stands beside it, with the ending ".sync.part".
  std::filesystem::path blob(std::string_view repository, const std::string& name) const;
  // Makes the content visible as a file of a snapshot.
  std::expected<void, std::string> link(std::string_view repository, const std::string& commit,
                                        const std::string& file, const std::string& blob) const;
  // `revision` stands for that snapshot from now on.
  std::expected<void, std::string> name(std::string_view repository, const std::string& revision,
                                        const std::string& commit) const;

  // Removes the model that this file describes from all snapshots, and what nothing else there
  // links to. The error is for the user.
  std::expected<void, std::string> remove(std::string_view repository, const std::string& revision,
                                          const std::string& file) const;

 private:
  std::filesystem::path root_;
};

// What can't be removed, and why. A file that isn't there is no error.
std::expected<void, std::string> remove_if_present(const std::filesystem::path& path);

}  // namespace quillvox::models
