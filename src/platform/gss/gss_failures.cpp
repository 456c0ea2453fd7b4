#include "platform/gss/gss_failures.h"

#include <krb5.h>

#include "platform/gss/gss_objects.h"
#include "platform/gss/gss_oids.h"

namespace tarn::platform {

namespace {

struct Row {
  krb5_error_code code;
  SecurityStatus status;
};

constexpr Row kKerberosFailures[] = {
    {KRB5KDC_ERR_PREAUTH_FAILED, SecurityCode::kLogonDenied},
    {KRB5KDC_ERR_C_PRINCIPAL_UNKNOWN, SecurityCode::kLogonDenied},
    {KRB5KRB_AP_ERR_BAD_INTEGRITY, SecurityCode::kLogonDenied},
    {KRB5KRB_AP_ERR_TKT_EXPIRED, SecurityCode::kNoCredentials},
    {KRB5KDC_ERR_S_PRINCIPAL_UNKNOWN, SecurityCode::kUnknownTarget},
    {KRB5_KDC_UNREACH, SecurityCode::kNoAuthority},
    {KRB5_REALM_UNKNOWN, SecurityCode::kNoAuthority},
    {KRB5_REALM_CANT_RESOLVE, SecurityCode::kNoAuthority},
    {KRB5KRB_AP_ERR_SKEW, SecurityCode::kClockSkew},
    {KRB5_KDCREP_SKEW, SecurityCode::kClockSkew},
};

std::string TextOf(OM_uint32 code, gss_OID mechanism) {
  OM_uint32 minor = 0, next = 0;
  GssOutput text;
  GssLibrary::Load()->display_status(&minor, code, GSS_C_MECH_CODE, mechanism, &next, &text.buffer);
  return std::string(text.View());
}

// "Negotiate" passes Kerberos's failures on under numbers of its own. Their texts stay the same.
bool Means(const GssResult& result, gss_OID mechanism, krb5_error_code kerberos_code) {
  const auto code = static_cast<OM_uint32>(kerberos_code);
  if (result.minor == code) return true;
  if (mechanism != &kGssNegotiate || result.minor == 0) return false;
  const std::string text = TextOf(code, &kGssKerberos);
  return !text.empty() && text == TextOf(result.minor, mechanism);
}

}  // namespace

SecurityStatus StatusOfFailure(const GssResult& result, gss_OID mechanism, GssStep step) {
  for (const Row& row : kKerberosFailures) {
    if (!Means(result, mechanism, row.code)) continue;
    const bool is_about_token = row.status == SecurityCode::kLogonDenied && step == GssStep::kContext;
    return is_about_token ? SecurityStatus{SecurityCode::kInvalidToken} : row.status;
  }
  switch (GSS_ROUTINE_ERROR(result.major)) {
    case GSS_S_DEFECTIVE_TOKEN:
    case GSS_S_BAD_SIG:
      return SecurityCode::kInvalidToken;
    case GSS_S_NO_CRED:
    case GSS_S_CREDENTIALS_EXPIRED:
      if (step != GssStep::kPassword) return SecurityCode::kNoCredentials;
  }
  return step == GssStep::kOwnCredentials ? SecurityCode::kNoCredentials : SecurityCode::kInternalError;
}

}  // namespace tarn::platform
