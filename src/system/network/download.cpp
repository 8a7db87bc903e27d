/*
 * Brings a file to the disk in a way that lets a broken transfer go on later. `download` opens
 * what an earlier try left, asks the server for the rest, flushes it and compares the digest.
 * Partial holds the descriptor, the size and the running digest, which must always speak of the
 * same bytes; Transfer judges the answer's head and passes each piece on to Partial from the
 * callbacks of `exchange`. Partial::open comes before anything else and digest() last, since it
 * finishes the hash. An interrupted transfer keeps its bytes, while bytes with a wrong digest are
 * cut away.
 */
#include "system/network/download.h"

#include <fcntl.h>
#include <unistd.h>

#include <charconv>
#include <chrono>

#include "base/digest.h"
#include "base/encoding.h"
#include "base/files.h"

namespace quillvox::network {
namespace {

using namespace std::chrono_literals;

constexpr long kFile = 0;  // the status of what doesn't come over HTTP
// So much goes to the disk at a time: more at once would hold up a recording's way there.
constexpr std::uint64_t kPiece = 8 << 20;
constexpr std::uint64_t kSpared = 500'000'000;

std::unexpected<Failure> fail(Trouble kind, std::string text) {
  return std::unexpected(Failure{kind, std::move(text)});
}
std::unexpected<Failure> fail(base::FileError error) {
  return fail(error == base::FileError::NoSpace ? Trouble::NoSpace : Trouble::Storage,
              std::string(base::file_error_text(error)));
}
std::unexpected<Failure> no_space() {
  return fail(Trouble::NoSpace, "the disk is full");
}
// Reads errno, so it must directly follow the call that failed.
std::unexpected<Failure> fail_with_errno() {
  return fail(base::file_error_from(errno));
}

// "bytes 100-199/200": 100
std::optional<std::uint64_t> start_of(const std::optional<std::string>& range) {
  if (!range || !range->starts_with("bytes ")) return {};
  std::uint64_t start = 0;
  const auto [end, error] =
      std::from_chars(range->data() + 6, range->data() + range->size(), start);
  return error == std::errc() && *end == '-' ? std::optional(start) : std::nullopt;
}

// The file that grows, and the digest of what it holds.
class Partial {
 public:
  explicit Partial(const Download& wanted) : path_(wanted.partial) {
    if (wanted.sha256) digest_.emplace();
  }

  Done open(const base::OperationBudget& budget) {
    // O_APPEND puts each write at the end of the file, so after a cut to 0 bytes the next one
    // lands at 0 without a seek. Reading is needed too, for the digest of what is already there.
    // O_NOFOLLOW refuses a symbolic link in the file's place.
    file_ = base::FileDescriptor(
        ::open(path_.c_str(), O_RDWR | O_CREAT | O_APPEND | O_CLOEXEC | O_NOFOLLOW, 0600));
    if (!file_) return fail_with_errno();
    const auto facts = base::facts_of(file_.get());
    if (!facts) return fail(facts.error());
    if (!facts->regular) return fail(Trouble::Storage, path_.string() + " is no file");
    size_ = given_to_disk_ = facts->size;
    return digest_ ? digest_what_is_there(budget) : Done();
  }

  Done add(base::ByteView data) {
    if (const auto written = base::write_all(file_.get(), data); !written) {
      // A failed write may have stored part of the data. Cutting back to size_ keeps the file in
      // step with the digest, which hasn't seen this piece yet.
      if (ftruncate(file_.get(), off_t(size_)) != 0) return fail_with_errno();
      return fail(written.error());
    }
    if (digest_) digest_->update(data);
    size_ += data.size();
    // Every 8 MiB a round of writing begins. With 16 MiB given before and 24 MiB there now, the
    // first call starts on the last 8 MiB (a count of 0 means up to the file's end), and the
    // second waits until the 16 MiB before them are written. That keeps the data waiting in memory
    // small.
    if (size_ - given_to_disk_ < kPiece) return {};
    // The disk begins with this piece and ends those before it.
    sync_file_range(file_.get(), off_t(given_to_disk_), 0, SYNC_FILE_RANGE_WRITE);
    sync_file_range(
        file_.get(), 0, off_t(given_to_disk_),
        SYNC_FILE_RANGE_WAIT_BEFORE | SYNC_FILE_RANGE_WRITE | SYNC_FILE_RANGE_WAIT_AFTER);
    // The check below asks for no further bytes, so it fails once less than the reserve of 500 MB
    // is free. What was written stays for the next try.
    given_to_disk_ = size_;
    // Others write there, too.
    return missing_space(path_.parent_path(), 0) > 0 ? no_space() : Done();
  }

