// A speech pack whose every file was compared with its signed index.
#pragma once

#include <expected>
#include <filesystem>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "base/budget.h"
#include "base/files.h"
#include "speech/pack/pack_index.h"

namespace quillvox::pack {

// Immutable and shared; opened by `open`, which reads all of it.
//
// Nothing can keep others from writing to a file that we only read, so the pack remembers each file
// as it was when its content was hashed; `recheck` notices any change since then without reading
// the content again.
class VerifiedPack {
 public:
  static std::expected<std::shared_ptr<const VerifiedPack>, PreparationError> open(
      std::shared_ptr<const PackIndex> index, const std::filesystem::path& files, Roles roles,
      const base::OperationBudget& budget = {});

  // Cheap enough for every use: the folders hold exactly the pack's files, and these are untouched.
  std::expected<void, PreparationError> recheck() const;

  const PackIndex& index() const { return *index_; }
  const Roles& roles() const { return roles_; }
  const std::filesystem::path& folder() const { return files_; }
  std::filesystem::path path_of(const std::string& role) const { return files_ / role; }
  std::filesystem::path asr_path() const { return files_ / roles_.asr; }
  std::filesystem::path vad_path() const { return files_ / roles_.vad; }
  // That the speech model says it knows, as in "de" and "nb". Reads its file.
  std::vector<std::string> languages() const;

 private:
  VerifiedPack() = default;
  std::shared_ptr<const PackIndex> index_;
  std::filesystem::path files_;
  Roles roles_;
  std::map<std::string, base::FileFacts> facts_;
};

// Compares one file with its entry. Answers what the file was when it was read.
std::expected<base::FileFacts, PreparationError> verify_pack_file(
    const std::filesystem::path& path, const PackMember& member,
    const base::OperationBudget& budget);

}  // namespace quillvox::pack
