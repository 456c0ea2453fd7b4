// The error codes of Kerberos as KDCs and services send them (RFC 4120, 7.5.9, and its extensions).
#pragma once

namespace tarn {

struct KrbErrorCode {
  enum : int {
    kPreauthRequired = 25,
    kTicketExpired = 32,
    kTicketNotYetValid = 33,
    kBadMatch = 36,
  };
};

const char* KrbKdcErrorName(int code);  // "KDC_ERR_PREAUTH_REQUIRED"; "UNKNOWN" for another code, both
const char* KrbKdcErrorText(int code);

}  // namespace tarn
