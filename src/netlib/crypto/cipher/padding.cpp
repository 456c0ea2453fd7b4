/*
 * Writes the pad bytes of a last block and finds them again after decryption, by the count in the
 * last byte or by running back over zeros.
 */
#include "netlib/crypto/cipher/padding.h"

#include <algorithm>

#include "netlib/base/errors.h"
#include "netlib/crypto/interfaces.h"
#include "netlib/crypto/random/random_generator.h"

namespace tarn::crypto {

int ApplyBlockPadding(uint8_t* buffer, int count, int padding) {
  if (count < 1) return 0;
  const auto last = static_cast<uint8_t>(count);
  switch (padding) {
    case CipherPadding::kPkcs7:
      std::fill_n(buffer, count, last);
      return 0;
    case CipherPadding::kZeros:
      std::fill_n(buffer, count, uint8_t{0});
      return 0;
    case CipherPadding::kAnsiX923:
      std::fill_n(buffer, count, uint8_t{0});
      buffer[count - 1] = last;
      return 0;
    case CipherPadding::kIso10126:
      if (int error = RandomGenerator::Process().GetBytes(buffer, static_cast<size_t>(count))) return error;
      // The count goes in after the random bytes, which would overwrite it.
      buffer[count - 1] = last;
      return 0;
    default:
      return 0;
  }
}

int RemoveBlockPadding(const uint8_t* buffer, int* length, int padding) {
  if (*length < 1) return 0;
  switch (padding) {
    case CipherPadding::kPkcs7:
    case CipherPadding::kAnsiX923:
    case CipherPadding::kIso10126: {
      // Read as signed, so 0x80 and above come out negative and are refused, as is a 5 where only
      // 3 bytes are left.
      const int count = static_cast<int8_t>(buffer[*length - 1]);
      if (count < 0 || count > *length) return Error::kRefused;
      *length -= count;
      return 0;
    }
    case CipherPadding::kZeros:
      while (*length > 0 && buffer[*length - 1] == 0) --*length;
      return 0;
    default:
      return 0;
  }
}

int RemoveOutputPadding(ByteString& output, int64_t ours, int padding) {
  // With 100 bytes of output and 40 of them ours, before is 60; a count of 16 then leaves length
  // at 24 and the output at 84.
  int length = static_cast<int>(std::min<int64_t>(ours, output.Length()));
  const int before = output.Length() - length;
  if (int error = RemoveBlockPadding(output.Bytes() + before, &length, padding)) return error;
  return output.Assign(before + length, nullptr);
}

}  // namespace tarn::crypto
