#include "ctlclass/tarn/tarn.h"

#include "ctlclass/tarn/tables.h"

namespace tarn {

using event::Buffer;
using event::Context;
using event::In;
using event::InOut;
using event::Int64;
using event::Message;
using event::Text;

namespace {

const FamilyTables kTables = {TARN_Method_Config, TarnPropertyRows(), TarnMethodRows()};

}  // namespace

Tarn::Tarn(const ObjectOptions& options) : ExportedObject(kTables, options) {
  NameCore();
}

Tarn::~Tarn() {
  core_.Close();  // events may come until it returns
}

// The component

void Tarn::FireError(int32_t code, const char* description) {
  RaiseEvent("Error", TARN_Event_Error, In(code), Message(description));
}

void Tarn::FireMount(int32_t* result_code) {
  RaiseEvent("Mount", TARN_Event_Mount, InOut(result_code));
}

void Tarn::FireUnmount(int32_t* result_code) {
  RaiseEvent("Unmount", TARN_Event_Unmount, InOut(result_code));
}

void Tarn::FireEjected(int32_t* result_code) {
  RaiseEvent("Ejected", TARN_Event_Ejected, InOut(result_code));
}

void Tarn::FireWorkerThreadCreation(int32_t* result_code) {
  RaiseEvent("WorkerThreadCreation", TARN_Event_WorkerThreadCreation, InOut(result_code));
}

void Tarn::FireWorkerThreadTermination() {
  RaiseEvent("WorkerThreadTermination", TARN_Event_WorkerThreadTermination);
}

void Tarn::FirePlatformRequest(int32_t request, int32_t count, int64_t* values, int32_t* lengths) {
  RaisePlatformRequest(request, count, values, lengths);
}

// The volume

void Tarn::FireGetVolumeSize(int64_t* total_sectors, int64_t* available_sectors, int32_t* result_code) {
  RaiseEvent("GetVolumeSize", TARN_Event_GetVolumeSize, Int64(total_sectors), Int64(available_sectors),
             InOut(result_code));
}

void Tarn::FireGetVolumeLabel(TarnEventText* label, int32_t* result_code) {
  RaiseEvent("GetVolumeLabel", TARN_Event_GetVolumeLabel, Out(label), InOut(result_code));
}

void Tarn::FireGetVolumeId(int32_t* id, int32_t* result_code) {
  RaiseEvent("GetVolumeId", TARN_Event_GetVolumeId, InOut(id), InOut(result_code));
}

void Tarn::FireSetVolumeLabel(const char16_t* label, int32_t* result_code) {
  RaiseEvent("SetVolumeLabel", TARN_Event_SetVolumeLabel, Text(label), InOut(result_code));
}

void Tarn::FireFlushFile(const TarnEventFile& file, int32_t* result_code) {
  RaiseEvent("FlushFile", TARN_Event_FlushFile, Text(file.name), In(file.file_context), InOut(result_code));
}

// Files

void Tarn::FireCreateFile(TarnEventFile* file, Open* open, int32_t* result_code) {
  RaiseEvent("CreateFile", TARN_Event_CreateFile, Text(file->name), In(open->desired_access),
             In(open->attributes), In(open->share_mode), In(open->create_disposition),
             In(open->effective_access), Int64(&file->file_ref), Int64(&file->handle_ref),
             InOut(&open->open_flags), Context(&file->file_context), Context(&file->handle_context),
             InOut(result_code));
}

void Tarn::FireOpenFile(TarnEventFile* file, Open* open, int32_t* result_code) {
  RaiseEvent("OpenFile", TARN_Event_OpenFile, Text(file->name), In(open->desired_access),
             In(open->attributes), In(open->share_mode), In(open->create_disposition),
             In(open->effective_access), Int64(&file->file_ref), Int64(&file->handle_ref),
             InOut(&open->open_flags), Context(&file->file_context), Context(&file->handle_context),
             InOut(result_code));
}

void Tarn::FireCleanupFile(TarnEventFile* file, int32_t* result_code) {
  RaiseEvent("CleanupFile", TARN_Event_CleanupFile, Text(file->name), Int64(&file->handle_ref),
             Context(&file->file_context), Context(&file->handle_context), InOut(result_code));
}

void Tarn::FireCloseFile(TarnEventFile* file, int32_t pending_deletion, int32_t* result_code) {
  RaiseEvent("CloseFile", TARN_Event_CloseFile, Text(file->name), In(pending_deletion),
             Int64(&file->handle_ref), Context(&file->file_context), Context(&file->handle_context),
             InOut(result_code));
}

void Tarn::FireDeleteFile(TarnEventFile* file, int32_t* result_code) {
  RaiseEvent("DeleteFile", TARN_Event_DeleteFile, Text(file->name), Context(&file->file_context),
             InOut(result_code));
}

void Tarn::FireReadFile(TarnEventFile* file, int64_t position, void* buffer, int64_t bytes_to_read,
                        int64_t* bytes_read, int32_t* result_code) {
  RaiseEvent("ReadFile", TARN_Event_ReadFile, Text(file->name), Int64(&position), Buffer(buffer),
             Int64(&bytes_to_read), Int64(bytes_read), Int64(&file->handle_ref), Context(&file->file_context),
             Context(&file->handle_context), InOut(result_code));
}

void Tarn::FireWriteFile(TarnEventFile* file, int64_t position, const void* data, int64_t bytes_to_write,
                         int64_t* bytes_written, int32_t* result_code) {
  RaiseEvent("WriteFile", TARN_Event_WriteFile, Text(file->name), Int64(&position), Buffer(data),
             Int64(&bytes_to_write), Int64(bytes_written), Int64(&file->handle_ref),
             Context(&file->file_context), Context(&file->handle_context), InOut(result_code));
}

void Tarn::FireGetFileInfo(const char16_t* name, int32_t requested_info, Information* i,
                           int32_t* result_code) {
  RaiseEvent("GetFileInfo", TARN_Event_GetFileInfo, Text(name), In(requested_info), InOut(&i->exists),
             Int64(&i->times.creation), Int64(&i->times.last_access), Int64(&i->times.last_write),
             Int64(&i->times.change), Int64(&i->size), Int64(&i->allocation_size), Int64(&i->file_id),
             Int64(&i->attributes), Int64(&i->reparse_tag), InOut(&i->hard_link_count), Out(&i->short_name),
             Out(&i->name), InOut(&i->ea_size), InOut(result_code));
}

void Tarn::FireSetFileAttributes(TarnEventFile* file, const Times& times, int64_t attributes,
                                 int32_t update_origin, int32_t* result_code) {
  Times t = times;
  RaiseEvent("SetFileAttributes", TARN_Event_SetFileAttributes, Text(file->name), Int64(&t.creation),
             Int64(&t.last_access), Int64(&t.last_write), Int64(&t.change), In(attributes), In(update_origin),
             Int64(&file->handle_ref), Context(&file->file_context), Context(&file->handle_context),
             InOut(result_code));
}

void Tarn::FireSetAllocationSize(TarnEventFile* file, int64_t size, int32_t* result_code) {
  RaiseEvent("SetAllocationSize", TARN_Event_SetAllocationSize, Text(file->name), Int64(&size),
             Int64(&file->handle_ref), Context(&file->file_context), Context(&file->handle_context),
             InOut(result_code));
}

void Tarn::FireSetFileSize(TarnEventFile* file, int64_t size, int32_t* result_code) {
  RaiseEvent("SetFileSize", TARN_Event_SetFileSize, Text(file->name), Int64(&size), Int64(&file->handle_ref),
             Context(&file->file_context), Context(&file->handle_context), InOut(result_code));
}

void Tarn::FireSetValidDataLength(TarnEventFile* file, int64_t length, int32_t* result_code) {
  RaiseEvent("SetValidDataLength", TARN_Event_SetValidDataLength, Text(file->name), Int64(&length),
             Int64(&file->handle_ref), Context(&file->file_context), Context(&file->handle_context),
             InOut(result_code));
}

void Tarn::FireRenameOrMoveFile(TarnEventFile* file, const char16_t* new_name, bool /*replaces*/,
                                int32_t* result_code) {
  RaiseEvent("RenameOrMoveFile", TARN_Event_RenameOrMoveFile, Text(file->name), Text(new_name),
             Int64(&file->handle_ref), Context(&file->file_context), Context(&file->handle_context),
             InOut(result_code));
}

void Tarn::FireCanFileBeDeleted(TarnEventFile* file, int32_t* can_be_deleted, int32_t* result_code) {
  RaiseEvent("CanFileBeDeleted", TARN_Event_CanFileBeDeleted, Text(file->name), Int64(&file->handle_ref),
             Context(&file->file_context), Context(&file->handle_context), InOut(can_be_deleted),
             InOut(result_code));
}

void Tarn::FireIsDirectoryEmpty(TarnEventFile* directory, int32_t* is_empty, int32_t* result_code) {
  RaiseEvent("IsDirectoryEmpty", TARN_Event_IsDirectoryEmpty, Text(directory->name), InOut(is_empty),
             Context(&directory->file_context), InOut(result_code));
}

void Tarn::FireEnumerateDirectory(TarnEventFile* directory, Enumeration* e, Information* i,
                                  int32_t* result_code) {
  RaiseEvent("EnumerateDirectory", TARN_Event_EnumerateDirectory, Text(directory->name), Text(e->mask),
             In(e->on_disk_only), In(e->restart), In(e->requested_info), InOut(&i->exists), Out(&i->name),
             Out(&i->short_name), Int64(&i->times.creation), Int64(&i->times.last_access),
             Int64(&i->times.last_write), Int64(&i->times.change), Int64(&i->size),
             Int64(&i->allocation_size), Int64(&i->file_id), Int64(&i->attributes), Int64(&i->reparse_tag),
             InOut(&i->ea_size), Int64(&directory->handle_ref), Context(&directory->file_context),
             Context(&directory->handle_context), Context(&e->context), InOut(result_code));
}

void Tarn::FireCloseDirectoryEnumeration(TarnEventFile* directory, int64_t enumeration_context,
                                         int32_t* result_code) {
  RaiseEvent("CloseDirectoryEnumeration", TARN_Event_CloseDirectoryEnumeration, Text(directory->name),
             Context(&directory->file_context), In(enumeration_context), InOut(result_code));
}

}  // namespace tarn
