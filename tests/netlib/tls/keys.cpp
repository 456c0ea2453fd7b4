/*
 * Checks the derivation of TLS keys without any connection. Connection states are filled by hand
 * with fixed randoms, and the results are held against libcrypto's own function, expected lengths
 * or published values. Where a key block is wanted, the master secret has to be computed into the
 * state first, as the block is derived from it.
 */
#include <doctest/doctest.h>
#include <openssl/core_names.h>
#include <openssl/kdf.h>
#include <openssl/params.h>

#include "netlib/base/text/hex.h"
#include "netlib/crypto/algorithm_ids.h"
#include "netlib/tls/keys/key_schedule.h"
#include "netlib/tls/keys/prf.h"

using namespace tarn;
using namespace tarn::tls;
using crypto::AlgorithmId;

namespace {

// Gives repeatable bytes that differ from each other: Bytes(3, 5) is 5, 12, 19. Values wrap at
// 256, and since 7 is odd none comes back within 256 bytes.
String Bytes(int count, int first) {
  String bytes;
  for (int i = 0; i < count; ++i) REQUIRE(bytes.AppendRepeated(1, static_cast<char>(first + 7 * i)) == 0);
  return bytes;
}

// What libcrypto's TLS1-PRF makes of the same.
std::string ExpectedPrf(const char* digest, ByteView secret, ByteView seed, size_t length) {
  EVP_KDF* kdf = EVP_KDF_fetch(nullptr, "TLS1-PRF", nullptr);
  EVP_KDF_CTX* context = EVP_KDF_CTX_new(kdf);
  OSSL_PARAM parameters[] = {
      OSSL_PARAM_construct_utf8_string(OSSL_KDF_PARAM_DIGEST, const_cast<char*>(digest), 0),
      OSSL_PARAM_construct_octet_string(OSSL_KDF_PARAM_SECRET, const_cast<uint8_t*>(secret.data()),
                                        secret.size()),
      OSSL_PARAM_construct_octet_string(OSSL_KDF_PARAM_SEED, const_cast<uint8_t*>(seed.data()), seed.size()),
      OSSL_PARAM_construct_end()};
  std::vector<uint8_t> out(length);
  CHECK(EVP_KDF_derive(context, out.data(), out.size(), parameters) == 1);
  EVP_KDF_CTX_free(context);
  EVP_KDF_free(kdf);
  return HexText(out);
}

// The two randoms start at different values, so mixing up client and server would change the
// result.
TlsConnectionState StateOf(int suite, int version) {
  TlsConnectionState state;
  state.version = version;
  state.suite = TlsFindSuite(suite);
  state.client_random = Bytes(32, 1);
  state.server_random = Bytes(32, 99);
  return state;
}

}  // namespace

TEST_CASE("the pseudo-random functions up to TLS 1.2 are libcrypto's") {
  struct {
    int suite, version;
    const char* digest;
  } cases[] = {
      {0x002F, TlsVersion::kTls10, "MD5-SHA1"},
      {0xC030, TlsVersion::kTls11, "MD5-SHA1"},
      {0x002F, TlsVersion::kTls12, "SHA256"},
      {0xC030, TlsVersion::kTls12, "SHA384"},
  };
  for (auto& c : cases)
    for (int secret_length : {47, 48}) {
      CAPTURE(c.suite);
      CAPTURE(c.version);
      const String secret = Bytes(secret_length, 5), seed = Bytes(64, 3);
      // libcrypto's function knows no label of its own, so the label goes in front of the seed,
      // while TlsPrf gets the two apart.
      String labelled, out;
      REQUIRE(labelled.Append("key expansion") == 0);
      REQUIRE(labelled.AppendBytes(seed) == 0);
      REQUIRE(TlsPrf(StateOf(c.suite, c.version), secret, "key expansion", seed, 100, out) == 0);
      CHECK(HexText(out) == ExpectedPrf(c.digest, secret, labelled, 100));
    }
}