  Done flush() {
    const auto done = base::flush(file_.get());
    return done ? Done() : fail(done.error());
  }

  // File, counters and digest go back to the start together; with an old digest state, the new
  // content could never match.
  Done begin_anew() {
    if (ftruncate(file_.get(), 0) != 0) return fail_with_errno();
    size_ = given_to_disk_ = 0;
    if (digest_) digest_.emplace();
    return {};
  }

  std::uint64_t size() const { return size_; }
  // Needs a wanted sha256, as digest_ is empty without one.
  std::string digest() { return base::to_hex(digest_->finish()); }

 private:
  // Hashes the bytes of the earlier try, 256 KiB at a time, so that add() only has to continue.
  // The budget is asked before each block, because a large file takes a while.
  Done digest_what_is_there(const base::OperationBudget& budget) {
    base::Bytes block(1 << 18);
    for (std::uint64_t at = 0; at < size_;) {
      if (const auto status = budget.status(); status != base::BudgetStatus::Continue) {
        return status == base::BudgetStatus::Stop ? fail(Trouble::Stopped, "stopped")
                                                  : fail(Trouble::Interrupted, "not done in time");
      }
      const auto got = pread(file_.get(), block.data(), block.size(), off_t(at));
      if (got < 0) return fail_with_errno();
      // The file has become shorter than size_. Without this the loop would never end, as `at`
      // would stop growing.
      if (got == 0) return fail(Trouble::Storage, path_.string() + " was changed meanwhile");
      digest_->update(base::ByteView(block).first(got));
      at += got;
    }
    return {};
  }

  const std::filesystem::path path_;
  base::FileDescriptor file_;
  std::uint64_t size_ = 0, given_to_disk_ = 0;
  std::optional<base::Sha256> digest_;
};

// What one answer adds to it.
class Transfer {
 public:
  Transfer(const Download& wanted, Partial& partial, const Progress& progress)
      : wanted_(wanted), partial_(partial), progress_(progress), total_(wanted.size) {}

  Done run(const base::OperationBudget& budget) {
    Request request = wanted_.from;
    request.first = partial_.size();
    const Done came = exchange(request, budget,
                               {.head = [&](const Head& answer) { return begin(answer); },
                                .data = [&](base::ByteView data) { return add(data); },
                                .tick = [&] { tell(1s); }});
    // The server's file is no longer than ours. The digest tells whether that is all of it.
    if (nothing_follows_ && !wanted_.size && wanted_.sha256) return {};
    if (nothing_follows_) return drop(came.error().text);
    if (!came) return came;
    tell(0s);
    // A known total must be met exactly; without one, a sure end or a digest still to be compared
    // will do. Past this line, a sure end means that the server's object is too short, so the
    // bytes go. Otherwise the connection may have been cut, and they stay.
    if (total_ ? partial_.size() == *total_ : end_is_sure_ || wanted_.sha256) return {};
    if (end_is_sure_) return drop("server object ends before the expected size");
    return fail(Trouble::Interrupted, "nobody knows whether the file is complete");
  }

