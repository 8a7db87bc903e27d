/*
 * Signs a small index of a pack with a fresh key and checks that the parser accepts it as it is
 * and refuses it after each of many single changes. The changes come in two tables. Those of the
 * first are made before signing, so the signature is right and the content or the publisher's data
 * must give the fault away. Those of the second touch the finished text or the key that it is
 * checked against.
 */
#include "speech/pack/pack_index.h"

#include <gtest/gtest.h>
#include <sodium.h>

#include <functional>

#include "base/encoding.h"

namespace quillvox::pack {
namespace {

// One valid index, changed in one place a row.
TEST(PackIndex, RefusesEachFault) {
  base::Bytes open(crypto_sign_PUBLICKEYBYTES), secret(crypto_sign_SECRETKEYBYTES);
  crypto_sign_keypair(open.data(), secret.data());
  struct Document {
    Pack pack;
    Publisher publisher;
    std::string text;  // after signing
  };
  const std::string digest(64, 'a');
  Document valid;
  // The total has to be the sum of the sizes, 5 + 7 + 1 = 13, and each file names a licence that
  // is itself among the files.
  valid.pack = {.pack_id = "p",
                .revision = 3,
                .min_app_version = "0.12.16",
                .files = {{"licenses/NOTICE.TXT", 5, digest, "licenses/NOTICE.TXT", "n"},
                          {"models/a.bin", 7, digest, "licenses/NOTICE.TXT", "a"},
                          {"models/v", 1, digest, "licenses/NOTICE.TXT", "v"}},
                .total_bytes = 13};
  valid.publisher = {.distribution_origins = {},
                     .kid = "k",
                     .pack_id = "p",
                     .public_key = base::to_base64url(open),
                     .roles = {}};
  valid.publisher.roles.asr = "models/a.bin";
  valid.publisher.roles.vad = "models/v";
  valid.publisher.roles.model_id = "m";

  constexpr auto kIntegrity = PreparationError::Integrity,
                 kUnprovisioned = PreparationError::Unprovisioned;
  // Signs only the pack, under the fixed key name k. The publisher is not part of the text, so a
  // change to it after signing sets the two at odds.
  auto sign = [&](Document& d) { d.text = sign_pack_index(d.pack, "k", secret); };
  auto parse = [](const Document& d) {
    return parse_pack_index(base::as_bytes(d.text), d.publisher, "0.12.16");
  };
  // A size of 0 leaves the total right and the blob's name is a new one, so the path is the only
  // thing wrong with the added file.
  auto add = [&](Pack& pack, const std::string& path) {
    pack.files.push_back({path, 0, digest, "licenses/NOTICE.TXT", "x"});
  };

  // Without proof that the unchanged index is accepted, the refusals below would say nothing.
  Document as_it_is = valid;
  sign(as_it_is);
  ASSERT_TRUE(parse(as_it_is));
  EXPECT_EQ((*parse(as_it_is))->pack.revision, 3u);

  struct Case {
    const char* name;
    std::function<void(Document&)> change;
    // Roles that contradict each other in the publisher's own data are Unprovisioned; a role whose
    // file the index lacks remains a matter of Integrity.
    PreparationError failure = kIntegrity;
  };
  const Case before_signing[] = {
      {"version", [](auto& d) { d.pack.v = 2; }},
      {"platform", [](auto& d) { d.pack.platform = "Linux-x64"; }},
      {"another pack", [](auto& d) { d.pack.pack_id = "q"; }},
      {"a newer program", [](auto& d) { d.pack.min_app_version = "0.12.17"; }},
      {"no version", [](auto& d) { d.pack.min_app_version = "0.12"; }},
      {"total", [](auto& d) { d.pack.total_bytes = 12; }},
      {"overflow", [](auto& d) { d.pack.files[1].size = -1; }},
      {"no notices",
       [](auto& d) { d.pack.files[0].path = d.pack.files[0].license_path = "licenses/other"; }},
      {"licence elsewhere", [](auto& d) { d.pack.files[1].license_path = "models/a.bin"; }},
      {"licence in other case",
       [](auto& d) { d.pack.files[1].license_path = "licenses/notice.txt"; }},
      {"upper-case digest", [](auto& d) { d.pack.files[1].sha256[0] = 'A'; }},
      {"same blob", [](auto& d) { d.pack.files[1].blob_id = "n"; }},
      {"same path", [&](auto& d) { add(d.pack, "Models/a.bin"); }},
      {"file as folder", [&](auto& d) { add(d.pack, "models/a.bin/b"); }},
      {"folder as file", [&](auto& d) { add(d.pack, "models"); }},
      {"way out", [&](auto& d) { add(d.pack, "../x"); }},
      {"absolute", [&](auto& d) { add(d.pack, "/x"); }},
      {"hidden", [&](auto& d) { add(d.pack, "a/.x"); }},
      {"device", [&](auto& d) { add(d.pack, "a/Lpt1.txt"); }},
      {"no model", [](auto& d) { d.publisher.roles.asr = "models/b.bin"; }},
      {"two roles for one file", [](auto& d) { d.publisher.roles.vad = "Models/A.bin"; },
       kUnprovisioned},
      {"half an editor", [](auto& d) { d.publisher.roles.editor_model = "models/e"; },
       kUnprovisioned},
  };
  for (const Case& row : before_signing) {
    // A copy for each row keeps the faults from adding up, and signing after the change keeps the
    // signature from being the reason.
    Document document = valid;
    row.change(document);
    sign(document);
    auto index = parse(document);
    ASSERT_FALSE(index) << row.name;
    EXPECT_EQ(index.error(), row.failure) << row.name;
  }

  // These are not signed again. Further key, padding and the text at the end leave the signed
  // content as it was, so the form of the text must be checked strictly, too. The spaces of the
  // last row would be harmless in JSON, which leaves the length as the reason to refuse.
  const Case after_signing[] = {
      {"another key", [](auto& d) { d.publisher.public_key[0] ^= 1; }},
      {"another key's name", [](auto& d) { d.publisher.kid = "l"; }},
      {"changed payload", [](auto& d) { d.text[d.text.find("payload") + 20] ^= 1; }},
      {"padding", [](auto& d) { d.text.insert(d.text.size() - 2, "=="); }},
      {"further key", [](auto& d) { d.text.insert(1, "\"x\":1,"); }},
      {"text after the end", [](auto& d) { d.text += "x"; }},
      {"too long", [](auto& d) { d.text += std::string(kIndexLimit, ' '); }},
  };
  for (const Case& row : after_signing) {
    Document document = as_it_is;
    row.change(document);
    EXPECT_FALSE(parse(document)) << row.name;
  }
}

}  // namespace
}  // namespace quillvox::pack
