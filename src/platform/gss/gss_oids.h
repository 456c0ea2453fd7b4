// The mechanisms, and the kinds of names (RFC 2743, 4; RFC 4121). Nobody changes them, though the API asks for pointers
// with which one could.
#pragma once

#include <gssapi/gssapi.h>

namespace tarn::platform {

template <size_t kSize>
constexpr gss_OID_desc GssOid(const char (&contents)[kSize]) {
  return {kSize - 1, const_cast<char*>(contents)};
}

inline constinit gss_OID_desc kGssKerberos = GssOid("\x2A\x86\x48\x86\xF7\x12\x01\x02\x02");
inline constinit gss_OID_desc kGssNegotiate = GssOid("\x2B\x06\x01\x05\x05\x02");
inline constinit gss_OID_desc kGssNtlm = GssOid("\x2B\x06\x01\x04\x01\x82\x37\x02\x02\x0A");

inline constinit gss_OID_desc kGssUserName = GssOid("\x2A\x86\x48\x86\xF7\x12\x01\x02\x01\x01");
inline constinit gss_OID_desc kGssServiceAtHost = GssOid("\x2A\x86\x48\x86\xF7\x12\x01\x02\x01\x04");
inline constinit gss_OID_desc kGssPrincipal = GssOid("\x2A\x86\x48\x86\xF7\x12\x01\x02\x02\x01");

}  // namespace tarn::platform
