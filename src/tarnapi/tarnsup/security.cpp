// A file's security descriptor, which only passes through.
#include "platform/system/security.h"

#include "tarnapi/tarnsup/record.h"
#include "tarnapi/tarnsup/thunks.h"

namespace tarn {

using platform::SystemError;

namespace {

struct GetSecurityField {
  enum : size_t { kParts = 24, kNeededBytes = 28 };
};
struct SetSecurityField {
  enum : size_t { kParts = 24 };
};

}  // namespace

int TarnSupGetFileSecurity(TarnStorage& storage, uint8_t* bytes) {
  RequestRecord record(bytes);
  if (int error = CheckFile(record.File(), record.Handle())) return error;
  if (int error = CheckEntry(storage, TarnEntry::kGetFileSecurity)) return error;
  ServingRequest serving({record.File(), record.Handle()});
  uint32_t length = 0;
  int status = storage.Callbacks().GetFileSecurity(
      *record.File(), record.Handle(), record.Get<uint32_t>(GetSecurityField::kParts),
      record.Pointer<void>(RequestField::kBuffer), record.Get<uint32_t>(RequestField::kBytes), &length);
  const bool is_too_long = status == SystemError::kInsufficientBuffer || status == SystemError::kMoreData;
  if (status == 0 || is_too_long) record.Set(GetSecurityField::kNeededBytes, length);
  if (status == 0) record.Set(RequestField::kBytes, length);
  return is_too_long ? int{SystemError::kMoreData} : status;
}

int TarnSupSetFileSecurity(TarnStorage& storage, uint8_t* bytes) {
  RequestRecord record(bytes);
  if (int error = CheckFile(record.File(), record.Handle())) return error;
  if (int error = CheckEntry(storage, TarnEntry::kSetFileSecurity)) return error;
  ServingRequest serving({record.File(), record.Handle()});
  return storage.Callbacks().SetFileSecurity(
      *record.File(), record.Handle(), record.Get<uint32_t>(SetSecurityField::kParts),
      record.Pointer<const void>(RequestField::kBuffer), record.Get<uint32_t>(RequestField::kBytes));
}

int TarnSetWholeSecurity(TarnStorage& storage, TarnHandleRecord& handle,
                         std::span<const uint8_t> descriptor) {
  enum : uint32_t { kOwner = 1, kGroup = 2, kDacl = 4, kSacl = 8 };
  platform::SecurityDescriptor found;
  if (int error = platform::ReadSecurityDescriptor(descriptor, &found)) return error;
  uint32_t parts = 0;
  if (!found.owner.empty()) parts |= kOwner;
  if (!found.group.empty()) parts |= kGroup;
  if (found.control & platform::DescriptorControl::kDaclPresent) parts |= kDacl;
  if (found.control & platform::DescriptorControl::kSaclPresent) parts |= kSacl;
  return storage.Callbacks().SetFileSecurity(handle.file, &handle, parts, descriptor.data(),
                                             static_cast<uint32_t>(descriptor.size()));
}

}  // namespace tarn
