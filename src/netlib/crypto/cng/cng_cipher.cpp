#include "netlib/crypto/cng/cng_cipher.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <optional>

#include "netlib/crypto/cipher/options.h"
#include "netlib/crypto/cipher/padding.h"
#include "netlib/crypto/errors.h"

namespace tarn::crypto {

namespace {

struct CipherRow {
  int algorithm;
  const char16_t* name;
  int block;  // in bytes
  int mode;   // unless the setup says another
};

constexpr int kAes = 0;
constexpr int kTripleDes = 2;
constexpr int kAesGcm = 15;

constexpr CipherRow kCiphers[] = {
    {kAes, u"AES", 16, CipherMode::kCbc},
    {kTripleDes, u"3DES", 8, CipherMode::kCbc},
    {kAesGcm, u"AES", 16, CipherMode::kGcm},
};

struct ModeRow {
  int mode;
  const char16_t* name;
};

constexpr ModeRow kModes[] = {
    {CipherMode::kCbc, u"ChainingModeCBC"}, {CipherMode::kEcb, u"ChainingModeECB"},
    {CipherMode::kCfb, u"ChainingModeCFB"}, {CipherMode::kGcm, u"ChainingModeGCM"},
    {CipherMode::kCtr, u"ChainingModeECB"},  // the counter is ours
};

constexpr int kMinTag = 12;
constexpr int kMaxTag = 16;

// The key as the platform wants it: two keys of Triple DES are used as K1, K2, K1.
int TakeKey(int algorithm, const CipherSetup& setup, ByteString& key) {
  const bool is_double = algorithm == kTripleDes && setup.key_length == 16;
  const bool is_known = setup.key_length == 24 ||
                        (algorithm != kTripleDes && (setup.key_length == 16 || setup.key_length == 32));
  if (!is_double && !is_known) return CryptoError::kPlatformKeyLength;
  if (int error = key.Assign(setup.key_length, setup.key)) return error;
  return is_double ? key.AppendBytes(setup.key, 8) : 0;
}

int CutOutput(ByteString& output, int length, int error) {
  const int cut = output.Assign(length, nullptr);
  return error != 0 ? error : cut;
}

}  // namespace

struct CngCipher::Options {
  std::optional<uint64_t> xts_unit;
  int xts_unit_length = 0;
  int feedback_bits = 0;

