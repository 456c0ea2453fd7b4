/*
 * Carries RSA keys between RsaKeyData and the platform's key blobs. Both directions depend on one
 * layout: the magic, the modulus size in bits, the lengths of e, n, p and q, then those four
 * numbers, and in the full private form dp, dq, q_inverse and d after them. The magic alone tells
 * the reader whether the last four follow.
 */
#include "netlib/pubkey/cng/rsa_key_blob.h"

#include <utility>

#include "netlib/pubkey/errors.h"
#include "platform/crypto/key_blob.h"

namespace tarn::pubkey {

using platform::KeyBlobMagic;

CngKeyBlob RsaKeyToCngBlob(const RsaKeyData& key) {
  const bool has_primes = !key.p.IsEmpty() && !key.q.IsEmpty();
  const bool is_full =
      has_primes && !key.dp.IsEmpty() && !key.dq.IsEmpty() && !key.q_inverse.IsEmpty() && !key.d.IsEmpty();
  const uint32_t magic = is_full      ? KeyBlobMagic::kRsaFullPrivate
                         : has_primes ? KeyBlobMagic::kRsaPrivate
                                      : KeyBlobMagic::kRsaPublic;
  // A public blob still has four lengths, with 0 for both primes; one prime without the other
  // counts as none.
  const String none, *p = has_primes ? &key.p : &none, *q = has_primes ? &key.q : &none;
  platform::KeyBlobWriter blob;
  blob.Add(magic);
  blob.Add(static_cast<uint32_t>(key.n.Length() * 8));
  for (const String* number : {&key.e, &key.n, p, q}) blob.Add(static_cast<uint32_t>(number->Length()));
  for (const String* number : {&key.e, &key.n, p, q}) blob.Add(ByteView(*number));
  if (is_full)
    for (const String* number : {&key.dp, &key.dq, &key.q_inverse, &key.d}) blob.Add(ByteView(*number));
  const char16_t* type = is_full ? u"RSAFULLPRIVATEBLOB" : has_primes ? u"RSAPRIVATEBLOB" : u"RSAPUBLICBLOB";
  return {type, std::move(blob.Blob())};
}

int RsaKeyFromCngBlob(ByteView blob, RsaKeyData& out) {
  platform::KeyBlobReader reader(blob);
  const bool is_full = reader.TakeUInt32() == KeyBlobMagic::kRsaFullPrivate;
  reader.TakeUInt32();  // the size in bits
  const uint32_t e = reader.TakeUInt32(), n = reader.TakeUInt32(), p = reader.TakeUInt32(),
                 q = reader.TakeUInt32();
  RsaKeyData key;
  // The last four have no lengths of their own: with an n of 256 bytes and primes of 128, dp, dq
  // and q_inverse take 128 each and d takes 256.
  const std::pair<String*, uint32_t> parts[] = {{&key.e, e},  {&key.n, n},  {&key.p, p},         {&key.q, q},
                                                {&key.dp, p}, {&key.dq, q}, {&key.q_inverse, p}, {&key.d, n}};
  for (const auto& [number, length] : std::span(parts).first(is_full ? 8 : 4)) {
    const ByteView bytes = reader.Take(length);
    if (int error = number->Assign(static_cast<int>(bytes.size()), bytes.data())) return error;
  }
  // Checked before the move, so a damaged blob leaves out as it was.
  if (!reader.IsComplete()) return PubkeyError::kDamagedBlob;
  out = std::move(key);
  return 0;
}

}  // namespace tarn::pubkey
