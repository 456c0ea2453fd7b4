/*
 * Runs XTS over AES by giving XtsCryptUnits two callbacks, one for each half of the key. The
 * constructor fixes the direction and both key schedules, and Crypt checks the length before any
 * byte changes.
 */
#include "netlib/crypto/cipher/xts_run.h"

#include <cstdlib>

#include "netlib/crypto/errors.h"
#include "netlib/crypto/primitives/xts.h"
#include "platform/system/memory.h"

namespace tarn::crypto {

XtsRun::XtsRun(ByteView key, bool decrypts, uint64_t first_unit, size_t unit_length)
    : decrypts_(decrypts), unit_(first_unit), unit_length_(unit_length / kXtsBlock * kXtsBlock) {
  // Tweaks are encrypted in both directions, so only the data key depends on `decrypts`. A key of
  // a wrong length aborts the process.
  const size_t half = key.size() / 2;
  const auto setup = decrypts ? AesSetupDecryptKey : AesSetupEncryptKey;
  if (!setup(data_key_, key.first(half)) || !AesSetupEncryptKey(tweak_key_, key.last(half))) std::abort();
}

XtsRun::~XtsRun() {
  platform::WipeMemory(&data_key_, sizeof data_key_);
  platform::WipeMemory(&tweak_key_, sizeof tweak_key_);
}

int XtsRun::Crypt(std::span<uint8_t> data, bool final) {
  // With units of 512 bytes, 1030 leave 6, which is refused, while 1040 leave 16 and pass.
  const size_t last = data.size() % unit_length_;
  if (final && (data.empty() || (last > 0 && last < kXtsBlock))) return CryptoError::kNotWholeBlocks;
  const auto encrypt_tweak = [this](XtsTweak& tweak) {
    AesEncryptBlocks(tweak_key_, tweak.data(), tweak.data(), 1);
    return 0;
  };
  const auto crypt = [this](uint8_t* blocks, size_t length) {
    (decrypts_ ? AesDecryptBlocks : AesEncryptBlocks)(data_key_, blocks, blocks, length / kAesBlock);
    return 0;
  };
  return XtsCryptUnits(!decrypts_, unit_, unit_length_, data, encrypt_tweak, crypt);
}

}  // namespace tarn::crypto
