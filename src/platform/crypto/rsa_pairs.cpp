/*
 * Puts RSA keys behind the KeyPair interface, with libcrypto doing the arithmetic. A pair is
 * created by size, read from a blob or adopted from an EVP_PKEY, and the table at the end offers
 * these ways in. A created pair is no more than a bit length until Finalize generates the key; the
 * other two hold their key from the start. Signing, verifying and encrypting each begin an
 * operation on a context, set the padding on it and only then run it, because libcrypto takes
 * padding only for an operation that has begun.
 */
#include <openssl/core_names.h>
#include <openssl/rsa.h>

#include "platform/crypto/evp_pairs.h"

namespace tarn::platform {

namespace {

constexpr uint32_t kUsualBits = 2048;

// A number that a key lacks is null here. Export and Import fill this with braces by position, so
// the order of the fields matters to both.
struct RsaNumbers {
  Number e, n, p, q, dp, dq, q_inverse, d;
};

// Bytes without leading zeros: an exponent of 65537 has 17 bits and takes 3.
size_t LengthOf(const Number& number) {
  return static_cast<size_t>(BN_num_bytes(number.get()));
}

// Null stands both for an empty name and for an unknown one. Prepare has to tell the two apart,
// while OAEP refuses both.
const char* LibcryptoHash(std::u16string_view name) {
  constexpr std::pair<std::u16string_view, const char*> kHashes[] = {{u"SHA1", "SHA1"},
                                                                     {u"SHA256", "SHA2-256"},
                                                                     {u"SHA384", "SHA2-384"},
                                                                     {u"SHA512", "SHA2-512"},
                                                                     {u"MD5", "MD5"}};
  for (const auto& [hash, libcrypto_name] : kHashes)
    if (hash == name) return libcrypto_name;
  return nullptr;
}

// Multiplies p by q and compares the product with n; it doesn't test whether they are prime. With
// n = 3233, 61 and 53 pass. Two primes out of three fail, as their product is smaller than n.
bool AreAllPrimes(const RsaNumbers& key) {
  const NumberContext context(BN_CTX_secure_new());
  const Number product(BN_new());
  return BN_mul(product.get(), key.p.get(), key.q.get(), context.get()) &&
         BN_cmp(product.get(), key.n.get()) == 0;
}

// d, dp, dq and 1 / q out of e, p and q; false when they are no key.
bool ComputePrivateNumbers(RsaNumbers& key) {
  // Secure contexts keep the temporary values of the arithmetic, which reveal the private key, in
  // libcrypto's secure heap where one is set up.
  const NumberContext context(BN_CTX_secure_new());
  const Number p1(BN_dup(key.p.get())), q1(BN_dup(key.q.get())), phi(BN_new());
  for (Number* number : {&key.d, &key.dp, &key.dq, &key.q_inverse}) number->reset(BN_new());
  // With p = 61, q = 53 and e = 17, phi is 60 * 52 = 3120 and d is 2753, as 17 * 2753 = 15 * 3120
  // + 1. Then dp = 2753 mod 60 = 53, dq = 2753 mod 52 = 49 and 1 / q mod p = 38. The order counts:
  // dp and dq need d. An inverse doesn't exist when e shares a factor with phi, and then the whole
  // chain is false.
  return BN_sub_word(p1.get(), 1) && BN_sub_word(q1.get(), 1) &&
         BN_mul(phi.get(), p1.get(), q1.get(), context.get()) &&
         BN_mod_inverse(key.d.get(), key.e.get(), phi.get(), context.get()) != nullptr &&
         BN_mod(key.dp.get(), key.d.get(), p1.get(), context.get()) &&
         BN_mod(key.dq.get(), key.d.get(), q1.get(), context.get()) &&
         BN_mod_inverse(key.q_inverse.get(), key.q.get(), key.p.get(), context.get()) != nullptr;
}

// Holds either a wanted size or a finished pair. Once there is a pair it is never replaced, so the
// const operations can rely on it.
class RsaPair : public KeyPair {
 public:
  explicit RsaPair(uint32_t bits) : bits_(bits) {}
  explicit RsaPair(EvpPair pair) : pair_(std::move(pair)) {}

  int SetProperty(std::u16string_view name, ByteSpan value) override {
    // The length can change only until the key is generated; after that, and for imported or
    // adopted keys, it is refused.
    if (name == u"Length" && value.size() == 4 && pair_ == nullptr) {
      bits_ = KeyBlobReader(value).TakeUInt32();
      return CryptoStatus::kSuccess;
    }
    return CryptoStatus::kNotSupported;
  }

