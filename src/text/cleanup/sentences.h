// Commas, capitals and the marks at the end of sentences. Each rule changes the text in place, and
// only where it's sure.
#pragma once

#include <string>
#include <string_view>

namespace quillvox::cleanup {

// An English or Russian text that asks, whether or not it has a mark.
bool looks_like_question(std::string_view text);

// A line of a list or a letter that needs no full stop: "two onions", "Peter Brown".
bool is_note(std::string_view line);

// Within a sentence the word, English or Russian, begins with a small letter: "we" and "дом", but
// not "I", "Monday" or "Анна". False for a word that nobody knows.
bool is_written_small(std::string_view word);

// Mends a sentence without punctuation: "we dont", "on monday". Where nothing is to mend, it parts
// a request from what was said before it: "I finished the report can you check it".
void repair_and_split_request(std::string& sentence);

// The comma behind an opening clause or greeting, the first capital, the last mark.
void complete_sentence(std::string& text);

// "Is it ready or not", "можно ли перенести встречу"
void mark_alternative_question(std::string& text);

// "Не сегодня, а завтра"
void insert_contrast_commas(std::string& text);

// Commas of Russian requests and clauses, and the marks of Russian questions.
void punctuate_russian_sentences(std::string& text);

}  // namespace quillvox::cleanup
