// Key pairs of libcrypto, made from numbers and taken apart again.
#pragma once

#include <openssl/bn.h>

#include <initializer_list>

#include "platform/crypto/key_blob.h"
#include "platform/crypto/key_pairs.h"
#include "platform/crypto/libcrypto.h"

namespace tarn::platform {

using Number = std::unique_ptr<BIGNUM, FreedBy<BN_clear_free>>;
using NumberContext = std::unique_ptr<BN_CTX, FreedBy<BN_CTX_free>>;
using EvpPair = std::unique_ptr<EVP_PKEY, FreedBy<EVP_PKEY_free>>;
using EvpContext = std::unique_ptr<EVP_PKEY_CTX, FreedBy<EVP_PKEY_CTX_free>>;

inline Number NumberOf(ByteSpan bytes) {
  return Number(BN_bin2bn(bytes.data(), static_cast<int>(bytes.size()), nullptr));
}

struct NamedNumber {
  const char* name;
  const BIGNUM* value;  // null: absent
};

// Null when libcrypto refuses the numbers. The group and the point are those of elliptic curves.
EvpPair MakePair(const char* type, std::initializer_list<NamedNumber> numbers, const char* group = nullptr,
                 ByteSpan point = {});

// Null when the key has no such number.
Number NumberFrom(const EvpPair& pair, const char* name);
void AddNumber(KeyBlobWriter& blob, const Number& number, size_t length);

// A second holder of the same key.
inline EvpPair ShareOf(const std::shared_ptr<EVP_PKEY>& pair) {
  return EvpPair(EVP_PKEY_up_ref(pair.get()) == 1 ? pair.get() : nullptr);
}

EvpContext ContextFor(const EvpPair& pair);
KeyBytes SignatureBy(EVP_PKEY_CTX* context, ByteSpan digest);  // empty on failure, and of nothing

// DSA and ECDSA: r and s of `length` bytes each, and libcrypto's form of it.
KeyBytes PairSignatureFromDer(const KeyBytes& der, size_t length);
KeyBytes PairSignatureToDer(ByteSpan signature);

}  // namespace tarn::platform
