// A private key in a key container of its own, for the platform's older functions. The container goes with this object.
#pragma once

#include "netlib/pubkey/records/key_container.h"
#include "platform/crypto/handles.h"

namespace tarn::pki {

class CapiKey {
 public:
  CapiKey() = default;
  ~CapiKey() { Release(); }
  CapiKey(const CapiKey&) = delete;
  CapiKey& operator=(const CapiKey&) = delete;

  // The provider's type behind a colon, "Name:3", or by what the name says: AES 24, DSS 3, else 1.
  static uint32_t ProviderType(std::string_view provider);

  // RSA and DSA keys: kNoSuchForm for others. kPlatformKeyFailed when no container can be made, else the platform's error.
  [[nodiscard]] int Import(const pubkey::KeyContainer& key, ByteString& error_text);
  void Release();

  platform::CryptoHandle Provider() const { return provider_; }  // 0 without a key
  const char* Container() const { return container_.Data(); }

 private:
  platform::CryptoHandle provider_ = 0, key_ = 0;
  String container_;  // "pem_key_" and a number
  uint32_t flags_ = 0, type_ = 0;
};

}  // namespace tarn::pki
