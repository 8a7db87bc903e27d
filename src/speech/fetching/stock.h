// The speech packs of one place, and the way to newer ones.
//
// What comes over the network lies in the folder "parts" beside the versions, under its digest,
// until it is whole and right; then it takes its place in the pack. So whatever interrupts it,
// nothing comes twice.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "base/files.h"
#include "speech/fetching/source.h"
#include "speech/pack/verified_pack.h"

namespace quillvox::fetching {

// What it takes to make a pack whole, in bytes.
struct Need {
  std::uint64_t revision = 0;  // of the pack
  std::uint64_t total = 0;
  std::uint64_t missing = 0;  // the files that lie nowhere on this disk
  std::uint64_t present = 0;  // of these: came before
};

class Stock {
 public:
  // What the `others` have needn't be fetched.
  Stock(pack::Place place, std::vector<pack::Place> others, std::string app_version,
        std::optional<Source> source);

  bool has_source() const { return source_.has_value(); }
  std::optional<pack::Version> newest() const;
  // Asks the source. From then on its pack is the newest, if it is newer.
  network::Done look_for_newer(const base::OperationBudget& budget) const;

  Need need_of(const pack::Version& version) const;
  // What must be freed on the disk before the version fits.
  std::uint64_t missing_space(const pack::Version& version) const;
  // Makes it whole. `progress` is told how many bytes came.
  network::Done fetch(const pack::Version& version, const base::OperationBudget& budget,
                      const std::function<void(std::uint64_t)>& progress) const;

  // Of a fetched version that isn't what it was, all that is right is kept as parts: only the rest
  // must come again.
  std::expected<std::shared_ptr<const pack::VerifiedPack>, pack::PreparationError> open(
      const pack::Version& version, const base::OperationBudget& budget) const;

  // Removes what was fetched before the version in use. `is_held`: somebody may still read that
  // folder. False: something had to stay.
  bool tidy_up(const pack::Version& in_use, const base::OperationBudget& budget,
               const std::function<bool(const std::filesystem::path&)>& is_held) const;

 private:
  using Path = std::filesystem::path;
  // Only its holder changes what lies in the place, in whatever process.
  std::expected<base::FileLock, network::Failure> lock(const base::OperationBudget& budget) const;
  std::expected<pack::Version, network::Failure> make_room(pack::Version version) const;
  std::vector<pack::Version> all() const;  // also those of the others
  Path part_of(const pack::PackMember& member) const { return parts_ / member.sha256; }

  const pack::Place place_;
  const std::vector<pack::Place> others_;
  const std::string app_version_;
  const std::optional<Source> source_;
  const Path parts_;
};

// Makes the pack whole that lies beside another release of the program, before that one starts.
// `progress` is told how many bytes are there, and how many there will be.
network::Done fetch_pack(const pack::Place& place, const std::string& app_version,
                         const base::OperationBudget& budget,
                         const std::function<void(std::uint64_t, std::uint64_t)>& progress,
                         const SourceOf& source = source_of);

}  // namespace quillvox::fetching
