/* TarnConnect: file systems of your own, implemented in your program.
 *
 * Four families of functions stand side by side, each for one kind of object:
 *   TARN       a virtual volume; every request of its users becomes an event of yours
 *   FUSE       the same with FUSE-style operations
 *   TarnCache  remote files kept in a local container, changes written back
 *   NFS        an NFS 4.0 server
 *
 *   static int32_t OnEvent(int64_t user_data, int32_t event_id, int32_t count, int64_t* values, int32_t* lengths);
 *
 *   void* volume = TarnConnect_TARN_Create(OnEvent, 0, NULL, 0);
 *   TarnConnect_TARN_Set(volume, TARN_Property_UseQuotas, 0, 1, 0);
 *   int64_t values[] = {(intptr_t)"LogLevel=2", 0};
 *   int32_t lengths[2] = {0};
 *   int error = TarnConnect_TARN_Do(volume, TARN_Method_Config, 1, values, lengths, NULL);
 *   if (error) puts(TarnConnect_TARN_GetLastError(volume));
 *   TarnConnect_TARN_Destroy(volume);
 *
 * Any thread may call any function; errors are kept for each thread. You own the object from Create to Destroy,
 * the library owns every text that it returns: it stays valid until the same thread asks for the same thing again.
 */
#ifndef TARNCONNECT_H
#define TARNCONNECT_H

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

/* Your program's side of an object. `values` has one slot for each of the event's parameters, `lengths` one number.
 * The lists of events below give the parameters in order, in these words:
 *   int, bool, context  the value itself; with "&" the library reads it back afterwards
 *   int64*              the address of the value, also for writing it
 *   text                a terminated text: UTF-8, or UTF-16 with TarnConnect_Utf16Events
 *   text&               a buffer of `lengths` characters for a text; put its length there
 *   buffer              bytes; their number is another parameter or stands in `lengths`
 *   record              a text for TarnConnect_EvtStr
 * Return 0. Anything else is an error: describe it with SetEventErrorAndCode, or it is reported through `Error`.
 * Events come on several threads at once.
 */
typedef int32_t (*TarnConnect_EventCallback)(int64_t user_data, int32_t event_id, int32_t count,
                                             int64_t* values, int32_t* lengths);

// Options of Create.
enum { TarnConnect_Utf16Events = 1 };

// Added to a property's or method's number, it makes the texts of this call UTF-16 instead of UTF-8.
#define TarnConnect_Utf16 10000

/* The functions of a family. Results are 0 for success or an error code, whose text GetLastError has.
 *
 * Create               NULL when memory runs out; `reserved` is NULL
 * CheckIndex           whether a property that is a list has an element of this index
 * Get                  a number, or the address of a text; an int64 goes to `result` instead
 * Set                  a number or the address of a text; the address of the value for an int64
 * Do                   a method with its parameters in `values`, where it also puts what it answers; an int64
 *                      goes to `result`
 * SetEventErrorAndCode for your event handler, on its own thread
 * StaticInit, StaticDestroy  the library calls them itself when it is loaded and unloaded
 */
#define TARNCONNECT_FAMILY(Family)                                                                           \
  int32_t TarnConnect_##Family##_StaticInit(void* module);                                                   \
  int32_t TarnConnect_##Family##_StaticDestroy(void);                                                        \
  void* TarnConnect_##Family##_Create(TarnConnect_EventCallback callback, int64_t user_data, void* reserved, \
                                      int32_t options);                                                      \
  int32_t TarnConnect_##Family##_Destroy(void* object);                                                      \
  int32_t TarnConnect_##Family##_CheckIndex(void* object, int32_t property, int32_t index);                  \
  int64_t TarnConnect_##Family##_Get(void* object, int32_t property, int32_t index, int64_t reserved,        \
                                     int64_t* result);                                                       \
  int32_t TarnConnect_##Family##_Set(void* object, int32_t property, int32_t index, int64_t value,           \
                                     int32_t length);                                                        \
  int32_t TarnConnect_##Family##_Do(void* object, int32_t method, int32_t count, int64_t* values,            \
                                    int32_t* lengths, int64_t* result);                                      \
  const char* TarnConnect_##Family##_GetLastError(void* object);                                             \
  int32_t TarnConnect_##Family##_GetLastErrorCode(void* object);                                             \
  int32_t TarnConnect_##Family##_SetLastErrorAndCode(void* object, int32_t code, const char* text);          \
  const char* TarnConnect_##Family##_GetEventError(void* object);                                            \
  int32_t TarnConnect_##Family##_GetEventErrorCode(void* object);                                            \
  int32_t TarnConnect_##Family##_SetEventErrorAndCode(void* object, int32_t code, const char* text);

TARNCONNECT_FAMILY(TarnCache)
TARNCONNECT_FAMILY(TARN)
TARNCONNECT_FAMILY(FUSE)
TARNCONNECT_FAMILY(NFS)

/* A text parameter that is a record: read it in either encoding, or replace it. Set returns NULL; a text set by
 * reference has to stay until the handler has returned. */
enum { TarnConnect_EvtStr_Get = 0, TarnConnect_EvtStr_SetByReference = 1, TarnConnect_EvtStr_SetByCopy = 2 };
enum { TarnConnect_Narrow = 1, TarnConnect_Wide = 2 };
void* TarnConnect_EvtStr(void* record, int32_t operation, void* value, int32_t encoding);

