/*
 * Runs the history against a real program in a temporary folder, from keeping and listing to
 * search, expiry, removal and export. Recognising and publishing are separate steps, so that a
 * test can change the policy or clear the history in between. What came of it is read through
 * list(), which joins the previews of a page, or straight from the tables and files. Nothing waits
 * for time to pass: age() moves the dates of entries back instead.
 */
#include "dictation/history/history.h"

#include <atomic>
#include <fstream>
#include <thread>

#include "base/files.h"
#include "dictation/history/text_form.h"
#include "results/results_fixture.h"

namespace quillvox::history {
namespace {

using base::Uuid;
using results::operation_of;
using results::Publication;

class HistoryTest : public testing::Test {
 protected:
  HistoryTest() { EXPECT_TRUE(settings.open()); }

  Publication recognise(const std::string& text, const std::optional<std::string>& ready = {}) {
    Publication publication = program.recognise(text, ready);
    // The notes are taken now but stored only when publish() runs the callback, hence the copy in
    // its capture.
    const Notes notes = history.note(operation_of(publication.original), text, ready, 1500, "en");
    publication.archive = [this, notes](base::Sqlite& db, const Publication& it) {
      return history.keep(db, it, notes);
    };
    (void)program.store->write([&](base::Sqlite& db) {
      // Records the policy in force while the words are spoken, which may differ from the one in
      // force when they are published.
      settings::record_capture_policy(db, policy.snapshot(), operation_of(publication.original));
    });
    return publication;
  }
  Publication dictate(const std::string& text, const std::optional<std::string>& ready = {}) {
    Publication publication = recognise(text, ready);
    EXPECT_TRUE(program.publish(publication));
    return publication;
  }
  void age(const Publication& publication, int seconds) {
    (void)program.store->write([&](base::Sqlite& db) {
      // strftime() drops the fraction of a second, and nine zeros take its place, so that the
      // column keeps its form and still sorts by time as text. Two entries aged alike can thus end
      // up with equal dates.
      db.run(
          "UPDATE history_entry SET created_at = strftime('%Y-%m-%dT%H:%M:%S', created_at, ?) "
          "|| '.000000000Z' WHERE operation_id = ?",
          std::to_string(-seconds) + " seconds", operation_of(publication.original));
    });
  }
  // The beginnings of the texts, newest first.
  std::string list(const PageFilter& filter = {}) {
    std::string texts;
    const auto page = history.page(filter).value();
    for (const Entry& entry : page.entries) texts += entry.preview + " ";
    // Dots at the end mean that the page's limit held back further entries, as in "third ...".
    if (page.more) texts += "...";
    return texts;
  }
  bool exists(const Publication& publication) const {
    return std::filesystem::exists(program.file(publication.original));
  }

