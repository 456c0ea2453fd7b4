// The folder that the container has for a cached file: the properties stand in its tags, the blocks are the files in it.
#pragma once

#include <functional>
#include <string>

#include "cache/blocks/open_cache.h"

namespace tarn {

std::u16string NewFileFolder();  // a name that no other has

[[nodiscard]] int FileFolderExists(OpenCache& cache, const std::u16string& folder, bool* exists);

// With everything in it. The id goes first, and only that is waited for: what a crash leaves of the folder is nobody's, and
// goes at the next opening. `end_use` then closes what is open in it.
[[nodiscard]] int DeleteFileFolder(OpenCache& cache, const std::u16string& folder,
                                   const std::function<int()>& end_use = nullptr);
// Nothing happens while something is in it.
[[nodiscard]] int DeleteEmptyFileFolder(OpenCache& cache, const std::u16string& folder, bool* is_deleted);

}  // namespace tarn