// A stream that the library handed out. Closing frees it, whatever the result.
enum {
  TarnConnect_Stream_Read = 500,   // buffer, count; int32 result: bytes read
  TarnConnect_Stream_Write = 501,  // buffer, count; int32 result: bytes written
  TarnConnect_Stream_Seek = 502,   // int64* offset, origin (0 begin, 1 current, 2 end) -> int64: position
  TarnConnect_Stream_Flush = 503,
  TarnConnect_Stream_Close = 504,
  TarnConnect_Stream_Can = 505,           // 0 read, 1 write, 2 seek; result: one byte
  TarnConnect_Stream_Length = 506,        // -> int64
  TarnConnect_Stream_SetLength = 507,     // int64* length
  TarnConnect_Stream_LastError = 508,     // result: address of the text
  TarnConnect_Stream_LastErrorCode = 509  // int32 result
};
int32_t TarnConnect_Stream(void* stream, int32_t operation, int64_t* values, void* result);

// TARN: properties, methods, events.
enum {
  TARN_Property_AccessDeniedProcessCount = 1,        // read only, int
  TARN_Property_AccessDeniedProcessAccessMask = 2,   // read only, int
  TARN_Property_AccessDeniedProcessSwitch = 3,       // read only, int
  TARN_Property_AccessDeniedProcessId = 4,           // read only, int
  TARN_Property_AccessDeniedProcessName = 5,         // read only, text
  TARN_Property_AccessGrantedProcessCount = 6,       // read only, int
  TARN_Property_AccessGrantedProcessAccessMask = 7,  // read only, int
  TARN_Property_AccessGrantedProcessSwitch = 8,      // read only, int
  TARN_Property_AccessGrantedProcessId = 9,          // read only, int
  TARN_Property_AccessGrantedProcessName = 10,       // read only, text
  TARN_Property_Active = 11,                         // read only, bool
  TARN_Property_FileCacheMode = 12,                  // int
  TARN_Property_FileSystemName = 13,                 // text
  TARN_Property_FireAllOpenCloseEvents = 14,         // bool
  TARN_Property_CapabilityBit06 = 15,                // bool
  TARN_Property_MaxFileNameLength = 16,              // int
  TARN_Property_MaxFilePathLength = 17,              // int
  TARN_Property_StorageParameter64 = 18,             // int64
  TARN_Property_MetadataCacheEnabled = 19,           // bool
  TARN_Property_MetadataCacheSize = 20,              // int
  TARN_Property_MountingPointCount = 21,             // read only, int
  TARN_Property_MountingPointAuthenticationId = 22,  // read only, int64
  TARN_Property_MountingPointFlags = 23,             // read only, int
  TARN_Property_MountingPointName = 24,              // read only, text
  TARN_Property_NonExistentFilesCacheEnabled = 25,   // bool
  TARN_Property_NonExistentFilesCacheSize = 26,      // int
  TARN_Property_OpenFileCount = 27,                  // read only, int
  TARN_Property_OpenFileFlag = 28,                   // read only, int
  TARN_Property_OpenFileName = 29,                   // read only, text
  TARN_Property_OpenFileValue = 30,                  // read only, int
  TARN_Property_OpenFileSecondName = 31,             // read only, text
  TARN_Property_OpenedFilesSnapshotValue = 32,       // read only, int
  TARN_Property_OpenedFilesSnapshotCount = 33,       // read only, int
  TARN_Property_ProcessRestrictionsEnabled = 34,     // bool
  TARN_Property_CapabilityBit02Disabled = 35,        // bool
  TARN_Property_SerializeEvents = 36,                // int
  TARN_Property_StorageCharacteristics = 37,         // int
  TARN_Property_StorageGUID = 38,                    // text
  TARN_Property_StoragePresent = 39,                 // read only, bool
  TARN_Property_StorageType = 40,                    // int
  TARN_Property_CapabilityBit07 = 41,                // bool
  TARN_Property_CapabilityBit23 = 42,                // bool
  TARN_Property_UseExtendedAttributes = 43,          // bool
  TARN_Property_StorageTimeoutOption = 44,           // bool
  TARN_Property_UseOffload = 45,                     // bool
  TARN_Property_CapabilityBit30 = 46,                // bool
  TARN_Property_UserValue64 = 47,                    // int64
  TARN_Property_UseNamedStreams = 48,                // bool
  TARN_Property_CapabilityBit03 = 49,                // bool
  TARN_Property_UseDirectoryEmptyEvent = 50,         // bool
  TARN_Property_UseQuotas = 51,                      // bool
  TARN_Property_UseFileIds = 52,                     // bool
  TARN_Property_UseHardLinks = 53,                   // bool
  TARN_Property_UseObjectIds = 54,                   // bool
  TARN_Property_UseReparsePoints = 55,               // bool
  TARN_Property_UseShortFileNames = 56,              // bool
  TARN_Property_UseFileSecurity = 57,                // bool
};
// After "->" stands what comes back: in the next slot, an int64 through `result`.
enum {
  TARN_Method_AddDeniedProcess = 2,   // text ProcessName, int ProcessId, bool Switch, int AccessMask
  TARN_Method_AddGrantedProcess = 3,  // text ProcessName, int ProcessId, bool Switch, int AccessMask
  // text MountingPoint, int Flags, int64* AuthenticationId; a folder or "Z:" with flags 0x10000
  TARN_Method_AddMountingPoint = 4,
  TARN_Method_CloseOpenedFilesSnapshot = 5,    // nothing
  TARN_Method_Config = 6,                      // text "Name=value" to set, "Name" to ask -> text
  TARN_Method_CreateOpenedFilesSnapshot = 7,   // nothing
  TARN_Method_CreateStorage = 8,               // nothing
  TARN_Method_DeleteStorage = 9,               // bool ForceUnmount
  TARN_Method_SetStorageSwitch = 10,           // bool Value
  TARN_Method_DispatchDriverRequests = 11,     // nothing
  TARN_Method_PassFileHandle = 12,             // text FileName, int Flags
  TARN_Method_FileMatchesMask = 13,            // text Mask, text FileName, bool CaseSensitive -> bool
  TARN_Method_NotifyFileRange = 14,            // text FileName, int64* First, int64* Second, bool Synchronous
  TARN_Method_GetModuleStatus = 15,            // text ProductGuid, int Module -> int
  TARN_Method_GetCurrentFileName = 16,         // -> text
  TARN_Method_GetHandleCreatorProcessId = 17,  // int64* HandleRef -> int
  TARN_Method_GetHandleCreatorProcessName = 18,  // int64* HandleRef -> text
  TARN_Method_GetHandleCreatorThreadId = 19,     // int64* HandleRef -> int
  TARN_Method_GetHandleCreatorToken = 20,        // int64* HandleRef -> int64
  TARN_Method_GetModuleVersion = 21,             // text ProductGuid, int Module -> int64
  TARN_Method_GetOriginatorProcessId = 22,       // -> int
  TARN_Method_GetOriginatorProcessName = 23,     // -> text
  TARN_Method_GetOriginatorThreadId = 24,        // -> int
  TARN_Method_GetOriginatorToken = 25,           // -> int64
  TARN_Method_Initialize = 26,                   // text ProductGuid, any of your own
  TARN_Method_Install = 27,  // text CabFileName, text ProductGuid, text InstallPath, int Modules, int Flags
  TARN_Method_IsTarnVolume = 28,     // text VolumePath -> bool
  TARN_Method_IsIconInstalled = 29,  // text IconId -> bool
  TARN_Method_MountMedia = 30,       // int Timeout of a request in ms: 0 for none, or 3000 and more
  // text FileName, int Action, text NewFileName, bool Synchronous -> bool
  TARN_Method_NotifyDirectoryChange = 31,
  TARN_Method_InstallIcon = 32,           // text IconPath, text ProductGuid, text IconId
  TARN_Method_SignalStorage = 33,         // -> bool
  TARN_Method_RemoveDeniedProcess = 34,   // text ProcessName, int ProcessId
  TARN_Method_RemoveGrantedProcess = 35,  // text ProcessName, int ProcessId
  // int Index, or -1 and text MountingPoint, int Flags, int64* AuthenticationId
  TARN_Method_RemoveMountingPoint = 36,
  TARN_Method_ResetIcon = 37,     // nothing
  TARN_Method_ResetTimeout = 38,  // int Timeout -> bool
  TARN_Method_RouteToFile = 39,   // int64* FileRef, text FileName, int Flags -> bool
  TARN_Method_SetIcon = 40,       // text IconId
  // text Message, int Timeout, bool ForceAppsClosed, bool Reboot -> bool
  TARN_Method_ShutdownSystem = 41,
  TARN_Method_Uninstall = 42,      // text CabFileName, text ProductGuid, text InstallPath, int Flags
  TARN_Method_UnmountMedia = 43,   // bool ForceUnmount
  TARN_Method_UninstallIcon = 44,  // text ProductGuid, text IconId
};
enum {
  // text FileName, int64* HandleRef, context& FileContext, context& HandleContext, bool& CanBeDeleted,
  // int& ResultCode
  TARN_Event_CanFileBeDeleted = 1,
  // text FileName, int64* HandleRef, context& FileContext, context& HandleContext, int& ResultCode
  TARN_Event_CleanupFile = 2,
  // text DirectoryName, context& FileContext, context EnumerationContext, int& ResultCode
  TARN_Event_CloseDirectoryEnumeration = 3,
  // text FileName, bool PendingDeletion, int64* HandleRef, context& FileContext, context& HandleContext,
  // int& ResultCode
  TARN_Event_CloseFile = 4,
  // text FileName, int64* HandleRef, context& FileContext, context& HandleContext,
  // context EnumerationContext, int& ResultCode
  TARN_Event_CloseHardLinksEnumeration = 5,
  // text FileName, int64* HandleRef, context& FileContext, context& HandleContext,
  // context EnumerationContext, int& ResultCode
  TARN_Event_CloseNamedStreamsEnumeration = 6,
  TARN_Event_CloseQuotasEnumeration = 7,  // context EnumerationContext, int& ResultCode
  // text FileName, int DesiredAccess, int Attributes, int ShareMode, int CreateDisposition,
  // int EffectiveAccess, int64* FileRef, int64* HandleRef, int& OpenFlags, context& FileContext,
  // context& HandleContext, int& ResultCode
  TARN_Event_CreateFile = 8,
  // text FileName, text LinkName, int64* HandleRef, context& FileContext, context& HandleContext,
  // int& ResultCode
  TARN_Event_CreateHardLink = 9,
  TARN_Event_DeleteFile = 10,      // text FileName, context& FileContext, int& ResultCode
  TARN_Event_DeleteObjectId = 11,  // text FileName, int& ResultCode
  // text FileName, buffer, int BufferLength, int64* HandleRef, context& FileContext, context& HandleContext,
  // int& ResultCode
  TARN_Event_DeleteReparsePoint = 12,
  TARN_Event_Ejected = 13,  // int& ResultCode
  // text DirectoryName, text Mask, bool OnDiskEntriesOnly, bool Restart, int RequestedInfo, bool& FileFound,
  // text& FileName, text& ShortFileName, int64* CreationTime, int64* LastAccessTime, int64* LastWriteTime,
  // int64* ChangeTime, int64* Size, int64* AllocationSize, int64* FileId, int64* Attributes,
  // int64* ReparseTag, int& EaSize, int64* HandleRef, context& FileContext, context& HandleContext,
  // context& EnumerationContext, int& ResultCode
  TARN_Event_EnumerateDirectory = 14,
  // text FileName, bool& LinkFound, text& LinkName, int64* ParentId, int64* HandleRef, context& FileContext,
  // context& HandleContext, context& EnumerationContext, int& ResultCode
  TARN_Event_EnumerateHardLinks = 15,
  // text FileName, bool& NamedStreamFound, text& StreamName, int64* StreamSize, int64* StreamAllocationSize,
  // int64* HandleRef, context& FileContext, context& HandleContext, context& EnumerationContext,
  // int& ResultCode
  TARN_Event_EnumerateNamedStreams = 16,
  TARN_Event_Error = 17,  // int ErrorCode, text Description
  // text FileName, context FileContext, int& ResultCode; the whole volume without a name
  TARN_Event_FlushFile = 18,
  // text FileName, int ControlCode, buffer Input, int InputLength, buffer Output, int OutputLength,
  // int& BytesReturned, context FileContext, int& ResultCode, which starts at 1: not known
  TARN_Event_Fsctl = 19,
  // int64* DefaultQuotaThreshold, int64* DefaultQuotaLimit, int64* QuotaControlFlags, int& ResultCode
  TARN_Event_GetDefaultQuotaInfo = 20,
  // text FileName, int RequestedInfo, bool& FileExists, int64* CreationTime, int64* LastAccessTime,
  // int64* LastWriteTime, int64* ChangeTime, int64* Size, int64* AllocationSize, int64* FileId,
  // int64* Attributes, int64* ReparseTag, int& HardLinkCount, text& ShortFileName, text& RealFileName,
  // int& EaSize, int& ResultCode
  TARN_Event_GetFileInfo = 21,
  TARN_Event_GetFileNameByFileId = 22,  // int64* FileId, text& FilePath, int& ResultCode
  // text FileName, int SecurityInformation, buffer SecurityDescriptor, int BufferLength,
  // int& DescriptorLength, int64* HandleRef, context& FileContext, context& HandleContext, int& ResultCode
  TARN_Event_GetFileSecurity = 23,
  // text FileName, int Reserved, buffer ObjectId, int Length, buffer Extended, int ExtendedLength,
  // int& ResultCode
  TARN_Event_GetObjectId = 24,
  // text FileName, buffer, int& BufferLength, int64* HandleRef, context& FileContext, context& HandleContext,
  // int& ResultCode; 234 when it needs more
  TARN_Event_GetReparsePoint = 25,
  TARN_Event_GetVolumeId = 26,     // int& VolumeId, int& ResultCode
  TARN_Event_GetVolumeLabel = 27,  // text& VolumeLabel, int& ResultCode
  TARN_Event_GetVolumeSize = 28,   // int64* TotalSectors, int64* AvailableSectors, int& ResultCode
  // text FileName, int ControlCode, buffer Input, int InputLength, buffer Output, int OutputLength,
  // int& BytesReturned, int& ResultCode, which starts at 1: not known
  TARN_Event_Ioctl = 29,
  // text DirectoryName, bool& IsEmpty, context& FileContext, int& ResultCode
  TARN_Event_IsDirectoryEmpty = 30,
  // text FileName, int64* ByteOffset, int64* Length, int Key, bool ExclusiveLock, bool FailImmediately,
  // int64* HandleRef, context& FileContext, context& HandleContext, int& ResultCode
  TARN_Event_LockFile = 31,
  TARN_Event_Mount = 32,  // int& ResultCode
  // text FileName, int TokenTimeToLive, int64* FileOffset, int64* CopyLength, int64* TransferLength,
  // int& TokenType, buffer TokenId, int64* TokenIdCapacity, int& TokenIdLength, int& OffloadFlags,
  // int64* HandleRef, context& FileContext, context& HandleContext, int& ResultCode
  TARN_Event_OffloadReadFile = 33,
  // text FileName, int64* FileOffset, int64* CopyLength, int64* TransferOffset, int64* TransferLength,
  // int TokenType, buffer TokenId, int64* TokenIdLength, int& OffloadFlags, int64* HandleRef,
  // context& FileContext, context& HandleContext, int& ResultCode
  TARN_Event_OffloadWriteFile = 34,
  // text FileName, int DesiredAccess, int Attributes, int ShareMode, int CreateDisposition,
  // int EffectiveAccess, int64* FileRef, int64* HandleRef, int& OpenFlags, context& FileContext,
  // context& HandleContext, int& ResultCode
  TARN_Event_OpenFile = 35,
  // text FileName, int64* FileOffset, int64* Length, buffer Ranges, int BufferLength, int& BytesReturned,
  // int64* HandleRef, context& FileContext, context& HandleContext, int& ResultCode
  TARN_Event_QueryAllocatedRanges = 36,
  // text FileName, int64* CompressionInfo, int64* HandleRef, context& FileContext, context& HandleContext,
  // int& ResultCode
  TARN_Event_QueryCompressionInfo = 37,
  // text FileName, buffer EaBuffer, int EaBufferLength, bool ReturnSingleEntry, buffer EaList,
  // int EaListLength, int EaIndex, bool RestartScan, int& BytesReturned, int64* HandleRef,
  // context& FileContext, context& HandleContext, int& ResultCode
  TARN_Event_QueryEa = 38,
  // buffer Sid, int SidLength, int Index, bool& QuotaFound, int64* QuotaUsed, int64* QuotaThreshold,
  // int64* QuotaLimit, buffer SidOut, int SidOutLength, context& EnumerationContext, int& ResultCode
  TARN_Event_QueryQuotas = 39,
  // text FileName, int64* Position, buffer, int64* BytesToRead, int64* BytesRead, int64* HandleRef,
  // context& FileContext, context& HandleContext, int& ResultCode
  TARN_Event_ReadFile = 40,
  // text FileName, text NewFileName, int64* HandleRef, context& FileContext, context& HandleContext,
  // int& ResultCode
  TARN_Event_RenameOrMoveFile = 41,
  // text FileName, int64* AllocationSize, int64* HandleRef, context& FileContext, context& HandleContext,
  // int& ResultCode
  TARN_Event_SetAllocationSize = 42,
  // int64* DefaultQuotaThreshold, int64* DefaultQuotaLimit, int64* QuotaControlFlags, int& ResultCode
  TARN_Event_SetDefaultQuotaInfo = 43,
  // text FileName, buffer EaBuffer, int EaBufferLength, int64* HandleRef, context& FileContext,
  // context& HandleContext, int& ResultCode
  TARN_Event_SetEa = 44,
  // text FileName, int64* CreationTime, int64* LastAccessTime, int64* LastWriteTime, int64* ChangeTime,
  // int Attributes, int UpdateOrigin, int64* HandleRef, context& FileContext, context& HandleContext,
  // int& ResultCode; what is 0 stays as it is
  TARN_Event_SetFileAttributes = 45,
  // text FileName, int SecurityInformation, buffer SecurityDescriptor, int DescriptorLength,
  // int64* HandleRef, context& FileContext, context& HandleContext, int& ResultCode
  TARN_Event_SetFileSecurity = 46,
  // text FileName, int64* Size, int64* HandleRef, context& FileContext, context& HandleContext,
  // int& ResultCode
  TARN_Event_SetFileSize = 47,
  // text FileName, int Reserved, buffer ObjectId, int Length, buffer Extended, int ExtendedLength,
  // int& ResultCode
  TARN_Event_SetObjectId = 48,
  // buffer Sid, int SidLength, bool RemoveQuota, bool& QuotaFound, int64* QuotaUsed, int64* QuotaThreshold,
  // int64* QuotaLimit, context& EnumerationContext, int& ResultCode
  TARN_Event_SetQuotas = 49,
  // text FileName, int64* ReparseTag, buffer, int BufferLength, int64* HandleRef, context& FileContext,
  // context& HandleContext, int& ResultCode
  TARN_Event_SetReparsePoint = 50,
  // text FileName, int64* ValidDataLength, int64* HandleRef, context& FileContext, context& HandleContext,
  // int& ResultCode
  TARN_Event_SetValidDataLength = 51,
  TARN_Event_SetVolumeLabel = 52,  // text VolumeLabel, int& ResultCode
  // text FileName, int64* ByteOffset, int64* Length, int Key, int64* HandleRef, context& FileContext,
  // context& HandleContext, int& ResultCode; offset and length are -1 for all locks
  TARN_Event_UnlockFile = 53,
  TARN_Event_Unmount = 54,                  // int& ResultCode
  TARN_Event_WorkerThreadCreation = 55,     // int& ResultCode
  TARN_Event_WorkerThreadTermination = 56,  // nothing
  // text FileName, int64* Position, buffer, int64* BytesToWrite, int64* BytesWritten, int64* HandleRef,
  // context& FileContext, context& HandleContext, int& ResultCode
  TARN_Event_WriteFile = 57,
  // text FileName, int64* ByteOffset, int64* Length, int64* HandleRef, context& FileContext,
  // context& HandleContext, int& ResultCode
  TARN_Event_ZeroizeFileRange = 58,
  TARN_Event_PlatformRequest = 2004,  // int RequestCode, int64 array Values, int array Lengths
};

