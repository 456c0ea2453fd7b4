// The library's own digests, HMAC and key derivation beside libcrypto's, Argon2 beside libgcrypt's.
#include <gcrypt.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>

#include <memory>
#include <vector>

#include "netlib/crypto/algorithm.h"
#include "netlib/crypto/kdf/argon2.h"
#include "netlib/crypto/kdf/password_keys.h"
#include "netlib/crypto/primitives/crc32.h"
#include "plain_libcrypto.h"
#include "timing.h"

using namespace tarn;
using namespace tarn::crypto;

namespace {

constexpr int kMessage = 16 * 1024;
constexpr int kCalls = 200;

const std::vector<uint8_t> message(kMessage, 7);
// Takes the results of libcrypto and libgcrypt, which nobody reads. Its 64 bytes also hold the 32
// that Argon asks for.
uint8_t digest[EVP_MAX_MD_SIZE];

void Digests() {
  struct {
    const char* name;
    int id;
    const EVP_MD* reference;
  } cases[] = {
      {"MD5, 16 KiB", AlgorithmId::kMd5, EVP_md5()},
      {"SHA-1, 16 KiB", AlgorithmId::kSha1, EVP_sha1()},
      {"SHA-256, 16 KiB", AlgorithmId::kSha256, EVP_sha256()},
      {"SHA-512, 16 KiB", AlgorithmId::kSha512, EVP_sha512()},
      {"SHA3-256, 16 KiB", AlgorithmId::kSha3_256, EVP_sha3_256()},
      {"SHA3-512, 16 KiB", AlgorithmId::kSha3_512, EVP_sha3_512()},
  };
  for (auto& c : cases) {
    CryptoAlgorithm ours;
    // Without the algorithm there is no hasher to measure, so the program stops here.
    if (ours.SelectHash(c.id) != 0) std::abort();
    // One context serves all calls, so its allocation is not part of the time.
    std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> theirs(EVP_MD_CTX_new(), &EVP_MD_CTX_free);
    PrintBeside(c.name, NanosecondsPer(kCalls, [&] { Use(ours.GetHasher()->Update(message, true)); }),
                NanosecondsPer(kCalls, [&] {
                  // Needed in each call, since EVP_DigestFinal_ex ends the digest and the context
                  // takes no more data until it is set up again.
                  EVP_DigestInit_ex(theirs.get(), c.reference, nullptr);
                  EVP_DigestUpdate(theirs.get(), message.data(), message.size());
                  EVP_DigestFinal_ex(theirs.get(), digest, nullptr);
                }));
  }
}

void Hmacs() {
  const ByteView key = BytesOf("a key of 32 bytes, as it is used");
  CryptoAlgorithm ours;
  // The key is set once, before the timing, while libcrypto's HMAC function is given it with each
  // call.
  if (ours.SelectHmac(AlgorithmId::kHmacSha256, key) != 0) std::abort();
  // The short message shows mostly the fixed cost of a call, the long one the speed per byte.
  for (size_t length : {size_t{64}, message.size()}) {
    PrintBeside(length == 64 ? "HMAC-SHA-256, 64 bytes" : "HMAC-SHA-256, 16 KiB",
                NanosecondsPer(kCalls,
                               [&] {
                                 Use(ours.GetMacHasher()->Update({message.data(), length}, true));
                               }),
                NanosecondsPer(kCalls, [&] {
                  HMAC(EVP_sha256(), key.data(), static_cast<int>(key.size()), message.data(), length, digest,
                       nullptr);
                }));
  }
}

void Pbkdf2() {
  constexpr int kIterations = 4096;
  struct {
    const char* name;
    int id;
    const EVP_MD* reference;
  } cases[] = {
      {"PBKDF2-HMAC-SHA-1, 4096 iterations", AlgorithmId::kHmacSha1, EVP_sha1()},
      {"PBKDF2-HMAC-SHA-256, 4096 iterations", AlgorithmId::kHmacSha256, EVP_sha256()},
      {"PBKDF2-HMAC-SHA-512, 4096 iterations", AlgorithmId::kHmacSha512, EVP_sha512()},
  };
  const ByteView salt = BytesOf("0123456789abcdef");
  for (auto& c : cases) {
    // With 20 bytes, the length of a SHA-1 digest, one block is enough for each of the three
    // hashes, so each call runs the 4096 iterations once. A longer key would need a second block
    // with SHA-1 and take twice as long.
    uint8_t key[20];
    PrintBeside(
        c.name,
        NanosecondsPer(5, [&] { Use(Pbkdf2ByHmacId(c.id, BytesOf("password"), salt, kIterations, key)); }),
        NanosecondsPer(5, [&] {
          // The lengths 8 and 16 are those of the password and the salt and must change with them.
          PKCS5_PBKDF2_HMAC("password", 8, salt.data(), 16, kIterations, c.reference, sizeof key, key);
        }));
  }
}

void Argon() {
  // The memory is counted in KiB, so 65536 are the 64 MiB of the label.
  const Argon2Parameters parameters = {
      .passes = 3, .memory = 65536, .lanes = 1, .salt = BytesOf("0123456789abcdef")};
  // libgcrypt expects this order: length of the result, passes, memory in KiB, lanes. The 32 must
  // match the length asked of DeriveKey and of gcry_kdf_final.
  const unsigned long theirs[] = {32, parameters.passes, parameters.memory, parameters.lanes};
  // libgcrypt wants this call before any other, and then its settings before it is told that
  // initialization is finished.
  gcry_check_version(nullptr);
  gcry_control(GCRYCTL_DISABLE_SECMEM, 0);
  gcry_control(GCRYCTL_INITIALIZATION_FINISHED, 0);
  String key;
  PrintBeside("Argon2id, 64 MiB, 3 passes",
              NanosecondsPer(1, [&] { Use(Argon2::DeriveKey(parameters, BytesOf("password"), 32, key)); }),
              NanosecondsPer(1, [&] {
                gcry_kdf_hd_t kdf;
                // Opened and closed within the timed call, so that getting the memory counts for
                // libgcrypt too.
                gcry_kdf_open(&kdf, GCRY_KDF_ARGON2, GCRY_KDF_ARGON2ID, theirs, 4, "password", 8,
                              parameters.salt.data(), parameters.salt.size(), nullptr, 0, nullptr, 0);
                // Without thread functions the work is done in the calling thread, which suits the
                // single lane.
                gcry_kdf_compute(kdf, nullptr);
                gcry_kdf_final(kdf, 32, digest);
                gcry_kdf_close(kdf);
              }));
}

}  // namespace

int main(int, char** arguments) {
  // Comes first, before any of the measurements call libcrypto.
  UsePlainLibcrypto(arguments);
  Digests();
  Hmacs();
  Pbkdf2();
  Argon();
  // Has no counterpart to be set beside, so it is printed as a row of its own.
  PrintRow("CRC-32, 16 KiB", NanosecondsPer(kCalls, [] { Use(Crc32(0, message.data(), message.size())); }));
}
