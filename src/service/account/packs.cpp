/*
 * Answers a fetcher's two questions by way of the account: which pack is the newest, and where one
 * file of it can be loaded. Both wait until it is known whether there is an account, ask the
 * service, and turn a refusal or a status other than 200 into a network::Failure. A ticket becomes
 * a request only if it is the single one, leads to an origin of the publisher, names the wanted
 * blob and hasn't ended. Both functions share one Packs, which refers to the caller's watch, so
 * that has to outlive the source.
 */
#include "service/account/packs.h"

#include <algorithm>

namespace quillvox::account {

struct TicketsWanted {
  std::vector<std::string> blob_ids;
  std::string revision;
};
RECORD(TicketsWanted, FIELD(blob_ids, "blobIds"), FIELD(revision))

struct Ticket {
  std::string blob_id;
  std::string url;
  std::string expires;
};
RECORD_AS(Ticket, "Ticket", Strict | NoArray, FIELD(blob_id, "blobId"), FIELD(url),
          FIELD(expires, "expiresAt"))
struct Tickets {
  std::vector<Ticket> tickets;
};
RECORD_AS(Tickets, "Tickets", Strict | NoArray, FIELD(tickets))

namespace {

using network::Failure, network::Trouble;
using Answered = std::expected<network::Answer, Failure>;

constexpr std::uint64_t kLongestTickets = 65'536;
constexpr std::uint32_t kLongestWait = 60;  // in seconds, until the service gives tickets again

std::unexpected<Failure> refuse(Trouble kind, std::string text) {
  return std::unexpected(Failure{.kind = kind, .text = "the pack service " + std::move(text)});
}

// Only a missing answer becomes a failure here. One with status 404 or 429 passes, so callers have
// to look at the status themselves.
Answered understood(Or<network::Answer> answer) {
  if (answer) return std::move(*answer);
  const std::string why(profile::refusal_code(answer.error().kind));
  switch (answer.error().kind) {
    case Refused::Unavailable:
      return refuse(Trouble::Offline, "can't be reached");
    case Refused::Malformed:
      return refuse(Trouble::Content, "says too much");
    case Refused::SessionRequired:
      return refuse(Trouble::SignIn, "wants to know who asks");
    case Refused::Storage:
      return refuse(Trouble::Storage, "can't be asked: " + why);
    default:
      return refuse(Trouble::Server, "refuses: " + why);
  }
}

// Leads to a server that the publisher names.
bool leads_home(const std::string& url, const pack::Publisher& publisher) {
  // Unsigned, since a signed char from 0x80 on would be negative and count as less than a space.
  const auto is_strange = [](unsigned char c) {
    return c <= ' ' || c == '#' || c == '\\' || c == 0x7f;
  };
  const auto origin = network::origin_of(url);
  return url.starts_with("https://") && std::ranges::none_of(url, is_strange) && origin &&
         std::ranges::count(publisher.distribution_origins, *origin) > 0;
}
bool is_good_for(const std::string& blob, const Ticket& ticket, const network::Answer& answer) {
  const auto ends = base::parse_rfc3339(ticket.expires);
  // A ticket that ends at 12:05 is good in an answer dated 12:00, even if this computer's clock
  // says 12:10. Only without a date does that clock decide.
  const auto now = answer.date().value_or(base::Clock::system().utc());  // by the service's clock
  return ticket.blob_id == blob && ticket.expires.ends_with('Z') && ends && now < *ends;
}

class Packs {
 public:
  Packs(const base::Watch<Account*>& account, pack::Publisher publisher, std::string app_version)
      : account_(account), publisher_(std::move(publisher)), app_version_(std::move(app_version)) {}

