#include "netlib/kerberos/base/old_enctypes.h"

#include <algorithm>
#include <bit>

#include "netlib/base/bytes/endian.h"
#include "netlib/base/encoding/unicode_bytes.h"
#include "netlib/crypto/kerberos_ntlm.h"
#include "netlib/crypto/one_shot.h"
#include "netlib/crypto/primitives/constant_time.h"
#include "netlib/crypto/primitives/crc32.h"
#include "netlib/crypto/random/random_generator.h"
#include "netlib/kerberos/base/errors.h"

namespace tarn {

using crypto::AlgorithmId;
using crypto::CipherMode;

namespace {

constexpr size_t kDesBlock = 8;
constexpr size_t kConfounder = 8;  // in front of both types' plaintext
constexpr size_t kDigest = 16;

int DesCbc(ByteView data, ByteView key, ByteView iv, bool decrypt, ByteString& out) {
  crypto::CryptoAlgorithm des;
  if (int error = des.SelectCipher(AlgorithmId::kDes,
                                   {.key = key, .iv = iv, .decrypt = decrypt, .mode = CipherMode::kCbc}))
    return error;
  String result;
  result.MakeSecure();
  if (int error = des.GetCipher()->Encrypt(data, true, result, nullptr)) return error;
  return result.CopyTo(out);
}

constexpr uint8_t kNoIv[kDesBlock] = {};

// The message's digest, for which its own place counts as zeros.
int PlaceDigest(ByteString& message) {
  String digest;
  std::fill_n(message.Bytes() + kConfounder, kDigest, uint8_t{0});
  if (int error = crypto::HashBufferByName(message, "MD5", digest)) return error;
  std::copy_n(digest.Bytes(), kDigest, message.Bytes() + kConfounder);
  return 0;
}

// FIPS 74: four keys that undo themselves, and six pairs that undo each other.
constexpr uint64_t kWeakKeys[] = {
    0x0101010101010101, 0xFEFEFEFEFEFEFEFE, 0x1F1F1F1F0E0E0E0E, 0xE0E0E0E0F1F1F1F1,
    0x01FE01FE01FE01FE, 0xFE01FE01FE01FE01, 0x1FE01FE00EF10EF1, 0xE01FE01FF10EF10E,
    0x01E001E001F101F1, 0xE001E001F101F101, 0x1FFE1FFE0EFE0EFE, 0xFE1FFE1FFE0EFE0E,
    0x011F011F010E010E, 0x1F011F010E010E01, 0xE0FEE0FEF1FEF1FE, 0xFEE0FEE0FEF1FEF1,
};

// Odd parity, and no weak key.
uint64_t CorrectDesKey(uint64_t key) {
  uint64_t corrected = 0;
  for (int shift = 56; shift >= 0; shift -= 8) {
    const auto seven = static_cast<uint8_t>(key >> shift & 0xFE);
    corrected = corrected << 8 | seven | (std::popcount(seven) % 2 == 0 ? 1 : 0);
  }
  return std::ranges::find(kWeakKeys, corrected) != std::end(kWeakKeys) ? corrected ^ 0xF0 : corrected;
}

uint64_t ReverseBits(uint64_t bits) {
  uint64_t reversed = 0;
  for (int i = 0; i < 64; ++i, bits >>= 1) reversed = reversed << 1 | (bits & 1);
  return reversed;
}

// Seven bits of each byte count; every other block is added backwards.
uint64_t FanFold(ByteView padded) {
  constexpr uint64_t kSevenBits = 0x7F7F7F7F7F7F7F7F;
  uint64_t sum = 0;
  for (size_t at = 0; at < padded.size(); at += kDesBlock) {
    const uint64_t block = LoadBig<uint64_t>(padded.data() + at) & kSevenBits;
    const bool is_forwards = at / kDesBlock % 2 == 0;
    sum ^= is_forwards ? block << 1 : ReverseBits(block);
  }
  return sum;
}

// RFC 4757, 3: two uses share another's number, and signing is called differently.
uint32_t Rc4MessageType(int usage) {
  if (usage == 3 || usage == 9) return 8;
  return static_cast<uint32_t>(usage == 23 ? 13 : usage);
}

int Rc4(ByteView data, ByteView key, ByteString& out) {
  crypto::CryptoAlgorithm rc4;
  if (int error = rc4.SelectCipher(AlgorithmId::kRc4, {.key = key})) return error;
  return rc4.GetCipher()->Encrypt(data, true, out, nullptr);
}

int HmacMd5(ByteView key, ByteView data, ByteString& out) {
  return crypto::HmacBufferByName("hmacmd5", key, data, out);
}

int Rc4UsageKey(ByteView key, int usage, ByteString& out) {
  uint8_t type[4];
  StoreLittle(type, Rc4MessageType(usage));
  return HmacMd5(key, type, out);
}

}  // namespace

int KrbDesCbcMd5Encrypt(ByteView plaintext, ByteView key, ByteString& out) {
  String message;
  if (int error = crypto::RandomGenerator::FillString(kConfounder, message)) return error;
  if (int error = message.AppendRepeated(kDigest, 0)) return error;
  if (int error = message.AppendBytes(plaintext)) return error;
  const int over = message.Length() % static_cast<int>(kDesBlock);
  const int missing = static_cast<int>(kDesBlock) - over;
  if (int error = message.AppendRepeated(missing, static_cast<char>(over > 0 ? missing : 0))) return error;
  if (int error = PlaceDigest(message)) return error;
  return DesCbc(message, key, kNoIv, false, out);
}

int KrbDesCbcMd5Decrypt(ByteView ciphertext, ByteView key, ByteString& out) {
  if (ciphertext.size() < kConfounder + kDigest || ciphertext.size() % kDesBlock != 0)
    return KerberosError::kWrongKey;
  String message;
  if (int error = DesCbc(ciphertext, key, kNoIv, true, message)) return error;
  const String received = message;
  if (int error = PlaceDigest(message)) return error;
  if (!crypto::BytesEqualConstantTime(received.Data(), message.Data(), kConfounder + kDigest))
    return KerberosError::kWrongKey;
  return out.Assign(ByteView(message).subspan(kConfounder + kDigest));
}

int KrbDesStringToKey(std::string_view password, std::string_view salt, ByteString& key) {
  String text;
  text.MakeSecure();
  for (std::string_view part : {password, salt})
    if (int error = text.Append(part)) return error;
  const int over = text.Length() % static_cast<int>(kDesBlock);
  if (over > 0)
    if (int error = text.AppendRepeated(static_cast<int>(kDesBlock) - over, 0)) return error;
  uint8_t bytes[kDesBlock];
  StoreBig(bytes, CorrectDesKey(FanFold(text)));
  if (text.IsEmpty()) return key.Assign(bytes);
  if (int error = DesCbc(text, bytes, bytes, false, text)) return error;
  StoreBig(bytes, CorrectDesKey(LoadBig<uint64_t>(ByteView(text).last(kDesBlock).data())));
  return key.Assign(bytes);
}

int KrbCrc32(ByteView data, ByteString& out) {
  return crypto::WriteUInt32BigEndian(crypto::Crc32(0, data.data(), data.size()), false, out);
}

int KrbRc4HmacEncrypt(ByteView plaintext, ByteView key, int usage, ByteString& out) {
  String message, usage_key, checksum, message_key;
  if (int error = crypto::RandomGenerator::FillString(kConfounder, message)) return error;
  if (int error = message.AppendBytes(plaintext)) return error;
  if (int error = Rc4UsageKey(key, usage, usage_key)) return error;
  if (int error = HmacMd5(usage_key, message, checksum)) return error;
  if (int error = HmacMd5(usage_key, checksum, message_key)) return error;
  if (int error = Rc4(message, message_key, checksum)) return error;  // behind the checksum
  return checksum.CopyTo(out);
}

int KrbRc4HmacDecrypt(ByteView ciphertext, ByteView key, int usage, ByteString& out) {
  if (ciphertext.size() < kDigest + kConfounder) return KerberosError::kWrongKey;
  const ByteView received = ciphertext.first(kDigest);
  String message, usage_key, checksum, message_key;
  if (int error = Rc4UsageKey(key, usage, usage_key)) return error;
  if (int error = HmacMd5(usage_key, received, message_key)) return error;
  if (int error = Rc4(ciphertext.subspan(kDigest), message_key, message)) return error;
  if (int error = HmacMd5(usage_key, message, checksum)) return error;
  if (!crypto::BytesEqualConstantTime(checksum.Data(), received.data(), kDigest))
    return KerberosError::kWrongKey;
  return out.Assign(ByteView(message).subspan(kConfounder));
}

int KrbRc4StringToKey(std::string_view password, ByteString& key) {
  String utf16;
  utf16.MakeSecure();
  int length = 2 * static_cast<int>(password.size());
  if (int error = utf16.SetLength(length)) return error;
  if (!Utf8ToUtf16(utf16.Data(), &length, password.data(), static_cast<int>(password.size())))
    return Error::kConversionFailed;
  return crypto::HashBufferByName(ByteView(utf16).first(static_cast<size_t>(length)), "MD4", key);
}

}  // namespace tarn
