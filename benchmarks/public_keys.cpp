// What RSA, DSA and Diffie-Hellman cost, beside libcrypto.
#include <openssl/evp.h>
#include <openssl/rsa.h>

#include <memory>

#include "netlib/pubkey/bignum/big_integer.h"
#include "netlib/pubkey/dh/dh_groups.h"
#include "netlib/pubkey/rsa/soft_rsa.h"
#include "plain_libcrypto.h"
#include "timing.h"

using namespace tarn;
using namespace tarn::pubkey;

namespace {

// The bytes after the third are zero. The signers get it as a finished SHA-256 digest of 32 bytes,
// so no hashing is in the times.
constexpr uint8_t kDigest[32] = {1, 2, 3};

// One overload for each libcrypto type lets the alias below own them all with the same deleter.
struct FreeLibcrypto {
  void operator()(EVP_PKEY* key) const { EVP_PKEY_free(key); }
  void operator()(EVP_PKEY_CTX* context) const { EVP_PKEY_CTX_free(context); }
  void operator()(BIGNUM* number) const { BN_free(number); }
  void operator()(BN_CTX* context) const { BN_CTX_free(context); }
};
template <typename T>
using Libcrypto = std::unique_ptr<T, FreeLibcrypto>;

void Signatures(int bits) {
  SoftRsa rsa;
  RsaKeyData key;
  String signature;
  bool valid;
  // A nonzero result means failure: the function then returns without printing a row for this
  // size.
  if (rsa.SetKeySize(bits, key) || rsa.ImportKey(key)) return;
  const double sign = NanosecondsPer(20, [&] { (void)rsa.Sign(kDigest, "SHA256", {}, signature); });
  // Checks the signature that the last timed call of Sign left behind, so signing has to come
  // first.
  const double verify =
      NanosecondsPer(200, [&] { (void)rsa.Verify(kDigest, signature, "SHA256", {}, &valid); });

  const Libcrypto<EVP_PKEY> other(EVP_RSA_gen(static_cast<unsigned>(bits)));
  const Libcrypto<EVP_PKEY_CTX> signer(EVP_PKEY_CTX_new(other.get(), nullptr));
  const Libcrypto<EVP_PKEY_CTX> verifier(EVP_PKEY_CTX_new(other.get(), nullptr));
  EVP_PKEY_sign_init(signer.get());
  EVP_PKEY_verify_init(verifier.get());
  // With the digest's kind set, libcrypto takes the 32 bytes as a SHA-256 digest and wraps them
  // accordingly before it pads them.
  for (EVP_PKEY_CTX* context : {signer.get(), verifier.get()})
    EVP_PKEY_CTX_set_signature_md(context, EVP_sha256());
  // A signature is as long as the modulus: 256 bytes for 2048 bits, 384 for 3072. The room is
  // enough for up to 4096 bits.
  uint8_t bytes[512];
  size_t length = sizeof bytes;
  const double their_sign = NanosecondsPer(20, [&] {
    // The call reads length as the room it has and overwrites it with the size written, so it is
    // set anew each time. The last value, such as 256, is what the verification below uses.
    length = sizeof bytes;
    EVP_PKEY_sign(signer.get(), bytes, &length, kDigest, sizeof kDigest);
  });
  const double their_verify =
      NanosecondsPer(200, [&] { EVP_PKEY_verify(verifier.get(), bytes, length, kDigest, sizeof kDigest); });

  String name;
  (void)name.Format("RSA-%d, sign", bits);
  PrintBeside(name.Data(), sign, their_sign);
  (void)name.Format("RSA-%d, verify", bits);
  PrintBeside(name.Data(), verify, their_verify);
}

// A key's primes are found by chance: the mean of many, not the best.
void NewKeys(int bits, int count) {
  // One round of count calls makes the result a mean: for 40 keys it is the whole time divided by
  // 40.
  const double ours = NanosecondsPer(
      count,
      [&] {
        SoftRsa rsa;
        RsaKeyData key;
        (void)rsa.SetKeySize(bits, key);
      },
      1);
  const double theirs = NanosecondsPer(
      count, [&] { Libcrypto<EVP_PKEY>(EVP_RSA_gen(static_cast<unsigned>(bits))); }, 1);
  String name;
  (void)name.Format("RSA-%d, new key", bits);
  PrintBeside(name.Data(), ours, theirs);
}

void Agreement() {
  // The prime is odd, so the shift gives (p - 1) / 2, as 23 would give 11. The exponent is thus
  // nearly as long as the modulus.
  const BigInteger p = DhGroupPrime(2048, true), exponent = p.ShiftRight(1);
  String bytes;
  if (p.ToBytes(bytes)) return;
  // The prime goes over to libcrypto as big-endian bytes. Halving the copy below gives the same
  // exponent, so both sides raise 3 to the same power.
  const Libcrypto<BIGNUM> modulus(BN_bin2bn(bytes.Bytes(), bytes.Length(), nullptr)), power(BN_new()),
      base(BN_new());
  const Libcrypto<BIGNUM> their_exponent(BN_dup(modulus.get()));
  const Libcrypto<BN_CTX> context(BN_CTX_new());
  BN_rshift1(their_exponent.get(), their_exponent.get());
  BN_set_word(base.get(), 3);
  BigInteger result;
  PrintBeside("Diffie-Hellman, 2048 bits",
              NanosecondsPer(20, [&] { (void)BigInteger(3).ModPow(exponent, p, result); }),
              NanosecondsPer(20, [&] {
                BN_mod_exp(power.get(), base.get(), their_exponent.get(), modulus.get(), context.get());
              }));
}

}  // namespace

int main(int, char** arguments) {
  // Has to come before other work: at the first start it replaces the process, and main begins
  // again.
  UsePlainLibcrypto(arguments);
  Signatures(2048);
  Signatures(3072);
  NewKeys(2048, 40);
  Agreement();
}
