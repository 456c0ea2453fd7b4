// An open file of a container as a stream, for the cache and for applications. It stays valid when its storage is
// closed; calls then fail with SystemError::kInvalidHandle.
#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "netlib/base/files/exported_stream.h"
#include "vault/base/without_throwing.h"
#include "vault/data/stream_handle.h"

namespace tarn::vault {

class VaultStream;

// The open streams of one storage, which has to close them before its container.
struct OpenStreams {
  std::mutex lock;  // guards the list
  std::vector<VaultStream*> list;
};

// Held while a stream is closed, so that its user and its storage don't both do it.
std::recursive_mutex& VaultGlobalLock();

class VaultStream : public ExportedStream {
 public:
  VaultStream(std::shared_ptr<OpenStreams> streams, StreamOwner handle, bool reads, bool writes);
  ~VaultStream() override;

  // At the end of the data 0 bytes are read, and that is no error.
  int Read(void* buffer, int32_t count, int32_t* read) override;
  int ReadAt(int64_t offset, void* buffer, int32_t count, int32_t* read);  // the position stays
  int Write(const void* buffer, int32_t count, int32_t* written) override;
  int Seek(int64_t offset, int origin, int64_t* position) override;
  int Flush() override;  // the data is on the disk when it returns 0
  void Close() override;
  bool Can(StreamAbility ability) const override;
  int SetLength(int64_t length) override;
  int64_t GetPosition() override;
  int64_t GetLength() override;

  const char* GetLastErrorText() const override { return error_ != 0 ? error_text_.c_str() : nullptr; }
  int GetLastErrorCode() const override { return error_; }
  int SetLastError(int code) override;

  // Flushes the data together with tags and alternate streams of its file, and more (VaultStorage::TagChange), all or
  // nothing; but a compaction, also an automatic one, may have written back some of the data before.
  [[nodiscard]] int Save(std::span<const SavedTag> tags, std::span<const SavedStream> streams,
                         const TreeWork& more = {});

 private:
  bool CheckOpen();
  // Of an open stream.
  template <typename Work>
  int Do(const Work& work) {
    return SetLastError(WithoutThrowing(work));
  }
  int EndRead(int error, size_t done, int32_t* read);

  const std::shared_ptr<OpenStreams> streams_;
  StreamOwner handle_;  // none once it is closed
  const bool reads_;
  const bool writes_;
  int error_ = 0;
  std::string error_text_;
};

}  // namespace tarn::vault
