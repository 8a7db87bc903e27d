// The clipboard's content lives in the program that copied it. When ours ends while it serves the
// user's clipboard, it starts itself anew in a small role that goes on serving it.
#pragma once

#include "system/desktop/clipboard.h"

namespace quillvox::delivery {

// The first argument that makes `main` call run_clipboard_keeper and nothing else.
inline constexpr char kClipboardKeeperArgument[] = "--quillvox-clipboard-keeper";

// At exit, after GuardedPaste::finish: hands over what the clipboard serves, if it is ours. Waits
// up to three seconds until the keeper has it. False: there was something to keep and it will be
// lost.
bool hand_over_clipboard(desktop::Clipboard& clipboard);

// The keeper's life: takes the content from its standard input, serves it until somebody copies
// something new, and answers the exit status.
int run_clipboard_keeper();

}  // namespace quillvox::delivery
