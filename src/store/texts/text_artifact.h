// Texts that must survive a crash. Each lies in a file of its own, sealed for this user, which is
// written once and never changed: a changed text is a new artifact.
#pragma once

#include <array>
#include <cstdint>
#include <expected>
#include <filesystem>
#include <functional>
#include <optional>
#include <span>
#include <string_view>

#include "base/bytes.h"
#include "base/digest.h"
#include "base/files.h"
#include "base/sqlite.h"
#include "base/uuid.h"
#include "store/texts/text_sealer.h"

namespace quillvox::texts {

// Which text it is. A stored text opens only with the descriptor that it was written with; the
// owner keeps that in the profile database.
struct TextArtifactDescriptor {
  base::Uuid artifact_id;           // random; it names the file
  std::array<base::Uuid, 3> scope;  // whose text it is
  std::uint64_t generation = 0;
  std::uint64_t revision = 0;
  std::uint64_t byte_length = 0;
  base::Sha256Digest sha256{};
  std::uint8_t part = 0;  // which of its owner's texts

  bool operator==(const TextArtifactDescriptor&) const = default;
};

enum class TextArtifactError : std::uint8_t {
  InvalidPath,  // the folder or the file is a link or of another kind
  Integrity,    // the content is not what the descriptor says
  Sealing,      // a block doesn't open: another user, scope or binding, or damage
  InvalidUtf8,
  OutOfRange,  // an offset outside the text, or not on a boundary
  NotFound,
  Exists,   // there is a text with this identifier
  Revoked,  // `still_permitted` answered false
  Io,
  Sqlite,
};
std::string_view text_artifact_error_text(TextArtifactError error);

// Fills the buffer from the text's next bytes and answers how many there were: 0 at the end, fewer
// than asked for only as it likes.
using TextSource =
    std::function<std::expected<std::size_t, base::FileError>(std::span<std::uint8_t> buffer)>;

// Asked again and again while a text is written or opened. Empty: always permitted.
using StillPermitted = std::function<bool()>;

// A piece of a text, wiped when it goes.
struct TextSpan {
  base::SecretBytes bytes = {};
  std::uint64_t start = 0;  // where it begins in the whole text

  std::string_view text() const { return base::as_text(bytes); }
  std::uint64_t end() const { return start + bytes.size(); }
};

// An open, verified text. Used by one thread at a time.
class TextArtifact {
 public:
  std::uint64_t byte_length() const { return descriptor_.byte_length; }
  const TextArtifactDescriptor& descriptor() const { return descriptor_; }

  // The whole characters between two byte offsets: a character that is cut at either end is left
  // out.
  std::expected<TextSpan, TextArtifactError> read_span(std::uint64_t start, std::uint64_t end);

  // Whether a user would see a new character begin at the offset (or the text end). `window` is a
  // span of this text that holds the characters on both sides.
  std::expected<bool, TextArtifactError> is_grapheme_boundary(std::uint64_t offset,
                                                              const TextSpan& window);

  // Success when both ends lie on such boundaries.
  std::expected<void, TextArtifactError> check_range(std::uint64_t start, std::uint64_t end);

 private:
  friend class TextArtifactStore;
  TextArtifact(base::Sqlite database, TextSealer sealer, TextArtifactDescriptor descriptor);

  // These throw.
  static TextArtifact open(const std::filesystem::path& file,
                           const TextArtifactDescriptor& descriptor, const TextSealer& sealer,
                           const StillPermitted& still_permitted);
  base::SecretBytes read_block(std::int64_t position);
  TextSpan span(std::uint64_t start, std::uint64_t end);
  bool is_boundary(std::uint64_t offset, const TextSpan& window);

  base::Sqlite database_;
  TextSealer sealer_;
  TextArtifactDescriptor descriptor_;
  // The last decision between two regional indicators (the halves of flags): the next one is its
  // opposite, and needs no walk back to the first flag.
  struct FlagDecision {
    std::uint64_t offset;
    bool boundary;
  };
  std::optional<FlagDecision> last_flag_;
};

// The texts of one folder, which must exist. Any thread may call; texts are independent.
class TextArtifactStore {
 public:
  explicit TextArtifactStore(std::filesystem::path folder) : folder_(std::move(folder)) {}

  // Success: the text was read back and is on disk. Failure: there is no trace of it.
  std::expected<void, TextArtifactError> write(const TextArtifactDescriptor& descriptor,
                                               const TextSource& source, const TextSealer& sealer,
                                               const StillPermitted& still_permitted = {}) const;
  std::expected<void, TextArtifactError> write(const TextArtifactDescriptor& descriptor,
                                               std::string_view text, const TextSealer& sealer,
                                               const StillPermitted& still_permitted = {}) const;

  std::expected<TextArtifact, TextArtifactError> open_read_only(
      const TextArtifactDescriptor& descriptor, const TextSealer& sealer,
      const StillPermitted& still_permitted = {}) const;

  // The descriptor that the file was written with. Only for texts whose owner has lost it.
  std::expected<TextArtifactDescriptor, TextArtifactError> describe(const base::Uuid& artifact_id,
                                                                    const TextSealer& sealer) const;

  // "000102030405060708090a0b0c0d0e0f.artifact"
  static std::string file_name(const base::Uuid& artifact_id);

 private:
  std::filesystem::path folder_;
};

}  // namespace quillvox::texts
