// The security packages "Kerberos", "Negotiate" and "NTLM", as the machine's GSS-API has them.

#include <cstring>
#include <memory>
#include <string>

#include "platform/gss/gss_failures.h"
#include "platform/gss/gss_objects.h"
#include "platform/gss/gss_oids.h"
#include "platform/security/packages.h"
#include "platform/system/memory.h"

namespace tarn::platform {

namespace {

// The API is asked for credentials at the first token only, since it asks the KDC for them at once.
class Login {
 public:
  Login(CredentialUse use, const SecurityIdentity* identity) : use_(use) {
    if (identity != nullptr) identity_ = std::make_unique<SecurityIdentity>(*identity);
  }
  ~Login() {
    if (identity_ != nullptr) WipeMemory(identity_->password.data(), identity_->password.size());
  }

  SecurityStatus Acquire(gss_OID mechanism) {
    if (credential_ != nullptr) return SecurityCode::kOk;
    const GssLibrary& gss = *GssLibrary::Load();
    const bool has_password = identity_ != nullptr && use_ == CredentialUse::kOutbound;
    GssResult result;
    gss_OID_set_desc mechanisms{1, mechanism};
    if (has_password) {
      result = AcquireWithPassword(mechanisms);
    } else {
      const gss_cred_usage_t usage = use_ == CredentialUse::kInbound ? GSS_C_ACCEPT : GSS_C_INITIATE;
      result.major = gss.acquire_cred(&result.minor, GSS_C_NO_NAME, GSS_C_INDEFINITE, &mechanisms, usage,
                                      credential_.Out(), nullptr, nullptr);
    }
    return result.Failed() ? StatusOfFailure(result, mechanism,
                                             has_password ? GssStep::kPassword : GssStep::kOwnCredentials)
                           : SecurityStatus{SecurityCode::kOk};
  }

  gss_cred_id_t Credential() const { return credential_; }

 private:
  GssResult AcquireWithPassword(gss_OID_set_desc& mechanisms) {
    const GssLibrary& gss = *GssLibrary::Load();
    const std::string user =
        identity_->domain.empty() ? identity_->user : identity_->user + '@' + identity_->domain;
    gss_buffer_desc user_text = GssInput(user), password = GssInput(identity_->password);
    GssName name;
    GssResult result;
    result.major = gss.import_name(&result.minor, &user_text, &kGssUserName, name.Out());
    if (result.Failed()) return result;
    result.major =
        gss.acquire_cred_with_password(&result.minor, name, &password, GSS_C_INDEFINITE, &mechanisms,
                                       GSS_C_INITIATE, credential_.Out(), nullptr, nullptr);
    return result;
  }

  CredentialUse use_;
  std::unique_ptr<SecurityIdentity> identity_;  // null: the user's own credentials
  GssCredential credential_;
};

SecurityBuffer* FindBuffer(SecurityBuffers buffers, uint32_t type) {
  for (SecurityBuffer& buffer : buffers)
    if (buffer.type == type) return &buffer;
  return nullptr;
}

gss_buffer_desc Contents(const SecurityBuffer* buffer) {
  return buffer ? gss_buffer_desc{buffer->size, buffer->data} : gss_buffer_desc{};
}

// The caller's buffers as the API wants them.
class StepBuffers {
 public:
  explicit StepBuffers(const ContextStep& step)
      : input(Contents(FindBuffer(step.input, SecurityBufferType::kToken))),
        written_(FindBuffer(step.output, SecurityBufferType::kToken)) {
    bindings_.application_data = Contents(FindBuffer(step.input, SecurityBufferType::kChannelBindings));
  }

  gss_channel_bindings_t Bindings() { return bindings_.application_data.length > 0 ? &bindings_ : nullptr; }

  // A token that is too long for the caller is not written: he sees its length.
  void Deliver() const {
    if (written_ == nullptr) return;
    const std::string_view token = output.View();
    if (!token.empty() && token.size() <= written_->size) memcpy(written_->data, token.data(), token.size());
    written_->size = static_cast<uint32_t>(token.size());
  }

  gss_buffer_desc input;
  GssOutput output;

 private:
  gss_channel_bindings_struct bindings_{};
  SecurityBuffer* written_;
};

class GssPackage : public SecurityPackage {
 public:
  explicit GssPackage(gss_OID mechanism) : mechanism_(mechanism) {}

