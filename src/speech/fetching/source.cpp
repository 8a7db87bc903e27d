/*
 * Finds packs at a publisher's address and lets a place follow such an address. source_of makes
 * two functions, one that reads and checks the newest index and one that forms the request for a
 * single file. follow reads a deployment description, uses source_of to make sure that a pack for
 * this program stands beside it, and only then changes the place. Web addresses and local folders
 * take the same path, since folders become file addresses first.
 */
#include "speech/fetching/source.h"

#include <algorithm>
#include <cctype>

#include "base/encoding.h"
#include "base/files.h"
#include "speech/fetching/wish.h"

namespace quillvox::fetching {
namespace {

namespace fs = std::filesystem;

std::expected<base::SecretBytes, network::Failure> read(const std::string& url, std::uint64_t limit,
                                                        const base::OperationBudget& budget) {
  auto answer = network::fetch({.url = url, .redirects = true}, limit, budget);
  if (!answer) return std::unexpected(answer.error());
  // A file address has no HTTP status and leaves it at zero, so zero counts as success too.
  if (answer->status == 200 || answer->status == 0) return std::move(answer->body);
  return std::unexpected(
      network::Failure{network::Trouble::Server, url + ": HTTP " + std::to_string(answer->status)});
}

bool list_the_same_files(const pack::Pack& one, const pack::Pack& other) {
  // Compares paths in their order, not sizes or contents: a new revision of the same files is
  // described as before.
  return std::ranges::equal(one.files, other.files, {}, &pack::PackMember::path,
                            &pack::PackMember::path);
}

}  // namespace

std::optional<Source> source_of(const pack::Publisher& publisher, std::string app_version) {
  // Without an origin there is nowhere to ask. With several, only the first is used.
  if (publisher.distribution_origins.empty()) return {};
  const std::string packs = publisher.distribution_origins.front();
  // Captures by copy, because the functions outlive the arguments of source_of.
  const auto newest =
      [=](const std::optional<pack::Version>& known,
          const base::OperationBudget& budget) -> std::expected<pack::Version, network::Failure> {
    const auto document = read(packs + "/index.json", pack::kIndexLimit, budget);
    if (!document) return std::unexpected(document.error());
    // A known version brings its own description, which may be newer than the publisher given
    // here.
    auto told = known ? known->publisher : publisher;
    auto index = pack::parse_pack_index(*document, told, app_version);
    if (!index || (known && !list_the_same_files((*index)->pack, known->index->pack))) {
      // Other files may do other things. What they do stands beside the packs, if anywhere.
      const auto deployment = packs.substr(0, packs.rfind('/')) + "/deployment.json";
      const auto text = read(deployment, pack::kDeploymentLimit, budget);
      auto described =
          text ? pack::parse_publisher(*text) : std::unexpected(pack::PreparationError::Missing);
      // Only a description with the same public key is accepted, so this path can't change whose
      // packs are taken.
      if (described && described->public_key == publisher.public_key) {
        described->distribution_origins = publisher.distribution_origins;
        // Index and description are replaced together or not at all. An index that parsed before
        // still stands if the new description is absent or doesn't fit.
        if (auto read_anew = pack::parse_pack_index(*document, *described, app_version)) {
          index = std::move(read_anew);
          told = std::move(*described);
        }
      }
    }
    if (index) return pack::Version{std::move(*index), {}, std::move(told)};
    return std::unexpected(network::Failure{network::Trouble::Content,
                                            packs + " holds no pack of this publisher for us"});
  };
  const auto file = [=](const pack::Version&, const pack::PackMember& member,
                        const base::OperationBudget&) {
    return network::Request{.url = packs + "/files/" + member.path, .redirects = true};
  };
  return Source{newest, file};
}

std::expected<pack::Version, std::string> follow(const std::string& address,
                                                 const pack::Place& place,
                                                 std::string_view app_version) {
  std::string home = address.contains("://") ? address : address_of(fs::absolute(address));
  while (home.ends_with('/')) home.pop_back();
  const auto deployment = read(home + "/deployment.json", pack::kDeploymentLimit, {});
  if (!deployment) return std::unexpected(deployment.error().text);
  auto publisher = pack::parse_publisher(*deployment);
  if (!publisher) return std::unexpected(home + "/deployment.json names no speech pack");
  // The packs are sought beside the description, whatever origins it names itself.
  publisher->distribution_origins = {home + "/speech-pack"};

  // An origin was just set, so source_of surely returns a source.
  const auto newest = source_of(*publisher, std::string(app_version))->newest({}, {});
  if (!newest) return std::unexpected(newest.error().text);

  // The new index is written to a folder beside the old one, so a failure up to here leaves the
  // shipped one as it was.
  fs::path fresh = place.shipped;
  fresh += ".new";
  std::error_code error;
  fs::remove_all(fresh, error);
  if (!base::make_private_folders(fresh) ||
      !base::replace_file(fresh / "index.json", newest->index->document)) {
    return std::unexpected(fresh.string() + " can't be written");
  }
  if (!write_wish(place, Wish::Fetch)) {
    return std::unexpected(place.versions.parent_path().string() + " can't be written");
  }
  // What was fetched of another publisher is of no use any more.
  const auto before = pack::read_publisher(place.deployment);
  // Decided before put_in_place, which is given the same deployment path; afterwards the former
  // key could no longer be compared.
  const bool is_other = !before || before->public_key != publisher->public_key;
  const auto placed = pack::put_in_place(fresh, place.shipped, *publisher, place.deployment);
  fs::remove_all(fresh, error);
  if (!placed) return std::unexpected(placed.error());
  // Only after the new description is in place, so a failure keeps the packs fetched before.
  if (is_other) fs::remove_all(place.versions, error);
  return *newest;
}

std::string address_of(const fs::path& file) {
  return "file://" + escaped(file.string());
}

std::string escaped(std::string_view path) {
  std::string text;
  // The unsigned type matters: std::isalnum is undefined for negative values, which bytes above
  // 127 can be as char. A space becomes "%20", and a percent sign is escaped as well, so existing
  // ones aren't taken for escapes.
  for (const unsigned char c : path) {
    const bool is_plain = std::isalnum(c) || std::string_view("/._-~").contains(char(c));
    text += is_plain ? std::string(1, char(c)) : '%' + base::to_hex({&c, 1});
  }
  return text;
}

}  // namespace quillvox::fetching
