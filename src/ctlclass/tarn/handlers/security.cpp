// TarnCore: security descriptors.
#include "ctlclass/tarn/tarn_core.h"
#include "drvsuplib/errors.h"
#include "platform/errors.h"

namespace tarn {

int TarnCore::GetFileSecurity(TarnFileRecord& file, TarnHandleRecord* handle, uint32_t parts, void* buffer,
                              uint32_t size, uint32_t* length) {
  int32_t needed = 0;
  int status =
      RaiseOnFile(file, handle, DriverError::kNoOpenHandle, [&](TarnEventFile* about, int32_t* result_code) {
        events_.FireGetFileSecurity(about, static_cast<int32_t>(parts), buffer, static_cast<int32_t>(size),
                                    &needed, result_code);
      });
  *length = static_cast<uint32_t>(needed);
  if (status != 0 || *length <= size) return status;
  return SetErrorFromSystem(platform::SystemError::kInsufficientBuffer);
}

int TarnCore::SetFileSecurity(TarnFileRecord& file, TarnHandleRecord* handle, uint32_t parts,
                              const void* descriptor, uint32_t length) {
  return RaiseOnFile(file, handle, DriverError::kNoOpenHandle,
                     [&](TarnEventFile* about, int32_t* result_code) {
                       events_.FireSetFileSecurity(about, static_cast<int32_t>(parts), descriptor,
                                                   static_cast<int32_t>(length), result_code);
                     });
}

}  // namespace tarn
