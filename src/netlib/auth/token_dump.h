// Tokens as readable lines for a log. What can't be read, or points outside the token, is left out.
#pragma once

#include <string>

#include "netlib/base/bytes/byte_view.h"

namespace tarn {

// Masked are the token as a whole, which is as good as a login, and responses, from which a password can be guessed.
enum class TokenSecrets { kShown, kMasked };

// Any token of "NTLM" or "Negotiate".
void DumpNtlmToken(ByteView token, TokenSecrets secrets, std::string* log);

// One in a GSS-API frame (RFC 2743, 3.1): SPNEGO's (RFC 4178), and Kerberos's within.
void DumpGssToken(ByteView token, std::string* log);

// Kerberos's AP-REQ (RFC 4120, 5.5.1) without its outer tag; the prefix begins most of the lines.
void DumpKrbApReq(ByteView request, const std::string& prefix, std::string* log);

}  // namespace tarn
