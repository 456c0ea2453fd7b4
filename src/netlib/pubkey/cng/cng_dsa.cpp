/*
 * Signs and verifies with DSA keys that CNG holds, and converts keys to and from its blobs. There
 * are two layouts, an old one for up to 1024 bits and a second one that states its hash, standard
 * and lengths; Write and Read are counterparts for both. ImportKey goes through Write, while
 * SetKeySize lets the platform create a key and gets it through ExportKey and Read. The object
 * owns one handle, key_, where zero means none; Sign and Verify then answer kNoKeyHandle.
 */
#include "netlib/pubkey/cng/cng_dsa.h"

#include <utility>

#include "netlib/crypto/cng/entry_points.h"
#include "netlib/pubkey/errors.h"
#include "platform/crypto/key_blob.h"

namespace tarn::pubkey {

namespace {

using crypto::Cng;
using platform::KeyBlobMagic;

constexpr int kMinBits = 512, kOldBits = 1024, kMaxBits = 3072;
constexpr int kOldOrderLength = 20, kOrderLength = 32;

bool FitsBlob(const DsaKeyData& key) {
  const int bits = key.KeyBits();
  // The size decides the length of q: 20 bytes up to 1024 bits, 32 above. A 2048-bit key with a q
  // of 28 bytes is refused.
  return bits >= kMinBits && bits <= kMaxBits &&
         key.q.Length() == (bits <= kOldBits ? kOldOrderLength : kOrderLength);
}

platform::KeyBytes Write(const DsaKeyData& key) {
  const bool is_old = key.KeyBits() <= kOldBits, is_private = !key.x.IsEmpty();
  // The old layout has room for a seed of one fixed length; the second one states the length, so
  // the key's own will do.
  const int seed_length = is_old ? int{platform::kDsaSeedLength} : key.seed.Length();
  const bool has_seed = !key.seed.IsEmpty() && key.seed.Length() == seed_length;
  // Stands in for a missing seed and is as long as q, which is why FitsBlob has to accept the key
  // first: the old layout needs exactly 20 bytes here.
  const platform::KeyBytes unknown_seed(static_cast<size_t>(key.q.Length()), 0xFF);
  const ByteView seed = has_seed ? ByteView(key.seed) : ByteView(unknown_seed);

  platform::KeyBlobWriter blob;
  if (is_old)
    blob.Add(is_private ? KeyBlobMagic::kDsaPrivate : KeyBlobMagic::kDsaPublic);
  else
    blob.Add(is_private ? KeyBlobMagic::kDsaPrivate2 : KeyBlobMagic::kDsaPublic2);
  blob.Add(static_cast<uint32_t>(key.p.Length()));
  if (!is_old) {
    blob.Add(platform::kDsaHashSha256);
    blob.Add(platform::kDsaStandardFips186_3);
    blob.Add(static_cast<uint32_t>(seed.size()));
    blob.Add(static_cast<uint32_t>(key.q.Length()));
  }
  // Seed and counter go together: a seed that is left out, or has the wrong length for the old
  // layout, makes the counter unknown too.
  blob.AddCounter(has_seed ? key.counter : platform::kDsaUnknownCounter);
  blob.Add(seed);
  // The numbers go in with the length they have, so they must be brought to the field sizes
  // beforehand. For a public key x is empty and adds nothing.
  for (const String* number : {&key.q, &key.p, &key.g, &key.y, &key.x}) blob.Add(ByteView(*number));
  return std::move(blob.Blob());
}

int Take(platform::KeyBlobReader& reader, size_t length, String& number) {
  const ByteView bytes = reader.Take(length);
  return number.Assign(static_cast<int>(bytes.size()), bytes.data());
}

int Read(ByteView blob, DsaKeyData& out) {
  platform::KeyBlobReader reader(blob);
  // The reader moves forward with each call, so the fields must be taken in the order in which
  // they lie in the blob.
  const uint32_t magic = reader.TakeUInt32(), length = reader.TakeUInt32();
  const bool is_old = magic == KeyBlobMagic::kDsaPrivate || magic == KeyBlobMagic::kDsaPublic;
  if (!is_old && magic != KeyBlobMagic::kDsaPrivate2 && magic != KeyBlobMagic::kDsaPublic2)
    return PubkeyError::kNoKeyHandle;
  // The old layout doesn't state these two lengths; the second one overwrites them with its own.
  size_t seed_length = platform::kDsaSeedLength, order = kOldOrderLength;
  if (!is_old) {
    reader.Take(8);  // hash and standard
    seed_length = reader.TakeUInt32();
    order = reader.TakeUInt32();
  }
  // Filled in first and moved to `out` at the end, so a damaged blob leaves the caller's key
  // alone.
  DsaKeyData key;
  key.counter = reader.TakeCounter();
  const std::pair<String*, size_t> parts[] = {{&key.seed, seed_length}, {&key.q, order},  {&key.p, length},
                                              {&key.g, length},         {&key.y, length}, {&key.x, order}};
  for (const auto& [number, size] : parts)
    if (int error = Take(reader, size, *number)) return error;
  if (!reader.IsComplete()) return PubkeyError::kDamagedBlob;
  // The reverse of Write: with an unknown counter the seed bytes are filler and must not pass for
  // a real seed.
  if (key.counter == platform::kDsaUnknownCounter) {
    key.counter = 0;
    key.seed.Clear();
  }
  out = std::move(key);
  return 0;
}

}  // namespace

void CngDsa::Close() {
  // Sets key_ to zero while destroying the handle, so a second Close does nothing.
  if (key_ != 0) Cng().bcrypt.DestroyKey(std::exchange(key_, 0));
}

int CngDsa::ImportKey(const DsaKeyData& key) {
  // The data is kept even when the import fails later, for instance with kNoKeyHandle for a size
  // that the blobs can't hold.
  data_ = key;
  Close();
  if (int error = data_.AllocateParts()) return error;
  if (!FitsBlob(data_)) return PubkeyError::kNoKeyHandle;
  // The public part is completed on a copy that serves the blob alone; data_ stays without it.
  // AllocateParts runs again because the copy may have changed.
  DsaKeyData complete = data_;
  if (int error = complete.CompletePublicKey()) return error;
  if (int error = complete.AllocateParts()) return error;
  platform::CryptoHandle provider;
  if (int error = crypto::CngOpenProvider(u"DSA", 0, &provider)) return error;
  const platform::KeyBytes blob = Write(complete);
  // Must agree with Write, which picks the magic by the same test for a private value.
  const char16_t* type = key.x.IsEmpty() ? u"DSAPUBLICBLOB" : u"DSAPRIVATEBLOB";
  return Cng().bcrypt.ImportKeyPair(provider, type, &key_, blob.data(), static_cast<uint32_t>(blob.size()));
}

int CngDsa::CreateKey(int bits) {
  platform::CryptoHandle provider;
  if (int error = crypto::CngOpenProvider(u"DSA", 0, &provider)) return error;
  // Overwrites key_, so there must be no handle yet; SetKeySize sees to that.
  if (int error = Cng().bcrypt.GenerateKeyPair(provider, &key_, static_cast<uint32_t>(bits))) return error;
  const int error = Cng().bcrypt.FinalizeKeyPair(key_);
  // A key pair that isn't finalized can't be used, and a handle left in key_ would pass for a
  // finished key.
  if (error != 0) Close();
  return error;
}

int CngDsa::SetKeySize(int bits, DsaKeyData& key) {
  // With a key already there `bits` has no effect, and that key is exported as it is.
  if (key_ == 0)
    if (int error = CreateKey(bits)) return error;
  return ExportKey(key);
}

int CngDsa::ExportKey(DsaKeyData& key) const {
  constexpr char16_t kType[] = u"DSAPRIVATEBLOB";
  uint32_t length = 0;
  // Asks for the length first; the second call fills a buffer of that size.
  if (int error = Cng().bcrypt.ExportKey(key_, kType, nullptr, 0, &length)) return error;
  platform::KeyBytes blob(length);
  if (int error = Cng().bcrypt.ExportKey(key_, kType, blob.data(), length, &length)) return error;
  return Read(blob, key);
}

int CngDsa::Verify(ByteView digest, ByteView signature, bool* valid) {
  *valid = false;
  if (key_ == 0) return PubkeyError::kNoKeyHandle;
  const int status = Cng().bcrypt.VerifySignature(key_, digest.data(), static_cast<uint32_t>(digest.size()),
                                                  signature.data(), static_cast<uint32_t>(signature.size()));
  *valid = status == 0;
  // A signature that doesn't match is an answer and no error: the result is 0 with `valid` false.
  // Other statuses go back to the caller.
  return status == platform::CryptoStatus::kBadSignature ? 0 : status;
}

int CngDsa::Sign(ByteView digest, ByteString& signature) {
  if (key_ == 0) return PubkeyError::kNoKeyHandle;
  const auto length = static_cast<uint32_t>(digest.size());
  uint32_t result = 0;
  const auto& sign = Cng().bcrypt.SignHash;
  // The first call signs nothing and reports the signature's length, to which the output is then
  // sized.
  if (int error = sign(key_, digest.data(), length, nullptr, 0, &result)) return error;
  if (int error = signature.SetLength(static_cast<int>(result))) return error;
  return sign(key_, digest.data(), length, signature.Bytes(), result, &result);
}

int CngDsa::Reset() {
  // Gives up the handle but leaves data_ as it is.
  Close();
  return 0;
}

}  // namespace tarn::pubkey
