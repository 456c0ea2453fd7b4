/*
 * Crypts data units in XTS, by the platform's own XTS or, where that cannot be opened, by two AES
 * keys in ECB. LoadXtsKey makes this choice, and later calls follow it. The number of the next
 * unit is kept here and moves on only when a call succeeds.
 */
#include "netlib/crypto/cng/cng_key_handles.h"

#include <algorithm>

#include "netlib/crypto/errors.h"
#include "netlib/crypto/primitives/xts.h"

namespace tarn::crypto {

namespace {

constexpr int kDefaultUnitLength = 512;

int ImportBlockKey(ByteView key, CngKey& made) {
  if (int error = made.OpenAlgorithm(u"AES", nullptr)) return error;
  if (int error = made.SetMode(u"ChainingModeECB")) return error;
  return made.Import(key);
}

}  // namespace

int CngKeyHandles::LoadXtsKey(ByteView key) {
  Close();
  // Of 32 bytes the first 16 are for the data and the others for the tweaks. The platform's XTS
  // takes them undivided.
  const size_t half = key.size() / 2;
  is_native_ = data_key_.OpenAlgorithm(u"XTS-AES", nullptr) == 0;
  if (is_native_) {
    if (int error = data_key_.GenerateXts(key)) return error;
  } else {
    if (int error = ImportBlockKey(key.first(half), data_key_)) return error;
    if (int error = ImportBlockKey(key.subspan(half), tweak_key_)) return error;
  }
  return SetUnitLength(kDefaultUnitLength);
}

int CngKeyHandles::SetUnitLength(int bytes) {
  // Less than a block would round down to 0, which stands for a missing key. 1000 bytes become
  // 992.
  if (bytes < static_cast<int>(kXtsBlock)) return CryptoError::kPlatformDataLength;
  const size_t length = static_cast<size_t>(bytes) / kXtsBlock * kXtsBlock;
  if (is_native_)
    if (int error = data_key_.SetUnitLength(static_cast<uint32_t>(length))) return error;
  unit_length_ = length;
  return 0;
}

int CngKeyHandles::XtsCrypt(bool encrypt, std::span<uint8_t> data) {
  if (unit_length_ == 0) return CryptoError::kNotOnPlatform;  // no key
  const size_t last = data.size() % unit_length_;
  if (last > 0 && last < kXtsBlock) return CryptoError::kPlatformDataLength;
  XtsTweak unit = XtsUnitNumber(unit_);
  // The platform's XTS takes the bare unit number in 8 bytes.
  const int error = is_native_ ? data_key_.Crypt(encrypt, data, std::span(unit).first(sizeof unit_))
                               : CryptOverBlocks(encrypt, data);
  // Only whole units count: with units of 512, 1040 bytes move the number by 2, although a third
  // unit was begun. So a short unit has to be the last of its message.
  if (error == 0) unit_ += data.size() / unit_length_;
  return error;
}

int CngKeyHandles::XtsCryptUnit(bool encrypt, uint64_t unit, std::span<uint8_t> data) {
  unit_ = unit;
  return XtsCrypt(encrypt, data);
}

int CngKeyHandles::CryptOverBlocks(bool encrypt, std::span<uint8_t> data) {
  const auto crypt = [&](uint8_t* blocks, size_t length) {
    return data_key_.Crypt(encrypt, {blocks, length}, {});
  };
  const auto encrypt_tweak = [&](XtsTweak& tweak) { return tweak_key_.Crypt(true, tweak, {}); };
  // A copy, because XtsCrypt alone moves unit_ on.
  uint64_t unit = unit_;
  return XtsCryptUnits(encrypt, unit, unit_length_, data, encrypt_tweak, crypt);
}

void CngKeyHandles::Close() {
  data_key_.Close();
  tweak_key_.Close();
  unit_ = 0;
  unit_length_ = 0;
}

}  // namespace tarn::crypto
