/*
 * Implements elliptic curve key pairs on three NIST curves over libcrypto keys. Create finds a
 * curve by algorithm name and leaves the key unmade until Finalize, while Import and Adopt wrap a
 * key that exists already. Callers see signatures as r and s side by side, whereas libcrypto
 * speaks DER, so Sign and Verify convert between the two. The table row picked at the start fixes
 * the length of coordinates, secrets and signature halves from then on.
 */
#include <openssl/core_names.h>
#include <openssl/ec.h>
#include <openssl/obj_mac.h>
#include <openssl/objects.h>

#include <algorithm>

#include "platform/crypto/evp_pairs.h"

namespace tarn::platform {

namespace {

struct Curve {
  std::u16string_view algorithm;
  const char* group;
  int nid;
  char public_digit;  // the last character of a public blob's magic; a private one's is the next
  size_t length;      // of a coordinate
};

// The lengths are the field sizes rounded up to whole bytes: 521 bits need 66, since 65 hold only
// 520.
constexpr Curve kCurves[] = {
    {u"ECDSA_P256", "P-256", NID_X9_62_prime256v1, '1', 32},
    {u"ECDSA_P384", "P-384", NID_secp384r1, '3', 48},
    {u"ECDSA_P521", "P-521", NID_secp521r1, '5', 66},
};

class EccPair : public KeyPair {
 public:
  explicit EccPair(const Curve& curve, EvpPair pair = nullptr) : curve_(curve), pair_(std::move(pair)) {}

  // Generates only where there is no key, so an imported or adopted pair succeeds unchanged. After
  // a failure pair_ stays null and a later call tries again.
  int Finalize() override {
    if (pair_ != nullptr) return CryptoStatus::kSuccess;
    pair_.reset(EVP_PKEY_Q_keygen(LibcryptoContext(), nullptr, "EC", curve_.group));
    return pair_ != nullptr ? CryptoStatus::kSuccess : CryptoStatus::kFailed;
  }

  int Export(std::u16string_view type, KeyBytes& out) const override {
    // Read first because it decides whether a private blob can be made at all; a public key asked
    // for one answers kNotSupported.
    const Number d = NumberFrom(pair_, OSSL_PKEY_PARAM_PRIV_KEY);
    const bool is_private = type == u"ECCPRIVATEBLOB";
    if (is_private ? d == nullptr : type != u"ECCPUBLICBLOB") return CryptoStatus::kNotSupported;
    KeyBlobWriter blob;
    // Adding is_private steps to the next digit: P-384 gives "ECS3" for a public blob and "ECS4"
    // for a private one. The closing 0 fills the fifth character that BlobMagic expects.
    const char magic[] = {'E', 'C', 'S', static_cast<char>(curve_.public_digit + is_private), 0};
    blob.Add(BlobMagic(magic));
    blob.Add(static_cast<uint32_t>(curve_.length));
    AddNumber(blob, NumberFrom(pair_, OSSL_PKEY_PARAM_EC_PUB_X), curve_.length);
    AddNumber(blob, NumberFrom(pair_, OSSL_PKEY_PARAM_EC_PUB_Y), curve_.length);
    if (is_private) AddNumber(blob, d, curve_.length);
    out = std::move(blob.Blob());
    return CryptoStatus::kSuccess;
  }

  int Sign(const RsaWrapping&, ByteSpan digest, KeyBytes& signature) const override {
    const EvpContext context = ContextFor(pair_);
    if (EVP_PKEY_sign_init(context.get()) <= 0) return CryptoStatus::kFailed;
    // An empty digest or a failed signing yields empty DER, which doesn't parse, so the one check
    // for an empty result covers both.
    signature = PairSignatureFromDer(SignatureBy(context.get(), digest), curve_.length);
    return signature.empty() ? CryptoStatus::kFailed : CryptoStatus::kSuccess;
  }

  int Verify(const RsaWrapping&, ByteSpan digest, ByteSpan signature) const override {
    const EvpContext context = ContextFor(pair_);
    if (EVP_PKEY_verify_init(context.get()) <= 0) return CryptoStatus::kFailed;
    const KeyBytes der = PairSignatureToDer(signature);
    // PairSignatureToDer only splits its input in half, so the exact size is enforced here: 64
    // bytes for P-256.
    const bool valid =
        signature.size() == 2 * curve_.length &&
        EVP_PKEY_verify(context.get(), der.data(), der.size(), digest.data(), digest.size()) == 1;
    return valid ? CryptoStatus::kSuccess : CryptoStatus::kNCryptBadSignature;
  }

