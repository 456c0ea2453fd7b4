// A cipher's provider on the platform and a key made from it, closed with the object.
//
//   CngKey key;
//   if (int error = key.OpenAlgorithm(u"AES", nullptr)) return error;
//   if (int error = key.SetMode(u"ChainingModeECB")) return error;
//   if (int error = key.Import(bytes)) return error;
//
// Results are those of the platform, kNotOnPlatform where it lacks the function.
#pragma once

#include "netlib/base/bytes/byte_view.h"
#include "netlib/base/text/string.h"
#include "platform/crypto/bcrypt.h"

namespace tarn::crypto {

class CngKey {
 public:
  CngKey() = default;
  ~CngKey() { Close(); }
  CngKey(const CngKey&) = delete;
  CngKey& operator=(const CngKey&) = delete;

  [[nodiscard]] int OpenAlgorithm(const char16_t* name, const char16_t* implementation);
  // For the keys that are imported from then on.
  [[nodiscard]] int SetMode(const char16_t* mode);
  [[nodiscard]] int SetSegmentLength(uint32_t bytes);

  [[nodiscard]] int Import(ByteView key);
  // A key of an algorithm that brings its own mode, with the length of its data units.
  [[nodiscard]] int GenerateXts(ByteView key);
  [[nodiscard]] int SetUnitLength(uint32_t bytes);

  // In place.
  [[nodiscard]] int Crypt(bool encrypt, std::span<uint8_t> data, std::span<uint8_t> iv,
                          platform::BCryptAuthInfo* info = nullptr) const;

  void Close();

 private:
  void DestroyKey();

  platform::CryptoHandle algorithm_ = 0;
  platform::CryptoHandle key_ = 0;
  String memory_;  // the key's, as long as it lives
};

}  // namespace tarn::crypto
