// After a damaged profile has made way for its copy: the texts that the copy doesn't know, since
// they are younger, come back into the history, recordings without a text are unfinished dictations
// again, and the entries whose texts were deleted since then leave the history.
#pragma once

#include "dictation/history/history.h"
#include "dictation/history/kept_recordings.h"

namespace quillvox::job {

// At the program's start, before anything else looks at the results. False: not all of it could be
// done, and the next start should go on.
bool take_back_texts(profile::AccessStore& store, results::ResultRepository& results,
                     history::History& history, history::KeptRecordings& recordings,
                     const settings::HistoryPolicy& policy,
                     const std::filesystem::path& recording_files);

}  // namespace quillvox::job
