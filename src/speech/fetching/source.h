// Where newer speech packs come from.
#pragma once

#include <expected>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "speech/pack/place.h"
#include "system/network/network.h"

namespace quillvox::fetching {

// All that differs between one kind of server and another.
struct Source {
  // The newest pack there, whose files lie nowhere yet. `known` is the newest that we know.
  std::function<std::expected<pack::Version, network::Failure>(
      const std::optional<pack::Version>& known, const base::OperationBudget&)>
      newest;
  // How to ask for one of its files. Asked again when the server has refused that.
  std::function<std::expected<network::Request, network::Failure>(
      const pack::Version&, const pack::PackMember&, const base::OperationBudget&)>
      file;
};
// None: the publisher names nobody.
using SourceOf = std::function<std::optional<Source>(const pack::Publisher&, std::string)>;

// The folder that the publisher names, on a web server or a share.
std::optional<Source> source_of(const pack::Publisher& publisher, std::string app_version);

// Makes the user's place follow the packs of another one, at an address or in a folder: whom it
// trusts is trusted from now on, and the program fetches the rest. Answers what went wrong in words
// for the user.
std::expected<pack::Version, std::string> follow(const std::string& address,
                                                 const pack::Place& place,
                                                 std::string_view app_version);

std::string address_of(const std::filesystem::path& file);
std::string escaped(std::string_view path);  // as it stands in an address

}  // namespace quillvox::fetching
