// A stored text is a SQLite file of one table:
//
//   CREATE TABLE blocks(position INTEGER PRIMARY KEY, payload BLOB NOT NULL)
//
// The text is cut into blocks of 16,384 bytes at positions 0, 1, ... Position -1 holds a block
// without text, so that an empty text is proven too. Each payload is a sealed header with the
// block's bytes behind it; the header, little-endian, ties it to its place in this very text:
//
//   26  "quillvox/text-artifact/v1" and a zero byte
//   48  scope
//   16  artifact id
//    8  generation
//    1  part
//    8  revision
//    8  byte length of the text
//   32  SHA-256 of the text
//    8  number of blocks, without the one at -1
//    8  position, signed
#include "store/texts/text_artifact.h"

#include <algorithm>
#include <cstring>

#include "base/failure.h"

namespace quillvox::texts {
namespace {

constexpr std::uint64_t kBlockSize = 16384;
constexpr std::size_t kHeaderSize = 163;
constexpr std::int64_t kLargestPayload = 65536;
constexpr std::string_view kTable =
    "CREATE TABLE blocks(position INTEGER PRIMARY KEY, payload BLOB NOT NULL)";

std::int64_t block_count(const TextArtifactDescriptor& descriptor) {
  return static_cast<std::int64_t>(descriptor.byte_length / kBlockSize +
                                   (descriptor.byte_length % kBlockSize != 0));
}

// How many bytes of text a block holds.
std::size_t block_length(const TextArtifactDescriptor& descriptor, std::int64_t position) {
  if (position < 0) return 0;
  return std::min(kBlockSize, descriptor.byte_length - position * kBlockSize);
}

// With room for the block's text.
base::SecretBytes block_header(const TextArtifactDescriptor& descriptor, std::int64_t position) {
  base::SecretBytes header;
  header.reserve(kHeaderSize + kBlockSize);
  auto append = [&header](const auto& value) {
    auto* data = reinterpret_cast<const std::uint8_t*>(&value);
    header.insert(header.end(), data, data + sizeof value);
  };
  append("quillvox/text-artifact/v1");  // with its zero byte
  for (const base::Uuid& id : descriptor.scope) append(id.bytes);
  append(descriptor.artifact_id.bytes);
  append(descriptor.generation);
  append(descriptor.part);
  append(descriptor.revision);
  append(descriptor.byte_length);
  append(descriptor.sha256);
  append(block_count(descriptor));
  append(position);
  return header;
}

// Checks UTF-8 that arrives piece by piece, without keeping any of it.
class Utf8Check {
 public:
  void add(base::ByteView bytes) {
    for (std::uint8_t byte : bytes) {
      base::require(byte >= lowest_ && byte <= highest_, TextArtifactError::InvalidUtf8);
      if (missing_ > 0) {
        --missing_;
        expect(0x80, 0xBF);
      } else if (byte >= 0x80) {
        base::require(byte >= 0xC2, TextArtifactError::InvalidUtf8);
        missing_ = byte < 0xE0 ? 1 : byte < 0xF0 ? 2 : 3;
        // No overlong forms, no surrogates, nothing above U+10FFFF.
        expect(byte == 0xE0   ? 0xA0
               : byte == 0xF0 ? 0x90
                              : 0x80,
               byte == 0xED   ? 0x9F
               : byte == 0xF4 ? 0x8F
                              : 0xBF);
      }
      if (missing_ == 0) expect(0, 0xF4);
    }
  }
  void finish() const { base::require(missing_ == 0, TextArtifactError::InvalidUtf8); }

 private:
  void expect(std::uint8_t lowest, std::uint8_t highest) {
    lowest_ = lowest;
    highest_ = highest;
  }

