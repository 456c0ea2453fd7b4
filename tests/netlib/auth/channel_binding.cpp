#include "netlib/auth/channel_binding.h"

#include <doctest/doctest.h>

#include "netlib/asn1/der_writer.h"
#include "netlib/auth/damaged.h"
#include "netlib/crypto/one_shot.h"

using namespace tarn;
using pki::DerTag;
using pki::DerWriter;

namespace {

// As much of one as counts here.
String Certificate(const char* algorithm, const char* pss_hash) {
  DerWriter writer;
  writer.Sequence([&] {
    writer.Sequence([] {});
    writer.Sequence([&] {
      writer.AppendOid(algorithm);
      if (pss_hash != nullptr)
        writer.Sequence([&] {
          writer.Constructed(DerTag::Explicit(0),
                             [&] { writer.Sequence([&] { writer.AppendOid(pss_hash); }); });
        });
    });
    writer.AppendBitString(BytesOf("signature"));
  });
  String der;
  REQUIRE(writer.AssignTo(der) == 0);
  return der;
}

}  // namespace

TEST_CASE("a connection is named by its certificate, hashed as that was signed") {
  struct {
    const char* algorithm;
    const char* pss_hash;
    const char* hash;
  } cases[] = {
      {"1.2.840.113549.1.1.12", nullptr, "SHA384"},
      {"1.2.840.10045.4.3.2", nullptr, "SHA256"},
      {"1.2.840.113549.1.1.4", nullptr, "SHA256"},  // MD5
      {"1.2.840.113549.1.1.5", nullptr, "SHA256"},  // SHA-1
      {"1.2.840.113549.1.1.10", "2.16.840.1.101.3.4.2.3", "SHA512"},
      {"1.3.101.112", nullptr, "SHA256"},  // Ed25519
  };
  for (auto& c : cases) {
    CAPTURE(c.algorithm);
    const String certificate = Certificate(c.algorithm, c.pss_hash);
    String hash;
    std::string binding;
    REQUIRE(crypto::HashBufferByName(certificate, c.hash, hash) == 0);
    REQUIRE(TlsServerEndPointBinding(certificate, &binding) == 0);
    CHECK(binding == "tls-server-end-point:" + std::string(hash.View()));
  }
  test::ForEachDamaged(Certificate(cases[4].algorithm, cases[4].pss_hash), [](ByteView damaged) {
    std::string binding;
    (void)TlsServerEndPointBinding(damaged, &binding);
  });
}
