// What the container engine wants of the system: files, folders, the clock and dice. Nothing else of the engine
// calls the platform, but for the plain files of storage/. Functions return 0 or a platform error; a result of the
// engine's own is named.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>

namespace tarn::vault {

// One open file. Reads and writes move all bytes or fail: kEndOfFile, kDiskFull. Any thread may call.
class VaultOsFile {
 public:
  virtual ~VaultOsFile() = default;  // closes
  [[nodiscard]] virtual int Read(uint64_t offset, void* buffer, size_t length) = 0;
  // Into several buffers, one behind the other.
  [[nodiscard]] virtual int ReadPieces(uint64_t offset, std::span<const std::span<uint8_t>> buffers) {
    for (const std::span<uint8_t>& buffer : buffers) {
      if (int error = Read(offset, buffer.data(), buffer.size())) return error;
      offset += buffer.size();
    }
    return 0;
  }
  // The system may fetch this in the background.
  virtual void WillRead(uint64_t /*offset*/, uint64_t /*length*/) {}
  [[nodiscard]] virtual int Write(uint64_t offset, const void* data, size_t length) = 0;
  [[nodiscard]] virtual int GetSize(uint64_t* size) = 0;
  [[nodiscard]] virtual int SetSize(uint64_t size) = 0;       // growing reserves the room on the disk
  virtual bool Lengthen(uint64_t /*size*/) { return false; }  // without that; false where it can't
  // Gives such room back, where the file then has zeros; false where it can't. Reserve gets it again.
  virtual bool MakeHole(uint64_t /*offset*/, uint64_t /*length*/) { return false; }
  [[nodiscard]] virtual int Reserve(uint64_t /*offset*/, uint64_t /*length*/) { return 0; }
  [[nodiscard]] virtual int Flush() = 0;
  [[nodiscard]] virtual int Close() = 0;
};
using FileOwner = std::unique_ptr<VaultOsFile>;

// Where the files of containers are. Byte 0 of each open one is locked against everybody else; those who only
// read share it.
class VaultOsFiles {
 public:
  virtual ~VaultOsFiles() = default;
  // Opens for writing if that is allowed, else only to read, and says so.
  [[nodiscard]] virtual int Open(const std::u16string& name, bool* read_only, FileOwner* file) = 0;
  [[nodiscard]] virtual int CreateNew(const std::u16string& name, FileOwner* file) = 0;  // kFileExists
  [[nodiscard]] virtual int Delete(const std::u16string& name) = 0;
  // kFileExists when the new name is taken and must not be replaced.
  [[nodiscard]] virtual int Rename(const std::u16string& from, const std::u16string& to, bool replace) = 0;
  // For a file that takes another's place: the name behind all links, and who may use it.
  [[nodiscard]] virtual int FindFinalName(const std::u16string& name, std::u16string* final_name) {
    *final_name = name;
    return 0;
  }
  [[nodiscard]] virtual int CopyAccess(const std::u16string& /*from*/, const std::u16string& /*to*/) {
    return 0;
  }
  // Makes what happened to the names in the file's folder survive a power cut.
  [[nodiscard]] virtual int FlushFolderOf(const std::u16string& name) = 0;
};

VaultOsFiles& VaultOsDisk(bool owner_only = false);  // who may use what is made there

bool VaultOsPathExists(const std::u16string& name);
bool VaultOsPathIsDirectory(const std::u16string& name);
[[nodiscard]] int VaultOsFileModifiedTime(const std::u16string& name, uint64_t* time);
[[nodiscard]] int VaultOsFolderOfPath(const std::u16string& name, std::u16string* folder);
[[nodiscard]] int VaultOsModuleFileName(std::u16string* name);
[[nodiscard]] int VaultOsDiskFreeSpace(const std::u16string& folder, uint64_t* bytes);
[[nodiscard]] int VaultOsMemoryFreeSpace(uint64_t* bytes);

// Makes one folder; one that exists is fine.
[[nodiscard]] int VaultCreateDirectory(const std::u16string& name);

// Makes every folder along the path, from the top, with `create`. A drive letter is passed over, and so is the
// server's name of a network path.
using CreateFolder = std::function<int(const std::u16string& name)>;
[[nodiscard]] int VaultCreateDirectoryPath(const std::u16string& path,
                                           const CreateFolder& create = VaultCreateDirectory);

struct VaultOsEntry {
  std::u16string name;
  uint32_t attributes = 0;  // the engine's bits
  uint32_t mode = 0;        // as POSIX has it
  uint32_t owner = 0;
  uint32_t group = 0;
  uint64_t modified = 0;
  uint64_t size = 0;
};

// Lists the files and folders that match a pattern such as u"C:\\data\\*", and the links to files.
struct VaultOsFindState;
struct CloseOsFind {
  void operator()(VaultOsFindState* state) const;
};
using OsFindOwner = std::unique_ptr<VaultOsFindState, CloseOsFind>;

// No state when nothing matches.
[[nodiscard]] int VaultOsFindFirst(const std::u16string& pattern, OsFindOwner* state);
// An empty name at the end.
[[nodiscard]] int VaultOsFindNext(VaultOsFindState& state, VaultOsEntry* entry);

// 100-ns units since 1601-01-01 00:00 UTC.
uint64_t VaultNow();

// Random enough for salts and keys.
[[nodiscard]] int VaultRandom32(uint32_t* value);
[[nodiscard]] int VaultRandomBytes(void* out, size_t count);

// For keys and passwords that are not needed any more.
void VaultWipeMemory(void* bytes, size_t count);

}  // namespace tarn::vault
