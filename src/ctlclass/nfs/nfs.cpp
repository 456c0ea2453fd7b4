#include "ctlclass/nfs/nfs.h"

namespace tarn {

namespace {

constexpr FamilyTables kTables = {NFS_Method_Config, {}, {}};

}  // namespace

NFS::NFS(const ObjectOptions& options) : ExportedObject(kTables, options) {
  NameCore();
}

void NFS::FireError(int32_t connection_id, int32_t code, const char* description) {
  RaiseEvent("Error", NFS_Event_Error, event::In(connection_id), event::In(code),
             event::Message(description));
}

void NFS::FireLookup(int32_t connection_id, const char16_t* name, const char16_t* path, int32_t* result) {
  RaiseEvent("Lookup", NFS_Event_Lookup, event::In(connection_id), event::Text(name), event::Text(path),
             event::InOut(result));
}

void NFS::FirePlatformRequest(int32_t request, int32_t count, int64_t* values, int32_t* lengths) {
  RaisePlatformRequest(request, count, values, lengths);
}

}  // namespace tarn
