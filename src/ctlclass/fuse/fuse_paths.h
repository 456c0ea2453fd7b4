// Paths of the volume ("\folder\file:stream") as FUSE-style operations take them ("/folder/file"), in which names may
// have "\" and ":". Results are platform errors; outputs are only set on success.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace tarn {

// A folder and a name in it, either of which may be missing. kInvalidName for a colon in them, or an empty name.
[[nodiscard]] int ConvertPathPart(std::u16string_view parent, std::optional<std::u16string_view> name,
                                  std::u16string* path);

// `stream` becomes empty when the path names none.
[[nodiscard]] int SplitPathAndStream(std::u16string_view path, std::u16string* file, std::u16string* stream);

std::u16string FusePathJoin(std::u16string_view directory, std::u16string_view name);

}  // namespace tarn
