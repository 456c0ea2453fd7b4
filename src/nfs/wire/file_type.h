// Kinds of files on the wire (nfs_ftype4) and in the upper bits of a mode.
#pragma once

#include <cstdint>

namespace tarn::nfs {

struct FileType {
  enum : int32_t {
    kUnknown = -1,
    kFile = 1,
    kDirectory = 2,
    kBlockDevice = 3,
    kCharacterDevice = 4,
    kSymbolicLink = 5,
    kSocket = 6,
    kPipe = 7,
  };
};

// kUnknown for a mode that has only permissions.
constexpr int32_t FileTypeOfMode(uint32_t mode) {
  switch (mode & 0xF000) {
    case 0x0000:
      return FileType::kUnknown;
    case 0x1000:
      return FileType::kPipe;
    case 0x2000:
      return FileType::kCharacterDevice;
    case 0x4000:
      return FileType::kDirectory;
    case 0x6000:
      return FileType::kBlockDevice;
    case 0xA000:
      return FileType::kSymbolicLink;
    case 0xC000:
      return FileType::kSocket;
    default:
      return FileType::kFile;
  }
}

}  // namespace tarn::nfs
