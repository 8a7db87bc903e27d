/*
 * Checks three functions that judge input from outside: refusal_of turns a service's answer into a
 * refusal, read_link accepts or rejects a sign-in link, and read_service reads the origin and
 * certificate from a deployment file. Each test runs a list of cases through one of them. Many of
 * the rejected inputs are a valid one with a small change, for which kId and kAuthority supply the
 * valid parts.
 */
#include "service/account/account.h"

#include <gtest/gtest.h>

#include <fstream>

#include "support/temporary_folder.h"

namespace quillvox::account {
namespace {

const std::string kId = "00000000-0000-4000-8000-00000000000a";
// A certificate in DER.
const std::string kAuthority =
    "MIIBljCCAT2gAwIBAgIUEcnaw6t64z9AfXLOrpmMA6sWlVUwCgYIKoZIzj0EAwIwGTEXMBUGA1UEAwwOdGVzdCBh"
    "dXRob3JpdHkwHhcNMjcwMTAxMTcyMTA0WhcNMjcwMTMxMTcyMTA0WjAZMRcwFQYDVQQDDA50ZXN0IGF1dGhvcml0"
    "eTBZMBMGByqGSM49AgEGCCqGSM49AwEHA0IABEh0M98bTewSLNZLHbIjVxOY+oeKSaI8fmlr4rIrSVCchJHU+QKG"
    "sU5ckFR/lsXlmzQDshvEDR9HKPT4rWK7ABWjYzBhMB0GA1UdDgQWBBRXzMKzHEEB85+HWG1yZu1q06n3pzAfBgNV"
    "HSMEGDAWgBRXzMKzHEEB85+HWG1yZu1q06n3pzAPBgNVHRMBAf8EBTADAQH/MA4GA1UdDwEB/wQEAwIBBjAKBggq"
    "hkjOPQQDAgNHADBEAiBKmhRW0/VZ5V0B/A5SBnkgvQ8DdUxKpf697KrwktgfpwIgJaIKaVn+NBXFtf67rGG5dcbZ"
    "Gv5zVsMiWpKpahAZHpg=";

TEST(Refusals, AreWhatStatusAndBodySayTogether) {
  const auto body = [](const std::string& error) {
    return R"({"requestId":")" + kId + R"(","more":1,"error":{)" + error + "}}";
  };
  const auto code = [&](const std::string& text) {
    return body(R"("message":"","code":")" + text + '"');
  };
  // Body and header can both name a wait, and the longer one counts: 20 with a header of 60 gives
  // 60, with a header of 5 it stays 20. If the body can't be read, the header decides alone, so
  // "busy" with 5 gives 5.
  const std::string limited = body(R"("code":"rate_limited","retryAfterSeconds":20)");
  // A code counts only with a status that fits it: access_denied is AccessDenied with 403 but
  // Unavailable with 401 or 200. The request id must have its form too, so "1" spoils an otherwise
  // good body.
  const struct {
    long status;
    std::string body;
    std::string retry_after;
    Refused refusal;
  } cases[] = {
      {400, code("malformed"), "", Refused::Malformed},
      {401, code("session_required"), "", Refused::SessionRequired},
      {401, code("access_denied"), "", Refused::Unavailable},
      {403, code("access_denied"), "", Refused::AccessDenied},
      {404, code("not_found"), "", Refused::ChallengeExpired},
      {410, code("challenge_expired"), "", Refused::ChallengeExpired},
      {500, code("malformed"), "", Refused::Unavailable},
      {200, code("access_denied"), "", Refused::Unavailable},
      {403, R"({"requestId":"1","error":{"code":"access_denied"}})", "", Refused::Unavailable},
      {403, "<p>no</p>", "", Refused::Unavailable},
      {429, limited, "", {Refused::RateLimited, 20}},
      {429, limited, "60", {Refused::RateLimited, 60}},
      {429, limited, "5", {Refused::RateLimited, 20}},
      {429, "busy", "5", {Refused::RateLimited, 5}},
      {429, code("rate_limited"), "", Refused::Unavailable},
      {503, "", "7", {Refused::RateLimited, 7}},
      {503, "", "", Refused::Unavailable},
      {403, code("access_denied"), "7", Refused::AccessDenied}};
  for (const auto& each : cases) {
    network::Answer answer;
    answer.status = each.status;
    answer.body = base::secret_copy(base::as_bytes(each.body));
    // An empty string in the table means no header at all.
    if (!each.retry_after.empty()) answer.fields = {{"Retry-After", each.retry_after}};
    EXPECT_EQ(refusal_of(answer), each.refusal) << each.status << each.body << each.retry_after;
  }
}

TEST(SignInLinks, HaveOneForm) {
  const std::string start = "local.quillvox.desktop://auth/complete?", token(43, 'a');
  const std::string id = "challenge=" + kId, grant = "grant=" + token, state = "state=" + token;
  const std::string link = start + id + "&" + grant + "&" + state;
  EXPECT_TRUE(read_link(link));
  EXPECT_TRUE(read_link(start + state + "&" + id + "&" + grant));
  // Each field must be there once, and nothing else. One "a" more makes the state 44 characters
  // long, where 43 are accepted. The 36 letters "A" have the length of a UUID but not its hyphens.
  for (const std::string& other :
       {std::string(), start, link + "&", link + "&more=", link + "&" + id,
        start + id + "&" + grant, start + id + "&&" + grant + "&" + state, link + "a",
        link.substr(1), "other" + link,
        start + "challenge=" + std::string(36, 'A') + "&" + grant + "&" + state,
        link + std::string(400, 'a')}) {
    EXPECT_FALSE(read_link(other)) << other;
  }
}

TEST(TheService, IsTheOneOfTheDeployment) {
  const test::TemporaryFolder folder;
  const std::filesystem::path file = folder / "deployment.json";
  // A port may be named unless it is the 443 that https implies. Cutting four characters off the
  // Base64 text removes exactly three bytes, so it still decodes but no longer begins as a
  // certificate does.
  const struct {
    std::string origin, authority;
    bool is_usable;
  } cases[] = {{"https://192.0.2.1:18443", kAuthority, true},
               {"https://service.example", kAuthority, true},
               {"https://service.example/", kAuthority, false},
               {"https://service.example:443", kAuthority, false},
               {"https://Service.example", kAuthority, false},
               {"https://me@service.example", kAuthority, false},
               {"http://service.example", kAuthority, false},
               {"https://service.example", kAuthority.substr(4), false},
               {"https://service.example", "", false}};
  for (const auto& [origin, der, is_usable] : cases) {
    // The temporary stream closes at the end of the statement, so the text is in the file before
    // read_service opens it. Opening it again truncates what the case before left.
    std::ofstream(file) << R"({"product-pack":{},"access-service":{"profileOrigin":"","origin":")"
                        << origin << R"(","caDer":")" << der << "\"}}";
    EXPECT_EQ(read_service(file).has_value(), is_usable) << origin << ' ' << der.size();
  }
  std::ofstream(file) << "{}";
  EXPECT_FALSE(read_service(file));
  EXPECT_FALSE(read_service(folder / "nothing"));
}

}  // namespace
}  // namespace quillvox::account
