// The driver's record of a request, read and written at its offsets.
#pragma once

#include <cstdint>
#include <string_view>

#include "drvsuplib/errors.h"
#include "netlib/base/bytes/endian.h"
#include "tarnapi/storage.h"

namespace tarn {

// What most requests have at the same places. Each names its others beside its function; the driver has names of its own
// for all of them, so that a wrong offset shows.
struct RequestField {
  enum : size_t {
    kSubtype = 2,
    kVersion = 4,
    kFile = 8,
    kHandle = 16,
    kBytes = 60,
    kBuffer = 64,
    kMoreBytes = 76,
    kMoreBuffer = 80,
  };
};

class RequestRecord {
 public:
  explicit RequestRecord(uint8_t* bytes) : bytes_(bytes) {}

  template <typename Value>
  Value Get(size_t offset) const {
    return LoadLittle<Value>(bytes_ + offset);
  }
  template <typename Value>
  void Set(size_t offset, Value value) {
    StoreLittle(bytes_ + offset, value);
  }
  template <typename T>
  T* Pointer(size_t offset) const {
    return reinterpret_cast<T*>(static_cast<uintptr_t>(Get<uint64_t>(offset)));
  }
  void SetPointer(size_t offset, const void* pointer) {
    Set(offset, static_cast<uint64_t>(reinterpret_cast<uintptr_t>(pointer)));
  }

  uint16_t Subtype() const { return Get<uint16_t>(RequestField::kSubtype); }
  uint32_t Version() const { return Get<uint32_t>(RequestField::kVersion); }
  TarnFileRecord* File() const { return Pointer<TarnFileRecord>(RequestField::kFile); }
  TarnHandleRecord* Handle() const { return Pointer<TarnHandleRecord>(RequestField::kHandle); }

  // The name that most requests carry, without its terminator.
  std::u16string_view Name() const {
    std::u16string_view name = Text(RequestField::kBytes, RequestField::kBuffer);
    if (name.ends_with(u'\0')) name.remove_suffix(1);
    return name;
  }
  std::u16string_view Text(size_t length_offset, size_t pointer_offset) const {
    const char16_t* text = Pointer<const char16_t>(pointer_offset);
    return text ? std::u16string_view(text, Get<uint32_t>(length_offset) / sizeof(char16_t))
                : std::u16string_view();
  }

 private:
  uint8_t* bytes_;
};

// Says which request the calling thread serves, for as long as a callback runs.
class ServingRequest {
 public:
  explicit ServingRequest(TarnCurrentRequest request) { TarnCurrent() = request; }
  ~ServingRequest() { TarnCurrent() = {}; }
  ServingRequest(const ServingRequest&) = delete;
  ServingRequest& operator=(const ServingRequest&) = delete;
};

// Requests on an open file end here when it is closed already.
inline int CheckRecords(const TarnFileRecord* file, const TarnHandleRecord* handle) {
  if (handle != nullptr && handle->is_closed_early) return platform::SystemError::kOperationAborted;
  return file == nullptr || file->open_count == 0 ? platform::SystemError::kFileInvalid : 0;
}

// The same for requests that the component checks itself.
inline int CheckHandle(const TarnHandleRecord* handle) {
  return handle == nullptr || handle->is_closed_early ? platform::SystemError::kOperationAborted : 0;
}
inline int CheckFile(const TarnFileRecord* file, const TarnHandleRecord* handle) {
  if (file == nullptr) return platform::SystemError::kFileInvalid;
  return handle != nullptr && handle->is_closed_early ? platform::SystemError::kOperationAborted : 0;
}
// For requests of what a component may leave out.
inline int CheckEntry(const TarnStorage& storage, uint64_t entry) {
  return storage.Set().Has(entry) ? 0 : int{platform::SystemError::kNotSupported};
}

}  // namespace tarn
