/*
 * Stores clipboard content in sealed files, and puts such a backup back into the clipboard.
 * write() builds the record in memory, adds its digest, seals it, publishes the file and then
 * checks it through read(). The ids stand both in the record and in the context it is sealed for,
 * and the backup id names the file, so a backup is read only under its own key. put_back() joins
 * read() with a clipboard that must not have changed.
 */
#include "dictation/delivery/clipboard_backup.h"

#include "dictation/delivery/clipboard_items.h"

namespace quillvox::delivery {
namespace {

constexpr char kFolder[] = "clipboard-recovery";
constexpr std::string_view kContextLabel = "quillvox clipboard backup, do not change";
constexpr std::string_view kMagic = "C07CLIP";
constexpr std::uint8_t kVersion = 4;
// Seven bytes of magic, one of version and three ids: 56 in all.
constexpr std::size_t kHead = 8 + 3 * 16;
constexpr std::size_t kDigest = sizeof(base::Sha256Digest);
constexpr std::size_t kMostItems = 32;
constexpr std::size_t kMostItemBytes = 16 * 1024 * 1024;
// The 1024 cover the 56 bytes of head and the 32 of digest, and leave 936 for what sealing adds.
constexpr std::uint64_t kLargestFile = longest_form(kMostItems, kMostItemBytes) + 1024;

std::string file_name(const BackupKey& key) {
  return key.backup_id.hex() + ".backup";
}

// The head of the record, and the context that it is sealed for: both name whose backup it is.
template <class Buffer>
Buffer with_ids(std::string_view start, const base::Uuid& profile_id, const BackupKey& key) {
  // read() compares these bytes as a whole, so another order of the ids would make existing
  // backups unreadable.
  Buffer result(start.begin(), start.end());
  for (auto* id : {&profile_id, &key.attempt_id, &key.backup_id}) {
    result.insert(result.end(), id->bytes.begin(), id->bytes.end());
  }
  return result;
}

std::string head_start() {
  return std::string(kMagic) + static_cast<char>(kVersion);
}

BackupError error_of(base::FileError error) {
  using enum base::FileError;
  switch (error) {
    case TooLarge:
      return BackupError::Capacity;
    case Link:
    case WrongKind:
      return BackupError::Format;
    default:
      return BackupError::Storage;
  }
}

}  // namespace

std::expected<ClipboardBackups, BackupError> ClipboardBackups::open(
    const std::filesystem::path& parent, const base::Uuid& profile_id, base::Sealer sealer) {
  auto parent_folder = base::open_folder(parent);
  if (!parent_folder || profile_id.is_nil()) return std::unexpected(BackupError::Storage);
  auto folder = base::make_folder_at(parent_folder->get(), kFolder);
  if (!folder) return std::unexpected(BackupError::Storage);
  return ClipboardBackups(std::move(*folder), profile_id, std::move(sealer));
}

std::expected<void, BackupError> ClipboardBackups::write(
    const BackupKey& key, const desktop::ClipboardContent& content) const {
  if (key.attempt_id.is_nil() || key.backup_id.is_nil()) {
    return std::unexpected(BackupError::Format);
  }
  auto record = with_ids<base::SecretBytes>(head_start(), profile_id_, key);
  // Too much content, or an item that can't be written, ends here, before there is a file.
  if (!append_items(record, content, kMostItems, kMostItemBytes))
    return std::unexpected(BackupError::Capacity);
  // The digest covers head and items and is sealed along with them; read() looks for it in the
  // last 32 bytes.
  auto digest = base::sha256(record);
  record.insert(record.end(), digest.begin(), digest.end());
  auto sealed = sealer_.seal(with_ids<base::Bytes>(kContextLabel, profile_id_, key), record);

  auto file = base::NewFile::create(folder_.get(), file_name(key));
  if (!file) return std::unexpected(error_of(file.error()));
  auto written = base::write_all(file->descriptor(), sealed);
  if (written) written = file->publish();
  if (!written) return std::unexpected(error_of(written.error()));

  // Reading back checks the layout as well as the disk. append_items() takes 6 bytes of format 32,
  // for example, but read_items() refuses them, and so the write fails here instead of at the time
  // of need.
  auto kept = read(key);
  if (!kept) return std::unexpected(kept.error());
  if (*kept != content) return std::unexpected(BackupError::Integrity);
  return {};
}

std::expected<desktop::ClipboardContent, BackupError> ClipboardBackups::read(
    const BackupKey& key) const {
  auto file = base::open_file_at(folder_.get(), file_name(key));
  if (!file) return std::unexpected(error_of(file.error()));
  auto facts = base::facts_of(file->get());
  // Asked of the open descriptor, so the file that is checked is the one that is read. A second
  // hard link means that it is also known under another name, and it is refused.
  if (!facts || !facts->regular || facts->links != 1) return std::unexpected(BackupError::Format);
  auto sealed = base::read_all(file->get(), kLargestFile);
  if (!sealed) return std::unexpected(error_of(sealed.error()));
  auto record = sealer_.open(with_ids<base::Bytes>(kContextLabel, profile_id_, key), *sealed);
  if (!record) return std::unexpected(BackupError::Protection);

  // first() and last() below need at least 88 bytes to cut from.
  if (record->size() < kHead + kDigest) return std::unexpected(BackupError::Format);
  base::ByteView whole(*record);
  auto content = whole.first(whole.size() - kDigest);
  auto digest = base::sha256(content);
  if (!std::ranges::equal(whole.last(kDigest), digest)) {
    return std::unexpected(BackupError::Integrity);
  }
  // Magic and version come before the ids to tell two cases apart: another version is a Format
  // error, while the right version with other ids is an Integrity error.
  if (!std::ranges::equal(content.first(kMagic.size() + 1), base::as_bytes(head_start()))) {
    return std::unexpected(BackupError::Format);
  }
  if (!std::ranges::equal(content.first(kHead),
                          with_ids<base::Bytes>(head_start(), profile_id_, key))) {
    return std::unexpected(BackupError::Integrity);
  }
  auto items = read_items(content.subspan(kHead));
  // The count is one byte and could say up to 255, so the limit is checked here again.
  if (!items || items->size() > kMostItems) return std::unexpected(BackupError::Format);
  return std::move(*items);
}

void ClipboardBackups::remove(const BackupKey& key) const {
  auto facts = base::facts_at(folder_.get(), file_name(key));
  // The identity ties the removal to the file just looked at, not to whatever bears the name by
  // then. A missing file is no error.
  if (facts) (void)base::remove_if_same(folder_.get(), file_name(key), facts->identity);
}

std::vector<std::string> ClipboardBackups::files() const {
  namespace fs = std::filesystem;
  std::error_code error;
  std::vector<std::string> names;
  // Goes through the open descriptor, so it lists the same folder even if that was renamed or its
  // path now leads elsewhere.
  const fs::path folder = "/proc/self/fd/" + std::to_string(folder_.get());
  for (fs::directory_iterator entry(folder, error), end; !error && entry != end;
       entry.increment(error)) {
    names.push_back(entry->path().filename());
  }
  return names;
}

bool ClipboardBackups::empty() const {
  return files().empty();
}

std::vector<ClipboardBackups::Entry> ClipboardBackups::list() const {
  std::vector<Entry> entries;
  for (const std::string& name : files()) {
    std::string digits = name.substr(0, name.find('.'));
    // Turns 32 digits into the form 8-4-4-4-12. The places count the dashes already put in, so
    // they must go upwards: 13 is 8 digits, a dash and 4 digits.
    for (const std::size_t place : {8, 13, 18, 23}) {
      if (place < digits.size()) digits.insert(place, 1, '-');
    }
    const auto id = base::Uuid::parse(digits);
    const auto facts = base::facts_at(folder_.get(), name);
    if (id && facts && name.ends_with(".backup")) {
      entries.push_back({*id, base::UtcTime(std::chrono::nanoseconds(facts->modified))});
    }
  }
  return entries;
}

void ClipboardBackups::remove_all() const {
  // Takes files() and not list(), which leaves out names that are no finished backup.
  for (auto& name : files()) {
    auto facts = base::facts_at(folder_.get(), name);
    if (facts) (void)base::remove_if_same(folder_.get(), name, facts->identity);
  }
}

BackupReturn put_back(const ClipboardBackups& backups, const BackupKey& key,
                      const base::Sha256Digest& text, desktop::Clipboard& clipboard) {
  auto content = backups.read(key);
  // Taken before the content is looked at, and handed to replace() below: if somebody copies in
  // between, the stamp no longer fits and their copy stays.
  const auto now = clipboard.stamp();
  if (!content || !now) return BackupReturn::Unreadable;
  if (now->owner != 0) {
    const auto copied = clipboard.read("UTF8_STRING");
    if (!copied) return BackupReturn::ClipboardChanged;
    base::ByteView bytes(copied->bytes);
    // A space may have been put before it, to keep it from the word that stood there.
    const bool spaced = !bytes.empty() && bytes.front() == ' ';
    // With the digest of "word", a clipboard holding " word" fails the first comparison and passes
    // the second. Just one space is forgiven.
    if (base::sha256(bytes) != text && (!spaced || base::sha256(bytes.subspan(1)) != text)) {
      return BackupReturn::ClipboardChanged;
    }
  }
  auto shared = std::make_shared<const desktop::ClipboardContent>(std::move(*content));
  return clipboard.replace(*now, std::move(shared)) ? BackupReturn::Done
                                                    : BackupReturn::ClipboardChanged;
}

}  // namespace quillvox::delivery
