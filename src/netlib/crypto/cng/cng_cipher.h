// AES, AES-GCM and Triple DES by the platform, in ECB, CBC, CFB, CTR, GCM and XTS.
//
// It differs from the library's own ciphers: a call before the last one takes whole blocks or none
// (kPlatformDataLength; XTS takes the whole blocks that there are), CFB has feedback units of any whole bytes, and
// `length` comes back as what was produced or, by Decrypt, decrypted. An error leaves the output as it was; only a
// wrong tag clears it.
#pragma once

#include "netlib/crypto/cng/cng_key_handles.h"
#include "netlib/crypto/interfaces.h"

namespace tarn::crypto {

class CngCipher : public Cipher {
 public:
  // The algorithm is the holder's id: 0 AES, 2 Triple DES, 15 AES-GCM.
  int Init(int algorithm, const CipherSetup& setup) override;
  int Encrypt(const void* data, int* length, ByteString& output, bool final) override;
  int Decrypt(const void* data, int* length, ByteString& output, bool final) override;
  int GetBlockSize() const override { return block_ * 8; }

  int InitAead(const AeadSetup& setup) override;
  int EncryptAead(const void* data, int length, ByteString& output, bool final) override;
  int DecryptAead(const void* data, int length, ByteString& output, bool final) override;

 private:
  struct Options;

  static constexpr int kMaxBlock = 16;

  int InitXts(const CipherSetup& setup, const Options& options);
  int SetSegmentLength(int bytes);
  void SetIv(const void* iv, int length);
  bool TakesAnyLength(bool final) const;
  int MissingInSegment(int length, bool final) const;
  int AppendAndCrypt(bool encrypt, const void* data, int* length, int pad, int fill, ByteString& output);
  int CryptXts(bool encrypt, const void* data, int* length, ByteString& output, bool final);
  int CtrCrypt(uint8_t* data, int length);
  void FillAuthInfo();
  int CryptAead(bool encrypt, const void* data, int length, ByteString& output, bool final);
  void EndMessage();

  int mode_ = CipherMode::kCbc;
  int padding_ = CipherPadding::kNone;
  int block_ = kMaxBlock;    // in bytes
  int segment_ = kMaxBlock;  // what the data must be a multiple of: CFB's feedback unit, else the block
  CngKey key_;
  CngKeyHandles xts_;
  uint8_t iv_[kMaxBlock];
  int iv_length_ = 0;

  String auth_data_;
  int tag_length_ = 0;
  uint8_t tag_[kMaxBlock];
  uint8_t mac_context_[kMaxBlock];
  platform::BCryptAuthInfo info_ = {};  // of the running message, empty when there is none
};

}  // namespace tarn::crypto
