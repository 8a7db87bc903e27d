#include "service/update/trial.h"

#include <fcntl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <csignal>
#include <thread>

#include "base/data_folders.h"
#include "base/files.h"
#include "base/log.h"
#include "base/records.h"
#include "service/update/installed_tree.h"

namespace quillvox::update {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

constexpr auto kPatience = 150s;
constexpr int kMostTries = 3;  // the computer may be switched off in one

// Other versions read it, so its form stays.
struct Trial {
  std::string from, to;  // their folders
  int tries = 0;         // that have begun
  bool failed = false;   // in the last of them; otherwise that was interrupted
};
RECORD(Trial, FIELD(from), FIELD(to), FIELD(tries), FIELD(failed, Defaulted))

fs::path record_path(const base::Installation& here) {
  return here.root / "update-pending.json";
}
std::optional<Trial> pending(const base::Installation& here) {
  const auto content = base::read_file(record_path(here), 512);
  if (!content) return {};
  const auto trial = records::from_json<Trial>(base::as_text(*content));
  return trial ? std::optional(*trial) : std::nullopt;
}
bool write(const fs::path& path, std::string_view text) {
  return base::replace_file(path, base::as_bytes(text)).has_value();
}
bool write(const base::Installation& here, const Trial& trial) {
  return write(record_path(here), records::to_json(trial));
}

// ---- The data as they were ----

// What a database hasn't taken in yet lies beside it. The index of that, "-shm", is made anew.
constexpr std::array kBeside{"-wal", "-journal", "-shm"};

// Databases and settings. Every other file is written once.
bool is_kept(const fs::path& file) {
  const std::string name = file.filename();
  return (name.contains(".sqlite3") && !name.ends_with("-shm")) || name.ends_with(".json");
}

void flush(const fs::path& path) {
  const auto open =
      fs::is_directory(path) ? base::open_folder(path) : base::open_file_at(AT_FDCWD, path);
  if (!open || !base::flush(open->get())) throw std::runtime_error(path.string() + ": not written");
}

std::vector<fs::path> files_in(const fs::path& folder) {
  std::vector<fs::path> files;
  for (const auto& entry : fs::directory_iterator(folder)) {
    if (entry.is_regular_file() && !entry.is_symlink()) files.push_back(entry.path());
  }
  return files;
}

// "before-update" is complete, or not there. While it is being put back, it has another name.
struct KeptData {
  const fs::path& data;
  const fs::path complete = data / "before-update";
  const fs::path being_made = data / "before-update.new";
  const fs::path being_put_back = data / "before-update.back";

  void make() const {
    fs::remove_all(being_made);
    fs::create_directory(being_made);
    for (const auto& file : files_in(data)) {
      if (!is_kept(file)) continue;
      fs::copy_file(file, being_made / file.filename());
      flush(being_made / file.filename());
    }
    flush(being_made);
    fs::rename(being_made, complete);
    flush(data);
  }

  // Takes no room on the disk, and goes on where it was interrupted.
  void put_back() const {
    if (fs::exists(complete)) fs::rename(complete, being_put_back);
    if (!fs::exists(being_put_back)) return;
    for (const auto& file : files_in(being_put_back)) {
      if (file.extension() != ".sqlite3") continue;
      const fs::path place = data / file.filename();
      for (const std::string beside : kBeside) {
        if (!fs::exists(file.string() + beside)) fs::remove(place.string() + beside);
      }
      fs::rename(file, place);
    }
    for (const auto& file : files_in(being_put_back)) fs::rename(file, data / file.filename());
    flush(data);
    fs::remove_all(being_put_back);
  }

