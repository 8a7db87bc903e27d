/*
 * Sets up a complete program with a history in a given folder, for tests that dictate, edit and
 * search. Words are recognised and published, and during publication a callback puts them into the
 * history. The shortcuts give back a text or an error's code as a plain string, so one comparison
 * covers both outcomes. A second session on the same folder sees what the first has stored.
 */
#pragma once

#include <set>

#include "dictation/history/history.h"
#include "results/results_fixture.h"

namespace quillvox::history {

using base::Uuid;
using results::Edit;
using results::operation_of;
using results::result_error_code;
using state::ResultVariant;

// The program with a history.
struct Session {
  explicit Session(const std::filesystem::path& folder) : program(folder) {
    EXPECT_TRUE(settings.open());
    EXPECT_TRUE(program.results.start());
  }

  Uuid dictate(std::string_view text, std::optional<std::string_view> ready = {}) {
    auto dictation = program.recognise(text, ready);
    dictation.archive = [this](base::Sqlite& db, const auto& it) { return history.keep(db, it); };
    EXPECT_TRUE(program.publish(dictation));
    return operation_of(dictation.original);
  }
  // The text that the page shows, or the error.
  std::string edit(const Edit& change) {
    const auto edited = history.edit(change);
    return edited ? edited->preview : std::string(result_error_code(edited.error()));
  }
  std::string found(const std::string& search) {
    // No match gives an empty string, otherwise the newest one counts; a failed search throws from
    // value().
    const auto page = history.page({.search = search}).value();
    return page.entries.empty() ? "" : page.entries[0].preview;
  }
  std::string text(const results::ResultReference& result, ResultVariant variant) {
    const auto whole = program.results.read_text(result, variant);
    return whole ? std::string(base::as_text(*whole))
                 : std::string(result_error_code(whole.error()));
  }
  // The texts on disk, and those that rows name.
  std::set<std::string> files() const {
    // Compared with named_files(): a name found only here is a leftover, one found only there a
    // lost text.
    std::set<std::string> names;
    const auto texts = program.folder / "results" / program.store->profile_id().text();
    for (const auto& file : std::filesystem::directory_iterator(texts)) {
      names.insert(file.path().filename());
    }
    return names;
  }
  std::set<std::string> named_files() {
    return *program.store->write([](base::Sqlite& db) {
      std::set<std::string> names;
      auto row = db.prepare("SELECT artifact_id FROM result_artifact");
      while (row.step()) names.insert(texts::TextArtifactStore::file_name(row.uuid(0)));
      return names;
    });
  }

  // Members are built in this order, and each takes references to earlier ones: the policy needs
  // the settings and the store, the history needs the program and the policy.
  results::Program program;
  settings::SettingsStore settings{program.folder, {.installed = true}};
  settings::HistoryPolicyOwner policy{settings, *program.store};
  History history{*program.store, program.results, policy};
};

}  // namespace quillvox::history
