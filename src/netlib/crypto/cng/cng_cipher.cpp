/*
 * Crypts by appending the input to the output and transforming it there in place with a key of the
 * platform. Init sets the mode on the provider before it imports the key, while XTS goes to key
 * handles of its own. Between calls iv_ carries the chaining or the counter; for GCM it is the
 * nonce. An authenticated message is described by info_, which points into the object's own
 * strings and is emptied at the end, so the next message needs InitAead. When the transformation
 * fails, Finish cuts the output back to its old length.
 */
#include "netlib/crypto/cng/cng_cipher.h"

#include <algorithm>
#include <iterator>
#include <optional>

#include "netlib/crypto/algorithm_ids.h"
#include "netlib/crypto/cipher/options.h"
#include "netlib/crypto/cipher/padding.h"
#include "netlib/crypto/errors.h"
#include "netlib/crypto/primitives/counter_blocks.h"

namespace tarn::crypto {

namespace {

struct CipherRow {
  int algorithm;
  const char16_t* name;
  int block;  // in bytes
  int mode;   // unless the setup says another
};

// AES-GCM is the platform's AES with another default mode, so both rows have the same name.
constexpr CipherRow kCiphers[] = {
    {AlgorithmId::kAes, u"AES", 16, CipherMode::kCbc},
    {AlgorithmId::kTripleDes, u"3DES", 8, CipherMode::kCbc},
    {AlgorithmId::kAesGcm, u"AES", 16, CipherMode::kGcm},
};

struct ModeRow {
  int mode;
  const char16_t* name;
};

// XTS is absent: Init sends AES elsewhere before it looks here, and another algorithm that asks
// for XTS gets kPlatformMode.
constexpr ModeRow kModes[] = {
    {CipherMode::kCbc, u"ChainingModeCBC"}, {CipherMode::kEcb, u"ChainingModeECB"},
    {CipherMode::kCfb, u"ChainingModeCFB"}, {CipherMode::kGcm, u"ChainingModeGCM"},
    {CipherMode::kCtr, u"ChainingModeECB"},  // the counter is ours
};

constexpr int kMinTag = 12;
constexpr int kMaxTag = 16;
constexpr size_t kMaxNonce = 16;

// The key as the platform wants it: two keys of Triple DES are used as K1, K2, K1.
int TakeKey(int algorithm, ByteView given, ByteString& key) {
  const size_t length = given.size();
  // Sixteen bytes for Triple DES are two keys, and the first 8 bytes are appended again to make
  // 24. So Triple DES takes 16 or 24 bytes, AES 16, 24 or 32.
  const bool is_double = algorithm == AlgorithmId::kTripleDes && length == 16;
  const bool is_known =
      length == 24 || (algorithm != AlgorithmId::kTripleDes && (length == 16 || length == 32));
  if (!is_double && !is_known) return CryptoError::kPlatformKeyLength;
  if (int error = key.Assign(given)) return error;
  return is_double ? key.AppendBytes(given.first(8)) : 0;
}

std::span<uint8_t> From(ByteString& string, int start) {
  return {string.Bytes() + start, static_cast<size_t>(string.Length() - start)};
}

// Ends a call that appended to the output: a failed one leaves nothing there.
int Finish(ByteString& output, int start, int length, int error) {
  // On success this drops the fill: with 10 bytes there before, 5 of data and 11 of fill, the
  // output goes from 26 bytes to 15. An error of the caller comes before one of the cut.
  const int cut = output.Assign(error == 0 ? start + length : start, nullptr);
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
    // Names that are not known here are passed over, and a repeated one overwrites the earlier
    // value.
    for (const CipherOption& option : options) {
      if (option.Is("AESXTSInitialTweak")) xts_unit = static_cast<uint64_t>(option.Int64());
      if (option.Is("AESXTSDataUnitLength")) xts_unit_length = option.Int();
      if (option.Is("FeedbackSize")) feedback_bits = option.Int();
    }
    return 0;
  }
};

int CngCipher::Init(int algorithm, const CipherSetup& setup) {
  // The earlier keys, unit number and nonce go first, so that an Init that is refused does not
  // leave the object working on with them.
  key_.Close();
  xts_.Close();
  produced_ = 0;
  EndMessage();
  const auto* cipher = std::ranges::find(kCiphers, algorithm, &CipherRow::algorithm);
  if (cipher == std::end(kCiphers)) return CryptoError::kNotOnPlatform;
  block_ = cipher->block;
  segment_ = block_;
  mode_ = setup.mode > 0 ? setup.mode : cipher->mode;
  padding_ = setup.padding > 0 ? setup.padding : CipherPadding::kNone;

  Options options;
  // Whole blocks unless the text says otherwise. The option counts in bits, the segment in bytes:
  // 8 becomes a segment of 1.
  options.feedback_bits = block_ * 8;
  if (int error = options.Parse(setup.options)) return error;
  if (mode_ == CipherMode::kXts && algorithm == AlgorithmId::kAes) return InitXts(setup, options);

  String key;
  key.MakeSecure();
  if (int error = TakeKey(algorithm, setup.key, key)) return error;
  const auto* mode = std::ranges::find(kModes, mode_, &ModeRow::mode);
  if (mode == std::end(kModes)) return CryptoError::kPlatformMode;
  const bool is_gcm = mode_ == CipherMode::kGcm;
  // GCM may come without a nonce here, as InitAead can bring one. CBC, CFB and CTR need exactly
  // one block: 16 bytes for AES, 8 for Triple DES.
  const bool fits = is_gcm ? setup.iv.size() <= kMaxNonce : setup.iv.size() == static_cast<size_t>(block_);
  if (mode_ != CipherMode::kEcb && !fits) return CryptoError::kPlatformDataLength;
  if (mode_ != CipherMode::kEcb)
    if (int error = iv_.Assign(setup.iv)) return error;

  if (int error = key_.OpenAlgorithm(cipher->name, is_gcm ? u"Microsoft Primitive Provider" : nullptr))
    return error;
  if (int error = key_.SetMode(mode->name)) return error;
  if (mode_ == CipherMode::kCfb)
    if (int error = SetSegmentLength(options.feedback_bits / 8)) return error;
  if (int error = key_.Import(key)) return error;
  // The empty setup keeps the nonce just stored and asks for tags of 12 bytes, so GCM can start
  // without a call of InitAead.
  return is_gcm ? InitAead({}) : 0;
}

int CngCipher::InitXts(const CipherSetup& setup, const Options& options) {
  // Loading the key sets the unit number to 0 and the unit length to its default, so the options
  // can only be applied afterwards.
  int error = xts_.LoadXtsKey(setup.key);
  if (error == 0 && options.xts_unit_length > 0) error = xts_.SetUnitLength(options.xts_unit_length);
  if (error != 0) xts_.Close();
  if (options.xts_unit) xts_.SetUnit(*options.xts_unit);
  return error;
}

int CngCipher::SetSegmentLength(int bytes) {
  int status = key_.SetSegmentLength(static_cast<uint32_t>(bytes));
  if (status == platform::CryptoStatus::kNotSupported)
    status = bytes == 1 ? 0 : CryptoError::kNotOnPlatform;  // an older platform, with 8 bits only
  // Changed only on success, because the length checks rest on it.
  if (status == 0) segment_ = bytes;
  return status;
}

int CngCipher::Encrypt(ByteView data, bool final, ByteString& output, int* done) {
  if (mode_ == CipherMode::kXts) return CryptXts(true, data, final, output, done);
  // Padding always adds something: for AES, 20 bytes get 12 more, and 32 bytes get a whole block
  // of 16.
  const int rest = static_cast<int>(data.size() % static_cast<size_t>(block_));
  const bool is_padded = final && padding_ != CipherPadding::kNone;
  if (rest > 0 && !is_padded && !TakesAnyLength(final)) return CryptoError::kPlatformDataLength;
  return AppendAndCrypt(true, data, is_padded ? block_ - rest : 0, MissingInSegment(data, final), output,
                        done);
}

int CngCipher::Decrypt(ByteView data, bool final, ByteString& output, int* done) {
  if (mode_ == CipherMode::kXts) return CryptXts(false, data, final, output, done);
  if (data.size() % static_cast<size_t>(segment_) > 0 && !TakesAnyLength(final))
    return CryptoError::kPlatformDataLength;
  const int start = output.Length();
  if (int error = AppendAndCrypt(false, data, 0, MissingInSegment(data, final), output, done)) return error;
  if (!final) return 0;
  // The padding is known only at the end of the message. If it is wrong, this call's output goes,
  // but what earlier calls appended stays.
  const int error = RemoveOutputPadding(output, produced_, padding_);
  return error != 0 ? Finish(output, start, 0, error) : 0;
}

// Only without padding: with feedback of one byte always, in CFB and CTR at the end.
bool CngCipher::TakesAnyLength(bool final) const {
  const bool is_stream = mode_ == CipherMode::kCfb || mode_ == CipherMode::kCtr;
  return padding_ == CipherPadding::kNone && (segment_ == 1 || (final && is_stream));
}

// The platform runs CFB in whole segments, so the end of a message is filled up and cut off again.
int CngCipher::MissingInSegment(ByteView data, bool final) const {
  // With segments of 8 bytes, 21 bytes at the end get 3 more. Padded data gets no fill, so `pad`
  // and `fill` are never both above zero.
  const int rest = static_cast<int>(data.size() % static_cast<size_t>(segment_));
  const bool is_open = mode_ == CipherMode::kCfb && padding_ == CipherPadding::kNone && final;
  return is_open && rest > 0 ? segment_ - rest : 0;
}

int CngCipher::AppendAndCrypt(bool encrypt, ByteView data, int pad, int fill, ByteString& output, int* done) {
  const int start = output.Length();
  if (int error = output.AppendBytes(data)) return error;
  const int padded_from = output.Length();
  // Pad and fill are appended together as zeros, but only the pad is handed to ApplyBlockPadding.
  int error = output.AppendRepeated(pad + fill, 0);
  if (error == 0) error = ApplyBlockPadding(output.Bytes() + padded_from, pad, padding_);
  if (error == 0)
    error = mode_ == CipherMode::kCtr ? CtrCrypt(From(output, start))
                                      : key_.Crypt(encrypt, From(output, start), From(iv_, 0));
  // The padding counts as produced, the fill does not.
  const int length = output.Length() - start - fill;
  if (done != nullptr) *done = error == 0 ? length : 0;
  if (error == 0) produced_ += length;
  return Finish(output, start, length, error);
}

int CngCipher::CryptXts(bool encrypt, ByteView data, bool final, ByteString& output, int* done) {
  const int start = output.Length();
  // Of 40 bytes in a call before the last, 32 are taken and `done` says so; the caller has to
  // bring the other 8 again.
  if (!final) data = data.first(data.size() - data.size() % static_cast<size_t>(block_));
  if (int error = output.AppendBytes(data)) return error;
  const int error = xts_.XtsCrypt(encrypt, From(output, start));
  const int length = output.Length() - start;
  if (done != nullptr) *done = error == 0 ? length : 0;
  return Finish(output, start, length, error);
}

// The IV is the counter. A part of a block uses up a whole one.
int CngCipher::CtrCrypt(std::span<uint8_t> data) {
  const auto block = static_cast<size_t>(block_);
  // Both block lengths, 8 and 16, divide 1024, so the whole blocks made for a part never run past
  // the end. 1500 bytes of AES go as 1024 and 476, and the 476 need 30 blocks, or 480 bytes of
  // stream.
  uint8_t stream[1024];
  while (!data.empty()) {
    const auto part = data.first(std::min(data.size(), sizeof stream));
    const size_t blocks = (part.size() - 1) / block + 1;
    CounterBlocks(From(iv_, 0), stream, blocks);
    // The counters are encrypted also when the message is decrypted, since the same XOR undoes
    // itself. ECB does not chain, hence no IV.
    if (int error = key_.Crypt(true, {stream, blocks * block}, {})) return error;
    for (size_t i = 0; i < part.size(); ++i) part[i] ^= stream[i];
    data = data.subspan(part.size());
  }
  return 0;
}

int CngCipher::InitAead(const AeadSetup& setup) {
  if (mode_ != CipherMode::kGcm) return CryptoError::kPlatformMode;
  if (setup.nonce.size() > kMaxNonce) return CryptoError::kPlatformDataLength;
  // Zero stands for the shortest tag, 12 bytes. Anything else outside 12 to 16 is refused,
  // negative lengths too.
  const int tag_length = setup.tag_length != 0 ? setup.tag_length : kMinTag;
  if (tag_length < kMinTag || tag_length > kMaxTag) return CryptoError::kBadTagLength;
  // An empty nonce leaves iv_ alone. That is the nonce of Init before the first message, but
  // nothing at all after a message has ended.
  if (!setup.nonce.empty())
    if (int error = iv_.Assign(setup.nonce)) return error;
  if (int error = auth_data_.Assign(setup.auth_data)) return error;
  if (int error = tag_.SetLength(tag_length)) return error;
  // Comes last because it stores addresses of the three strings, which a later assignment could
  // move.
  FillAuthInfo();
  return 0;
}

void CngCipher::FillAuthInfo() {
  // The platform keeps its running tag here between chained calls, so nothing of an earlier
  // message may remain.
  std::ranges::fill(mac_context_, uint8_t{0});
  info_ = {
      .size = sizeof info_,
      .version = platform::BCryptAuthInfo::kVersion,
      .nonce = iv_.Bytes(),
      .nonce_length = static_cast<uint32_t>(iv_.Length()),
      .auth_data = auth_data_.Bytes(),
      .auth_data_length = static_cast<uint32_t>(auth_data_.Length()),
      .tag = tag_.Bytes(),
      .tag_length = static_cast<uint32_t>(tag_.Length()),
      .mac_context = mac_context_,
      .mac_context_length = sizeof mac_context_,
      .auth_data_total = 0,
      .data_length = 0,
      .flags = platform::BCryptAuthInfo::kChainCalls,
  };
}

int CngCipher::EncryptAead(ByteView data, bool final, ByteString& output) {
  if (int error = CryptAead(true, data, final, output)) return error;
  // The platform has put the tag into tag_ through info_ during the last call.
  return final ? output.AppendBytes(tag_) : 0;
}

int CngCipher::DecryptAead(ByteView data, bool final, ByteString& output) {
  if (!final) return CryptAead(false, data, false, output);
  const auto tag_length = static_cast<size_t>(tag_.Length());
  int error = CryptoError::kBadTag;
  // The tag is the tail of the last piece: with tags of 12 bytes, 20 bytes are 8 of data and the
  // tag. Fewer bytes than a tag count as a wrong one.
  if (data.size() >= tag_length) {
    // Copied in place, as info_ points at these bytes and the platform compares with them.
    std::ranges::copy(data.last(tag_length), tag_.Bytes());
    error = CryptAead(false, data.first(data.size() - tag_length), true, output);
  }
  if (error == platform::CryptoStatus::kTagMismatch) error = CryptoError::kBadTag;
  if (error == CryptoError::kBadTag) output.Clear();  // also what earlier calls let through
  return error;
}

int CngCipher::CryptAead(bool encrypt, ByteView data, bool final, ByteString& output) {
  if (mode_ != CipherMode::kGcm) return CryptoError::kPlatformMode;
  const int start = output.Length();
  if (int error = output.AppendBytes(data)) return error;
  // Without this flag the platform takes the call as the last one and makes or checks the tag.
  if (final) info_.flags &= ~platform::BCryptAuthInfo::kChainCalls;
  const int error = key_.Crypt(encrypt, From(output, start), {}, &info_);
  // Done after a failure as well, so a message whose last call failed cannot be taken up again.
  if (final) EndMessage();
  return Finish(output, start, output.Length() - start, error);
}

// The next message needs its own nonce: two under one give the key of the tags away.
void CngCipher::EndMessage() {
  info_ = {};
  iv_.Clear();
}

}  // namespace tarn::crypto