  SecurityStatus AcquireCredentials(CredentialUse use, const SecurityIdentity* identity, const void*,
                                    uintptr_t* credentials) override {
    if (!IsInstalled()) return SecurityCode::kUnknownPackage;
    *credentials = reinterpret_cast<uintptr_t>(new Login(use, identity));
    return SecurityCode::kOk;
  }
  void FreeCredentials(uintptr_t credentials) override { delete reinterpret_cast<Login*>(credentials); }

  SecurityStatus InitializeContext(uintptr_t credentials, const ContextStep& step,
                                   uintptr_t* context) override {
    Login& login = *reinterpret_cast<Login*>(credentials);
    if (SecurityStatus status = login.Acquire(mechanism_); status < 0) return status;
    GssName target;
    GssResult result = ImportTarget(step.target ? step.target : "", &target);
    if (result.Failed()) return SecurityCode::kUnknownTarget;
    StepBuffers buffers(step);
    auto handle = reinterpret_cast<gss_ctx_id_t>(*context);
    result.major = GssLibrary::Load()->init_sec_context(
        &result.minor, login.Credential(), &handle, target, mechanism_, 0, GSS_C_INDEFINITE,
        buffers.Bindings(), &buffers.input, nullptr, &buffers.output.buffer, nullptr, nullptr);
    *context = reinterpret_cast<uintptr_t>(handle);
    return Finish(result, buffers);
  }

  SecurityStatus AcceptContext(uintptr_t credentials, const ContextStep& step, uintptr_t* context) override {
    Login& login = *reinterpret_cast<Login*>(credentials);
    if (SecurityStatus status = login.Acquire(mechanism_); status < 0) return status;
    StepBuffers buffers(step);
    auto handle = reinterpret_cast<gss_ctx_id_t>(*context);
    GssResult result;
    result.major = GssLibrary::Load()->accept_sec_context(
        &result.minor, &handle, login.Credential(), &buffers.input, buffers.Bindings(), nullptr, nullptr,
        &buffers.output.buffer, nullptr, nullptr, nullptr);
    *context = reinterpret_cast<uintptr_t>(handle);
    return Finish(result, buffers);
  }

  void DeleteContext(uintptr_t context) override {
    OM_uint32 minor = 0;
    auto handle = reinterpret_cast<gss_ctx_id_t>(context);
    if (handle != nullptr) GssLibrary::Load()->delete_sec_context(&minor, &handle, GSS_C_NO_BUFFER);
  }

 private:
  bool IsInstalled() const {
    const GssLibrary* gss = GssLibrary::Load();
    if (gss == nullptr) return false;
    OM_uint32 minor = 0;
    int is_member = 0;
    GssOidSet mechanisms;
    return gss->indicate_mechs(&minor, mechanisms.Out()) == GSS_S_COMPLETE &&
           gss->test_oid_set_member(&minor, mechanism_, mechanisms, &is_member) == GSS_S_COMPLETE &&
           is_member != 0;
  }

  // "HTTP/web" is a principal of Kerberos. The others know services only as "HTTP@web", and NTLM's target may be a host.
  GssResult ImportTarget(std::string text, GssName* name) const {
    const bool is_principal = mechanism_ == &kGssKerberos;
    if (!is_principal) {
      const size_t slash = text.find('/');
      slash == text.npos ? text.insert(0, "HTTP@") : text.replace(slash, 1, "@");
    }
    gss_buffer_desc input = GssInput(text);
    GssResult result;
    result.major = GssLibrary::Load()->import_name(
        &result.minor, &input, is_principal ? &kGssPrincipal : &kGssServiceAtHost, name->Out());
    return result;
  }

  SecurityStatus Finish(const GssResult& result, const StepBuffers& buffers) const {
    if (result.Failed()) return StatusOfFailure(result, mechanism_, GssStep::kContext);
    buffers.Deliver();
    return result.major & GSS_S_CONTINUE_NEEDED ? SecurityCode::kContinueNeeded : SecurityCode::kOk;
  }

  gss_OID mechanism_;
};

}  // namespace

SecurityPackage& KerberosPackage() {
  static GssPackage package(&kGssKerberos);
  return package;
}

SecurityPackage& NegotiatePackage() {
  static GssPackage package(&kGssNegotiate);
  return package;
}

SecurityPackage& NtlmPackage() {
  static GssPackage package(&kGssNtlm);
  return package;
}

}  // namespace tarn::platform
