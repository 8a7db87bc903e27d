// Speech packs that the makers' service hands out: it names the newest, and gives a ticket for each
// file, which tells where that lies and is good for a while.
//
// Nobody needs an account for them. Only who asks for a ticket without one is a guest of the
// service.
#pragma once

#include "service/account/account.h"
#include "speech/fetching/source.h"
#include "speech/pack/place.h"

namespace quillvox::account {

// The publisher names a server instead of a folder: only the service knows what lies there.
bool hands_out(const pack::Publisher& publisher);

// `account`: null where there is no service. Packs are wanted before the account is there, so who
// asks waits for the first change.
fetching::Source packs_of_service(const base::Watch<Account*>& account,
                                  const pack::Publisher& publisher, std::string app_version);

}  // namespace quillvox::account
