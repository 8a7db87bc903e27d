/*
 * Pins down the exact JSON that records are read from and written to, and the exact wording of the
 * errors. Small types are declared first, each using another mix of modes and field flags. One
 * table then sends texts through two readers: from_text reads the text directly, while from_value
 * parses it to a Value, sorts the keys and reads the record from that. Both answer with the JSON
 * written back or with the error message, so one string comparison covers either outcome. The
 * later tests deal with layouts, numbers, malformed JSON, changes to a Value and the TypeScript
 * shapes.
 */
#include "base/records.h"

#include <gtest/gtest.h>

#include <limits>

namespace quillvox::records_test {
namespace {

using base::Uuid;
using records::Counter;
using records::Layout;
using records::TextOffset;
using records::Value;

enum class ChineseScript : std::uint8_t { AsTranscribed, Simplified, TraditionalTw, TraditionalHk };
// TraditionalTw has two texts. The one marked OnlyRead is accepted but not written, so
// "traditional" is read and comes back as "traditional_tw". It is still listed among the expected
// texts in the error for an unknown variant.
TEXTS(ChineseScript, {AsTranscribed, "as_transcribed"}, {Simplified, "simplified"},
      {TraditionalTw, "traditional", OnlyRead}, {TraditionalTw, "traditional_tw"},
      {TraditionalHk, "traditional_hk"})

enum class LogLevel : std::uint8_t { Info = 3, Warn };
// AnyCase concerns reading only: "WARN" is accepted and written back as "warn". As Info is 3, the
// values of the enum are not positions in this list.
TEXTS_AS(LogLevel, records::AnyCase, {Info, "info"}, {Warn, "warn"})

struct Hint {
  std::string text;
};
struct Replace {
  std::string source, replacement;
};
struct Phrase {
  std::string source, replacement;
};
// The quoted name is what error messages call the type, as in "expected struct variant
// DictionaryRule::Hint with 1 element". Strict makes an unknown key an error: `text` in a phrase
// is refused.
RECORD_AS(Hint, "DictionaryRule::Hint", Strict, FIELD(text))
RECORD_AS(Replace, "DictionaryRule::Replace", Strict, FIELD(source), FIELD(replacement))
RECORD_AS(Phrase, "DictionaryRule::Phrase", Strict, FIELD(source), FIELD(replacement))
using DictionaryRule = std::variant<Hint, Replace, Phrase>;
// The tags belong to the variant's alternatives by position, so this list and the variant must
// keep the same order. Replace and Phrase have the same fields, and only the tag under "kind"
// tells them apart.
UNION(DictionaryRule, "kind", "hint", "replace", "phrase")

struct WordAlias {
  std::string source;
  bool confirmed = false;
  std::string context;
};
// A missing context is read as the empty string, also when an array stops before it, as in
// ["a",true]. It is still written, since Defaulted without Omit affects reading alone.
RECORD_AS(WordAlias, "WordAlias", Strict, FIELD(source), FIELD(confirmed),
          FIELD(context, Defaulted))

struct Entry {
  DictionaryRule rule;
  bool enabled = false;
  std::vector<WordAlias> aliases;
};
// Omit leaves an empty list out when writing, and Defaulted lets the key be missing when reading.
// Together they let an entry without aliases make the round trip.
RECORD_AS(Entry, "Entry", Strict, FIELD(rule), FIELD(enabled), FIELD(aliases, Omit | Defaulted))

struct Document {
  std::uint32_t version = 1;
  std::vector<Entry> entries;
};
RECORD(Document, FIELD(version), FIELD(entries))

struct Url {
  std::string url;
  std::optional<std::string> sha256;
};
struct Local {};
// Without Strict or Defaulted, a missing sha256 is still accepted because it is optional, and it
// is written as null.
RECORD_AS(Url, "ModelSource::Url", {}, FIELD(url), FIELD(sha256))
using ModelSource = std::variant<Url, std::string, Local>;
// With External the tag is the single key around the content, as in {"Name":"n"}. Local has no
// content, so it is written as the bare string "Local"; {"Local":null} is read as the same. A bare
// "Url" or "Name" is refused, because those need content.
UNION(ModelSource, External, "Url", "Name", "Local")

struct Open {};
struct Stop {
  std::string job;
};
struct Confirm {
  std::string id, revision;
};
RECORD_AS(Stop, "Action::Stop", Strict, FIELD(job))
RECORD_AS(Confirm, "Action::Confirm", Strict, FIELD(id), FIELD(revision))
using Action = std::variant<Open, Stop, Confirm>;
// Open has no fields and no RECORD. As an object it tolerates other keys, so
// {"kind":"open","job":"12"} is read and the job is dropped; as an array, ["open","12"] is refused
// for its extra element.
UNION(Action, "kind", "open", "stop", "confirm")

struct HistoryId : std::variant<std::int64_t, std::string> {
  using variant::variant;
};
// Nothing in the JSON says which alternative is meant; its type decides. 42 becomes the integer
// and "42" the string, and each is written back in its own form. A boolean fits neither and is an
// error.
UNION(HistoryId, Untagged, "Legacy", "Product")

struct View {
  Counter revision;
  bool can_retry = false;
  std::optional<std::string> missing_bytes;
  float progress = 0;
};
// A text given to FIELD is the key in the JSON, so can_retry is written as canRetry. Omit drops
// missingBytes while it is empty, where a plain optional field would be written as null.
RECORD(View, FIELD(revision), FIELD(can_retry, "canRetry"),
       FIELD(missing_bytes, "missingBytes", Omit), FIELD(progress, "p", Defaulted))

struct ErrorBody {
  std::string request_id;
  // Takes any JSON and keeps the order of its keys when read from text: an object with "b" before
  // "a" is written back that way.
  Value error;
};
RECORD(ErrorBody, FIELD(request_id, "requestId"), FIELD(error))

struct Patch {
  std::optional<bool> paused;
};
// The key may be missing, but null is refused with the error for a boolean. An empty optional
// therefore means that the key was not sent.
RECORD(Patch, FIELD(paused, Omit | NotNull))

struct Remote {
  bool allowed = false;
  std::optional<std::string> notice;
  std::optional<std::string> consent_id;
};
// Both optionals may be null, but Required makes the key consentId itself obligatory. Without it,
// a missing key would be read as empty, as it is for notice.
RECORD(Remote, FIELD(allowed), FIELD(notice), FIELD(consent_id, "consentId", Required))

struct Settings {
  std::map<std::string, Remote> bindings;
  std::map<std::string, std::vector<int>> lists;
  std::optional<std::uint32_t> days;
  std::vector<int> steps = {1, 2};
  std::optional<bool> both = true;
  std::uint64_t hold_ms = 300;
};
// With Defaulted a missing key keeps the initial value of its member, so hold_ms stays 300 and
// steps stays [1,2]. The order of this list, not of the struct, is the order in the JSON: hold_ms
// comes before steps. An explicit null for both replaces its default of true with empty, and Omit
// then leaves the key out.
RECORD_AS(Settings, "Settings", Defaulted, FIELD(bindings), FIELD(lists, Omit), FIELD(days),
          FIELD(hold_ms), FIELD(steps, Omit), FIELD(both, Omit))

template <class T>
std::string answer(const std::expected<T, records::ReadError>& record) {
  return record ? records::to_json(*record) : record.error().message;
}

// Reads as from a file or a worker, and writes what was read, or answers the error.
template <class T>
std::string from_text(std::string_view text) {
  // Errors from this path end with a line and column, which from_value cannot give because a Value
  // is read there instead of text.
  return answer(records::from_json<T>(text));
}
// Reads as the arguments from the front end are read.
template <class T>
std::string from_value(std::string_view text) {
  auto value = records::parse(text);
  if (!value) return value.error().message;
  // Sorting decides which error is reported when several fields are wrong: in
  // {"source":5,"confirmed":"x"} it is the one for confirmed, the first in ascending order.
  records::sort_keys(*value);
  return answer(records::from_value<T>(*value));
}

// A plain function pointer lets readers for different record types stand in one table, since each
// instance of from_text and from_value has the same signature.
struct Case {
  std::string (*read)(std::string_view);
  std::string_view text;
  std::string_view answer;
};

TEST(Records, ReadAndWriteTheirFormsAndSayWhatIsWrong) {
  // The tag does not count towards an array's length: ["hint"] has length 0 and ["hint","a","b"]
  // length 2. Repeated keys depend on the path: from_text refuses them in a record, while
  // from_value takes the last one. In a map, such as lists in Settings, from_text takes the last
  // one too.
  const Case cases[] = {
      // Tagged inside the object
      {from_text<DictionaryRule>, R"( {"text":"x\u00e9\n","kind":"hint"} )",
       R"({"kind":"hint","text":"xé\n"})"},
      {from_value<DictionaryRule>, R"({"kind":"phrase","source":"a","replacement":"b","text":"c"})",
       "unknown field `text`, expected `source` or `replacement`"},
      {from_value<DictionaryRule>, R"(["hint"])",
       "invalid length 0, expected struct variant DictionaryRule::Hint with 1 element"},
      {from_value<DictionaryRule>, R"(["hint","a","b"])",
       "invalid length 2, expected 1 element in sequence"},
      {from_value<DictionaryRule>, "[]", "missing field `kind`"},
      {from_value<DictionaryRule>, "7",
       "invalid type: integer `7`, expected internally tagged enum DictionaryRule"},
      {from_value<DictionaryRule>, R"({"kind":"x"})",
       "unknown variant `x`, expected one of `hint`, `replace`, `phrase`"},
      {from_text<DictionaryRule>, R"({"kind":"hint","kind":"hint"})",
       "duplicate field `kind` at line 1 column 21"},
      {from_value<Action>, R"({"kind":"open","job":"12"})", R"({"kind":"open"})"},
      {from_value<Action>, R"(["open","12"])", "invalid length 1, expected 0 elements in sequence"},
      {from_value<Action>, R"({"kind":"confirm"})", "missing field `id`"},
      {from_value<Action>, R"({"kind":"stop","job":12})",
       "invalid type: integer `12`, expected a string"},

      // Records
      {from_text<WordAlias>, R"({"source":"a","confirmed":true})",
       R"({"source":"a","confirmed":true,"context":""})"},
      {from_value<WordAlias>, R"(["a",true])", R"({"source":"a","confirmed":true,"context":""})"},
      {from_value<WordAlias>, R"(["a"])",
       "invalid length 1, expected struct WordAlias with 3 elements"},
      {from_value<WordAlias>, R"(["a",true,"b",1])",
       "invalid length 4, expected fewer elements in array"},
      {from_text<WordAlias>, R"(["a",true,"b",1])", "trailing characters at line 1 column 16"},
      {from_text<WordAlias>, "{\"source\":\"a\",\n \"source\":\"b\"}",
       "duplicate field `source` at line 2 column 9"},
      {from_value<WordAlias>, R"({"source":"a","source":"b","confirmed":false})",
       R"({"source":"b","confirmed":false,"context":""})"},
      {from_value<WordAlias>, R"({"source":5,"confirmed":"x"})",
       R"(invalid type: string "x", expected a boolean)"},  // the first in ascending order
      {from_text<Document>, R"({"version":-1,"entries":[]})",
       "invalid value: integer `-1`, expected u32 at line 1 column 13"},
      {from_text<Document>, R"({"entries":[]} x)", "trailing characters at line 1 column 16"},
      {from_text<Document>, R"({"version":1.5,"entries":[]})",
       "invalid type: floating point `1.5`, expected u32 at line 1 column 14"},

      // Tagged outside
      {from_text<ModelSource>, R"("Local")", R"("Local")"},
      {from_text<ModelSource>, R"({"Local":null})", R"("Local")"},
      {from_value<ModelSource>, R"({"Local":1})", "invalid type: integer `1`, expected unit"},
      {from_value<ModelSource>, R"("Url")", "invalid type: unit variant, expected struct variant"},
      {from_value<ModelSource>, R"("Name")",
       "invalid type: unit variant, expected newtype variant"},
      {from_value<ModelSource>, R"({"Name":"n"})", R"({"Name":"n"})"},
      {from_value<ModelSource>, R"({"Url":{"url":"u"}})", R"({"Url":{"url":"u","sha256":null}})"},
      {from_value<ModelSource>, "{}", "invalid value: map, expected map with a single key"},

      // Not tagged
      {from_text<HistoryId>, "42", "42"},
      {from_text<HistoryId>, R"("42")", R"("42")"},
      {from_value<HistoryId>, "true", "data did not match any variant of untagged enum HistoryId"},

      // Texts
      {from_value<ChineseScript>, R"("traditional")", R"("traditional_tw")"},
      {from_value<ChineseScript>, R"({"simplified":null})", R"("simplified")"},
      {from_value<ChineseScript>, "2", "invalid type: integer `2`, expected string or map"},
      {from_text<ChineseScript>, "2", "expected value at line 1 column 1"},
      {from_value<ChineseScript>, R"("Simplified")",
       "unknown variant `Simplified`, expected one of `as_transcribed`, `simplified`, "
       "`traditional`, `traditional_tw`, `traditional_hk`"},
      {from_value<LogLevel>, R"("WARN")", R"("warn")"},
      {from_value<LogLevel>, R"("Loud")", "unknown variant `Loud`, expected `info` or `warn`"},

      // Null, missing and left out
      {from_value<Remote>, R"({"allowed":true,"consentId":null})",
       R"({"allowed":true,"notice":null,"consentId":null})"},
      {from_value<Remote>, R"({"allowed":true})", "missing field `consentId`"},
      {from_value<Patch>, "{}", "{}"},
      {from_value<Patch>, R"({"paused":null})", "invalid type: null, expected a boolean"},
      {from_text<ErrorBody>, R"({"requestId":"a","error":{"b":[1,-2,0.5,null,true,"x"],"a":{}}})",
       R"({"requestId":"a","error":{"b":[1,-2,0.5,null,true,"x"],"a":{}}})"},
      {from_text<Settings>, R"({"old":1,"bindings":{"b":{"allowed":true,"consentId":null}}})",
       R"({"bindings":{"b":{"allowed":true,"notice":null,"consentId":null}},"days":null,"hold_ms":300,"steps":[1,2],"both":true})"},
      {from_text<Settings>, R"({"lists":{"a":[1,2],"a":[3]},"steps":[3],"both":null})",
       R"({"bindings":{},"lists":{"a":[3]},"days":null,"hold_ms":300,"steps":[3]})"},

      // Counters and identifiers
      {from_value<Counter>, R"("18446744073709551615")", R"("18446744073709551615")"},
      {from_value<Counter>, "5", "invalid type: integer `5`, expected a string"},
      {from_value<Counter>, R"("007")", "expected a canonical decimal u64 string"},
      {from_value<Counter>, R"("")", "expected a canonical decimal u64 string"},
      {from_value<Counter>, R"("+1")", "expected a canonical decimal u64 string"},
      {from_value<Counter>, R"(" 1")", "expected a canonical decimal u64 string"},
      {from_value<Counter>, R"("18446744073709551616")", "expected a canonical decimal u64 string"},
      {from_value<TextOffset>, R"("01")", "expected canonical decimal u64 string"},
      {from_value<Uuid>, R"("{0F8FAD5B-d9cb-469f-a165-70867728950e}")",
       R"("0f8fad5b-d9cb-469f-a165-70867728950e")"},
      {from_value<Uuid>, R"("urn:uuid:0f8fad5b-d9cb-469f-a165-70867728950e")",
       R"("0f8fad5b-d9cb-469f-a165-70867728950e")"},
      {from_value<Uuid>, R"("0f8fad5bd9cb469fa16570867728950e")",
       R"("0f8fad5b-d9cb-469f-a165-70867728950e")"},
      {from_value<Uuid>, "null", "invalid type: null, expected a formatted UUID string"},
      {from_value<Uuid>, R"("0f8fad")",
       "UUID parsing failed: invalid length: expected length 32 for simple format, found 6"},
      {from_value<Uuid>, R"("0f8fad5b-d9cb-469f-a165")",
       "UUID parsing failed: invalid group count: expected 5, found 4"},
      {from_value<Uuid>, R"("0f8fad5b-d9c-469f-a165-70867728950e")",
       "UUID parsing failed: invalid group length in group 1: expected 4, found 3"},
      {from_value<Uuid>, R"("0fé")",
       "UUID parsing failed: invalid character: expected an optional prefix of `urn:uuid:` "
       "followed by [0-9a-fA-F-], found `é` at 3"},
  };
  // The input is printed on failure, as the answer alone would not tell which case broke.
  for (const Case& it : cases) EXPECT_EQ(it.read(it.text), it.answer) << it.text;
}

TEST(Records, AreWrittenInThreeLayouts) {
  // 0.1f has to come out as 0.1. Widened to double first, it would be written with the digits of
  // 0.10000000149011612.
  const View view{{7}, true, {}, 0.1f};
  EXPECT_EQ(records::to_json(view), R"({"revision":"7","canRetry":true,"p":0.1})");
  // Sorted goes by the JSON keys, not the member names, and puts revision last although it is
  // declared first.
  EXPECT_EQ(records::to_json(view, Layout::Sorted), R"({"canRetry":true,"p":0.1,"revision":"7"})");
  EXPECT_EQ(records::to_json(DictionaryRule(Phrase{"a", "b"}), Layout::Sorted),
            R"({"kind":"phrase","replacement":"b","source":"a"})");
  // The entry has no aliases, so Omit removes the key in this layout too, and no comma may follow
  // "enabled".
  EXPECT_EQ(records::to_json(Document{1, {{Hint{"h"}, false, {}}}}, Layout::Indented),
            R"({
  "version": 1,
  "entries": [
    {
      "rule": {
        "kind": "hint",
        "text": "h"
      },
      "enabled": false
    }
  ]
})");
  // An empty array stays [] on one line instead of being opened and closed on two.
  EXPECT_EQ(records::to_json(Document{}, Layout::Indented),
            "{\n  \"version\": 1,\n  \"entries\": []\n}");
}

TEST(Records, WriteOnlyWhatCanBeRead) {
  // Each byte that is not part of valid UTF-8 becomes one U+FFFD: \xff gives one, \xc3 before "("
  // gives one, and the cut-off pair \xe2\x82 gives two. The control character \x01 is escaped,
  // while \x7f may stand as it is in JSON.
  const std::string stray = "a\xff\xc3(\xe2\x82 \x01\x7f";
  EXPECT_EQ(records::to_json(stray), "\"a\uFFFD\uFFFD(\uFFFD\uFFFD \\u0001\x7f\"");
  // JSON has no number for infinity, so null is written to keep the text readable.
  EXPECT_EQ(records::to_json(std::numeric_limits<double>::infinity()), "null");
  // The written digits must give back the identical double, from 5e-324, the smallest one above
  // zero, up to 1e300.
  for (double number : {1.0, -0.5, 1e300, 5e-324, 123456789012345678.0}) {
    EXPECT_EQ(records::from_json<double>(records::to_json(number)), number);
  }
}

TEST(Json, RefusesWhatIsNotJson) {
  auto nested = [](std::size_t levels) {
    auto value = records::parse(std::string(levels, '[') + std::string(levels, ']'));
    return value ? "read" : value.error().message;
  };
  // 127 levels are the most that can be read. The 128th opening bracket is refused where it
  // stands, hence column 128.
  EXPECT_EQ(nested(127), "read");
  EXPECT_EQ(nested(128), "recursion limit exceeded at line 1 column 128");
  // Putting the deepest readable value into a vector makes 128 levels. Writing does not share the
  // limit of reading, and the result has 128 opening and 128 closing brackets, 256 bytes.
  const Value deep = *records::parse(std::string(127, '[') + std::string(127, ']'));
  EXPECT_EQ(records::to_json(records::to_value(std::vector{deep})).size(), 256u);
  for (std::string_view text : {"",
                                "{",
                                "[1",
                                "[1 2]",
                                "{1:2}",
                                "{\"a\"}",
                                "[1,]",
                                "{\"a\":1,}",
                                "01",
                                "1.",
                                "-",
                                "1e",
                                "1e+",
                                "+1",
                                ".5",
                                "\"\\x\"",
                                "\"\\u12g4\"",
                                "\"\\u+123\"",
                                "nul",
                                "\"\\ud800\"",
                                "\"\\ud800\\u0041\"",
                                "\"\\udc00\"",
                                "1e999",
                                "--1",
                                "1-2",
                                "\"a\nb\"",
                                "\"\xff\"",
                                "\"\xc0\x80\"",
                                "\"\xed\xa0\x80\"",
                                "\"\xf4\x90\x80\x80\"",
                                "\"\\"}) {
    EXPECT_FALSE(records::parse(text)) << text;
  }
  // Two escapes that form a surrogate pair are joined to one character, which is written as plain
  // UTF-8 and not as escapes.
  EXPECT_EQ(from_text<std::string>(R"("\ud83d\ude00")"), "\"😀\"");
  // A number too small for a double is read as zero, while one that is too large, like 1e999
  // above, is an error.
  EXPECT_EQ(from_text<double>("1e-999"), "0.0");
  // 1e300 fits a double but not a float, so the range is checked against the type of the field and
  // infinity is not stored.
  EXPECT_EQ(from_text<float>("1e300"),
            "invalid value: floating point `1e+300`, expected f32 at line 1 column 5");
}

TEST(Json, ObjectsAreChangedByKey) {
  Value document = *records::parse(R"({"b":1,"d":{"x":null}})");
  // set adds a key that is not there and replaces the value of one that is; b keeps its place in
  // front.
  document.set("c", records::to_value(std::string("new")));
  document.set("b", records::to_value(true));
  // erase answers whether the key was there, so the second call returns false and changes nothing.
  EXPECT_TRUE(document.erase("d"));
  EXPECT_FALSE(document.erase("d"));
  EXPECT_EQ(records::to_json(document), R"({"b":true,"c":"new"})");
  EXPECT_EQ(document.find("d"), nullptr);
}

TEST(Records, DeclareTheirShapesForThePages) {
  // Entry brings in the types it uses, and these must be declared before it, because a TypeScript
  // const cannot be used ahead of its definition. Action is given twice, alone and inside a
  // vector, and is still declared once.
  const records::TypeOf types[] = {records::type_of<Entry>, records::type_of<Action>,
                                   records::type_of<std::vector<Action>>,
                                   records::type_of<ModelSource>, records::type_of<HistoryId>};
  // Fields that may be missing get optional(), such as context and aliases, while the optional
  // sha256 gets nullable() because it is written as null. Records that occur only as alternatives
  // of a tagged union, like Hint, are written inside it and get no export of their own.
  EXPECT_EQ(records::front_end_shapes(types),
            R"(export const DictionaryRule = z.discriminatedUnion("kind", [
  z.object({ kind: z.literal("hint"), text: z.string() }),
  z.object({ kind: z.literal("replace"), source: z.string(), replacement: z.string() }),
  z.object({ kind: z.literal("phrase"), source: z.string(), replacement: z.string() }),
]);
export type DictionaryRule = z.infer<typeof DictionaryRule>;

export const WordAlias = z.object({
  source: z.string(),
  confirmed: z.boolean(),
  context: z.string().optional(),
});
export type WordAlias = z.infer<typeof WordAlias>;

export const Entry = z.object({
  rule: DictionaryRule,
  enabled: z.boolean(),
  aliases: z.array(WordAlias).optional(),
});
export type Entry = z.infer<typeof Entry>;

export const Action = z.discriminatedUnion("kind", [
  z.object({ kind: z.literal("open") }),
  z.object({ kind: z.literal("stop"), job: z.string() }),
  z.object({ kind: z.literal("confirm"), id: z.string(), revision: z.string() }),
]);
export type Action = z.infer<typeof Action>;

export const ModelSource = z.union([
  z.object({ "Url": z.object({ url: z.string(), sha256: z.string().nullable() }) }),
  z.object({ "Name": z.string() }),
  z.literal("Local"),
]);
export type ModelSource = z.infer<typeof ModelSource>;

export const HistoryId = z.union([
  z.number(),
  z.string(),
]);
export type HistoryId = z.infer<typeof HistoryId>;

)");
}

}  // namespace
}  // namespace quillvox::records_test
