/*
 * Turns a folder with a model, its licence texts and a few extra files into a signed speech pack.
 * build_pack() first collects and names the members, then copies them into a new folder beside the
 * target, hashes the copies, tries them out and signs an index over them. Only then does it hand
 * the folder over to be put in place, so a failure before that leaves the existing pack untouched.
 * A rebuild that would change nothing ends early; any other raises the revision. keep_users_pack()
 * copies a finished pack, signed with a key other than the build key, to a place of its own.
 */
#include "speech/pack/pack_builder.h"

#include <fcntl.h>
#include <sodium.h>

#include <algorithm>
#include <optional>
#include <vector>

#include "base/ascii.h"
#include "base/bytes.h"
#include "base/digest.h"
#include "base/encoding.h"
#include "base/files.h"
#include "speech/models/gguf.h"
#include "speech/models/model_description.h"

namespace quillvox::pack {
namespace {

namespace fs = std::filesystem;

// sign() uses this both for the index and for the publisher record, which have to agree.
constexpr char kKeyId[] = "pack-v1";
// Stands in the pack that stage() makes and in the publisher record that sign() makes, so it is
// defined once for both.
constexpr char kPackId[] = "speech-local";
// All licence texts are joined into this one file, and each member names it as its licence, the
// file itself included.
constexpr char kNotices[] = "licenses/notice.txt";
constexpr char kEditorModel[] = "editor/model.gguf";
constexpr char kEditorRuntime[] = "editor/llama-server";
// 4,194,304 bytes, for each licence text and not for their sum.
constexpr std::uint64_t kLicenseLimit = 4 << 20;

// Only the start of the name counts, in any case: "LICENSE-MIT.txt" is one, "my-license.txt"
// isn't. collect() asks this before it looks for models, so a top-level "notice.gguf" would be
// taken for a licence text.
bool is_license(const fs::path& file) {
  const std::string name = base::lower_ascii(file.filename().native());
  for (const char* start : {"license", "licence", "copying", "copyright", "notice"}) {
    if (name.starts_with(start)) return true;
  }
  return false;
}

// Reads the key, or makes one and stores it. Later builds read it again and so sign with the same
// key, which is one of the conditions for build_pack() to leave an unchanged pack alone.
std::expected<base::SecretBytes, std::string> signing_key(const fs::path& path) {
  if (auto key = base::read_file(path, crypto_sign_SECRETKEYBYTES)) {
    if (key->size() == crypto_sign_SECRETKEYBYTES) return base::secret_copy(*key);
    return std::unexpected(path.string() + " is not a signing key");
  }
  base::SecretBytes secret(crypto_sign_SECRETKEYBYTES);
  // libsodium also wants room for the public half. It is dropped here, since public_key() can take
  // it from the secret form.
  base::Bytes open(crypto_sign_PUBLICKEYBYTES);
  crypto_sign_keypair(open.data(), secret.data());
  if (auto folder = base::make_private_folders(path.parent_path()); !folder) {
    return std::unexpected("the folder of " + path.string() + " can't be made");
  }
  if (!base::replace_file(path, secret)) {
    return std::unexpected(path.string() + " can't be written");
  }
  return secret;
}

// The public half stands at the end of libsodium's secret form.
std::string public_key(base::ByteView secret) {
  return base::to_base64url(secret.last(crypto_sign_PUBLICKEYBYTES));
}

// The two names can differ: "en.model.json" is stored as "models/en.gguf". copy_into_pack() looks
// at the source's name to see whether it has to convert.
struct Source {
  fs::path file;
  std::string path;  // in the pack
};

// "en.model.json" stands for the model file "en.gguf".
constexpr std::string_view kDescription = ".model.json";

std::expected<void, std::string> copy_into_pack(const Source& source, const fs::path& files) {
  const fs::path to = files / source.path;
  std::error_code error;
  // A failure here isn't reported at once. For a plain file it prevents the copy and is returned
  // at the end; for a description the write below fails instead.
  fs::create_directories(to.parent_path(), error);
  // A description isn't copied as it is: the model file made from it is what goes into the pack.
  if (source.file.string().ends_with(kDescription)) {
    auto text = base::read_file(source.file, 1 << 20);
    if (!text) return std::unexpected(source.file.string() + " can't be read");
    auto model = models::describe_model(base::as_text(*text));
    if (!model) return std::unexpected(source.file.string() + ": " + model.error());
    if (base::replace_file(to, *model)) return {};
    return std::unexpected(to.string() + " can't be written");
  }
  if (!error) fs::copy_file(source.file, to, error);
  // The library calls a full disk an input/output error.
  std::error_code unknown;
  // Asked only after a failure. If less is free than the file needs, the disk was full. Where the
  // free space can't be read, the call gives the largest number, so the first error stands.
  if (error && fs::space(files, unknown).available < fs::file_size(source.file, unknown)) {
    error = std::make_error_code(std::errc::no_space_on_device);
  }
  if (error) return std::unexpected(source.file.string() + ": " + error.message());
  return {};
}

// Reads the copy in the new folder and not the source, so size and hash belong to the bytes that
// the pack will hold.
std::expected<PackMember, std::string> describe(const fs::path& files, const std::string& path) {
  auto content = base::open_file_at(AT_FDCWD, files / path);
  auto facts =
      content ? base::facts_of(content->get())
              : std::expected<base::FileFacts, base::FileError>(std::unexpected(content.error()));
  if (!facts) return std::unexpected((files / path).string() + " can't be read");
  base::Sha256 hash;
  std::vector<std::uint8_t> block(256 * 1024);
  // read() gives 0 at the end and a negative number on failure, so the loop has to tell the two
  // apart. Reading in blocks of 256 KiB keeps large models out of memory.
  for (ssize_t got; (got = read(content->get(), block.data(), block.size())) != 0;) {
    if (got < 0) return std::unexpected((files / path).string() + " can't be read");
    hash.update(base::ByteView(block).first(got));
  }
  PackMember member;
  member.path = path;
  member.size = facts->size;
  member.sha256 = base::to_hex(hash.finish());
  member.license_path = kNotices;
  // Two files of equal content are still two.
  std::string name = path + '\n' + member.sha256;
  // The path goes into the hash along with the content's hash, so the same bytes under two paths
  // get two ids.
  member.blob_id = base::to_hex(base::sha256(base::as_bytes(name)));
  return member;
}

// Compares pairwise, so the order counts: stage() lists the notices first and then the members
// sorted by path. Revision and version play no part, since a rebuild of the same files should
// count as the same.
bool same_content(const Pack& one, const Pack& other) {
  return std::ranges::equal(one.files, other.files, [](const PackMember& a, const PackMember& b) {
    return a.path == b.path && a.sha256 == b.sha256;
  });
}

// The pack that is there already, whoever signed it: its revision must be exceeded.
std::optional<Pack> existing_pack(const fs::path& folder) {
  // Whatever can't be read or parsed on the way counts as no pack at all. The index is an envelope
  // whose "payload" is base64url text, which in turn holds the pack as JSON. The signature isn't
  // checked here.
  auto document = base::read_file(folder / "index.json", kIndexLimit);
  if (!document) return {};
  auto envelope = records::parse(base::as_text(*document));
  if (!envelope) return {};
  auto* text = envelope->find("payload");
  auto payload = text ? base::from_base64url(text->text) : std::nullopt;
  if (!payload) return {};
  auto pack = records::from_json<Pack>(base::as_text(*payload));
  if (!pack) return {};
  return *pack;
}

// A description from somebody else could name any file of this machine.
std::expected<void, std::string> check_parts(const fs::path& description) {
  const auto metadata = models::read_gguf_file(description, models::kModelParts);
  if (!metadata) return {};  // the model itself
  for (const std::string_view part : models::kModelParts) {
    const auto named = models::gguf_text(*metadata, std::string(part));
    if (!named) continue;
    // Normalising moves every climb to the front, so looking at the first element is enough:
    // "a/../../b.gguf" becomes "../b.gguf" and is refused, while "a/../b.gguf" becomes "b.gguf"
    // and passes.
    const fs::path place = fs::path(*named).lexically_normal();
    if (place.is_absolute() || *place.begin() == "..") {
      return std::unexpected("the description names a file outside its folder: " + *named);
    }
  }
  return {};
}

// What isn't in its place in the end, a half-made pack or the old one, doesn't stay.
struct Remover {
  fs::path folder;
  ~Remover() {
    // With an error code the removal reports failure without throwing, as a destructor must. A
    // folder that no longer exists is no error.
    std::error_code error;
    fs::remove_all(folder, error);
  }
};

// What a pack shall hold, and what for.
struct Content {
  std::vector<Source> members;
  std::vector<fs::path> licenses;
  // Its paths are names within the pack, and collect() puts the file behind each of them among the
  // members too.
  Roles roles;
};

// Decides by place and name what each file is for. Files at the top may be licence texts or the
// model; whatever lies deeper is taken along as an ordinary member under "models/".
std::expected<Content, std::string> collect(const PackSources& sources) {
  Content content;
  std::error_code error;
  for (fs::recursive_directory_iterator entry(sources.model, error), end; !error && entry != end;
       entry.increment(error)) {
    if (entry->is_directory()) continue;
    const fs::path relative = entry->path().lexically_relative(sources.model);
    const bool at_top = relative.parent_path().empty();
    // A licence text at the top goes into the notices and not into the pack as a file of its own.
    // One in a subfolder becomes a plain member and doesn't meet the demand for a licence below.
    if (at_top && is_license(relative)) {
      content.licenses.push_back(entry->path());
      continue;
    }
    std::string name = relative;
    if (at_top && name.ends_with(kDescription)) {
      name.replace(name.size() - kDescription.size(), kDescription.size(), ".gguf");
    }
    const std::string path = "models/" + name;
    if (!is_pack_path(path)) {
      return std::unexpected("a file in a speech pack can't be called " + relative.string() +
                             ": only letters, digits, '.', '_' and '-' are allowed");
    }
    // Exactly one model may stand at the top. Since descriptions have been renamed by now,
    // "en.model.json" next to "en.gguf" is refused as well. Model files in subfolders aren't
    // counted.
    if (at_top && name.ends_with(".gguf")) {
      if (!content.roles.asr.empty()) {
        return std::unexpected("the folder holds two model descriptions");
      }
      content.roles.asr = path;
      // "models/en.gguf" gives the id "en".
      content.roles.model_id = fs::path(path).stem();
    }
    content.members.push_back({entry->path(), path});
  }
  if (error) return std::unexpected(sources.model.string() + ": " + error.message());
  if (content.roles.asr.empty())
    return std::unexpected("the folder holds no model description (*.model.json or *.gguf)");
  if (content.licenses.empty()) {
    return std::unexpected("the folder holds no licence text (a file called LICENSE, say)");
  }
  // Added only after the check above, so that this text can't stand in for the model's own
  // licence.
  content.licenses.push_back(sources.vad_license);
  content.roles.vad = "models/" + sources.vad.filename().string();
  content.members.push_back({sources.vad, content.roles.vad});
  if (!sources.editor_model.empty()) {
    // The editor's roles are set together or not at all. try_out() relies on it: it tests only for
    // the model and then uses the runtime too.
    content.roles.editor_model = kEditorModel;
    content.roles.editor_runtime = kEditorRuntime;
    content.roles.editor_backend = EditorBackend::Cpu;
    content.members.push_back({sources.editor_model, kEditorModel});
    content.members.push_back({sources.editor_runtime, kEditorRuntime});
  }
  // Directories are read in no fixed order. Without sorting, same_content() could take an
  // unchanged pack for a new one.
  std::ranges::sort(content.members, {}, &Source::path);
  return content;
}

std::expected<void, std::string> write_notices(const std::vector<fs::path>& licenses,
                                               const fs::path& file) {
  std::string notices = "This speech pack is made of the following works.\n";
  for (const auto& license : licenses) {
    const auto text = base::read_file(license, kLicenseLimit);
    if (!text) return std::unexpected("the licence text " + license.string() + " can't be read");
    // Each text gets a heading with its file name, such as "==== LICENSE", so that readers can
    // tell the works apart.
    notices += "\n==== " + license.filename().string() + "\n\n" + std::string(base::as_text(*text));
  }
  std::error_code error;
  fs::create_directories(file.parent_path(), error);
  if (!error && base::replace_file(file, base::as_bytes(notices))) return {};
  return std::unexpected(file.string() + " can't be written");
}

// Copies all of it into the folder `files`, and lists it.
std::expected<Pack, std::string> stage(const Content& content, const fs::path& files) {
  Pack pack{.pack_id = kPackId, .min_app_version = "0.1.0"};
  // Describes a file that is already in the new folder, so it must run after the copy. It also
  // keeps total_bytes equal to the sum of the listed sizes.
  const auto list = [&](const std::string& path) -> std::expected<void, std::string> {
    auto member = describe(files, path);
    if (!member) return std::unexpected(member.error());
    pack.total_bytes += member->size;
    pack.files.push_back(std::move(*member));
    return {};
  };
  // The first failure stays in `done`; each later step is skipped, and the error is returned after
  // the loop.
  auto done = write_notices(content.licenses, files / kNotices);
  if (done) done = list(kNotices);
  for (const Source& member : content.members) {
    if (done) done = copy_into_pack(member, files);
    if (done) done = list(member.path);
  }
  if (!done) return std::unexpected(done.error());
  return pack;
}

std::expected<void, std::string> try_out(const PackSources& sources, const Roles& roles,
                                         const fs::path& files) {
  // Both trials are optional, and an unset function counts as passed. They get the copies in the
  // new folder, so what is tried is what will be shipped.
  if (sources.try_model) {
    if (auto usable = sources.try_model(files / roles.asr); !usable) return usable;
  }
  if (!roles.editor_model || !sources.try_editor) return {};
  return sources.try_editor(files / *roles.editor_model, files / *roles.editor_runtime);
}

// Writes the signed index into the pack's folder.
std::expected<Publisher, std::string> sign(const Pack& pack, const Roles& roles, base::ByteView key,
                                           const fs::path& folder) {
  Publisher publisher{.distribution_origins = {},
                      .kid = kKeyId,
                      .pack_id = kPackId,
                      .public_key = public_key(key),
                      .roles = roles};
  const std::string document = sign_pack_index(pack, kKeyId, key);
  if (!base::replace_file(folder / "index.json", base::as_bytes(document))) {
    return std::unexpected(folder.string() + " can't be written");
  }
  // Reads the index back with the very publisher record that is returned, so a pack that doesn't
  // pass the reader's own checks fails here and not after it is in place.
  if (!parse_pack_index(base::as_bytes(document), publisher, "9999.0.0")) {
    return std::unexpected("these files make no valid speech pack");
  }
  return publisher;
}

}  // namespace

std::expected<void, std::string> build_pack(const PackSources& sources, const fs::path& pack_folder,
                                            const fs::path& deployment) {
  // Comes before the key, so an unusable folder ends the build without a new key being made.
  const auto content = collect(sources);
  if (!content) return std::unexpected(content.error());
  const auto key = signing_key(sources.signing_key);
  if (!key) return std::unexpected(key.error());

  // Gives a folder beside the target: "/srv/pack" becomes "/srv/pack.new".
  fs::path fresh = pack_folder;
  fresh += ".new";
  const Remover remover{fresh};
  std::error_code error;
  // Clears what an interrupted build may have left, so that no old file gets into the new pack.
  fs::remove_all(fresh, error);
  auto pack = stage(*content, fresh / "files");
  if (!pack) return std::unexpected(pack.error());
  // Needs the copy: a description has become a model file only in the new folder, and its parts
  // are read from there.
  if (auto within = check_parts(fresh / "files" / content->roles.asr); !within) return within;

  if (const auto old = existing_pack(pack_folder)) {
    const auto trusted = read_publisher(deployment);
    // Nothing is done only if the key, the content and the files on disk all still match. With a
    // new key or a missing file the pack is made again, even from the same sources.
    if (trusted && trusted->public_key == public_key(*key) && same_content(*old, *pack) &&
        has_all_files(*old, pack_folder)) {
      return {};
    }
    pack->revision = old->revision;
  }
  // A pack that replaces revision 7 becomes 8. Without an old one, counting goes on from the
  // default value.
  ++pack->revision;
  // Stands after the comparison, so that an unchanged pack doesn't have to be tried out again.
  if (auto usable = try_out(sources, content->roles, fresh / "files"); !usable) return usable;
  const auto publisher = sign(*pack, content->roles, *key, fresh);
  if (!publisher) return std::unexpected(publisher.error());
  // Unlike the user's own data, these are for whoever runs the program, or serves the pack.
  const auto share = [&](const fs::path& file) {
    // Adds read permission and leaves the other bits as they are. A failure isn't reported.
    fs::permissions(file, fs::perms::group_read | fs::perms::others_read, fs::perm_options::add,
                    error);
  };
  share(fresh / "index.json");
  // Done before the move, so the pack can be read by others from the moment it is in place. The
  // deployment file follows only once the placing has succeeded.
  for (const auto& member : pack->files) share(fresh / "files" / member.path);
  const auto placed = put_in_place(fresh, pack_folder, *publisher, deployment);
  if (placed) share(deployment);
  return placed;
}

void keep_users_pack(const Place& beside, const Place& own, const fs::path& build_key) {
  std::error_code error;
  const auto signer = read_publisher(beside.deployment);
  // The key file must be known to exist before signing_key() is called, since that would make a
  // new key where there is none. A deployment already at the user's own place is never replaced.
  if (!signer || !fs::exists(build_key, error) || fs::exists(own.deployment, error)) return;
  const auto key = signing_key(build_key);
  // The same key means that the pack came from this build, so there is nothing to keep apart.
  if (!key || public_key(*key) == signer->public_key) return;
  fs::path fresh = own.shipped;
  fresh += ".new";
  const Remover remover{fresh};
  (void)base::make_private_folders(own.deployment.parent_path().parent_path());  // the user's data
  fs::create_directories(fresh, error);
  fs::copy(beside.shipped, fresh, fs::copy_options::recursive, error);
  // The pack keeps its signer, and the original stays where it was. Failures aren't reported:
  // without a complete copy nothing is put in place, and the temporary folder is removed.
  if (!error) (void)put_in_place(fresh, own.shipped, *signer, own.deployment);
}

}  // namespace quillvox::pack
