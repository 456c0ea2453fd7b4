#include "netlib/auth/sspi_auth.h"

#include <cstdio>
#include <utility>

#include "netlib/auth/errors.h"
#include "platform/errors.h"
#include "platform/modules/system_function.h"

namespace tarn {

using platform::SecurityBuffer;
using platform::SecurityBufferType;
using platform::SecurityCode;

namespace {

constexpr platform::SystemFunction<const platform::SecurityFunctions*(), nullptr> kSecurityFunctions{
    "secur32.dll", "InitSecurityInterfaceA"};
constexpr char kNoLibrary[] = "The security library could not be loaded";

const char* TrueOrFalse(bool value) {
  return value ? "True" : "False";
}

SecurityBuffer BufferFor(uint32_t type, ByteView bytes) {
  return {static_cast<uint32_t>(bytes.size()), type, const_cast<uint8_t*>(bytes.data())};
}

}  // namespace

SspiAuth::~SspiAuth() {
  Forget();
}

void SspiAuth::Forget() {
  const platform::SecurityFunctions* functions = kSecurityFunctions();
  if (functions == nullptr) return;
  if (context_) functions->delete_context(&context_);
  if (credentials_) functions->free_credentials(&credentials_);
}

int SspiAuth::SetCredentials(const std::string& package, const std::string& user,
                             const std::string& password) {
  Forget();
  if (int error = TokenEngine::SetCredentials(package, user, password)) return error;
  const platform::SecurityFunctions* functions = kSecurityFunctions();
  if (functions == nullptr) return SetError(AuthError::kNoSecurityLibrary, kNoLibrary);
  const bool is_somebody = !user.empty() || !password.empty();
  const platform::SecurityStatus status = functions->acquire_credentials(
      package.c_str(), is_server_ ? platform::CredentialUse::kInbound : platform::CredentialUse::kOutbound,
      is_somebody ? &identity_ : nullptr, nullptr, &credentials_);
  return status == 0 ? 0
                     : Fail({AuthError::kNoCredentials, "Could not acquire security credentials"}, status);
}

std::string SspiAuth::LogHeading(const TokenRequest& request) const {
  return "Getting authentication token (System SSPI).\r\nParameters:\r\n\tauth=\"" + request.scheme +
         "\", remote host=\"" + request.target + "\", user=\"" + identity_.user + "\", domain=\"" +
         identity_.domain + "\", password(len)=\"" + std::to_string(identity_.password.size()) +
         "\", server side=\"" + TrueOrFalse(is_server_) + "\", extended protection=\"" +
         TrueOrFalse(request.extended_protection) + "\"\r\n";
}

int SspiAuth::Begin(const TokenRequest& request, ByteString& token) {
  const platform::SecurityFunctions* functions = kSecurityFunctions();
  if (functions != nullptr && context_) functions->delete_context(&context_);
  return Step(request, {AuthError::kNoContext, "Could not initialize security context"}, {}, token);
}

int SspiAuth::Continue(const TokenRequest& request, ByteString& token) {
  SecurityBuffer input[] = {
      BufferFor(SecurityBufferType::kToken, request.input),
      BufferFor(SecurityBufferType::kChannelBindings, BytesOf(request.channel_binding)),
  };
  const bool is_bound = request.extended_protection && !request.channel_binding.empty();
  return Step(request, {AuthError::kTokenRefused, "Error consuming security token"},
              {input, is_bound ? size_t{2} : size_t{1}}, token);
}

int SspiAuth::Step(const TokenRequest& request, const Failure& failure, platform::SecurityBuffers input,
                   ByteString& token) {
  constexpr uint32_t kLongestToken = 4096;
  const platform::SecurityFunctions* functions = kSecurityFunctions();
  if (functions == nullptr) return SetError(AuthError::kNoSecurityLibrary, kNoLibrary);
  uint8_t written[kLongestToken];
  SecurityBuffer output{kLongestToken, SecurityBufferType::kToken, written};
  const platform::ContextStep step{
      .target = request.target.c_str(), .requirements = 0, .input = input, .output = {&output, 1}};
  const auto take = is_server_ ? functions->accept_context : functions->initialize_context;
  const platform::SecurityStatus status = take(credentials_, step, &context_);
  if (status < 0) return Fail(failure, status);
  if (status != SecurityCode::kOk && status != SecurityCode::kContinueNeeded) return 0;
  if (output.size > kLongestToken)
    return SetError(AuthError::kTokenTooLong,
                    "Error computing Authentication Token: buffer boundary exceeded.");
  return token.Assign(ByteView(written, output.size));
}

int SspiAuth::Fail(const Failure& failure, platform::SecurityStatus status) {
  char number[16];
  snprintf(number, sizeof number, "0x%x", static_cast<unsigned>(status));
  std::string reason = platform::ErrorMessage(status);
  if (reason.empty()) reason = "Unknown error.";
  return SetError(failure.code, std::string(failure.text) + " (" + number + "): " + reason);
}

}  // namespace tarn
