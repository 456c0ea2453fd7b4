// Programs' file calls on a volume, from within this process: what tests use in place of a program. Every call waits for
// its answer, so that none may be made on a thread that serves the volume.
//
//   VolumeClient client;
//   if (int error = client.Connect(u"Z:")) return error;
//   VolumeFile file;
//   int error = client.Open({.path = u"\\a.txt", .access = Access::kReadWrite, .disposition = …}, &file);
//   error = file.Write(0, bytes, &written);
//   error = file.Close();                                       // or when `file` goes
//
// Functions return an error number and leave the thread's last error alone.
#pragma once

#include <span>

#include "platform/driver/volume/file_calls.h"

namespace tarn::platform::driver {

class VolumeFile {
 public:
  VolumeFile() = default;
  explicit VolumeFile(HandlePtr handle) : handle_(std::move(handle)) {}
  VolumeFile(VolumeFile&&) = default;
  VolumeFile& operator=(VolumeFile&& other) noexcept {
    std::swap(handle_, other.handle_);
    return *this;
  }
  ~VolumeFile() { static_cast<void>(Close()); }

  int Close();
  [[nodiscard]] int CloseEarly();

  [[nodiscard]] int Read(uint64_t position, std::span<uint8_t> bytes, uint32_t* read);
  [[nodiscard]] int Write(uint64_t position, std::span<const uint8_t> bytes, uint32_t* written);
  [[nodiscard]] int SetSize(uint64_t size);
  [[nodiscard]] int SetAttributes(Times times, uint32_t attributes);
  [[nodiscard]] int SetValidLength(uint64_t length);
  [[nodiscard]] int Flush();
  uint64_t size() const { return handle_->file->size; }

  [[nodiscard]] int List(std::u16string mask, DirectoryEntries* entries);
  [[nodiscard]] int Rename(std::u16string path, bool replace);
  [[nodiscard]] int Delete();
  [[nodiscard]] int CreateLink(std::u16string path);

  [[nodiscard]] int Lock(LockRequest lock);  // waits for its turn unless it is to fail at once
  [[nodiscard]] int Unlock(ByteRange range, uint32_t key = 0);

  [[nodiscard]] int Ask(Query query, Answer* answer);
  [[nodiscard]] int ZeroRange(ByteRange range);

 private:
  HandlePtr handle_;
};

class VolumeClient {
 public:
  // By one of its mounting points, or by the storage's id. kNotReady when no volume is mounted there.
  [[nodiscard]] int Connect(std::u16string_view link);
  [[nodiscard]] int Connect(uint32_t storage);

  [[nodiscard]] int Open(OpenParameters parameters, VolumeFile* file);
  [[nodiscard]] int GetInformation(std::u16string path, NamedInformation* information);

  [[nodiscard]] int GetSize(ByteCount* size);
  [[nodiscard]] int SetLabel(std::u16string label);
  [[nodiscard]] int GetNameById(uint64_t id, std::u16string* path);
  [[nodiscard]] int Flush();
  [[nodiscard]] int Ask(Query query, std::u16string device, Answer* answer);

  const VolumePtr& volume() const { return volume_; }

 private:
  VolumePtr volume_;
};

}  // namespace tarn::platform::driver
