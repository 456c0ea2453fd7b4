// Tarn: the events of features that a volume may leave out.
#include "ctlclass/tarn/tarn.h"

namespace tarn {

using event::Buffer;
using event::Context;
using event::In;
using event::InOut;
using event::Int64;
using event::Text;

void Tarn::FireEnumerateNamedStreams(TarnEventFile* file, Stream* stream, int64_t* context,
                                     int32_t* result_code) {
  RaiseEvent("EnumerateNamedStreams", TARN_Event_EnumerateNamedStreams, Text(file->name),
             InOut(&stream->found), Out(&stream->name), Int64(&stream->size), Int64(&stream->allocation_size),
             Int64(&file->handle_ref), Context(&file->file_context), Context(&file->handle_context),
             Context(context), InOut(result_code));
}

void Tarn::FireCloseNamedStreamsEnumeration(TarnEventFile* file, int64_t context, int32_t* result_code) {
  RaiseEvent("CloseNamedStreamsEnumeration", TARN_Event_CloseNamedStreamsEnumeration, Text(file->name),
             Int64(&file->handle_ref), Context(&file->file_context), Context(&file->handle_context),
             In(context), InOut(result_code));
}

void Tarn::FireEnumerateHardLinks(TarnEventFile* file, Link* link, int64_t* context, int32_t* result_code) {
  RaiseEvent("EnumerateHardLinks", TARN_Event_EnumerateHardLinks, Text(file->name), InOut(&link->found),
             OutWhole(&link->name), Int64(&link->parent_id), Int64(&file->handle_ref),
             Context(&file->file_context), Context(&file->handle_context), Context(context),
             InOut(result_code));
}

void Tarn::FireCloseHardLinksEnumeration(TarnEventFile* file, int64_t context, int32_t* result_code) {
  RaiseEvent("CloseHardLinksEnumeration", TARN_Event_CloseHardLinksEnumeration, Text(file->name),
             Int64(&file->handle_ref), Context(&file->file_context), Context(&file->handle_context),
             In(context), InOut(result_code));
}

void Tarn::FireCreateHardLink(TarnEventFile* file, const char16_t* link_name, int32_t* result_code) {
  RaiseEvent("CreateHardLink", TARN_Event_CreateHardLink, Text(file->name), Text(link_name),
             Int64(&file->handle_ref), Context(&file->file_context), Context(&file->handle_context),
             InOut(result_code));
}

void Tarn::FireGetFileNameByFileId(int64_t file_id, TarnEventText* path, int32_t* result_code) {
  RaiseEvent("GetFileNameByFileId", TARN_Event_GetFileNameByFileId, Int64(&file_id), OutWhole(path),
             InOut(result_code));
}

void Tarn::FireLockFile(TarnEventFile* file, const Lock& lock, int32_t* result_code) {
  Lock l = lock;
  RaiseEvent("LockFile", TARN_Event_LockFile, Text(file->name), Int64(&l.offset), Int64(&l.length), In(l.key),
             In(l.is_exclusive), In(l.fails_immediately), Int64(&file->handle_ref),
             Context(&file->file_context), Context(&file->handle_context), InOut(result_code));
}

void Tarn::FireUnlockFile(TarnEventFile* file, const Lock& lock, int32_t* result_code) {
  Lock l = lock;
  RaiseEvent("UnlockFile", TARN_Event_UnlockFile, Text(file->name), Int64(&l.offset), Int64(&l.length),
             In(l.key), Int64(&file->handle_ref), Context(&file->file_context),
             Context(&file->handle_context), InOut(result_code));
}

void Tarn::FireFsctl(const TarnEventFile& file, Control* control, int32_t* result_code) {
  RaiseEvent("Fsctl", TARN_Event_Fsctl, Text(file.name), In(control->code), Buffer(control->input),
             In(control->input_length), Buffer(control->output), In(control->output_length),
             InOut(&control->bytes_returned), In(file.file_context), InOut(result_code));
}

void Tarn::FireIoctl(const char16_t* name, Control* control, int32_t* result_code) {
  RaiseEvent("Ioctl", TARN_Event_Ioctl, Text(name), In(control->code), Buffer(control->input),
             In(control->input_length), Buffer(control->output), In(control->output_length),
             InOut(&control->bytes_returned), InOut(result_code));
}

constexpr int64_t kObjectIdLength = 8;

void Tarn::FireSetObjectId(void* id, void* extended, int32_t* result_code) {
  RaiseEvent("SetObjectId", TARN_Event_SetObjectId, Text(u""), In(0), Buffer(id), In(kObjectIdLength),
             Buffer(extended), In(kObjectIdLength), InOut(result_code));
}

void Tarn::FireGetObjectId(void* id, void* extended, int32_t* result_code) {
  RaiseEvent("GetObjectId", TARN_Event_GetObjectId, Text(u""), In(0), Buffer(id), In(kObjectIdLength),
             Buffer(extended), In(kObjectIdLength), InOut(result_code));
}

void Tarn::FireDeleteObjectId(int32_t* result_code) {
  RaiseEvent("DeleteObjectId", TARN_Event_DeleteObjectId, Text(u""), InOut(result_code));
}

void Tarn::FireGetReparsePoint(TarnEventFile* file, void* buffer, int32_t* length, int32_t* result_code) {
  RaiseEvent("GetReparsePoint", TARN_Event_GetReparsePoint, Text(file->name), Buffer(buffer), InOut(length),
             Int64(&file->handle_ref), Context(&file->file_context), Context(&file->handle_context),
             InOut(result_code));
}

void Tarn::FireSetReparsePoint(TarnEventFile* file, int64_t tag, const void* data, int32_t length,
                               int32_t* result_code) {
  RaiseEvent("SetReparsePoint", TARN_Event_SetReparsePoint, Text(file->name), Int64(&tag), Buffer(data),
             In(length), Int64(&file->handle_ref), Context(&file->file_context),
             Context(&file->handle_context), InOut(result_code));
}

void Tarn::FireDeleteReparsePoint(TarnEventFile* file, const void* data, int32_t length,
                                  int32_t* result_code) {
  RaiseEvent("DeleteReparsePoint", TARN_Event_DeleteReparsePoint, Text(file->name), Buffer(data), In(length),
             Int64(&file->handle_ref), Context(&file->file_context), Context(&file->handle_context),
             InOut(result_code));
}

void Tarn::FireOffloadReadFile(TarnEventFile* file, Offload* o, int32_t* result_code) {
  RaiseEvent("OffloadReadFile", TARN_Event_OffloadReadFile, Text(file->name), In(o->time_to_live),
             Int64(&o->file_offset), Int64(&o->copy_length), Int64(&o->transfer_length),
             InOut(&o->token_type), Buffer(o->token_id), Int64(&o->token_id_capacity),
             InOut(&o->token_id_length), InOut(&o->flags), Int64(&file->handle_ref),
             Context(&file->file_context), Context(&file->handle_context), InOut(result_code));
}

void Tarn::FireOffloadWriteFile(TarnEventFile* file, Offload* o, int32_t* result_code) {
  int64_t token_id_length = o->token_id_length;
  RaiseEvent("OffloadWriteFile", TARN_Event_OffloadWriteFile, Text(file->name), Int64(&o->file_offset),
             Int64(&o->copy_length), Int64(&o->transfer_offset), Int64(&o->transfer_length),
             In(o->token_type), Buffer(o->token_id), Int64(&token_id_length), InOut(&o->flags),
             Int64(&file->handle_ref), Context(&file->file_context), Context(&file->handle_context),
             InOut(result_code));
}

void Tarn::FireQueryAllocatedRanges(TarnEventFile* file, int64_t offset, int64_t length, Control* ranges,
                                    int32_t* result_code) {
  RaiseEvent("QueryAllocatedRanges", TARN_Event_QueryAllocatedRanges, Text(file->name), Int64(&offset),
             Int64(&length), Buffer(ranges->output), In(ranges->output_length),
             InOut(&ranges->bytes_returned), Int64(&file->handle_ref), Context(&file->file_context),
             Context(&file->handle_context), InOut(result_code));
}

void Tarn::FireQueryCompressionInfo(TarnEventFile* file, int64_t* information, int32_t* result_code) {
  RaiseEvent("QueryCompressionInfo", TARN_Event_QueryCompressionInfo, Text(file->name), Int64(information),
             Int64(&file->handle_ref), Context(&file->file_context), Context(&file->handle_context),
             InOut(result_code));
}

void Tarn::FireZeroizeFileRange(TarnEventFile* file, int64_t offset, int64_t length, int32_t* result_code) {
  RaiseEvent("ZeroizeFileRange", TARN_Event_ZeroizeFileRange, Text(file->name), Int64(&offset),
             Int64(&length), Int64(&file->handle_ref), Context(&file->file_context),
             Context(&file->handle_context), InOut(result_code));
}

}  // namespace tarn
