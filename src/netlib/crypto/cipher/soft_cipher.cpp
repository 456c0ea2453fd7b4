/*
 * Runs the library's own ciphers behind one interface. Init checks key, vector and options against
 * the cipher's row and has SetupRun make the run that fits its kind; an AEAD cipher can get its
 * nonce later, with InitAead. Data then goes through Transform or TransformFinal, which settle how
 * much is taken and how much padding is added, and on to Run, which does the work inside the
 * output. AEAD messages end in EndAead, which drops the run, so that each one needs another
 * InitAead or Init.
 */
#include "netlib/crypto/cipher/soft_cipher.h"

#include <algorithm>

#include "netlib/crypto/cipher/chacha20_poly1305.h"
#include "netlib/crypto/cipher/gcm.h"
#include "netlib/crypto/cipher/modes.h"
#include "netlib/crypto/cipher/ocb.h"
#include "netlib/crypto/cipher/options.h"
#include "netlib/crypto/cipher/padding.h"
#include "netlib/crypto/cipher/stream_runs.h"
#include "netlib/crypto/cipher/xts_run.h"
#include "netlib/crypto/errors.h"
#include "netlib/crypto/primitives/constant_time.h"

namespace tarn::crypto {

namespace {

constexpr int kShortTag = 12;           // what AES-GCM and AES-OCB make unless they are told otherwise
constexpr size_t kXtsKey = 32;          // two keys of AES-128
constexpr int kMostCountedBytes = 127;  // a padding's last byte, which is signed, can't count more

}  // namespace

// Unknown names are passed over without an error, and so are options that the chosen cipher has no
// use for. A bad block size or number of rounds fails at once.
int SoftCipher::Options::Parse(const char* text, const LocalCipherRow& cipher) {
  block_bits = cipher.block;
  std::vector<CipherOption> options;
  if (int error = SplitCipherOptions(text, options)) return error;
  for (const CipherOption& option : options) {
    const int number = option.Int();
    if (option.Is("BlockSize")) {
      if (!cipher.blocks.Holds(number)) return CryptoError::kBlockLength;
      block_bits = number;
    }
    if (option.Is("FeedbackSize")) feedback_bits = number;
    // This needs the value read again, since number has only 32 bits.
    if (option.Is("AESXTSInitialTweak")) xts_unit = static_cast<uint64_t>(option.Int64());
    if (option.Is("AESXTSDataUnitLength") && number > 0) xts_unit_length = number;
    if (option.Is("ChaChaInitialCounter")) chacha_counter = static_cast<uint64_t>(option.Int64());
    if (option.Is("Salsa20Algorithm")) is_xsalsa = number == 1;
    if (option.Is("XTEAAlgorithm")) is_xtea_as_published = number != 0;
    if (option.Is("SalsaRounds")) {
      if (number != 8 && number != 12 && number != 20) return CryptoError::kRounds;
      salsa_rounds = number;
    }
    if (option.Is("TeaRounds")) {
      if (number < 1) return CryptoError::kRounds;
      tea_cycles = number;
    }
  }
  return 0;
}

int SoftCipher::Init(int algorithm, const CipherSetup& setup) {
  // The old state goes before the first check, so a failed Init can't leave the last message's run
  // in use.
  run_.reset();
  aead_ = nullptr;
  produced_ = 0;
  held_.Clear();
  options_ = {};
  key_.Clear();
  iv_.Clear();
  auth_data_.Clear();
  cipher_ = FindLocalCipher(algorithm);
  if (cipher_ == nullptr) return CryptoError::kUnknownAlgorithm;
  decrypts_ = setup.decrypt;
  padding_ = setup.padding > 0 ? setup.padding : CipherPadding::kNone;
  // Stream ciphers get CBC here too, but SetupStream doesn't look at the mode.
  const int usual_mode = algorithm == LocalCipher::kAesGcm ? CipherMode::kGcm : CipherMode::kCbc;
  mode_ = setup.mode > 0 ? setup.mode : usual_mode;
  // 0 means that no length was given: DecryptEnd then answers kNoTag, while encrypting appends the
  // whole tag.
  tag_length_ = algorithm == LocalCipher::kChaCha20Poly1305 ? 0 : kShortTag;

  if (!cipher_->keys.Holds(static_cast<int64_t>(setup.key.size()) * 8)) return CryptoError::kKeyLength;
  key_.MakeSecure();
  if (int error = key_.Assign(setup.key)) return error;
  if (!setup.iv.empty() && mode_ != CipherMode::kEcb) {
    // The vector's size is held against all the block sizes that the cipher can have, not the one
    // chosen. An AEAD nonce may have another size, which is left to SetupAead.
    const bool is_block = cipher_->blocks.Holds(static_cast<int64_t>(setup.iv.size()) * 8);
    if (!is_block && cipher_->kind != CipherKind::kAead) return CryptoError::kBlockLength;
    if (int error = iv_.Assign(setup.iv)) return error;
  }
  if (int error = options_.Parse(setup.options, *cipher_)) return error;
  return SetupRun();
}

int SoftCipher::SetupRun() {
  const bool is_gcm = cipher_->algorithm == LocalCipher::kAesGcm;
  // AES-GCM and the GCM mode go only with each other; either one alone is an error.
  if (is_gcm && mode_ != CipherMode::kGcm) return CryptoError::kUnknownAlgorithm;
  if (!is_gcm && mode_ == CipherMode::kGcm) return CryptoError::kUnknownMode;
  switch (cipher_->kind) {
    case CipherKind::kStream:
      return SetupStream();
    // Without a nonce AES-GCM and AES-OCB succeed here but leave run_ null, and Transform then
    // fails with kBlockLength until InitAead brings one.
    case CipherKind::kAead:
      // The nonce may still come with InitAead.
      return iv_.IsEmpty() && cipher_->algorithm != LocalCipher::kChaCha20Poly1305 ? 0 : SetupAead(false);
    default:
      return mode_ == CipherMode::kXts ? SetupXts() : SetupBlocks();
  }
}

int SoftCipher::SetupBlocks() {
  const size_t block = BlockLength();
  const bool is_counted = padding_ == CipherPadding::kPkcs7 || padding_ == CipherPadding::kAnsiX923 ||
                          padding_ == CipherPadding::kIso10126;
  if (is_counted && block > kMostCountedBytes) return CryptoError::kBlockLength;
  // CBC isn't among them, as it fills up a short or missing vector with zeros.
  const bool needs_iv = mode_ == CipherMode::kCfb || mode_ == CipherMode::kOfb || mode_ == CipherMode::kCtr;
  if (needs_iv && ByteView(iv_).size() < block) return CryptoError::kBlockLength;
  const BlockCipherForm form = {.block = block,
                                .tea_cycles = options_.tea_cycles,
                                .is_xtea_as_published = options_.is_xtea_as_published};
  // CFB, OFB and CTR get the encrypting cipher even to decrypt. A feedback of 8 bits works byte by
  // byte, while any other size means whole blocks.
  run_ = MakeModeRun(
      MakeBlockCipher(cipher_->algorithm, key_, form, decrypts_ && RunsInverse(mode_)),
      {.mode = mode_, .decrypts = decrypts_, .iv = iv_, .feeds_back_bytes = options_.feedback_bits == 8});
  return run_ != nullptr ? 0 : CryptoError::kUnknownMode;
}

int SoftCipher::SetupXts() {
  if (cipher_->algorithm != LocalCipher::kAes) return CryptoError::kUnknownMode;
  const ByteView key = key_;
  if (key.size() != kXtsKey) return CryptoError::kKeyLength;
  if (options_.xts_unit_length < static_cast<int>(kAesBlock)) return CryptoError::kBlockLength;
  run_ = std::make_unique<XtsRun>(key, decrypts_, options_.xts_unit,
                                  static_cast<size_t>(options_.xts_unit_length));
  return 0;
}

int SoftCipher::SetupStream() {
  switch (cipher_->algorithm) {
    case LocalCipher::kChaCha20:
      return MakeChaCha20Run(key_, iv_, options_.chacha_counter, run_);
    case LocalCipher::kSalsa20:
      return MakeSalsa20Run(key_, iv_, options_.is_xsalsa, options_.salsa_rounds, run_);
    default:
      run_ = MakeRc4Run(key_);
      return 0;
  }
}

int SoftCipher::SetupAead(bool no_padding) {
  const ByteView nonce = iv_;
  std::unique_ptr<AeadRun> made;
  if (cipher_->algorithm == LocalCipher::kChaCha20Poly1305) {
    if (int error = ChaCha20Poly1305Run::Make({.key = key_,
                                               .nonce = nonce,
                                               .auth_data = auth_data_,
                                               .counter = options_.chacha_counter,
                                               .no_padding = no_padding,
                                               .decrypts = decrypts_},
                                              made))
      return error;
  } else if (cipher_->algorithm == LocalCipher::kAesOcb) {
    if (nonce.empty() || nonce.size() > OcbRun::kMaxNonce) return CryptoError::kBlockLength;
    made = std::make_unique<OcbRun>(key_, nonce, auth_data_, static_cast<size_t>(tag_length_), decrypts_);
  } else {
    // An empty one would give the key of the tags away.
    if (nonce.empty()) return CryptoError::kBlockLength;
    made = std::make_unique<GcmRun>(key_, nonce, auth_data_, decrypts_);
  }
  // aead_ only borrows the object that run_ owns, so the two have to be set and dropped together.
  // It is taken before the move empties made.
  aead_ = made.get();
  run_ = std::move(made);
  return 0;
}

int SoftCipher::CheckTagLength(int bytes) const {
  // AES-GCM takes no tag below 12 bytes and AES-OCB takes one from 1 byte up. ChaCha20-Poly1305
  // passes with any number here, and DecryptEnd judges it.
  const int least = cipher_->algorithm == LocalCipher::kAesGcm ? kShortTag : 1;
  const bool is_free = cipher_->algorithm == LocalCipher::kChaCha20Poly1305;
  return is_free || (bytes >= least && bytes <= static_cast<int>(AeadRun::kTag)) ? 0
                                                                                 : CryptoError::kBadTagLength;
}

// Starts a message under the key and options of the last Init. The old run goes first, so that a
// refused setup can't go on under the earlier nonce.
int SoftCipher::InitAead(const AeadSetup& setup) {
  run_.reset();
  aead_ = nullptr;
  if (cipher_ == nullptr || cipher_->kind != CipherKind::kAead) return CryptoError::kUnknownAlgorithm;
  if (key_.IsEmpty()) return CryptoError::kKeyLength;
  const bool has_usual_tag = setup.tag_length == 0 && cipher_->algorithm != LocalCipher::kChaCha20Poly1305;
  const int tag_length = has_usual_tag ? kShortTag : setup.tag_length;
  if (int error = CheckTagLength(tag_length)) return error;
  tag_length_ = tag_length;
  // An empty nonce keeps the one from Init, but only for the first message, since EndAead clears
  // it.
  if (!setup.nonce.empty())
    if (int error = iv_.Assign(setup.nonce)) return error;
  if (int error = auth_data_.Assign(setup.auth_data)) return error;
  return SetupAead(setup.no_padding);
}

int SoftCipher::Encrypt(ByteView data, bool final, ByteString& output, int* done) {
  // The direction was fixed by Init, not by the method called, which is why Decrypt can simply
  // forward to this.
  if (!final) return Transform(data, output, done);
  if (aead_ != nullptr && decrypts_) return DecryptAead({}, true, output);  // a tag can't be given here
  if (int error = TransformFinal(data, output)) return error;
  if (done != nullptr) *done = static_cast<int>(data.size());
  return 0;
}

int SoftCipher::Decrypt(ByteView data, bool final, ByteString& output, int* done) {
  return Encrypt(data, final, output, done);
}

int SoftCipher::Transform(ByteView data, ByteString& output, int* done) {
  if (run_ == nullptr) return CryptoError::kBlockLength;  // no nonce
  // A padding fills up the last block, so nothing before it may end inside one.
  const bool is_padded = cipher_->kind == CipherKind::kBlocks && padding_ != CipherPadding::kNone &&
                         (mode_ == CipherMode::kCtr || mode_ == CipherMode::kCfb);
  const size_t unit = is_padded ? BlockLength() : run_->Unit();
  // Of 40 bytes with a unit of 16, 32 are taken and reported in done; the caller has to pass the
  // other 8 again.
  const ByteView taken = data.first(data.size() - data.size() % unit);
  if (int error = Run(taken, 0, false, output)) return error;
  if (done != nullptr) *done = static_cast<int>(taken.size());
  return 0;
}

int SoftCipher::TransformFinal(ByteView data, ByteString& output) {
  if (run_ == nullptr) return CryptoError::kBlockLength;
  // XTS, ciphertext stealing, OFB and the ciphers that aren't of the block kind take the end as it
  // is, and a padding that was asked for isn't applied.
  const bool is_padded = cipher_->kind == CipherKind::kBlocks && mode_ != CipherMode::kXts &&
                         mode_ != CipherMode::kCbcStealing && mode_ != CipherMode::kOfb;
  if (!is_padded) return Run(data, 0, true, output);

  const int block = static_cast<int>(BlockLength());
  const int rest = static_cast<int>(data.size() % BlockLength());
  const bool is_open =
      padding_ == CipherPadding::kNone && (mode_ == CipherMode::kCfb || mode_ == CipherMode::kCtr);
  // A part of a block is fine when padding will fill it up, or in CFB and CTR without padding.
  // Encrypted data that was padded must come in whole blocks.
  if (rest > 0 && !is_open && (decrypts_ || padding_ == CipherPadding::kNone))
    return CryptoError::kNotWholeBlocks;
  // With blocks of 16, 40 bytes get 8 of padding and 32 bytes get a whole block of 16, so a
  // counted padding is there to be removed from every message.
  if (!decrypts_) return Run(data, padding_ != CipherPadding::kNone ? block - rest : 0, true, output);

  const int start = output.Length();
  if (int error = Run(data, 0, true, output)) return error;
  // produced_ covers the earlier calls too, so zeros can be removed from their output as well.
  // After a bad padding only this call's bytes are cut off again.
  if (RemoveOutputPadding(output, produced_, padding_) == 0) return 0;
  const int cut = output.Assign(start, nullptr);
  return cut != 0 ? cut : CryptoError::kBadPadding;
}

// Appends what was held back, the data and the padding, and runs it in place.
int SoftCipher::Run(ByteView data, int pad, bool final, ByteString& output) {
  // The bytes appended from here on are turned from input to output where they lie, and on failure
  // the output is cut back to this length.
  const int start = output.Length();
  int error = output.AppendBytes(held_);
  if (error == 0) error = output.AppendBytes(data);
  if (error == 0) error = output.AppendRepeated(pad, 0);
  if (error == 0) error = ApplyBlockPadding(output.Bytes() + output.Length() - pad, pad, padding_);
  if (error == 0) {
    const std::span<uint8_t> appended(output.Bytes() + start, static_cast<size_t>(output.Length() - start));
    // With ciphertext stealing and blocks of 16, a first call with 64 bytes holds 32 back and puts
    // out 32. A final call with 8 more then works on 40. The final call holds nothing back, which
    // also empties held_.
    const size_t held = final ? 0 : run_->HeldBack(appended.size());
    error = held_.Assign(appended.last(held));
    if (error == 0) error = run_->Crypt(appended.first(appended.size() - held), final);
    if (error == 0) {
      produced_ += static_cast<int64_t>(appended.size() - held);
      // The held bytes are still raw input at the output's end, so they are cut off and come back
      // through held_.
      return output.Assign(output.Length() - static_cast<int>(held), nullptr);
    }
  }
  const int cut = output.Assign(start, nullptr);
  return cut != 0 ? cut : error;
}

int SoftCipher::EncryptAead(ByteView data, bool final, ByteString& output) {
  if (aead_ == nullptr) return CryptoError::kBlockLength;  // no nonce
  if (!final) {
    // No count of bytes taken is reported here, so a part of a unit is refused where Transform
    // alone would leave it out.
    if (data.size() % run_->Unit() > 0) return CryptoError::kNotWholeBlocks;
    return Transform(data, output, nullptr);
  }
  if (decrypts_) return DecryptAead(data, true, output);
  if (int error = TransformFinal(data, output)) return error;
  uint8_t tag[AeadRun::kTag];
  const bool has_whole_tag = cipher_->algorithm == LocalCipher::kChaCha20Poly1305;
  // tag_length_ shortens the tag for AES-GCM and AES-OCB only.
  const size_t length = has_whole_tag ? sizeof tag : static_cast<size_t>(tag_length_);
  EndAead(tag);
  return output.AppendBytes({tag, length});
}

int SoftCipher::DecryptAead(ByteView data, bool final, ByteString& output) {
  // The two methods can call each other without going round in circles: EncryptAead returns here
  // only for a final call with aead_ set, and those go on to DecryptEnd.
  if (!final || aead_ == nullptr) return EncryptAead(data, final, output);
  const int error = DecryptEnd(data, output);
  if (error != 0) output.Clear();  // also what earlier calls let through
  return error;
}

int SoftCipher::DecryptEnd(ByteView data, ByteString& output) {
  const auto length = static_cast<size_t>(tag_length_);
  if (length == 0) return CryptoError::kNoTag;
  // The last call has to bring the whole tag at its end: of 40 bytes with a tag of 12, 28 are
  // encrypted data.
  if (data.size() < length) return CryptoError::kBadTag;
  // The plain bytes are in the output before the tag is compared, so DecryptAead has to clear them
  // when this method fails.
  if (int error = TransformFinal(data.first(data.size() - length), output)) return error;
  uint8_t tag[AeadRun::kTag];
  const bool needs_whole_tag = cipher_->algorithm == LocalCipher::kChaCha20Poly1305;
  EndAead(tag);
  // A ChaCha20-Poly1305 length may be anything, so the comparison stops at the shorter one and a
  // length other than the whole tag is refused after it.
  const bool is_right = BytesEqualConstantTime(tag, data.last(length).data(), std::min(length, sizeof tag));
  return is_right && (!needs_whole_tag || length == sizeof tag) ? 0 : CryptoError::kBadTag;
}

// The next message needs a nonce of its own: two under one give the key of the tags away.
void SoftCipher::EndAead(uint8_t* tag) {
  // The tag has to be fetched while the run still exists, because aead_ points into what run_
  // owns.
  aead_->GetTag(tag);
  aead_ = nullptr;
  run_.reset();
  iv_.Clear();
}

}  // namespace tarn::crypto
