#include "netlib/crypto/cng/cng_key_handles.h"

#include <algorithm>

#include "netlib/crypto/errors.h"
#include "netlib/crypto/primitives/xts.h"

namespace tarn::crypto {

namespace {

constexpr int kDefaultUnitLength = 512;

int ImportBlockKey(const uint8_t* key, int length, CngKey& made) {
  if (int error = made.OpenAlgorithm(u"AES", nullptr)) return error;
  if (int error = made.SetMode(u"ChainingModeECB")) return error;
  return made.Import(key, length);
}

}  // namespace

int CngKeyHandles::LoadXtsKey(const void* key, int length) {
  Close();
  const auto* bytes = static_cast<const uint8_t*>(key);
  const int half = length / 2;
  is_native_ = data_key_.OpenAlgorithm(u"XTS-AES", nullptr) == 0;
  if (is_native_) {
    if (int error = data_key_.GenerateXts(key, length)) return error;
  } else {
    if (int error = ImportBlockKey(bytes, half, data_key_)) return error;
    if (int error = ImportBlockKey(bytes + half, length - half, tweak_key_)) return error;
  }
  return SetUnitLength(kDefaultUnitLength);
}

int CngKeyHandles::SetUnitLength(int bytes) {
  if (bytes < static_cast<int>(kXtsBlock)) return CryptoError::kPlatformDataLength;
  const size_t length = static_cast<size_t>(bytes) / kXtsBlock * kXtsBlock;
  if (is_native_)
    if (int error = data_key_.SetUnitLength(static_cast<uint32_t>(length))) return error;
  unit_length_ = length;
  return 0;
}

int CngKeyHandles::XtsCrypt(bool encrypt, uint8_t* data, size_t length) {
  if (unit_length_ == 0) return CryptoError::kNotOnPlatform;  // no key
  const size_t last = length % unit_length_;
  if (last > 0 && last < kXtsBlock) return CryptoError::kPlatformDataLength;
  XtsTweak unit = XtsUnitNumber(unit_);
  const int error = is_native_ ? data_key_.Crypt(encrypt, data, length, unit.data(), sizeof unit_)
                               : CryptOverBlocks(encrypt, data, length);
  if (error == 0) unit_ += length / unit_length_;
  return error;
}

int CngKeyHandles::XtsCryptUnit(bool encrypt, uint64_t unit, uint8_t* data, size_t length) {
  unit_ = unit;
  return XtsCrypt(encrypt, data, length);
}

int CngKeyHandles::CryptOverBlocks(bool encrypt, uint8_t* data, size_t length) {
  const auto crypt = [&](uint8_t* blocks, size_t count) {
    return data_key_.Crypt(encrypt, blocks, count, nullptr, 0);
  };
  uint64_t unit = unit_;
  for (size_t at = 0; at < length; at += unit_length_) {
    XtsTweak tweak = XtsUnitNumber(unit++);
    if (int error = tweak_key_.Crypt(true, tweak.data(), tweak.size(), nullptr, 0)) return error;
    const size_t count = std::min(unit_length_, length - at);
    if (int error = crypto::XtsCryptUnit(encrypt, tweak, data + at, count, data + at, crypt)) return error;
  }
  return 0;
}

void CngKeyHandles::Close() {
  data_key_.Close();
  tweak_key_.Close();
  unit_ = 0;
  unit_length_ = 0;
}

}  // namespace tarn::crypto
