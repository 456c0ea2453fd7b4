#include "ctlclass/tarn/tarn.h"

namespace tarn {

namespace {

constexpr FamilyTables kTables = {TARN_Method_Config, {}, {}};

}  // namespace

Tarn::Tarn(const ObjectOptions& options) : ExportedObject(kTables, options) {
  NameCore();
}

void Tarn::FireError(int32_t code, const char* description) {
  RaiseEvent("Error", TARN_Event_Error, event::In(code), event::Message(description));
}

void Tarn::FireGetVolumeLabel(char16_t* label, int32_t capacity, int32_t* length, int32_t* result_code) {
  RaiseEvent("GetVolumeLabel", TARN_Event_GetVolumeLabel, event::OutText(label, capacity, length),
             event::InOut(result_code));
}

void Tarn::FireReadFile(const char16_t* file_name, int64_t position, void* buffer, int64_t bytes_to_read,
                        int64_t* bytes_read, int64_t handle_ref, int64_t* file_context,
                        int64_t* handle_context, int32_t* result_code) {
  RaiseEvent("ReadFile", TARN_Event_ReadFile, event::Text(file_name), event::Int64(&position),
             event::Buffer(buffer), event::Int64(&bytes_to_read), event::Int64(bytes_read),
             event::Int64(&handle_ref), event::Context(file_context), event::Context(handle_context),
             event::InOut(result_code));
}

void Tarn::FirePlatformRequest(int32_t request, int32_t count, int64_t* values, int32_t* lengths) {
  RaisePlatformRequest(request, count, values, lengths);
}

}  // namespace tarn
