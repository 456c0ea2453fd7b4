/*
 * Makes, imports, exports and uses DSA key pairs, keeping the numbers in a libcrypto key and
 * translating at the edges. A pair from Create knows its size alone until Finalize generates a
 * domain and a key for it; a pair from Import is complete at once. Two blob layouts exist, chosen
 * by size on export and by magic on import, and both functions must agree on the order of the
 * fields. The seed and counter of the domain travel beside the key, because the blobs carry them.
 * Signatures are two plain numbers outside and DER inside.
 */
#include <openssl/core_names.h>
#include <openssl/dsa.h>

#include "platform/crypto/evp_pairs.h"

namespace tarn::platform {

namespace {

constexpr uint32_t kOldBits = 1024;  // at most: these keys have a q of 160 bits and the first form of blob
constexpr size_t kOldOrderLength = 20;

struct Origin {  // of the domain, as far as it is known
  KeyBytes seed;
  // Stays at this value unless the domain's origin could be read or the imported blob gave it.
  uint32_t counter = kDsaUnknownCounter;
};

// libcrypto itself makes no keys below 1024 bits.
EvpPair MakeKey(const EvpPair& domain) {
  const Number p = NumberFrom(domain, OSSL_PKEY_PARAM_FFC_P), q = NumberFrom(domain, OSSL_PKEY_PARAM_FFC_Q),
               g = NumberFrom(domain, OSSL_PKEY_PARAM_FFC_G);
  const NumberContext context(BN_CTX_secure_new_ex(LibcryptoContext()));
  const Number x(BN_new()), y(BN_new());
  // A new number is zero, so the loop draws at least once and ends with x between 1 and q - 1. For
  // p = 23, q = 11, g = 2 and x = 3, the public number is 2^3 mod 23 = 8.
  while (BN_is_zero(x.get()))
    if (!BN_priv_rand_range_ex(x.get(), q.get(), 0, context.get())) return nullptr;
  if (!BN_mod_exp(y.get(), g.get(), x.get(), p.get(), context.get())) return nullptr;
  return MakePair("DSA", {{OSSL_PKEY_PARAM_FFC_P, p.get()},
                          {OSSL_PKEY_PARAM_FFC_Q, q.get()},
                          {OSSL_PKEY_PARAM_FFC_G, g.get()},
                          {OSSL_PKEY_PARAM_PUB_KEY, y.get()},
                          {OSSL_PKEY_PARAM_PRIV_KEY, x.get()}});
}

class DsaPair : public KeyPair {
 public:
  explicit DsaPair(uint32_t bits) : bits_(bits) {}
  DsaPair(EvpPair pair, Origin origin) : pair_(std::move(pair)), origin_(std::move(origin)) {}

  // Works in two steps: libcrypto generates the domain, then MakeKey draws the key in it. A pair
  // that already has its key, imported or finalized, returns success unchanged, so a repeated call
  // doesn't replace the key.
  int Finalize() override {
    if (pair_ != nullptr) return CryptoStatus::kSuccess;
    const EvpContext context(EVP_PKEY_CTX_new_from_name(LibcryptoContext(), "DSA", nullptr));
    EVP_PKEY* domain = nullptr;
    if (EVP_PKEY_paramgen_init(context.get()) <= 0 ||
        EVP_PKEY_CTX_set_dsa_paramgen_bits(context.get(), static_cast<int>(bits_)) <= 0 ||
        EVP_PKEY_CTX_set_dsa_paramgen_q_bits(context.get(), bits_ <= kOldBits ? 160 : 256) <= 0 ||
        EVP_PKEY_generate(context.get(), &domain) <= 0)
      return CryptoStatus::kInvalidParameter;
    // From here the domain is freed on every way out. Its seed and counter are read now, as
    // MakeKey carries over just p, q and g.
    const EvpPair owned(domain);
    ReadOrigin(owned);
    pair_ = MakeKey(owned);
    return pair_ != nullptr ? CryptoStatus::kSuccess : CryptoStatus::kFailed;
  }