  profile::TemporaryFolder folder;
  results::Program program{folder.path()};
  settings::SettingsStore settings{folder.path(), {.installed = true}};
  settings::HistoryPolicyOwner policy{settings, *program.store};
  History history{*program.store, program.results, policy};
};

TEST_F(HistoryTest, KeepsResultsAcrossSessionsInTheOrderTheyWereSpoken) {
  const auto first = dictate("first");
  const auto second = dictate("second");
  age(first, 60);
  age(second, 60);  // perhaps in the very same second: then the identifier decides
  dictate("third");
  ASSERT_TRUE(program.results.finish());
  const auto page = history.page({.limit = 2}).value().entries;
  ASSERT_EQ(page.size(), 2u);
  EXPECT_EQ(list({.limit = 1}), "third ...");
  // The list runs back in time, so "after" a place means older than it, and the entry at that
  // place is left out.
  const std::string rest = list({.after = page[0].place});
  EXPECT_TRUE(rest == "first second " || rest == "second first ") << rest;
  EXPECT_EQ(history.page({.after = page[1].place}).value().entries.size(), 1u);
  // Thirty seconds ago lies between the two entries aged by a minute and the third, made just now.
  const auto between = base::Clock::system().utc() - std::chrono::seconds(30);
  EXPECT_EQ(list({.from = between}), "third ");
  EXPECT_EQ(list({.until = between}), list({.after = page[0].place}));
  // Both limits hold together: of the two older entries, the place rules out the newer one.
  EXPECT_EQ(history.page({.until = between, .after = page[1].place}).value().entries.size(), 1u);
  EXPECT_EQ(list({.until = between - std::chrono::minutes(5)}), "");
}

TEST_F(HistoryTest, NothingIsKeptWhileSavingIsOff) {
  // Saving has to be on both when the words are spoken and when they are published. This one meets
  // the first condition only, the next one the second only, and neither gets an entry.
  auto spoken_before = recognise("begun before");
  ASSERT_TRUE(policy.update({.enabled = false}));
  ASSERT_TRUE(program.publish(spoken_before));
  auto spoken_after = recognise("begun meanwhile");
  ASSERT_TRUE(policy.update({.enabled = true}));
  ASSERT_TRUE(program.publish(spoken_after));
  EXPECT_EQ(list(), "");
  EXPECT_EQ(program.results.last_result_view().value()->preview, "begun meanwhile");
  // The first text is neither in the history nor the last result any more, so nothing holds its
  // file.
  program.results.retire_texts();
  EXPECT_FALSE(exists(spoken_before));
}

TEST_F(HistoryTest, ExpiredTextsAreGoneEverywhere) {
  const auto unlimited = dictate("unlimited");
  // Spoken before the policy is tightened and published after it, so it falls under the shorter
  // term.
  const auto strict = recognise("strict");
  ASSERT_TRUE(policy.update({.retention_days = 1u}));
  ASSERT_TRUE(program.publish(strict));
  const auto young = dictate("young");
  ASSERT_TRUE(policy.update({.retention_days = std::optional<std::uint32_t>()}));
  dictate("last");
  // Three of the four texts: tightening also reaches the first one, which was already kept,
  // "strict" is published under the new policy and "young" is made under it. Only "last" comes
  // after the loosening.
  EXPECT_EQ(program.number("SELECT count(*) FROM history_text_retention WHERE days = 1"), 3)
      << "a looser policy loosens nothing that exists";

  // A day has 86,400 seconds: "strict" has just reached its term, while "young" has 400 seconds
  // left.
  age(strict, 86'400);
  age(young, 86'000);
  EXPECT_EQ(list(), "last unlimited young ") << "not listed even before it is purged";
  const auto revision = history.revision().value();
  EXPECT_TRUE(history.purge_expired().value());
  EXPECT_FALSE(history.purge_expired().value());
  // Up by one after two purges: a purge that removes nothing does not count as a change.
  EXPECT_EQ(history.revision().value(), revision + 1);
  EXPECT_FALSE(exists(strict));
  EXPECT_TRUE(exists(young));
  EXPECT_EQ(program.results.view(operation_of(strict.original)).error(), ResultError::NotFound);
}

TEST_F(HistoryTest, RemovingAnEntryTakesTheTextBackEverywhere) {
  auto recovered = recognise("also waits for recovery");
  // A receipt makes a second place that holds on to the result; removing the entry has to clear it
  // too.
  recovered.receipt = true;
  ASSERT_TRUE(program.publish(recovered));
  const auto last = dictate("last");
  EXPECT_TRUE(history.remove(operation_of(recovered.original)));
  EXPECT_EQ(history.remove(operation_of(recovered.original)).error(), ResultError::NotFound);
  EXPECT_FALSE(exists(recovered));
  EXPECT_EQ(program.number("SELECT count(*) FROM result_receipt"), 0);

  // Clearing also covers what is spoken but not yet published: this one is published afterwards
  // and gets no entry, though its file stays.
  const auto going_on = recognise("spoken while the history is cleared");
  EXPECT_TRUE(history.clear());
  EXPECT_FALSE(exists(last));
  EXPECT_FALSE(program.results.last_result().value());
  ASSERT_TRUE(program.publish(going_on));
  EXPECT_EQ(list(), "");
  EXPECT_TRUE(exists(going_on)) << "the session still has it";
}

TEST_F(HistoryTest, AWordFindsItsDictationsWhileTheyComeAndGo) {
  // This accent is a character of its own after the E, while the next text has a single character
  // for both. The search has to treat the two spellings, and capitals and small letters, as the
  // same.
  dictate("Near the E\u0301COLE of her daughter");
  const auto last = dictate("they met", "They met at the \u00c9cole.");
  dictate("nothing of that kind");
  const std::string both = "They met at the \u00c9cole. Near the E\u0301COLE of her daughter ";
  EXPECT_EQ(list({.search = "\u00e9cole"}), both);
  EXPECT_EQ(list({.search = "they"}), "They met at the \u00c9cole. ") << "the recognised text too";
  // One text ends in "daughter" and the next begins with "they"; a match must not run across the
  // border between them.
  EXPECT_EQ(list({.search = "daughterthey"}), "");

  // What is newer than the search's copy, and what has left it.
  dictate("une \u00e9cole");
  EXPECT_EQ(list({.search = "\u00c9COLE"}), "une \u00e9cole " + both);
  const auto first_page = history.page({.search = "\u00e9cole", .limit = 2}).value();
  EXPECT_TRUE(first_page.more);
  // Paging works in a search as in the list: after the second match only the oldest is left.
  EXPECT_EQ(list({.search = "\u00e9cole", .after = first_page.entries[1].place}),
            "Near the E\u0301COLE of her daughter ");
  ASSERT_TRUE(history.remove(operation_of(last.original)));
  const std::string rest = "une \u00e9cole Near the E\u0301COLE of her daughter ";
  EXPECT_EQ(list({.search = "\u00e9cole"}), rest);

  // Entries from before there was a search, and a history that memory has no room for.
  (void)program.store->write([](base::Sqlite& db) { db.run("DELETE FROM history_search"); });
  // With the table emptied above and the copy in memory let go, the next search has to build both
  // anew from the entries, which makes three rows for the three that remain.
  history.search().release(std::chrono::seconds(0));
  EXPECT_EQ(list({.search = "\u00e9cole"}), rest);
  EXPECT_EQ(program.number("SELECT count(*) FROM history_search"), 3);
  // With no memory allowed, the search still has to find both. "cole" begins inside the word, and
  // "~" sorts after the digits of a date, so the starting place leaves nothing out.
  HistorySearch narrow(*program.store, program.results, 0);
  EXPECT_EQ(narrow.find({.text = "cole", .before = {"~", {}}}, 9).value().size(), 2u);
  ASSERT_TRUE(history.clear());
  EXPECT_EQ(list({.search = "\u00e9cole"}), "");
}

TEST_F(HistoryTest, AProgramIsFoundByItsName) {
  const auto noted = dictate("buy milk");
  dictate("elsewhere");
  (void)program.store->write([&](base::Sqlite& db) {
    db.run("UPDATE history_entry SET app_label = 'Notepad' WHERE operation_id = ?",
           operation_of(noted.original));
  });
  // The second name is the Russian word for notepad: a label is found by its translation as well
  // as by its beginning, in small letters or capitals.
  for (const char* name : {"notep", "\u0431\u043b\u043e\u043a\u043d\u043e\u0442"}) {
    EXPECT_EQ(list({.search = name}), "buy milk ") << name;
  }
  EXPECT_EQ(list({.app = "Notepad"}), "buy milk ");
  // The filter wants the whole label, where the search is content with a part.
  EXPECT_EQ(list({.app = "Note"}), "");
  EXPECT_EQ(list({.search = "milk", .app = "Notepad"}), "buy milk ");
  EXPECT_EQ(history.page({.search = "milk"}).value().entries[0].duration_ms, 1500u);
  EXPECT_EQ(history.page({.search = "milk"}).value().entries[0].words, 2u);
}

TEST_F(HistoryTest, AnExportIsWholeOrChangesNothing) {
  const std::filesystem::path file = folder / "export";
  const auto content = [&] { return std::string(base::as_text(*base::read_file(file, 1 << 20))); };
  const auto first = dictate("say \"hi\"\tnow", "Say hi.");
  const auto second = dictate("second");
  const Uuid ids[] = {operation_of(first.original), operation_of(second.original)};
  // Newest first, so times[1] belongs to the first dictation and times[0] to the second.
  const auto times = history.page({}).value().entries;
  const std::string heads[] = {times[1].place.created_at + "  " + ids[0].text() + "  r1\n",
                               times[0].place.created_at + "  " + ids[1].text() + "  r1\n"};
  const std::string texts[] = {heads[0] + "Original\nsay \"hi\"\tnow\nReady\nSay hi.\n",
                               heads[1] + "Original\nsecond\n"};

  ASSERT_TRUE(history.write({}, ExportFormat::Text, file));
  EXPECT_EQ(content(), texts[1] + "\n" + texts[0]);
  ASSERT_TRUE(history.write({.filter = {.search = "hi"}}, ExportFormat::Text, file));
  EXPECT_EQ(content(), texts[0]);
  // An identifier given twice is written once.
  ASSERT_TRUE(history.write({.only = {{ids[0], ids[0]}}}, ExportFormat::Json, file));
  EXPECT_EQ(content(), R"({"schemaVersion":1,"entries":[{"id":")" + ids[0].text() +
                           R"(","revision":"1","createdAt":")" + times[1].place.created_at +
                           R"(","appLabel":null,"effectiveVariant":"ready",)"
                           R"("original":"say \"hi\"\tnow","ready":"Say hi."}]})");
  const std::string old = content();
  // One unknown identifier refuses the whole export, even though the other entry exists, and the
  // old file stays.
  EXPECT_EQ(history.write({.only = {{ids[1], Uuid::random()}}}, ExportFormat::Json, file).error(),
            ResultError::NotFound);
  EXPECT_EQ(content(), old);
  // An empty selection means no entries, whereas leaving the selection out, as above, means the
  // whole history.
  ASSERT_TRUE(history.write({.only = std::vector<Uuid>()}, ExportFormat::Json, file));
  EXPECT_EQ(content(), R"({"schemaVersion":1,"entries":[]})");

  // A damaged text costs nobody the others, and can be put right by hand.
  std::ofstream(program.file(second.original)) << "damaged";
  // The result is the number of texts that could not be read; the export itself succeeds, with
  // null in their place.
  EXPECT_EQ(history.write({}, ExportFormat::Json, file), 1u);
  EXPECT_TRUE(content().contains(R"("original":null)")) << content();
  EXPECT_TRUE(content().contains("Say hi.")) << content();
  // An edit needs no readable old text, so a new one can take the place of the damaged one, and
  // the search finds it again.
  EXPECT_TRUE(history.edit({{ids[1], 1}, results::NewText{"second"}}));
  EXPECT_EQ(list({.search = "second"}), "second ");

  // What is deleted while it is written must not be in it. Sooner or later both happen at once.
  int refused = 0;
  // Whether a removal falls into the middle of an export is chance, so up to 20 rounds with 20
  // removals each are run until an export has been refused.
  for (int round = 0; refused == 0 && round < 20; ++round) {
    std::vector<Uuid> many;
    for (int i = 0; i < 20; ++i) many.push_back(operation_of(dictate("one of many").original));
    std::atomic<bool> done = false;
    std::jthread deletion([&] {
      for (const Uuid& id : many) EXPECT_TRUE(history.remove(id));
      done = true;
    });
    // The content is read again before each attempt, because a refused export must leave exactly
    // what the last successful one wrote.
    for (std::string before = content(); !done; before = content()) {
      const auto written = history.write({}, ExportFormat::Text, file);
      if (written) continue;
      EXPECT_EQ(written.error(), ResultError::StaleRevision);
      EXPECT_EQ(content(), before);
      ++refused;
    }
  }
  EXPECT_GT(refused, 0);
}

