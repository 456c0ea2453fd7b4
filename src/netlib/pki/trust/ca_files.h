// The certificates that a user's setting trusts. Files are kept parsed as long as their size and time stay the same.
#pragma once

#include "netlib/base/text/string.h"
#include "netlib/pki/trust/path_search.h"

namespace tarn::pki {

// Appends the certificates of each file, or text, in a list with ";" between them. The codes and texts of the import for
// one that can't be read, unless those are passed over. Any thread may call.
enum class UnreadableFiles { kFail, kPassedOver };
[[nodiscard]] int LoadCaFiles(std::string_view files, UnreadableFiles unreadable,
                              std::vector<PathCertificatePtr>& certificates, ByteString& error_text);

// A text that stays the same as long as the files of such a list do.
std::string CaFilesState(std::string_view files);

}  // namespace tarn::pki