  int Finalize() override {
    // Finalising twice, or finalising an imported key, succeeds and keeps the key as it is.
    if (pair_ != nullptr) return CryptoStatus::kSuccess;
    const EvpContext context(EVP_PKEY_CTX_new_from_name(LibcryptoContext(), "RSA", nullptr));
    EVP_PKEY* pair = nullptr;
    // Whether the size is acceptable is left to libcrypto, so a length that SetProperty took
    // without complaint fails only here.
    if (EVP_PKEY_keygen_init(context.get()) <= 0 ||
        EVP_PKEY_CTX_set_rsa_keygen_bits(context.get(), static_cast<int>(bits_)) <= 0 ||
        EVP_PKEY_generate(context.get(), &pair) <= 0)
      return CryptoStatus::kInvalidParameter;
    pair_.reset(pair);
    return CryptoStatus::kSuccess;
  }

  int Export(std::u16string_view type, KeyBytes& out) const override {
    const RsaNumbers key{NumberFrom(pair_, OSSL_PKEY_PARAM_RSA_E),
                         NumberFrom(pair_, OSSL_PKEY_PARAM_RSA_N),
                         NumberFrom(pair_, OSSL_PKEY_PARAM_RSA_FACTOR1),
                         NumberFrom(pair_, OSSL_PKEY_PARAM_RSA_FACTOR2),
                         NumberFrom(pair_, OSSL_PKEY_PARAM_RSA_EXPONENT1),
                         NumberFrom(pair_, OSSL_PKEY_PARAM_RSA_EXPONENT2),
                         NumberFrom(pair_, OSSL_PKEY_PARAM_RSA_COEFFICIENT1),
                         NumberFrom(pair_, OSSL_PKEY_PARAM_RSA_D)};
    const bool is_public = type == u"RSAPUBLICBLOB";
    if (!is_public && type != u"RSAPRIVATEBLOB" && type != u"RSAFULLPRIVATEBLOB")
      return CryptoStatus::kNotSupported;
    // Without p there is nothing to fill a private blob with. That is so for public keys, and for
    // keys imported with the exponent alone, which can still be exported as public ones.
    if (!is_public && key.p == nullptr) return CryptoStatus::kNotSupported;

    // These lengths go into the header and are also the widths of the numbers. For 2048 bits and e
    // = 65537 they are usually 3, 256, 128 and 128; a public blob states 0 for p and q.
    const size_t e = LengthOf(key.e), n = LengthOf(key.n);
    const size_t p = is_public ? 0 : LengthOf(key.p), q = is_public ? 0 : LengthOf(key.q);
    const bool is_full = type == u"RSAFULLPRIVATEBLOB";
    KeyBlobWriter blob;
    blob.Add(is_public ? KeyBlobMagic::kRsaPublic
             : is_full ? KeyBlobMagic::kRsaFullPrivate
                       : KeyBlobMagic::kRsaPrivate);
    blob.Add(static_cast<uint32_t>(BN_num_bits(key.n.get())));
    for (const size_t length : {e, n, p, q}) blob.Add(static_cast<uint32_t>(length));
    AddNumber(blob, key.e, e);
    AddNumber(blob, key.n, n);
    if (!is_public) AddNumber(blob, key.p, p), AddNumber(blob, key.q, q);
    // dp and 1 / q are smaller than p, dq is smaller than q and d is smaller than n, so each fits
    // the width of that number. Import steps over them by the same widths, so the order and the
    // widths must change in both places.
    if (is_full) {
      AddNumber(blob, key.dp, p);
      AddNumber(blob, key.dq, q);
      AddNumber(blob, key.q_inverse, p);
      AddNumber(blob, key.d, n);
    }
    out = std::move(blob.Blob());
    return CryptoStatus::kSuccess;
  }

  int Sign(const RsaWrapping& wrapping, ByteSpan digest, KeyBytes& signature) const override {
    const EvpContext context = ContextFor(pair_);
    if (EVP_PKEY_sign_init(context.get()) <= 0 || !Prepare(context.get(), wrapping, digest.size()))
      return CryptoStatus::kInvalidParameter;
    // The signature is made in a local and handed over only after it verifies, so a failure leaves
    // the caller's buffer as it was.
    KeyBytes made = SignatureBy(context.get(), digest);
    // What a wrong number in the key made would let others compute the key.
    if (made.empty() || Verify(wrapping, digest, made) != 0) return CryptoStatus::kInvalidParameter;
    signature = std::move(made);
    return CryptoStatus::kSuccess;
  }