  int Agree(const KeyPair& peer, KeyBytes& secret) const override {
    const auto* other = dynamic_cast<const EccPair*>(&peer);
    const EvpContext context = ContextFor(pair_);
    // The cast refuses a peer of another algorithm, and EVP_PKEY_derive_set_peer one on another
    // curve.
    if (other == nullptr || EVP_PKEY_derive_init(context.get()) <= 0 ||
        EVP_PKEY_derive_set_peer(context.get(), other->pair_.get()) <= 0)
      return CryptoStatus::kInvalidParameter;
    // The raw secret is the x coordinate of the shared point, so one coordinate's length is
    // enough.
    KeyBytes value(curve_.length);
    size_t length = value.size();
    if (EVP_PKEY_derive(context.get(), value.data(), &length) <= 0) return CryptoStatus::kFailed;
    secret = std::move(value);
    return CryptoStatus::kSuccess;
  }

  size_t OutputLength() const override { return 2 * curve_.length; }

 private:
  const Curve& curve_;
  EvpPair pair_;
};

// d times the curve's base point, encoded; empty on failure.
KeyBytes PublicPoint(const Curve& curve, const BIGNUM* d) {
  const std::unique_ptr<EC_GROUP, FreedBy<EC_GROUP_free>> group(
      EC_GROUP_new_by_curve_name_ex(LibcryptoContext(), nullptr, curve.nid));
  const std::unique_ptr<EC_POINT, FreedBy<EC_POINT_free>> point(EC_POINT_new(group.get()));
  // One format byte and two coordinates, 65 bytes for P-256. A d of zero gives the point at
  // infinity, which encodes to a single byte, so the size comparison fails and the result is
  // empty.
  KeyBytes encoded(1 + 2 * curve.length);
  const bool made = EC_POINT_mul(group.get(), point.get(), d, nullptr, nullptr, nullptr) > 0 &&
                    EC_POINT_point2oct(group.get(), point.get(), POINT_CONVERSION_UNCOMPRESSED,
                                       encoded.data(), encoded.size(), nullptr) == encoded.size();
  return made ? encoded : KeyBytes();
}

std::shared_ptr<KeyPair> Create(std::u16string_view name, uint32_t) {
  const auto* curve = std::ranges::find(kCurves, name, &Curve::algorithm);
  return curve != std::end(kCurves) ? std::make_shared<EccPair>(*curve) : nullptr;
}

std::shared_ptr<KeyPair> Import(std::u16string_view type, ByteSpan blob) {
  KeyBlobReader reader(blob);
  const ByteSpan magic = reader.Take(4);
  // Skips the coordinate length in the header; the curve found from the magic decides how much is
  // read.
  reader.TakeUInt32();
  const bool is_private = type == u"ECCPRIVATEBLOB";
  if (magic.empty() || magic[0] != 'E' || magic[1] != 'C' || (!is_private && type != u"ECCPUBLICBLOB"))
    return nullptr;
  // Undoes the step made in Export: a private '4' less 1 is '3', the row of P-384.
  const auto* curve = std::ranges::find(kCurves, magic[3] - is_private, &Curve::public_digit);
  if (curve == std::end(kCurves)) return nullptr;

  const ByteSpan coordinates = reader.Take(2 * curve->length);
  const Number d = is_private ? NumberOf(reader.Take(curve->length)) : nullptr;
  if (!reader.IsComplete()) return nullptr;
  KeyBytes point = {POINT_CONVERSION_UNCOMPRESSED};
  point.insert(point.end(), coordinates.begin(), coordinates.end());
  // A private blob may have zeros in place of x and y; the public point is then computed from d.
  const bool has_point = std::ranges::any_of(coordinates, [](uint8_t byte) { return byte != 0; });
  if (is_private && !has_point) point = PublicPoint(*curve, d.get());
  if (point.empty()) return nullptr;

  EvpPair pair = MakePair("EC", {{OSSL_PKEY_PARAM_PRIV_KEY, d.get()}}, curve->group, point);
  return pair != nullptr ? std::make_shared<EccPair>(*curve, std::move(pair)) : nullptr;
}

std::shared_ptr<KeyPair> Adopt(const std::shared_ptr<EVP_PKEY>& pair) {
  char group[32] = "";
  size_t length = 0;
  if (!EVP_PKEY_is_a(pair.get(), "EC") ||
      EVP_PKEY_get_group_name(pair.get(), group, sizeof group, &length) != 1)
    return nullptr;
  for (const Curve& curve : kCurves)
    if (OBJ_txt2nid(curve.group) == OBJ_txt2nid(group))
      return std::make_shared<EccPair>(curve, ShareOf(pair));
  return nullptr;
}

}  // namespace

const KeyPairAlgorithm kEccAlgorithm = {u"ECDSA", Create, Import, Adopt};

}  // namespace tarn::platform
