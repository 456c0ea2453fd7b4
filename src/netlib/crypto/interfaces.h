// What every digest, MAC and cipher can do, whether the library's own code does it or the platform's. The
// algorithm holder creates the objects; their users see these classes only.
//
//   if (int error = hasher.Update(data, true)) return error;
//   Use(hasher.GetDigest());
//
// An object serves one thread at a time. Results are CryptoError, Error or, from platform objects, a status of the
// platform's.
#pragma once

#include <memory>

#include "netlib/base/bytes/byte_view.h"
#include "netlib/base/text/string.h"

namespace tarn::crypto {

class Hasher {
 public:
  virtual ~Hasher() = default;

  // Of the last finished message, until the next Init, Reset or finish.
  virtual ByteView GetDigest() const = 0;
  int GetDigestSize() const { return static_cast<int>(GetDigest().size()); }

  // Chooses the algorithm, by the number that the implementing class has for it, and begins a message.
  [[nodiscard]] virtual int Init(int algorithm) = 0;
  // Feeds data, if there is any, and with `final` finishes the message.
  [[nodiscard]] virtual int Update(ByteView data, bool final) = 0;
  // Drops the running message and begins another with the same algorithm.
  [[nodiscard]] virtual int Reset() = 0;
  // A second object in the middle of the same message; null on failure.
  virtual std::unique_ptr<Hasher> Clone() const = 0;
};

class MacHasher {
 public:
  virtual ~MacHasher() = default;

  virtual ByteView GetMac() const = 0;
  int GetMacSize() const { return static_cast<int>(GetMac().size()); }

  [[nodiscard]] virtual int Init(int algorithm, ByteView key) = 0;
  [[nodiscard]] virtual int Update(ByteView data, bool final) = 0;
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
  ByteView key = {};
  ByteView iv = {};
  bool decrypt = false;
  int mode = CipherMode::kDefault;
  int padding = CipherPadding::kDefault;
  const char* options = nullptr;  // "FeedbackSize=8,…"
};

struct AeadSetup {
  ByteView nonce = {};
  int tag_length = 0;  // in bytes; 0 is 12
  ByteView auth_data = {};
  bool no_padding = false;  // ChaCha20-Poly1305 for peers that leave out padding and lengths
};

class Cipher {
 public:
  virtual ~Cipher() = default;

  [[nodiscard]] virtual int Init(int algorithm, const CipherSetup& setup) = 0;

  // Both append to the output; Decrypt is for a setup that says so. `done` may be null, else it gets the number
  // of bytes that the call took or made, see the implementing classes.
  [[nodiscard]] virtual int Encrypt(ByteView data, bool final, ByteString& output, int* done) = 0;
  [[nodiscard]] virtual int Decrypt(ByteView data, bool final, ByteString& output, int* done) = 0;

  virtual int GetBlockSize() const = 0;  // in bits

  // After Init, for each message. The last chunk ends with the tag: encryption appends it, decryption checks it.
  [[nodiscard]] virtual int InitAead(const AeadSetup& setup) = 0;
  [[nodiscard]] virtual int EncryptAead(ByteView data, bool final, ByteString& output) = 0;
  [[nodiscard]] virtual int DecryptAead(ByteView data, bool final, ByteString& output) = 0;
};

}  // namespace tarn::crypto
