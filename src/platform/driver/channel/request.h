// The requests that the driver sends to the library's workers: one record of 152 bytes each, in which the library also
// leaves its results. Offsets are named where a request is made; those that most types share are in Field.
#pragma once

#include <array>
#include <chrono>
#include <coroutine>
#include <cstdint>
#include <cstring>
#include <string>

#include "platform/driver/tasks/call.h"

namespace tarn::platform::driver {

enum class RequestType : uint16_t {
  kCreate = 0,
  kCleanup,
  kClose,
  kRead,
  kWrite,
  kInfo,
  kAttributes,
  kSize,
  kValidLength,
  kRename,
  kDeleteCheck,
  kDirectory,
  kStreams,
  kLinks,
  kLink,
  kFlush,
  kVolumeSize,
  kVolumeLabel,
  kSetLabel,
  kFsControl,
  kDeviceControl,
  kLock,
  kGetSecurity,
  kSetSecurity,
  kNameById,
  kQuotaQuery,
  kQuotaSet,
  kQuotaSetDefault,
  kQuotaGetDefault,
  kSetObjectId,
  kGetObjectId,
  kGetReparse,
  kSetReparse,
  kDeleteReparse,
  kEmptyDirectory,
  kOffloadRead,
  kOffloadWrite,
  kSetEa,
  kQueryEa,
  kRanges,
  kCompression,
  kZero,
};

struct Field {
  enum : uint32_t {
    kType = 0,
    kSubtype = 2,
    kVersion = 4,
    kFile = 8,
    kHandle = 16,
    kBytes = 60,
    kBuffer = 64,
    kMoreBytes = 76,
    kMoreBuffer = 80,
    kRecordSize = 152,
  };
};

class Record {
 public:
  template <typename Value>
  Value Get(uint32_t offset) const {
    Value value;
    std::memcpy(&value, bytes_.data() + offset, sizeof value);
    return value;
  }
  template <typename Value>
  void Set(uint32_t offset, Value value) {
    std::memcpy(bytes_.data() + offset, &value, sizeof value);
  }
  void SetPointer(uint32_t offset, const void* pointer) { Set(offset, reinterpret_cast<uint64_t>(pointer)); }
  const uint8_t* GetPointer(uint32_t offset) const {
    return reinterpret_cast<const uint8_t*>(Get<uint64_t>(offset));
  }

  // A buffer and its length in the two places that most requests have for them.
  void SetBuffer(const void* buffer, size_t size) {
    Set(Field::kBytes, static_cast<uint32_t>(size));
    SetPointer(Field::kBuffer, buffer);
  }
  void SetMoreBuffer(const void* buffer, size_t size) {
    Set(Field::kMoreBytes, static_cast<uint32_t>(size));
    SetPointer(Field::kMoreBuffer, buffer);
  }
  // A name with its terminator counted.
  void SetName(const std::u16string& name) { SetBuffer(name.c_str(), (name.size() + 1) * 2); }

  std::array<uint8_t, Field::kRecordSize>& bytes() { return bytes_; }

 private:
  alignas(8) std::array<uint8_t, Field::kRecordSize> bytes_{};
};

// Lives in the task that sends it, together with the buffers that it points to: RequestChannel::Send() returns only
// when no worker can touch them any more. Results that the record points to are the library's, and are gone as soon as
// the task waits for anything else.
class Request : public Record {
 public:
  static constexpr uint32_t kVersion = 5;

  explicit Request(RequestType type) { Set(Field::kType, type); }
  Request(RequestType type, uint64_t file, uint64_t handle) : Request(type) {
    Set(Field::kVersion, kVersion);
    Set(Field::kFile, file);
    Set(Field::kHandle, handle);
  }
  Request(const Request&) = delete;
  Request& operator=(const Request&) = delete;

 private:
  friend class RequestChannel;
  friend class Worker;

  Call* call_ = nullptr;
  std::coroutine_handle<> sender_;
  int status_ = 0;
  std::chrono::steady_clock::time_point deadline_;
  Request* next_ = nullptr;  // in the queue
};

}  // namespace tarn::platform::driver
