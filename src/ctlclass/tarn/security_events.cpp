// Tarn: the events of security descriptors, extended attributes and quotas.
#include "ctlclass/tarn/tarn.h"

namespace tarn {

using event::Buffer;
using event::Context;
using event::In;
using event::InOut;
using event::Int64;
using event::Text;

void Tarn::FireGetFileSecurity(TarnEventFile* file, int32_t parts, void* buffer, int32_t size,
                               int32_t* length, int32_t* result_code) {
  RaiseEvent("GetFileSecurity", TARN_Event_GetFileSecurity, Text(file->name), In(parts), Buffer(buffer),
             In(size), InOut(length), Int64(&file->handle_ref), Context(&file->file_context),
             Context(&file->handle_context), InOut(result_code));
}

void Tarn::FireSetFileSecurity(TarnEventFile* file, int32_t parts, const void* descriptor, int32_t length,
                               int32_t* result_code) {
  RaiseEvent("SetFileSecurity", TARN_Event_SetFileSecurity, Text(file->name), In(parts), Buffer(descriptor),
             In(length), Int64(&file->handle_ref), Context(&file->file_context),
             Context(&file->handle_context), InOut(result_code));
}

void Tarn::FireSetEa(TarnEventFile* file, const void* eas, int32_t length, int32_t* result_code) {
  RaiseEvent("SetEa", TARN_Event_SetEa, Text(file->name), Buffer(eas), In(length), Int64(&file->handle_ref),
             Context(&file->file_context), Context(&file->handle_context), InOut(result_code));
}

void Tarn::FireQueryEa(TarnEventFile* file, const TarnEaQuery& query, int32_t* returned,
                       int32_t* result_code) {
  RaiseEvent("QueryEa", TARN_Event_QueryEa, Text(file->name), Buffer(query.buffer),
             In(static_cast<int32_t>(query.size)), In(query.single), Buffer(query.list),
             In(static_cast<int32_t>(query.list_size)), In(static_cast<int32_t>(query.index)),
             In(query.restart), InOut(returned), Int64(&file->handle_ref), Context(&file->file_context),
             Context(&file->handle_context), InOut(result_code));
}

void Tarn::FireQueryQuotas(TarnQuotaQuery* query, int64_t* context, int32_t* result_code) {
  const bool is_by_index = query->sid.empty();
  RaiseEvent("QueryQuotas", TARN_Event_QueryQuotas, Buffer(query->sid.data()),
             In(static_cast<int32_t>(query->sid.size())), In(static_cast<int32_t>(query->index)),
             InOut(&query->found), Int64(&query->quota.used), Int64(&query->quota.threshold),
             Int64(&query->quota.limit), Buffer(is_by_index ? query->found_sid : nullptr),
             In(is_by_index ? TarnQuotaQuery::kMostSidBytes : 0), Context(context), InOut(result_code));
}

void Tarn::FireSetQuotas(std::span<const uint8_t> sid, const TarnQuota& quota, int32_t removes,
                         int32_t* found, int64_t* context, int32_t* result_code) {
  TarnQuota q = quota;
  RaiseEvent("SetQuotas", TARN_Event_SetQuotas, Buffer(sid.data()), In(static_cast<int32_t>(sid.size())),
             In(removes), InOut(found), Int64(&q.used), Int64(&q.threshold), Int64(&q.limit),
             Context(context), InOut(result_code));
}

void Tarn::FireCloseQuotasEnumeration(int64_t context, int32_t* result_code) {
  RaiseEvent("CloseQuotasEnumeration", TARN_Event_CloseQuotasEnumeration, In(context), InOut(result_code));
}

void Tarn::FireSetDefaultQuotaInfo(const TarnDefaultQuota& quota, int32_t* result_code) {
  TarnDefaultQuota q = quota;
  int64_t flags = quota.flags;
  RaiseEvent("SetDefaultQuotaInfo", TARN_Event_SetDefaultQuotaInfo, Int64(&q.threshold), Int64(&q.limit),
             Int64(&flags), InOut(result_code));
}

void Tarn::FireGetDefaultQuotaInfo(TarnDefaultQuota* quota, int32_t* result_code) {
  int64_t flags = 0;
  RaiseEvent("GetDefaultQuotaInfo", TARN_Event_GetDefaultQuotaInfo, Int64(&quota->threshold),
             Int64(&quota->limit), Int64(&flags), InOut(result_code));
  quota->flags = static_cast<uint32_t>(flags);
}

}  // namespace tarn