  int Verify(const RsaWrapping& wrapping, ByteSpan digest, ByteSpan signature) const override {
    const EvpContext context = ContextFor(pair_);
    if (EVP_PKEY_verify_init(context.get()) <= 0 || !Prepare(context.get(), wrapping, digest.size()))
      return CryptoStatus::kInvalidParameter;
    const int result =
        EVP_PKEY_verify(context.get(), signature.data(), signature.size(), digest.data(), digest.size());
    // libcrypto answers 1 for a match, 0 for a mismatch and less for an error, so only 1 may count
    // as success.
    return result == 1 ? CryptoStatus::kSuccess : CryptoStatus::kNCryptBadSignature;
  }

  int Encrypt(const RsaWrapping& wrapping, ByteSpan data, KeyBytes& out) const override {
    return Crypt(wrapping, EVP_PKEY_encrypt_init, EVP_PKEY_encrypt, data, out);
  }
  int Decrypt(const RsaWrapping& wrapping, ByteSpan data, KeyBytes& out) const override {
    return Crypt(wrapping, EVP_PKEY_decrypt_init, EVP_PKEY_decrypt, data, out);
  }
  size_t OutputLength() const override { return static_cast<size_t>(EVP_PKEY_get_size(pair_.get())); }

 private:
  // Says how the operation that was begun wraps its input. False for what doesn't fit together.
  static bool Prepare(EVP_PKEY_CTX* context, const RsaWrapping& wrapping, size_t digest_length) {
    const char* hash = LibcryptoHash(wrapping.hash);
    if (hash == nullptr && !wrapping.hash.empty()) return false;  // not to be taken for a bare digest
    const Digest digest(hash != nullptr ? EVP_MD_fetch(LibcryptoContext(), hash, nullptr) : nullptr);
    // A digest must be as long as its hash makes it: 20 bytes under the name SHA256 don't fit, as
    // that needs 32. Without a hash there is no length to compare with.
    const bool fits =
        digest == nullptr || static_cast<size_t>(EVP_MD_get_size(digest.get())) == digest_length;
    switch (wrapping.kind) {
      case RsaWrapping::kPkcs1:
        return fits && EVP_PKEY_CTX_set_rsa_padding(context, RSA_PKCS1_PADDING) > 0 &&
               (digest == nullptr || EVP_PKEY_CTX_set_signature_md(context, digest.get()) > 0);
      case RsaWrapping::kPss:
        // PSS hashes again while it pads, so it can't do without a hash. The padding comes first
        // because libcrypto refuses a salt length until PSS is chosen.
        return digest != nullptr && fits &&
               EVP_PKEY_CTX_set_rsa_padding(context, RSA_PKCS1_PSS_PADDING) > 0 &&
               EVP_PKEY_CTX_set_signature_md(context, digest.get()) > 0 &&
               EVP_PKEY_CTX_set_rsa_pss_saltlen(context, wrapping.salt_length) > 0;
      default:
        return false;
    }
  }

  static bool PrepareEncryption(EVP_PKEY_CTX* context, const RsaWrapping& wrapping) {
    // Bare RSA adds nothing, so libcrypto wants data to encrypt as long as the modulus: 256 bytes
    // for 2048 bits.
    if (wrapping.kind == RsaWrapping::kBare) return EVP_PKEY_CTX_set_rsa_padding(context, RSA_NO_PADDING) > 0;
    if (wrapping.kind == RsaWrapping::kPkcs1)
      return EVP_PKEY_CTX_set_rsa_padding(context, RSA_PKCS1_PADDING) > 0;
    const char* hash = LibcryptoHash(wrapping.hash);
    if (wrapping.kind != RsaWrapping::kOaep || hash == nullptr) return false;
    // OAEP must be chosen before its hash, which libcrypto otherwise refuses. The mask function
    // isn't set and so uses the same hash.
    if (EVP_PKEY_CTX_set_rsa_padding(context, RSA_PKCS1_OAEP_PADDING) <= 0 ||
        EVP_PKEY_CTX_set_rsa_oaep_md_name(context, hash, nullptr) <= 0)
      return false;
    if (wrapping.label.empty()) return true;
    // A copy is needed because the context takes ownership, while the bytes in `wrapping` aren't
    // its to free.
    void* label = OPENSSL_memdup(wrapping.label.data(), wrapping.label.size());  // the context frees it
    return EVP_PKEY_CTX_set0_rsa_oaep_label(context, label, static_cast<int>(wrapping.label.size())) > 0;
  }

