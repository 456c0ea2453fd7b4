#include "platform/files/in_use.h"

#include <atomic>
#include <map>
#include <mutex>

#include "platform/errors.h"
#include "platform/files/files.h"

namespace tarn::platform {

namespace {

// The open file keeps its number: no other one gets it while the mark lasts.
struct Mark {
  FileUse use = FileUse::kNone;
  File file;
};

std::atomic<bool> has_marks{false};  // nearly every process has none, and asks at every file
std::mutex mutex;                    // guards Marks()
std::map<FileId, Mark>& Marks() {
  static auto& marks = *new std::map<FileId, Mark>;
  return marks;
}

}  // namespace

void MarkFile(const char16_t* name, FileUse use) {
  const int last_error = GetLastError();
  FileId id;
  Mark mark = {use, {}};
  if (CreateFile(name, {.access = FileAccess::kAttributes}, &mark.file) == 0 && GetFileId(name, &id) == 0) {
    std::lock_guard lock(mutex);
    Marks()[id] = std::move(mark);
    has_marks = true;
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
  return found == Marks().end() ? FileUse::kNone : found->second.use;
}

void ClearFileMark(const FileId& file) {
  std::lock_guard lock(mutex);
  Marks().erase(file);
  has_marks = !Marks().empty();
}

void ClearFileMarks() {
  std::lock_guard lock(mutex);
  Marks().clear();
  has_marks = false;
}

}  // namespace tarn::platform
