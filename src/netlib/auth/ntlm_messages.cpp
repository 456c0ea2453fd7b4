#include "netlib/auth/ntlm_messages.h"

#include <algorithm>
#include <utility>

#include "netlib/base/bytes/endian.h"
#include "netlib/base/containers/byte_writer.h"
#include "netlib/base/errors.h"

namespace tarn {

namespace {

constexpr size_t kFieldSize = 8;

// The signature, the type, and zeros up to the payload but for the revision at the version's end.
int BeginMessage(NtlmMessageType type, size_t version_offset, ByteWriter& writer) {
  constexpr size_t kVersionSize = 8;
  constexpr uint8_t kRevision = 15;
  if (int error = writer.Assign(kNtlmSignature)) return error;
  if (int error = writer.SetLength(static_cast<int>(version_offset + kVersionSize))) return error;
  StoreLittle(writer.Bytes() + NtlmOffset::kType, static_cast<uint32_t>(type));
  writer.Bytes()[version_offset + kVersionSize - 1] = kRevision;
  return 0;
}

int AddField(ByteView contents, int offset, ByteWriter& writer) {
  constexpr size_t kLongest = 0xFFFF;
  return contents.size() <= kLongest ? writer.WriteSecurityBuffer(contents, offset) : Error::kRefused;
}

}  // namespace

ByteView NtlmField(ByteView message, size_t offset) {
  if (message.size() < offset + kFieldSize) return {};
  const size_t length = LoadLittle<uint16_t>(message.data() + offset);
  const size_t start = LoadLittle<uint32_t>(message.data() + offset + 4);
  return start <= message.size() && length <= message.size() - start ? message.subspan(start, length)
                                                                     : ByteView();
}

bool TakeNtlmPair(ByteView* pairs, NtlmPair* pair) {
  constexpr size_t kHeader = 4;
  if (pairs->size() < kHeader) return false;
  const auto id = LoadLittle<uint16_t>(pairs->data());
  const size_t length = LoadLittle<uint16_t>(pairs->data() + 2);
  if (id == NtlmPair::kEnd || length > pairs->size() - kHeader) return false;
  *pair = {id, pairs->subspan(kHeader, length)};
  *pairs = pairs->subspan(kHeader + length);
  return true;
}

const char* NtlmChallenge::Read(ByteView message) {
  constexpr size_t kLeast = NtlmOffset::kServerChallenge + 8;
  if (!std::ranges::equal(message.first(std::min(message.size(), kNtlmSignature.size())),
                          BytesOf(kNtlmSignature)))
    return "invalid signature";
  const auto type = static_cast<uint32_t>(NtlmMessageType::kChallenge);
  if (message.size() >= NtlmOffset::kType + 4 &&
      LoadLittle<uint32_t>(message.data() + NtlmOffset::kType) != type)
    return "invalid message type";
  if (message.size() < kLeast) return "invalid length";
  flags = LoadLittle<uint32_t>(message.data() + NtlmOffset::kChallengeFlags);
  if ((flags & (NtlmFlag::kUnicode | NtlmFlag::kOem)) == 0) return "no charset negotiated";
  if ((flags & (NtlmFlag::kNtlm | NtlmFlag::kExtendedSessionSecurity)) == 0)
    return "no NTLM version negotiated";
  server_challenge = message.subspan(NtlmOffset::kServerChallenge, 8);
  if (flags & NtlmFlag::kTargetInfo) target_info = NtlmField(message, NtlmOffset::kTargetInfo);
  return nullptr;
}

int NtlmNegotiate::Write(ByteString& message) const {
  ByteWriter writer;
  uint32_t flags = kFlags;
  if (!domain.empty()) flags |= NtlmFlag::kOemDomainSupplied;
  if (!workstation.empty()) flags |= NtlmFlag::kOemWorkstationSupplied;
  if (int error = BeginMessage(NtlmMessageType::kNegotiate, NtlmOffset::kNegotiateVersion, writer))
    return error;
  StoreLittle(writer.Bytes() + NtlmOffset::kNegotiateFlags, flags);
  if (int error = AddField(domain, NtlmOffset::kNegotiateDomain, writer)) return error;
  if (int error = AddField(workstation, NtlmOffset::kNegotiateWorkstation, writer)) return error;
  return writer.CopyTo(message);
}

int NtlmAuthenticate::Write(ByteString& message) const {
  const std::pair<ByteView, int> fields[] = {
      {domain, NtlmOffset::kDomain},           {user, NtlmOffset::kUser},
      {workstation, NtlmOffset::kWorkstation}, {lm_response, NtlmOffset::kLmResponse},
      {nt_response, NtlmOffset::kNtResponse},
  };
  ByteWriter writer;
  if (int error = BeginMessage(NtlmMessageType::kAuthenticate, NtlmOffset::kAuthenticateVersion, writer))
    return error;
  StoreLittle(writer.Bytes() + NtlmOffset::kAuthenticateFlags, flags);
  for (const auto& [contents, offset] : fields)
    if (int error = AddField(contents, offset, writer)) return error;
  return writer.CopyTo(message);
}

}  // namespace tarn
