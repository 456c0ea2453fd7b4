/*
 * Runs Diffie-Hellman through the platform's CNG functions. The group and the keys cross over as
 * blobs, a few 32-bit fields followed by big-endian numbers that all have the length LengthFor
 * gives for the prime. DeriveKey imports both sides' keys, lets the platform agree on a secret and
 * derive bytes from it; the plain secret and the hashed key differ in the derivation function and
 * its buffers. Key and secret handles sit in Owned objects, which release them on each way out.
 */
#include "netlib/pubkey/cng/cng_dh.h"

#include <algorithm>

#include "netlib/crypto/cng/entry_points.h"
#include "netlib/pubkey/errors.h"
#include "platform/crypto/key_blob.h"

namespace tarn::pubkey {

namespace {

using crypto::Cng;
using platform::CryptoHandle;
using platform::KdfBuffer;
using platform::KeyBlobMagic;
using platform::KeyBlobWriter;

// In bytes, which makes 4096 bits.
constexpr size_t kMaxLength = 512;

size_t LengthFor(const BigInteger& p) {
  // Rounds up to whole 64-bit units: 1024 bits take 128 bytes, 1025 bits take 136.
  return static_cast<size_t>(p.GetBitLength() + 63) / 64 * 8;
}

int OpenProvider(const BigInteger& p, CryptoHandle* provider) {
  // Refuses a large group before anything is asked of the platform.
  if (LengthFor(p) > kMaxLength) return PubkeyError::kDhGroupRefused;
  return crypto::CngOpenProvider(u"DH", 0, provider);
}

void Add(KeyBlobWriter& blob, size_t length, std::initializer_list<const BigInteger*> numbers) {
  for (const BigInteger* number : numbers) number->ToBytesBE(blob.AddSpace(length), length);
}

// Holds a handle and destroys it at the end of the scope, with the function that the template
// argument picks from the table of entry points. Zero means that nothing was received. Not to be
// copied, as both copies would destroy the same handle.
template <auto CngBcryptSetMember>
class Owned {
 public:
  ~Owned() {
    if (handle_ != 0) (Cng().bcrypt.*CngBcryptSetMember)(handle_);
  }
  CryptoHandle* Receive() { return &handle_; }
  CryptoHandle Get() const { return handle_; }

