#include "netlib/sockets/auth_provider.h"

#include <utility>

#include "netlib/base/component/component_base.h"
#include "netlib/base/encoding/base64.h"

namespace tarn {

AuthProvider::AuthProvider(ComponentBase& owner, std::function<LoginSettings()> settings)
    : owner_(owner), settings_(std::move(settings)) {}

LoginSettings AuthProvider::ChooseEngine() {
  LoginSettings settings = settings_();
  own_.UseVersion2(settings.uses_ntlm_v2);
  engine_ = settings.uses_platform ? static_cast<TokenEngine*>(&platform_) : &own_;
  engine_->MaskSecrets(settings.masks_secrets);
  return settings;
}

int AuthProvider::SetCredentials(const char* scheme, const char* user, const char* password) {
  ChooseEngine();
  return Report(engine_->SetCredentials(scheme, user, password));
}

int AuthProvider::GetToken(const char* scheme, const char* target, const char* challenge,
                           std::string* token) {
  LoginSettings settings = ChooseEngine();
  String input, made, encoded;
  if (int error = input.AssignSz(challenge)) return error;
  if (int error = Base64Decode(input)) return error;
  const int error = engine_->GetToken({.scheme = scheme,
                                       .target = target,
                                       .input = input,
                                       .extended_protection = settings.extended_protection,
                                       .channel_binding = std::move(settings.channel_binding)},
                                      made);
  if (error != 0) return Report(error);
  if (int failure = Base64Encode(encoded, made.Data(), made.Length())) return failure;
  *token = encoded.View();
  return 0;
}

int AuthProvider::Report(int error) {
  return error ? owner_.SetError(error, engine_->ErrorText().c_str()) : 0;
}

}  // namespace tarn
