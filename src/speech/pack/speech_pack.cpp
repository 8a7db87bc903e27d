/*
 * Keeps the verified speech pack for its users and checks it in a thread of its own. ready() hands
 * out the current pack after a recheck, or answers with the last failure and may request a check;
 * run waits for such requests and check carries them out, then tells the pages through publish.
 * mutex_ guards pack_, failure_ and check_wanted_, and is never held while files are read.
 */
#include "speech/pack/speech_pack.h"

#include "base/log.h"
#include "base/thread.h"

namespace quillvox::pack {
namespace {

const char* error_code(PreparationError error) {
  // There is no default, so a compiler can warn when a new error has no case.
  switch (error) {
    case PreparationError::Unprovisioned:
      return "pack_unprovisioned";
    case PreparationError::Integrity:
      return "integrity_failed";
    case PreparationError::Missing:
      return "pack_incomplete";
    case PreparationError::Network:
      return "download_interrupted";
    case PreparationError::Access:
      return "pack_access_required";
    case PreparationError::Storage:
    case PreparationError::Stale:
      break;
  }
  return "preparation_interrupted";
}

std::expected<std::shared_ptr<const VerifiedPack>, PreparationError> open_shipped(
    const SpeechPack::Places& places, const base::OperationBudget& budget) {
  auto publisher = read_publisher(places.deployment);
  if (!publisher) return std::unexpected(publisher.error());
  auto document = base::read_file(places.shipped / "index.json", kIndexLimit);
  if (!document) {
    // Something that is there but is a link, too large or of the wrong kind counts as wrong
    // content, not as trouble with the disk.
    switch (document.error()) {
      case base::FileError::NotFound:
        return std::unexpected(PreparationError::Missing);
      case base::FileError::TooLarge:
      case base::FileError::Link:
      case base::FileError::WrongKind:
        return std::unexpected(PreparationError::Integrity);
      default:
        return std::unexpected(PreparationError::Storage);
    }
  }
  auto index = parse_pack_index(*document, *publisher, places.app_version);
  if (!index) return std::unexpected(index.error());
  return VerifiedPack::open(*index, places.shipped / "files", publisher->roles, budget);
}

}  // namespace

SpeechPack::SpeechPack(Places places)
    : places_(std::move(places)),
      thread_(base::start_thread("pack-inventory", [this](std::stop_token stop) { run(stop); })) {}

SpeechPack::~SpeechPack() = default;

std::expected<std::shared_ptr<const VerifiedPack>, PreparationError> SpeechPack::ready() {
  std::shared_ptr<const VerifiedPack> pack;
  {
    std::lock_guard lock(mutex_);
    if (!pack_) {
      // Its files may have been mended since, by an update of the program for one.
      if (failure_ != PreparationError::Stale) ask_for_check();
      return std::unexpected(failure_);
    }
    // The copy keeps this pack alive while the lock is open, even if check replaces pack_
    // meanwhile.
    pack = pack_;
  }
  auto checked = pack->recheck();
  if (checked) return pack;
  base::log_diagnostic(base::LogLevel::Warn, "the speech pack changed since it was checked");
  std::lock_guard lock(mutex_);
  // The thread may have put a newer pack here during the recheck; that one must not be thrown away
  // for the faults of the old.
  if (pack_ == pack) {
    pack_.reset();
    failure_ = checked.error();
  }
  ask_for_check();
  return std::unexpected(checked.error());
}

// The caller holds mutex_, or the thread could miss the wake-up between its test and its sleep.
// Requests that come before the thread takes them up become one check.
void SpeechPack::ask_for_check() {
  check_wanted_ = true;
  wake_.notify_all();
}

void SpeechPack::run(std::stop_token stop) {
  while (true) {
    {
      std::unique_lock lock(mutex_);
      wake_.wait(lock, stop, [&] { return check_wanted_; });
      // The wait also ends on a stop, with or without a request, and a stop goes first.
      if (stop.stop_requested()) return;
      // Cleared before the check, so that a request made during it leads to another one.
      check_wanted_ = false;
    }
    base::OperationBudget budget;
    // Passes a stop on to the running check, at once if it came already. It is declared after the
    // budget so that it goes before it.
    std::stop_callback with_thread(stop, [&] { budget.stop(); });
    check(budget);
  }
}

void SpeechPack::check(const base::OperationBudget& budget) {
  // pack_ stays as it is during the check, so ready() can still hand out the earlier pack. The new
  // id marks a new attempt.
  publish(PreparationPhase::Checking, [](PreparationView& view) {
    view.id = base::Uuid::random();
    view.can_retry = false;
    view.error_code.reset();
    view.downloaded_bytes = {};
  });
  auto opened = open_shipped(places_, budget);
  {
    std::lock_guard lock(mutex_);
    // Pack and failure change under one lock, so ready() doesn't see an empty pack with the reason
    // of an earlier check. A failed check drops the earlier pack too.
    pack_ = opened ? *opened : nullptr;
    if (!opened) failure_ = opened.error();
  }
  if (!opened) {
    base::log_diagnostic(base::LogLevel::Warn,
                         std::string("no speech pack: ") + error_code(opened.error()));
    publish(PreparationPhase::Failed, [&](PreparationView& view) {
      view.previous_good_available = false;
      view.error_code = error_code(opened.error());
      // Unprovisioned is the one failure for which no retry is offered.
      view.can_retry = opened.error() != PreparationError::Unprovisioned;
    });
    return;
  }
  const Pack& pack = (*opened)->index().pack;
  base::log_diagnostic(base::LogLevel::Info,
                       "speech pack revision " + std::to_string(pack.revision) + " is ready");
  // Comes after pack_ is set, so whoever calls ready() on this news finds the pack there.
  publish(PreparationPhase::Ready, [&](PreparationView& view) {
    view.previous_good_available = true;
    view.manifest_revision = records::Counter{pack.revision};
    // The whole pack is on the disk, so the downloaded bytes equal the total.
    view.total_bytes = view.downloaded_bytes = records::Counter{pack.total_bytes};
    view.required_download_bytes = {};
    view.languages = (*opened)->languages();
  });
}

void SpeechPack::publish(PreparationPhase phase,
                         const std::function<void(PreparationView&)>& change) {
  view_.change([&](PreparationView& view) {
    // Counts up on each call, even when the phase stays the same, so that views can be put in
    // order.
    ++view.revision.value;
    view.phase = phase;
    if (change) change(view);
    return true;
  });
}

}  // namespace quillvox::pack