// FUSE: properties, methods, events.
enum {
  FUSE_Property_AccessDeniedProcessCount = 1,        // read only, int
  FUSE_Property_AccessDeniedProcessAccessMask = 2,   // read only, int
  FUSE_Property_AccessDeniedProcessSwitch = 3,       // read only, int
  FUSE_Property_AccessDeniedProcessId = 4,           // read only, int
  FUSE_Property_AccessDeniedProcessName = 5,         // read only, text
  FUSE_Property_AccessGrantedProcessCount = 6,       // read only, int
  FUSE_Property_AccessGrantedProcessAccessMask = 7,  // read only, int
  FUSE_Property_AccessGrantedProcessSwitch = 8,      // read only, int
  FUSE_Property_AccessGrantedProcessId = 9,          // read only, int
  FUSE_Property_AccessGrantedProcessName = 10,       // read only, text
  FUSE_Property_ProcessRestrictionsEnabled = 11,     // int
  FUSE_Property_SerializeEvents = 12,                // int
  FUSE_Property_StorageCharacteristics = 13,         // int
  FUSE_Property_UserValue64 = 14,                    // int64
};
enum {
  FUSE_Method_AddDeniedProcess = 2,       // text ProcessName, int ProcessId, bool Switch, int AccessMask
  FUSE_Method_AddGrantedProcess = 3,      // the same
  FUSE_Method_Config = 4,                 // text Setting -> text
  FUSE_Method_FileTimeToNanoseconds = 5,  // int64* FileTime -> int, the part below a second
  FUSE_Method_FileTimeToUnixTime = 6,     // int64* FileTime -> int64
  // For the handler of ReadDir: int64* FillerInfo, text Name, int64* Ino, int Mode, int Uid, int Gid, int LinkCount,
  // int64* Size, int64* ATime, int64* MTime, int64* CTime -> int
  FUSE_Method_FillDir = 7,
  FUSE_Method_GetModuleStatus = 8,            // text ProductGuid, int Module (2) -> int
  FUSE_Method_GetModuleVersion = 9,           // text ProductGuid -> int64
  FUSE_Method_GetOriginatorProcessId = 11,    // -> int
  FUSE_Method_GetOriginatorProcessName = 12,  // -> text
  FUSE_Method_GetOriginatorThreadId = 13,     // -> int
  FUSE_Method_GetOriginatorToken = 14,        // -> int64, a file descriptor for you to close
  FUSE_Method_Initialize = 16,                // text ProductGuid; before the first Mount
  FUSE_Method_Install = 17,  // text Cabinet, text ProductGuid, text Path, int Flags, int Modules -> int
  FUSE_Method_Mount = 18,    // text MountingPoint: "X:" or an empty folder
  FUSE_Method_RemoveDeniedProcess = 19,   // text ProcessName, int ProcessId
  FUSE_Method_RemoveGrantedProcess = 20,  // the same
  FUSE_Method_Uninstall = 21,             // text Cabinet, text ProductGuid, text Path, int Flags -> int
  FUSE_Method_UnixTimeToFileTime = 22,    // int64* Seconds, int Nanoseconds -> int64
  FUSE_Method_Unmount = 23,               // nothing
};
// Paths have "/" between their parts. Result is 0 or a negative errno, for Read and Write also the number of bytes;
// times are file times.
enum {
  FUSE_Event_Access = 1,  // text Path, int Mask, int& Result
  FUSE_Event_Chmod = 2,   // text Path, int64* FileHandle, int Mode, int& Result
  FUSE_Event_Chown = 3,   // text Path, int64* FileHandle, int Uid, int Gid, int& Result
  // text PathIn, int64* FileHandleIn, int64* OffsetIn, text PathOut, int64* FileHandleOut, int64* OffsetOut,
  // int64* Size, int Flags, int& Result
  FUSE_Event_CopyFileRange = 4,
  FUSE_Event_Create = 5,   // text Path, int Mode, int64* FileHandle, int& Result
  FUSE_Event_Destroy = 6,  // nothing
  FUSE_Event_Error = 7,    // int ErrorCode, text Description
  // text Path, int64* FileHandle, int Mode, int64* Offset, int64* Length, int& Result
  FUSE_Event_FAllocate = 8,
  FUSE_Event_Flush = 9,   // text Path, int64* FileHandle, int& Result
  FUSE_Event_FSync = 10,  // text Path, int64* FileHandle, int DataSync, int& Result
  // text Path, int64* FileHandle, int64* Ino, int& Mode, int& Uid, int& Gid, int& LinkCount, int64* Size,
  // int64* ATime, int64* MTime, int64* CTime, int& Result
  FUSE_Event_GetAttr = 11,
  FUSE_Event_Init = 12,  // int& Result
  // text Path, int64* FileHandle, int LockType, int64* Start, int64* Length, int Cmd, int64* LockOwner,
  // int& Pid, int& Result
  FUSE_Event_Lock = 13,
  FUSE_Event_MkDir = 14,  // text Path, int Mode, int& Result
  // text Path, int Flags, int& OptionBit0, int& OptionBit1, int& OptionBit3, int64* FileHandle, int& Result
  FUSE_Event_Open = 15,
  FUSE_Event_Read = 16,     // text Path, int64* FileHandle, buffer, int64* Size, int64* Offset, int& Result
  FUSE_Event_ReadDir = 17,  // text Path, int64* FillerInfo, int& Result
  FUSE_Event_Release = 18,  // text Path, int64* FileHandle, int Flags, int& Result
  FUSE_Event_Rename = 19,   // text OldPath, text NewPath, int Flags, int& Result
  FUSE_Event_RmDir = 20,    // text Path, int& Result
  // text Path, int64* BlockSize, int64* TotalBlocks, int64* FreeBlocks, int64* AvailableBlocks,
  // int64* TotalFiles, int64* FreeFiles, int& MaxFilenameLength, int& Result
  FUSE_Event_StatFS = 21,
  FUSE_Event_Truncate = 22,  // text Path, int64* FileHandle, int64* Size, int& Result
  FUSE_Event_Unlink = 23,    // text Path, int& Result
  FUSE_Event_UTime = 24,     // text Path, int64* FileHandle, int64* ATime, int64* MTime, int& Result
  // text Path, int64* FileHandle, int WritePage, int64* Offset, buffer, int64* Size, int& Result
  FUSE_Event_Write = 25,
  FUSE_Event_PlatformRequest = 2004,  // int RequestCode, int64 array Values, int array Lengths
};

