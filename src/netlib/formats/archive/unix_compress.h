// The format of the Unix compress utility, whose files end in .Z: LZW codes of 9 to 16 bits behind 3 bytes of header.
// Results are 0 or error codes with their text on the archive, which also hears of the progress and may be aborted.
#pragma once

#include "netlib/formats/archive/streams.h"

namespace tarn::formats {

// Without an output only the events get the data, or it is only checked, as far as that goes without a checksum.
[[nodiscard]] int UnixCompressEncode(StreamBase& source, StreamBase* output, ArchiveComponent& archive);
[[nodiscard]] int UnixCompressDecode(StreamBase& input, StreamBase* output, ArchiveComponent& archive,
                                     const std::string& output_name);  // for errors

}  // namespace tarn::formats
