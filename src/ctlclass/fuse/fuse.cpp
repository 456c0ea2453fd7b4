#include "ctlclass/fuse/fuse.h"

namespace tarn {

namespace {

constexpr FamilyTables kTables = {FUSE_Method_Config, {}, {}};

}  // namespace

FUSE::FUSE(const ObjectOptions& options) : ExportedObject(kTables, options) {
  NameCore();
}

void FUSE::FireError(int32_t code, const char* description) {
  RaiseEvent("Error", FUSE_Event_Error, event::In(code), event::Message(description));
}

void FUSE::FireRead(const char16_t* path, int64_t file_handle, void* buffer, int64_t size, int64_t offset,
                    int32_t* result) {
  RaiseEvent("Read", FUSE_Event_Read, event::Text(path), event::Int64(&file_handle), event::Buffer(buffer),
             event::Int64(&size), event::Int64(&offset), event::InOut(result));
}

void FUSE::FirePlatformRequest(int32_t request, int32_t count, int64_t* values, int32_t* lengths) {
  RaisePlatformRequest(request, count, values, lengths);
}

}  // namespace tarn