  void forget() const {
    std::error_code error;  // nobody misses the room for long: the next trial begins with this
    fs::remove_all(complete, error);
    fs::remove_all(being_made, error);
  }
};

// ---- The child ----

// The new version removes the record once it works.
bool works(pid_t child, const base::Installation& here) {
  const auto end = std::chrono::steady_clock::now() + kPatience;
  while (true) {
    const bool ended = waitpid(child, nullptr, WNOHANG) == child;
    if (!fs::exists(record_path(here))) return true;
    if (ended) return false;
    if (std::chrono::steady_clock::now() > end) {
      kill(child, SIGKILL);
      waitpid(child, nullptr, 0);
      return false;
    }
    std::this_thread::sleep_for(20ms);
  }
}

bool run(const fs::path& program, std::vector<std::string> arguments,
         const std::function<void()>& hand_down, const base::Installation& here) {
  arguments[0] = program;
  std::vector<char*> words;
  for (auto& word : arguments) words.push_back(word.data());
  words.push_back(nullptr);
  const pid_t child = fork();
  if (child == 0) {
    hand_down();
    execv(words[0], words.data());
    _exit(127);
  }
  return child > 0 && works(child, here);
}

void log(const std::string& text) {
  base::log_diagnostic(base::LogLevel::Warn, text);
}

// True: the new version works. Throws when the disk doesn't let it be tried.
bool try_it(Trial trial, const base::Installation& here, const KeptData& before,
            std::vector<std::string> arguments, const std::function<void()>& hand_down) {
  if (trial.tries > 0) before.put_back();
  if (trial.from != here.name) {  // somebody has installed this one by hand meanwhile
    fs::remove(record_path(here));
    return false;
  }
  if (trial.tries >= kMostTries) return false;
  before.forget();
  before.make();
  ++trial.tries;
  trial.failed = false;
  if (!write(here, trial)) return false;
  if (run(here.root / trial.to / "quillvox", std::move(arguments), hand_down, here)) return true;
  before.put_back();
  trial.failed = true;
  write(here, trial);
  log("version " + trial.to + " ended before it worked");
  return false;
}

}  // namespace

bool has_failed(const base::Installation& here, const std::string& version) {
  const auto failed = base::read_file(here.root / "update-failed.txt", 64);
  return failed && base::as_text(*failed) == version;
}

bool arrange_trial(const base::Installation& here, const std::string& next) {
  const auto own = InstalledTree::read(here.root / here.name);
  const auto other = InstalledTree::read(here.root / next);
  return own && other && other->version > own->version && !has_failed(here, next) &&
         write(here, {.from = here.name, .to = next});
}

bool is_on_trial(const base::Installation& here) {
  const auto trial = pending(here);
  return trial && trial->to == here.name;
}

std::optional<std::string> settle(const base::Installation& here, const fs::path& data) {
  const auto trial = pending(here);
  std::optional<std::string> failed;
  std::error_code error;
  if (trial && trial->to == here.name) {
    const fs::path link = here.root / "app.new";
    fs::remove(link, error);
    fs::create_symlink(here.name, link, error);
    fs::rename(link, here.root / "app", error);
    if (error) {
      log("this version can't take the old one's place: " + error.message());
      return {};
    }
    if (const auto root = base::open_folder(here.root)) (void)base::flush(root->get());
  } else if (trial) {
    if (!trial->failed && trial->tries < kMostTries) return {};  // its turn comes at the next start
    log("version " + trial->to + " doesn't work here");
    write(here.root / "update-failed.txt", trial->to);
    failed = trial->to;
  }
  fs::remove(record_path(here), error);
  KeptData{data}.forget();
  return failed;
}

bool try_next_version(const base::Installation& here, const fs::path& data,
                      std::vector<std::string> arguments, const std::function<void()>& hand_down) {
  const auto trial = pending(here);
  if (!trial || trial->to == here.name) return false;
  base::open_log_file(base::log_folder());
  const KeptData before{data};
  try {
    if (try_it(*trial, here, before, std::move(arguments), hand_down)) return true;
  } catch (const std::exception& failure) {
    log(std::string("the next version can't be tried: ") + failure.what());
  }
  before.forget();  // from now on the user's data change, and that copy would be an old one
  return false;
}

}  // namespace quillvox::update
