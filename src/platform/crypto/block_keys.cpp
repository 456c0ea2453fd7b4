// Keys for the modes that work on blocks alone: ECB, CBC and CFB.

#include <algorithm>
#include <array>

#include "platform/crypto/cipher_keys.h"

namespace tarn::platform {

namespace {

using Block = std::array<uint8_t, 16>;

// Two contexts, because a libcrypto context is set up for one direction while a key handle may be
// used for both.
class EcbKey : public CipherKey {
 public:
  bool Begin(const std::string& cipher, const char* mode, std::span<const uint8_t> key) {
    return encrypt_.Begin(cipher, mode, key, true) && decrypt_.Begin(cipher, mode, key, false);
  }

  int Crypt(const CipherCall& call) override {
    CipherContext& context = call.encrypt ? encrypt_ : decrypt_;
    // With padding off, a partial block could not be completed: for AES 32 bytes pass and 20 give
    // kInvalidLength.
    if (call.input.size() % context.BlockLength() != 0) return CryptoStatus::kInvalidLength;
    return context.Run(call.input.data(), call.input.size(), call.output) ? CryptoStatus::kSuccess
                                                                          : CryptoStatus::kFailed;
  }

 protected:
  CipherContext encrypt_;
  CipherContext decrypt_;
};

// The chain between calls lives in the caller's iv, not in the key. A successful call leaves the
// last block of ciphertext there, so a message may be passed in pieces of whole blocks with the
// same iv buffer.
class CbcKey : public EcbKey {
 public:
  int Crypt(const CipherCall& call) override {
    CipherContext& context = call.encrypt ? encrypt_ : decrypt_;
    const size_t block = context.BlockLength();
    if (call.iv.size() != block) return CryptoStatus::kInvalidParameter;
    // There is no last block to save here, and the subtraction below would start before the input.
    // The iv stays as it was.
    if (call.input.size() < block) return EcbKey::Crypt(call);
    Block last;  // of the ciphertext, which the output may overwrite
    std::copy_n(call.input.end() - static_cast<ptrdiff_t>(block), block, last.begin());
    // The context still holds the chain of the previous call, so the iv has to be loaded before
    // each run.
    if (!context.SetIv(call.iv.data())) return CryptoStatus::kFailed;
    if (int status = EcbKey::Crypt(call)) return status;
    // When encrypting, the last ciphertext is at the end of the output: bytes 16 to 31 of 32 for
    // AES. When decrypting, it was in the input, hence the copy taken earlier.
    std::copy_n(call.encrypt ? call.output + call.input.size() - block : last.data(), block, call.iv.begin());
    return CryptoStatus::kSuccess;
  }
};

// libcrypto has feedback of 8 and of 128 bits only, so the register is kept here.
class CfbKey : public CipherKey {
 public:
  explicit CfbKey(uint32_t segment) : segment_(segment) {}

  bool Begin(const std::string& cipher, std::span<const uint8_t> key) {
    // CFB runs the block cipher forwards for decryption too, so one encrypting context is enough.
    // A segment of 16 fits AES but is refused for DES-EDE3, whose block is 8 bytes.
    return context_.Begin(cipher, "ECB", key, true) && segment_ <= context_.BlockLength();
  }

  int Crypt(const CipherCall& call) override {
    if (call.iv.size() != context_.BlockLength()) return CryptoStatus::kInvalidParameter;
    if (call.input.size() % segment_ != 0) return CryptoStatus::kInvalidLength;
    Block stream;
    for (size_t at = 0; at < call.input.size(); at += segment_) {
      if (!context_.Run(call.iv.data(), call.iv.size(), stream.data())) return CryptoStatus::kFailed;
      // With a segment of 1 and AES, bytes 1 to 15 move to 0 to 14 and byte 15 takes the new
      // ciphertext. With a segment of a whole block nothing shifts, and the loop below replaces
      // the full register.
      std::shift_left(call.iv.begin(), call.iv.end(), segment_);
      uint8_t* feedback = call.iv.data() + call.iv.size() - segment_;
      for (size_t i = 0; i < segment_; ++i) {
        // Read before the output is written, since both may be the same place and decryption feeds
        // this byte back.
        const uint8_t in = call.input[at + i];
        const uint8_t out = in ^ stream[i];
        call.output[at + i] = out;
        feedback[i] = call.encrypt ? out : in;
      }
    }
    return CryptoStatus::kSuccess;
  }

 private:
  uint32_t segment_;
  CipherContext context_;
};

}  // namespace

bool CipherContext::Begin(const std::string& cipher, const char* mode, std::span<const uint8_t> key,
                          bool encrypt) {
  // libcrypto's names: AES-128-CBC, DES-EDE3-CBC.
  const std::string bits = cipher == "AES" ? "-" + std::to_string(key.size() * 8) : "";
  const std::unique_ptr<EVP_CIPHER, FreedBy<EVP_CIPHER_free>> found(
      EVP_CIPHER_fetch(LibcryptoContext(), (cipher + bits + "-" + mode).c_str(), nullptr));
  // An AES key of 25 bytes asks for AES-200, which is not found; a DES-EDE3 key of the wrong size
  // is caught by the length.
  if (found == nullptr || static_cast<size_t>(EVP_CIPHER_get_key_length(found.get())) != key.size())
    return false;
  context_.reset(EVP_CIPHER_CTX_new());
  if (!EVP_CipherInit_ex2(Get(), found.get(), key.data(), nullptr, encrypt, nullptr)) return false;
  // With padding on, libcrypto would hold back the last block when decrypting, and Run would
  // report failure.
  return EVP_CIPHER_CTX_set_padding(Get(), 0);
}

bool CipherContext::Run(const uint8_t* input, size_t length, uint8_t* output) {
  int written = 0;
  return EVP_CipherUpdate(Get(), output, &written, input, static_cast<int>(length)) &&
         written == static_cast<int>(length);
}

std::shared_ptr<CipherKey> MakeEcbKey(const std::string& cipher, std::span<const uint8_t> key, uint32_t) {
  auto made = std::make_shared<EcbKey>();
  return made->Begin(cipher, "ECB", key) ? made : nullptr;
}

std::shared_ptr<CipherKey> MakeCbcKey(const std::string& cipher, std::span<const uint8_t> key, uint32_t) {
  auto made = std::make_shared<CbcKey>();
  return made->Begin(cipher, "CBC", key) ? made : nullptr;
}

std::shared_ptr<CipherKey> MakeCfbKey(const std::string& cipher, std::span<const uint8_t> key,
                                      uint32_t segment) {
  auto made = std::make_shared<CfbKey>(segment);
  return made->Begin(cipher, key) ? made : nullptr;
}

}  // namespace tarn::platform