  // Encrypt and Decrypt differ only in the two libcrypto functions they pass in. `out` changes
  // only on success.
  template <typename Init, typename Run>
  int Crypt(const RsaWrapping& wrapping, Init init, Run run, ByteSpan data, KeyBytes& out) const {
    const EvpContext context = ContextFor(pair_);
    if (init(context.get()) <= 0 || !PrepareEncryption(context.get(), wrapping))
      return CryptoStatus::kInvalidParameter;
    KeyBytes result(OutputLength());
    // Goes in as the room available and comes back as the length used. Decrypting a 32-byte secret
    // with a 2048-bit key starts at 256 and ends at 32, hence the resize.
    size_t length = result.size();
    if (run(context.get(), result.data(), &length, data.data(), data.size()) <= 0)
      return CryptoStatus::kInvalidParameter;
    result.resize(length);
    out = std::move(result);
    return CryptoStatus::kSuccess;
  }

  // Read only by Finalize, and only while there is no pair. An imported key leaves it at the
  // default whatever its real size, so take sizes from the pair.
  uint32_t bits_ = kUsualBits;
  EvpPair pair_;
};

std::shared_ptr<KeyPair> Create(std::u16string_view, uint32_t bits) {
  return std::make_shared<RsaPair>(bits != 0 ? bits : kUsualBits);
}

std::shared_ptr<KeyPair> Import(std::u16string_view type, ByteSpan blob) {
  KeyBlobReader reader(blob);
  const uint32_t magic = reader.TakeUInt32();
  // The bit length is skipped; the size of the key follows from n itself.
  reader.TakeUInt32();
  const uint32_t e = reader.TakeUInt32(), n = reader.TakeUInt32(), p = reader.TakeUInt32(),
                 q = reader.TakeUInt32();
  // Braces evaluate from left to right, so e is taken before n, as the blob has them. Arguments in
  // parentheses would give no such promise.
  RsaNumbers key{NumberOf(reader.Take(e)), NumberOf(reader.Take(n)), {}, {}, {}, {}, {}, {}};
  // The magic in the blob and the type the caller names must agree; either alone isn't enough.
  const bool is_public = magic == KeyBlobMagic::kRsaPublic && type == u"RSAPUBLICBLOB";
  const bool is_private = (magic == KeyBlobMagic::kRsaPrivate && type == u"RSAPRIVATEBLOB") ||
                          (magic == KeyBlobMagic::kRsaFullPrivate && type == u"RSAFULLPRIVATEBLOB");
  if (!is_public && !is_private) return nullptr;
  if (is_private) {
    key.p = NumberOf(reader.Take(p));
    key.q = NumberOf(reader.Take(q));
    // When p * q is n, the remaining numbers are computed afresh and those in a full blob aren't
    // used.
    if (AreAllPrimes(key)) {
      if (!ComputePrivateNumbers(key)) return nullptr;
    } else {
      // One of them is wrong, or there is a third. The exponent works without them.
      if (magic != KeyBlobMagic::kRsaFullPrivate) return nullptr;
      // Steps over dp, dq and 1 / q to reach d. The sum is made in size_t because the lengths come
      // from the blob: with p and q at 0x80000000, 32 bits would wrap 0x180000000 to 0x80000000.
      reader.Take(size_t{p} + q + p);
      key.d = NumberOf(reader.Take(n));
      key.p.reset();
      key.q.reset();
    }
  }
  // The reads above aren't checked one by one, so this has to stay behind the last of them and
  // before the pair is made.
  if (!reader.IsComplete()) return nullptr;
  EvpPair pair = MakePair("RSA", {{OSSL_PKEY_PARAM_RSA_E, key.e.get()},
                                  {OSSL_PKEY_PARAM_RSA_N, key.n.get()},
                                  {OSSL_PKEY_PARAM_RSA_FACTOR1, key.p.get()},
                                  {OSSL_PKEY_PARAM_RSA_FACTOR2, key.q.get()},
                                  {OSSL_PKEY_PARAM_RSA_EXPONENT1, key.dp.get()},
                                  {OSSL_PKEY_PARAM_RSA_EXPONENT2, key.dq.get()},
                                  {OSSL_PKEY_PARAM_RSA_COEFFICIENT1, key.q_inverse.get()},
                                  {OSSL_PKEY_PARAM_RSA_D, key.d.get()}});
  return pair != nullptr ? std::make_shared<RsaPair>(std::move(pair)) : nullptr;
}

std::shared_ptr<KeyPair> Adopt(const std::shared_ptr<EVP_PKEY>& pair) {
  // Null tells the caller that the key is of another kind.
  return EVP_PKEY_is_a(pair.get(), "RSA") ? std::make_shared<RsaPair>(ShareOf(pair)) : nullptr;
}

}  // namespace

const KeyPairAlgorithm kRsaAlgorithm = {u"RSA", Create, Import, Adopt};

}  // namespace tarn::platform
