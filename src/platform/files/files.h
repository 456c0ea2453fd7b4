// Open files, under the platform's own function names.
//
//   File file;
//   if (int error = CreateFile(u"C:\\data\\box", {.access = FileAccess::kReadWrite}, &file)) return error;
//   if (int error = WriteFile(file, offset, bytes, count)) return error;
//   return FlushFileBuffers(file);                            // `file` closes itself
//
// Functions return an error number, 0 for success, and leave an error as the thread's last one. Files open
// here keep each other out by their share modes, in all processes; other programs take no notice of them. Any
// thread may call with an open file; two that use its pointer at once share it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "platform/clock/times.h"

namespace tarn::platform {

struct FileAccess {
  enum : unsigned {
    kAttributes = 0,  // only to ask for and set what is known about the file; share modes don't matter
    kRead = 1,
    kWrite = 2,
    kReadWrite = kRead | kWrite,
  };
};

enum class FileShare {
  kNone,  // nobody else has the file open, or gets it open
  kRead,  // nobody had it open for writing when it was opened
  kReadWrite,
};

enum class Disposition {
  kCreateNew = 1,  // kFileExists when there is one
  kCreateAlways,   // an existing file is emptied, once it is certain that nobody's share mode forbids it
  kOpenExisting,
  kOpenAlways,
};

struct FileOptions {
  unsigned access = FileAccess::kRead;
  FileShare share = FileShare::kReadWrite;
  Disposition disposition = Disposition::kOpenExisting;
  bool read_only_attribute = false;  // for a file made by the call
  bool owner_only = false;           // may read a file made by the call
  bool folders_too = false;          // else opening a folder is kAccessDenied
  bool appends = false;              // each write goes to the end, wherever others have moved it
};

class File {
 public:
  File();
  ~File();
  File(File&& other) noexcept;
  File& operator=(File&& other) noexcept;

  bool IsOpen() const { return state_ != nullptr; }
  int Descriptor() const;  // for the platform's own files

  struct State;

 private:
  friend int CreateFile(const char16_t* name, const FileOptions& options, File* file);
  friend int CloseHandle(File* file);
  friend int FlushFileBuffers(const File& file);

  std::unique_ptr<State> state_;
};

// kSharingViolation when a share mode stands against it, kAccessDenied for writing to a read-only file, also to
// the superuser. Closes what `file` held before; it is closed after a failure.
[[nodiscard]] int CreateFile(const char16_t* name, const FileOptions& options, File* file);
// False once the file was deleted or another one took this name: who locked it meanwhile has the wrong one.
bool HasName(const File& file, const char16_t* name);
int CloseHandle(File* file);  // a file system may report a lost write only now

// One read from the file's pointer on; fewer bytes than asked for, or none, mean the end of the file.
[[nodiscard]] int ReadFile(const File& file, void* buffer, size_t count, size_t* read);
[[nodiscard]] int WriteFile(const File& file, const void* bytes, size_t count);  // all of them

// The same at an offset: the pointer stays, and threads need not wait for each other.
[[nodiscard]] int ReadFile(const File& file, uint64_t offset, void* buffer, size_t count, size_t* read);
[[nodiscard]] int WriteFile(const File& file, uint64_t offset, const void* bytes, size_t count);

enum class SeekFrom { kBegin, kCurrent, kEnd };
[[nodiscard]] int SetFilePointer(const File& file, int64_t distance, SeekFrom from, int64_t* position);

[[nodiscard]] int GetFileSize(const File& file, uint64_t* size);
// Growing reserves the space on the disk, so that kDiskFull shows here and not in a later write; the file then
// keeps its size.
[[nodiscard]] int SetEndOfFile(const File& file, uint64_t size);

// When this returns 0, the file's data, its size and, for a file made by this handle, its name survive a power
// cut. After an error nothing written since the last success is certain, whatever a second call says.
[[nodiscard]] int FlushFileBuffers(const File& file);

// Locks byte 0 without waiting, against every other handle: kLockViolation. Who has the file open only for
// reading shares the lock with other readers. It ends with UnlockFile or with the handle.
[[nodiscard]] int LockFile(const File& file);
int UnlockFile(const File& file);

[[nodiscard]] int GetFileTime(const File& file, FileTimes* times);
// A time of 0 stays as it is, and so does the creation time, which can't be set here.
[[nodiscard]] int SetFileTime(const File& file, const FileTimes& times);

}  // namespace tarn::platform
