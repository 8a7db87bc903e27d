// What people send to the makers, each kind only if they want to. ARCHITECTURE.md lists it all.
#pragma once

#include "service/sharing/reports.h"

namespace quillvox::sharing {

// There is one where the makers have a service. Any thread may call it but the GTK thread.
class Sharing {
 public:
  // All of it outlives this.
  struct Around {
    account::Account& account;
    profile::AccessStore& store;
    results::ResultRepository& results;
    history::History& history;
    history::Recordings& recordings;
  };
  explicit Sharing(const Around& around)
      : requests_(around.account),
        reports_(requests_, around.store, around.history, around.results, around.recordings) {}

  Reports& reports() { return reports_; }

 private:
  const Requests requests_;
  Reports reports_;
};

}  // namespace quillvox::sharing
