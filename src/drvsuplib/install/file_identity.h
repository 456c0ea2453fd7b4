// What a file is, whatever it is called. Functions return false with the last error set.
#pragma once

#include <string>
#include <string_view>

namespace tarn {

bool DsIsSameFile(const std::u16string& first, const std::u16string& second);

// Whether the marker's bytes are somewhere in the file; kNotFound when they aren't.
[[nodiscard]] bool DsIsBinaryContainSignature(const std::u16string& file, std::string_view marker);

}  // namespace tarn
