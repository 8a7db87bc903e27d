/*
 * Pins down the stored form of the sign-in record and the rules for changing it. The text tests
 * write and read records without a store, down to single refused keys. The others follow a
 * challenge until it expires, a change between guest and service sessions, and the reading of a
 * session sent by the service. Only the expiry test opens a store, with a clock moved by hand, so
 * that ten minutes pass at once.
 */
#include "store/profile/auth_record.h"

#include <limits>

#include "profile_fixture.h"
#include "store/profile/guest_session.h"
#include "support/manual_clock.h"

namespace quillvox::profile {
namespace {

constexpr std::int64_t kLatest = std::numeric_limits<std::int64_t>::max();
constexpr std::uint64_t kHighest = std::numeric_limits<std::uint64_t>::max();

std::string written(const AuthRecord& record) {
  return std::string(base::as_text(write_auth_record(record)));
}
std::optional<AuthRecord> read(std::string_view text) {
  return read_auth_record(base::as_bytes(text));
}

// Expires 600'000 ms, ten minutes, after its start: 1000 gives 601'000. The last field equals the
// start.
Pending challenge(std::int64_t started = 1000) {
  return {"", SecretText("v"), "a…@b…", SecretText("s"), started, started + 600'000, started};
}

TEST(AuthRecordText, HasOneForm) {
  // An empty record still writes each key, in this order, with null for what is absent. A renamed
  // or moved key changes the stored form and fails here.
  EXPECT_EQ(written({}),
            R"({"generation":0,"scope_epoch":0,"attempt":0,"pending":null,"issued":0,)"
            R"("begin_fence":0,"opening":null,"session":null,"completed_challenge_id":null,)"
            R"("requires_login":false,"email_hint":null,"rotation_id":null,"guest_secret":null,)"
            R"("guest_account":null,"guest_claimed":false,"guest_claim_recovery":false,)"
            R"("service_retry_at":0})");
  // Takes values that are easily lost on the way: the highest 64-bit number, which a double would
  // round, a negative time, a quote that needs escaping, and text beyond ASCII.
  AuthRecord full;
  full.generation = kHighest;
  full.pending = challenge(-1);
  full.opening = Opening{4, challenge()};
  full.session = Session{base::Uuid::random(), SecretText("a\"b"), SecretText("r"), "2027"};
  full.guest_secret = SecretText("secret");
  full.guest_account = full.session->account_id;
  full.completed_challenge_id = base::Uuid::random();
  EXPECT_EQ(read(written(full)), full);
  // An opening is stored as an array of its number and its challenge, not as an object with keys.
  EXPECT_NE(written(full).find(R"("opening":[4,{"id":"","verifier":"v",)"), std::string::npos);
}

TEST(AuthRecordText, ReadsOnlyWhatItKnows) {
  // Carries an unknown key, which is accepted inside a challenge. The same key in the record
  // itself makes the text unreadable.
  const std::string_view kPending =
      R"({"id":"","verifier":"","state":"","started":-1,"expires":0,"resend":0,"extra":1})";
  struct Case {
    std::string text;
    bool readable;
  };
  // Lacks the closing brace, so that a row can add to it. Its three keys are enough for a record,
  // and a row without "requires_login" is refused.
  const std::string start = R"({"generation":1,"attempt":1,"requires_login":false)";
  // White space may follow the record but no other text, and a repeated key is refused even with
  // the same value.
  for (const auto& [text, readable] : {
           Case{start + "} \n", true},
           Case{start + "}x", false},
           Case{R"({"generation":1,"attempt":1})", false},
           Case{R"({"generation":-1,"attempt":1,"requires_login":false})", false},
           Case{R"({"generation":1,"attempt":1.5,"requires_login":false})", false},
           Case{start + R"(,"attempt":1})", false},
           Case{start + R"(,"extra":1})", false},
           Case{start + R"(,"opening":[]})", false},
           Case{start + R"(,"pending":)" + std::string(kPending) + "}", true},
           Case{start + R"(,"opening":[4,)" + std::string(kPending) + "]}", true},
           Case{start + R"(,"opening":[4,)" + std::string(kPending) + ",5]}", false},
       }) {
    EXPECT_EQ(read(text).has_value(), readable) << text;
  }
}

TEST(AuthRecord, AChallengeLivesTenMinutesAtMost) {
  struct Case {
    std::int64_t started, expires, now;
    bool live;
  };
  // A challenge is live from its start up to, but not including, the earlier of its expiry and
  // start + 600'000. From 5 that limit is 600'005, so 600'004 is the last live moment. In the last
  // row start + 600'000 would overflow, yet only 4 ms have passed and it is live.
  for (auto [started, expires, now, live] :
       {Case{5, 100, 5, true}, Case{5, 100, 4, false}, Case{5, 100, 100, false},
        Case{5, kLatest, 600'004, true}, Case{5, kLatest, 600'005, false},
        Case{kLatest - 5, kLatest, kLatest - 1, true}}) {
    Pending pending;
    pending.started = started;
    pending.expires = expires;
    EXPECT_EQ(pending.is_live(now), live) << started << ' ' << expires << ' ' << now;
  }
}

TEST(AuthRecord, IsWrittenWhenAChallengeExpires) {
  TemporaryFolder folder;
  test::ManualClock clock;
  auto store = open_store(folder.path(), clock);
  // Changes nothing itself. If it finds no challenge after the expiry, change() has removed it
  // before the call.
  auto is_pending = [](base::Sqlite&, AuthRecord& record) { return record.pending.has_value(); };
  // Reads the stored bytes past the record, so a test can tell whether anything was written.
  auto sealed = [&] {
    return *store->write([](base::Sqlite& db) {
      auto row = db.prepare("SELECT sealed_record FROM auth_install");
      row.step();
      return row.optional_bytes(0);
    });
  };
  EXPECT_EQ(store->change(is_pending), false);
  EXPECT_FALSE(sealed());  // nothing changed, nothing written
  ASSERT_TRUE(store->change([&](base::Sqlite&, AuthRecord& record) {
    record.pending = challenge(base::unix_milliseconds(clock.utc()));
  }));
  const auto before = sealed();
  EXPECT_EQ(store->change(is_pending), true);
  EXPECT_EQ(sealed(), before);
  // Lands exactly on the expiry, which no longer counts as live. The record is then written
  // although the callback only looked at it.
  clock.advance(std::chrono::minutes(10));
  EXPECT_EQ(store->change(is_pending), false);
  EXPECT_NE(sealed(), before);
}

TEST(AuthRecord, TheSameLocalUserComesBack) {
  AuthRecord record;
  // A local session must drop an opening still under way, even one whose number equals issued.
  record.opening = Opening{5, challenge()};
  record.issued = 5;
  ASSERT_TRUE(begin_local_session(record));
  const AuthRecord local = record;
  EXPECT_TRUE(record.session_is_guest());
  EXPECT_FALSE(record.opening);

  ASSERT_TRUE(record.begin_session({base::Uuid::random(), SecretText("a"), SecretText("r"), ""}));
  EXPECT_FALSE(record.session_is_guest());
  ASSERT_TRUE(begin_local_session(record));
  EXPECT_EQ(record.session->account_id, local.session->account_id);
  // Two sessions have begun since, one of the service and one local, and each raises the
  // generation by one. The account changed both times, so the scope epoch rises by two as well.
  EXPECT_EQ(record.generation, local.generation + 2);
  EXPECT_EQ(record.scope_epoch, local.scope_epoch + 2);
  ASSERT_TRUE(record.begin_session(*record.session));
  EXPECT_EQ(record.scope_epoch, local.scope_epoch + 2) << "it is still the same account";
}

TEST(AuthRecord, TakesASessionOfTheServiceOnlyInItsForm) {
  const std::string account = "00000000-0000-4000-8000-00000000000a", token(43, 'a');
  // Leaves out the closing brace, so that a row can add a further key before it.
  const auto text = [](std::string_view id, std::string_view access, std::string_view expires) {
    return R"({"accountId":")" + std::string(id) + R"(","accessToken":")" + std::string(access) +
           R"(","refreshToken":")" + std::string(43, '-') + R"(","expiresAt":")" +
           std::string(expires) + "\"";
  };
  const std::string good = text(account, token, "2027-01-01T00:00:00Z");
  // A token has exactly 43 characters, and "-" is allowed where "+" is not. The fifth row swaps
  // one character for "+" and keeps the length, so only the alphabet is at fault. The id must be
  // in lower case and the time must end in Z.
  const struct {
    std::string text;
    bool is_session;
  } cases[] = {
      {good + "}\n", true},
      {good + R"(,"more":""})", false},
      {text("00000000-0000-4000-8000-00000000000A", token, "2027-01-01T00:00:00Z") + "}", false},
      {text(account, token + "a", "2027-01-01T00:00:00Z") + "}", false},
      {text(account, token.substr(1) + "+", "2027-01-01T00:00:00Z") + "}", false},
      {text(account, token, "2027-01-01T00:00:00+02:00") + "}", false},
      {text(account, token, "soon") + "}", false}};
  // The first row also shows that a line break after the object does no harm.
  for (const auto& [json, is_session] : cases) {
    EXPECT_EQ(read_session(base::as_bytes(json)).has_value(), is_session) << json;
  }
}

}  // namespace
}  // namespace quillvox::profile
