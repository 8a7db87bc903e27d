/*
 * Reads from the deployment file who publishes updates, and fetches from that origin what is
 * offered now. read_publisher yields the Publisher that request_for turns into a URL and
 * authority, and ask_for_release adds the headers and the size limit. The answer goes back
 * unverified.
 */
#include "service/update/publisher.h"

#include <cstdlib>

#include "base/files.h"
#include "base/log.h"
#include "service/update/release.h"

namespace quillvox::update {

RECORD_AS(Publisher, "desktop-update", NoArray, FIELD(origin), FIELD(public_key, "publicKey"),
          FIELD(authority, Defaulted))

std::optional<Publisher> read_publisher(const std::filesystem::path& deployment) {
  const char* off = std::getenv("TAMSEL_DISABLE_UPDATER");
  // Any text turns updates off, even "0". A variable that is set but empty doesn't.
  if (off && *off) return {};
  const auto content = base::read_file(deployment, 1 << 20);
  // A file that can't be read is taken as empty text and ends as "no publisher", without a word in
  // the log. Only a block that is there but malformed is logged.
  const auto file = records::parse(base::as_text(content.value_or(base::Bytes())));
  const auto* block = file ? file->find("desktop-update") : nullptr;
  if (!block) return {};
  auto publisher = records::from_value<Publisher>(*block);
  if (publisher) return std::move(*publisher);
  base::log_diagnostic(base::LogLevel::Error,
                       "deployment.json names no publisher: " + publisher.error().message);
  return {};
}

network::Request request_for(const Publisher& publisher, const std::string& file) {
  return {.url = publisher.origin + "/updates/" + file, .authority = publisher.authority};
}

std::expected<std::string, network::Failure> ask_for_release(const Publisher& publisher,
                                                             const base::OperationBudget& budget) {
  network::Request request = request_for(publisher, "stable.json");
  // Caches on the way must ask the origin before they answer, so a new or withdrawn release is
  // seen at the next look.
  request.headers = {"Cache-Control: no-cache"};
  const auto answer = network::fetch(request, kReleaseLimit, budget);
  if (!answer) return std::unexpected(answer.error());
  // Other answers count as the server's trouble, even successful ones such as 204.
  if (answer->status == 200) return std::string(base::as_text(answer->body));
  return std::unexpected(network::Failure{
      network::Trouble::Server, request.url + ": HTTP " + std::to_string(answer->status)});
}

}  // namespace quillvox::update