// TarnCache: properties, methods, events.
enum {
  TarnCache_Property_Active = 1,                 // read only, bool
  TarnCache_Property_AutoFlush = 2,              // bool
  TarnCache_Property_Location = 3,               // text
  TarnCache_Property_CacheName = 4,              // text
  TarnCache_Property_StorageSizeLimit = 5,       // int
  TarnCache_Property_DataCompression = 6,        // int
  TarnCache_Property_CloseFlushDelay = 7,        // int
  TarnCache_Property_FlushAfterSize = 8,         // int
  TarnCache_Property_FlushAfterTime = 9,         // int
  TarnCache_Property_FlushPolicy = 10,           // int
  TarnCache_Property_HasUnflushedData = 11,      // read only, bool
  TarnCache_Property_FileDataSizeLimit = 12,     // int64
  TarnCache_Property_CacheMode = 13,             // int
  TarnCache_Property_Offline = 14,               // bool
  TarnCache_Property_PurgeDelay = 15,            // int
  TarnCache_Property_PurgeUnusedAfter = 16,      // int
  TarnCache_Property_PurgeOnClose = 17,          // int
  TarnCache_Property_ReadBlockSize = 18,         // int
  TarnCache_Property_ReadingCapabilities = 19,   // int
  TarnCache_Property_ResizingCapabilities = 20,  // int
  TarnCache_Property_SerializationMode = 21,     // int
  TarnCache_Property_StorageSize = 22,           // read only, int64
  TarnCache_Property_StatusFileId = 23,          // read only, text
  TarnCache_Property_StatusOperation = 24,       // read only, int
  TarnCache_Property_CachedDataSize = 25,        // read only, int64
  TarnCache_Property_UnflushedDataSize = 26,     // read only, int64
  TarnCache_Property_UnflushedFileCount = 27,    // read only, int64
  TarnCache_Property_Tag = 28,                   // int64
  TarnCache_Property_WriteBlockSize = 29,        // int
  TarnCache_Property_WritingCapabilities = 30,   // int
};
enum {
  TarnCache_Method_CancelCleanup = 2,
  TarnCache_Method_CheckAndRepair = 3,
  TarnCache_Method_ClearCache = 4,
  TarnCache_Method_CloseCache = 5,
  TarnCache_Method_CloseEnumeration = 6,
  TarnCache_Method_Config = 7,
  TarnCache_Method_DeleteCache = 8,
  TarnCache_Method_EnumerateCachedFiles = 9,
  TarnCache_Method_ChangeFileId = 10,
  TarnCache_Method_CloseFile = 11,
  TarnCache_Method_CloseFileEx = 12,
  TarnCache_Method_DeleteFile = 13,
  TarnCache_Method_FileExists = 14,
  TarnCache_Method_FlushFile = 15,
  TarnCache_Method_GetFilePinned = 16,
  TarnCache_Method_GetFileSize = 17,
  TarnCache_Method_GetFileStatus = 18,
  TarnCache_Method_OpenFile = 19,
  TarnCache_Method_OpenFileEx = 20,
  TarnCache_Method_PurgeFile = 21,
  TarnCache_Method_ReadFile = 22,
  TarnCache_Method_SetFilePinned = 23,
  TarnCache_Method_SetFileSize = 24,
  TarnCache_Method_SetFileSizeEx = 25,
  TarnCache_Method_DeleteFileTag = 26,
  TarnCache_Method_FileTagExists = 27,
  TarnCache_Method_GetFileTag = 28,
  TarnCache_Method_GetFileTagSize = 29,
  TarnCache_Method_SetFileTag = 30,
  TarnCache_Method_TouchFile = 31,
  TarnCache_Method_WriteFile = 32,
  TarnCache_Method_GetNextEnumeratedFile = 33,
  TarnCache_Method_OpenCache = 34,
  TarnCache_Method_RefreshStatistics = 35,
  TarnCache_Method_ResetErrors = 36,
  TarnCache_Method_StartCleanup = 37,
};
enum {
  TarnCache_Event_BeforeFlush = 1,  // text FileId, context FileContext, int64* LastUnloadTime, int& Postpone
  TarnCache_Event_BeforePurge = 2,  // text FileId, context FileContext, int64* LastUnloadTime, int& Postpone
  TarnCache_Event_EndCleanup = 3,   // nothing
  TarnCache_Event_Error = 4,        // int ErrorCode, text Description
  TarnCache_Event_Log = 5,          // int LogLevel, text Message
  TarnCache_Event_Progress = 6,     // int Operation, int64* Done, int64* Total, int& Cancel
  // text FileId, context FileContext, int64* Position, int Flags, buffer, int BytesToRead, int& BytesRead,
  // int64 FileSize, int& ResultCode
  TarnCache_Event_ReadData = 7,
  TarnCache_Event_StartCleanup = 8,  // nothing
  // int64* StorageSize, int64* CachedDataSize, int64* UnflushedDataSize, int UnflushedFileCount,
  // int Operation, text FileId
  TarnCache_Event_Status = 9,
  // text FileId, context FileContext, int64* Position, int Flags, buffer, int BytesToWrite,
  // int& BytesWritten, int64 FileSize, int& ResultCode
  TarnCache_Event_WriteData = 10,
  TarnCache_Event_PlatformRequest = 2004,  // int RequestCode, int64 array Values, int array Lengths
};

