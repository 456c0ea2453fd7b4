// A container in one disk file.
#pragma once

#include "vault/io/new_file.h"
#include "vault/io/vault_io.h"

namespace tarn::vault {

class FileIo : public VaultIo {
 public:
  explicit FileIo(VaultOsFiles& files = VaultOsDisk()) : files_(files), new_file_(files) {}

  int Create(const std::u16string& name, bool overwrite) override;
  int EndCreate() override;
  int Open(const std::u16string& name, bool* read_only) override;

  VaultOsFiles& files() const { return files_; }

  // A copy of an open container is written to a file of its own, and takes its place and its name when it is
  // complete. Closed before that it is gone.
  [[nodiscard]] int CreateBeside(const std::u16string& name);
  [[nodiscard]] int TakePlaceOf(FileIo* other);

  int Close() override;
  // For a container that turns out to be in parts: the file keeps its lock.
  FileOwner TakeFile() { return std::move(file_); }
  int Flush() override;
  int GetSize(uint64_t* size) override { return file_->GetSize(size); }
  int SetSize(uint64_t size) override { return file_->SetSize(size); }
  bool Lengthen(uint64_t size) override { return file_->Lengthen(size); }
  bool MakeHole(uint64_t offset, uint64_t length) override { return file_->MakeHole(offset, length); }
  int Reserve(uint64_t offset, uint64_t length) override { return file_->Reserve(offset, length); }
  int Read(uint64_t offset, void* buffer, uint32_t length) override {
    return file_->Read(offset, buffer, length);
  }
  int Write(uint64_t offset, const void* data, uint32_t length) override {
    return file_->Write(offset, data, length);
  }
  void WillRead(uint64_t offset, uint64_t length) override { file_->WillRead(offset, length); }
  bool TryRead(uint64_t offset, std::span<const std::span<uint8_t>> buffers) override {
    return file_->ReadPieces(offset, buffers) == 0;
  }

 private:
  VaultOsFiles& files_;
  NewFile new_file_;  // while the container is being made
  FileOwner file_;
  std::u16string unsafe_name_;  // may not be on the disk yet; empty when it is
};

}  // namespace tarn::vault
