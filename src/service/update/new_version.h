// A release's archive becomes a program beside this one.
//
//   ROOT/.new-update   while it is being made
//   ROOT/0.12.17       whole, and on the disk for good. Nobody starts it before its trial
#pragma once

#include <filesystem>
#include <string>

#include "base/budget.h"
#include "base/installation.h"
#include "system/network/network.h"

namespace quillvox::update {

class NewVersion {
 public:
  NewVersion(const base::Installation& here, std::string version);
  ~NewVersion();  // what didn't come that far goes

  // The steps, in this order. Each begins anew what was interrupted.
  network::Done unpack(const std::filesystem::path& archive, const base::OperationBudget& budget);
  // The Debian packages that it needs and that are lacking, with spaces between them.
  std::expected<std::string, network::Failure> missing_packages(
      const base::OperationBudget& budget) const;
  network::Done put_in_place();

  const std::filesystem::path& being_made() const { return being_made_; }

 private:
  const base::Installation& here_;
  const std::string version_;
  const std::filesystem::path being_made_, place_;
};

}  // namespace quillvox::update
