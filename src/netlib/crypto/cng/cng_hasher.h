// Digests and HMACs computed by the platform: SHA-1, SHA-256, SHA-384 and SHA-512, with the numbers 0 to 3.
// Everything else is kNotOnPlatform; -1 means that the platform has no such provider now.
#pragma once

#include "netlib/crypto/interfaces.h"
#include "platform/crypto/handles.h"

namespace tarn::crypto {

class CngHasher : public Hasher {
 public:
  CngHasher() = default;
  ~CngHasher() override;
  CngHasher(const CngHasher&) = delete;
  CngHasher& operator=(const CngHasher&) = delete;

  ByteView GetDigest() const override { return digest_; }
  int Init(int algorithm) override;
  int Update(ByteView data, bool final) override;
  int Reset() override;
  std::unique_ptr<Hasher> Clone() const override;

  // Init for an HMAC, which the object computes from then on.
  [[nodiscard]] int SetHmacKey(int algorithm, ByteView key);

 private:
  int CreateHash();
  int Finish();
  void DestroyHash();

  int digest_length_ = 0;
  platform::CryptoHandle provider_ = 0;  // kept open by the process
  platform::CryptoHandle hash_ = 0;
  bool is_hmac_ = false;
  bool is_reusable_ = false;  // the hash begins its next message by itself
  bool is_running_ = false;   // it was fed since the last message
  BasicString<20> key_;
  String digest_;
};

class CngHmac : public MacHasher {
 public:
  ByteView GetMac() const override { return hasher_.GetDigest(); }
  int Init(int algorithm, ByteView key) override { return hasher_.SetHmacKey(algorithm, key); }
  int Update(ByteView data, bool final) override { return hasher_.Update(data, final); }
  int Reset() override { return hasher_.Reset(); }

 private:
  CngHasher hasher_;
};

}  // namespace tarn::crypto
