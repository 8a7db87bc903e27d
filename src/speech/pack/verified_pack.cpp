/*
 * Hashes the files that an index names and remembers what each one was at that moment. open() does
 * so for the whole pack and finishes with recheck(), which compares names and remembered facts
 * without hashing again. A pack comes out of open() complete or not at all: the first failure is
 * returned as a PreparationError and what was gathered is dropped.
 */
#include "speech/pack/verified_pack.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <set>

#include "base/digest.h"
#include "base/encoding.h"
#include "base/languages.h"
#include "speech/models/gguf.h"

namespace quillvox::pack {
namespace {

namespace fs = std::filesystem;

// A link or another kind of entry in a file's place means a wrong pack rather than a failing disk,
// hence Integrity.
PreparationError from_file_error(base::FileError error) {
  switch (error) {
    case base::FileError::NotFound:
      return PreparationError::Missing;
    case base::FileError::Link:
    case base::FileError::WrongKind:
      return PreparationError::Integrity;
    default:
      return PreparationError::Storage;
  }
}

}  // namespace

std::expected<base::FileFacts, PreparationError> verify_pack_file(
    const fs::path& path, const PackMember& member, const base::OperationBudget& budget) {
  auto file = base::open_file_at(AT_FDCWD, path);
  if (!file) return std::unexpected(from_file_error(file.error()));
  auto before = base::facts_of(file->get());
  if (!before) return std::unexpected(from_file_error(before.error()));
  // A wrong length settles it before a large file is hashed for nothing.
  if (before->size != member.size) return std::unexpected(PreparationError::Integrity);

  base::Sha256 hash;
  std::vector<std::uint8_t> block(256 * 1024);
  while (true) {
    // Asked before each block of at most 256 KiB, so a check that is no longer wanted soon ends as
    // Stale.
    if (!budget.may_continue()) return std::unexpected(PreparationError::Stale);
    ssize_t got = read(file->get(), block.data(), block.size());
    if (got < 0 && errno == EINTR) continue;
    if (got < 0) return std::unexpected(PreparationError::Storage);
    if (got == 0) break;
    hash.update(base::ByteView(block).first(got));
  }
  auto after = base::facts_of(file->get());
  // The facts come from the descriptor that was read, before and after. If they differ, the file
  // was touched meanwhile, and a matching digest no longer says what it holds now.
  if (!after || *after != *before || base::to_hex(hash.finish()) != member.sha256) {
    return std::unexpected(PreparationError::Integrity);
  }
  return *after;
}

std::expected<std::shared_ptr<const VerifiedPack>, PreparationError> VerifiedPack::open(
    std::shared_ptr<const PackIndex> index, const fs::path& files, Roles roles,
    const base::OperationBudget& budget) {
  std::shared_ptr<VerifiedPack> pack(new VerifiedPack);
  pack->index_ = std::move(index);
  pack->files_ = files;
  pack->roles_ = std::move(roles);
  for (const PackMember& member : pack->index_->pack.files) {
    auto facts = verify_pack_file(files / member.path, member, budget);
    if (!facts) return std::unexpected(facts.error());
    pack->facts_.emplace(member.path, *facts);
  }
  // Files hashed first may have changed while later ones were read, and entries that the index
  // doesn't name are noticed there alone.
  if (auto checked = pack->recheck(); !checked) return std::unexpected(checked.error());
  return pack;
}

std::vector<std::string> VerifiedPack::languages() const {
  const auto model = models::read_gguf_model_metadata(asr_path());
  std::vector<std::string> known;
  if (!model || !model->languages) return known;
  for (const std::string& tag : *model->languages) {
    std::string language = base::primary_language_subtag(tag);
    if (std::ranges::count(known, language) == 0) known.push_back(std::move(language));
  }
  return known;
}

std::expected<void, PreparationError> VerifiedPack::recheck() const {
  // What each folder must hold, from the pack's own down.
  std::map<fs::path, std::set<std::string>> expected{{files_, {}}};
  for (const auto& [path, facts] : facts_) {
    fs::path folder = files_;
    for (const auto& segment : fs::path(path)) {
      // For "a/b.bin" the pack's folder must hold "a", and the folder "a" must hold "b.bin".
      expected[folder].insert(segment);
      folder /= segment;
    }
  }
  for (const auto& [folder, names] : expected) {
    auto facts = base::facts_of_path(folder);
    if (!facts) return std::unexpected(from_file_error(facts.error()));
    if (!facts->folder) return std::unexpected(PreparationError::Integrity);
    std::error_code error;
    std::set<std::string> found;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end;
         entry.increment(error)) {
      found.insert(entry->path().filename());
    }
    // A listing that broke off can't be compared. The folder may also have vanished since its
    // facts were taken.
    if (error) {
      return std::unexpected(error == std::errc::no_such_file_or_directory
                                 ? PreparationError::Missing
                                 : PreparationError::Storage);
    }
    // Equal both ways: an extra entry fails like an absent one.
    if (found != names) return std::unexpected(PreparationError::Integrity);
  }
  for (const auto& [path, facts] : facts_) {
    auto now = base::facts_of_path(files_ / path);
    if (!now) return std::unexpected(from_file_error(now.error()));
    if (*now != facts) return std::unexpected(PreparationError::Integrity);
  }
  return {};
}

}  // namespace quillvox::pack
