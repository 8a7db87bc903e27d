// Requests to the makers' service in somebody's name.
//
// No clock decides whether a token is still good: the service does, and then the session is renewed
// once. Any thread may call it but GTK's: the caller waits for the answer.
#pragma once

#include <functional>
#include <mutex>

#include "base/watch.h"
#include "service/account/client.h"
#include "store/profile/access_store.h"

namespace quillvox::account {

class Sessions {
 public:
  // `ended`: the service accepts the session no more, which the sign-in record says by now.
  Sessions(const Client& client, profile::AccessStore& store, std::function<void()> ended)
      : client_(client), store_(store), ended_(std::move(ended)) {}

  // Whatever the service says to it. SessionRequired: nobody is signed in, or no longer.
  // Superseded: it is somebody else by now, whom the answer doesn't concern.
  Or<network::Answer> request(const profile::Identity& who, const Question& question);

  // For what takes no account, such as a download. The service knows whoever isn't signed in as a
  // guest: always the same one, whose session nobody stores.
  Or<network::Answer> request_as_anybody(const Question& question);

  // The guest, if there has been one since the start.
  std::optional<Session> guest() const { return guest_.value(); }
  void forget_guest() { guest_.set({}); }

 private:
  Or<SecretText> token_of(const profile::Identity& who);
  Or<> renew(const profile::Identity& who, const SecretText& refused);
  Or<SecretText> token_of_guest(const SecretText& refused);

  const Client& client_;
  profile::AccessStore& store_;
  const std::function<void()> ended_;

  std::mutex renewing_;  // one session at a time, while others wait for its new token
  base::Watch<std::optional<Session>> guest_;
};

}  // namespace quillvox::account
