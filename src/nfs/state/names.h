// Names that a client sends become part of the paths that the application maps onto its own storage. Each is checked
// here before any event sees it.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace tarn::nfs {

// Valid UTF-8 without a zero, which would end it early.
bool IsText(std::string_view text);

// The status for a name that is refused, else 0.
uint32_t CheckName(std::string_view name);

std::string PathBelow(const std::string& directory, std::string_view name);
std::string FolderOf(const std::string& path);

}  // namespace tarn::nfs
