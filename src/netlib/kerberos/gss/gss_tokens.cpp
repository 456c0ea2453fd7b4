#include "netlib/kerberos/gss/gss_tokens.h"

#include <algorithm>

#include "netlib/base/bytes/endian.h"
#include "netlib/crypto/primitives/constant_time.h"

namespace tarn {

namespace {

constexpr size_t kHeader = 16;  // where its fields lie:
constexpr size_t kFlags = 2, kFiller = 3, kExtraCount = 4, kRotation = 6, kNumber = 8;
constexpr uint16_t kMicId = 0x0404, kWrapId = 0x0504;
constexpr uint8_t kFillerByte = 0xFF;

struct Flag {
  enum : uint8_t { kSentByAcceptor = 1, kSealed = 2, kAcceptorSubkey = 4 };
};

int SignUsage(bool is_by_initiator) {
  return is_by_initiator ? KrbUsage::kInitiatorSign : KrbUsage::kAcceptorSign;
}
int SealUsage(bool is_by_initiator) {
  return is_by_initiator ? KrbUsage::kInitiatorSeal : KrbUsage::kAcceptorSeal;
}

// A token says itself who made it.
bool IsByInitiator(ByteView header) {
  return !(header[kFlags] & Flag::kSentByAcceptor);
}

bool Equal(ByteView a, ByteView b) {
  return a.size() == b.size() && crypto::BytesEqualConstantTime(a.data(), b.data(), a.size());
}

}  // namespace

const KrbKey& GssToken::Key() const {
  return keys_.acceptor_subkey.bytes.IsEmpty() ? keys_.context_key : keys_.acceptor_subkey;
}

int GssToken::Explain(int error) const {
  if (error == KerberosError::kNotSupported) return owner_.SetError(error, "Not supported");
  return error == KerberosError::kWrongKey ? Wrong("Integrity check error.") : error;
}

GssToken::Header GssToken::BuildHeader(uint16_t id) const {
  const bool is_sealed = id == kWrapId;
  Header header;
  header.fill(kFillerByte);
  StoreBig(header.data(), id);
  header[kFlags] = 0;
  if (!keys_.is_initiator) header[kFlags] |= Flag::kSentByAcceptor;
  if (is_sealed) header[kFlags] |= Flag::kSealed;
  if (!keys_.acceptor_subkey.bytes.IsEmpty()) header[kFlags] |= Flag::kAcceptorSubkey;
  if (is_sealed) std::fill(&header[kExtraCount], &header[kNumber], uint8_t{0});
  StoreBig(&header[kNumber], uint64_t{keys_.is_initiator ? keys_.initiator_number : keys_.acceptor_number});
  return header;
}

int GssToken::CheckMicHeader(ByteView token) const {
  if (token.size() < kHeader) return Wrong("Invalid MIC token: too short");
  if (LoadBig<uint16_t>(token.data()) != kMicId) return Wrong("Invalid MIC token id");
  if (token[kFlags] & Flag::kSealed) return Wrong("Invalid MIC token");
  const ByteView filler = token.subspan(kFiller, kNumber - kFiller);
  const bool is_filled = std::ranges::all_of(filler, [](uint8_t byte) { return byte == kFillerByte; });
  return is_filled ? 0 : Wrong("Invalid MIC token filler");
}

int GssToken::CheckWrapHeader(ByteView token) const {
  if (token.size() < kHeader) return Wrong("Invalid Wrap token: too short");
  if (LoadBig<uint16_t>(token.data()) != kWrapId) return Wrong("Invalid Wrap token id");
  if (!(token[kFlags] & Flag::kSealed)) return Wrong("Invalid Wrap token: not sealed");
  if (token[kFiller] != kFillerByte) return Wrong("Invalid Wrap token Filler");
  if (LoadBig<uint16_t>(&token[kExtraCount]) != 0)
    return Wrong("Wrap token with non-zero EC field is not supported");
  if (LoadBig<uint16_t>(&token[kRotation]) != 0)
    return Wrong("Wrap token with non-zero RCC field is not supported");
  return 0;
}

int GssSigner::Add(ByteView chunk, bool final, ByteString& token) {
  token.Clear();
  if (!has_begun_)
    if (int error = checksum_.Init(Key(), SignUsage(keys_.is_initiator))) return Explain(error);
  has_begun_ = true;
  if (int error = checksum_.Update(chunk, false, token)) return error;
  if (!final) return 0;
  const Header header = BuildHeader(kMicId);
  if (int error = token.Assign(header)) return error;
  if (int error = checksum_.Update(header, true, token)) return error;
  ++OwnNumber();
  return 0;
}

int GssVerifier::Add(ByteView token, ByteView chunk, bool final) {
  if (token_.IsEmpty()) {
    if (int error = CheckMicHeader(token)) return error;
    if (int error = checksum_.Init(Key(), SignUsage(IsByInitiator(token)))) return Explain(error);
    if (int error = token_.Assign(token)) return error;
  }
  String checksum;
  if (int error = checksum_.Update(chunk, false, checksum)) return error;
  if (!final) return 0;
  const ByteView saved = token_;
  if (int error = checksum_.Update(saved.first(kHeader), true, checksum)) return error;
  return Equal(checksum, saved.subspan(kHeader)) ? 0 : Wrong("Invalid checksum in the MIC Token");
}

int GssSealer::Add(ByteView chunk, bool final, ByteString& token_part) {
  token_part.Clear();
  if (!has_begun_) {
    if (int error = cipher_.Init(Key(), SealUsage(keys_.is_initiator), KerberosKeyEntryEx::kEncrypt))
      return Explain(error);
    header_ = BuildHeader(kWrapId);
    if (int error = token_part.Assign(header_)) return error;
  }
  has_begun_ = true;
  if (int error = cipher_.Update(chunk, false, token_part)) return error;
  if (!final) return 0;
  if (int error = cipher_.Update(header_, true, token_part)) return error;
  ++OwnNumber();
  return 0;
}

int GssSealer::Whole(ByteView message, ByteString& token) {
  const Header header = BuildHeader(kWrapId);
  String plaintext, ciphertext;
  if (int error = plaintext.Assign(message)) return error;
  if (int error = plaintext.AppendBytes(header)) return error;
  if (int error = KrbEncrypt(Key(), SealUsage(keys_.is_initiator), plaintext, ciphertext, owner_))
    return error;
  if (int error = token.Assign(header)) return error;
  if (int error = token.AppendBytes(ciphertext)) return error;
  ++OwnNumber();
  return 0;
}

int GssOpener::Add(ByteView chunk, bool final, ByteString& message_part) {
  message_part.Clear();
  if (int error = TakeHeader(&chunk)) return error;
  body_ += chunk.size();
  const bool has_header = ByteView(header_).size() == kHeader;
  if (final && (!has_header || body_ < cipher_.LeastLength() + kHeader))
    return owner_.SetError(KerberosError::kInvalid, "Invalid Wrap token: too short");
  if (!has_header) return 0;
  if (int error = cipher_.Update(chunk, final, message_part)) return Explain(error);
  return final ? RemoveHeaderCopy(header_, message_part) : 0;
}

int GssOpener::TakeHeader(ByteView* chunk) {
  const size_t missing = kHeader - ByteView(header_).size();
  if (missing == 0) return 0;
  const ByteView part = chunk->first(std::min(missing, chunk->size()));
  *chunk = chunk->subspan(part.size());
  if (int error = header_.AppendBytes(part)) return error;
  if (part.size() < missing) return 0;
  if (int error = CheckWrapHeader(header_)) return error;
  return Explain(cipher_.Init(Key(), SealUsage(IsByInitiator(header_)), KerberosKeyEntryEx::kDecrypt));
}

int GssOpener::Whole(ByteView token, ByteString& message) {
  if (int error = CheckWrapHeader(token)) return error;
  const ByteView ciphertext = token.subspan(kHeader);
  if (int error = KrbDecrypt(Key(), SealUsage(IsByInitiator(token)), ciphertext, message, owner_))
    return error;
  return RemoveHeaderCopy(token.first(kHeader), message);
}

// It is the last thing that was encrypted.
int GssOpener::RemoveHeaderCopy(ByteView header, ByteString& message) const {
  const ByteView plaintext = message;
  if (plaintext.size() < kHeader || !Equal(plaintext.last(kHeader), header))
    return Wrong("Wrap token contains inconsistent header content");
  return message.SetLength(static_cast<int>(plaintext.size() - kHeader));
}

}  // namespace tarn
