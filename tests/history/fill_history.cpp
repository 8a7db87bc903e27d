// Fills the user's history with made-up dictations, spread over the last days: fill-history
// HOW-MANY DAYS [READABLE]. Half of them are in Russian; each has a "meeting", and one in ten
// thousand a "quartermaster". Only these and the last ones, usually a hundred, have texts that can
// be read.
#include <fstream>
#include <random>

#include "base/data_folders.h"
#include "dictation/history/history.h"
#include "results/results_fixture.h"

using namespace quillvox;
using base::Sqlite;
using results::Publication;

namespace {

// About 220 bytes of words.
std::string dictation(int number) {
  constexpr std::string_view kWords[2][12] = {
      {"the", "house", "by", "river", "will", "open", "again", "when", "summer", "comes", "and",
       "letters"},
      {"дом", "у", "реки", "снова", "откроют", "когда", "придёт", "лето", "и", "письма", "нам",
       "завтра"}};
  // The fixed seed makes the same texts in the same order on each run.
  static std::mt19937 random(1);
  std::string text = number % 2 ? "Встреча (meeting)" : "The meeting";
  // Numbers 77, 10,077, 20,077 and so on; a history of fewer than 78 has none.
  if (number % 10'000 == 77) text += " with the quartermaster";
  // The limit is drawn anew at each turn, from 200 to 239 bytes. Cyrillic letters take two bytes
  // in UTF-8, so the Russian texts have fewer letters.
  while (text.size() < 200 + random() % 40)
    text.append(" ").append(kWords[number % 2][random() % 12]);
  return text + '.';
}

}  // namespace

int main(int count, char** arguments) {
  const int how_many = std::atoi(arguments[1]);
  const int readable = count > 3 ? std::atoi(arguments[3]) : 100;
  // The distance between neighbours: 100,000 dictations over 365 days are about 315 seconds apart.
  // Counting in nanoseconds keeps the division from losing the fraction.
  const auto between =
      std::chrono::nanoseconds(std::chrono::days(std::atoi(arguments[2]))) / how_many;
  const std::filesystem::path data = base::data_root();
  results::Program program(data, *base::Sealer::for_user(base::user_key_path()));
  settings::SettingsStore settings(data);
  if (!settings.open()) return 1;
  const settings::HistoryPolicyOwner policy(settings, *program.store);
  const history::History history(*program.store, program.results, policy);
  const base::Uuid account = program.who().account;
  const auto now = base::Clock::system().utc();

  for (int made = 0; made < how_many;) {
    const auto done =
        program.store->write([&](Sqlite& db) -> std::expected<void, results::ResultError> {
          // Up to 2000 dictations share one write, so 5000 take three. made lives outside the
          // callback and goes on where the last write ended.
          for (int end = std::min(made + 2000, how_many); made < end; ++made) {
            const std::string text = dictation(made);
            const results::TextOwner owner{account, base::Uuid::random(), 1};
            // describe() works from the size and digest alone, so no text has to be written for
            // the many that stay unreadable.
            Publication dictation{
                .original = program.results.texts().describe(owner, state::ResultVariant::Original,
                                                             base::Uuid::random(), 1, text.size(),
                                                             base::sha256(base::as_bytes(text))),
                .completeness = results::Completeness::Complete,
                .archive = [&](Sqlite& open, const Publication& it) {
                  // The notes are made from the words themselves, whether or not their file can be
                  // read later; 9000 is the duration in milliseconds.
                  return history.keep(open, it, history.note(owner.operation_id, text, {}, 9000));
                }};
            // The description has to be replaced by that of the written text before stage() and
            // publish() use it.
            if (made >= how_many - readable || text.contains("quartermaster")) {
              dictation.original =
                  *program.results.texts().write(owner, state::ResultVariant::Original, text);
            } else {
              // An empty file under the described name; it cannot match the size and digest in the
              // row, so reading this text fails.
              std::ofstream(program.file(dictation.original));
            }
            program.stage(db, dictation);
            if (auto published = program.publish(db, dictation); !published) return published;
            // Number 0 lands the full DAYS back and the last one a single step before now, so
            // higher numbers are newer.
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
