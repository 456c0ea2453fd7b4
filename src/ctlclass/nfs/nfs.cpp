#include "ctlclass/nfs/nfs.h"

#include "ctlclass/nfs/tables.h"
#include "ctlclass/nfs/utf8_texts.h"
#include "nfs/wire/status.h"

namespace tarn {

using event::Buffer;
using event::Context;
using event::In;
using event::InOut;
using event::Int64;
using event::Message;
using event::Utf8Record;
using event::Utf8Text;

namespace {

const FamilyTables kTables = {NFS_Method_Config, NfsPropertyRows(), NfsMethodRows()};

}  // namespace

NFS::NFS(const ObjectOptions& options) : ExportedObject(kTables, options) {
  NameCore();
}

template <typename... Parameters>
bool NFS::Tell(const char* name, int32_t id, Parameters... parameters) {
  core_.ClearEventError();
  try {
    return RaiseEvent(name, id, std::move(parameters)...) == 0;
  } catch (ETarnConnectError* error) {
    delete error;
  } catch (...) {
  }
  return false;
}

template <typename... Parameters>
uint32_t NFS::Ask(const char* name, int32_t id, Parameters... parameters) {
  int32_t status = 0;
  bool is_answered = Tell(name, id, std::move(parameters)..., InOut(&status));
  return status != 0 || is_answered ? static_cast<uint32_t>(status) : uint32_t{nfs::Status::kServerFault};
}

// The server

void NFS::FireConnected(int32_t connection_id, int32_t code, const char* description) {
  Tell("Connected", NFS_Event_Connected, In(connection_id), In(code), Message(description));
}

void NFS::FireConnectionRequest(const char* address, int32_t port, bool* accept) {
  int32_t answer = *accept;
  Tell("ConnectionRequest", NFS_Event_ConnectionRequest, Message(address), In(port), InOut(&answer));
  *accept = answer != 0;
}

void NFS::FireDisconnected(int32_t connection_id, int32_t code, const char* description) {
  Tell("Disconnected", NFS_Event_Disconnected, In(connection_id), In(code), Message(description));
}

void NFS::FireError(int32_t connection_id, int32_t code, const char* description) {
  RaiseEvent("Error", NFS_Event_Error, In(connection_id), In(code), Message(description));
}

void NFS::FireLog(int32_t connection_id, int32_t level, Text message) {
  Tell("Log", NFS_Event_Log, In(connection_id), In(level), Message(message.c_str()), Message("NFS"));
}

void NFS::FirePlatformRequest(int32_t request, int32_t count, int64_t* values, int32_t* lengths) {
  RaisePlatformRequest(request, count, values, lengths);
}

// Names

uint32_t NFS::FireLookup(int32_t connection_id, Text name, Text path) {
  return Ask("Lookup", NFS_Event_Lookup, In(connection_id), Utf8Text(name), Utf8Text(path));
}

uint32_t NFS::FireMkDir(const Subject& subject) {
  return Ask("MkDir", NFS_Event_MkDir, In(subject.connection_id), Utf8Text(subject.path));
}

uint32_t NFS::FireCreateLink(Subject& subject, Text name, Text target, bool is_hard) {
  return Ask("CreateLink", NFS_Event_CreateLink, In(subject.connection_id), Utf8Text(subject.path),
             Utf8Text(name), Buffer(target.data(), static_cast<int32_t>(target.size())), In(is_hard),
             Context(&subject.context));
}

uint32_t NFS::FireReadLink(const Subject& subject, NfsReadBuffer* buffer) {
  int32_t eof = buffer->eof;
  uint32_t status = Ask("ReadLink", NFS_Event_ReadLink, In(subject.connection_id), Utf8Text(subject.path),
                        In(subject.context), Buffer(buffer->bytes, buffer->size), InOut(&buffer->count),
                        Int64(&buffer->offset), InOut(&eof));
  buffer->eof = eof != 0;
  return status;
}

uint32_t NFS::FireRename(int32_t connection_id, Text old_path, Text new_path) {
  return Ask("Rename", NFS_Event_Rename, In(connection_id), Utf8Text(old_path), Utf8Text(new_path));
}

uint32_t NFS::FireRmDir(const Subject& subject) {
  return Ask("RmDir", NFS_Event_RmDir, In(subject.connection_id), Utf8Text(subject.path));
}

uint32_t NFS::FireUnlink(const Subject& subject) {
  return Ask("Unlink", NFS_Event_Unlink, In(subject.connection_id), Utf8Text(subject.path));
}

uint32_t NFS::FireReadDir(Subject& subject, int64_t cookie) {
  return Ask("ReadDir", NFS_Event_ReadDir, In(subject.connection_id), Context(&subject.context),
             Utf8Text(subject.path), Int64(&cookie));
}

// Attributes

uint32_t NFS::FireAccess(const Subject& subject, uint32_t* access, uint32_t* supported) {
  auto given = static_cast<int32_t>(*access), known = static_cast<int32_t>(*supported);
  uint32_t status = Ask("Access", NFS_Event_Access, In(subject.connection_id), Utf8Text(subject.path),
                        InOut(&given), InOut(&known));
  *access = static_cast<uint32_t>(given);
  *supported = static_cast<uint32_t>(known);
  return status;
}

uint32_t NFS::FireGetAttr(const Subject& subject, NfsFileInfo* info) {
  return Ask("GetAttr", NFS_Event_GetAttr, In(subject.connection_id), Utf8Text(subject.path),
             In(subject.context), Int64(&info->file_id), InOut(&info->mode), Utf8Record(&info->user),
             Utf8Record(&info->group), InOut(&info->link_count), Int64(&info->size),
             Int64(&info->access_time), Int64(&info->modification_time), Int64(&info->creation_time),
             Utf8Record(&info->handle));
}

uint32_t NFS::FireChmod(const Subject& subject, int32_t mode) {
  return Ask("Chmod", NFS_Event_Chmod, In(subject.connection_id), Utf8Text(subject.path), In(subject.context),
             In(mode));
}

uint32_t NFS::FireChown(const Subject& subject, Text user, Text group) {
  return Ask("Chown", NFS_Event_Chown, In(subject.connection_id), Utf8Text(subject.path), In(subject.context),
             Utf8Text(user), Utf8Text(group));
}

uint32_t NFS::FireTruncate(const Subject& subject, int64_t size) {
  return Ask("Truncate", NFS_Event_Truncate, In(subject.connection_id), Utf8Text(subject.path),
             In(subject.context), Int64(&size));
}

uint32_t NFS::FireUTime(const Subject& subject, int64_t access_time, int64_t modification_time) {
  return Ask("UTime", NFS_Event_UTime, In(subject.connection_id), Utf8Text(subject.path), In(subject.context),
             Int64(&access_time), Int64(&modification_time));
}

// Open files

uint32_t NFS::FireOpen(Subject& subject, uint32_t share_access, uint32_t share_deny, uint32_t type) {
  constexpr int32_t kReserved = 0;
  return Ask("Open", NFS_Event_Open, In(subject.connection_id), Utf8Text(subject.path), In(share_access),
             In(share_deny), In(kReserved), In(type), Context(&subject.context));
}

uint32_t NFS::FireClose(Subject& subject) {
  return Ask("Close", NFS_Event_Close, In(subject.connection_id), Utf8Text(subject.path),
             Context(&subject.context));
}

uint32_t NFS::FireRead(const Subject& subject, NfsReadBuffer* buffer) {
  int32_t eof = buffer->eof;
  uint32_t status =
      Ask("Read", NFS_Event_Read, In(subject.connection_id), Utf8Text(subject.path), In(subject.context),
          Buffer(buffer->bytes, buffer->size), InOut(&buffer->count), Int64(&buffer->offset), InOut(&eof));
  buffer->eof = eof != 0;
  return status;
}

uint32_t NFS::FireWrite(const Subject& subject, int64_t offset, ByteView data, int32_t* count,
                        int32_t* stable) {
  return Ask("Write", NFS_Event_Write, In(subject.connection_id), Utf8Text(subject.path), In(subject.context),
             Int64(&offset), Buffer(data.data(), static_cast<int32_t>(data.size())), InOut(count),
             InOut(stable));
}

uint32_t NFS::FireCommit(const Subject& subject, int64_t offset, int32_t count) {
  return Ask("Commit", NFS_Event_Commit, In(subject.connection_id), Utf8Text(subject.path),
             In(subject.context), Int64(&offset), In(count));
}

uint32_t NFS::FireLock(const Subject& subject, uint32_t type, int64_t* offset, int64_t* length, bool test) {
  return Ask("Lock", NFS_Event_Lock, In(subject.connection_id), Utf8Text(subject.path), In(subject.context),
             In(type), Int64(offset), Int64(length), In(test));
}

uint32_t NFS::FireUnlock(const Subject& subject, uint32_t type, int64_t offset, int64_t length) {
  return Ask("Unlock", NFS_Event_Unlock, In(subject.connection_id), Utf8Text(subject.path),
             In(subject.context), In(type), Int64(&offset), Int64(&length));
}

}  // namespace tarn
