/*
 * Brings a model into the local cache: first its description, then the parts that the description
 * names. Content is stored as blobs and then linked under its commit. The description is linked
 * after its parts and the revision named last, so an interrupted run doesn't present a model with
 * parts missing. The hub is asked first, and mirrors step in once it has failed. commit_, total_,
 * present_ and hub_failure_ carry over from step to step and run() doesn't reset them, so each
 * transfer needs its own object.
 */
#include "speech/fetching/model_transfer.h"

#include <algorithm>
#include <charconv>
#include <vector>

#include "base/files.h"
#include "base/log.h"
#include "speech/fetching/source.h"
#include "speech/models/model_description.h"
#include "system/network/download.h"

namespace quillvox::fetching {
namespace {

namespace fs = std::filesystem;
using base::LogLevel;
using std::chrono::milliseconds;

constexpr int kTries = 4;

// The kind Content makes try_hub() try again, unlike NoSpace and Storage.
std::unexpected<network::Failure> refuse(std::string why) {
  return std::unexpected(network::Failure{network::Trouble::Content, std::move(why)});
}

// The whole text must be a number that fits: "123" gives 123, while "", "12a", "*" and an overflow
// give nothing.
std::optional<std::uint64_t> as_number(std::string_view text) {
  std::uint64_t number = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  const bool is_one = error == std::errc() && end == text.data() + text.size();
  return is_one ? std::optional(number) : std::nullopt;
}

// W/"abc" and "abc" give abc.
std::string without_quotes(std::string_view tag) {
  // With one quote both positions are equal, and with none both are npos, so the tag stays as it
  // is.
  const auto first = tag.find('"'), last = tag.rfind('"');
  return std::string(first < last ? tag.substr(first + 1, last - first - 1) : tag);
}

// It becomes the name of a file or folder.
bool is_name(std::string_view text) {
  // No slash and no leading dot, so "..", hidden names and paths are refused. The unsigned char
  // matters, because isalnum is undefined for negative values.
  return !text.empty() && text[0] != '.' && std::ranges::all_of(text, [](unsigned char c) {
    return std::isalnum(c) || c == '-' || c == '_' || c == '.';
  });
}

// A SHA-256 in lower-case hex; upper case is refused.
bool is_digest(std::string_view text) {
  return text.size() == 64 && text.find_first_not_of("0123456789abcdef") == text.npos;
}

}  // namespace

std::expected<bool, std::string> ModelTransfer::run(const models::HuggingFaceSource& from,
                                                    const std::string& description,
                                                    const base::OperationBudget& budget) {
  from_ = from;
  budget_ = budget;
  const auto done = fetch(description);
  if (done) return true;
  // Once the budget is over, any failure counts as a stop, whatever its text says.
  if (!budget_.may_continue()) return false;
  return std::unexpected(done.error());
}

ModelTransfer::Done ModelTransfer::fetch(const std::string& description) {
  const auto first = ask(description);
  if (!first) return std::unexpected(first.error());
  // The description has to be on disk before its parts can be read from it.
  if (auto brought = bring(*first); !brought) return brought;

  std::vector<Content> parts;
  for (const std::string& name : models::parts_of(cache_.blob(from_.repo_id, first->blob))) {
    // These names come from a fetched file and become paths, so they are checked before one is
    // used.
    if (!models::is_plain_name(name)) {
      return std::unexpected("the description names a file outside its folder: " + name);
    }
    auto part = ask(name);
    if (!part) return std::unexpected(part.error());
    // All parts are asked about before the first is brought, so the progress has its full total
    // from the start. A part of unknown size adds 0.
    total_ += part->size.value_or(0);
    parts.push_back(std::move(*part));
  }
  for (const Content& part : parts) {
    if (auto brought = bring(part); !brought) return brought;
    if (auto shown = show(part); !shown) return shown;
  }
  if (auto shown = show(*first); !shown) return shown;
  // When the requested revision is the commit itself, there is nothing to name.
  return from_.revision == commit_ ? Done() : cache_.name(from_.repo_id, from_.revision, commit_);
}

ModelTransfer::Done ModelTransfer::show(const Content& content) const {
  return cache_.link(from_.repo_id, commit_, content.file, content.blob);
}

const models::CatalogFile* ModelTransfer::known(const std::string& file) const {
  for (const auto& entry : hub_.catalog.entries()) {
    const auto* source = std::get_if<models::HuggingFaceSource>(&entry.info.source);
    // Several entries may share a repository, so one without the file doesn't end the search.
    if (!source || source->repo_id != from_.repo_id) continue;
    const auto found = std::ranges::find(entry.files, file, &models::CatalogFile::filename);
    if (found != entry.files.end()) return &*found;
  }
  return nullptr;
}

// ---- What there is ----

std::expected<ModelTransfer::Content, std::string> ModelTransfer::ask(const std::string& file) {
  const auto* listed = known(file);
  Content about{.file = file};
  // What the catalog lists is set before the hub is asked, and ask_hub() then leaves size and
  // digest alone.
  if (listed && is_digest(listed->sha256)) {
    about.size = listed->size;
    about.sha256 = listed->sha256;
  }
  auto answered = try_hub([&] { return ask_hub(about); });
  if (answered) return about;
  // Without the hub, a known digest is enough to go on: it names the blob, and the requested
  // revision takes the place of the commit. Without a digest there would be no name to store the
  // content under.
  if (hub_.mirrors.empty() || !about.sha256) return std::unexpected(answered.error());
  about.blob = *about.sha256;
  if (commit_.empty()) commit_ = from_.revision;
  return about;
}

// The first byte is enough to learn all about the rest.
network::Done ModelTransfer::ask_hub(Content& about) {
  std::optional<network::Head> head;
  const auto answer = network::exchange(
      {.url = url_of(about.file),
       .headers = {"Range: bytes=0-0"},
       .silence = std::chrono::duration_cast<milliseconds>(time_scale_ * milliseconds(60'000))},
      budget_,
      {.head =
           [&](const network::Head& got) {
             head = got;
             return network::Done();
           },
       .data = [](base::ByteView) { return network::Done(refuse("that is enough")); }});
  // The header decides, not the result of the exchange: the data callback refuses the first bytes
  // on purpose, so the exchange can fail although all that is needed has arrived.
  if (!head) return answer ? refuse("the hub said nothing") : answer;
  // Answers below 400 pass, redirects included, since only their headers matter.
  if (head->status >= 400) return refuse("the hub returned HTTP " + std::to_string(head->status));

  const auto tag = head->first("X-Linked-Etag");
  about.blob = without_quotes(tag ? *tag : head->first("ETag").value_or(""));
  const std::string commit = head->first("X-Repo-Commit").value_or(from_.revision);
  // Both become names in the cache. A missing tag arrives here as an empty text and is refused as
  // well.
  if (!is_name(about.blob) || !is_name(commit)) return refuse("the hub names no content");
  // The first commit is kept and url_of() uses it from then on, so all files come from one commit
  // even if the revision moves during the transfer.
  if (commit_.empty()) commit_ = commit;
  if (about.sha256) return {};
  if (is_digest(about.blob)) about.sha256 = about.blob;
  if (const auto size = head->first("X-Linked-Size")) {
    about.size = as_number(*size);
  } else if (const auto range = head->first("Content-Range")) {
    about.size = as_number(std::string_view(*range).substr(range->rfind('/') + 1));
  }
  return {};
}

// ---- Bringing it ----

ModelTransfer::Done ModelTransfer::bring(const Content& content) {
  const fs::path blob = cache_.blob(from_.repo_id, content.blob);
  std::error_code error;
  const auto size = fs::file_size(blob, error);
  // If the size is unknown, the blob is compared with itself, so an existing one counts as
  // present.
  const bool is_there = !error && size == content.size.value_or(size);
  if (!is_there) {
    fs::create_directories(blob.parent_path(), error);
    const auto url = url_of(content.file);
    auto brought = try_hub([&] { return download(url, content); });
    if (!brought) brought = bring_from_mirror(content);
    if (!brought) return brought;
    fs::path partial = blob;
    // Renamed only after the download succeeded, so a partial file doesn't bear the blob's name.
    // Flushing the folder then makes the new name last through a power failure.
    fs::rename(partial += ".sync.part", blob, error);
    const auto folder = base::open_folder(blob.parent_path());
    if (error || !folder || !base::flush_names(folder->get())) {
      return std::unexpected(blob.string() + " can't be written");
    }
  }
  present_ += content.size.value_or(0);
  // total_ leaves out the description, so present_ can pass it: with 2 MB of description and 100
  // MB of parts it ends at 102 MB. The maximum keeps the share at 100 %.
  progress_(present_, std::max(present_, total_));
  return {};
}

network::Done ModelTransfer::download(const std::string& url, const Content& content) const {
  // Named after the content and not its source, so the hub and the mirrors write to the same
  // partial file, the one that bring() renames.
  fs::path partial = cache_.blob(from_.repo_id, content.blob);
  return network::download(
      {.from = {.url = url,
                .redirects = true,
                .silence =
                    std::chrono::duration_cast<milliseconds>(time_scale_ * milliseconds(60'000))},
       .partial = partial += ".sync.part",
       .size = content.size,
       .sha256 = content.sha256},
      budget_, [&](std::uint64_t present, std::optional<std::uint64_t> total) {
        // Adds the files already finished: 100 MB done and 20 MB of this one are reported as 120
        // MB.
        progress_(present_ + present, std::max(total_, present_ + total.value_or(present)));
      });
}

// Four tries, and only one more after a silence. Once it has failed it isn't asked again.
ModelTransfer::Done ModelTransfer::try_hub(const std::function<network::Done()>& request) {
  // hub_failure_ outlasts this call: once it is set, later calls skip the loop and return it at
  // once.
  for (int tries = 1; !hub_failure_; ++tries) {
    const network::Done done = request();
    if (done) return {};
    // A stop isn't kept in hub_failure_, by which bring_from_mirror() can tell it from a failed
    // hub.
    if (!budget_.may_continue()) return std::unexpected("stopped");
    const network::Failure& failure = done.error();
    const bool silent = failure.kind == network::Trouble::Interrupted && failure.timed_out;
    const std::string why = silent ? "transfer stalled: no progress for 60s" : failure.text;
    // Asking again wouldn't make room on the disk, so this ends at the first failure.
    if (failure.kind == network::Trouble::NoSpace || failure.kind == network::Trouble::Storage) {
      hub_failure_ = why;
      return std::unexpected(why);
    }
    // A silence ends it on any try after the first, even if the earlier failures were of another
    // kind.
    if (tries == kTries || (silent && tries > 1)) {
      base::log_diagnostic(LogLevel::Error, "The hub of speech models failed " +
                                                std::to_string(tries) + " times: " + why);
      hub_failure_ =
          "Hugging Face download failed after " + std::to_string(tries) + " attempt(s): " + why;
      break;
    }
    base::log_diagnostic(LogLevel::Warn, "The hub of speech models failed, once more: " + why);
    // The waits double: 2, 4 and 8 seconds after the first three failures, times time_scale_.
    const auto wait = std::chrono::seconds(1 << tries) * time_scale_;
    if (!budget_.sleep_for(std::chrono::duration_cast<std::chrono::nanoseconds>(wait))) {
      return std::unexpected("stopped");
    }
  }
  return std::unexpected(*hub_failure_);
}

ModelTransfer::Done ModelTransfer::bring_from_mirror(const Content& content) {
  // Without hub_failure_ the transfer was stopped, so no mirror is asked. Files that the catalog
  // doesn't list aren't looked for on mirrors either.
  if (!hub_failure_ || hub_.mirrors.empty() || !known(content.file)) {
    return std::unexpected(hub_failure_.value_or("stopped"));
  }
  for (const std::string& mirror : hub_.mirrors) {
    // Mirrors are addressed by the requested revision, not by the commit that the hub named.
    const auto place = from_.repo_id + "/" + from_.revision + "/" + content.file;
    const auto done = download(mirror + "/" + escaped(place), content);
    if (done) return {};
    if (!budget_.may_continue()) return std::unexpected("stopped");
    base::log_diagnostic(LogLevel::Warn, "A mirror of speech models failed: " + done.error().text);
  }
  return std::unexpected("Download failed from Hugging Face (" + *hub_failure_ + ") and " +
                         std::to_string(hub_.mirrors.size()) + " mirror(s)");
}

std::string ModelTransfer::url_of(const std::string& file) const {
  // Until the first answer names a commit, the requested revision has to do.
  const std::string& revision = commit_.empty() ? from_.revision : commit_;
  return hub_.address + "/" + escaped(from_.repo_id + "/resolve/" + revision + "/" + file);
}

}  // namespace quillvox::fetching