 private:
  Done begin(const Head& answer) {
    const auto present = partial_.size();
    nothing_follows_ = answer.status == 416 && present > 0;
    if (nothing_follows_) {
      return fail(Trouble::Server, "server object ends before the expected size (HTTP 416)");
    }
    if (answer.status != 200 && answer.status != 206 && answer.status != kFile) {
      return std::unexpected(
          Failure{.kind = Trouble::Server,
                  .text = "server returned HTTP " + std::to_string(answer.status),
                  .status = answer.status});
    }
    const auto range = answer.first("Content-Range");
    // An empty optional equals no number, so a 206 without a readable range is dropped as well.
    // With 100 bytes present, "bytes 100-199/200" passes and "bytes 0-199/200" doesn't.
    if (answer.status == 206 && start_of(range) != present) {
      return drop("server returned Content-Range \"" + range.value_or("") +
                  "\", expected it from " + std::to_string(present));
    }
    // A server may ignore where to begin, and send all of it.
    const auto first = answer.status == 200 ? 0 : present;
    if (answer.length) {
      // The length covers only what follows: 100 bytes present and a 206 with 100 more make 200,
      // as does a 200 answer with a length of 200.
      const auto all = first + *answer.length;
      if (total_ && all != *total_) {
        return fail(Trouble::Content, "server advertises " + std::to_string(all) +
                                          " bytes, expected " + std::to_string(*total_));
      }
      total_ = all;
    }
    end_is_sure_ = answer.status == kFile || answer.first("Transfer-Encoding");
    // The subtraction can't wrap: download() has cut a file that was larger than wanted, and a
    // total from the head is `first` plus a length.
    if (total_ && missing_space(wanted_.partial.parent_path(), *total_ - first) > 0) {
      return no_space();
    }
    // The server sends everything although only the rest was asked for. Its data would otherwise
    // be appended to the old bytes.
    if (first != present) {
      if (const Done done = partial_.begin_anew(); !done) return done;
    }
    tell(0s);
    return {};
  }

  Done add(base::ByteView data) {
    // Checked before writing, so that the file never grows past the total.
    if (total_ && partial_.size() + data.size() > *total_) {
      return drop("server sent more than the expected " + std::to_string(*total_) + " bytes");
    }
    const Done added = partial_.add(data);
    if (added) tell(100ms);
    return added;
  }

  // What is there is of no use, and would only be in the way of the next try.
  Done drop(std::string reason) {
    const Done done = partial_.begin_anew();
    return done ? fail(Trouble::Content, std::move(reason)) : done;
  }

  // Reports at most once in `after`; 0s always reports. Pieces and ticks share told_, so the
  // tick's report each second comes only when no piece has caused one.
  void tell(std::chrono::milliseconds after) {
    const auto now = std::chrono::steady_clock::now();
    if (now - told_ < after) return;
    told_ = now;
    progress_(partial_.size(), total_);
  }

  const Download& wanted_;
  Partial& partial_;
  const Progress& progress_;
  std::optional<std::uint64_t> total_;
  bool nothing_follows_ = false;
  bool end_is_sure_ = false;  // a cut connection would be a failure
  std::chrono::steady_clock::time_point told_ = std::chrono::steady_clock::now();
};

}  // namespace

Done download(const Download& wanted, const base::OperationBudget& budget,
              const Progress& progress) {
  Partial partial(wanted);
  if (const Done done = partial.open(budget); !done) return done;
  // A file longer than the wanted one can't be its beginning.
  if (wanted.size && partial.size() > *wanted.size) {
    if (const Done done = partial.begin_anew(); !done) return done;
  }
  // A file that already has its full size needs no network. Without a wanted size the two are
  // never equal, so the server is asked.
  if (partial.size() != wanted.size) {
    if (const Done done = Transfer(wanted, partial, progress).run(budget); !done) return done;
  }
  if (const Done done = partial.flush(); !done) return done;
  if (!wanted.sha256 || partial.digest() == *wanted.sha256) return {};
  // Left in place, a corrupt file of full size would skip the transfer at the next try and fail
  // again.
  if (const Done done = partial.begin_anew(); !done) return done;
  return fail(Trouble::Content, "the file is corrupt");
}

// With 600 MB free and 200 MB to come, 200 + 500 - 600 = 100 MB are missing. Unknown free space
// counts as enough.
std::uint64_t missing_space(const std::filesystem::path& folder, std::uint64_t more) {
  const auto free = base::free_space(folder);
  // Whoever can't tell will say so when it is written.
  return free && *free < more + kSpared ? more + kSpared - *free : 0;
}

}  // namespace quillvox::network
