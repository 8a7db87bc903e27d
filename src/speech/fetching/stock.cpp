/*
 * Makes speech packs whole on this disk and clears away old ones. A version may begin as a bare
 * index; make_room gives it a folder, then fetch brings its files one by one into parts named by
 * digest and renames them into that folder. Whatever changes the place runs under the lock file,
 * which the public methods take for themselves, while make_room expects its caller to hold it.
 * look_for_newer and fetch use source_ without a check, so has_source must be true before either
 * is called. fetch_pack ties these steps together for a pack shipped beside a release.
 */
#include "speech/fetching/stock.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "base/data_folders.h"
#include "base/files.h"
#include "system/network/download.h"

namespace quillvox::fetching {
namespace {

namespace fs = std::filesystem;
using base::OperationBudget;
using network::Done;
using network::Failure;
using network::Trouble;

std::unexpected<Failure> cannot_write(const fs::path& path) {
  return std::unexpected(Failure{Trouble::Storage, path.string() + " can't be written"});
}

// Zero also stands for a file that is missing or isn't regular, so a part that was never begun
// counts as nothing come yet.
std::uint64_t size_of(const fs::path& file) {
  const auto facts = base::facts_of_path(file);
  return facts && facts->regular ? facts->size : 0;
}

fs::path file_of(const pack::Version& version, const pack::PackMember& member) {
  return version.folder / "files" / member.path;
}

// As far as names and sizes tell.
bool is_there(const fs::path& file, const pack::PackMember& member) {
  // The content isn't read here, so a file damaged without a change of length still passes.
  const auto facts = base::facts_of_path(file);
  return facts && facts->regular && facts->size == member.size;
}

// Files with the same content, wherever they lie.
std::vector<fs::path> copies_of(const pack::PackMember& member,
                                const std::vector<pack::Version>& all) {
  std::vector<fs::path> copies;
  for (const auto& version : all) {
    for (const auto& other : version.index->pack.files) {
      // The digest decides, not the path: a file that was renamed between two revisions is still
      // found.
      if (other.sha256 != member.sha256) continue;
      if (auto file = file_of(version, other); is_there(file, member)) copies.push_back(file);
    }
  }
  return copies;
}

// The leave to fetch a file may end before the file is there.
bool asks_for_new_leave(const Done& done) {
  return !done &&
         (done.error().status == 401 || done.error().status == 403 || done.error().status == 410);
}

// Brings one file into its part: from this disk, or else from the source.
Done bring(const pack::Version& version, const pack::PackMember& member, const fs::path& part,
           const std::vector<fs::path>& copies, const Source& source, const OperationBudget& budget,
           const std::function<void(std::uint64_t)>& came) {
  // The copies and the source share this one part, so the size and digest wanted stay the same
  // whichever of them delivers.
  network::Download wanted{.partial = part, .size = member.size, .sha256 = member.sha256};
  for (const auto& copy : copies) {
    wanted.from = {.url = address_of(copy)};
    const Done done = network::download(wanted, budget, [](auto, auto) {});
    // A copy with wrong content or one that can't be had only rules itself out, and the next is
    // tried. Success ends the search, and so does other trouble, such as a full disk or a stop,
    // which the next copy would meet as well.
    const bool is_other =
        !done && (done.error().kind == Trouble::Content || done.error().kind == Trouble::Server);
    if (!is_other) return done;
  }
  std::optional<std::uint64_t> before;
  // Two rounds at most: a refusal for want of leave gets one new request from the source, and the
  // second answer stands, whatever it is.
  for (bool is_second = false;; is_second = true) {
    auto request = source.file(version, member, budget);
    if (!request) return std::unexpected(request.error());
    wanted.from = std::move(*request);
    const Done done = network::download(wanted, budget, [&](std::uint64_t present, auto) {
      // The lowest count seen is what the part held before, and it is taken off so that old bytes
      // aren't reported as new. With 300 bytes there already, reports of 300 and 500 become 0 and
      // 200. If the download starts over from 0, the base drops to 0 too.
      if (!before || present < *before) before = present;
      came(present - *before);
    });
    if (is_second || !asks_for_new_leave(done)) return done;
  }
}

Done put_in_place(const fs::path& part, const fs::path& file, bool is_program) {
  std::error_code error;
  // Done before the rename, so that the program doesn't appear under its final name before it may
  // be run.
  if (is_program) fs::permissions(part, fs::perms::owner_all, error);
  if (!base::make_private_folders(file.parent_path())) return cannot_write(file);
  // A rename within the place puts the file there in one step: a reader finds it whole or not at
  // all.
  fs::rename(part, file, error);
  if (error) return cannot_write(file);
  // Flushing the folder makes the new name outlast a power cut. The result is dropped because the
  // file is in place either way.
  if (const auto folder = base::open_folder(file.parent_path()))
    (void)base::flush_names(folder->get());
  return {};
}

}  // namespace

// parts_ is built from the member place_, since the parameter has been moved from by then. This
// needs place_ to be declared before parts_.
Stock::Stock(pack::Place place, std::vector<pack::Place> others, std::string app_version,
             std::optional<Source> source)
    : place_(std::move(place)),
      others_(std::move(others)),
      app_version_(std::move(app_version)),
      source_(std::move(source)),
      parts_(place_.versions.parent_path() / "parts") {}

// Relies on versions_of listing the newest first.
std::optional<pack::Version> Stock::newest() const {
  const auto versions = pack::versions_of(place_, app_version_);
  return versions.empty() ? std::nullopt : std::optional(versions.front());
}

// The source is asked before the lock is taken, so a slow server doesn't keep other writers
// waiting. An offer of the same or a lower revision is a success that changes nothing; a newer one
// gets its folder and index here, and its files come with fetch.
Done Stock::look_for_newer(const OperationBudget& budget) const {
  const auto known = newest();
  auto offered = source_->newest(known, budget);
  if (!offered) return std::unexpected(offered.error());
  if (known && offered->index->pack.revision <= known->index->pack.revision) return {};
  const auto locked = lock(budget);
  if (!locked) return std::unexpected(locked.error());
  const auto room = make_room(std::move(*offered));
  return room ? Done() : std::unexpected(room.error());
}

Need Stock::need_of(const pack::Version& version) const {
  Need need{.revision = version.index->pack.revision, .total = version.index->pack.total_bytes};
  const auto have = all();
  for (const auto& member : version.index->pack.files) {
    const auto present = size_of(part_of(member));
    // A whole part or a copy elsewhere costs no download. Otherwise the full size counts as
    // missing and the begun part as present: a file of 100 bytes with a part of 30 adds 100 and
    // 30.
    if (present == member.size || !copies_of(member, have).empty()) continue;
    need.missing += member.size;
    need.present += std::min(present, member.size);
  }
  return need;
}

// Unlike in need_of, a copy elsewhere saves nothing here, because it takes up room again in this
// place. A part does save, as it is renamed and not copied: 30 bytes of 100 leave 70 to find.
std::uint64_t Stock::missing_space(const pack::Version& version) const {
  std::uint64_t more = 0;
  for (const auto& member : version.index->pack.files) {
    if (is_there(file_of(version, member), member)) continue;
    more += member.size - std::min(size_of(part_of(member)), member.size);
  }
  return more == 0 ? 0 : network::missing_space(place_.versions, more);
}

Done Stock::fetch(const pack::Version& version, const OperationBudget& budget,
                  const std::function<void(std::uint64_t)>& progress) const {
  // Held until the function returns, so no other writer touches the parts or the pack meanwhile.
  const auto locked = lock(budget);
  if (!locked) return std::unexpected(locked.error());
  const auto room = make_room(version);
  if (!room) return std::unexpected(room.error());
  if (missing_space(*room) > 0) {
    return std::unexpected(Failure{Trouble::NoSpace, "the disk is full"});
  }
  if (!base::make_private_folders(parts_)) return cannot_write(parts_);
  const auto have = all();
  const pack::Roles& roles = room->publisher.roles;
  std::uint64_t finished = 0, of_this = 0;
  for (const auto& member : room->index->pack.files) {
    const fs::path file = file_of(*room, member);
    // Files put in place by an earlier call are passed over, so a call after an interruption goes
    // on from there.
    if (is_there(file, member)) continue;
    Done done = bring(*room, member, part_of(member), copies_of(member, have), *source_, budget,
                      [&](std::uint64_t came) { progress(finished + (of_this = came)); });
    const bool is_program =
        member.path == roles.editor_runtime || member.path == roles.editor_cpu_runtime;
    if (done) done = put_in_place(part_of(member), file, is_program);
    if (!done) return done;
    // Resetting of_this matters for a file copied from this disk, which reports no progress:
    // without it, the bytes of the file before would be added again.
    finished += std::exchange(of_this, 0);
  }
  return {};
}

std::expected<std::shared_ptr<const pack::VerifiedPack>, pack::PreparationError> Stock::open(
    const pack::Version& version, const OperationBudget& budget) const {
  auto opened = pack::VerifiedPack::open(version.index, version.folder / "files",
                                         version.publisher.roles, budget);
  // Salvage is for damaged content in a folder that this place fetched. A shipped pack or one of
  // another place is left as it is.
  if (opened || opened.error() != pack::PreparationError::Integrity ||
      version.folder.parent_path() != place_.versions) {
    return opened;
  }
  if (const auto locked = lock(budget); locked && base::make_private_folders(parts_)) {
    std::error_code error;
    for (const auto& member : version.index->pack.files) {
      const fs::path file = file_of(version, member);
      // Under its digest a good file is a whole part, so the next fetch takes it from there
      // without the network.
      if (pack::verify_pack_file(file, member, budget)) fs::rename(file, part_of(member), error);
      // A stop must end this before the removal below, which would also take good files that
      // haven't been moved yet. The caller gets the integrity error in either case.
      if (!budget.may_continue()) return opened;
    }
    fs::remove_all(version.folder / "files", error);
  }
  return opened;
}

bool Stock::tidy_up(const pack::Version& in_use, const OperationBudget& budget,
                    const std::function<bool(const Path&)>& is_held) const {
  std::error_code error;
  // Checked before locking, because lock would create the folder around the versions.
  if (!fs::exists(place_.versions, error)) return true;
  const auto locked = lock(budget);
  if (!locked) return false;
  fs::remove_all(parts_, error);
  bool all_gone = true;
  // What this version of the program can't read may be for the next one.
  for (const auto& version : pack::versions_of(place_, app_version_)) {
    const bool is_older = version.index->pack.revision <= in_use.index->pack.revision;
    // Newer revisions stay, as do the version in use and the shipped one. With revision 7 in use,
    // a fetched 6 goes and a fetched 8 stays.
    if (!is_older || version.folder == in_use.folder || version.folder == place_.shipped) continue;
    if (is_held(version.folder)) {
      all_gone = false;
    } else {
      fs::remove_all(version.folder, error);
    }
  }
  return all_gone;
}

// While another holder is busy, this tries again every 100 milliseconds until the budget ends,
// which gives Stopped. Other failures to take the lock count as Storage at once.
std::expected<base::FileLock, Failure> Stock::lock(const OperationBudget& budget) const {
  const Path file = place_.versions.parent_path() / "writer.lock";
  if (!base::make_private_folders(file.parent_path())) return cannot_write(file);
  while (true) {
    auto taken = base::FileLock::take(file);
    if (taken) return std::move(*taken);
    if (taken.error() != base::FileError::Busy) return cannot_write(file);
    if (!budget.sleep_for(std::chrono::milliseconds(100))) {
      return std::unexpected(Failure{Trouble::Stopped, "stopped"});
    }
  }
}

// Gives a version a folder of its own, if it lies elsewhere, or nowhere.
std::expected<pack::Version, Failure> Stock::make_room(pack::Version version) const {
  if (version.folder.parent_path() == place_.versions) return version;
  // Named by the digest, the same pack gets the same folder however often it is offered. The index
  // is written after the publisher, and only if that succeeded.
  version.folder = place_.versions / version.index->digest;
  if (!base::make_private_folders(version.folder) ||
      !pack::write_publisher(version.folder / "deployment.json", version.publisher) ||
      !base::replace_file(version.folder / "index.json", version.index->document)) {
    return cannot_write(version.folder);
  }
  return version;
}

// The versions of this place come first, so their copies are tried before those of the others.
std::vector<pack::Version> Stock::all() const {
  auto all = pack::versions_of(place_, app_version_);
  for (const auto& place : others_) {
    std::ranges::move(pack::versions_of(place, app_version_), std::back_inserter(all));
  }
  return all;
}

Done fetch_pack(const pack::Place& place, const std::string& app_version,
                const OperationBudget& budget,
                const std::function<void(std::uint64_t, std::uint64_t)>& progress,
                const SourceOf& source) {
  const auto versions = pack::versions_of(place, app_version);
  const auto named = std::ranges::find(versions, place.shipped, &pack::Version::folder);
  if (named == versions.end()) {
    return std::unexpected(Failure{Trouble::Content, place.shipped.string() + " names no pack"});
  }
  const Stock stock(place, pack::places_of(base::data_root()), app_version,
                    source(named->publisher, app_version));
  for (const auto& version : versions) {
    const bool is_it = version.index->digest == named->index->digest;
    // A version counts only if it has the same digest and opens without error. If it turns out
    // damaged, open may turn its good files into parts, which is why need_of is asked after this
    // loop.
    if (is_it && pack::is_complete(version) && stock.open(version, budget)) return {};
  }
  if (!stock.has_source()) {
    return std::unexpected(Failure{Trouble::Content, "nobody says where the pack comes from"});
  }
  const Need need = stock.need_of(*named);
  return stock.fetch(*named, budget, [&](std::uint64_t came) {
    // With 100 bytes missing, 30 present and 20 come, this reports 50 of 100. The cap holds when a
    // copy that need_of counted on proves bad and its file is downloaded after all.
    progress(std::min(need.present + came, need.missing), need.missing);
  });
}

}  // namespace quillvox::fetching
