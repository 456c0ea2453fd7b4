/*
 * Tests finite-field Diffie-Hellman and the key exchange on curves, from the choice of a group to
 * the shared secret. Primes are compared with those libcrypto has under the same names. The
 * exchanges play both client and server, passing only public values between them, and must end in
 * equal secrets or in matching points. The rest covers refused groups, refused public values and a
 * lack of random bytes.
 */
#include <doctest/doctest.h>
#include <openssl/bn.h>

#include "netlib/base/errors.h"
#include "netlib/crypto/errors.h"
#include "netlib/pubkey/dh/dh_groups.h"
#include "netlib/pubkey/dh/dh_key.h"
#include "netlib/pubkey/errors.h"
#include "netlib/pubkey/libcrypto_keys.h"
#include "platform/system/random.h"

using namespace tarn;
using namespace tarn::pubkey;

namespace {

// BN_bn2bin writes big-endian bytes without a sign, and BN_num_bytes gives the exact size of the
// buffer it needs.
BigInteger FromLibcrypto(const BIGNUM* number) {
  std::vector<uint8_t> bytes(static_cast<size_t>(BN_num_bytes(number)));
  BN_bn2bin(number, bytes.data());
  return BigInteger::FromBytes(bytes);
}

// The prime is read out of a key that libcrypto generates in the named group.
BigInteger LibcryptoGroup(const char* name) {
  Libcrypto<EVP_PKEY_CTX> context(EVP_PKEY_CTX_new_from_name(nullptr, "DH", nullptr));
  REQUIRE(EVP_PKEY_keygen_init(context.get()) == 1);
  OSSL_PARAM params[] = {OSSL_PARAM_construct_utf8_string("group", const_cast<char*>(name), 0),
                         OSSL_PARAM_construct_end()};
  REQUIRE(EVP_PKEY_CTX_set_params(context.get(), params) == 1);
  EVP_PKEY* made = nullptr;
  REQUIRE(EVP_PKEY_generate(context.get(), &made) == 1);
  Libcrypto<EVP_PKEY> key(made);
  // A null pointer makes the call allocate the number, which then belongs to the caller; the
  // wrapper below frees it.
  BIGNUM* p = nullptr;
  REQUIRE(EVP_PKEY_get_bn_param(key.get(), "p", &p) == 1);
  return FromLibcrypto(Libcrypto<BIGNUM>(p).get());
}

}  // namespace

TEST_CASE("the groups are those of the RFCs") {
  // With named set, a size of 0 gives the group of 2048 bits.
  struct {
    int bits;
    bool named;
    const char* name;
  } cases[] = {
      {1536, false, "modp_1536"}, {2048, false, "modp_2048"}, {3072, false, "modp_3072"},
      {4096, false, "modp_4096"}, {6144, false, "modp_6144"}, {8192, false, "modp_8192"},
      {0, true, "ffdhe2048"},     {3072, true, "ffdhe3072"},  {4096, true, "ffdhe4096"},
      {6144, true, "ffdhe6144"},  {8192, true, "ffdhe8192"},
  };
  for (auto& c : cases) {
    CAPTURE(c.name);
    CHECK(DhGroupPrime(c.bits, c.named) == LibcryptoGroup(c.name));
  }
  const Libcrypto<BIGNUM> oakley(BN_get_rfc2409_prime_1024(nullptr));
  // 3000 is none of the sizes on offer, and the prime returned for it is the one of 1024 bits.
  CHECK(DhGroupPrime(3000, false) == FromLibcrypto(oakley.get()));
  CHECK(DhExportPrime().GetBitLength() == 512);
  CHECK(DhGroupBits(TlsNamedGroup::kFfdhe3072) == 3072);
  CHECK(DhGroupBits(30) == -1);
}

TEST_CASE("both sides compute one secret, also in a group that only the peer knows") {
  const BigInteger groups[] = {DhGroupPrime(1024, false), DhExportPrime()};
  for (const BigInteger& p : groups) {
    DhKey client, server;
    for (DhKey* side : {&client, &server}) {
      side->p = p;
      side->g = kDhGenerator;
      REQUIRE(side->GenerateEphemeral() == 0);
      CHECK(side->bits == p.GetBitLength());
    }
    // Each side combines the other's public value with its own private x, and g^(xy) comes out the
    // same both ways.
    REQUIRE(DhComputeSharedSecretCng(server.own_public, client.x, p, client.z) == 0);
    REQUIRE(DhComputeSharedSecretCng(client.own_public, server.x, p, server.z) == 0);
    CHECK(client.z == server.z);
    // Equal secrets alone would also pass if both were 0 or 1.
    CHECK(client.z > 1);
  }
}

