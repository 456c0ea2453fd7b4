/*
 * Seals a message to a public key and opens it again, with one derivation for both directions.
 * After CheckSettings, DeriveKeys turns the agreed secret into one run of bytes and cuts it into
 * MessageKeys, with which Seal or Open then works. Both sides reach the same keys because each
 * passes the same bytes of the message's point. CheckSettings has to come first, since the later
 * helpers index kHashIds without a check of their own. AES-GCM goes its own way: it makes its own
 * tag, and its nonce takes the place of the MAC key.
 */
#include "netlib/pubkey/ec/ecies.h"

#include "netlib/crypto/algorithm.h"
#include "netlib/crypto/errors.h"
#include "netlib/crypto/kdf/key_expansion.h"
#include "netlib/crypto/mac/hmac_context.h"
#include "netlib/crypto/primitives/constant_time.h"
#include "netlib/pubkey/ec/curve_params.h"
#include "netlib/pubkey/ec/ecdh.h"
#include "netlib/pubkey/errors.h"

namespace tarn::pubkey {

namespace {

using crypto::AlgorithmId;
using crypto::CipherMode;

constexpr int kGcmTagLength = 16;
constexpr int kTripleDesKeyLength = 24;
constexpr uint8_t kZeros[16] = {};

// Indexed by IesSettings::Hash, so the order here has to follow that enumeration.
constexpr int kHashIds[] = {AlgorithmId::kSha1,   AlgorithmId::kSha224, AlgorithmId::kSha256,
                            AlgorithmId::kSha384, AlgorithmId::kSha512, AlgorithmId::kRipemd160};

struct MessageKeys {
  String cipher_key;  // or what the message is XORed with
  String mac_key;     // or the nonce
};

int CheckSettings(const EcKeyData& key, const IesSettings& settings) {
  if (HasEncodedKeys(key.curve_id)) return PubkeyError::kEcUnsupported;
  const bool is_gcm = settings.scheme == IesSettings::kAesGcm;
  // AES-GCM never looks up mac_hash, so any value passes there.
  if (!is_gcm && (settings.mac_hash < IesSettings::kSha1 || settings.mac_hash > IesSettings::kRipemd160))
    return PubkeyError::kIesMacHash;
  if (settings.kdf_hash < IesSettings::kSha1 || settings.kdf_hash > IesSettings::kSha512)
    return PubkeyError::kIesKdfHash;
  if (settings.scheme < IesSettings::kAesCbc || settings.scheme > IesSettings::kAesGcm)
    return PubkeyError::kIesScheme;
  return settings.cipher_key_bits < 0 ? int{crypto::CryptoError::kKeyLength} : 0;
}

// IesDecrypt cuts the sealed message by this, so it has to equal what Seal appends: 20 bytes with
// SHA-1, 16 with AES-GCM.
int TagLength(const IesSettings& settings) {
  return settings.scheme == IesSettings::kAesGcm ? kGcmTagLength
                                                 : crypto::GetHashSize(kHashIds[settings.mac_hash]);
}

// With kXor the key is as long as the message, so the derivation grows with it; triple DES ignores
// cipher_key_bits.
int CipherKeyLength(const IesSettings& settings, size_t message_length) {
  if (settings.scheme == IesSettings::kXor) return static_cast<int>(message_length);
  return settings.scheme == IesSettings::kTripleDesCbc ? kTripleDesKeyLength : settings.cipher_key_bits / 8;
}

// On encryption own is the message's key pair and peer the recipient; on decryption own is the
// recipient's key and peer holds the message's point. The argument point is the message's in both
// cases.
int DeriveKeys(const EcKeyData& own, const EcKeyData& peer, ByteView point, const IesSettings& settings,
               size_t message_length, MessageKeys& keys) {
  String secret, input, material;
  if (int error = EcdhComputeSharedSecret(own, peer, secret)) return error;
  const bool is_gcm = settings.scheme == IesSettings::kAesGcm;
  // The point enters the derivation in front of the secret under dhaes, or as the KDF's info with
  // AES-GCM, for which kdf_info and dhaes therefore have no effect.
  if (settings.dhaes && !is_gcm)
    if (int error = input.AppendBytes(point.data(), static_cast<int>(point.size()))) return error;
  if (int error = input.Append(secret.View())) return error;

  const int cipher_length = CipherKeyLength(settings, message_length);
  // The defaults ask for 256 / 8 + 20 = 52 bytes: 0 to 31 become the cipher's key and 32 to 51 the
  // MAC's. AES-GCM asks for 32 + 16 = 48.
  const int mac_length = settings.mac_key_bits > 0 ? settings.mac_key_bits / 8 : TagLength(settings);
  if (int error =
          crypto::HashCounterKdf(input, is_gcm ? point : settings.kdf_info, kHashIds[settings.kdf_hash],
                                 cipher_length + mac_length, settings.first_counter != 0, material))
    return error;
  // Here the MAC key leads, so its place doesn't depend on the message's length. With SHA-1 and a
  // message of 10 bytes, bytes 0 to 19 are the MAC key and 20 to 29 the key stream.
  const bool mac_first = settings.scheme == IesSettings::kXor && settings.dhaes;
  const uint8_t* bytes = material.Bytes();
  if (int error = keys.cipher_key.Assign(cipher_length, bytes + (mac_first ? mac_length : 0))) return error;
  if (int error = keys.mac_key.Assign(mac_length, bytes + (mac_first ? 0 : cipher_length))) return error;
  // The amount of derived material doesn't change with this, so the cipher key is the same with or
  // without the setting.
  if (settings.zero_mac_key) {
    keys.mac_key.Clear();
    return keys.mac_key.SetLength(mac_length);
  }
  return 0;
}

int Tag(const IesSettings& settings, const MessageKeys& keys, ByteView ciphertext, ByteString& tag) {
  crypto::HmacContext hmac;
  if (int error = hmac.Init(crypto::HashLocalIndex(kHashIds[settings.mac_hash]), keys.mac_key)) return error;
  if (int error = hmac.Update(ciphertext)) return error;
  return hmac.FinalWithBitLength(settings.mac_info, settings.dhaes, tag);
}

int RunCipher(const IesSettings& settings, const MessageKeys& keys, bool decrypt, ByteView data,
              ByteString& out) {
  crypto::CipherSetup setup;
  setup.key = keys.cipher_key;
  setup.decrypt = decrypt;
  setup.padding = settings.padding;
  setup.mode = CipherMode::kCbc;
  const bool is_triple_des = settings.scheme == IesSettings::kTripleDesCbc;
  // Without an IV, AES takes all 16 zeros and triple DES the first 8, one block each.
  setup.iv = !settings.iv.empty() ? settings.iv : ByteView(kZeros).first(is_triple_des ? 8 : 16);
  crypto::CryptoAlgorithm holder;
  const int id = is_triple_des ? AlgorithmId::kTripleDes : AlgorithmId::kAes;
  if (int error = holder.SelectCipher(id, setup)) return error;
  crypto::Cipher& cipher = *holder.GetCipher();
  return decrypt ? cipher.Decrypt(data, true, out, nullptr) : cipher.Encrypt(data, true, out, nullptr);
}

// The ciphertext with its tag, and back.
int RunGcm(const MessageKeys& keys, bool decrypt, ByteView data, ByteString& out) {
  crypto::CipherSetup setup;
  setup.key = keys.cipher_key;
  setup.decrypt = decrypt;
  setup.mode = CipherMode::kGcm;
  crypto::CryptoAlgorithm holder;
  if (int error = holder.SelectCipher(AlgorithmId::kAesGcm, setup)) return error;
  crypto::AeadSetup aead;
  aead.nonce = keys.mac_key;
  aead.tag_length = kGcmTagLength;
  if (int error = holder.InitAead(aead)) return error;
  crypto::Cipher& cipher = *holder.GetCipher();
  return decrypt ? cipher.DecryptAead(data, true, out) : cipher.EncryptAead(data, true, out);
}

// XOR undoes itself, so both directions use this. The loop reads one key byte for each data byte,
// which holds because IesEncrypt derives for message.size() and IesDecrypt for the body without
// its tag.
int ApplyKeyStream(const MessageKeys& keys, ByteView data, ByteString& out) {
  if (int error = out.Assign(static_cast<int>(data.size()), data.data())) return error;
  for (int i = 0; i < out.Length(); ++i) out.Bytes()[i] ^= keys.cipher_key.Bytes()[i];
  return 0;
}

int Seal(const IesSettings& settings, const MessageKeys& keys, ByteView message, ByteString& out) {
  if (settings.scheme == IesSettings::kAesGcm) return RunGcm(keys, false, message, out);
  if (int error = settings.scheme == IesSettings::kXor ? ApplyKeyStream(keys, message, out)
                                                       : RunCipher(settings, keys, false, message, out))
    return error;
  String tag;
  if (int error = Tag(settings, keys, out, tag)) return error;
  return out.Append(tag.View());
}

int Open(const IesSettings& settings, const MessageKeys& keys, ByteView body, ByteString& message) {
  if (settings.scheme == IesSettings::kAesGcm) {
    const int error = RunGcm(keys, true, body, message);
    return error == crypto::CryptoError::kBadTag ? int{PubkeyError::kIesBadMessage} : error;
  }
  String tag;
  // Needs a body at least as long as the tag, or the subtraction wraps; IesDecrypt checks that
  // beforehand.
  const ByteView ciphertext = body.first(body.size() - static_cast<size_t>(TagLength(settings)));
  if (int error = Tag(settings, keys, ciphertext, tag)) return error;
  // The tag covers the ciphertext, so it can be tested before anything is decrypted. The time
  // taken doesn't tell how many leading bytes matched.
  if (!crypto::BytesEqualConstantTime(tag.Data(), body.data() + ciphertext.size(),
                                      static_cast<size_t>(tag.Length())))
    return PubkeyError::kIesBadMessage;
  return settings.scheme == IesSettings::kXor ? ApplyKeyStream(keys, ciphertext, message)
                                              : RunCipher(settings, keys, true, ciphertext, message);
}

}  // namespace

int IesEncrypt(const EcKeyData& recipient, const IesSettings& settings, ByteView message,
               ByteString& sealed) {
  if (int error = CheckSettings(recipient, settings)) return error;
  if (!recipient.HasPublicKey()) return PubkeyError::kEcNoPublicKey;
  EcKeyData own;
  String point, body;
  MessageKeys keys;
  if (int error = own.GenerateKey(recipient.curve_id)) return error;
  if (int error = own.GetEncodedPoint(false, point)) return error;
  if (int error = DeriveKeys(own, recipient, point, settings, message.size(), keys)) return error;
  if (int error = Seal(settings, keys, message, body)) return error;
  return sealed.Concat(point, body);
}

int IesDecrypt(const EcKeyData& own_key, const IesSettings& settings, ByteView sealed, ByteString& message) {
  constexpr uint8_t kUncompressed = 4;
  if (int error = CheckSettings(own_key, settings)) return error;
  if (!own_key.HasPrivateKey()) return PubkeyError::kEcNoPrivateKey;
  const EcCurveParams* curve = EcCurveOf(own_key.curve_id);
  if (curve == nullptr) return PubkeyError::kEcInvalidKey;
  // On a 32-byte field the point takes 2 · 32 + 1 = 65 bytes. With a 20-byte tag fewer than 85
  // bytes are refused, while exactly 85 hold an empty ciphertext.
  const auto point_length = static_cast<size_t>(2 * curve->FieldByteLength() + 1);
  const auto tag_length = static_cast<size_t>(TagLength(settings));
  if (sealed.size() < point_length + tag_length || sealed[0] != kUncompressed)
    return PubkeyError::kIesBadMessage;

  EcKeyData peer;
  // Set first, since SetEncodedPoint takes the length of the coordinates from it.
  peer.curve_id = own_key.curve_id;
  MessageKeys keys;
  String opened;
  const ByteView point = sealed.first(point_length), body = sealed.subspan(point_length);
  if (int error = peer.SetEncodedPoint(point)) return error;
  if (int error = DeriveKeys(own_key, peer, point, settings, body.size() - tag_length, keys)) return error;
  if (int error = Open(settings, keys, body, opened)) return error;
  return opened.CopyTo(message);
}

}  // namespace tarn::pubkey
