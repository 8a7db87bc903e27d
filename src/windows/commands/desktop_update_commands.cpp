// Newer versions of the program, and of its speech model.
#include "service/update/updater.h"
#include "windows/commands/all_commands.h"

namespace quillvox::commands {

namespace {

using fetching::Preparation;
using update::Updater;
using update::UpdateView;

// The models part is read last, so it shows the state after any fetch that this same call asked
// for, and it is filled in even when there is no updater.
UpdateView desktop_update(Preparation& preparation, Updater* updater, std::string action) {
  if (action == "models") preparation.fetch_update();
  // A string that names no Action counts as Status, not as an error.
  const auto wanted = records::from_name<update::Action>(action);
  UpdateView view = updater ? updater->act(wanted.value_or(update::Action::Status)) : UpdateView();
  view.models = preparation.update().value();
  return view;
}

}  // namespace

void add_update_commands(Commands& c) {
  c.add({}, "desktop_update", From::Main, On::Pool, &desktop_update, "action");
}

}  // namespace quillvox::commands