TEST_CASE("an exchange on a curve keeps the peer's point, or refuses what is none") {
  for (int curve_id : {EcCurveId::kSecp521r1, EcCurveId::kX25519}) {
    CAPTURE(curve_id);
    DhKey server, client;
    // An encoded point doesn't name its curve, so the client has to know the curve before it gets
    // the point.
    server.own_key.curve_id = client.peer_key.curve_id = curve_id;
    REQUIRE(TlsPrepareEcdheKey(server) == 0);
    String point = server.own_key.encoded_public_key;
    // Where the server's key has no encoded form yet, the point is encoded here.
    if (point.IsEmpty()) REQUIRE(server.own_key.GetEncodedPoint(false, point) == 0);
    client.is_ecdh = true;
    REQUIRE(client.SetPeerPublic(point) == 0);
    CHECK(client.bits == server.bits);
    CHECK(client.peer_key.x == server.own_key.x);
    REQUIRE(client.GenerateEphemeral() == 0);
    CHECK(client.own_key.curve_id == curve_id);
    // An X25519 public key is plain bytes without a leading form byte, so there is none to spoil.
    if (curve_id == EcCurveId::kX25519) continue;
    // A point starts with 4 if uncompressed and with 2 or 3 if compressed; 5 stands for no form.
    point.Bytes()[0] = 5;
    CHECK(client.SetPeerPublic(point) == PubkeyError::kEcInvalidKey);
  }
}

TEST_CASE("a group is chosen by TLS's number or by its exact size") {
  // Without a TLS number only an exact size counts: 1536 is kept, while 1600 gets 1024 bits. The
  // third flag leads to the 512-bit group even when 2048 is asked for. An unknown TLS number is
  // refused, but it stays recorded in named_group with bits at 0.
  struct {
    DhGroupChoice choice;
    int error, bits, named_group;
  } cases[] = {
      {{TlsNamedGroup::kFfdhe3072, true}, 0, 3072, TlsNamedGroup::kFfdhe3072},
      {{1536, false}, 0, 1536, 0},
      {{1600, false}, 0, 1024, 0},
      {{2048, false, true}, 0, 512, 0},
      {{30, true}, Error::kRefused, 0, 30},
  };
  for (auto& c : cases) {
    CAPTURE(c.choice.number_or_bits);
    DhKey exchange;
    CHECK(TlsPrepareEphemeralKey(exchange, c.choice) == c.error);
    CHECK(exchange.bits == c.bits);
    CHECK(exchange.named_group == c.named_group);
  }
}

TEST_CASE("public values that give the secret away are refused") {
  const BigInteger p = DhExportPrime();
  // Powers of 0, 1 and p - 1 take at most two values: with x = 3, p - 1 gives p - 1 again. p and p
  // + 2 lie outside the range of public values. On refusal z must keep its 5.
  for (const BigInteger& peer : {BigInteger(0), BigInteger(1), p.Sub(1), p, p.Add(2)}) {
    BigInteger z = 5;
    CHECK(DhComputeSharedSecretCng(peer, 3, p, z) == PubkeyError::kEcNoPublicKey);
    CHECK(z == 5);
  }
  DhKey huge;
  // The size alone must get this group refused, before any power with such a modulus is computed.
  huge.p = BigInteger::PowerOfTwo(500'000).Sub(1);
  huge.g = 2;
  CHECK(huge.GenerateEphemeral() == PubkeyError::kDhGroupRefused);
  platform::ScriptedRandom nothing({});
  DhKey unlucky;
  unlucky.p = p;
  unlucky.g = 2;
  CHECK(unlucky.GenerateEphemeral() == crypto::CryptoError::kNotOnPlatform);
  // A failed generation must not leave a public value behind that could be sent.
  CHECK(unlucky.own_public == 0);
}