 private:
  CryptoHandle handle_ = 0;
};
using OwnedKey = Owned<&crypto::CngBcryptSet::DestroyKey>;
using OwnedSecret = Owned<&crypto::CngBcryptSet::DestroySecret>;

// References alone, for use within one call: the 0 that CngComputeDhSecret passes as own_public
// lives just until that call ends.
struct KeyNumbers {
  const BigInteger& own_public;
  const BigInteger& x;
};

int ImportKey(const char16_t* type, uint32_t magic, const DhGroup& group,
              std::initializer_list<const BigInteger*> values, OwnedKey& key) {
  CryptoHandle provider;
  if (int error = OpenProvider(group.p, &provider)) return error;
  const size_t length = LengthFor(group.p);
  KeyBlobWriter blob;
  blob.Add(magic);
  blob.Add(static_cast<uint32_t>(length));
  // After the magic and the length come p and g, then the public value and, for a private key, x.
  // The blob type, the magic and the number of values have to match.
  Add(blob, length, {&group.p, &group.g});
  Add(blob, length, values);
  return Cng().bcrypt.ImportKeyPair(provider, type, key.Receive(), blob.Blob().data(),
                                    static_cast<uint32_t>(blob.Blob().size()));
}

int DeriveKey(const BigInteger& peer_public, const KeyNumbers& own, const DhGroup& group,
              const char16_t* function, std::initializer_list<KdfBuffer> buffers, ByteString& key) {
  OwnedKey peer_key, own_key;
  OwnedSecret secret;
  if (int error = ImportKey(u"DHPUBLICBLOB", KeyBlobMagic::kDhPublic, group, {&peer_public}, peer_key))
    return error;
  if (int error =
          ImportKey(u"DHPRIVATEBLOB", KeyBlobMagic::kDhPrivate, group, {&own.own_public, &own.x}, own_key))
    return error;
  if (int error = Cng().bcrypt.SecretAgreement(own_key.Get(), peer_key.Get(), secret.Receive())) return error;

  // The list points into the caller's buffers, which have to live until both derivations are done.
  const platform::KdfBufferList list{0, static_cast<uint32_t>(buffers.size()), buffers.begin()};
  uint32_t length = 0;
  // Without an output buffer the call just reports the length; the second one fills the key.
  if (int error = Cng().bcrypt.DeriveKey(secret.Get(), function, &list, nullptr, 0, &length)) return error;
  if (int error = key.SetLength(static_cast<int>(length))) return error;
  return Cng().bcrypt.DeriveKey(secret.Get(), function, &list, key.Bytes(), length, &length);
}

// Keeps a pointer to the bytes and copies nothing.
KdfBuffer BufferOf(KdfBuffer::Type type, ByteView bytes) {
  return {static_cast<uint32_t>(bytes.size()), type, bytes.data()};
}

}  // namespace

int CngGenerateDhKey(const DhGroup& group, BigInteger& x, BigInteger& own_public) {
  CryptoHandle provider;
  OwnedKey key;
  if (int error = OpenProvider(group.p, &provider)) return error;
  const size_t length = LengthFor(group.p);
  KeyBlobWriter parameters;
  // The size of the whole structure: three 32-bit fields and two numbers, so 268 bytes for a
  // length of 128.
  parameters.Add(static_cast<uint32_t>(2 * length + 12));
  parameters.Add(KeyBlobMagic::kDhParameters);
  parameters.Add(static_cast<uint32_t>(length));
  Add(parameters, length, {&group.p, &group.g});

  auto& bcrypt = Cng().bcrypt;
  if (int error = bcrypt.GenerateKeyPair(provider, key.Receive(), static_cast<uint32_t>(length * 8)))
    return error;
  // The group has to be set between creating the key pair and finalizing it, as finalizing
  // generates the key and ends the changes.
  if (int error = bcrypt.SetProperty(key.Get(), u"DHParameters", parameters.Blob().data(),
                                     static_cast<uint32_t>(parameters.Blob().size())))
    return error;
  if (int error = bcrypt.FinalizeKeyPair(key.Get())) return error;
  // Two 32-bit fields, then p, g, the public value and x. With a length of 128 that is 520 bytes,
  // with the public value at 264 and x at 392.
  platform::KeyBytes blob(8 + 4 * length);
  uint32_t exported = 0;
  if (int error = bcrypt.ExportKey(key.Get(), u"DHPRIVATEBLOB", blob.data(),
                                   static_cast<uint32_t>(blob.size()), &exported))
    return error;
  // Written after the last call that can fail, so an error leaves both outputs as they were.
  own_public = BigInteger::FromBytes(ByteView(blob).subspan(8 + 2 * length, length));
  x = BigInteger::FromBytes(ByteView(blob).subspan(8 + 3 * length, length));
  return 0;
}

int CngComputeDhSecret(const BigInteger& peer_public, const BigInteger& x, const DhGroup& group,
                       BigInteger& z) {
  String secret;
  // The secret is peer_public^x modulo p, for which the own public value isn't needed; 0 fills its
  // place in the blob. TRUNCATE hands out the secret without hashing it.
  if (int error = DeriveKey(peer_public, {0, x}, group, u"TRUNCATE", {}, secret)) return error;
  std::reverse(secret.Bytes(), secret.Bytes() + secret.Length());  // the least significant byte came first
  z = BigInteger::FromBytes(secret);
  return 0;
}

int DhAgreeCngWithKdf(const BigInteger& peer_public, const BigInteger& own_public, const BigInteger& x,
                      const DhGroup& group, const DhKdf& kdf, ByteString& key) {
  String hash_name, hash_name_utf16;
  if (int error = hash_name.AssignSz(kdf.hash_name)) return error;
  // CNG names its algorithms in upper case and UTF-16, so "sha256" has to become u"SHA256".
  StrToUpperAscii(hash_name);
  if (int error = hash_name_utf16.AssignUtf16FromCodePage(hash_name.Data(), 0)) return error;
  // The converted name is a local that the first buffer points to, and it outlives the call. An
  // empty prepend or append is still passed, with length 0.
  return DeriveKey(
      peer_public, {own_public, x}, group, kdf.function,
      {BufferOf(KdfBuffer::kHashAlgorithm, hash_name_utf16), BufferOf(KdfBuffer::kSecretPrepend, kdf.prepend),
       BufferOf(KdfBuffer::kSecretAppend, kdf.append)},
      key);
}

}  // namespace tarn::pubkey
