/*
 * Keeps private keys in named containers in the process's memory. A context remembers just the
 * name of its container, so an import looks the container up again and puts the key there, where
 * it outlives both handles. The map is shared between threads and touched under its mutex, while
 * blobs are parsed outside it. Failures go through one helper, which sets the last error and gives
 * the 0 to return.
 */
#include "platform/crypto/advapi32.h"

#include <openssl/core_names.h>

#include <map>
#include <mutex>
#include <string>

#include "platform/crypto/entry_points.h"
#include "platform/crypto/evp_pairs.h"
#include "platform/errors.h"
#include "platform/system/random.h"

namespace tarn::platform {

namespace {

using KeyPtr = std::shared_ptr<EVP_PKEY>;

struct CapiContext : CryptoObject {
  std::string container;
};
struct CapiKey : CryptoObject {
  // Shared with the container: destroying the handle leaves the key there, and a later import into
  // the container leaves this one alive.
  KeyPtr key;
};

std::mutex containers_mutex;  // guards the containers, by name, with the key in each
// Never destroyed, so that threads still running at exit find it intact. A null key marks a
// container that was created but not filled.
std::map<std::string, KeyPtr>& Containers() {
  static auto* containers = new std::map<std::string, KeyPtr>;
  return *containers;
}

// Turns the bytes around to have the most significant one first: an exponent stored as 01 00 01 00
// becomes 00 01 00 01, that is 65537.
Number TakeReversed(KeyBlobReader& reader, size_t count) {
  const ByteSpan bytes = reader.Take(count);
  return NumberOf(KeyBytes(bytes.rbegin(), bytes.rend()));
}

// RSA's blob: 8 bytes of header, "RSA2", bits, e; then n, p, q, dp, dq, 1 / q and d, the least significant byte first.
EvpPair ReadRsaBlob(ByteSpan blob) {
  constexpr size_t kHeader = 8;
  // A shorter blob would make the subspan below undefined behaviour.
  if (blob.size() < kHeader) return nullptr;
  KeyBlobReader reader(blob.subspan(kHeader));
  if (reader.TakeUInt32() != KeyBlobMagic::kRsaPrivate) return nullptr;
  const size_t length = reader.TakeUInt32() / 8;
  const auto take = [&](size_t count) { return TakeReversed(reader, count); };
  // The declarators run from left to right, so their order is the blob's layout and must stay.
  // With 2048 bits, length is 256: e takes 4 bytes, n and d 256 each, the other five 128 each,
  // 1156 in all.
  const Number e = take(4), n = take(length), p = take(length / 2), q = take(length / 2),
               dp = take(length / 2), dq = take(length / 2), q_inverse = take(length / 2), d = take(length);
  if (!reader.IsComplete()) return nullptr;
  return MakePair("RSA", {{OSSL_PKEY_PARAM_RSA_E, e.get()},
                          {OSSL_PKEY_PARAM_RSA_N, n.get()},
                          {OSSL_PKEY_PARAM_RSA_D, d.get()},
                          {OSSL_PKEY_PARAM_RSA_FACTOR1, p.get()},
                          {OSSL_PKEY_PARAM_RSA_FACTOR2, q.get()},
                          {OSSL_PKEY_PARAM_RSA_EXPONENT1, dp.get()},
                          {OSSL_PKEY_PARAM_RSA_EXPONENT2, dq.get()},
                          {OSSL_PKEY_PARAM_RSA_COEFFICIENT1, q_inverse.get()}});
}

// DSA's: 8 bytes of header, "DSS4", the bits of p, q, j and x, a counter and a seed; then p, q, j, g, y and x.
EvpPair ReadDsaBlob(ByteSpan blob) {
  constexpr size_t kHeader = 8, kCounterAndSeed = 24;
  constexpr uint32_t kDsaPrivate = 0x34535344;
  if (blob.size() < kHeader) return nullptr;
  KeyBlobReader reader(blob.subspan(kHeader));
  if (reader.TakeUInt32() != kDsaPrivate) return nullptr;
  const size_t p_length = reader.TakeUInt32() / 8, q_length = reader.TakeUInt32() / 8,
               j_length = reader.TakeUInt32() / 8, x_length = reader.TakeUInt32() / 8;
  reader.Take(kCounterAndSeed);
  const Number p = TakeReversed(reader, p_length), q = TakeReversed(reader, q_length);
  // Stepped over, though its length counts: g, y and x are found only behind it. g and y are
  // numbers modulo p and so take its length.
  reader.Take(j_length);
  const Number g = TakeReversed(reader, p_length), y = TakeReversed(reader, p_length),
               x = TakeReversed(reader, x_length);
  if (!reader.IsComplete()) return nullptr;
  return MakePair("DSA", {{OSSL_PKEY_PARAM_FFC_P, p.get()},
                          {OSSL_PKEY_PARAM_FFC_Q, q.get()},
                          {OSSL_PKEY_PARAM_FFC_G, g.get()},
                          {OSSL_PKEY_PARAM_PUB_KEY, y.get()},
                          {OSSL_PKEY_PARAM_PRIV_KEY, x.get()}});
}

int Refuse(int error) {
  SetLastError(error);
  return 0;
}

}  // namespace

int CryptAcquireContextA(CryptoHandle* context, const char* container, const char*, uint32_t,
                         uint32_t flags) {
  // The prefix keeps a user's and the machine's container of the same name apart; a null name
  // means the same as an empty one.
  const std::string name = (flags & CapiFlag::kMachineKeySet ? "machine/" : "user/") +
                           std::string(container != nullptr ? container : "");
  {
    std::lock_guard lock(containers_mutex);
    // Deletion returns before a context is made, so the caller's handle stays unwritten.
    if (flags & CapiFlag::kDeleteKeySet)
      return Containers().erase(name) > 0 ? 1 : Refuse(CapiError::kNoContainer);
    if (flags & CapiFlag::kNewKeySet) {
      // Creates the entry with a null key, in one step with the test for a duplicate.
      if (!Containers().try_emplace(name).second) return Refuse(CapiError::kContainerExists);
    } else if (!Containers().contains(name)) {
      return Refuse(CapiError::kNoContainer);
    }
  }
  auto made = std::make_shared<CapiContext>();
  made->container = name;
  *context = AddCryptoObject(std::move(made));
  return 1;
}

int CryptReleaseContext(CryptoHandle context, uint32_t) {
  return CloseCryptoObject<CapiContext>(context) ? 1 : Refuse(CapiError::kInvalidProvider);
}

int CryptImportKey(CryptoHandle context, const uint8_t* blob, uint32_t length, uint32_t, CryptoHandle* key) {
  const auto owner = CryptoObjectOf<CapiContext>(context);
  if (owner == nullptr) return Refuse(CapiError::kInvalidProvider);
  auto made = std::make_shared<CapiKey>();
  made->key = ReadRsaBlob({blob, length});
  // The magic numbers differ, so at most one reader accepts the blob. If neither does, the
  // container keeps its earlier key.
  if (made->key == nullptr) made->key = ReadDsaBlob({blob, length});
  if (made->key == nullptr) return Refuse(CapiError::kInvalidKey);
  {
    std::lock_guard lock(containers_mutex);
    Containers()[owner->container] = made->key;
  }
  *key = AddCryptoObject(std::move(made));
  return 1;
}

int CryptDestroyKey(CryptoHandle key) {
  return CloseCryptoObject<CapiKey>(key) ? 1 : Refuse(CapiError::kInvalidKey);
}

int CryptGenRandom(CryptoHandle context, uint32_t length, uint8_t* buffer) {
  // The context only has to be valid; the bytes don't depend on its container.
  if (CryptoObjectOf<CapiContext>(context) == nullptr) return Refuse(CapiError::kInvalidProvider);
  return RandomBytes(buffer, length) ? 1 : Refuse(CapiError::kFailed);
}

std::span<const EntryPoint> Advapi32EntryPoints() {
  static constexpr EntryPoint kEntryPoints[] = {
      EntryPointOf<CryptAcquireContextA>("CryptAcquireContextA"),
      EntryPointOf<CryptReleaseContext>("CryptReleaseContext"),
      EntryPointOf<CryptImportKey>("CryptImportKey"),
      EntryPointOf<CryptDestroyKey>("CryptDestroyKey"),
      EntryPointOf<CryptGenRandom>("CryptGenRandom"),
  };
  return kEntryPoints;
}

}  // namespace tarn::platform
