// What a dictation has left, as it was spoken: its first texts stay on the disk for as long as it
// stands in the history. Whatever the user has written or pasted into them since isn't in these.
#pragma once

#include "dictation/results/result_repository.h"
#include "service/sharing/requests.h"

namespace quillvox::sharing {

struct Dictated {
  std::string original, ready;
  std::string language;  // "auto", or the one that the user had chosen
};

// Inside an operation: whether the dictation is published, and the account's own or, spoken before
// they signed in, the local user's.
bool is_theirs(base::Sqlite& db, const profile::AuthRecord& record, const Identity& who,
               const Uuid& dictation);

// NotFound unless it is theirs.
Or<Dictated> read_dictated(profile::AccessStore& store, const results::ResultRepository& results,
                           const Identity& who, const Uuid& dictation);

}  // namespace quillvox::sharing
