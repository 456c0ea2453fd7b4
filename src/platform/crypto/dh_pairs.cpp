// Directly on numbers: libcrypto's own key checks refuse groups that peers do use.

#include "platform/crypto/evp_pairs.h"

namespace tarn::platform {

namespace {

// A pair fills up in stages: p_ and g_ from the parameters, then x_ and y_ from Finalize. An
// imported pair has p_, g_ and y_ at once, with x_ null if the blob was public.
class DhPair : public KeyPair {
 public:
  DhPair() = default;
  DhPair(size_t length, Number p, Number g, Number y, Number x)
      : length_(length), p_(std::move(p)), g_(std::move(g)), y_(std::move(y)), x_(std::move(x)) {}

  int SetProperty(std::u16string_view name, ByteSpan value) override {
    // Once there is a private number the group is fixed, since x_ and y_ belong to the old p_ and
    // g_.
    if (name != u"DHParameters" || x_ != nullptr) return CryptoStatus::kNotSupported;
    KeyBlobReader reader(value);
    const uint32_t total = reader.TakeUInt32(), magic = reader.TakeUInt32(), length = reader.TakeUInt32();
    Number p = NumberOf(reader.Take(length)), g = NumberOf(reader.Take(length));
    // The total counts its own header: numbers of 256 bytes need 12 + 2 * 256 = 524. A zero p is
    // refused because it can't serve as a modulus. Members change after these checks, so a refused
    // value leaves the pair alone.
    if (magic != KeyBlobMagic::kDhParameters || total != value.size() || !reader.IsComplete() ||
        BN_is_zero(p.get()))
      return CryptoStatus::kInvalidParameter;
    length_ = length;
    p_ = std::move(p);
    g_ = std::move(g);
    return CryptoStatus::kSuccess;
  }

  int Finalize() override {
    if (p_ == nullptr || x_ != nullptr) return CryptoStatus::kInvalidParameter;
    Number x(BN_new());
    // The range gives 0 to p - 1, and zero is drawn again. For a p of 1 zero is the sole possible
    // result, and without the second test the loop would not end.
    do {
      if (!BN_priv_rand_range_ex(x.get(), p_.get(), 0, Context().get())) return CryptoStatus::kFailed;
    } while (BN_is_zero(x.get()) && !BN_is_one(p_.get()));
    Number y = Power(g_, x);
    if (y == nullptr) return CryptoStatus::kFailed;
    // Stored after both numbers exist, so a failed call leaves the pair without a key and may be
    // repeated.
    x_ = std::move(x);
    y_ = std::move(y);
    return CryptoStatus::kSuccess;
  }

  int Export(std::u16string_view type, KeyBytes& out) const override {
    const bool is_private = type == u"DHPRIVATEBLOB";
    // A pair with a private number can give out either blob; a public one can't give the private
    // blob.
    if (y_ == nullptr || (is_private ? x_ == nullptr : type != u"DHPUBLICBLOB"))
      return CryptoStatus::kNotSupported;
    KeyBlobWriter blob;
    blob.Add(is_private ? KeyBlobMagic::kDhPrivate : KeyBlobMagic::kDhPublic);
    blob.Add(static_cast<uint32_t>(length_));
    // The order p, g, y and then x is the one Import reads.
    for (const Number* number : {&p_, &g_, &y_}) AddNumber(blob, *number, length_);
    if (is_private) AddNumber(blob, x_, length_);
    out = std::move(blob.Blob());
    return CryptoStatus::kSuccess;
  }

  int Agree(const KeyPair& peer, KeyBytes& secret) const override {
    const auto* other = dynamic_cast<const DhPair*>(&peer);
    // Both sides must share p; g is not compared. With p = 23, the own x = 6 and the peer's y =
    // 19, z is 19^6 mod 23 = 2.
    if (other == nullptr || x_ == nullptr || BN_cmp(p_.get(), other->p_.get()) != 0)
      return CryptoStatus::kInvalidParameter;
    const Number z = Power(other->y_, x_);
    if (z == nullptr) return CryptoStatus::kFailed;
    secret.resize(length_);
    // Padded in front to length_ bytes, so that both sides derive from the same bytes even when z
    // is small: for a length of 4, 2 becomes 00 00 00 02.
    BN_bn2binpad(z.get(), secret.data(), static_cast<int>(length_));
    return CryptoStatus::kSuccess;
  }

 private:
  static NumberContext Context() { return NumberContext(BN_CTX_secure_new_ex(LibcryptoContext())); }

  Number Power(const Number& base, const Number& exponent) const {
    Number power(BN_new());
    const bool done = BN_mod_exp(power.get(), base.get(), exponent.get(), p_.get(), Context().get());
    return done ? std::move(power) : nullptr;
  }

  size_t length_ = 0;
  Number p_, g_, y_, x_;
};

std::shared_ptr<KeyPair> Create(std::u16string_view, uint32_t) {
  return std::make_shared<DhPair>();  // the size comes with the parameters
}

std::shared_ptr<KeyPair> Import(std::u16string_view type, ByteSpan blob) {
  KeyBlobReader reader(blob);
  const uint32_t magic = reader.TakeUInt32(), length = reader.TakeUInt32();
  const bool is_private = type == u"DHPRIVATEBLOB" && magic == KeyBlobMagic::kDhPrivate;
  // The type named by the caller and the magic in the blob must agree, or nothing is imported.
  if (!is_private && !(type == u"DHPUBLICBLOB" && magic == KeyBlobMagic::kDhPublic)) return nullptr;
  Number p = NumberOf(reader.Take(length)), g = NumberOf(reader.Take(length)),
         y = NumberOf(reader.Take(length));
  Number x = is_private ? NumberOf(reader.Take(length)) : nullptr;
  if (!reader.IsComplete() || BN_is_zero(p.get())) return nullptr;
  return std::make_shared<DhPair>(length, std::move(p), std::move(g), std::move(y), std::move(x));
}

}  // namespace

const KeyPairAlgorithm kDhAlgorithm = {u"DH", Create, Import};

}  // namespace tarn::platform
