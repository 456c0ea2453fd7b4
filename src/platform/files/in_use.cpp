#include "platform/files/in_use.h"

#include <atomic>
#include <map>
#include <mutex>

#include "platform/errors.h"
#include "platform/files/names.h"

namespace tarn::platform {

namespace {

std::atomic<bool> has_marks{false};  // nearly every process has none, and asks at every file
std::mutex mutex;                    // guards Marks()
std::map<FileId, FileUse>& Marks() {
  static auto& marks = *new std::map<FileId, FileUse>;
  return marks;
}

}  // namespace

void MarkFile(const char16_t* name, FileUse use) {
  const int last_error = GetLastError();
  FileId id;
  if (GetFileId(name, &id) == 0) {
    std::lock_guard lock(mutex);
    if (use == FileUse::kNone)
      Marks().erase(id);
    else
      Marks()[id] = use;
    has_marks = !Marks().empty();
  }
  SetLastError(last_error);
}

FileUse UseOfFile(const char16_t* name) {
  if (!has_marks) return FileUse::kNone;
  const int last_error = GetLastError();
  FileId id;
  const int error = GetFileId(name, &id);
  SetLastError(last_error);
  if (error != 0) return FileUse::kNone;
  std::lock_guard lock(mutex);
  auto found = Marks().find(id);
  return found == Marks().end() ? FileUse::kNone : found->second;
}

void ClearFileMarks() {
  std::lock_guard lock(mutex);
  Marks().clear();
  has_marks = false;
}

}  // namespace tarn::platform
