/*
 * Checks two parts of sharing without a network. refusal_in() is given hand-made answers and has
 * to name the refusal from the route, the status, the body and the cache header together. A Gate
 * is opened, barred and opened again to show when a consent counts.
 */
#include <gtest/gtest.h>

#include "service/sharing/permission.h"
#include "service/sharing/requests.h"

namespace quillvox::sharing {
namespace {

TEST(WhatTheServiceRefuses, IsWhatStatusAndCodeSayTogether) {
  constexpr Route kText{"/v1/corpus/submit", Route::Dictations}, kCheck{"/x", Route::Checks},
      kOther{"/v1/feedback"};
  // The kind of route decides first: 403 with "{}" is DictationDenied for dictations and
  // ChecksDenied for checks. Elsewhere status and code must match, so 404 with not_found is
  // NotFound, but 404 with gone is Unavailable. A code of the wrong type isn't replaced by the one
  // beside it, as the last case shows.
  const struct {
    Route route;
    long status;
    std::string body;
    std::optional<Refusal> refusal;
    bool is_fresh = true;
  } cases[] = {{kOther, 200, "{}", {}},
               {kOther, 204, "", Refusal::Unavailable},
               {kOther, 200, "{}", Refusal::Unavailable, false},
               {kDictationsStatus, 404, "<p>no</p>", Refusal::Unsupported, false},
               {kText, 401, "", Refusal::SessionRequired},
               {kText, 403, "{}", Refusal::DictationDenied},
               {kText, 403, "no", Refusal::Unavailable},
               {kText, 404, "{}", Refusal::DictationInvalid},
               {kText, 409, R"({"error":{"code":"corpus_incomplete"}})", Refusal::Unavailable},
               {kText, 409, R"({"code":"other"})", Refusal::DictationInvalid},
               {kText, 503, "{}", Refusal::Unavailable},
               {kCheck, 422, "{}", Refusal::ChecksInvalid},
               {kCheck, 403, "{}", Refusal::ChecksDenied},
               {kCheck, 413, "{}", Refusal::Unavailable},
               {kOther, 404, R"({"error":{"code":"not_found"}})", Refusal::NotFound},
               {kOther, 404, R"({"error":{"code":"gone"}})", Refusal::Unavailable},
               {kOther, 409, R"({"code":"feedback_deleted"})", Refusal::ReportDeleted},
               {kOther, 429, R"({"error":"rate_limited"})", Refusal::RateLimited},
               {kOther, 401, R"({"error":{"code":"session_required"}})", Refusal::Unavailable},
               {kOther, 409, R"({"error":{"code":7},"code":"not_found"})", Refusal::Unavailable}};
  for (const auto& each : cases) {
    network::Answer answer;
    answer.status = each.status;
    answer.body = base::secret_copy(base::as_bytes(each.body));
    // Without this header even a 200 counts as Unavailable, though a 404 for the dictations'
    // status is still Unsupported.
    if (each.is_fresh) answer.fields = {{"Cache-Control", "no-store"}};
    EXPECT_EQ(refusal_in(each.route, answer), each.refusal)
        << each.route.path << each.status << each.body;
  }
}

// The service may just be answering that the consent stands.
TEST(AConsentThatIsTakenBack, EndsAtOnceAndForAll) {
  const Terms terms{.consent = Uuid::random()};
  Gate gate;
  gate.allow(true);
  gate.set(terms);
  const auto before = gate.now();
  ASSERT_TRUE(before);

  // The bar also reaches what was handed out before, so work in progress has to stop.
  gate.bar(true);
  EXPECT_FALSE(before->holds.may_continue());
  gate.set({});
  gate.set(terms);
  EXPECT_FALSE(gate.now());
  // The terms are cleared before the bar is lifted, and lifting it doesn't bring them back; they
  // have to be set again.
  gate.set({});
  gate.bar(false);
  EXPECT_FALSE(gate.now());

  gate.set(terms);
  EXPECT_TRUE(gate.now()) << "it was given anew";
}

}  // namespace
}  // namespace quillvox::sharing