  int Export(std::u16string_view type, KeyBytes& out) const override {
    const Number p = NumberFrom(pair_, OSSL_PKEY_PARAM_FFC_P), q = NumberFrom(pair_, OSSL_PKEY_PARAM_FFC_Q),
                 g = NumberFrom(pair_, OSSL_PKEY_PARAM_FFC_G), y = NumberFrom(pair_, OSSL_PKEY_PARAM_PUB_KEY),
                 x = NumberFrom(pair_, OSSL_PKEY_PARAM_PRIV_KEY);
    const bool is_private = type == u"DSAPRIVATEBLOB";
    if (is_private ? x == nullptr : type != u"DSAPUBLICBLOB") return CryptoStatus::kNotSupported;

    // The size of p is rounded up to a multiple of 8 bytes: 1000 bits give (1000 + 63) / 64 * 8 =
    // 128, the same as 1024 bits. Numbers shorter than their field are thus still written at a
    // regular size.
    const size_t length = (static_cast<size_t>(BN_num_bits(p.get())) + 63) / 64 * 8, order = OrderLength();
    const bool is_old = length * 8 <= kOldBits;
    KeyBytes seed = origin_.seed;
    // The blob has a place for the seed even when it is unknown, and 0xFF fills it. The old layout
    // has a fixed seed length; the new one states its length, and an unknown seed there is as long
    // as q. A known seed of the right length is not altered.
    if (is_old || seed.empty()) seed.resize(is_old ? kDsaSeedLength : order, 0xFF);
    KeyBlobWriter blob;
    if (is_old)
      blob.Add(is_private ? KeyBlobMagic::kDsaPrivate : KeyBlobMagic::kDsaPublic);
    else
      blob.Add(is_private ? KeyBlobMagic::kDsaPrivate2 : KeyBlobMagic::kDsaPublic2);
    blob.Add(static_cast<uint32_t>(length));
    // The old layout leaves these out, which is why Import falls back on fixed lengths for it.
    if (!is_old)
      for (const size_t field : {size_t{kDsaHashSha256}, size_t{kDsaStandardFips186_3}, seed.size(), order})
        blob.Add(static_cast<uint32_t>(field));
    blob.AddCounter(origin_.counter);
    blob.Add(seed);
    // In these blobs q comes before p, and the private number takes the length of q, not of p.
    AddNumber(blob, q, order);
    for (const Number* number : {&p, &g, &y}) AddNumber(blob, *number, length);
    if (is_private) AddNumber(blob, x, order);
    out = std::move(blob.Blob());
    return CryptoStatus::kSuccess;
  }

  int Sign(const RsaWrapping&, ByteSpan digest, KeyBytes& signature) const override {
    const EvpContext context = ContextFor(pair_);
    if (EVP_PKEY_sign_init(context.get()) <= 0) return CryptoStatus::kFailed;
    // libcrypto returns DER, whose length varies. The result here is two numbers of the length of
    // q side by side: 40 bytes for 160 bits, 64 for 256. An empty result stands for failure.
    signature = PairSignatureFromDer(SignatureBy(context.get(), digest), OrderLength());
    return signature.empty() ? CryptoStatus::kFailed : CryptoStatus::kSuccess;
  }

  int Verify(const RsaWrapping&, ByteSpan digest, ByteSpan signature) const override {
    const EvpContext context = ContextFor(pair_);
    if (EVP_PKEY_verify_init(context.get()) <= 0) return CryptoStatus::kFailed;
    const KeyBytes der = PairSignatureToDer(signature);
    // The length is tested first, so a signature of another size is turned down without asking
    // libcrypto. Just 1 counts as valid; 0 and negative results both become kBadSignature.
    const bool valid =
        signature.size() == 2 * OrderLength() &&
        EVP_PKEY_verify(context.get(), der.data(), der.size(), digest.data(), digest.size()) == 1;
    return valid ? CryptoStatus::kSuccess : CryptoStatus::kBadSignature;
  }

  size_t OutputLength() const override { return 2 * OrderLength(); }

