// How long a large dictionary takes, in milliseconds: measure-dictionary [RULES]
#include <algorithm>
#include <chrono>
#include <fstream>
#include <functional>
#include <iostream>

#include "profile/profile_fixture.h"
#include "text/dictionary/dictionary.h"
#include "text/dictionary/document.h"

using namespace quillvox;
using namespace quillvox::dictionary;

namespace {

// The median of 21 runs.
void measure(std::string_view what, const std::function<void()>& work, int runs = 21) {
  std::vector<double> times;
  for (int i = 0; i < runs; ++i) {
    const auto start = std::chrono::steady_clock::now();
    work();
    times.push_back(
        std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start)
            .count());
  }
  // The middle one of the sorted times, so a few slow runs don't count: the eleventh of 21, the
  // third of 5. At least one run is needed, or there would be nothing to pick.
  std::ranges::sort(times);
  std::cout << "| " << what << " | " << times[times.size() / 2] << " |" << std::endl;
}

// Made of syllables, so that no two are alike and all could be names.
std::string name(unsigned number) {
  constexpr const char* kSyllables[] = {"ka", "lo",  "mi",  "ren", "to",
                                        "zu", "bel", "dor", "fi",  "gan"};
  std::string text;
  // Takes the digits from the last one on, so 12 gives mi, lo, ka, ka, ka and thus "Milokakaka".
  // With five digits, names repeat from 100,000 on.
  for (int i = 0; i < 5; ++i, number /= 10) text += kSyllables[number % 10];
  // In ASCII a capital lies 32 below its small letter, and all syllables begin with one of those.
  text[0] = char(text[0] - 32);
  return text;
}

}  // namespace

int main(int count, char** values) {
  const unsigned rules = count > 1 ? unsigned(std::stoul(values[1])) : 10'000;
  const test::TemporaryFolder folder;
  const auto store = profile::open_store(folder.path());
  const auto dictionary = Dictionary::open(*store, folder.path());

  std::vector<DictionaryEntry> entries;
  for (unsigned i = 0; i < rules; ++i) {
    DictionaryEntry& entry = entries.emplace_back();
    // Odd numbers become replacements, even ones hints with an alias.
    if (i % 2) {
      entry.rule = Replace{"the " + name(i), name(i)};
    } else {
      entry.rule = Hint{name(i)};
      entry.aliases = {{name(i) + " one", true, ""}};
    }
  }
  std::ofstream(folder / "all.json") << write_document(entries);
  // Contains one of each kind: name(1) follows "the" and meets a replacement, name(2) is followed
  // by "one" and meets an alias.
  std::string sentences = "The meeting with the " + name(1) + " people is at ten. Ask " + name(2) +
                          " one whether they come along, and tell the others. ";
  std::string speech;
  while (speech.size() < 9'000) speech += sentences;  // ten minutes

  std::cout << "| " << rules << " rules, half of them words with an alias | ms |\n|---|---|\n";
  // Runs once, as a second import of the same file would find everything in place.
  measure(
      "import",
      [&] {
        // Without the rules all the times below would mean nothing, so it gives up.
        if (!dictionary->import_from(folder / "all.json")) std::abort();
      },
      1);
  measure(
      "the same once more, which changes nothing",
      [&] { (void)dictionary->import_from(folder / "all.json"); }, 5);
  measure("asking whether a rule has changed", [&] { (void)dictionary->snapshot(); });
  bool enabled = true;
  // Each run reads the first entry again and turns it over, so there is always something to change
  // and the revision is the current one.
  measure("changing a rule, until it holds", [&] {
    const auto page = dictionary->list({}, 1);
    const auto& entry = page->entries.at(0);
    enabled = !entry.enabled;
    (void)dictionary->save({entry.id, entry.rule, enabled, entry.revision.value, {}});
  });
  measure("a page of 30", [&] { (void)dictionary->list({}, 30); });
  // Taken once outside the measured work, so the two times below are those of the matching alone.
  const JobDictionary job{dictionary->snapshot(), {}};
  measure("two sentences", [&] { (void)find_dictionary_replacements(job, sentences); });
  measure("ten minutes of speech", [&] { (void)find_dictionary_replacements(job, speech); });
}
