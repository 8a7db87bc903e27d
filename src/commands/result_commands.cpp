// Reading and copying what was dictated.
#include "base/product.h"
#include "commands/all_commands.h"
#include "commands/core.h"
#include "commands/services.h"

namespace quillvox::commands {
namespace {

constexpr Refusals kResults{.identifier = "\"not_found\"",
                            .revision = "\"invalid_revision\"",
                            .service = "\"result_unavailable\"",
                            .crash = "\"result_worker\""};
constexpr Refusals kCopies{.arguments = "\"invalid_copy_request\"",
                           .identifier = "\"not_found\"",
                           .revision = "\"invalid_revision\"",
                           .service = "\"integration_unavailable\"",
                           .crash = "\"result_storage\"",
                           .exact = true};

std::expected<ResultTextPage, results::ResultError> read_result(base::Uuid id,
                                                                records::Counter revision,
                                                                base::ResultVariant variant,
                                                                records::Counter offset,
                                                                std::uint32_t limit, Results& all) {
  return all.read({id, revision.value}, variant, offset.value, limit);
}

std::expected<base::ResultView, results::ResultError> result_snapshot(base::Uuid id, Results& all) {
  return all.view(id);
}

std::expected<std::optional<base::ResultView>, results::ResultError> last_result(Results& all) {
  return all.last();
}

// Never fails for a well-formed request: whoever can't tell hasn't seen the text arrive.
bool confirm_ordinary_paste(base::Uuid id, records::Counter revision, Results* all) {
  return all && all->confirm_paste({id, revision.value});
}

// Never fails at all.
bool ordinary_result_copied(std::optional<records::Value> id,
                            std::optional<records::Value> revision, Results* all) {
  if (!id || !revision || !all) return false;
  auto known = records::parse_canonical_uuid(id->text);
  auto number = records::parse_canonical_decimal_u64(revision->text);
  return known && number && all->on_clipboard({*known, *number});
}

std::expected<void, results::ResultError> copy_result(const Caller& caller, Results& all,
                                                      base::Uuid id, records::Counter revision,
                                                      base::ResultVariant variant) {
  return all.copy({id, revision.value}, variant, caller.window == base::kIndicatorWindow);
}

}  // namespace

void add_result_commands(Commands& c) {
  c.add(kResults, "read_result", From::Pages, On::Pool, &read_result, "id", "revision", "variant",
        "offset", "limit");
  c.add(kResults, "result_snapshot", From::Pages, On::Pool, &result_snapshot, "resultId");
  c.add(kResults, "last_result", From::Pages, On::Pool, &last_result);
  c.add(kResults, "confirm_ordinary_paste", From::Pages, On::Pool, &confirm_ordinary_paste, "id",
        "revision");
  c.add(kResults, "ordinary_result_copied", From::Pages, On::Pool, &ordinary_result_copied, "id",
        "revision");
  c.add(kCopies, "copy_result", From::Pages, On::Pool, &copy_result, "id", "revision", "variant");
}

}  // namespace quillvox::commands