  int missing_ = 0;  // bytes of the character that is being read
  std::uint8_t lowest_ = 0, highest_ = 0xF4;
};

void ask(const StillPermitted& still_permitted) {
  base::require(!still_permitted || still_permitted(), TextArtifactError::Revoked);
}

template <class T>
T need_file(std::expected<T, base::FileError> result) {
  if (!result) {
    switch (result.error()) {
      case base::FileError::Link:
      case base::FileError::WrongKind:
        base::fail(TextArtifactError::InvalidPath);
      case base::FileError::NotFound:
        base::fail(TextArtifactError::NotFound);
      case base::FileError::Exists:
        base::fail(TextArtifactError::Exists);
      default:
        base::fail(TextArtifactError::Io);
    }
  }
  if constexpr (!std::is_void_v<T>) return std::move(*result);
}

// Appends exactly `size` bytes, or as many as there are.
std::size_t read_from(const TextSource& source, std::size_t size, base::SecretBytes& buffer) {
  std::size_t start = buffer.size(), filled = 0;
  buffer.resize(start + size);
  while (filled < size) {
    auto got = source(std::span(buffer).subspan(start + filled));
    base::require(got.has_value(), TextArtifactError::Io);
    if (*got == 0) break;
    filled += *got;
  }
  buffer.resize(start + filled);
  return filled;
}

void write_blocks(base::Sqlite& database, const TextArtifactDescriptor& descriptor,
                  const TextSource& source, const TextSealer& sealer,
                  const StillPermitted& still_permitted) {
  base::Transaction transaction(database);
  database.execute(std::string(kTable));
  auto insert = database.prepare("INSERT INTO blocks(position,payload) VALUES(?,?)");
  base::Sha256 digest;
  Utf8Check utf8;
  for (std::int64_t position = -1; position < block_count(descriptor); ++position) {
    ask(still_permitted);
    auto block = block_header(descriptor, position);
    std::size_t length = block_length(descriptor, position);
    base::require(read_from(source, length, block) == length, TextArtifactError::Io);
    auto text = base::ByteView(block).subspan(kHeaderSize);
    digest.update(text);
    utf8.add(text);
    insert.bind(position, sealer.seal(block)).run();
    insert.reset();
  }
  utf8.finish();
  base::SecretBytes beyond;
  base::require(read_from(source, 1, beyond) == 0, TextArtifactError::Integrity);
  base::require(digest.finish() == descriptor.sha256, TextArtifactError::Integrity);
  ask(still_permitted);
  transaction.commit();
}

// The folder's path without links, since SQLite accepts none: a home folder may well be one.
std::filesystem::path real_folder(const std::filesystem::path& folder) {
  base::require(need_file(base::facts_of_path(folder)).folder, TextArtifactError::InvalidPath);
  return std::filesystem::canonical(folder);
}

}  // namespace

std::string_view text_artifact_error_text(TextArtifactError error) {
  switch (error) {
    case TextArtifactError::InvalidPath:
      return "a link or another kind of file stands in its place";
    case TextArtifactError::Integrity:
      return "the content is not the expected text";
    case TextArtifactError::Sealing:
      return "the content can't be opened";
    case TextArtifactError::InvalidUtf8:
      return "no valid UTF-8";
    case TextArtifactError::OutOfRange:
      return "an invalid position";
    case TextArtifactError::NotFound:
      return "no such text";
    case TextArtifactError::Exists:
      return "the text exists already";
    case TextArtifactError::Revoked:
      return "artifact operation revoked";
    case TextArtifactError::Io:
      break;
    case TextArtifactError::Sqlite:
      return "the file's database failed";
  }
  return "input or output error";
}

std::string TextArtifactStore::file_name(const base::Uuid& artifact_id) {
  return artifact_id.hex() + ".artifact";
}

std::expected<void, TextArtifactError> TextArtifactStore::write(
    const TextArtifactDescriptor& descriptor, const TextSource& source, const TextSealer& sealer,
    const StillPermitted& still_permitted) const {
  return base::answer<TextArtifactError>("Stored text", [&] {
    ask(still_permitted);
    auto path = real_folder(folder_);
    auto folder = need_file(base::open_folder(path));
    auto file = need_file(base::NewFile::create(folder.get(), file_name(descriptor.artifact_id)));
    path /= file.temporary_name();
    {
      auto database = base::Sqlite::open(path, base::Sqlite::Mode::ReadWrite);
      // The file counts only once it is whole, flushed and renamed. Until then SQLite needs no
      // journal on disk and no flushes of its own. Most texts are short, and there are many.
      database.execute(
          "PRAGMA page_size=1024; PRAGMA journal_mode=MEMORY; PRAGMA synchronous=OFF;"
          "PRAGMA temp_store=MEMORY; PRAGMA cache_size=-256");
      write_blocks(database, descriptor, source, sealer, still_permitted);
    }
    TextArtifact::open(path, descriptor, sealer, still_permitted);
    need_file(file.publish());
  });
}

std::expected<void, TextArtifactError> TextArtifactStore::write(
    const TextArtifactDescriptor& descriptor, std::string_view text, const TextSealer& sealer,
    const StillPermitted& still_permitted) const {
  auto source =
      [text](
          std::span<std::uint8_t> buffer) mutable -> std::expected<std::size_t, base::FileError> {
    std::size_t size = std::min(buffer.size(), text.size());
    std::copy_n(text.begin(), size, buffer.begin());
    text.remove_prefix(size);
    return size;
  };
  return write(descriptor, source, sealer, still_permitted);
}

std::expected<TextArtifact, TextArtifactError> TextArtifactStore::open_read_only(
    const TextArtifactDescriptor& descriptor, const TextSealer& sealer,
    const StillPermitted& still_permitted) const {
  return base::answer<TextArtifactError>("Stored text", [&] {
    ask(still_permitted);
    auto path = real_folder(folder_) / file_name(descriptor.artifact_id);
    base::require(need_file(base::facts_of_path(path)).regular, TextArtifactError::InvalidPath);
    return TextArtifact::open(path, descriptor, sealer, still_permitted);
  });
}

std::expected<TextArtifactDescriptor, TextArtifactError> TextArtifactStore::describe(
    const base::Uuid& artifact_id, const TextSealer& sealer) const {
  return base::answer<TextArtifactError>("Stored text", [&] {
    const auto path = real_folder(folder_) / file_name(artifact_id);
    auto database = base::Sqlite::open(path, base::Sqlite::Mode::ReadOnly);
    auto row = database.prepare("SELECT payload FROM blocks WHERE position=-1");
    base::require(row.step(), TextArtifactError::Integrity);
    const auto header = sealer.open(row.bytes(0));
    base::require(header && header->size() == kHeaderSize, TextArtifactError::Sealing);

    TextArtifactDescriptor text;
    std::size_t place = sizeof "quillvox/text-artifact/v1";
    const auto take = [&](auto& value) {
      std::memcpy(&value, header->data() + place, sizeof value);
      place += sizeof value;
    };
    for (base::Uuid& id : text.scope) take(id.bytes);
    take(text.artifact_id.bytes);
    take(text.generation);
    take(text.part);
    take(text.revision);
    take(text.byte_length);
    take(text.sha256);
    base::require(block_header(text, -1) == *header && text.artifact_id == artifact_id,
                  TextArtifactError::Integrity);
    return text;
  });
}

TextArtifact::TextArtifact(base::Sqlite database, TextSealer sealer,
                           TextArtifactDescriptor descriptor)
    : database_(std::move(database)),
      sealer_(std::move(sealer)),
      descriptor_(std::move(descriptor)) {}

TextArtifact TextArtifact::open(const std::filesystem::path& file,
                                const TextArtifactDescriptor& descriptor, const TextSealer& sealer,
                                const StillPermitted& still_permitted) {
  TextArtifact text(base::Sqlite::open(file, base::Sqlite::Mode::ReadOnly), sealer, descriptor);
  base::Sqlite& database = text.database_;
  // The transaction lasts as long as the text is open: what was verified is what will be read.
  database.execute(
      "PRAGMA trusted_schema=OFF; PRAGMA query_only=ON; PRAGMA mmap_size=0;"
      "PRAGMA cache_size=-256; BEGIN");
  auto matches = [&database](std::string_view sql, const auto&... values) {
    auto row = database.prepare(sql);
    base::require(row.bind(values...).step() && row.integer(0) != 0, TextArtifactError::Integrity);
  };
  matches(
      "SELECT count(*)=1 AND sum(type='table' AND name='blocks' AND sql=?)=1 FROM sqlite_schema",
      kTable);
  matches("SELECT journal_mode='delete' FROM pragma_journal_mode");
  matches("SELECT count(*)=? FROM blocks", block_count(descriptor) + 1);

  base::Sha256 digest;
  Utf8Check utf8;
  for (std::int64_t position = -1; position < block_count(descriptor); ++position) {
    ask(still_permitted);
    auto block = text.read_block(position);
    digest.update(block);
    utf8.add(block);
  }
  utf8.finish();
  base::require(digest.finish() == descriptor.sha256, TextArtifactError::Integrity);
  ask(still_permitted);
  return text;
}

base::SecretBytes TextArtifact::read_block(std::int64_t position) {
  auto row = database_.prepare(
      "SELECT payload FROM blocks"
      " WHERE position=? AND typeof(payload)='blob' AND length(payload) BETWEEN 1 AND ?");
  base::require(row.bind(position, kLargestPayload).step(), TextArtifactError::Integrity);
  auto block = sealer_.open(row.bytes(0));
  base::require(block.has_value(), TextArtifactError::Sealing);
  auto header = block_header(descriptor_, position);
  base::require(block->size() == kHeaderSize + block_length(descriptor_, position) &&
                    std::equal(header.begin(), header.end(), block->begin()),
                TextArtifactError::Integrity);
  block->erase(block->begin(), block->begin() + kHeaderSize);
  return std::move(*block);
}

}  // namespace quillvox::texts
