// Looks for newer versions of the program, brings them, and hands over to them.
//
//   idle              this is the newest version
//   available         there is a newer one. With automatic updates it comes by itself
//   downloading       its archive comes, and becomes a program beside this one
//   preparingModels   its speech pack is made whole
//   ready             the next start tries it: see trial.h
//   installing        the program ends for it, and starts anew
//
// One thread does all of this, one thing after the other; what was interrupted goes on with the
// next look. A copy that is carried along gets the archive alone, and its user unpacks it.
#pragma once

#include <chrono>
#include <condition_variable>
#include <memory>
#include <thread>
#include <vector>

#include "base/budget.h"
#include "base/watch.h"
#include "service/update/known_release.h"
#include "service/update/publisher.h"
#include "service/update/update_view.h"
#include "system/network/download.h"

namespace quillvox::update {

enum class Action : std::uint8_t {
  Status,      // nothing but the answer
  Look,        // when it is time; nobody is told of a failure. This happens by itself
  Online,      // the same, and after a failure at once: the network is back
  Check,       // people want to know
  Download,    // they want it
  Install,     // now
  Background,  // the same, if nobody would notice
  Enable,      // automatic updates
  Disable,
  Read,  // what is new in this version
};
// How the pages ask for it.
TEXTS(Action, {Status, "status"}, {Online, "online"}, {Check, "check"}, {Download, "download"},
      {Install, "install"}, {Background, "background"}, {Enable, "enable"}, {Disable, "disable"},
      {Read, "read"})

// Any thread may call any member.
class Updater {
 public:
  struct Around {
    Publisher publisher;
    std::filesystem::path program;           // the folder of this version
    std::optional<base::Installation> here;  // none: it is carried along
    std::filesystem::path data;
    // Nobody dictates, nor will for as long as the answer lives. Null: somebody does.
    std::function<std::shared_ptr<void>()> pause;
    std::function<bool()> nobody_is_there;
    std::function<void()> may_install;  // called when something is ready and nobody is there
    std::function<void(const std::filesystem::path&)> show = [](auto&&) {};  // a file to the user
    fetching::SourceOf source = fetching::source_of;                         // of speech packs
  };
  explicit Updater(Around around);
  ~Updater() { stop(); }

  // This version works. Until now nothing is changed that the one before it may need.
  void begin();

  base::Watch<UpdateView>& view() { return view_; }

  // Returns when it is done, and at once while something else is being done.
  UpdateView act(Action action);

  // The program's end, once all is safe: a version that is ready gets its turn with the next start.
  // Its publisher is asked once more, for three seconds at most. Answers the arguments of a start
  // that must follow at once.
  std::optional<std::vector<std::string>> leave();
  void stay();  // the program doesn't end after all

 private:
  using Done = network::Done;
  using Budget = base::OperationBudget;

  void work(const std::stop_token& stop);
  std::optional<Action> next_task(std::chrono::steady_clock::time_point until,
                                  const std::stop_token& stop);
  bool run(Action task);
  void stop();

  void look(Action why);
  Done bring_newest(bool is_asked);
  Done bring_archive(const Release& release);
  Done make_program(const Release& release);
  void invite();
  bool install(bool unseen);
  Done confirm();
  Done ask_publisher(const Budget& budget);
  bool prefer(Action preference);

  bool is_ready(bool only_automatic) const;
  Phase at_rest() const;
  void tell(std::optional<Phase> phase, std::uint64_t progress = 0);
  network::Progress progress_of(Phase phase);

  const Around around_;
  KnownRelease known_;
  base::Watch<UpdateView> view_;

  std::mutex mutex_;  // of what follows
  std::condition_variable_any changed_;
  std::optional<Action> task_;  // what is being done, or comes next
  bool was_possible_ = true;    // the last one
  Budget life_, current_;       // of the thread, and of its task
  std::optional<std::vector<std::string>> restart_;
  std::shared_ptr<void> pause_;  // until the program ends

  std::jthread thread_;  // last member: it ends before what it uses
};

}  // namespace quillvox::update
