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
  // The same with the first part open already.
  [[nodiscard]] int OpenRest(const std::u16string& name, FileOwner first, bool read_only);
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
    std::atomic<bool> written = true;  // since the last flush; by others too, as far as we know
  };

  [[nodiscard]] int OpenPart(uint32_t number, bool read_only);
  [[nodiscard]] int AddPart();
  [[nodiscard]] int DropLastPart();
  [[nodiscard]] int Resize(Part& part, uint64_t size);
  [[nodiscard]] int Flush(Part& part);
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

  std::atomic<bool> names_are_safe_ = true;  // on the disk
  std::atomic<int> lost_ = 0;                // the first error of a flush: nobody knows what it dropped
};

}  // namespace tarn::vault
