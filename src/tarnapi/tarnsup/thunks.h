// One function for each type of request: it reads the driver's record, calls the component and writes the answer back.
// The offsets are the driver's. Each returns the request's status.
#pragma once

#include <cstdint>
#include <span>

#include "tarnapi/storage.h"

namespace tarn {

struct TarnRequestType {
  enum : uint16_t {
    kCreate = 0,
    kCleanup = 1,
    kClose = 2,
    kRead = 3,
    kWrite = 4,
    kGetInformation = 5,
    kSetAttributes = 6,
    kSetSize = 7,
    kSetValidDataLength = 8,
    kRename = 9,
    kCanBeDeleted = 10,
    kEnumerateDirectory = 11,
    kEnumerateStreams = 12,
    kEnumerateHardLinks = 13,
    kCreateHardLink = 14,
    kFlush = 15,
    kVolumeSize = 16,
    kVolumeLabel = 17,
    kSetVolumeLabel = 18,
    kFsctl = 19,
    kIoctl = 20,
    kLock = 21,
    kGetSecurity = 22,
    kSetSecurity = 23,
    kNameByFileId = 24,
    kQueryQuotas = 25,
    kSetQuotas = 26,
    kSetDefaultQuota = 27,
    kGetDefaultQuota = 28,
    kSetObjectId = 29,
    kGetObjectId = 30,
    kGetReparsePoint = 31,
    kSetReparsePoint = 32,
    kDeleteReparsePoint = 33,
    kIsDirectoryEmpty = 34,
    kOffloadRead = 35,
    kOffloadWrite = 36,
    kSetEa = 37,
    kQueryEa = 38,
    kAllocatedRanges = 39,
    kCompressionInfo = 40,
    kZeroizeRange = 41,
  };
};

using TarnThunk = int (*)(TarnStorage& storage, uint8_t* record);

// Null for a type that nobody knows.
TarnThunk TarnThunkOf(uint16_t type);

int TarnSupCreateGroup(TarnStorage& storage, uint8_t* record);
int TarnSupCleanupGroup(TarnStorage& storage, uint8_t* record);
int TarnSupCloseGroup(TarnStorage& storage, uint8_t* record);
int TarnSupRead(TarnStorage& storage, uint8_t* record);
int TarnSupWrite(TarnStorage& storage, uint8_t* record);
int TarnSupGetInformation(TarnStorage& storage, uint8_t* record);
int TarnSupSetAttributes(TarnStorage& storage, uint8_t* record);
int TarnSupSetSize(TarnStorage& storage, uint8_t* record);
int TarnSupSetValidDataLength(TarnStorage& storage, uint8_t* record);
int TarnSupGetFileSecurity(TarnStorage& storage, uint8_t* record);
int TarnSupSetFileSecurity(TarnStorage& storage, uint8_t* record);
int TarnSupSetEa(TarnStorage& storage, uint8_t* record);
int TarnSupQueryEa(TarnStorage& storage, uint8_t* record);
int TarnSupQueryQuotas(TarnStorage& storage, uint8_t* record);
int TarnSupSetQuotas(TarnStorage& storage, uint8_t* record);
int TarnSupSetDefaultQuotaInfo(TarnStorage& storage, uint8_t* record);
int TarnSupGetDefaultQuotaInfo(TarnStorage& storage, uint8_t* record);
int TarnSupRename(TarnStorage& storage, uint8_t* record);
int TarnSupCanBeDeleted(TarnStorage& storage, uint8_t* record);
int TarnSupIsDirectoryEmpty(TarnStorage& storage, uint8_t* record);
int TarnSupEnumerateDirectory(TarnStorage& storage, uint8_t* record);
int TarnSupFlush(TarnStorage& storage, uint8_t* record);
int TarnSupVolumeSize(TarnStorage& storage, uint8_t* record);
int TarnSupVolumeLabel(TarnStorage& storage, uint8_t* record);
int TarnSupSetVolumeLabel(TarnStorage& storage, uint8_t* record);
int TarnSupEnumerateStreams(TarnStorage& storage, uint8_t* record);
int TarnSupEnumerateHardLinks(TarnStorage& storage, uint8_t* record);
int TarnSupCreateHardLink(TarnStorage& storage, uint8_t* record);
int TarnSupGetFileNameByFileId(TarnStorage& storage, uint8_t* record);
int TarnSupLockControl(TarnStorage& storage, uint8_t* record);
int TarnSupFsctl(TarnStorage& storage, uint8_t* record);
int TarnSupIoctl(TarnStorage& storage, uint8_t* record);
int TarnSupSetObjectId(TarnStorage& storage, uint8_t* record);
int TarnSupGetObjectId(TarnStorage& storage, uint8_t* record);
int TarnSupGetReparsePoint(TarnStorage& storage, uint8_t* record);
int TarnSupSetReparsePoint(TarnStorage& storage, uint8_t* record);
int TarnSupDeleteReparsePoint(TarnStorage& storage, uint8_t* record);
int TarnSupOffloadReadFile(TarnStorage& storage, uint8_t* record);
int TarnSupOffloadWriteFile(TarnStorage& storage, uint8_t* record);
int TarnSupQueryAllocatedRanges(TarnStorage& storage, uint8_t* record);
int TarnSupQueryCompressionInfo(TarnStorage& storage, uint8_t* record);
int TarnSupZeroizeFileRange(TarnStorage& storage, uint8_t* record);

// Sets all that a descriptor has, for a file that is being made.
int TarnSetWholeSecurity(TarnStorage& storage, TarnHandleRecord& handle, std::span<const uint8_t> descriptor);

// Also for what is still open when the storage goes.
void TarnCleanUpHandle(TarnStorage& storage, TarnHandleRecord& handle);
int TarnCloseHandle(TarnStorage& storage, TarnHandleRecord& handle, bool delete_file);

}  // namespace tarn
