#include "netlib/auth/token_engine.h"

#include <algorithm>
#include <utility>

#include "netlib/auth/token_dump.h"
#include "netlib/base/encoding/unicode_bytes.h"
#include "netlib/base/errors.h"

namespace tarn {

namespace {

bool IsUtf8(const std::string& text) {
  int count = 0;
  return text.empty() || Utf8ToUtf16(nullptr, &count, text.data(), static_cast<int>(text.size()));
}

}  // namespace

int TokenEngine::SetCredentials(const std::string&, const std::string& user, const std::string& password) {
  const size_t backslash = user.find('\\');
  const bool has_domain = backslash != user.npos;
  identity_ = {.user = has_domain ? user.substr(backslash + 1) : user,
               .domain = has_domain ? user.substr(0, backslash) : "",
               .password = password};
  return IsUtf8(user) && IsUtf8(password)
             ? 0
             : SetError(Error::kConversionFailed, "The user name or the password is not valid UTF-8.");
}

int TokenEngine::GetToken(const TokenRequest& request, ByteString& token) {
  error_text_.clear();
  const bool begins = request.input.empty();
  if (begins) log_.clear();
  log_ += LogHeading(request);
  if (!begins) {
    log_ += "Input token - ";
    DumpNtlmToken(request.input, TokenSecrets::kShown, &log_);  // the other side's: it proves nothing of ours
  }
  log_ += begins ? "Generating negotiate data.\r\n" : "Generating authentication data.\r\n";
  String made;
  if (int error = begins ? Begin(request, made) : Continue(request, made)) return error;
  if (!made.IsEmpty()) {
    log_ += "Generated token - ";
    DumpNtlmToken(made, masks_secrets_ ? TokenSecrets::kMasked : TokenSecrets::kShown, &log_);
    if (int error = made.CopyTo(token)) return error;
  }
  log_ += LogEnding();
  return 0;
}

int TokenEngine::SetError(int code, std::string text) {
  error_text_ = std::move(text);
  return code;
}

}  // namespace tarn
