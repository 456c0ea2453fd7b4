// The library's own ciphers, in every mode and padding.
//
//   SoftCipher cipher;
//   if (int error = cipher.Init(LocalCipher::kAes, {.key = key, .iv = iv, .padding = CipherPadding::kPkcs7}))
//     return error;
//   if (int error = cipher.Encrypt(data, true, output, nullptr)) return error;
//
// A message may come in pieces. Where the mode has whole blocks, one before the last may be taken in part: `done` gets
// the number of bytes taken, and the rest has to come again in front of the next piece. XTS wants every piece to
// begin a data unit. After the last piece a new message needs Init, an authenticated one Init or InitAead.
//
// An error leaves the output as it was; only a wrong tag clears it, earlier pieces included.
//
// Options, of which a later one overrides an earlier one:
//   BlockSize               in bits, of Rijndael and XXTEA
//   FeedbackSize            of CFB and OFB in bits: 8, or any other number for whole blocks
//   AESXTSInitialTweak      the first data unit's number; 0
//   AESXTSDataUnitLength    in bytes; 512
//   ChaChaInitialCounter    0
//   Salsa20Algorithm        1 is XSalsa20, which is the default, anything else Salsa20
//   SalsaRounds             8, 12 or 20, which is the default
//   TeaRounds               cycles of TEA and XTEA; 64, where the published ciphers have 32
//   XTEAAlgorithm           1 for XTEA as it was published, 0 for the older form, which is the default
#pragma once

#include "netlib/crypto/cipher/cipher_run.h"
#include "netlib/crypto/cipher/local_cipher.h"
#include "netlib/crypto/interfaces.h"

namespace tarn::crypto {

class SoftCipher : public Cipher {
 public:
  // The algorithm is a LocalCipher.
  int Init(int algorithm, const CipherSetup& setup) override;
  // Both run in the direction that Init was given.
  int Encrypt(ByteView data, bool final, ByteString& output, int* done) override;
  int Decrypt(ByteView data, bool final, ByteString& output, int* done) override;
  int GetBlockSize() const override { return options_.block_bits; }

  // Without a nonce the one of Init stays. ChaCha20-Poly1305 always makes tags of 16 bytes, and has to be told that
  // length before it decrypts.
  int InitAead(const AeadSetup& setup) override;
  int EncryptAead(ByteView data, bool final, ByteString& output) override;
  int DecryptAead(ByteView data, bool final, ByteString& output) override;

 private:
  struct Options {
    int block_bits = 0;
    int feedback_bits = 0;
    uint64_t xts_unit = 0;
    int xts_unit_length = 512;
    uint64_t chacha_counter = 0;
    bool is_xsalsa = true;
    int salsa_rounds = 20;
    int tea_cycles = 64;
    bool is_xtea_as_published = false;

    int Parse(const char* text, const LocalCipherRow& cipher);
  };

  int SetupRun();
  int SetupBlocks();
  int SetupXts();
  int SetupStream();
  int SetupAead(bool no_padding);
  int CheckTagLength(int bytes) const;

  int Transform(ByteView data, ByteString& output, int* done);
  int TransformFinal(ByteView data, ByteString& output);
  int DecryptEnd(ByteView data, ByteString& output);
  void EndAead(uint8_t* tag);
  int Run(ByteView data, int pad, bool final, ByteString& output);
  size_t BlockLength() const { return static_cast<size_t>(options_.block_bits) / 8; }

  const LocalCipherRow* cipher_ = nullptr;
  bool decrypts_ = false;
  int mode_ = CipherMode::kCbc;
  int padding_ = CipherPadding::kNone;
  Options options_;
  String key_;
  BasicString<16> iv_;

  std::unique_ptr<CipherRun> run_;  // null when there is nothing to go on with
  String held_;                     // back by the run, until the next piece
  int64_t produced_ = 0;            // bytes of the message so far

  AeadRun* aead_ = nullptr;  // the run, when it has a tag
  String auth_data_;
  int tag_length_ = 0;  // in bytes
};

}  // namespace tarn::crypto
