// The selected text beside a recording, in sealed parts. Each begins with the recording's binding,
// its number and how many there are: a part that is missing, swapped or another job's doesn't pass.
#include "store/recordings/recording_files.h"

namespace quillvox::recordings {
namespace {

// Stored rows depend on this size: the count derived from it is sealed into each part, so a
// selection whose count differs under another size no longer verifies.
constexpr std::size_t kPart = 16'384;

// Rounds up: 16384 bytes make 1 part, 16385 make 2, and an empty selection makes 0 and so stores
// no rows.
std::uint64_t parts_of(const SelectionContext& selection) {
  return (selection.length + kPart - 1) / kPart;
}

// Needs authority.selection to be set. The label goes in with its closing zero byte and both
// numbers as 8 bytes, lowest first: part 1 of 3 ends in 01 and seven zeros, then 03 and seven
// zeros.
base::SecretBytes part_context(const JobRecord& authority, std::uint64_t part) {
  constexpr char kLabel[] = "quillvox/selection/v1";
  base::SecretBytes context = base::secret_copy(base::as_bytes({kLabel, sizeof kLabel}));
  const auto binding = encode_capture_binding(authority);
  context.insert(context.end(), binding.begin(), binding.end());
  for (const std::uint64_t number : {part, parts_of(*authority.selection)}) {
    for (int shift = 0; shift < 64; shift += 8) context.push_back(std::uint8_t(number >> shift));
  }
  return context;
}

}  // namespace

void insert_selection(base::Sqlite& database, const JobRecord& authority,
                      const SelectedText* selected) {
  base::require(authority.selection.has_value() == (selected != nullptr),
                RecordingError::SelectionMismatch);
  if (!selected) return;
  const base::ByteView text = base::as_bytes(selected->text);
  base::require(text.size() == authority.selection->length &&
                    base::sha256(text) == authority.selection->sha256,
                RecordingError::SelectionMismatch);
  // A text of 40000 bytes gives pieces of 16384, 16384 and 7232.
  for (std::uint64_t part = 0; part < parts_of(*authority.selection); ++part) {
    auto content = part_context(authority, part);
    const auto piece = text.subspan(part * kPart, std::min(kPart, text.size() - part * kPart));
    content.insert(content.end(), piece.begin(), piece.end());
    database.run("INSERT INTO protected_selection(op,part,ciphertext) VALUES(?,?,?)",
                 authority.identity.dictation.id.bytes, part, selected->sealer.seal(content));
  }
}

void RecordingFiles::verify_selection(const JobRecord& authority, const texts::TextSealer* sealer) {
  auto rows =
      database_.prepare("SELECT part,ciphertext FROM protected_selection WHERE op=? ORDER BY part");
  rows.bind(operation_id_.bytes);
  base::SecretBytes text;
  std::uint64_t part = 0;
  for (; rows.step(); ++part) {
    // Rows 0 and 2 fail at the second, where part is 1. A row without a selection in the authority
    // must stop here, since part_context dereferences it.
    base::require(authority.selection && sealer && std::uint64_t(rows.integer(0)) == part,
                  RecordingError::SelectionMismatch);
    const auto content = sealer->open(rows.bytes(1));
    const auto context = part_context(authority, part);
    // The size comes first, since std::equal would read past the end of a shorter content. A part
    // with no text after its context fails too.
    base::require(content && content->size() > context.size() &&
                      std::equal(context.begin(), context.end(), content->begin()),
                  RecordingError::SelectionMismatch);
    text.insert(text.end(), content->begin() + std::ptrdiff_t(context.size()), content->end());
  }
  if (!authority.selection) return;
  // Rows missing at the end don't show in the loop; the count catches them.
  base::require(part == parts_of(*authority.selection) &&
                    text.size() == authority.selection->length &&
                    base::sha256(text) == authority.selection->sha256,
                RecordingError::SelectionMismatch);
}

}  // namespace quillvox::recordings
