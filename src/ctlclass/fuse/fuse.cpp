/*
 * Turns file-system operations into named events for the application. The calls arrive through the
 * overrides of FuseEvents, which wrap their arguments and hand them to RaiseEvent with the event's
 * name and number; only the platform request takes another way. Answers come back through
 * pointers: result and the records for attributes, volume sizes and open files are filled in
 * place, so the methods return nothing. 64-bit values travel by address, which is why some methods
 * keep a local variable just for the call. The destructor closes the core before any part of the
 * object goes.
 */
#include "ctlclass/fuse/fuse.h"

#include "ctlclass/fuse/tables.h"

namespace tarn {

using event::Buffer;
using event::In;
using event::InOut;
using event::Int64;
using event::Message;
using event::Text;

namespace {

// Shared by all objects of this class: the constructor hands it to the base, together with the
// method number under which Config is known.
const FamilyTables kTables = {FUSE_Method_Config, FusePropertyRows(), FuseMethodRows()};

}  // namespace

// NameCore has to wait for the body. While the base is being constructed, core_ does not exist yet
// and Core() would not lead to this class.
FUSE::FUSE(const ObjectOptions& options) : ExportedObject(kTables, options) {
  NameCore();
}

// In the body core_ and both bases are still whole, and virtual calls still end in this class.
// Left to the members' destruction, the closing would run when this object is already being taken
// apart.
FUSE::~FUSE() {
  core_.Close();  // events may come until it returns
}

// The component

void FUSE::FireInit(int32_t* result) {
  RaiseEvent("Init", FUSE_Event_Init, InOut(result));
}

void FUSE::FireDestroy() {
  RaiseEvent("Destroy", FUSE_Event_Destroy);
}

// RaiseError leads here too, so errors of the exported object and of the component reach the
// application as the same event.
void FUSE::FireError(int32_t code, const char* description) {
  RaiseEvent("Error", FUSE_Event_Error, In(code), Message(description));
}

void FUSE::FirePlatformRequest(int32_t request, int32_t count, int64_t* values, int32_t* lengths) {
  // The arrays go on as they came, without the wrappers that the other events use.
  RaisePlatformRequest(request, count, values, lengths);
}

// Names. The events have room for a file's handle, but these operations know the file by its path alone.

void FUSE::FireAccess(Path path, int32_t mask, int32_t* result) {
  RaiseEvent("Access", FUSE_Event_Access, Text(path), In(mask), InOut(result));
}

void FUSE::FireChmod(Path path, int32_t mode, int32_t* result) {
  // Int64 needs an address, so the unused handle is a local variable. It goes out as 0, and a
  // value written to it ends with the call.
  int64_t file_handle = 0;
  RaiseEvent("Chmod", FUSE_Event_Chmod, Text(path), Int64(&file_handle), In(mode), InOut(result));
}

void FUSE::FireChown(Path path, int32_t user, int32_t group, int32_t* result) {
  int64_t file_handle = 0;
  RaiseEvent("Chown", FUSE_Event_Chown, Text(path), Int64(&file_handle), In(user), In(group), InOut(result));
}

void FUSE::FireGetAttr(Path path, FuseStat* stat, int32_t* result) {
  int64_t file_handle = 0;
  // The wrappers point into the caller's record, so stat must not be null and its fields should
  // hold sensible values beforehand: one that the application leaves alone keeps what it had. The
  // order of the arguments is the order in which the event lays them out.
  RaiseEvent("GetAttr", FUSE_Event_GetAttr, Text(path), Int64(&file_handle), Int64(&stat->inode),
             InOut(&stat->mode), InOut(&stat->user), InOut(&stat->group), InOut(&stat->link_count),
             Int64(&stat->size), Int64(&stat->access_time), Int64(&stat->modification_time),
             Int64(&stat->change_time), InOut(result));
}

void FUSE::FireMkDir(Path path, int32_t mode, int32_t* result) {
  RaiseEvent("MkDir", FUSE_Event_MkDir, Text(path), In(mode), InOut(result));
}

void FUSE::FireReadDir(Path path, int64_t filler_info, int32_t* result) {
  RaiseEvent("ReadDir", FUSE_Event_ReadDir, Text(path), Int64(&filler_info), InOut(result));
}

void FUSE::FireRename(Path old_path, Path new_path, int32_t flags, int32_t* result) {
  RaiseEvent("Rename", FUSE_Event_Rename, Text(old_path), Text(new_path), In(flags), InOut(result));
}

void FUSE::FireRmDir(Path path, int32_t* result) {
  RaiseEvent("RmDir", FUSE_Event_RmDir, Text(path), InOut(result));
}

void FUSE::FireStatFS(Path path, FuseVolumeSize* size, int32_t* result) {
  // Filled in place like the attributes in GetAttr: size must point to a record, and untouched
  // fields keep the caller's values.
  RaiseEvent("StatFS", FUSE_Event_StatFS, Text(path), Int64(&size->block_size), Int64(&size->total_blocks),
             Int64(&size->free_blocks), Int64(&size->available_blocks), Int64(&size->total_files),
             Int64(&size->free_files), InOut(&size->max_filename_length), InOut(result));
}

void FUSE::FireUnlink(Path path, int32_t* result) {
  RaiseEvent("Unlink", FUSE_Event_Unlink, Text(path), InOut(result));
}

void FUSE::FireUTime(Path path, int64_t access_time, int64_t modification_time, int32_t* result) {
  int64_t file_handle = 0;
  // The times are this method's own copies, so their addresses can go out without exposing the
  // caller's variables.
  RaiseEvent("UTime", FUSE_Event_UTime, Text(path), Int64(&file_handle), Int64(&access_time),
             Int64(&modification_time), InOut(result));
}

// Open files

void FUSE::FireCreate(Path path, int32_t mode, FuseFile* file, int32_t* result) {
  // The handle that the application chooses is stored straight into the caller's record, from
  // which Release later takes it.
  RaiseEvent("Create", FUSE_Event_Create, Text(path), In(mode), Int64(&file->handle), InOut(result));
}

void FUSE::FireOpen(Path path, FuseFile* file, int32_t* result) {
  // The open flags only go in. The three option bits and the handle go both ways and change the
  // caller's record.
  RaiseEvent("Open", FUSE_Event_Open, Text(path), In(file->open_flags), InOut(&file->option_bit0),
             InOut(&file->option_bit1), InOut(&file->option_bit3), Int64(&file->handle), InOut(result));
}

void FUSE::FireRelease(Path path, const FuseFile& file, int32_t* result) {
  // The record is const here. The copy gives Int64 an address, and the caller's handle stays as it
  // is whatever happens to the copy.
  int64_t file_handle = file.handle;
  RaiseEvent("Release", FUSE_Event_Release, Text(path), Int64(&file_handle), In(file.open_flags),
             InOut(result));
}

void FUSE::FireFlush(Path path, int64_t file_handle, int32_t* result) {
  RaiseEvent("Flush", FUSE_Event_Flush, Text(path), Int64(&file_handle), InOut(result));
}

void FUSE::FireFSync(Path path, int64_t file_handle, int32_t data_sync, int32_t* result) {
  RaiseEvent("FSync", FUSE_Event_FSync, Text(path), Int64(&file_handle), In(data_sync), InOut(result));
}

void FUSE::FireRead(Path path, int64_t file_handle, void* buffer, int64_t size, int64_t offset,
                    int32_t* result) {
  // Buffer, size, offset: Write has them in another order, with the offset before the buffer.
  // Swapping size and offset would still compile, as both are 64-bit.
  RaiseEvent("Read", FUSE_Event_Read, Text(path), Int64(&file_handle), Buffer(buffer), Int64(&size),
             Int64(&offset), InOut(result));
}

void FUSE::FireWrite(Path path, int64_t file_handle, const void* buffer, int64_t size, int64_t offset,
                     int32_t* result) {
  // The event has a place for this number, but FireWrite has no such parameter, so each write goes
  // out with 0.
  constexpr int32_t kWritePage = 0;
  RaiseEvent("Write", FUSE_Event_Write, Text(path), Int64(&file_handle), In(kWritePage), Int64(&offset),
             Buffer(buffer), Int64(&size), InOut(result));
}

void FUSE::FireTruncate(Path path, int64_t file_handle, int64_t size, int32_t* result) {
  RaiseEvent("Truncate", FUSE_Event_Truncate, Text(path), Int64(&file_handle), Int64(&size), InOut(result));
}

void FUSE::FireFAllocate(Path path, int64_t file_handle, int32_t mode, int64_t offset, int64_t length,
                         int32_t* result) {
  RaiseEvent("FAllocate", FUSE_Event_FAllocate, Text(path), Int64(&file_handle), In(mode), Int64(&offset),
             Int64(&length), InOut(result));
}

void FUSE::FireLock(Path path, int64_t file_handle, const FuseLock& lock, int32_t* result) {
  // The lock is const, so its range is copied to get addresses. FuseLock's owner and process are
  // not passed on: the event gets 0 for both, and what is written there is dropped.
  int64_t start = lock.start, length = lock.length, lock_owner = 0;
  int32_t process_id = 0;
  RaiseEvent("Lock", FUSE_Event_Lock, Text(path), Int64(&file_handle), In(lock.type), Int64(&start),
             Int64(&length), In(lock.command), Int64(&lock_owner), InOut(&process_id), InOut(result));
}

void FUSE::FireCopyFileRange(Path path_in, int64_t handle_in, int64_t offset_in, Path path_out,
                             int64_t handle_out, int64_t offset_out, int64_t size, int32_t flags,
                             int32_t* result) {
  // Each side is a group of path, handle and offset, source first. The size and flags that follow
  // hold for both.
  RaiseEvent("CopyFileRange", FUSE_Event_CopyFileRange, Text(path_in), Int64(&handle_in), Int64(&offset_in),
             Text(path_out), Int64(&handle_out), Int64(&offset_out), Int64(&size), In(flags), InOut(result));
}

}  // namespace tarn