  int Parse(const char* text) {
    std::vector<CipherOption> options;
    if (int error = SplitCipherOptions(text, options)) return error;
    for (const CipherOption& option : options) {
      if (option.Is("AESXTSInitialTweak")) xts_unit = static_cast<uint64_t>(option.Int64());
      if (option.Is("AESXTSDataUnitLength")) xts_unit_length = option.Int();
      if (option.Is("FeedbackSize")) feedback_bits = option.Int();
    }
    return 0;
  }
};

int CngCipher::Init(int algorithm, const CipherSetup& setup) {
  key_.Close();
  xts_.Close();
  EndMessage();
  const auto* cipher = std::ranges::find(kCiphers, algorithm, &CipherRow::algorithm);
  if (cipher == std::end(kCiphers)) return CryptoError::kNotOnPlatform;
  block_ = cipher->block;
  segment_ = block_;
  mode_ = setup.mode > 0 ? setup.mode : cipher->mode;
  padding_ = setup.padding > 0 ? setup.padding : CipherPadding::kNone;
  tag_length_ = kMinTag;

  Options options;
  options.feedback_bits = block_ * 8;
  if (int error = options.Parse(setup.options)) return error;
  if (mode_ == CipherMode::kXts && algorithm == kAes) return InitXts(setup, options);

  String key;
  key.MakeSecure();
  if (int error = TakeKey(algorithm, setup, key)) return error;
  const auto* mode = std::ranges::find(kModes, mode_, &ModeRow::mode);
  if (mode == std::end(kModes)) return CryptoError::kPlatformMode;
  const bool is_gcm = mode_ == CipherMode::kGcm;
  if (mode_ != CipherMode::kEcb) {
    if (setup.iv_length != block_ && !(is_gcm && setup.iv_length <= kMaxBlock))
      return CryptoError::kPlatformDataLength;
    SetIv(setup.iv, setup.iv_length);
  }

  if (int error = key_.OpenAlgorithm(cipher->name, is_gcm ? u"Microsoft Primitive Provider" : nullptr))
    return error;
  if (int error = key_.SetMode(mode->name)) return error;
  if (mode_ == CipherMode::kCfb)
    if (int error = SetSegmentLength(options.feedback_bits / 8)) return error;
  if (int error = key_.Import(key.Data(), key.Length())) return error;
  return is_gcm && iv_length_ > 0 ? InitAead({}) : 0;
}

int CngCipher::InitXts(const CipherSetup& setup, const Options& options) {
  if (int error = xts_.LoadXtsKey(setup.key, setup.key_length)) return error;
  if (options.xts_unit) xts_.SetUnit(*options.xts_unit);
  return options.xts_unit_length > 0 ? xts_.SetUnitLength(options.xts_unit_length) : 0;
}

int CngCipher::SetSegmentLength(int bytes) {
  segment_ = bytes;
  const int status = key_.SetSegmentLength(static_cast<uint32_t>(bytes));
  if (status != platform::CryptoStatus::kNotSupported) return status;
  return bytes == 1 ? 0 : CryptoError::kNotOnPlatform;  // an older platform, with 8 bits only
}

void CngCipher::SetIv(const void* iv, int length) {
  iv_length_ = length;
  if (length > 0) std::memcpy(iv_, iv, static_cast<size_t>(length));
}

int CngCipher::Encrypt(const void* data, int* length, ByteString& output, bool final) {
  if (mode_ == CipherMode::kXts) return CryptXts(true, data, length, output, final);
  const int rest = *length % block_;
  const bool is_padded = final && padding_ != CipherPadding::kNone;
  if (rest > 0 && !is_padded && !TakesAnyLength(final)) return CryptoError::kPlatformDataLength;
  const int pad = is_padded ? block_ - rest : 0;
  return AppendAndCrypt(true, data, length, pad, MissingInSegment(*length, final), output);
}

int CngCipher::Decrypt(const void* data, int* length, ByteString& output, bool final) {
  if (mode_ == CipherMode::kXts) return CryptXts(false, data, length, output, final);
  if (*length % segment_ > 0 && !TakesAnyLength(final)) return CryptoError::kPlatformDataLength;
  if (int error = AppendAndCrypt(false, data, length, 0, MissingInSegment(*length, final), output))
    return error;
  if (!final) return 0;
  int unpadded = output.Length();
  if (int error = RemoveBlockPadding(output.Bytes(), &unpadded, padding_)) return error;
  return output.Assign(unpadded, nullptr);
}

// Only without padding: with feedback of one byte always, in CFB and CTR at the end.
bool CngCipher::TakesAnyLength(bool final) const {
  const bool is_stream = mode_ == CipherMode::kCfb || mode_ == CipherMode::kCtr;
  return padding_ == CipherPadding::kNone && (segment_ == 1 || (final && is_stream));
}

// The platform runs CFB in whole segments, so the end of a message is filled up and cut off again.
int CngCipher::MissingInSegment(int length, bool final) const {
  const bool is_open = mode_ == CipherMode::kCfb && padding_ == CipherPadding::kNone && final;
  return is_open ? (segment_ - length % segment_) % segment_ : 0;
}

int CngCipher::AppendAndCrypt(bool encrypt, const void* data, int* length, int pad, int fill,
                              ByteString& output) {
  const int start = output.Length();
  if (int error = output.AppendBytes(data, *length)) return error;
  int error = output.AppendRepeated(pad + fill, 0);
  if (error == 0) error = ApplyBlockPadding(output.Bytes() + start + *length, pad, padding_);
  if (error != 0) return CutOutput(output, start, error);

  uint8_t* bytes = output.Bytes() + start;
  const int count = output.Length() - start;
  error = mode_ == CipherMode::kCtr ? CtrCrypt(bytes, count)
                                    : key_.Crypt(encrypt, bytes, static_cast<size_t>(count), iv_, iv_length_);
  *length = count - fill;
  return CutOutput(output, error == 0 ? start + *length : start, error);
}

int CngCipher::CryptXts(bool encrypt, const void* data, int* length, ByteString& output, bool final) {
  const int start = output.Length();
  if (!final) *length -= *length % kMaxBlock;
  if (int error = output.AppendBytes(data, *length)) return error;
  const int error = xts_.XtsCrypt(encrypt, output.Bytes() + start, static_cast<size_t>(*length));
  return CutOutput(output, error == 0 ? output.Length() : start, error);
}

// The counter block is the IV. A part of a block uses up a whole one.
int CngCipher::CtrCrypt(uint8_t* data, int length) {
  constexpr int kBatch = 1024;
  uint8_t stream[kBatch];
  for (int at = 0; at < length; at += kBatch) {
    const int count = std::min(length - at, kBatch);
    int filled = 0;
    for (; filled < count; filled += block_) {
      std::memcpy(stream + filled, iv_, static_cast<size_t>(block_));
      for (int i = block_ - 1; i >= 0 && ++iv_[i] == 0; --i) {
      }
    }
    if (int error = key_.Crypt(true, stream, static_cast<size_t>(filled), nullptr, 0)) return error;
    for (int i = 0; i < count; ++i) data[at + i] ^= stream[i];
  }
  return 0;
}

int CngCipher::InitAead(const AeadSetup& setup) {
  if (setup.nonce_length > kMaxBlock) return CryptoError::kPlatformDataLength;
  if (setup.tag_length != 0 && (setup.tag_length < kMinTag || setup.tag_length > kMaxTag))
    return CryptoError::kBadTagLength;
  tag_length_ = setup.tag_length != 0 ? setup.tag_length : kMinTag;
  if (setup.nonce_length > 0) SetIv(setup.nonce, setup.nonce_length);
  if (int error = auth_data_.Assign(std::max(setup.auth_data_length, 0), setup.auth_data)) return error;
  FillAuthInfo();
  return 0;
}

void CngCipher::FillAuthInfo() {
  std::ranges::fill(mac_context_, uint8_t{0});
  info_ = {
      .size = sizeof info_,
      .version = platform::BCryptAuthInfo::kVersion,
      .nonce = iv_,
      .nonce_length = static_cast<uint32_t>(iv_length_),
      .auth_data = auth_data_.Bytes(),
      .auth_data_length = static_cast<uint32_t>(auth_data_.Length()),
      .tag = tag_,
      .tag_length = static_cast<uint32_t>(tag_length_),
      .mac_context = mac_context_,
      .mac_context_length = sizeof mac_context_,
      .auth_data_total = 0,
      .data_length = 0,
      .flags = platform::BCryptAuthInfo::kChainCalls,
  };
}

int CngCipher::EncryptAead(const void* data, int length, ByteString& output, bool final) {
  if (int error = CryptAead(true, data, length, output, final)) return error;
  return final ? output.AppendBytes(tag_, tag_length_) : 0;
}

int CngCipher::DecryptAead(const void* data, int length, ByteString& output, bool final) {
  int error = CryptoError::kBadTag;
  if (!final) return CryptAead(false, data, length, output, false);
  if (length >= tag_length_) {
    length -= tag_length_;
    std::memcpy(tag_, static_cast<const uint8_t*>(data) + length, static_cast<size_t>(tag_length_));
    error = CryptAead(false, data, length, output, true);
  }
  if (error == platform::CryptoStatus::kTagMismatch) error = CryptoError::kBadTag;
  if (error == CryptoError::kBadTag) output.Clear();  // also what earlier calls let through
  return error;
}

int CngCipher::CryptAead(bool encrypt, const void* data, int length, ByteString& output, bool final) {
  if (mode_ != CipherMode::kGcm) return CryptoError::kPlatformMode;
  const int start = output.Length();
  if (int error = output.AppendBytes(data, length)) return error;
  if (final) info_.flags &= ~platform::BCryptAuthInfo::kChainCalls;
  const int error =
      key_.Crypt(encrypt, output.Bytes() + start, static_cast<size_t>(length), nullptr, 0, &info_);
  if (final) EndMessage();
  return CutOutput(output, error == 0 ? start + length : start, error);
}

// The next message needs its own nonce: two under one give the key of the tags away.
void CngCipher::EndMessage() {
  info_ = {};
  iv_length_ = 0;
}

}  // namespace tarn::crypto
