/*
 * Moves keys and signatures between libcrypto's objects and plain numbers or bytes. MakePair
 * builds a key from named numbers, while NumberFrom and AddNumber take one apart into a blob.
 * SignatureBy returns what libcrypto produces, and the two PairSignature functions translate
 * between DER and halves of fixed length.
 */
#include "platform/crypto/evp_pairs.h"

#include <openssl/core_names.h>
#include <openssl/crypto.h>
#include <openssl/ec.h>
#include <openssl/param_build.h>

namespace tarn::platform {

namespace {

using Signature = std::unique_ptr<ECDSA_SIG, FreedBy<ECDSA_SIG_free>>;

}  // namespace

EvpPair MakePair(const char* type, std::initializer_list<NamedNumber> numbers, const char* group,
                 ByteSpan point) {
  const std::unique_ptr<OSSL_PARAM_BLD, FreedBy<OSSL_PARAM_BLD_free>> builder(OSSL_PARAM_BLD_new());
  // The builder holds only pointers to these numbers until OSSL_PARAM_BLD_to_param copies them, so
  // they must live until then.
  for (const NamedNumber& number : numbers)
    if (number.value != nullptr) OSSL_PARAM_BLD_push_BN(builder.get(), number.name, number.value);
  if (group != nullptr) OSSL_PARAM_BLD_push_utf8_string(builder.get(), OSSL_PKEY_PARAM_GROUP_NAME, group, 0);
  if (!point.empty())
    OSSL_PARAM_BLD_push_octet_string(builder.get(), OSSL_PKEY_PARAM_PUB_KEY, point.data(), point.size());
  const std::unique_ptr<OSSL_PARAM, FreedBy<OSSL_PARAM_free>> params(OSSL_PARAM_BLD_to_param(builder.get()));

  const EvpContext context(EVP_PKEY_CTX_new_from_name(LibcryptoContext(), type, nullptr));
  EVP_PKEY* pair = nullptr;
  if (params == nullptr || EVP_PKEY_fromdata_init(context.get()) <= 0 ||
      EVP_PKEY_fromdata(context.get(), &pair, EVP_PKEY_KEYPAIR, params.get()) <= 0)
    return nullptr;
  return EvpPair(pair);
}

Number NumberFrom(const EvpPair& pair, const char* name) {
  BIGNUM* number = nullptr;
  return EVP_PKEY_get_bn_param(pair.get(), name, &number) > 0 ? Number(number) : nullptr;
}

void AddNumber(KeyBlobWriter& blob, const Number& number, size_t length) {
  // Pads with zeros in front: the number 5 in a length of 32 becomes 31 zero bytes and 05.
  BN_bn2binpad(number.get(), blob.AddSpace(length), static_cast<int>(length));
}

EvpContext ContextFor(const EvpPair& pair) {
  return EvpContext(EVP_PKEY_CTX_new_from_pkey(LibcryptoContext(), pair.get(), nullptr));
}

KeyBytes SignatureBy(EVP_PKEY_CTX* context, ByteSpan digest) {
  size_t length = 0;
  if (digest.empty()) return {};
  // The first call asks for the greatest length, the second sets the real one. A DER signature can
  // turn out shorter, hence the resize at the end.
  if (EVP_PKEY_sign(context, nullptr, &length, digest.data(), digest.size()) <= 0) return {};
  KeyBytes signature(length);
  if (EVP_PKEY_sign(context, signature.data(), &length, digest.data(), digest.size()) <= 0) return {};
  signature.resize(length);
  return signature;
}

KeyBytes PairSignatureFromDer(const KeyBytes& der, size_t length) {
  // A separate pointer, because d2i_ECDSA_SIG advances the one it is given.
  const uint8_t* begin = der.data();
  const Signature signature(d2i_ECDSA_SIG(nullptr, &begin, static_cast<long>(der.size())));
  if (signature == nullptr) return {};
  KeyBytes pair(2 * length);
  BN_bn2binpad(ECDSA_SIG_get0_r(signature.get()), pair.data(), static_cast<int>(length));
  BN_bn2binpad(ECDSA_SIG_get0_s(signature.get()), pair.data() + length, static_cast<int>(length));
  return pair;
}

KeyBytes PairSignatureToDer(ByteSpan signature) {
  const Signature pair(ECDSA_SIG_new());
  const size_t half = signature.size() / 2;
  // ECDSA_SIG_set0 takes over both numbers; without release() they would be freed twice.
  ECDSA_SIG_set0(pair.get(), NumberOf(signature.first(half)).release(),
                 NumberOf(signature.subspan(half)).release());
  uint8_t* der = nullptr;
  const int length = i2d_ECDSA_SIG(pair.get(), &der);
  // OPENSSL_free is a macro, so it can't be the argument of FreedBy.
  const std::unique_ptr<uint8_t, decltype([](uint8_t* bytes) { OPENSSL_free(bytes); })> owned(der);
  return length > 0 ? KeyBytes(der, der + length) : KeyBytes();
}

}  // namespace tarn::platform
