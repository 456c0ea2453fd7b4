/*
 * Protects and opens the records of one direction. SetKeys has to come first: it prepares the
 * cipher and the MAC and starts the count of records at 0. Protect and Open then go the AEAD way
 * or the way of cipher and MAC, as the suite says. The count enters the authentication of a record
 * on both ways, so a record that is dropped, repeated or moved fails at the receiver. Protected
 * records are appended to the caller's output; opened content is only a view into the caller's
 * `room` and lasts as long as that stays unchanged.
 */
#include "netlib/tls/record/direction.h"

#include <algorithm>

#include "netlib/base/bytes/endian.h"
#include "netlib/crypto/primitives/constant_time.h"
#include "netlib/crypto/random/random_generator.h"
#include "netlib/tls/base/errors.h"

namespace tarn::tls {

namespace {

constexpr size_t kHeader = TlsRecordForm::kHeader;
constexpr size_t kTag = 16;
constexpr size_t kExplicitNonce = 8;  // of TLS 1.2

// Type, version and length, as a record begins and as the end of what protects it covers.
struct Header {
  // Type 23, version 0x0303 and length 5 give 17 03 03 00 05. The length has two bytes, enough for
  // kMaxProtected, which is 18432.
  Header(int type, int version, size_t length) {
    bytes[0] = static_cast<uint8_t>(type);
    StoreBig(bytes + 1, static_cast<uint16_t>(version));
    StoreBig(bytes + 3, static_cast<uint16_t>(length));
  }
  uint8_t bytes[kHeader];
};

// A bad padding, MAC or tag gets the same alert, so that the peer can't tell from it which check
// failed. Only the code and the text differ.
TlsOpenedRecord Refuse(int code, const char* text) {
  return {.alert = TlsAlert::kBadRecordMac, .code = code, .text = text};
}
TlsOpenedRecord FailInternally(int code) {
  return {.alert = TlsAlert::kInternalError, .code = code};
}
TlsOpenedRecord Accept(int type, ByteView content) {
  if (content.size() <= TlsRecordForm::kMaxContent) return {.type = type, .content = content};
  return {.alert = TlsAlert::kRecordOverflow, .code = TlsResult::kHandshakeFailed};
}

// The fixed part, and the number: behind it up to TLS 1.2, else added to its end.
struct Nonce {
  static constexpr size_t kLength = 12;
  Nonce(ByteView fixed_iv, const uint8_t* number) {
    std::copy(fixed_iv.begin(), fixed_iv.end(), bytes);
    for (size_t i = 0; i < sizeof(uint64_t); ++i) {
      // The number takes bytes 4 to 11. Behind a fixed part of 4 bytes they are free and just set;
      // a fixed part of 12 has filled them already, and the number is XORed in.
      uint8_t& byte = bytes[kLength - sizeof(uint64_t) + i];
      byte = static_cast<uint8_t>(fixed_iv.size() == kLength ? byte ^ number[i] : number[i]);
    }
  }
  uint8_t bytes[kLength] = {};
};

// What the tag covers beside the content up to TLS 1.2; later it is the record's header.
struct AuthData {
  AuthData(uint64_t sequence, const Header& header) {
    StoreBig(bytes, sequence);
    std::ranges::copy(header.bytes, bytes + sizeof sequence);
  }
  uint8_t bytes[sizeof(uint64_t) + kHeader];
};

// All bits when a <= b, else none; without a branch that would tell. Both are far below the half of their type.
size_t MaskIfAtMost(size_t a, size_t b) {
  // With a = 3 and b = 5 the top bit of the difference is 0, and 0 - 1 sets all bits. With a = 5
  // and b = 3 the subtraction wraps, the top bit is 1, and 1 - 1 leaves none.
  return ((b - a) >> (8 * sizeof a - 1)) - 1;
}

// The length of the padding with the byte that counts it, and whether it is right. That must not show in the time: a wrong
// one counts as that byte alone. `room` is what it may take up at most.
size_t PaddingOf(ByteView plain, size_t room, bool checks_bytes, bool* is_right) {
  const size_t count = plain.back();
  size_t right = MaskIfAtMost(count + 1, room);
  // 256 is the longest padding: a count of 255 and the byte that holds it. The loop looks at as
  // many bytes whatever the count says, so its length depends only on the size of the record,
  // which anyone can see.
  const size_t looked_at = std::min<size_t>(plain.size(), 256);
  size_t difference = 0;
  // Each of the last count + 1 bytes has to equal the count: after a final 3, the last four must
  // all be 3. Bytes further in are read too, but their mask is zero.
  for (size_t i = 0; i < looked_at; ++i)
    difference |= (plain[plain.size() - 1 - i] ^ count) & MaskIfAtMost(i, count);
  // SSL 3.0 leaves the padding bytes undefined, so there only the length is checked.
  if (checks_bytes) right &= MaskIfAtMost(difference, 0);
  *is_right = right != 0;
  return (count & right) + 1;
}

}  // namespace

int TlsWritePlainRecord(int type, int version, ByteView content, ByteString& wire) {
  if (int error = wire.AppendBytes(Header(type, version, content.size()).bytes)) return error;
  return wire.AppendBytes(content);
}

// The new spec is built aside and put in place once every step has succeeded. After an error the
// old keys and their sequence still hold.
int TlsDirectionState::SetKeys(const TlsCipherSuite& suite, int version, const TlsRecordKeys& keys, Use use) {
  auto spec = std::make_unique<TlsCipherSpec>();
  spec->suite = &suite;
  if (int error = spec->cipher.SelectCipherByName(
          suite.cipher,
          {.key = keys.key, .iv = suite.IsAead() ? keys.fixed_iv : keys.iv, .decrypt = use == kOpen}))
    return error;
  if (!suite.IsAead())
    if (int error = spec->mac.Init(suite.hmac_id, keys.mac_key, version)) return error;
  if (int error = spec->fixed_iv.Assign(ByteView(keys.fixed_iv))) return error;
  spec_ = std::move(spec);
  version_ = version;
  sequence_ = 0;
  return 0;
}

// Up to TLS 1.0, CBC goes on from the record before, so no IV travels. The suite's IV length also
// serves as the block size of a CBC cipher in this class.
size_t TlsDirectionState::ExplicitIvLength() const {
  const bool has_one = version_ >= TlsVersion::kTls11 && !spec_->suite->IsStream();
  return has_one ? static_cast<size_t>(spec_->suite->IvLength()) : 0;
}

int TlsDirectionState::Protect(int type, ByteView content, ByteString& wire) {
  return spec_->suite->IsAead() ? ProtectAead(type, content, wire) : ProtectWithMac(type, content, wire);
}

int TlsDirectionState::ProtectAead(int type, ByteView content, ByteString& wire) {
  const bool is_tls13 = version_ == TlsVersion::kTls13;
  // 100 bytes of content make 117 with TLS 1.3 (tag and type byte), and 124 with TLS 1.2 (tag and
  // explicit nonce).
  const size_t length = content.size() + kTag + (is_tls13 ? 1 : kExplicitNonce);
  // TLS 1.3 hides the real type: outside, a record looks like application data of TLS 1.2.
  const Header header(is_tls13 ? TlsContentType::kApplicationData : type, TlsVersion::kTls12, length);
  const AuthData long_form(sequence_, Header(type, version_, content.size()));
  uint8_t number[kExplicitNonce];
  // The number is used up before anything can fail, so no nonce comes twice under one key.
  // `long_form` above needs the same number and must be built before this.
  StoreBig(number, sequence_++);
  if (int error = wire.AppendBytes(header.bytes)) return error;
  if (!is_tls13)
    if (int error = wire.AppendBytes(number)) return error;

  const Nonce nonce(spec_->fixed_iv, number);
  if (int error = spec_->cipher.InitAead(
          {.nonce = nonce.bytes,
           .tag_length = static_cast<int>(kTag),
           .auth_data = is_tls13 ? ByteView(header.bytes) : ByteView(long_form.bytes)}))
    return error;
  crypto::Cipher& cipher = *spec_->cipher.GetCipher();
  if (!is_tls13) return cipher.EncryptAead(content, true, wire);

  // The type stands behind the content: the last part of a block takes it along.
  constexpr size_t kBlock = 64;
  uint8_t end[kBlock];
  // Of 100 bytes, 64 are encrypted straight from the caller's memory, and 36 go to `end` with the
  // type behind them. The rest is at most 63, so there is room for the type; with 64 bytes of
  // content, `end` holds the type alone.
  const size_t whole = content.size() / kBlock * kBlock, rest = content.size() - whole;
  std::ranges::copy(content.subspan(whole), end);
  end[rest] = static_cast<uint8_t>(type);
  if (int error = cipher.EncryptAead(content.first(whole), false, wire)) return error;
  return cipher.EncryptAead(ByteView(end, rest + 1), true, wire);
}

int TlsDirectionState::ProtectWithMac(int type, ByteView content, ByteString& wire) {
  String plain, mac;
  // The explicit IV is a random first block, encrypted along with the rest. The receiver drops it
  // after decryption and needn't know it beforehand. The MAC doesn't cover it.
  if (const size_t iv_length = ExplicitIvLength(); iv_length > 0)
    if (int error = crypto::RandomGenerator::FillString(static_cast<int>(iv_length), plain)) return error;
  if (int error = spec_->mac.Compute(sequence_++, type, content, content.size(), mac)) return error;
  if (int error = plain.AppendBytes(content)) return error;
  if (int error = plain.AppendBytes(mac)) return error;
  if (!spec_->suite->IsStream()) {
    // There is at least one byte of padding, and each holds the padding's length less one. With
    // blocks of 16, an IV of 16, 5 bytes of content and a MAC of 20 make 41: seven bytes of value
    // 6 fill up to 48. A length that already fits gets a whole block more.
    const int block = spec_->suite->IvLength(), padding = block - plain.Length() % block;
    if (int error = plain.AppendRepeated(padding, static_cast<char>(padding - 1))) return error;
  }
  if (int error = wire.AppendBytes(Header(type, version_, ByteView(plain).size()).bytes)) return error;
  return spec_->cipher.GetCipher()->Encrypt(plain, false, wire, nullptr);
}

// `room` is emptied first, so `record` must not lie in it.
TlsOpenedRecord TlsDirectionState::Open(ByteView record, ByteString& room) {
  room.Clear();
  return spec_->suite->IsAead() ? OpenAead(record, room) : OpenWithMac(record, room);
}

TlsOpenedRecord TlsDirectionState::OpenAead(ByteView record, ByteString& room) {
  const bool is_tls13 = version_ == TlsVersion::kTls13;
  const int type = record[0];
  ByteView fragment = record.subspan(kHeader);
  // At least 17 bytes with TLS 1.3, 24 with TLS 1.2. Otherwise the subtraction of the tag's length
  // below would wrap.
  if (fragment.size() < kTag + (is_tls13 ? 1 : kExplicitNonce))
    return Refuse(TlsResult::kVerificationFailed, "AEAD encrypted packet is too short.");
  uint8_t number[kExplicitNonce];
  // With TLS 1.3 the nonce comes from our own count. With TLS 1.2 the record's explicit part
  // replaces it, but the count still enters `long_form`, so a repeated record fails.
  StoreBig(number, sequence_);
  if (!is_tls13) {
    std::ranges::copy(fragment.first(kExplicitNonce), number);
    fragment = fragment.subspan(kExplicitNonce);
  }
  const AuthData long_form(sequence_, Header(type, version_, fragment.size() - kTag));
  const Nonce nonce(spec_->fixed_iv, number);
  if (int error =
          spec_->cipher.InitAead({.nonce = nonce.bytes,
                                  .tag_length = static_cast<int>(kTag),
                                  .auth_data = is_tls13 ? record.first(kHeader) : ByteView(long_form.bytes)}))
    return FailInternally(error);
  if (int error = spec_->cipher.GetCipher()->DecryptAead(fragment, true, room))
    return Refuse(error, "AEAD decrypt failed.");
  ++sequence_;  // early data that can't be opened doesn't count
  if (!is_tls13) return Accept(type, room);

  // Behind the content stand its type and any number of zeros.
  ByteView content = room;
  // Zeros count towards the limit: 16384 bytes and the type are the most allowed. Anything longer
  // goes to Accept as it is, which answers with the overflow alert.
  if (content.size() > TlsRecordForm::kMaxContent + 1) return Accept(type, content);
  while (!content.empty() && content.back() == 0) content = content.first(content.size() - 1);
  // Nothing but zeros has no type: the answer then carries kInvalid and no alert.
  if (content.empty()) return {};
  return Accept(content.back(), content.first(content.size() - 1));
}

TlsOpenedRecord TlsDirectionState::OpenWithMac(ByteView record, ByteString& room) {
  const TlsCipherSuite& suite = *spec_->suite;
  const bool is_padded = !suite.IsStream();
  const int type = record[0];
  const ByteView fragment = record.subspan(kHeader);
  const size_t block = is_padded ? static_cast<size_t>(suite.IvLength()) : 1;
  const size_t mac_length = spec_->mac.Length(), iv_length = ExplicitIvLength();
  // This looks only at lengths that are visible on the wire, so it may answer early. It also keeps
  // `longest` below from wrapping.
  if (fragment.size() % block > 0 || fragment.size() < iv_length + mac_length + (is_padded ? 1 : 0))
    return Refuse(TlsResult::kVerificationFailed, "Invalid padding found in encrypted packet");
  if (int error = spec_->cipher.GetCipher()->Decrypt(fragment, false, room, nullptr))
    return FailInternally(error);

  const ByteView plain = ByteView(room).subspan(iv_length);
  const size_t longest = plain.size() - mac_length - (is_padded ? 1 : 0);
  bool has_right_padding = true;
  const size_t padding = is_padded ? PaddingOf(plain, plain.size() - mac_length,
                                               version_ > TlsVersion::kSsl30, &has_right_padding)
                                   : 0;
  // A wrong padding counts as one byte, which makes the content as long as `longest`. The MAC is
  // computed all the same, and the refusal comes only after it.
  const ByteView content = plain.first(plain.size() - mac_length - padding);
  String mac;
  if (int error = spec_->mac.Compute(sequence_++, type, content, longest, mac)) return FailInternally(error);
  const bool has_right_mac =
      crypto::BytesEqualConstantTime(mac.Data(), plain.data() + content.size(), mac_length);
  if (has_right_padding & has_right_mac) return Accept(type, content);
  return Refuse(TlsResult::kVerificationFailed, has_right_padding
                                                    ? "Invalid MAC found in encrypted packet"
                                                    : "Invalid padding found in encrypted packet");
}

}  // namespace tarn::tls
