// Folders that an installation makes, uses and deletes.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace tarn {

// The first temporary folder that exists, with the name appended. Empty with the last error kPathNotFound without one.
std::u16string DsGetTempDirectory(std::u16string_view sub_name = {});

// Every level that is missing. False with the last error set.
[[nodiscard]] bool DsCreateDirectoryRecursively(const std::u16string& path);
// Only administrators can look inside. An error number: kAlreadyExists when somebody else made one, who may still hold it.
[[nodiscard]] int DsCreateDirectoryWithLimitedAccess(const std::u16string& path);
// Links go, never what they lead to. A folder that is not there is no failure.
[[nodiscard]] bool DsDeleteDirectoryRecursively(std::u16string path);

// Whether the path is this folder or lies beneath it, ignoring case.
bool IsInFolder(std::u16string_view path, std::u16string_view folder);

// Where a cabinet has the modules for one kind of machine: "\x64"; empty for an unknown one.
std::u16string_view DsGetArchSubfolder(uint16_t machine);
std::u16string DsComposeModulePath(std::u16string_view directory, std::u16string_view name,
                                   uint16_t machine = 0);  // 0: the machine's own

}  // namespace tarn
