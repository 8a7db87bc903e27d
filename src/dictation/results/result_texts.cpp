#include "dictation/results/result_texts.h"

#include "base/encoding.h"
#include "base/log.h"

namespace quillvox::results {

using base::FileError;

std::expected<ResultTexts, FileError> ResultTexts::open(const std::filesystem::path& data_folder,
                                                        const base::Uuid& profile_id,
                                                        const base::Sealer& user) {
  auto path = base::make_private_folders(data_folder);
  if (!path) return std::unexpected(path.error());
  auto folder = base::open_folder(*path);
  for (const std::string& name : {std::string("results"), profile_id.text()}) {
    if (folder) folder = base::make_folder_at(folder->get(), name);
    *path /= name;
  }
  if (!folder) return std::unexpected(folder.error());
  return ResultTexts(*path, profile_id, user);
}

ResultTexts::ResultTexts(std::filesystem::path folder, const base::Uuid& profile_id,
                         const base::Sealer& user)
    : folder_(std::move(folder)),
      profile_id_(profile_id),
      store_(folder_),
      sealer_(user, base::sha256(profile_id.bytes), base::as_bytes("results")) {}

std::expected<TextArtifactDescriptor, texts::TextArtifactError> ResultTexts::write(
    const TextOwner& owner, state::ResultVariant part, std::string_view text,
    const texts::StillPermitted& still_permitted) const {
  std::call_once(earlier_->listed, [&] { list_earlier(); });
  const auto descriptor = describe(owner, part, base::Uuid::random(), 1, text.size(),
                                   base::sha256(base::as_bytes(text)));
  if (auto written = store_.write(descriptor, text, sealer_, still_permitted); !written) {
    return std::unexpected(written.error());
  }
  return descriptor;
}

TextArtifactDescriptor ResultTexts::describe(const TextOwner& owner, state::ResultVariant part,
                                             const base::Uuid& artifact_id, std::uint64_t revision,
                                             std::uint64_t byte_length,
                                             const base::Sha256Digest& sha256) const {
  return {.artifact_id = artifact_id,
          .scope = {profile_id_, owner.account_id, owner.operation_id},
          .generation = owner.generation,
          .revision = revision,
          .byte_length = byte_length,
          .sha256 = sha256,
          .part = static_cast<std::uint8_t>(part)};
}

std::expected<texts::TextArtifact, ResultError> ResultTexts::open_text(
    const TextArtifactDescriptor& text) const {
  auto opened = store_.open_read_only(text, sealer_);
  if (!opened) {  // the row may be what is damaged: the file knows what it holds
    const auto told = identify(text.artifact_id);
    if (told && told->scope == text.scope) opened = store_.open_read_only(*told, sealer_);
  }
  if (!opened) {
    base::log_diagnostic(base::LogLevel::Error,
                         "The text of a result can't be read: " +
                             std::string(texts::text_artifact_error_text(opened.error())));
    return std::unexpected(ResultError::ResultStorage);
  }
  return std::move(*opened);
}

std::expected<base::SecretBytes, ResultError> ResultTexts::read(
    const TextArtifactDescriptor& text) const {
  auto opened = open_text(text);
  if (!opened) return std::unexpected(opened.error());
  auto whole = opened->read_span(0, opened->byte_length());
  if (!whole) return std::unexpected(ResultError::ResultStorage);
  return std::move(whole->bytes);
}

std::expected<void, FileError> ResultTexts::remove(const base::Uuid& artifact_id) const {
  auto folder = base::open_folder(folder_);
  if (!folder) return std::unexpected(folder.error());
  const std::string name = texts::TextArtifactStore::file_name(artifact_id);
  auto facts = base::facts_at(folder->get(), name);
  if (!facts) return std::unexpected(facts.error());
  if (!facts->regular || facts->links != 1) return std::unexpected(FileError::WrongKind);
  return base::remove_if_same(folder->get(), name, facts->identity);
}

std::optional<std::vector<base::Uuid>> ResultTexts::take_earlier() const {
  std::call_once(earlier_->listed, [&] { list_earlier(); });
  return std::exchange(earlier_->texts, std::nullopt);
}

std::optional<TextArtifactDescriptor> ResultTexts::identify(const base::Uuid& artifact_id) const {
  const auto text = store_.describe(artifact_id, sealer_);
  if (!text || text->scope[0] != profile_id_) return {};
  return *text;
}

std::int64_t ResultTexts::written(const base::Uuid& artifact_id) const {
  const auto facts =
      base::facts_of_path(folder_ / texts::TextArtifactStore::file_name(artifact_id));
  return facts ? facts->modified : 0;
}

void ResultTexts::list_earlier() const {
  auto folder = base::open_folder(folder_);
  if (!folder) return;
  base::sweep_temporary_files(folder->get());
  std::vector<base::Uuid> texts;
  std::error_code error;
  for (std::filesystem::directory_iterator it(folder_, error), end; !error && it != end;
       it.increment(error)) {
    auto bytes = base::from_hex(it->path().stem().native());
    auto id = bytes ? base::Uuid::from_bytes(*bytes) : std::nullopt;
    if (id && it->path().filename() == texts::TextArtifactStore::file_name(*id)) {
      texts.push_back(*id);
    }
  }
  if (!error) earlier_->texts = std::move(texts);
}

}  // namespace quillvox::results
