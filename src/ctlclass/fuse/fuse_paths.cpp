/*
 * Converts the volume's paths to slash-separated ones and splits a stream name off at the first
 * colon. Results are built in locals and moved out at the end, so a failure leaves the outputs
 * alone.
 */
#include "ctlclass/fuse/fuse_paths.h"

#include <algorithm>

#include "platform/errors.h"
#include "platform/files/paths.h"

namespace tarn {

using platform::SystemError;

int ConvertPathPart(std::u16string_view parent, std::optional<std::u16string_view> name,
                    std::u16string* path) {
  if (parent.find(u':') != parent.npos) return SystemError::kInvalidName;
  if (name && (name->empty() || name->find(u':') != name->npos)) return SystemError::kInvalidName;
  std::u16string converted(parent);
  // "\folder" and "file" need a separator between them; the root "\" already ends in one and gives
  // "/file".
  if (!parent.empty() && parent.back() != u'\\') converted += u'/';
  if (name) converted += *name;
  std::replace(converted.begin(), converted.end(), u'\\', u'/');
  platform::ShowSeparators(&converted);
  *path = std::move(converted);
  return 0;
}

int SplitPathAndStream(std::u16string_view path, std::u16string* file, std::u16string* stream) {
  // "\f:s" gives "/f" and "s". "\f:" fails for its empty stream name, "\f:s:t" for the second
  // colon.
  const size_t colon = path.find(u':');
  std::u16string file_path, stream_name;
  if (int error = ConvertPathPart({}, path.substr(0, colon), &file_path)) return error;
  if (colon != path.npos)
    if (int error = ConvertPathPart({}, path.substr(colon + 1), &stream_name)) return error;
  *file = std::move(file_path);
  *stream = std::move(stream_name);
  return 0;
}

std::u16string FusePathJoin(std::u16string_view directory, std::u16string_view name) {
  std::u16string path(directory == u"/" || directory == u"\\" ? u"" : directory);
  return path.append(u"/").append(name);
}

}  // namespace tarn
