// A file that outlives the server, and is read whole by the next run.
#pragma once

#include <string>

namespace tarn::nfs {

// A kill or a power cut leaves the old text or the new one. False: the old one is still there.
[[nodiscard]] bool ReplaceText(const std::string& file, const std::string& text);

}  // namespace tarn::nfs
