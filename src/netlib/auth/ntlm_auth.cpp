#include "netlib/auth/ntlm_auth.h"

#include "netlib/base/encoding/code_pages.h"
#include "netlib/base/errors.h"
#include "netlib/crypto/random/random_generator.h"
#include "platform/text/text.h"

namespace tarn {

// In UTF-16, as NTLM has it.
struct NtlmAuth::Login {
  String user, domain, nt_hash;

  int Set(const platform::SecurityIdentity& identity) {
    String password;
    password.MakeSecure();
    nt_hash.MakeSecure();
    const std::pair<const std::string&, String&> texts[] = {
        {identity.user, user}, {identity.domain, domain}, {identity.password, password}};
    for (const auto& [text, converted] : texts)
      if (int error = ToUtf16Bytes(text.c_str(), platform::CodePage::kUtf8, converted)) return error;
    return NtlmNtHash(password, nt_hash);
  }
};

std::string NtlmAuth::LogHeading(const TokenRequest& request) const {
  return "Getting authentication token.\r\nParameters:\r\n\tprotocol=\"" + request.scheme + "\", user=\"" +
         identity_.user + "\", domain=\"" + identity_.domain + "\", password(len)=\"" +
         std::to_string(identity_.password.size()) + "\", server=\"" + request.target +
         "\", server side=\"False\"\r\n";
}

int NtlmAuth::Begin(const TokenRequest&, ByteString& token) {
  flags_ = NtlmNegotiate::kFlags;
  return Write(NtlmNegotiate{.domain = BytesOf(identity_.domain), .workstation = {}}, token);
}

int NtlmAuth::Continue(const TokenRequest& request, ByteString& token) {
  NtlmChallenge challenge;
  if (const char* fault = challenge.Read(request.input)) return Refuse(fault);
  if (challenge.flags & NtlmFlag::kUnicode) flags_ &= ~uint32_t{NtlmFlag::kOem};
  if (challenge.flags & NtlmFlag::kRequestTarget) flags_ |= NtlmFlag::kTargetInfo;

  Login login;
  NtlmResponses responses;
  int error = login.Set(identity_);
  if (error == 0)
    error = Respond(login, challenge, request.extended_protection ? request.channel_binding : "", responses);
  if (error != 0)
    return ErrorText().empty() ? SetError(error, "error creating NT challenge response.") : error;
  return Write(NtlmAuthenticate{.flags = flags_,
                                .domain = login.domain,
                                .user = login.user,
                                .workstation = {},
                                .lm_response = responses.lm,
                                .nt_response = responses.nt},
               token);
}

int NtlmAuth::Respond(const Login& login, const NtlmChallenge& challenge, const std::string& channel_binding,
                      NtlmResponses& responses) {
  const bool mixes_challenges = flags_ & NtlmFlag::kExtendedSessionSecurity;
  if (!uses_version_2_ && !mixes_challenges)
    return NtlmV1Responses(login.nt_hash, flags_ & NtlmFlag::kLmIsNt ? nullptr : identity_.password.c_str(),
                           challenge.server_challenge, responses);
  uint8_t client_challenge[8];
  if (int error =
          crypto::RandomGenerator::Process().GetNonZeroBytes(client_challenge, sizeof client_challenge))
    return error;
  if (uses_version_2_)
    return RespondInVersion2(login, challenge, client_challenge, channel_binding, responses);
  return NtlmV1SessionResponses(login.nt_hash, challenge.server_challenge, client_challenge, responses);
}

int NtlmAuth::RespondInVersion2(const Login& login, const NtlmChallenge& challenge, ByteView client_challenge,
                                const std::string& channel_binding, NtlmResponses& responses) {
  String key, binding_hash, blob;
  key.MakeSecure();
  if (int error = NtlmV2Key(login.nt_hash, login.user, login.domain, key))
    return SetError(error, "HmacMd5 error.");
  if ((flags_ & NtlmFlag::kTargetInfo) == 0)
    if (int error = NtlmV2Response(key, challenge.server_challenge, client_challenge, responses.lm))
      return SetError(error, "error creating LM response.");
  if (!channel_binding.empty())
    if (int error = NtlmBindingHash(channel_binding, binding_hash))
      return SetError(error, "error creating channelbinding.");
  if (int error = NtlmV2Blob(client_challenge, challenge.target_info, binding_hash, blob))
    return SetError(error, "error creating blob.");
  return NtlmV2Response(key, challenge.server_challenge, blob, responses.nt);
}

int NtlmAuth::Refuse(const char* reason) {
  return SetError(Error::kRefused,
                  std::string("Could not process server's NTLM authentication token: ") + reason + '.');
}

template <typename Message>
int NtlmAuth::Write(const Message& message, ByteString& token) {
  const int error = message.Write(token);
  return error == Error::kRefused ? Refuse("invalid length") : error;
}

}  // namespace tarn
