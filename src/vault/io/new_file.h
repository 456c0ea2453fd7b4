// A file that takes its name only when it is complete. Until then it has another one beside it, so that neither
// an error nor a power cut costs the file that it replaces. Where that is a container cut into part files, the
// others of its parts go with it; no other file does.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "vault/base/os.h"

namespace tarn::vault {

// The name of part `part`, 1 or higher, of the container with this name.
using PartNamer = std::function<int(const std::u16string& container, uint32_t part, std::u16string* name)>;

// The container's name with the number behind it.
int NumberedPartName(const std::u16string& container, uint32_t part, std::u16string* name);

class NewFile {
 public:
  explicit NewFile(VaultOsFiles& files, PartNamer namer = NumberedPartName)
      : files_(files), namer_(std::move(namer)) {}
  ~NewFile() { GiveUp(); }
  NewFile(const NewFile&) = delete;
  NewFile& operator=(const NewFile&) = delete;

  // kFileExists when the name is taken and may not be replaced, kLockViolation when somebody uses that file.
  [[nodiscard]] int Begin(const std::u16string& name, bool replace);

  // The same for a file that will replace one that the caller has open himself. It takes its owner and mode, too.
  [[nodiscard]] int BeginBeside(const std::u16string& name);

  // kFileExists when a file has this name that doesn't go with the replaced one.
  [[nodiscard]] int CheckPartName(const std::u16string& name);

  // Gives the flushed file its name. Finish does the first step too if the caller has not.
  [[nodiscard]] int DeleteReplacedParts();
  [[nodiscard]] int Finish();
  void GiveUp();

  // The name that it has until then.
  const std::u16string& temporary_name() const { return temporary_name_; }
  const std::u16string& name() const { return name_; }
  VaultOsFile& file() const { return *file_; }
  // The caller keeps it open.
  FileOwner TakeFile() { return std::move(file_); }

 private:
  std::u16string AsideName() const { return name_ + u".old-parts"; }
  [[nodiscard]] int FindReplacedParts();
  [[nodiscard]] int CreateTemporary();

  VaultOsFiles& files_;
  const PartNamer namer_;
  std::u16string name_;
  std::u16string temporary_name_;  // empty when there is nothing to delete
  bool replaces_ = false;
  bool takes_access_ = false;
  FileOwner replaced_;  // open for its lock
  bool replaces_parts_ = false;
  bool is_aside_ = false;                       // the first of them: it has lost its name already
  std::vector<std::u16string> replaced_parts_;  // the others
  FileOwner file_;
};

}  // namespace tarn::vault
