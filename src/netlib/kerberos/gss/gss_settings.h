// The settings by which a client's security context is tried: their values are fields with line breaks between them, bytes as
// hexadecimal digits, and what comes out is the setting's answer.
#pragma once

#include <optional>

#include "netlib/kerberos/gss/gss_context.h"

namespace tarn {

// Nothing when the name is none of them.
std::optional<int> ApplyGssSetting(GssContext& context, KrbKeytab& keytab, ComponentBase& owner,
                                   const ConfigSetting& setting, const char** result);

}  // namespace tarn
