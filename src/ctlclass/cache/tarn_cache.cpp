#include "ctlclass/cache/tarn_cache.h"

namespace tarn {

namespace {

constexpr FamilyTables kTables = {TarnCache_Method_Config, {}, {}, TarnCache_Method_StartCleanup};

}  // namespace

TarnCache::TarnCache(const ObjectOptions& options) : ExportedObject(kTables, options) {
  NameCore();
}

void TarnCache::FireError(int32_t code, const char* description) {
  RaiseEvent("Error", TarnCache_Event_Error, event::In(code), event::Message(description));
}

void TarnCache::FireLog(int32_t level, const char16_t* message) {
  RaiseEvent("Log", TarnCache_Event_Log, event::In(level), event::Message(message));
}

void TarnCache::FireReadData(const char16_t* file_id, int64_t file_context, int64_t position, int32_t flags,
                             void* buffer, int32_t bytes_to_read, int32_t* bytes_read, int64_t file_size,
                             int32_t* result_code) {
  RaiseEvent("ReadData", TarnCache_Event_ReadData, event::Text(file_id), event::In(file_context),
             event::Int64(&position), event::In(flags), event::Buffer(buffer), event::In(bytes_to_read),
             event::InOut(bytes_read), event::In(file_size), event::InOut(result_code));
}

void TarnCache::FirePlatformRequest(int32_t request, int32_t count, int64_t* values, int32_t* lengths) {
  RaisePlatformRequest(request, count, values, lengths);
}

}  // namespace tarn