  std::expected<pack::Version, Failure> newest(const std::optional<pack::Version>& known,
                                               const base::OperationBudget& budget) const {
    auto* const account = reach(budget);
    if (!account) return refuse(Trouble::Server, "has no address");
    Question question{.path = std::string("/v1/packs/current?platform=") + pack::kPackPlatform,
                      .largest = pack::kIndexLimit,
                      .budget = budget};
    // Any status but 200 is a failure below, even a 304 for a revision that is still the newest.
    if (known) {
      question.headers = {"X-Quillvox-Pack-Revision: " +
                          std::to_string(known->index->pack.revision)};
    }
    const auto answer = understood(account->request_as_nobody(question));
    if (!answer) return std::unexpected(answer.error());
    if (answer->status != 200) return refuse_with(*answer);
    auto index = pack::parse_pack_index(answer->body, publisher_, app_version_);
    if (!index) return refuse(Trouble::Content, "has no pack of this publisher for us");
    return pack::Version{std::move(*index), {}, publisher_};
  }

  std::expected<network::Request, Failure> file(const pack::Version& version,
                                                const pack::PackMember& member,
                                                const base::OperationBudget& budget) const {
    auto* const account = reach(budget);
    if (!account) return refuse(Trouble::Server, "has no address");
    const TicketsWanted wanted{{member.blob_id}, std::to_string(version.index->pack.revision)};
    const Question question{.path = "/v1/packs/" + version.index->pack.pack_id + "/tickets",
                            .body = base::secret_copy(base::as_bytes(records::to_json(wanted))),
                            .largest = kLongestTickets,
                            .budget = budget};
    auto answer = understood(account->request_as_anybody(question));
    // Waits once, and only for 1 to 60 seconds: a 429 that names 0 or 61, or a second one, ends
    // below as "returned HTTP 429". The same goes if sleep_for gives false.
    if (answer && answer->status == 429) {
      const auto seconds = refusal_of(*answer).retry_after_seconds;
      if (seconds >= 1 && seconds <= kLongestWait &&
          budget.sleep_for(std::chrono::seconds(seconds))) {
        answer = understood(account->request_as_anybody(question));
      }
    }
    if (!answer) return std::unexpected(answer.error());
    if (answer->status != 200) return refuse_with(*answer);
    const auto given = records::from_json<Tickets>(base::as_text(answer->body));
    // One blob was asked for, so one ticket has to come; the count is checked before the first is
    // read.
    if (!given || given->tickets.size() != 1 || !leads_home(given->tickets[0].url, publisher_)) {
      return refuse(Trouble::Content, "gives no ticket that leads to its files");
    }
    if (!is_good_for(member.blob_id, given->tickets[0], *answer)) {
      return refuse(Trouble::Server, "gives a ticket for something else, or one that has ended");
    }
    // Asks for the bytes as they are, without compression on the way. The server is vouched for by
    // the same authority as the service.
    return network::Request{.url = given->tickets[0].url,
                            .headers = {"Accept-Encoding: identity"},
                            .authority = account->service().authority};
  }

 private:
  // Null both where there is no service and where the budget was stopped while waiting; callers
  // report the two alike.
  Account* reach(const base::OperationBudget& budget) const {
    const auto there = account_.wait_newer(0, budget.stop_token());
    return there ? there->value : nullptr;
  }
  static std::unexpected<Failure> refuse_with(const network::Answer& answer) {
    return refuse(Trouble::Server, "returned HTTP " + std::to_string(answer.status));
  }

  const base::Watch<Account*>& account_;
  const pack::Publisher publisher_;
  const std::string app_version_;
};

}  // namespace

// Only the first entry decides. It has to be a bare origin: an address with a path after the host
// differs from its origin, and so doesn't count.
bool hands_out(const pack::Publisher& publisher) {
  const auto& origins = publisher.distribution_origins;
  return !origins.empty() && network::origin_of(origins.front()) == origins.front();
}

fetching::Source packs_of_service(const base::Watch<Account*>& account,
                                  const pack::Publisher& publisher, std::string app_version) {
  // Each of the two functions holds a share, so Packs lives as long as either of them or a copy.
  const auto packs = std::make_shared<const Packs>(account, publisher, std::move(app_version));
  return {.newest = std::bind_front(&Packs::newest, packs),
          .file = std::bind_front(&Packs::file, packs)};
}

}  // namespace quillvox::account
