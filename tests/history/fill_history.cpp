// Fills the user's history with made-up dictations, spread over the last days: fill-history
// HOW-MANY DAYS. Only the last one has a text that can be read.
#include <fstream>

#include "base/data_folders.h"
#include "history/history.h"
#include "results/results_fixture.h"

using namespace quillvox;
using base::Sqlite;
using results::Publication;

int main(int, char** arguments) {
  const int how_many = std::atoi(arguments[1]);
  const std::chrono::nanoseconds between = std::chrono::days(std::atoi(arguments[2])) / how_many;
  const std::filesystem::path data = base::data_root();
  results::Program program(data, *base::Sealer::for_user(base::user_key_path()));
  settings::SettingsStore settings(data);
  if (!settings.open()) return 1;
  const settings::HistoryPolicyOwner policy(settings, *program.store);
  const history::History history(*program.store, program.results, policy);
  const base::Uuid account = program.who().account;
  const auto now = base::Clock::system().utc();

  const std::string text = "The meeting has been moved to three in the afternoon.";
  for (int made = 0; made < how_many;) {
    const auto done =
        program.store->write([&](Sqlite& db) -> std::expected<void, results::ResultError> {
          for (int end = std::min(made + 2000, how_many); made < end; ++made) {
            const results::TextOwner owner{account, base::Uuid::random(), 1};
            Publication dictation{.original = program.results.texts().describe(
                                      owner, base::ResultVariant::Original, base::Uuid::random(), 1,
                                      text.size(), base::sha256(base::as_bytes(text))),
                                  .completeness = results::Completeness::Complete,
                                  .archive = [&](Sqlite& open, const Publication& it) {
                                    return history.keep(open, it);
                                  }};
            if (made == how_many - 1) {
              dictation.original =
                  *program.results.texts().write(owner, base::ResultVariant::Original, text);
            } else {
              std::ofstream(program.file(dictation.original));
            }
            program.stage(db, dictation);
            if (auto published = program.publish(db, dictation); !published) return published;
            db.run("UPDATE history_entry SET created_at = ? WHERE operation_id = ?",
                   base::format_utc(now - (how_many - made) * between), owner.operation_id);
          }
          // Their recordings are long gone.
          db.run("DELETE FROM capture_cleanup");
          return {};
        });
    if (!done) return 1;
  }
  return 0;
}
