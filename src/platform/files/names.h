// What can be asked and done about files and folders by their names; paths.h says what a name stands for.
// Functions return an error number, 0 for success, and leave an error as the thread's last one: kFileNotFound
// for a name that is missing, kPathNotFound when its folder is.
#pragma once

#include <compare>
#include <cstdint>

#include "platform/clock/times.h"

namespace tarn::platform {

struct FileAttribute {
  enum : unsigned {
    kReadOnly = 1,  // the owner may not write
    kHidden = 2,    // no file here is hidden, or belongs to the system
    kSystem = 4,
    kDirectory = 16,
    kArchive = 32,  // every plain file
    kDevice = 64,   // also pipes and sockets: reading one may never end
    kSymbolicLink = 1024,
  };
};

// A symbolic link reports what it leads to, besides kSymbolicLink; one that leads nowhere is an empty file.
struct FileAttributeData {
  unsigned attributes = 0;
  uint64_t size = 0;
  FileTimes times;
};

[[nodiscard]] int GetFileAttributes(const char16_t* name, unsigned* attributes);
[[nodiscard]] int GetFileAttributesEx(const char16_t* name, FileAttributeData* data);

// What the disk has for it: less than its size where it has holes.
[[nodiscard]] int GetCompressedFileSize(const char16_t* name, uint64_t* bytes);

// What tells a file from all others, whatever the name that led to it.
struct FileId {
  uint64_t device = 0;
  uint64_t number = 0;
  friend auto operator<=>(const FileId&, const FileId&) = default;
};
[[nodiscard]] int GetFileId(const char16_t* name, FileId* id);

// Only kReadOnly can be changed, and only that of a folder be taken away: a folder is never closed by it.
[[nodiscard]] int SetFileAttributes(const char16_t* name, unsigned attributes);

// kSharingViolation while anybody has the file open, kAccessDenied for a folder or a read-only file.
[[nodiscard]] int DeleteFile(const char16_t* name);

// Gives the second file the owner, the group and the mode of the first.
[[nodiscard]] int CopyFileAccess(const char16_t* from, const char16_t* to);

struct MoveOption {
  enum : unsigned {
    kReplaceExisting = 1,
    kDelayUntilRestart = 4,  // for MoveFileEx alone, see pending_renames.h
  };
};
// Renames a file or a folder, open or not. Without the option nothing is ever replaced: kAlreadyExists. With it
// the other file's users are not asked; who needs its lock takes it first.
[[nodiscard]] int MoveFile(const char16_t* from, const char16_t* to, unsigned options = 0);

[[nodiscard]] int CreateDirectory(const char16_t* name);  // kAlreadyExists also for a file of that name
[[nodiscard]] int RemoveDirectory(const char16_t* name);  // kDirectoryNotEmpty

// Names that were made, moved or deleted in the folder that holds `name` survive a power cut from here on.
[[nodiscard]] int FlushFolderOf(const char16_t* name);

[[nodiscard]] int GetDiskFreeSpace(const char16_t* folder, uint64_t* bytes);  // for this user

}  // namespace tarn::platform
