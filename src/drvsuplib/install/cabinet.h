// The signed cabinet that carries a product's modules. Functions return false with the last error set.
#pragma once

#include <string>
#include <string_view>

namespace tarn {

constexpr std::u16string_view kMaker = u"Merrowby Softworks, Inc.";

// Whether the file is intact and was signed with a trusted certificate for exactly this name.
[[nodiscard]] bool DsVerifyCabSigner(const std::u16string& cabinet, std::u16string_view signer);

// The same for an installation, which ends with kBadSignature and reports it.
constexpr int kBadSignature = static_cast<int>(0x80090006);
[[nodiscard]] bool DsRequireCabSigner(const std::u16string& cabinet, std::u16string_view signer);

// Copies the cabinet into the folder, which is new and nobody else's to write to, and unpacks the copy there. With a signer the copy is
// checked before: kBadSignature. Whoever can write to the original can't change what is unpacked.
[[nodiscard]] bool DsExtractCab(const std::u16string& cabinet, const std::u16string& destination,
                                std::u16string_view signer = {});

}  // namespace tarn
