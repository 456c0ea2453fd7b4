// What keys on elliptic curves cost, beside libcrypto. For a fair comparison run it with
// OPENSSL_ia32cap=~0x0:~0x0, which keeps libcrypto from the processor's special instructions.
#include <openssl/ec.h>
#include <openssl/evp.h>

#include <cstdio>
#include <memory>

#include "netlib/pubkey/ec/soft_ecc.h"
#include "timing.h"

using namespace tarn;
using namespace tarn::pubkey;

namespace {

// The bytes after the first three are zero. All curves sign these same 32 bytes; for the Ed curves
// they are the message itself.
constexpr uint8_t kDigest[32] = {1, 2, 3};

// One deleter for three types: unique_ptr calls the overload that fits its pointer.
struct FreeKey {
  void operator()(EVP_PKEY* key) const { EVP_PKEY_free(key); }
  void operator()(EVP_PKEY_CTX* context) const { EVP_PKEY_CTX_free(context); }
  void operator()(EVP_MD_CTX* context) const { EVP_MD_CTX_free(context); }
};
using LibcryptoKey = std::unique_ptr<EVP_PKEY, FreeKey>;
using Context = std::unique_ptr<EVP_PKEY_CTX, FreeKey>;
using Digest = std::unique_ptr<EVP_MD_CTX, FreeKey>;

struct Curve {
  const char* name;
  int curve_id;
  // Makes a new libcrypto key. Lambdas without captures turn into such plain pointers.
  LibcryptoKey (*make)();
  // Decide which comparisons main runs: the P curves do both, the Ed curves only sign, the X
  // curves only agree.
  bool signs, agrees;
};

const Curve kCurves[] = {
    {"P-256", EcCurveId::kSecp256r1, [] { return LibcryptoKey(EVP_EC_gen("P-256")); }, true, true},
    {"P-384", EcCurveId::kSecp384r1, [] { return LibcryptoKey(EVP_EC_gen("P-384")); }, true, true},
    {"P-521", EcCurveId::kSecp521r1, [] { return LibcryptoKey(EVP_EC_gen("P-521")); }, true, true},
    {"Ed25519", EcCurveId::kEd25519,
     [] { return LibcryptoKey(EVP_PKEY_Q_keygen(nullptr, nullptr, "ED25519")); }, true, false},
    {"Ed448", EcCurveId::kEd448, [] { return LibcryptoKey(EVP_PKEY_Q_keygen(nullptr, nullptr, "ED448")); },
     true, false},
    {"X25519", EcCurveId::kX25519, [] { return LibcryptoKey(EVP_PKEY_Q_keygen(nullptr, nullptr, "X25519")); },
     false, true},
    {"X448", EcCurveId::kX448, [] { return LibcryptoKey(EVP_PKEY_Q_keygen(nullptr, nullptr, "X448")); },
     false, true},
};

// Runs all calls of ours, then all of theirs. The last number is their time over ours: 50 us
// against 40 us gives 0.80, and above 1 ours is the faster.
template <typename Ours, typename Theirs>
void Compare(const char* curve, const char* operation, Ours ours, Theirs theirs) {
  const double our_time = NanosecondsPer(200, ours) / 1000, their_time = NanosecondsPer(200, theirs) / 1000;
  std::printf("%-8s %-9s %8.1f us, libcrypto %8.1f us: %.2f of its speed\n", curve, operation, our_time,
              their_time, their_time / our_time);
}

// Signing has to be compared before verifying, because both verifiers check the signature that the
// last signing call left in signature or in theirs.
void Signatures(const Curve& curve, SoftEcc& ecc, const LibcryptoKey& key) {
  // Chooses between the two kinds of signing on both sides; the lambdas below depend on it.
  const bool eddsa = HasEncodedKeys(curve.curve_id);
  String signature;
  const auto sign = [&] {
    (void)(eddsa ? ecc.EdDsaSign(kDigest, false, {}, signature) : ecc.Sign(kDigest, signature));
  };
  const auto verify = [&] {
    bool valid;
    (void)(eddsa ? ecc.EdDsaVerify(kDigest, signature, false, {}, &valid)
                 : ecc.Verify(kDigest, signature, &valid));
  };
  // Large enough for the longest signature here: one for P-521 in DER takes up to 139 bytes, one
  // for Ed448 takes 114.
  uint8_t theirs[160];
  size_t length = 0;
  // Set up once and used again by each call on the P curves, so their setup is not measured.
  Context signer(EVP_PKEY_CTX_new(key.get(), nullptr)), verifier(EVP_PKEY_CTX_new(key.get(), nullptr));
  EVP_PKEY_sign_init(signer.get());
  EVP_PKEY_verify_init(verifier.get());
  Compare(curve.name, "sign", sign, [&] {
    // Goes in as the room there is and comes out as the length of the signature, so it must be set
    // again before each call.
    length = sizeof theirs;
    if (!eddsa) {
      EVP_PKEY_sign(signer.get(), theirs, &length, kDigest, sizeof kDigest);
      return;
    }
    // libcrypto signs with Ed keys only through the EVP_DigestSign calls, with no digest named.
    // The context is made anew in each call and so is part of the time.
    Digest context(EVP_MD_CTX_new());
    EVP_DigestSignInit(context.get(), nullptr, nullptr, nullptr, key.get());
    EVP_DigestSign(context.get(), theirs, &length, kDigest, sizeof kDigest);
  });
  Compare(curve.name, "verify", verify, [&] {
    if (!eddsa) {
      EVP_PKEY_verify(verifier.get(), theirs, length, kDigest, sizeof kDigest);
      return;
    }
    Digest context(EVP_MD_CTX_new());
    EVP_DigestVerifyInit(context.get(), nullptr, nullptr, nullptr, key.get());
    EVP_DigestVerify(context.get(), theirs, length, kDigest, sizeof kDigest);
  });
}

// Each library works with a pair of keys of its own, so the two secrets differ and are not
// compared. Our own key is already in ecc, imported by main.
void Agreement(const Curve& curve, SoftEcc& ecc, const EcKeyData& peer, const LibcryptoKey& key) {
  const LibcryptoKey their_peer = curve.make();
  // The context and its peer are set before the timing, so only the derivation itself is measured.
  Context context(EVP_PKEY_CTX_new(key.get(), nullptr));
  EVP_PKEY_derive_init(context.get());
  EVP_PKEY_derive_set_peer(context.get(), their_peer.get());
  Compare(
      curve.name, "agree",
      [&] {
        String secret;
        (void)ecc.DeriveSharedSecret(peer, EcdhKdf::kRaw, {}, secret);
      },
      [&] {
        // Room for the longest secret here, the 66 bytes of P-521.
        uint8_t secret[80];
        // Also both input and output, and therefore set in each call.
        size_t length = sizeof secret;
        EVP_PKEY_derive(context.get(), secret, &length);
      });
}

}  // namespace

int main() {
  for (const Curve& curve : kCurves) {
    EcKeyData own, peer;
    SoftEcc ecc;
    // A result other than zero means failure and ends the program with status 1. The order
    // matters: own is imported only once it has been generated.
    if (own.GenerateKey(curve.curve_id) || peer.GenerateKey(curve.curve_id) || ecc.ImportKey(own)) return 1;
    const LibcryptoKey key = curve.make();
    // Replaces peer with each call; the last key made stays and is the one that Agreement uses.
    Compare(
        curve.name, "new key", [&] { (void)peer.GenerateKey(curve.curve_id); }, curve.make);
    if (curve.signs) Signatures(curve, ecc, key);
    if (curve.agrees) Agreement(curve, ecc, peer, key);
  }
}
