/*
 * Derives keys for the AES encryption types and uses them to checksum, encrypt and decrypt
 * messages. The row of kTypes found by enctype settles the hash, the sizes and which of two
 * derivations applies. KerberosKeyEntry computes a shortened HMAC; KerberosKeyEntryEx builds on
 * it, gathers input in pending_, and lets Crypt run the cipher and feed the HMAC with the right
 * side of it. Init comes first, then Update for each piece, and the last piece writes or checks
 * the MAC.
 */
#include "netlib/kerberos/base/aes_enctypes.h"

#include <algorithm>

#include "netlib/base/bytes/endian.h"
#include "netlib/crypto/kdf/password_keys.h"
#include "netlib/crypto/kerberos_ntlm.h"
#include "netlib/crypto/one_shot.h"
#include "netlib/crypto/primitives/constant_time.h"
#include "netlib/crypto/random/random_generator.h"

namespace tarn {

using crypto::AlgorithmId;
using crypto::CipherMode;

namespace {

constexpr int kBlock = 16;
constexpr uint8_t kNoIv[kBlock] = {};

struct AesType {
  int enctype;
  const char* hmac;
  int integrity_key_size;
  // The HMAC is cut to this many leading bytes: HMAC-SHA1 makes 20, of which 12 are sent.
  int mac_size;
  int iterations;  // of the password's, unless the KDC says otherwise
  bool is_sha2;    // RFC 8009
};
constexpr AesType kTypes[] = {
    {KrbEnctype::kAes128Sha1, "HMACSHA1", 16, 12, 4096, false},
    {KrbEnctype::kAes256Sha1, "HMACSHA1", 32, 12, 4096, false},
    {KrbEnctype::kAes128Sha256, "HMACSHA256", 16, 16, 32768, true},
    {KrbEnctype::kAes256Sha384, "HMACSHA384", 24, 24, 32768, true},
};

const AesType* FindType(int enctype) {
  const auto* found = std::ranges::find(kTypes, enctype, &AesType::enctype);
  return found != std::end(kTypes) ? found : nullptr;
}

// The last byte of a derived key's constant.
enum Purpose : uint8_t { kForChecksum = 0x99, kForEncryption = 0xAA, kForIntegrity = 0x55 };

// The constant is the usage in four big-endian bytes, then the purpose: usage 24 for encryption
// gives 00 00 00 18 AA. Different usages and purposes thus never share a constant.
int DeriveForUsage(const KrbKey& base, int usage, uint8_t purpose, int size, ByteString& out) {
  uint8_t constant[5];
  StoreBig(constant, usage);
  constant[4] = purpose;
  return KerbDeriveKey(base, constant, size, out);
}

// RFC 3961, 5.1: the constant is encrypted, and the result again, until there are enough bytes.
int DeriveByCipher(ByteView base, ByteView constant, int size, ByteString& out) {
  String block, derived;
  block.MakeSecure();
  derived.MakeSecure();
  // The cipher needs exactly one block, so the constant is folded to 8 * 16 = 128 bits whatever
  // its length.
  if (int error = crypto::KerberosNFold(8 * kBlock, constant, block)) return error;
  crypto::CryptoAlgorithm aes;
  if (int error = aes.SelectCipher(AlgorithmId::kAes, {.key = base, .mode = CipherMode::kEcb})) return error;
  while (derived.Length() < size) {
    if (int error = aes.GetCipher()->Encrypt(block, false, derived, nullptr)) return error;
    // The block just made is the next input. A 32-byte key takes two rounds, a 16-byte key one.
    if (int error = block.Assign(ByteView(derived).last(kBlock))) return error;
  }
  return out.Assign(size, derived.Data());
}

// RFC 8009, 3.
int DeriveByHmac(const char* hmac, ByteView base, ByteView constant, int size, ByteString& out) {
  constexpr uint8_t kFirst[] = {0, 0, 0, 1};
  // The first byte stays zero as the separator after the constant; the other four hold the size in
  // bits, so 32 bytes are written as 00 00 01 00.
  uint8_t end[5] = {};
  StoreBig(end + 1, 8 * size);
  String input, digest;
  digest.MakeSecure();
  for (ByteView part : {ByteView(kFirst), constant, ByteView(end)})
    if (int error = input.AppendBytes(part)) return error;
  if (int error = crypto::HmacBufferByName(hmac, base, input, digest)) return error;
  // A single HMAC has to yield the whole key, so size may not exceed the digest: 32 bytes for
  // SHA-256, 48 for SHA-384.
  return out.Assign(ByteView(digest).first(static_cast<size_t>(size)));
}

}  // namespace

bool KerbIsAes(int enctype) {
  return FindType(enctype) != nullptr;
}

// The derivation is chosen by base.enctype, so it must be set even on an intermediate key.
int KerbDeriveKey(const KrbKey& base, ByteView constant, int size, ByteString& out) {
  const AesType* type = FindType(base.enctype);
  if (type == nullptr) return KerberosError::kNotSupported;
  return type->is_sha2 ? DeriveByHmac(type->hmac, base.bytes, constant, size, out)
                       : DeriveByCipher(base.bytes, constant, size, out);
}

int KerbAesStringToKey(int enctype, std::string_view password, std::string_view salt, ByteView parameters,
                       ByteString& key) {
  constexpr uint32_t kMostIterations = 1 << 20;  // nobody has signed what the KDC says
  const AesType* type = FindType(enctype);
  if (type == nullptr) return KerberosError::kNotSupported;
  const uint32_t iterations =
      parameters.empty() ? static_cast<uint32_t>(type->iterations) : crypto::ReadUInt32BigEndian(parameters);
  // The comparison is unsigned and comes before the cast to int below, so a huge count can't turn
  // negative there.
  if (iterations == 0 || iterations > kMostIterations) return KerberosError::kUnknownType;

  std::string whole_salt;
  // The SHA-2 types put their name and a zero byte before the salt. The spelling in KrbEnctypeName
  // therefore enters the key: another spelling would give keys that the KDC doesn't have.
  if (type->is_sha2) whole_salt = std::string(KrbEnctypeName(enctype)) + '\0';
  whole_salt += salt;
  const int size = KrbKeySize(enctype);
  KrbKey from_password;
  from_password.enctype = enctype;
  if (int error = crypto::Pbkdf2ByHmacName(type->hmac, BytesOf(password), BytesOf(whole_salt),
                                           static_cast<int>(iterations), size, from_password.bytes))
    return error;
  // The PBKDF2 result is only a base key; the real one is derived from it with this fixed
  // constant.
  return KerbDeriveKey(from_password, BytesOf("kerberos"), size, key);
}

int KerberosKeyEntry::Init(const KrbKey& key, int usage) {
  return InitHmac(key, usage, kForChecksum);
}

int KerberosKeyEntry::InitHmac(const KrbKey& key, int usage, uint8_t purpose) {
  const AesType* type = FindType(key.enctype);
  if (type == nullptr) return KerberosError::kNotSupported;
  String derived;
  derived.MakeSecure();
  if (int error = DeriveForUsage(key, usage, purpose, type->integrity_key_size, derived)) return error;
  size_ = type->mac_size;
  return hmac_.SelectHmacByName(type->hmac, derived);
}

int KerberosKeyEntry::Update(ByteView data, bool final, ByteString& out) {
  if (int error = hmac_.GetMacHasher()->Update(data, final)) return error;
  // Nothing is written to out before the final piece, which Init and Crypt of the derived class
  // rely on.
  return final ? out.AppendBytes(hmac_.GetMacHasher()->GetMac().first(static_cast<size_t>(size_))) : 0;
}

int KerberosKeyEntryEx::Init(const KrbKey& key, int usage, Direction direction) {
  // The same key and usage give two keys, one for the HMAC and one for the cipher, told apart by
  // the purpose.
  if (int error = InitHmac(key, usage, kForIntegrity)) return error;
  String derived;
  derived.MakeSecure();
  if (int error = DeriveForUsage(key, usage, kForEncryption, KrbKeySize(key.enctype), derived)) return error;
  direction_ = direction;
  if (int error = cipher_.SelectCipher(
          AlgorithmId::kAes,
          {.key = derived, .iv = kNoIv, .decrypt = direction == kDecrypt, .mode = CipherMode::kCbcStealing}))
    return error;
  // Can't be null here: InitHmac has already refused an unknown type.
  const AesType* type = FindType(key.enctype);
  integrity_size_ = static_cast<size_t>(type->mac_size);
  signs_ciphertext_ = type->is_sha2;
  confounder_left_ = kBlock;
  pending_.Clear();
  // The SHA-2 types sign the initial vector ahead of the ciphertext. pending_ only fills the
  // output parameter and stays empty.
  if (signs_ciphertext_)
    if (int error = KerberosKeyEntry::Update(kNoIv, false, pending_)) return error;
  // The random confounder goes in as the first block of the plaintext, so equal messages encrypt
  // differently although the initial vector is fixed.
  return direction == kEncrypt ? crypto::RandomGenerator::FillString(kBlock, pending_) : 0;
}

size_t KerberosKeyEntryEx::LeastLength() const {
  // 16 + 12 = 28 bytes for the SHA-1 types, 32 and 40 for the SHA-2 ones. Only right after Init,
  // which sets integrity_size_.
  return kBlock + integrity_size_;
}

int KerberosKeyEntryEx::Update(ByteView data, bool final, ByteString& out) {
  if (int error = pending_.AppendBytes(data)) return error;
  return direction_ == kEncrypt ? Encrypt(final, out) : Decrypt(final, out);
}

int KerberosKeyEntryEx::Encrypt(bool final, ByteString& out) {
  if (int error = Crypt(ByteView(pending_).size(), final, out)) return error;
  return final ? KerberosKeyEntry::Update({}, true, out) : 0;
}

// What comes last may be the integrity value, and is held back.
int KerberosKeyEntryEx::Decrypt(bool final, ByteString& out) {
  // With 100 bytes pending and a 12-byte MAC, 88 go to the cipher. If more data follows, the 12
  // turn out to be ciphertext and go in later.
  const size_t held = std::min(ByteView(pending_).size(), integrity_size_);
  String plaintext;
  if (int error = Crypt(ByteView(pending_).size() - held, final, plaintext)) return error;
  // The confounder may come out over several calls, so what is left of it is counted down.
  const size_t dropped = std::min(ByteView(plaintext).size(), confounder_left_);
  confounder_left_ -= dropped;
  if (int error = out.AppendBytes(ByteView(plaintext).subspan(dropped))) return error;
  if (!final) return 0;
  String mac;
  if (int error = KerberosKeyEntry::Update({}, true, mac)) return error;
  // After the final Crypt only the held bytes remain in pending_, and they are the MAC. Plaintext
  // is already in out by now, so it counts only if this returns 0.
  const bool is_right =
      held == integrity_size_ && crypto::BytesEqualConstantTime(mac.Data(), pending_.Data(), held);
  return is_right ? 0 : KerberosError::kWrongKey;
}

// The cipher takes whole blocks before the last piece; the rest comes again.
int KerberosKeyEntryEx::Crypt(size_t count, bool final, ByteString& out) {
  // out may hold earlier pieces; only what this call adds may be signed.
  const int start = out.Length();
  const ByteView data = ByteView(pending_).first(count);
  int taken = 0;
  if (int error = cipher_.GetCipher()->Encrypt(data, final, out, &taken)) return error;
  // SHA-2 types sign ciphertext: the output when encrypting, the input when decrypting. SHA-1
  // types sign plaintext, confounder included, which is the other way round.
  const bool signs_output = signs_ciphertext_ == (direction_ == kEncrypt);
  const ByteView with_mac = signs_output ? ByteView(out).subspan(static_cast<size_t>(start))
                                         : data.first(static_cast<size_t>(taken));
  if (int error = KerberosKeyEntry::Update(with_mac, false, out)) return error;
  // Must follow the HMAC, since data is a view of pending_. The cipher may have taken fewer bytes
  // than offered, and those stay for the next call.
  pending_.DeleteFront(taken);
  return 0;
}

}  // namespace tarn
