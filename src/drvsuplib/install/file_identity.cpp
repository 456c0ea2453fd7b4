#include "drvsuplib/install/file_identity.h"

#include "drvsuplib/errors.h"
#include "drvsuplib/misc/log.h"
#include "drvsuplib/misc/machines.h"
#include "platform/files/files.h"
#include "platform/files/names.h"

namespace tarn {

using platform::SystemError;

bool DsIsSameFile(const std::u16string& first, const std::u16string& second) {
  FsRedirectionOff off;
  platform::FileId ids[2];
  if (platform::GetFileId(first.c_str(), &ids[0]) != 0 || platform::GetFileId(second.c_str(), &ids[1]) != 0)
    return false;
  platform::SetLastError(0);
  return ids[0] == ids[1];
}

bool DsIsBinaryContainSignature(const std::u16string& name, std::string_view marker) {
  platform::File file;
  if (platform::CreateFile(name.c_str(), {.share = platform::FileShare::kRead}, &file) != 0)
    return DsLogCallFailure("CreateFile"), false;
  uint64_t size = 0;
  std::string contents;
  if (platform::GetFileSize(file, &size) == 0) contents.resize(size);
  size_t read = 0;
  if (int error = platform::ReadFile(file, uint64_t{0}, contents.data(), contents.size(), &read))
    return DsLogCallFailure("ReadFile"), Fail(error);
  return std::string_view(contents).substr(0, read).find(marker) != contents.npos ||
         Fail(SystemError::kNotFound);
}

}  // namespace tarn
