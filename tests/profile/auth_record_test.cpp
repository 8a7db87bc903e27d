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

Pending challenge(std::int64_t started = 1000) {
  return {"", SecretText("v"), "a…@b…", SecretText("s"), started, started + 600'000, started};
}

TEST(AuthRecordText, HasOneForm) {
  EXPECT_EQ(written({}),
            R"({"generation":0,"scope_epoch":0,"attempt":0,"pending":null,"issued":0,)"
            R"("begin_fence":0,"opening":null,"session":null,"completed_challenge_id":null,)"
            R"("requires_login":false,"email_hint":null,"rotation_id":null,"guest_secret":null,)"
            R"("guest_account":null,"guest_claimed":false,"guest_claim_recovery":false,)"
            R"("service_retry_at":0})");
  AuthRecord full;
  full.generation = kHighest;
  full.pending = challenge(-1);
  full.opening = Opening{4, challenge()};
  full.session = Session{base::Uuid::random(), SecretText("a\"b"), SecretText("r"), "2027"};
  full.guest_secret = SecretText("secret");
  full.guest_account = full.session->account_id;
  full.completed_challenge_id = base::Uuid::random();
  EXPECT_EQ(read(written(full)), full);
  EXPECT_NE(written(full).find(R"("opening":[4,{"id":"","verifier":"v",)"), std::string::npos);
}

TEST(AuthRecordText, ReadsOnlyWhatItKnows) {
  const std::string_view kPending =
      R"({"id":"","verifier":"","state":"","started":-1,"expires":0,"resend":0,"extra":1})";
  struct Case {
    std::string text;
    bool readable;
  };
  const std::string start = R"({"generation":1,"attempt":1,"requires_login":false)";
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
  auto is_pending = [](base::Sqlite&, AuthRecord& record) { return record.pending.has_value(); };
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
  clock.advance(std::chrono::minutes(10));
  EXPECT_EQ(store->change(is_pending), false);
  EXPECT_NE(sealed(), before);
}

class GuestSession : public testing::Test {
 protected:
  std::expected<Identity, Refused> finish(const GuestTicket& ticket) {
    return guest_session_finish(record, install, ticket, session);
  }
  bool is_wanted() {
    auto ticket = guest_session_begin(record, install);
    EXPECT_TRUE(ticket);
    return ticket && *ticket;
  }
  AuthRecord record;
  const base::Uuid install = base::Uuid::random();
  const Session session{base::Uuid::random(), SecretText("a"), SecretText("r"), ""};
};

TEST_F(GuestSession, OnlyTheLatestRequestCounts) {
  record.attempt = 5;
  record.issued = 3;
  auto first = guest_session_begin(record, install);
  auto second = guest_session_begin(record, install);
  ASSERT_TRUE(first && *first && second && *second);
  EXPECT_EQ((*second)->attempt, 7u);
  EXPECT_EQ((*second)->secret, (*first)->secret);
  EXPECT_EQ(finish(**first).error(), Refused::Superseded);
  EXPECT_EQ(finish(**second), (Identity{session.account_id, install, 1}));
  EXPECT_EQ(record.attempt, 8u);
  EXPECT_EQ(finish(**second).error(), Refused::Superseded);
  // A guest whose session holds needs no other.
  EXPECT_FALSE(is_wanted());
}

TEST_F(GuestSession, StaysTheSameAccount) {
  auto ticket = guest_session_begin(record, install);
  record.guest_account = base::Uuid::random();
  EXPECT_EQ(finish(**ticket).error(), Refused::CoordinationRequired);
  record.guest_secret.reset();
  EXPECT_EQ(guest_session_begin(record, install).error(), Refused::Storage);
}

TEST_F(GuestSession, KeepsAwayFromUsers) {
  struct Case {
    const char* name;
    void (*change)(AuthRecord&);
  };
  for (auto [name, change] :
       {Case{"claimed", [](AuthRecord& r) { r.guest_claimed = true; }},
        Case{"signed out by the service", [](AuthRecord& r) { r.requires_login = true; }},
        Case{"signed in", [](AuthRecord& r) { r.session = Session{}; }},
        Case{"signing in", [](AuthRecord& r) { r.pending = challenge(); }},
        Case{"about to", [](AuthRecord& r) {
               r.opening = Opening{1, challenge()};
             }}}) {
    record = {};
    auto ticket = guest_session_begin(record, install);
    change(record);
    EXPECT_FALSE(is_wanted()) << name;
    EXPECT_EQ(finish(**ticket).error(), Refused::Superseded) << name;
  }
  EXPECT_EQ(guest_session_begin(record, install, Identity{}).error(), Refused::Superseded);
}

}  // namespace
}  // namespace quillvox::profile
