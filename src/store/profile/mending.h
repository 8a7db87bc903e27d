// A damaged profile database must not end dictation. Beside it lie
//
//   product-profile.copy     how it was at some time of the last day, without any text
//   product-profile.damaged  the one that the copy has replaced
//   product-profile.whole    how the program has left the file: what became of it since is damage,
//                            and if nothing did, nobody has to look into it
//
// The texts themselves are files of their own. As long as a "damaged" lies there, the database may
// not know all of them.
#pragma once

#include <filesystem>

#include "base/budget.h"
#include "base/sealing.h"

namespace quillvox::profile {

class AccessStore;

// Each start calls it before it opens the store. A damaged database makes way for its copy, or else
// for an empty one of the same identity, so that the user's texts can still be opened. One that
// another key or folder belongs to stays.
void mend(const std::filesystem::path& folder, const base::Sealer& user);

// Whether that has happened, and `settle` was not called since.
bool is_mended(const std::filesystem::path& folder);
// All texts are known again. The damaged file gets a name for good: somebody may want to see it.
void settle(const std::filesystem::path& folder);

// Makes the copy if it is due. To be called now and then, on a thread that has time.
void keep_copy(AccessStore& store, const base::OperationBudget& budget);
// What the user deletes for good mustn't stay in it; and it makes room on a full disk.
void drop_copy(const std::filesystem::path& folder);

// For the owner of the database.
void mark_whole(const std::filesystem::path& folder);
void forget_whole(const std::filesystem::path& folder);

}  // namespace quillvox::profile
