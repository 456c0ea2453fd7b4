// TarnCore: quotas. They are the volume's: no file is named, and the application's context is the handle's.
#include "ctlclass/tarn/tarn_core.h"
#include "drvsuplib/errors.h"

namespace tarn {

int TarnCore::RaiseOnQuotas(TarnHandleRecord& record,
                            FunctionRef<void(int64_t* context, int32_t* result_code)> raise) {
  TarnHandle* handle = HandleOf(&record);
  if (handle == nullptr) return DriverError::kNoOpenHandle;
  if (handle->is_invalidated) return DriverError::kHandleClosedByRename;
  const int64_t before = handle->quotas.context;
  int64_t context = before;
  Outcome outcome = HandleEvent(nullptr, [&](int32_t* result_code) { raise(&context, result_code); });
  if (outcome.has_answers && context != before) handle->quotas.context = context;
  if (outcome.status == 0) handle->quotas.is_open = true;
  return outcome.status;
}

int TarnCore::QueryQuotas(TarnHandleRecord& handle, TarnQuotaQuery* query) {
  return RaiseOnQuotas(handle, [&](int64_t* context, int32_t* result_code) {
    events_.FireQueryQuotas(query, context, result_code);
  });
}

int TarnCore::SetQuotas(TarnHandleRecord& handle, std::span<const uint8_t> sid, const TarnQuota& quota,
                        bool removes, bool* found) {
  int32_t quota_found = 0;
  int status = RaiseOnQuotas(handle, [&](int64_t* context, int32_t* result_code) {
    events_.FireSetQuotas(sid, quota, removes, &quota_found, context, result_code);
  });
  *found = quota_found != 0;
  return status;
}

int TarnCore::CloseQuotas(const TarnFile& file, TarnHandle& handle) {
  if (!handle.quotas.is_open) return 0;
  handle.quotas.is_open = false;
  return HandleEvent(&file,
                     [&](int32_t* result_code) {
                       events_.FireCloseQuotasEnumeration(handle.quotas.context, result_code);
                     })
      .status;
}

int TarnCore::SetDefaultQuotaInfo(const TarnDefaultQuota& quota) {
  if (!settings_.use_quotas) return 0;
  return HandleEvent(nullptr,
                     [&](int32_t* result_code) { events_.FireSetDefaultQuotaInfo(quota, result_code); })
      .status;
}

int TarnCore::GetDefaultQuotaInfo(TarnDefaultQuota* quota) {
  if (!settings_.use_quotas) return 0;
  TarnDefaultQuota answer;
  int status = HandleEvent(nullptr, [&](int32_t* result_code) {
                 events_.FireGetDefaultQuotaInfo(&answer, result_code);
               }).status;
  if (status == 0) *quota = answer;
  return status;
}

}  // namespace tarn
