#include "netlib/crypto/one_shot.h"

namespace tarn::crypto {

int HashBufferByName(ByteView data, const char* hash_name, ByteString& out) {
  return HashBufferById(HashAlgorithmIdFromName(hash_name), data, out);
}

int HashBufferById(int id, ByteView data, ByteString& out) {
  CryptoAlgorithm hash;
  if (int error = hash.SelectHash(id)) return error;
  if (int error = hash.GetHasher()->Update(data, true)) return error;
  return out.Assign(hash.GetHasher()->GetDigest());
}

int HmacBufferByName(const char* hmac_name, ByteView key, ByteView data, ByteString& out) {
  return HmacBufferById(HmacAlgorithmIdFromName(hmac_name), key, data, out);
}

int HmacBufferById(int id, ByteView key, ByteView data, ByteString& out) {
  CryptoAlgorithm hmac;
  if (int error = hmac.SelectHmac(id, key)) return error;
  if (int error = hmac.GetMacHasher()->Update(data, true)) return error;
  return out.Assign(hmac.GetMacHasher()->GetMac());
}

int HashParts(CryptoAlgorithm& hash, std::initializer_list<ByteView> parts, ByteString& out) {
  if (int error = hash.Reset()) return error;
  for (ByteView part : parts)
    if (int error = hash.GetHasher()->Update(part, false)) return error;
  if (int error = hash.GetHasher()->Update({}, true)) return error;
  return out.Assign(hash.GetHasher()->GetDigest());
}

}  // namespace tarn::crypto