// NFS: properties, methods, events.
enum {
  NFS_Property_ConnectionCount = 1,    // read only, int
  NFS_Property_ClientGids = 2,         // read only, text
  NFS_Property_ClientConnected = 3,    // read only, bool
  NFS_Property_ClientCurrentPath = 5,  // read only, text
  NFS_Property_ClientGid = 6,          // read only, int
  NFS_Property_ClientRemotePort = 8,   // read only, int
  NFS_Property_ClientUid = 9,          // read only, int
  NFS_Property_Listening = 10,         // read only, bool
  NFS_Property_LocalHost = 11,         // text
  NFS_Property_LocalPort = 12,         // int
};
enum {
  NFS_Method_Config = 2,
  NFS_Method_CloseConnection = 3,
  NFS_Method_DoEvents = 4,
  NFS_Method_AddDirEntry = 5,
  NFS_Method_Shutdown = 6,
  NFS_Method_StartListening = 7,
  NFS_Method_StopListening = 8,
};
enum {
  NFS_Event_Access = 1,  // int ConnectionId, text Path, int& Access, int& Supported, int& Result
  NFS_Event_Chmod = 2,   // int ConnectionId, text Path, context FileContext, int Mode, int& Result
  // int ConnectionId, text Path, context FileContext, text User, text Group, int& Result
  NFS_Event_Chown = 3,
  NFS_Event_Close = 4,  // int ConnectionId, text Path, context& FileContext, int& Result
  // int ConnectionId, text Path, context FileContext, int64* Offset, int Count, int& Result
  NFS_Event_Commit = 5,
  NFS_Event_Connected = 6,          // int ConnectionId, int StatusCode, text Description
  NFS_Event_ConnectionRequest = 7,  // text Address, int Port, bool& Accept
  // int ConnectionId, text Path, text Name, buffer Target, int HardLink, context& FileContext, int& Result
  NFS_Event_CreateLink = 8,
  NFS_Event_Disconnected = 9,  // int ConnectionId, int StatusCode, text Description
  NFS_Event_Error = 10,        // int ConnectionId, int ErrorCode, text Description
  // int ConnectionId, text Path, context FileContext, int64* FileId, int& Mode, record User, record Group,
  // int& LinkCount, int64* Size, int64* ATime, int64* MTime, int64* CTime, record FileHandle, int& Result
  NFS_Event_GetAttr = 11,
  // int ConnectionId, text Path, context FileContext, int LockType, int64* Offset, int64* Length, bool Test,
  // int& Result
  NFS_Event_Lock = 12,
  NFS_Event_Log = 13,     // int ConnectionId, int LogLevel, text Message, text LogType
  NFS_Event_Lookup = 14,  // int ConnectionId, text Name, text Path, int& Result
  NFS_Event_MkDir = 15,   // int ConnectionId, text Path, int& Result
  // int ConnectionId, text Path, int ShareAccess, int ShareDeny, int Reserved, int OpenType,
  // context& FileContext, int& Result
  NFS_Event_Open = 16,
  // int ConnectionId, text Path, context FileContext, buffer, int& Count, int64* Offset, bool& Eof,
  // int& Result
  NFS_Event_Read = 17,
  NFS_Event_ReadDir = 18,  // int ConnectionId, context& FileContext, text Path, int64* Cookie, int& Result
  // int ConnectionId, text Path, context FileContext, buffer, int& Count, int64* Offset, bool& Eof,
  // int& Result
  NFS_Event_ReadLink = 19,
  NFS_Event_Rename = 20,    // int ConnectionId, text OldPath, text NewPath, int& Result
  NFS_Event_RmDir = 21,     // int ConnectionId, text Path, int& Result
  NFS_Event_Truncate = 22,  // int ConnectionId, text Path, context FileContext, int64* Size, int& Result
  NFS_Event_Unlink = 23,    // int ConnectionId, text Path, int& Result
  // int ConnectionId, text Path, context FileContext, int LockType, int64* Offset, int64* Length,
  // int& Result
  NFS_Event_Unlock = 24,
  // int ConnectionId, text Path, context FileContext, int64* ATime, int64* MTime, int& Result
  NFS_Event_UTime = 25,
  // int ConnectionId, text Path, context FileContext, int64* Offset, buffer, int& Count, int& Stable,
  // int& Result
  NFS_Event_Write = 26,
  NFS_Event_PlatformRequest = 2004,  // int RequestCode, int64 array Values, int array Lengths
};

// Of every family: the version as text, the code page, and narrow text to UTF-16 (text, buffer; answers a count).
enum {
  TarnConnect_Property_Version = 0,
  TarnConnect_Property_CodePage = 8000,
  TarnConnect_Method_ConvertToUnicode = 2003
};

#ifdef __cplusplus
}  // extern "C"

// What an event handler in C++ may throw instead of returning an error: `throw new ETarnConnectError(5);`. The library
// deletes it.
class __attribute__((visibility("default"))) ETarnConnectError {
 public:
  explicit ETarnConnectError(int32_t error_code) : code(error_code) {}
  int32_t code;
};
#endif

#endif
