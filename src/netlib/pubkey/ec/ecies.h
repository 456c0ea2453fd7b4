// Encryption to the owner of a key on a curve (ECIES, ISO/IEC 18033-2): each message has a key pair of its own, whose
// secret with the recipient's key becomes the cipher's and the MAC's keys.
//
//   if (int error = IesEncrypt(recipient, {}, message, sealed)) return error;
//   if (int error = IesDecrypt(own_key, {}, sealed, message)) return error;
//
// A sealed message is the message's own point, uncompressed, the ciphertext and the tag. Both sides need the same
// settings. Results are codes of PubkeyError and CryptoError; outputs are written on success only.
#pragma once

#include "netlib/pubkey/records/ec_key_data.h"

namespace tarn::pubkey {

struct IesSettings {
  enum Scheme : int { kAesCbc = 0, kTripleDesCbc = 1, kXor = 2, kAesGcm = 3 };
  enum Hash : int { kSha1 = 0, kSha224 = 1, kSha256 = 2, kSha384 = 3, kSha512 = 4, kRipemd160 = 5 };

  int scheme = kAesCbc;
  int kdf_hash = kSha1;  // not RIPEMD-160
  int mac_hash = kSha1;
  int cipher_key_bits = 256;  // of AES
  int mac_key_bits = 0;       // 0: as long as the MAC; the nonce of AES-GCM has 16 bytes then
  int padding = 2;            // one of crypto::CipherPadding's, for CBC
  int first_counter = 0;      // of the key derivation: 0 or 1
  bool dhaes = true;          // the point goes into the derivation, the length of mac_info into the MAC
  bool zero_mac_key = false;  // zeros in place of the derived MAC key or nonce
  ByteView iv = {};           // of CBC; zeros without
  ByteView kdf_info = {};     // S1
  ByteView mac_info = {};     // S2
};

[[nodiscard]] int IesEncrypt(const EcKeyData& recipient, const IesSettings& settings, ByteView message,
                             ByteString& sealed);
// kIesBadMessage when it was changed, cut short or meant for another key.
[[nodiscard]] int IesDecrypt(const EcKeyData& own_key, const IesSettings& settings, ByteView sealed,
                             ByteString& message);

}  // namespace tarn::pubkey
