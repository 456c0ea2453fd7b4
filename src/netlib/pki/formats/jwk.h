// JSON Web Keys (RFC 7517, RFC 7518, RFC 8037) with the certificates that come in them.
//
// Every member becomes an attribute of the key, "JWK_" with its JSON type and name: JWK_2_kid is a text, JWK_3_exp a
// number. So members that mean nothing here are still there when the key is written again.
#pragma once

#include "netlib/pki/formats/cert_ref.h"

namespace tarn::pki {

// kUnsupported for what is no such key, and the codes of the JSON reader and of certificates.
[[nodiscard]] int JwkParse(ByteView text, KeyWithChain& item);

// A public key without its private members. kNoSuchForm for a kind of key or a curve that JWK doesn't know.
[[nodiscard]] int JwkExport(const KeyContainer& key, bool with_private_key, ByteString& out);

// From "nbf" to "exp", else as the first certificate says; in local time, empty without either.
String EffectiveDateText(const KeyWithChain& item, const char* pattern);
String ExpirationDateText(const KeyWithChain& item, const char* pattern);

}  // namespace tarn::pki
