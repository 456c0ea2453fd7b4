// A plain file as a stream, for data that the cache keeps outside its container. Small reads and writes are gathered
// in a buffer; what can't be written stays there, and the next call that writes tries again.
#pragma once

#include <array>
#include <string_view>

#include "netlib/base/files/exported_stream.h"
#include "platform/files/files.h"

namespace tarn::vault {

struct BlockFileError {
  enum : int { kNotOpen = 0x4800000B, kNoAccess = 0x4900000B };
};

class BlockFileStream : public ExportedStream {
 public:
  // Opens the file folder/directory/name, or makes it with its directory, for their owner alone. Nobody else can open it
  // meanwhile. A failure is the stream's last error.
  BlockFileStream(std::u16string_view folder, std::u16string_view directory, std::u16string_view name,
                  bool reads, bool writes);
  ~BlockFileStream() override;

  int Read(void* buffer, int32_t count, int32_t* read) override;
  int Write(const void* buffer, int32_t count, int32_t* written) override;
  int Seek(int64_t offset, int origin, int64_t* position) override;
  // The data is on the disk when it returns 0, and a new file's name. Once the disk has refused that, it never does.
  int Flush() override;
  void Close() override;
  bool Can(StreamAbility ability) const override;
  int SetLength(int64_t length) override;  // what is new is a hole
  int64_t GetPosition() override;
  int64_t GetLength() override;
  // Else the disk's error, before anything is written there. The length stays.
  [[nodiscard]] int FindRoom(int64_t position, int64_t count);

  const char* GetLastErrorText() const override { return nullptr; }
  int GetLastErrorCode() const override { return error_; }
  int SetLastError(int code) override {
    error_ = code;
    return 0;
  }

 private:
  int Record(int error) { return error_ = error; }
  int Check(bool has_access);
  [[nodiscard]] int WritePending();
  // Whoever opens the file next can read what the disk has refused, and the system would call it flushed.
  void WriteAnew();

  platform::File file_;
  const bool reads_;
  const bool writes_;
  int error_ = 0;
  int flush_error_ = 0;  // the system forgets what it couldn't flush, and would call the next one a success

  uint64_t position_ = 0;
  std::array<uint8_t, 4096> buffer_;
  uint64_t buffer_at_ = 0;                 // where in the file its bytes are or belong
  uint32_t ahead_ = 0;                     // bytes read ahead
  uint32_t pending_ = 0;                   // bytes to be written; only one of the two is not 0
  int64_t room_start_ = 0, room_end_ = 0;  // where room was found last
};

}  // namespace tarn::vault
