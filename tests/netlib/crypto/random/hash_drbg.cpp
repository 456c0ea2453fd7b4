/*
 * Compares the library's hash generator with libcrypto's by feeding both the same seed bytes. One
 * script of bytes is laid out per test: ScriptedRandom hands it to the generator under test, and
 * slices of it go to the reference through a TEST-RAND parent. Both sides must then get the same
 * calls in the same order, since each request changes the state that later output comes from. The
 * second case checks which refusal wins and that the buffer stays untouched.
 */
#include "netlib/crypto/random/hash_drbg.h"

#include <doctest/doctest.h>
#include <openssl/core_names.h>
#include <openssl/evp.h>
#include <openssl/params.h>

#include <memory>
#include <vector>

#include "netlib/base/errors.h"
#include "netlib/crypto/errors.h"
#include "platform/system/random.h"

using namespace tarn;
using namespace tarn::crypto;
using namespace tarn::platform;

namespace {

constexpr size_t kStrength = 32;
constexpr size_t kNonce = 16;

// libcrypto's Hash_DRBG, which draws its seeds from the bytes that a test gives.
class ReferenceDrbg {
 public:
  // The source is given its entropy and nonce and is instantiated first, because the DRBG draws
  // from this parent while it is being instantiated itself.
  ReferenceDrbg(const char* digest, ByteView entropy, ByteView nonce, ByteView personalisation) {
    source_ = Make("TEST-RAND", nullptr);
    SetEntropy(entropy);
    // In bits: 32 * 8 = 256. The parameter keeps a pointer to this variable, so it has to live
    // until the instantiate call returns.
    unsigned strength = kStrength * 8;
    const OSSL_PARAM source[] = {OSSL_PARAM_construct_uint(OSSL_RAND_PARAM_STRENGTH, &strength),
                                 Octets(OSSL_RAND_PARAM_TEST_NONCE, nonce), OSSL_PARAM_construct_end()};
    REQUIRE(EVP_RAND_instantiate(source_.get(), strength, 0, nullptr, 0, source));
    drbg_ = Make("HASH-DRBG", source_.get());
    const OSSL_PARAM name[] = {
        OSSL_PARAM_construct_utf8_string(OSSL_DRBG_PARAM_DIGEST, const_cast<char*>(digest), 0),
        OSSL_PARAM_construct_end()};
    REQUIRE(
        EVP_RAND_instantiate(drbg_.get(), strength, 0, personalisation.data(), personalisation.size(), name));
  }

  void Reseed(ByteView entropy, ByteView additional) {
    // Replaces the parent's entropy before the reseed pulls from it; in the other order the DRBG
    // would be reseeded from the old bytes.
    SetEntropy(entropy);
    REQUIRE(EVP_RAND_reseed(drbg_.get(), 0, nullptr, 0, additional.data(), additional.size()));
  }

  std::vector<uint8_t> Generate(size_t count, ByteView additional) {
    std::vector<uint8_t> out(count);
    REQUIRE(EVP_RAND_generate(drbg_.get(), out.data(), count, kStrength * 8, 0, additional.data(),
                              additional.size()));
    return out;
  }

 private:
  struct Free {
    void operator()(EVP_RAND_CTX* context) const { EVP_RAND_CTX_free(context); }
  };
  using Context = std::unique_ptr<EVP_RAND_CTX, Free>;

  static Context Make(const char* name, EVP_RAND_CTX* parent) {
    EVP_RAND* method = EVP_RAND_fetch(nullptr, name, nullptr);
    Context made(EVP_RAND_CTX_new(method, parent));
    // The new context holds a reference of its own to the method, so the fetched one is given back
    // here.
    EVP_RAND_free(method);
    return made;
  }
  static OSSL_PARAM Octets(const char* name, ByteView bytes) {
    return OSSL_PARAM_construct_octet_string(name, const_cast<uint8_t*>(bytes.data()), bytes.size());
  }
  void SetEntropy(ByteView entropy) {
    const OSSL_PARAM params[] = {Octets(OSSL_RAND_PARAM_TEST_ENTROPY, entropy), OSSL_PARAM_construct_end()};
    REQUIRE(EVP_RAND_CTX_set_params(source_.get(), params));
  }

  // Declared before drbg_, so that the child is freed before its parent.
  Context source_;
  Context drbg_;
};

}  // namespace

TEST_CASE("the bytes are those of SP 800-90A for the same seeds") {
  // 80 bytes: 0 to 31 seed the generator, 32 to 63 reseed it, and 64 to 79 are the nonce, which is
  // passed by hand and not drawn.
  std::vector<uint8_t> script(2 * kStrength + kNonce);
  for (size_t i = 0; i < script.size(); ++i) script[i] = static_cast<uint8_t>(i * 7 + 1);
  const ByteView seeds(script);
  const ByteView nonce = seeds.last(kNonce);
  struct {
    int hash;
    const char* name;
  } cases[] = {
      {LocalHash::kSha256, "SHA256"}, {LocalHash::kSha384, "SHA384"}, {LocalHash::kSha512, "SHA512"}};
  for (auto& c : cases) {
    CAPTURE(c.name);
    ScriptedRandom scripted(seeds);
    HashDrbg drbg;
    REQUIRE(drbg.Instantiate({.hash = c.hash, .nonce = nonce, .personalisation = BytesOf("me")}) == 0);
    ReferenceDrbg reference(c.name, seeds.first(kStrength), nonce, BytesOf("me"));
    // The state carries over from one request to the next, so a wrong update after one size also
    // shows in the sizes that follow.
    for (size_t count : {1, 100, 65536}) {
      std::vector<uint8_t> bytes(count);
      CHECK(drbg.Generate(bytes, BytesOf("more")) == 0);
      CHECK(bytes == reference.Generate(count, BytesOf("more")));
      CHECK(drbg.Generate(bytes) == 0);
      CHECK(bytes == reference.Generate(count, {}));
    }
    REQUIRE(drbg.Reseed(BytesOf("again")) == 0);
    reference.Reseed(seeds.subspan(kStrength, kStrength), BytesOf("again"));
    // One byte more than a SHA-256 digest, so that this hash needs a second block.
    std::vector<uint8_t> bytes(33);
    CHECK(drbg.Generate(bytes) == 0);
    CHECK(bytes == reference.Generate(bytes.size(), {}));
  }
}

TEST_CASE("without a seed, or for too many bytes, nothing is written") {
  // 37 bytes: Instantiate takes 32, and 5 are left for the fresh seed that prediction resistance
  // asks for.
  const std::vector<uint8_t> script(kStrength + 5);
  ScriptedRandom scripted(script);
  std::vector<uint8_t> bytes(HashDrbg::kMaxRequest + 1);
  HashDrbg drbg;
  // The request is also too long, but the missing seed is reported first.
  CHECK(drbg.Generate(bytes) == CryptoError::kNotOnPlatform);
  REQUIRE(drbg.Instantiate({.prediction_resistance = true}) == 0);
  // The length is refused before a reseed is tried, which would have failed with the other error.
  CHECK(drbg.Generate(bytes) == Error::kBadRange);
  CHECK(drbg.Generate(std::span(bytes).first(16)) == CryptoError::kNotOnPlatform);  // 5 bytes are no seed
  CHECK(bytes == std::vector<uint8_t>(bytes.size()));
}
