#include "netlib/crypto/kerberos_ntlm.h"

#include <algorithm>
#include <bit>
#include <numeric>

#include "netlib/base/bytes/endian.h"
#include "netlib/base/errors.h"
#include "netlib/base/process_settings.h"
#include "netlib/crypto/errors.h"
#include "netlib/crypto/primitives/des.h"
#include "platform/system/memory.h"

namespace tarn::crypto {

int KerberosNFold(int bits, ByteView input, ByteString& out) {
  constexpr int kTurn = 13;  // bits that each further copy of the input is turned
  if (bits < 8 || bits % 8 != 0 || input.empty()) return Error::kBadRange;
  const size_t size = static_cast<size_t>(bits) / 8;
  const size_t copies = std::lcm(size, input.size()) / input.size();
  String copy, spread, folded;
  for (size_t i = 0; i < copies; ++i) {
    if (int error = RotateBitsRight(input, static_cast<int>(kTurn * i), copy)) return error;
    if (int error = spread.AppendBytes(copy)) return error;
  }
  if (int error = folded.SetLength(static_cast<int>(size))) return error;
  for (ByteView rest = spread; !rest.empty(); rest = rest.subspan(size))
    OnesComplementAdd({folded.Bytes(), size}, rest.first(size));
  return folded.CopyTo(out);
}

int RotateBitsRight(ByteView input, int bits, ByteString& out) {
  String turned;
  if (int error = turned.SetLength(static_cast<int>(input.size()))) return error;
  const size_t whole = static_cast<size_t>(bits) / 8;
  for (size_t i = 0; i < input.size(); ++i) {
    const size_t to = (i + whole) % input.size();
    const unsigned moved = unsigned{input[i]} << 8 >> bits % 8;
    turned.Bytes()[to] |= static_cast<uint8_t>(moved >> 8);
    turned.Bytes()[(to + 1) % input.size()] |= static_cast<uint8_t>(moved);
  }
  return turned.CopyTo(out);
}

void OnesComplementAdd(std::span<uint8_t> sum, ByteView addend) {
  unsigned carry = 0;
  for (size_t i = sum.size(); i-- > 0;) {
    carry += sum[i];
    carry += addend[i];
    sum[i] = static_cast<uint8_t>(carry);
    carry >>= 8;
  }
  for (size_t i = sum.size(); carry > 0 && i-- > 0;) carry = ++sum[i] == 0;
}

int WriteUInt32BigEndian(uint32_t value, bool is_big_endian, ByteString& out) {
  uint8_t bytes[sizeof value];
  if (is_big_endian)
    StoreBig(bytes, value);
  else
    StoreLittle(bytes, value);
  return out.Assign(bytes);
}

uint32_t ReadUInt32BigEndian(ByteView bytes) {
  uint32_t value = 0;
  for (size_t i = 0; i < sizeof value; ++i) value = value << 8 | (i < bytes.size() ? bytes[i] : 0);
  return value;
}

void DesExpandKey56(uint8_t* key) {
  uint64_t bits = 0;
  for (int i = 0; i < 7; ++i) bits = bits << 8 | key[i];
  for (int i = 7; i >= 0; --i, bits >>= 7) {
    const auto seven = static_cast<uint8_t>(bits << 1);
    key[i] = seven | (std::popcount(seven) % 2 == 0 ? 1 : 0);
  }
}

int DesEcbEncrypt7ByteKey(ByteView key, ByteView block, ByteString& out) {
  if (ProcessSettings::use_fips_compliant_api) return CryptoError::kRefusedInFips;
  if (key.size() < 7 || block.size() < kDesBlock) return Error::kBadRange;
  uint8_t des_key[kDesKey], encrypted[kDesBlock];
  std::copy_n(key.begin(), 7, des_key);
  DesExpandKey56(des_key);
  DesKeySchedule schedule;
  DesSetupKey(schedule, des_key, DesDirection::kEncrypt);
  DesCryptBlock(schedule, block.data(), encrypted);
  platform::WipeMemory(des_key, sizeof des_key);
  platform::WipeMemory(&schedule, sizeof schedule);
  return out.AppendBytes(encrypted);
}

int NtlmDesResponse(ByteView key, ByteView challenge, ByteString& out) {
  String padded, response;
  if (int error = padded.Assign(key)) return error;
  if (int error = padded.SetLength(21)) return error;
  for (size_t third = 0; third < 3; ++third)
    if (int error = DesEcbEncrypt7ByteKey(ByteView(padded).subspan(7 * third, 7), challenge, response))
      return error;
  return out.AppendBytes(response);
}

}  // namespace tarn::crypto
