// DsaAlgorithm by the platform. Keys have up to 1024 bits, or up to 3072 with a q of 256 bits; without a key
// the operations return kNoKeyHandle.
#pragma once

#include "netlib/pubkey/interfaces.h"

namespace tarn::pubkey {

class CngDsa : public DsaAlgorithm {
 public:
  CngDsa() = default;
  ~CngDsa() override { Close(); }
  CngDsa(const CngDsa&) = delete;
  CngDsa& operator=(const CngDsa&) = delete;

  DsaKeyData& GetKeyData() override { return data_; }
  [[nodiscard]] int ImportKey(const DsaKeyData& key) override;
  [[nodiscard]] int SetKeySize(int bits, DsaKeyData& key) override;
  [[nodiscard]] int Verify(ByteView digest, ByteView signature, bool* valid) override;
  [[nodiscard]] int Sign(ByteView digest, ByteString& signature) override;
  [[nodiscard]] int Reset() override;

 private:
  void Close();
  int CreateKey(int bits);
  int ExportKey(DsaKeyData& key) const;

  uint64_t key_ = 0;
  DsaKeyData data_;
};

}  // namespace tarn::pubkey
