// The keys of ciphers, one class for each chaining mode, behind one way to call them.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>

#include "platform/crypto/bcrypt.h"
#include "platform/crypto/libcrypto.h"
#include "platform/crypto/providers.h"

namespace tarn::platform {

struct CipherCall {
  bool encrypt;
  std::span<const uint8_t> input;
  uint8_t* output;  // as long as the input, and may be the same place
  std::span<uint8_t> iv;
  BCryptAuthInfo* info;
};

class CipherKey : public AlgorithmKey {
 public:
  virtual int Crypt(const CipherCall& call) = 0;  // a CryptoStatus
};

// Null when the key's length is not the cipher's. The cipher is "AES" or "DES-EDE3"; the segment is CFB's.
using CipherKeyMaker = std::shared_ptr<CipherKey>(const std::string& cipher, std::span<const uint8_t> key,
                                                  uint32_t segment);
CipherKeyMaker MakeEcbKey;
CipherKeyMaker MakeCbcKey;
CipherKeyMaker MakeCfbKey;
CipherKeyMaker MakeGcmKey;
std::shared_ptr<CipherKey> MakeXtsKey(const std::string& cipher, std::span<const uint8_t> key);

// One key in one direction of one libcrypto cipher, for the classes above.
class CipherContext {
 public:
  // False when the key's length is not the cipher's.
  bool Begin(const std::string& cipher, const char* mode, std::span<const uint8_t> key, bool encrypt);
  size_t BlockLength() const { return static_cast<size_t>(EVP_CIPHER_CTX_get_block_size(context_.get())); }
  bool SetIv(const uint8_t* iv) { return EVP_CipherInit_ex2(Get(), nullptr, nullptr, iv, -1, nullptr); }
  bool Run(const uint8_t* input, size_t length, uint8_t* output);
  EVP_CIPHER_CTX* Get() { return context_.get(); }

 private:
  std::unique_ptr<EVP_CIPHER_CTX, FreedBy<EVP_CIPHER_CTX_free>> context_;
};

}  // namespace tarn::platform
