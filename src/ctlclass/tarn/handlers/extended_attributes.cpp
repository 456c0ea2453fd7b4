// TarnCore: extended attributes.
#include "ctlclass/tarn/tarn_core.h"
#include "drvsuplib/errors.h"

namespace tarn {

int TarnCore::SetEa(TarnFileRecord& file, TarnHandleRecord* handle, const void* eas, uint32_t length) {
  if (!settings_.use_extended_attributes) return 0;
  return RaiseOnFile(file, handle, DriverError::kNoOpenHandle,
                     [&](TarnEventFile* about, int32_t* result_code) {
                       events_.FireSetEa(about, eas, static_cast<int32_t>(length), result_code);
                     });
}

int TarnCore::QueryEa(TarnFileRecord& file, TarnHandleRecord* handle, const TarnEaQuery& query,
                      uint32_t* returned) {
  if (!settings_.use_extended_attributes) return 0;
  int32_t written = 0;
  int status =
      RaiseOnFile(file, handle, DriverError::kNoOpenHandle, [&](TarnEventFile* about, int32_t* result_code) {
        events_.FireQueryEa(about, query, &written, result_code);
      });
  return CutAnswer(status, written, query.size, returned);
}

}  // namespace tarn
