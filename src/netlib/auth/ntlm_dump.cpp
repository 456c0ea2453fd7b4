#include <algorithm>
#include <cstdio>
#include <initializer_list>

#include "netlib/auth/ntlm_messages.h"
#include "netlib/auth/token_dump.h"
#include "netlib/base/bytes/byte_text.h"
#include "netlib/base/bytes/endian.h"
#include "netlib/base/encoding/base64.h"
#include "netlib/base/encoding/code_pages.h"
#include "netlib/base/text/hex.h"
#include "platform/text/text.h"

namespace tarn {

namespace {

enum class Form { kText, kUtf16, kHex };

struct Message {
  ByteView bytes;
  TokenSecrets secrets;
  std::string* log;

  void Line(const std::string& name, const std::string& value) const {
    *log += '\t' + name + ": " + value + "\r\n";
  }
};

uint32_t NumberAt(const Message& message, size_t offset) {
  return offset + 4 <= message.bytes.size() ? LoadLittle<uint32_t>(message.bytes.data() + offset) : 0;
}

std::string ValueText(ByteView value, Form form) {
  if (form == Form::kHex) return HexText(value);
  if (form == Form::kText) return std::string(TextOf(value));
  String text;
  (void)CodePageConvert(value.data(), static_cast<int>(value.size()), platform::CodePage::kUtf16,
                        platform::CodePage::kUtf8, text);
  return std::string(text.View());
}

void DumpNtlmField(const Message& message, const char* name, size_t offset, Form form) {
  const ByteView value = NtlmField(message.bytes, offset);
  if (!value.empty()) message.Line(name, ValueText(value, form));
}

void DumpSecretField(const Message& message, const char* name, size_t offset) {
  if (message.secrets == TokenSecrets::kShown) return DumpNtlmField(message, name, offset, Form::kHex);
  if (!NtlmField(message.bytes, offset).empty()) message.Line(name, "******");
}

void DumpFlags(const Message& message, size_t offset) {
  char text[16];
  snprintf(text, sizeof text, "0x%x", NumberAt(message, offset));
  message.Line("Flags", text);
}

void DumpNtlmVersion(const Message& message, size_t offset) {
  if (message.bytes.size() < offset + 8) return;
  const uint8_t* version = message.bytes.data() + offset;
  char text[80];
  snprintf(text, sizeof text, "Version %d.%d (Build %d); NTLM Current Revision %d", version[0], version[1],
           LoadLittle<uint16_t>(version + 2), version[7]);
  message.Line("OS Version", text);
}

// Old programs leave out what stands last in the fixed part: the payload begins earlier then.
size_t PayloadStart(const Message& message, std::initializer_list<size_t> fields) {
  size_t start = message.bytes.size();
  for (size_t field : fields)
    if (size_t place = NumberAt(message, field + 4); place != 0) start = std::min(start, place);
  return start;
}

void DumpNtlmNegotiate(const Message& message) {
  constexpr size_t kDomain = NtlmOffset::kNegotiateDomain, kWorkstation = NtlmOffset::kNegotiateWorkstation;
  message.Line("NTLM Message Type", "Negotiate");
  DumpFlags(message, NtlmOffset::kNegotiateFlags);
  if (PayloadStart(message, {kDomain, kWorkstation}) > NtlmOffset::kNegotiateVersion)
    DumpNtlmVersion(message, NtlmOffset::kNegotiateVersion);
  DumpNtlmField(message, "Supplied Domain", kDomain, Form::kText);
  DumpNtlmField(message, "Supplied Workstation", kWorkstation, Form::kText);
}

std::string PairText(const NtlmPair& pair) {
  constexpr const char* kNames[] = {
      "", " (Server name)", " (Domain name)", " (DNS server name)", " (DNS domain name)", "",
      "", " (Timestamp)"};
  constexpr uint16_t kDnsTreeName = 5, kTargetName = 9;
  const bool is_name = pair.id <= kDnsTreeName || pair.id == kTargetName;
  return "Type: " + std::to_string(pair.id) + (pair.id < std::size(kNames) ? kNames[pair.id] : "") +
         ", Data: " + ValueText(pair.value, is_name ? Form::kUtf16 : Form::kHex) + '\t';
}

void DumpNtlmChallenge(const Message& message) {
  const uint32_t flags = NumberAt(message, NtlmOffset::kChallengeFlags);
  message.Line("NTLM Message Type", "Challenge");
  DumpFlags(message, NtlmOffset::kChallengeFlags);
  DumpNtlmField(message, "Target Name", NtlmOffset::kTargetName,
                flags & NtlmFlag::kUnicode ? Form::kUtf16 : Form::kText);
  if (message.bytes.size() >= NtlmOffset::kTargetInfo) {
    message.Line("Challenge", HexText(message.bytes.subspan(NtlmOffset::kServerChallenge, 8)));
    message.Line("Reserved", HexText(message.bytes.subspan(NtlmOffset::kReserved, 8)));
  }
  std::string pairs;
  ByteView target_info = NtlmField(message.bytes, NtlmOffset::kTargetInfo);
  for (NtlmPair pair; TakeNtlmPair(&target_info, &pair);) pairs += PairText(pair);
  message.Line("Target Information", pairs);
  if (flags & NtlmFlag::kVersion) DumpNtlmVersion(message, NtlmOffset::kChallengeVersion);
}

void DumpNtlmAuthenticate(const Message& message) {
  const size_t payload =
      PayloadStart(message, {NtlmOffset::kLmResponse, NtlmOffset::kNtResponse, NtlmOffset::kDomain,
                             NtlmOffset::kUser, NtlmOffset::kWorkstation});
  const bool has_flags = payload > NtlmOffset::kSessionKey;
  const bool is_unicode =
      has_flags && (NumberAt(message, NtlmOffset::kAuthenticateFlags) & NtlmFlag::kUnicode);
  const Form form = is_unicode ? Form::kUtf16 : Form::kText;
  message.Line("NTLM Message Type", "Authenticate");
  if (has_flags) DumpFlags(message, NtlmOffset::kAuthenticateFlags);
  if (payload > NtlmOffset::kAuthenticateVersion) DumpNtlmVersion(message, NtlmOffset::kAuthenticateVersion);
  DumpNtlmField(message, "Domain Name", NtlmOffset::kDomain, form);
  DumpNtlmField(message, "User", NtlmOffset::kUser, form);
  DumpNtlmField(message, "Workstation", NtlmOffset::kWorkstation, form);
  DumpSecretField(message, "LM/LMv2 Response", NtlmOffset::kLmResponse);
  DumpSecretField(message, "NTLM/NTLMv2 Response", NtlmOffset::kNtResponse);
  if (has_flags) DumpSecretField(message, "Session Key", NtlmOffset::kSessionKey);
}

void DumpNtlmMessage(const Message& message) {
  *message.log += "Found NTLM token:\r\n";
  message.Line("Length", std::to_string(message.bytes.size()));
  message.Line("NTLMSSP Signature", "NTLMSSP");
  switch (static_cast<NtlmMessageType>(NumberAt(message, NtlmOffset::kType))) {
    case NtlmMessageType::kNegotiate:
      return DumpNtlmNegotiate(message);
    case NtlmMessageType::kChallenge:
      return DumpNtlmChallenge(message);
    case NtlmMessageType::kAuthenticate:
      return DumpNtlmAuthenticate(message);
  }
}

}  // namespace

void DumpNtlmToken(ByteView token, TokenSecrets secrets, std::string* log) {
  constexpr uint8_t kConstructedApplicationTag = 0x60;
  const Message message{token, secrets, log};
  if (token.empty()) {
    *log += "Token is empty.\r\n";
    return;
  }
  if (TextOf(token).starts_with(kNtlmSignature))
    DumpNtlmMessage(message);
  else if ((token[0] & kConstructedApplicationTag) == kConstructedApplicationTag)
    DumpGssToken(token, log);
  else
    *log += "Unknown token type.\r\n";
  String encoded;
  if (secrets == TokenSecrets::kMasked)
    (void)encoded.Assign("******");
  else
    (void)Base64Encode(encoded, token.data(), static_cast<int>(token.size()), {.line_breaks = true});
  message.Line("Raw Data", std::string(encoded.View()));
}

}  // namespace tarn