TEST_F(HistoryTest, ProgramsShareTheirPictures) {
  const Uuid first = operation_of(dictate("first").original);
  const Uuid second = operation_of(dictate("second").original);
  // Searching before there are names shows that a name given later is found too.
  EXPECT_EQ(list({.search = "term"}), "");
  const base::Bytes picture = base::copy_bytes(base::as_bytes("PNG"));
  // Label and picture may arrive separately: this call fills in only the label, the next only the
  // picture. After that nothing is open, and a further call is refused.
  EXPECT_TRUE(history.name_program(first, {"Terminal", {}}));
  EXPECT_TRUE(history.name_program(first, {{}, picture}));
  EXPECT_FALSE(history.name_program(first, {"Other", picture})) << "it has one";
  EXPECT_TRUE(history.name_program(second, {"Terminal", picture}));
  EXPECT_FALSE(history.name_program(Uuid::random(), {"Terminal", picture}));
  EXPECT_EQ(list({.search = "term"}), "second first ");
  const auto page = history.page({}).value();
  // Both entries have the same picture, so the page carries it once and the entries point to it by
  // index.
  EXPECT_EQ(page.pictures, std::vector<base::Bytes>{picture});
  EXPECT_EQ(page.entries[1].app, "Terminal");
  EXPECT_EQ(page.entries[1].picture, 0u);
  ASSERT_TRUE(history.remove(first));
  // The shared picture stays as long as one entry uses it and goes with the last.
  EXPECT_EQ(program.number("SELECT count(*) FROM history_icon"), 1);
  ASSERT_TRUE(history.remove(second));
  EXPECT_EQ(program.number("SELECT count(*) FROM history_icon"), 0);
}

