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
  // Before other parts take their names: should the power fail then, they are known as what they are.
  [[nodiscard]] int StepAside();
  [[nodiscard]] int Finish();
  void GiveUp();

  // The name that it has until then.
  const std::u16string& temporary_name() const { return temporary_name_; }
  const std::u16string& name() const { return name_; }
  VaultOsFile& file() const { return *file_; }
  // The caller keeps it open.
  FileOwner TakeFile() { return std::move(file_); }

 private:
  // The first part of a container that has not all of its parts, since it is being made or deleted. By this the next one
  // that takes the container's name finds the others, and deletes them.
  std::u16string AsideName() const { return name_ + u".old-parts"; }
  [[nodiscard]] int FindParts(VaultOsFile& first, bool* is_split);
  bool IsReplacedPart(const std::u16string& name) const;
  [[nodiscard]] int CreateTemporary();

  VaultOsFiles& files_;
  const PartNamer namer_;
  std::u16string name_;
  std::u16string temporary_name_;  // empty when there is nothing to delete
  bool replaces_ = false;
  bool takes_access_ = false;
  FileOwner replaced_;                          // open for its lock
  bool is_split_ = false;                       // the replaced one is, and has its name still
  FileOwner aside_;                             // there may be one, too
  std::vector<std::u16string> replaced_parts_;  // the others of both
  FileOwner file_;
};

}  // namespace tarn::vault
