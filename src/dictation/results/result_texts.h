// The texts that dictations leave. They lie in the folder "results/<profile id>" beside the
// profile's database, so that a profile which takes another's place touches none of its texts. Each
// is sealed in a file of its own (see store/texts/text_artifact.h) and never changes; what names it
// stands in the database. A text is written before the first row that names it, and removed after
// the last one went.
#pragma once

#include <expected>
#include <filesystem>
#include <memory>
#include <mutex>
#include <optional>
#include <string_view>
#include <vector>

#include "base/sealing.h"
#include "dictation/results/result_error.h"
#include "dictation/state/result_view.h"
#include "store/texts/text_artifact.h"

namespace quillvox::results {

using texts::TextArtifactDescriptor;

// The job that a text belongs to, as its row in the profile says.
struct TextOwner {
  base::Uuid account_id;
  base::Uuid operation_id;
  std::uint64_t generation = 0;
};
inline const base::Uuid& account_of(const TextArtifactDescriptor& text) {
  return text.scope[1];
}
inline const base::Uuid& operation_of(const TextArtifactDescriptor& text) {
  return text.scope[2];
}

// Any thread may call it.
class ResultTexts {
 public:
  // Makes the folder when it is missing.
  static std::expected<ResultTexts, base::FileError> open(const std::filesystem::path& data_folder,
                                                          const base::Uuid& profile_id,
                                                          const base::Sealer& user);

  // Stores a text under a new identifier. Success: it was read back and is on disk. The descriptor
  // belongs into the profile at once; a text that nothing there names goes at the next start.
  std::expected<TextArtifactDescriptor, texts::TextArtifactError> write(
      const TextOwner& owner, state::ResultVariant part, std::string_view text,
      const texts::StillPermitted& still_permitted = {}) const;

  // What a row says of a text, together with whose it is.
  TextArtifactDescriptor describe(const TextOwner& owner, state::ResultVariant part,
                                  const base::Uuid& artifact_id, std::uint64_t revision,
                                  std::uint64_t byte_length,
                                  const base::Sha256Digest& sha256) const;

  std::expected<texts::TextArtifact, ResultError> open_text(
      const TextArtifactDescriptor& text) const;
  std::expected<base::SecretBytes, ResultError> read(const TextArtifactDescriptor& text) const;

  // NotFound when there is no such file. A link, a folder or a file with a second name stays.
  std::expected<void, base::FileError> remove(const base::Uuid& artifact_id) const;
  // Those that lay in the folder before this run wrote its first one; to be asked once. What
  // interrupted writes have left goes with that. Nothing: the folder can't be read now.
  std::optional<std::vector<base::Uuid>> take_earlier() const;

  // For texts that no row names: what the file says of itself, and when it was written (0: there is
  // none), in nanoseconds.
  std::optional<TextArtifactDescriptor> identify(const base::Uuid& artifact_id) const;
  std::int64_t written(const base::Uuid& artifact_id) const;

 private:
  struct Earlier {
    std::once_flag listed;
    std::optional<std::vector<base::Uuid>> texts;
  };

  ResultTexts(std::filesystem::path folder, const base::Uuid& profile_id, const base::Sealer& user);
  void list_earlier() const;

  std::filesystem::path folder_;
  base::Uuid profile_id_;
  texts::TextArtifactStore store_;
  texts::TextSealer sealer_;
  std::shared_ptr<Earlier> earlier_ = std::make_shared<Earlier>();
};

}  // namespace quillvox::results
