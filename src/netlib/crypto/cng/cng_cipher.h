// AES, AES-GCM and Triple DES by the platform, in ECB, CBC, CFB, CTR, GCM and XTS.
//
// It differs from the library's own ciphers: a call before the last one takes whole blocks or none
// (kPlatformDataLength; XTS takes the whole blocks that there are), CFB has feedback units of any whole bytes, and
// `done` is what was produced or, by Decrypt, decrypted. An error leaves the output as it was; only a
// wrong tag clears it.
#pragma once

#include "netlib/crypto/cng/cng_key_handles.h"
#include "netlib/crypto/interfaces.h"

namespace tarn::crypto {

class CngCipher : public Cipher {
 public:
  // The algorithm is an AlgorithmId.
  int Init(int algorithm, const CipherSetup& setup) override;
  int Encrypt(ByteView data, bool final, ByteString& output, int* done) override;
  int Decrypt(ByteView data, bool final, ByteString& output, int* done) override;
  int GetBlockSize() const override { return block_ * 8; }

  int InitAead(const AeadSetup& setup) override;
  int EncryptAead(ByteView data, bool final, ByteString& output) override;
  int DecryptAead(ByteView data, bool final, ByteString& output) override;

 private:
  struct Options;

  int InitXts(const CipherSetup& setup, const Options& options);
  int SetSegmentLength(int bytes);
  bool TakesAnyLength(bool final) const;
  int MissingInSegment(ByteView data, bool final) const;
  int AppendAndCrypt(bool encrypt, ByteView data, int pad, int fill, ByteString& output, int* done);
  int CryptXts(bool encrypt, ByteView data, bool final, ByteString& output, int* done);
  int CtrCrypt(std::span<uint8_t> data);
  void FillAuthInfo();
  int CryptAead(bool encrypt, ByteView data, bool final, ByteString& output);
  void EndMessage();

  int mode_ = CipherMode::kCbc;
  int padding_ = CipherPadding::kNone;
  int block_ = 16;        // in bytes
  int segment_ = 16;      // what the data must be a multiple of: CFB's feedback unit, else the block
  BasicString<16> iv_;    // as the chaining goes on, the next one
  int64_t produced_ = 0;  // bytes of the message so far
  CngKey key_;
  CngKeyHandles xts_;

  String auth_data_;
  BasicString<16> tag_;
  uint8_t mac_context_[16];
  platform::BCryptAuthInfo info_ = {};  // of the running message, empty when there is none
};

}  // namespace tarn::crypto