TEST_F(HistoryTest, NoTextCanBeReadOnDisk) {
  dictate("a quartermaster");
  (void)list({.search = "quartermaster"});
  // The search ran first, so whatever it stores for itself is on disk by now and is examined along
  // with the texts and the database.
  for (const auto& file : std::filesystem::recursive_directory_iterator(folder.path())) {
    if (!file.is_regular_file()) continue;
    const auto content = base::read_file(file.path(), 1 << 24);
    ASSERT_TRUE(content) << file.path();
    EXPECT_FALSE(base::as_text(*content).contains("quartermaster")) << file.path();
  }
}

TEST(TextForm, CountsWhatPeopleCallWords) {
  // Blanks divide the text, the no-break space among them, and a piece counts if it has a letter
  // or digit: "  -- 12 x" gives 12 and x, the dashes nothing, and "a-b" stays one word.
  const struct {
    const char* text;
    std::uint32_t words;
  } rows[] = {{"", 0},
              {"Hello, world!", 2},
              {"  -- 12 x", 2},
              {"a-b", 1},
              {"\u043e\u043d\u00a0\u2014 \u044f", 2}};
  for (const auto& [text, words] : rows) EXPECT_EQ(count_words(text), words) << text;
}

TEST_F(HistoryTest, VerifiedDeliveriesStayVerified) {
  const Uuid operation = operation_of(dictate("text").original);
  const auto told = [&] { return program.text("SELECT delivery FROM history_details"); };
  // The text is still at revision 1, so a delivery of revision 2 is accepted without an error but
  // not recorded.
  EXPECT_TRUE(history.record_delivery(operation, 2, RecordedDelivery::Failed));
  EXPECT_EQ(told(), "NULL");
  EXPECT_TRUE(history.record_delivery(operation, 1, RecordedDelivery::Copied));
  EXPECT_EQ(told(), "copied");
  EXPECT_TRUE(history.record_delivery(operation, 1, RecordedDelivery::Verified));
  // A failure reported later succeeds as a call but does not replace "verified", whereas "copied"
  // could still be raised to it.
  EXPECT_TRUE(history.record_delivery(operation, 1, RecordedDelivery::Failed));
  EXPECT_EQ(told(), "verified");
}

}  // namespace
}  // namespace quillvox::history
