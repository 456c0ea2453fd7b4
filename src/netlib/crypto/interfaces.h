// What every digest, MAC and cipher can do, whether the library's own code does it or the platform's. The
// algorithm holder creates the objects; their users see these classes only.
//
//   if (int error = hasher.Update(data, length, true)) return error;
//   Use(hasher.GetDigest(), hasher.GetDigestSize());
//
// An object serves one thread at a time. Results are CryptoError, Error or, from platform objects, a status of the
// platform's.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "netlib/base/text/string.h"

namespace tarn::crypto {

class Hasher {
 public:
  virtual ~Hasher() = default;

  // Of the last finished message, until the next Init, Reset or finish.
  virtual const uint8_t* GetDigest() const = 0;
  virtual int GetDigestSize() const = 0;

  // Chooses the algorithm, by the number that the implementing class has for it, and begins a message.
  [[nodiscard]] virtual int Init(int algorithm) = 0;
  // Feeds data, if there is any, and with `final` finishes the message.
  [[nodiscard]] virtual int Update(const void* data, size_t length, bool final) = 0;
  // Drops the running message and begins another with the same algorithm.
  [[nodiscard]] virtual int Reset() = 0;
  // A second object in the middle of the same message; null on failure.
  virtual std::unique_ptr<Hasher> Clone() const = 0;
};

class MacHasher {
 public:
  virtual ~MacHasher() = default;

  virtual const uint8_t* GetMac() const = 0;
  virtual int GetMacSize() const = 0;

  [[nodiscard]] virtual int Init(int algorithm, const void* key, size_t key_length) = 0;
  [[nodiscard]] virtual int Update(const void* data, size_t length, bool final) = 0;
  [[nodiscard]] virtual int Reset() = 0;
};

struct CipherMode {
  enum : int {
    kDefault = 0,  // CBC for block ciphers
    kCbc = 1,
    kEcb = 2,
    kOfb = 3,
    kCfb = 4,
    kCbcStealing = 5,
    kGcm = 6,
    kCtr = 7,
    kXts = 8,
    kOcb = 9,
  };
};

struct CipherPadding {
  enum : int {
    kDefault = 0,  // none
    kNone = 1,
    kPkcs7 = 2,
    kZeros = 3,
    kAnsiX923 = 4,
    kIso10126 = 5,
  };
};

struct CipherSetup {
  const void* key = nullptr;
  int key_length = 0;
  const void* iv = nullptr;
  int iv_length = 0;
  bool decrypt = false;
  int mode = CipherMode::kDefault;
  int padding = CipherPadding::kDefault;
  const char* options = nullptr;  // "FeedbackSize=8,…"
};

struct AeadSetup {
  const void* nonce = nullptr;
  int nonce_length = 0;
  int tag_length = 0;  // in bytes; 0 is 12
  const void* auth_data = nullptr;
  int auth_data_length = 0;
  bool no_padding = false;  // ChaCha20-Poly1305 for peers that leave out padding and lengths
};

class Cipher {
 public:
  virtual ~Cipher() = default;

  [[nodiscard]] virtual int Init(int algorithm, const CipherSetup& setup) = 0;

  // Both append to the output. What a call consumed or produced comes back in `length`, see the implementing
  // classes; the direction is the one of Init.
  [[nodiscard]] virtual int Encrypt(const void* data, int* length, ByteString& output, bool final) = 0;
  [[nodiscard]] virtual int Decrypt(const void* data, int* length, ByteString& output, bool final) = 0;

  virtual int GetBlockSize() const = 0;  // in bits

  // After Init, for each message. The last chunk ends with the tag: encryption appends it, decryption checks it.
  [[nodiscard]] virtual int InitAead(const AeadSetup& setup) = 0;
  [[nodiscard]] virtual int EncryptAead(const void* data, int length, ByteString& output, bool final) = 0;
  [[nodiscard]] virtual int DecryptAead(const void* data, int length, ByteString& output, bool final) = 0;
};

}  // namespace tarn::crypto
