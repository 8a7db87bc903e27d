/*
 * Turns the deployment file into a Hub: its block of models names a catalogue file beside it,
 * whose entries join the built-in ones. When a step fails, the result is a default Hub, which
 * keeps the built-in catalogue but has neither address nor mirrors.
 */
#include "speech/models/hub.h"

#include <cstdlib>

#include "base/files.h"
#include "base/log.h"

namespace quillvox::models {
namespace {

struct ModelsBlock {
  std::string catalog;
  std::string hub;
  std::vector<std::string> mirrors;
};
RECORD(ModelsBlock, FIELD(catalog), FIELD(hub), FIELD(mirrors, Defaulted))

std::string without_last_slash(std::string address) {
  while (address.ends_with('/')) address.pop_back();
  return address;
}

}  // namespace

Hub read_hub(const std::filesystem::path& deployment) {
  const auto content = base::read_file(deployment, 1 << 20);
  const auto file = records::parse(base::as_text(content.value_or(base::Bytes())));
  const auto* block = file ? file->find("models") : nullptr;
  if (!block) return {};
  // Gives up on the whole block, so that no half-read settings get out.
  const auto refuse = [](const std::string& why) {
    base::log_diagnostic(base::LogLevel::Error, "No speech models can be fetched: " + why);
    return Hub();
  };
  const auto read = records::from_value<ModelsBlock>(*block);
  if (!read) return refuse(read.error().message);
  const auto listed = base::read_file(deployment.parent_path() / read->catalog, 16 << 20);
  if (!listed) return refuse("there is no catalogue " + read->catalog);
  const auto catalog = Catalog::parse(base::as_text(*listed));
  if (!catalog) return refuse(read->catalog + ": " + catalog.error().message);

  Hub hub;
  hub.catalog.add(*catalog);
  // An empty HF_ENDPOINT counts as unset. Addresses lose all slashes at their end, so "a//"
  // becomes "a".
  const char* endpoint = std::getenv("HF_ENDPOINT");
  hub.address = without_last_slash(endpoint && *endpoint ? endpoint : read->hub);
  for (const std::string& mirror : read->mirrors) hub.mirrors.push_back(without_last_slash(mirror));
  return hub;
}

}  // namespace quillvox::models
