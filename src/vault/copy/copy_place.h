// One side of a copy: the disk or a container. Paths begin with a separator or a drive, and use the backslash.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "vault/base/dates.h"
#include "vault/base/os.h"
#include "vault/copy/copy_folders.h"

namespace tarn::vault {

struct VaultCopyItem {
  std::u16string name;  // later the whole path below the source folder
  EntryRights rights;
  uint64_t modified = 0;
  uint64_t size = 0;
  uint32_t depth = 0;

  bool IsFolder() const { return (rights.attributes & EntryAttribute::kDirectory) != 0; }
};

class CopySource {
 public:
  virtual ~CopySource() = default;
  [[nodiscard]] virtual int GetSize(uint64_t* size) = 0;
  [[nodiscard]] virtual int Read(uint64_t offset, void* buffer, size_t length) = 0;  // all of it
};

// A file that is being written. Without Finish nothing of it stays, and a file that it was to replace does.
class CopyTarget {
 public:
  virtual ~CopyTarget() = default;
  [[nodiscard]] virtual int Write(uint64_t offset, const void* data, size_t length) = 0;
  [[nodiscard]] virtual int Finish() = 0;
};

struct CopyTargetState {
  bool exists = false;
  bool is_folder = false;
  uint64_t modified = 0;
};

class CopyPlace {
 public:
  virtual ~CopyPlace() = default;
  [[nodiscard]] virtual int List(const std::u16string& folder, std::vector<VaultCopyItem>* items) = 0;
  [[nodiscard]] virtual int Look(const std::u16string& path, CopyTargetState* state) = 0;
  [[nodiscard]] virtual int CreateFolder(const std::u16string& path, const EntryRights& rights) = 0;
  [[nodiscard]] virtual int Open(const std::u16string& path, std::unique_ptr<CopySource>* source) = 0;
  [[nodiscard]] virtual int Create(const std::u16string& path, const EntryRights& rights, bool replace,
                                   std::unique_ptr<CopyTarget>* target) = 0;
};

std::unique_ptr<CopyPlace> DiskPlace(VaultOsFiles& files = VaultOsDisk());
std::unique_ptr<CopyPlace> ContainerPlace(VaultHandle& handle, const FolderCopy& copy);

}  // namespace tarn::vault
