// A container cut into part files of one size. The first has the container's name; by default the others have a
// number behind it: "box", "box1", "box2". Every part but the last is full.
#pragma once

#include <atomic>
#include <memory>
#include <vector>

#include "vault/base/rw_lock.h"
#include "vault/io/new_file.h"
#include "vault/io/vault_io.h"

namespace tarn::vault {

class VaultPartFileSet : public VaultIo {
 public:
  VaultPartFileSet(uint32_t part_size, PartNamer namer = NumberedPartName,
                   VaultOsFiles& files = VaultOsDisk())
      : part_size_(part_size), namer_(std::move(namer)), files_(files), new_file_(files, namer_) {}
  ~VaultPartFileSet() override { (void)Close(); }

  // Parts that belong to the container that is replaced go; any other file in a part's place is kFileExists.
  int Create(const std::u16string& name, bool overwrite) override;
  int EndCreate() override;
  int Open(const std::u16string& name, bool* read_only) override;
  int Close() override;
  int Flush() override;
  int GetSize(uint64_t* size) override;
  int SetSize(uint64_t size) override;
  int Read(uint64_t offset, void* buffer, uint32_t length) override;
  int Write(uint64_t offset, const void* data, uint32_t length) override;

 private:
  struct Part {
    std::u16string name;
    FileOwner file;
    std::atomic<bool> written = false;  // since the last flush
  };

  [[nodiscard]] int OpenPart(uint32_t number, bool read_only);
  [[nodiscard]] int AddPart();
  [[nodiscard]] int DropLastPart();
  [[nodiscard]] int Resize(Part& part, uint64_t size);
  [[nodiscard]] int PartName(uint32_t number, std::u16string* name) const;
  // Moves the bytes part by part.
  template <typename Bytes, typename Move>
  [[nodiscard]] int ForEachPart(uint64_t offset, Bytes* bytes, uint32_t length, const Move& move);

  const uint32_t part_size_;
  const PartNamer namer_;
  VaultOsFiles& files_;
  NewFile new_file_;           // the first part while the container is being made
  std::u16string final_name_;  // empty when it is not

  VaultRwLock lock_;  // guards the parts; held to write while their number or sizes change
  std::u16string name_;
  std::vector<std::unique_ptr<Part>> parts_;
  uint64_t size_ = 0;
};

}  // namespace tarn::vault
