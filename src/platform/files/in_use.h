// Files that the machine itself has loaded, such as the images of running drivers. Writing to one, deleting it and moving
// another file over it fail with kSharingViolation; renaming works, and the file stays in use under its new name. Marks
// belong to this process. Any thread may call.
#pragma once

#include "platform/files/names.h"

namespace tarn::platform {

enum class FileUse {
  kNone,
  kLoaded,
  kFixed,  // it can't even be renamed
};

void MarkFile(const char16_t* name, FileUse use);  // nothing happens without such a file
FileUse UseOfFile(const char16_t* name);
void ClearFileMark(const FileId& file);
void ClearFileMarks();

}  // namespace tarn::platform
