// Choosing one of several certificates by a text: "*" or nothing for the first, "Thumbprint=0a1b…" for the one with
// that digest, else a distinguished name or a part of one.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "netlib/pki/x509/certificate.h"

namespace tarn::pki {

// The digest of a selector that names one, without blanks; empty for another selector.
std::string ThumbprintOf(std::string_view selector);

// The index of the subject that is the same name, else of the first one that holds the text; -1. Empty subjects don't
// count.
int SubjectListSelect(const std::vector<std::string_view>& subjects, std::string_view selector);

// Null entries stand for items without a certificate.
int SelectCertificate(const std::vector<const X509Certificate*>& certificates, std::string_view selector);

}  // namespace tarn::pki