 private:
  size_t OrderLength() const {
    return static_cast<size_t>(BN_num_bytes(NumberFrom(pair_, OSSL_PKEY_PARAM_FFC_Q).get()));
  }

  void ReadOrigin(const EvpPair& domain) {
    int counter = -1;
    size_t length = 0;
    // Room for the longest seed accepted; the resize below cuts it to the length libcrypto
    // reports.
    KeyBytes seed(64);
    const bool known = EVP_PKEY_get_int_param(domain.get(), OSSL_PKEY_PARAM_FFC_PCOUNTER, &counter) > 0 &&
                       counter >= 0 &&
                       EVP_PKEY_get_octet_string_param(domain.get(), OSSL_PKEY_PARAM_FFC_SEED, seed.data(),
                                                       seed.size(), &length) > 0;
    // Seed and counter are kept together or not at all. For the old layout a seed of another
    // length would not fit its field, so the origin then stays unknown.
    if (!known || (bits_ <= kOldBits && length != kDsaSeedLength)) return;
    seed.resize(length);
    origin_ = {std::move(seed), static_cast<uint32_t>(counter)};
  }

  uint32_t bits_ = 0;
  EvpPair pair_;
  Origin origin_;
};

std::shared_ptr<KeyPair> Create(std::u16string_view, uint32_t bits) {
  // 1024 passes, 1000 does not, as it leaves 40 when divided by 64. The upper limit is 3072.
  return bits >= 512 && bits <= 3072 && bits % 64 == 0 ? std::make_shared<DsaPair>(bits) : nullptr;
}

std::shared_ptr<KeyPair> Import(std::u16string_view type, ByteSpan blob) {
  KeyBlobReader reader(blob);
  const uint32_t magic = reader.TakeUInt32();
  const uint32_t length = reader.TakeUInt32();
  const bool is_private = magic == KeyBlobMagic::kDsaPrivate || magic == KeyBlobMagic::kDsaPrivate2;
  const bool is_old = magic == KeyBlobMagic::kDsaPrivate || magic == KeyBlobMagic::kDsaPublic;
  if (type != (is_private ? u"DSAPRIVATEBLOB" : u"DSAPUBLICBLOB")) return nullptr;
  // An unknown magic counts as public in the test above, so it needs this one to be refused.
  if (!is_private && !is_old && magic != KeyBlobMagic::kDsaPublic2) return nullptr;

  size_t seed_length = kDsaSeedLength, order = kOldOrderLength;
  if (!is_old) {
    reader.Take(8);  // hash and standard say only how the domain was made
    seed_length = reader.TakeUInt32();
    order = reader.TakeUInt32();
  }
  Origin origin;
  origin.counter = reader.TakeCounter();
  const ByteSpan seed = reader.Take(seed_length);
  // With an unknown counter the seed bytes are filler and are dropped; Export puts filler in their
  // place again.
  if (origin.counter != kDsaUnknownCounter) origin.seed.assign(seed.begin(), seed.end());
  const Number q = NumberOf(reader.Take(order)), p = NumberOf(reader.Take(length)),
               g = NumberOf(reader.Take(length)), y = NumberOf(reader.Take(length)),
               x = is_private ? NumberOf(reader.Take(order)) : nullptr;
  // Checked once after the last field, before the numbers go to libcrypto, so a blob whose length
  // doesn't fit its fields makes no pair.
  if (!reader.IsComplete()) return nullptr;
  EvpPair pair = MakePair("DSA", {{OSSL_PKEY_PARAM_FFC_P, p.get()},
                                  {OSSL_PKEY_PARAM_FFC_Q, q.get()},
                                  {OSSL_PKEY_PARAM_FFC_G, g.get()},
                                  {OSSL_PKEY_PARAM_PUB_KEY, y.get()},
                                  {OSSL_PKEY_PARAM_PRIV_KEY, x.get()}});
  return pair != nullptr ? std::make_shared<DsaPair>(std::move(pair), std::move(origin)) : nullptr;
}

}  // namespace

const KeyPairAlgorithm kDsaAlgorithm = {u"DSA", Create, Import};

}  // namespace tarn::platform