TEST_CASE("the key block is cut by suite") {
  struct {
    int suite, version;
    // An AEAD suite such as 0xC02F needs no MAC key, but a fixed part of the nonce, 4 bytes here.
    // 0x003C is the opposite, with 32 bytes of MAC key for SHA-256 and no fixed part.
    int key, mac_key, iv, fixed_iv;
  } cases[] = {
      {0xC02F, TlsVersion::kTls12, 16, 0, 0, 4},  {0x003C, TlsVersion::kTls12, 16, 32, 16, 0},
      {0x0005, TlsVersion::kTls10, 16, 20, 8, 0}, {0x000A, TlsVersion::kTls10, 24, 20, 8, 0},
      {0x0008, TlsVersion::kTls10, 8, 20, 8, 0},  // an export suite's key is stretched
  };
  for (auto& c : cases) {
    CAPTURE(c.suite);
    TlsConnectionState state = StateOf(c.suite, c.version);
    REQUIRE(TlsComputeMasterSecret(state, Bytes(48, 8), {}) == 0);
    TlsRecordKeys client, server;
    REQUIRE(TlsDeriveKeyBlock(state, &client, &server) == 0);
    for (const TlsRecordKeys* keys : {&client, &server}) {
      CHECK(keys->key.Length() == c.key);
      CHECK(keys->mac_key.Length() == c.mac_key);
      CHECK(keys->iv.Length() == c.iv);
      CHECK(keys->fixed_iv.Length() == c.fixed_iv);
    }
    // Equal lengths alone would also pass if both directions had been given the same piece of the
    // block.
    CHECK(HexText(client.key) != HexText(server.key));
  }
}

TEST_CASE("the extended master secret depends on the messages, the plain one on the randoms") {
  for (bool is_extended : {false, true}) {
    CAPTURE(is_extended);
    // Only the client's random and the messages vary between calls; the premaster secret stays the
    // same, so a difference can come from nothing else.
    const auto secret_of = [&](int random, int messages) {
      TlsConnectionState state = StateOf(0xC02F, TlsVersion::kTls12);
      state.has_extended_master_secret = is_extended;
      state.client_random = Bytes(32, random);
      REQUIRE(TlsComputeMasterSecret(state, Bytes(48, 8), Bytes(100, messages)) == 0);
      return HexText(state.master_secret);
    };
    // With the extension another random changes nothing and other messages do; without it the two
    // swap roles, hence the opposite comparisons.
    CHECK((secret_of(1, 1) == secret_of(2, 1)) == is_extended);
    CHECK((secret_of(1, 1) == secret_of(1, 2)) != is_extended);
  }
}

TEST_CASE("the extraction of HKDF gives the published values") {  // RFC 5869, A
  struct {
    int hmac_id;
    std::string key, salt, expected;
  } cases[] = {
      {AlgorithmId::kHmacSha256, "0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b", "000102030405060708090a0b0c",
       "077709362c2e32df0ddc3f0dc47bba6390b6c73bb50f9c3122ec844ad7c2b3e5"},
      {AlgorithmId::kHmacSha256, "0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b", "",
       "19ef24a32c717b167f33a91d6f648bdf96596776afdb6377ac434c1c293ccb04"},
      {AlgorithmId::kHmacSha1, "0b0b0b0b0b0b0b0b0b0b0b", "000102030405060708090a0b0c",
       "9b6c18c432a7bf8f0e71c8eb88f4b30baa2ba243"},
  };
  for (auto& c : cases) {
    String key, salt, out;
    REQUIRE(BytesAppendFromHex(key, c.key.c_str()) == 0);
    REQUIRE(BytesAppendFromHex(salt, c.salt.c_str()) == 0);
    // The salt goes ahead of the key, as it is the HMAC's key here and the input key is its
    // message.
    REQUIRE(HkdfExtract(c.hmac_id, salt, key, out) == 0);
    CHECK(HexText(out) == c.expected);
  }
}
