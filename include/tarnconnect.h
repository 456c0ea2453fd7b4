/* TarnConnect: file systems of your own, implemented in your program. This is a whole one, with a single file:
 *
 *    #include <stdio.h>
 *    #include <string.h>
 *    #include <tarnconnect.h>
 *
 *    static const char text[] = "Hello from a program.\n";
 *
 *    static int32_t OnEvent(int64_t user_data, int32_t event_id, int32_t count, int64_t* values,
 *                           int32_t* lengths) {
 *      switch (event_id) {
 *        case TARN_Event_GetFileInfo: {
 *          const char* name = (const char*)values[TARN_GetFileInfo_FileName];
 *          int is_root = strcmp(name, "\\") == 0, is_hello = strcmp(name, "\\hello.txt") == 0;
 *          values[TARN_GetFileInfo_FileExists] = is_root || is_hello;
 *          *(int64_t*)values[TARN_GetFileInfo_Attributes] = is_root ? TARN_Attribute_Folder : TARN_Attribute_ReadOnly;
 *          *(int64_t*)values[TARN_GetFileInfo_Size] = is_hello ? strlen(text) : 0;
 *          return 0;
 *        }
 *        case TARN_Event_EnumerateDirectory:  // one entry at a time; the context counts them
 *          if (values[TARN_EnumerateDirectory_Restart]) values[TARN_EnumerateDirectory_EnumerationContext] = 0;
 *          if (values[TARN_EnumerateDirectory_EnumerationContext]++ > 0) return 0;  // that was all
 *          values[TARN_EnumerateDirectory_FileFound] = 1;
 *          strcpy((char*)values[TARN_EnumerateDirectory_FileName], "hello.txt");
 *          lengths[TARN_EnumerateDirectory_FileName] = strlen("hello.txt");
 *          *(int64_t*)values[TARN_EnumerateDirectory_Attributes] = TARN_Attribute_ReadOnly;
 *          *(int64_t*)values[TARN_EnumerateDirectory_Size] = strlen(text);
 *          return 0;
 *        case TARN_Event_ReadFile: {
 *          int64_t position = *(int64_t*)values[TARN_ReadFile_Position];
 *          int64_t size = *(int64_t*)values[TARN_ReadFile_BytesToRead], rest = strlen(text) - position;
 *          if (rest < 0) rest = 0;
 *          if (size > rest) size = rest;
 *          memcpy((void*)values[TARN_ReadFile_Buffer], text + position, size);
 *          *(int64_t*)values[TARN_ReadFile_BytesRead] = size;
 *          return 0;
 *        }
 *        case TARN_Event_Mount:
 *        case TARN_Event_Unmount:
 *        case TARN_Event_WorkerThreadCreation:
 *        case TARN_Event_GetVolumeSize:
 *        case TARN_Event_GetVolumeLabel:
 *        case TARN_Event_GetVolumeId:
 *        case TARN_Event_OpenFile:
 *        case TARN_Event_CleanupFile:
 *        case TARN_Event_CloseFile:
 *        case TARN_Event_CloseDirectoryEnumeration:
 *          return 0;  // may be left out
 *        default:  // what would change the volume; the result is always the last
 *          if (count > 0) values[count - 1] = TarnConnect_Error_WriteProtected;
 *          return 0;
 *      }
 *    }
 *
 *    static int Do(void* volume, int32_t method, int32_t count, int64_t first, int64_t second) {
 *      int64_t values[4] = {first, second, 0, 0};
 *      int32_t lengths[4] = {0};
 *      int error = TarnConnect_TARN_Do(volume, method, count, values, lengths, NULL);
 *      if (error) fprintf(stderr, "%s (%d)\n", TarnConnect_TARN_GetLastError(volume), error);
 *      return error;
 *    }
 *
 *    int main(int argc, char** argv) {  // with the path of an empty folder
 *      if (argc != 2) return 2;
 *      void* volume = TarnConnect_TARN_Create(OnEvent, 0, NULL, 0);
 *      int error = Do(volume, TARN_Method_Initialize, 1, (intptr_t)"{6F1D2C3B-0A59-4E78-9B46-D7C8E5F4A312}", 0);
 *      if (!error) error = Do(volume, TARN_Method_CreateStorage, 0, 0, 0);
 *      if (!error) error = Do(volume, TARN_Method_MountMedia, 1, 0, 0);
 *      if (!error) error = Do(volume, TARN_Method_AddMountingPoint, 3, (intptr_t)argv[1], 0);
 *      if (!error) {
 *        printf("hello.txt is in %s until you press Enter.\n", argv[1]);
 *        getchar();
 *      }
 *      TarnConnect_TARN_Destroy(volume);  // unmounts
 *      return error != 0;
 *    }
 *
 * Four families of functions stand side by side, each for one kind of object:
 *   TARN       a virtual volume; every request of its users becomes an event of yours
 *   FUSE       the same with FUSE-style operations
 *   TarnCache  remote files kept in a local container, changes written back
 *   NFS        an NFS 4.0 server
 *
 * Any thread may call any function. You own the object from Create to Destroy, and have to call Destroy: it ends the
 * volume. Events come until it returns; but when you call it in one of the object's own events it returns at once,
 * and Unmount (in FUSE: Destroy) is the last event, or Ejected. A child after fork() has none of the library's threads:
 * only the parent goes on with the objects. The library's threads block signals, so that yours get them; a program that a
 * handler starts with posix_spawn() or system() begins with them blocked, unless you say otherwise.
 *
 * The library owns every text that it returns. It stays valid until the same thread asks for the same property or method
 * again, that of GetLastError until the thread's next failure. Destroy frees them all, and the thread's end its own.
 *
 * From other languages: each name below that has a number stands in a line of its own as `Name = number`, so that a few
 * lines read them all, in Python: re.findall(r"(\w+) = (-?\d\w*)", header). Functions take and return C's int32_t,
 * int64_t and pointers, the callback too.
 */
#ifndef TARNCONNECT_H
#define TARNCONNECT_H

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

/* Your program's side of an object. `values` has one slot for each of the event's parameters, `lengths` one number.
 * Each event below names its slots, as in values[TARN_ReadFile_Buffer], and says what they hold; `user_data` is what
 * Create was given.
 *   int, bool   the value itself
 *   int64*      the address of the value: *(int64_t*)values[TARN_ReadFile_Position]
 *   text        the address of a terminated text: UTF-8, or UTF-16 with TarnConnect_Utf16Events
 *   buffer      the address of bytes; their number is another parameter or stands in `lengths`
 *   context     a number of yours: what you put there comes back with the next event about the same thing, first 0
 *   record      a text for TarnConnect_EvtStr
 *   ->          for your answer, in the same place: the value, or what lies at the address. A text has room for as
 *               many bytes as `lengths` says (characters in UTF-16): write it there and put its length into `lengths`
 *
 * Events come on several threads at once. Return 0 and put the outcome into the last slot, ResultCode or Result, which
 * begins as 0: done. So an event that you don't know needs an error there, TarnConnect_Error_NotSupported, or programs
 * believe that their file was renamed. But leave those alone that are marked "may be left out": after an error from
 * GetVolumeSize or StatFS nothing is mounted, after one from OpenFile nothing is opened.
 *
 * Anything but 0 that you return is an error too: describe it with SetEventErrorAndCode, or it is also reported through
 * the event `Error`. An exception of another language comes back as any number, often as the 0 for "done": catch
 * everything in the callback.
 */
typedef int32_t (*TarnConnect_EventCallback)(int64_t user_data, int32_t event_id, int32_t count,
                                             int64_t* values, int32_t* lengths);

/* Errors that your answers make of a program's call, with the errno that it gets; NFS has its own. A negative errno does
 * as well: -ENOSPC. A positive errno is another error's number. Whatever is not in this list becomes EIO. */
enum {
  TarnConnect_Error_InvalidFunction = 1,      // EOPNOTSUPP
  TarnConnect_Error_FileNotFound = 2,         // ENOENT
  TarnConnect_Error_PathNotFound = 3,         // ENOENT
  TarnConnect_Error_AccessDenied = 5,         // EACCES
  TarnConnect_Error_NotEnoughMemory = 8,      // ENOMEM
  TarnConnect_Error_WriteProtected = 19,      // EROFS
  TarnConnect_Error_SharingViolation = 32,    // EBUSY
  TarnConnect_Error_LockViolation = 33,       // EAGAIN
  TarnConnect_Error_NotSupported = 50,        // EOPNOTSUPP
  TarnConnect_Error_InvalidParameter = 87,    // EINVAL
  TarnConnect_Error_DiskFull = 112,           // ENOSPC
  TarnConnect_Error_InvalidName = 123,        // EINVAL
  TarnConnect_Error_DirectoryNotEmpty = 145,  // ENOTEMPTY
  TarnConnect_Error_Busy = 170,               // EBUSY
  TarnConnect_Error_AlreadyExists = 183,      // EEXIST
  TarnConnect_Error_NameTooLong = 206,        // ENAMETOOLONG
  TarnConnect_Error_NotADirectory = 267,      // ENOTDIR
  TarnConnect_Error_IoDevice = 1117,          // EIO
  TarnConnect_Error_PrivilegeNotHeld = 1314,  // EPERM
  TarnConnect_Error_Timeout = 1460,           // ETIMEDOUT
  // Not for programs:
  TarnConnect_Error_MoreData = 234,     // your answer needs more room than there is: you are asked again
  TarnConnect_Error_FileInvalid = 1006  // the open file is gone: you are asked what is there now
};

// What functions answer when they fail, beside the above; GetLastError has a text for each.
enum {
  TarnConnect_Error_Unknown = -1,       // no such setting, or no place for the answer
  TarnConnect_Error_NotReady = 21,      // too early: Initialize comes first
  TarnConnect_Error_OutOfMemory = 200,  // also a function without its object
  TarnConnect_Error_NoSuchElement = 280,
  TarnConnect_Error_NoText = 434,        // a text that is not what the code page says
  TarnConnect_Error_NotInstalled = 588,  // products are installed on this machine, and yours is none of them
  TarnConnect_Error_NotActive = 614,     // too early: there is no storage, or it isn't mounted
  TarnConnect_Error_StillActive = 1230,  // too late: there is a storage, or it is mounted
  TarnConnect_Error_BadTimeout = 1292,   // between 0 and 3000 ms
  TarnConnect_Error_OutOfTurn = 5023     // a second CreateStorage or Mount; or no event is under way
};

// Options of Create.
enum { TarnConnect_Utf16Events = 1 };

// Added to a property's or method's number, it makes the texts of this call UTF-16 instead of UTF-8.
#define TarnConnect_Utf16 10000

/* The functions of a family. Results are 0 for success or an error code.
 *
 * Create               NULL when memory runs out; `reserved` is NULL
 * CheckIndex           whether a property that is a list has an element of this index
 * Get                  a number, or the address of a text; an int64 goes to `result` instead. 0 for an unknown property
 * Set                  a number or the address of a text; the address of the value for an int64. `length` is 0. -1 for
 *                      a property that is unknown or can't be set
 * Do                   a method. `values` holds its `count` parameters, an int64* as the address of the value, and
 *                      `lengths` in the same place the bytes of a buffer. After "->" stands what comes back: in the slot
 *                      behind the parameters, for which the arrays need room, but an int64 through `result`; read a text
 *                      with TarnConnect_Text. 87 for too few parameters or arrays that are missing, 50 for what can't be
 *                      done here. A number that this version doesn't know does nothing and answers 0: a program that may
 *                      meet an older library asks for "BuildInfo" first
 * GetLastError, GetLastErrorCode  the calling thread's last failure with this object. A success sets the code to 0
 *                      and leaves the text; a Set that answers -1 leaves both
 * SetEventErrorAndCode  for your event handler, on its own thread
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

/* The text that a method has left in an array of yours: TarnConnect_Text(values[1]). With a mere cast gcc believes (12 and 14
 * do, from -O1 on) that the text ends where the array does, and a std::string made of it writes past its own end. So it is
 * with a number that a function of yours returns from there. */
static inline const char* TarnConnect_Text(int64_t value) {
  const char* text;
  __asm__("" : "=r"(text) : "0"(value));  // gcc knows nothing of what comes out
  return text;
}

/* A text parameter that is a record: read it in either encoding, or replace it. Set returns NULL; a text set by
 * reference has to stay until the handler has returned. */
enum { TarnConnect_EvtStr_Get = 0, TarnConnect_EvtStr_SetByReference = 1, TarnConnect_EvtStr_SetByCopy = 2 };
enum { TarnConnect_Narrow = 1, TarnConnect_Wide = 2 };
void* TarnConnect_EvtStr(void* record, int32_t operation, void* value, int32_t encoding);

// A stream that the library handed out, which none of the four families does yet. Closing frees it, whatever the result.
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

/* ---- TARN: a virtual volume ----
 *
 * Initialize, CreateStorage, MountMedia and AddMountingPoint, in this order, bring it up; Destroy ends it. A user who
 * is not root needs the program fusermount3, and shows the volume to others only if /etc/fuse.conf allows it. To end
 * with Ctrl+C, block SIGINT before Create, wait for it with sigwait, then Destroy; and send it to yourself in `Ejected`,
 * kill(getpid(), SIGINT), or your program waits on after an umount. With fusermount3 the folder is freed also when your
 * program is killed; programs that have files open there get ENOTCONN.
 *
 * In all events: a path begins at the volume's root, "\", and has "\" between its parts. The root is asked for like any
 * file, as a folder. A time counts 100 ns from 1601 on, in UTC; 1970 began at 116444736000000000. A folder has the
 * attribute 0x10. Names differ by case if your answers do. A "\" in a program's name is U+F05C in yours, and with
 * UseNamedStreams ":" is U+F03A. Without UseFileSecurity all files belong to who mounted, with 0755, or 0555 if
 * read-only: others may read them, and chmod changes the attribute ReadOnly alone.
 *
 * What programs do, and the events that come of it:
 *   look at a name    GetFileInfo, again and again: for a name that is not there it answers FileExists = 0
 *                     For a program that lists a folder and looks at its files, it comes for the next ones ahead
 *   list a folder     OpenFile, EnumerateDirectory until FileFound stays 0, CloseDirectoryEnumeration, CleanupFile,
 *                     CloseFile
 *   read              OpenFile, ReadFile, CleanupFile, CloseFile
 *   write anew        CreateFile (OpenFile and SetFileSize with 0 if it exists), SetFileSize to what it will need,
 *                     WriteFile, CleanupFile, CloseFile
 *   make a folder     CreateFile with the attribute 0x10, CleanupFile, CloseFile
 *   delete            OpenFile, CanFileBeDeleted, CleanupFile, CloseFile, DeleteFile; before it asks whether a folder can be
 *                     deleted, it is listed, and IsDirectoryEmpty comes
 *   rename            OpenFile, RenameOrMoveFile, CleanupFile, CloseFile. The file is closed before its renaming and
 *                     opened under the new name after it, unless FastRenameMove is on. So is what is open in a folder
 *                     Where files change behind the volume it should be on: when another one comes to the new name in
 *                     between, programs that have the renamed one open hear errors from then on
 * A file that several programs have open is opened and closed once for you, unless FireAllOpenCloseEvents is on.
 * One that is replaced or deleted while it is open may bear a hidden name until it is closed.
 *
 * A program that closes a file doesn't wait for CleanupFile and CloseFile: it hears of errors from WriteFile and FlushFile.
 * So GetFileInfo and EnumerateDirectory have to tell the size of what is written, also before these two come: with the old one
 * `cp -a` and `diff -r` see an empty file.
 *
 * Your handlers can look into the volume themselves, but some looks wait for their own end: until the event's Timeout, or for
 * ever without one.
 *   - Into the folder of the event's file, or where that moves to: the system keeps a folder locked while a program makes,
 *     deletes, links or renames something there. Likewise from one folder into another whose handlers look back.
 *   - At the file itself, if it has to be opened for that (the handler gets EDEADLK, but a program that it waits for hangs), at
 *     the bytes that are just read or written, or to change it.
 *   - With SerializeEvents all, and with MaxWorkerThreadCount those of as many handlers at once.
 *
 * The system keeps names, attributes and what was read, for ten minutes. If your files also change behind the volume, tell it
 * with NotifyDirectoryChange, or switch that off: FileCacheMode, MetadataCacheEnabled and NonExistentFilesCacheEnabled 0,
 * and AllowReadOutsideEof True, or what grows while a program has it open is read up to its old end. Another FileId under a name
 * is another file then: who has the old one open keeps it, its events get a hidden name that leads nowhere, and ReadFile tells
 * where it ends. An open file's FileId under another name is that file, moved: give it to no other until it is closed. Who works in
 * a folder in whose place another one has come hears "Stale file handle".
 */

/* Properties: type, default, and until when it may be set: "storage" until CreateStorage, "mount" until MountMedia,
 * else at any time. Too late is error 1230. */
enum {
  // The volume's state; read only.
  TARN_Property_Active = 11,          // bool: mounted
  TARN_Property_StoragePresent = 39,  // bool

  // How it looks.
  TARN_Property_MaxFileNameLength = 16,       // int 260, storage; in characters
  TARN_Property_MaxFilePathLength = 17,       // int 32767, storage
  TARN_Property_StorageType = 40,             // int 0, storage
  TARN_Property_StorageCharacteristics = 37,  // int 16, storage; 16: it may be ejected, as by umount
  TARN_Property_StorageGUID = 38,             // text, storage; "{…}"

  // What the system keeps.
  TARN_Property_FileCacheMode = 12,                 // int 1; 0: every read and write of a program is an event
  TARN_Property_MetadataCacheEnabled = 19,          // bool 1; names and attributes
  TARN_Property_NonExistentFilesCacheEnabled = 25,  // bool 1; names that lead nowhere

  // Events.
  // int 0, mount; 1: one at a time; 2: on the thread that sets this, when it calls DispatchDriverRequests; `Mount` alone on
  // another
  TARN_Property_SerializeEvents = 36,
  TARN_Property_FireAllOpenCloseEvents = 14,  // bool 0, storage; for every handle, not only first and last
  TARN_Property_UserValue64 = 47,             // int64 0; yours

  // Features. The events of one that is off never come, and programs hear that the volume can't do it.
  TARN_Property_UseDirectoryEmptyEvent = 50,  // bool 1, mount; off: the listing alone tells
  TARN_Property_UseFileIds = 52,        // bool 1, mount; FileId tells files apart, and two names of one file
  TARN_Property_UseHardLinks = 53,      // bool 0, mount; wants UseFileIds
  TARN_Property_UseReparsePoints = 55,  // bool 0, mount; symbolic links, pipes, sockets
  TARN_Property_UseExtendedAttributes = 43,  // bool 0, storage
  TARN_Property_UseFileSecurity = 57,        // bool 0, mount
  TARN_Property_UseNamedStreams = 48,  // bool 0, mount; ":" in names is another character, and that is all
  TARN_Property_CapabilityBit23 = 42,  // bool 0, storage; QueryAllocatedRanges comes
  TARN_Property_CapabilityBit30 = 46,  // bool 0, storage; the same

  // Lists. Count says how many elements there are, Get takes an element's index. Read only.
  TARN_Property_MountingPointCount = 21,             // int
  TARN_Property_MountingPointAuthenticationId = 22,  // int64
  TARN_Property_MountingPointFlags = 23,             // int
  TARN_Property_MountingPointName = 24,              // text
  TARN_Property_OpenFileCount = 27,                  // int; as of CreateOpenedFilesSnapshot
  TARN_Property_OpenFileFlag = 28,                   // int
  TARN_Property_OpenFileName = 29,                   // text
  TARN_Property_OpenFileValue = 30,                  // int; the process that has it open
  TARN_Property_OpenFileSecondName = 31,             // text; that program
  TARN_Property_OpenedFilesSnapshotValue = 32,       // int
  TARN_Property_OpenedFilesSnapshotCount = 33,       // int

  // Which programs may use the volume.
  TARN_Property_ProcessRestrictionsEnabled = 34,     // bool 0; the two lists count
  TARN_Property_AccessDeniedProcessCount = 1,        // int
  TARN_Property_AccessDeniedProcessAccessMask = 2,   // int
  TARN_Property_AccessDeniedProcessSwitch = 3,       // int
  TARN_Property_AccessDeniedProcessId = 4,           // int
  TARN_Property_AccessDeniedProcessName = 5,         // text
  TARN_Property_AccessGrantedProcessCount = 6,       // int
  TARN_Property_AccessGrantedProcessAccessMask = 7,  // int
  TARN_Property_AccessGrantedProcessSwitch = 8,      // int
  TARN_Property_AccessGrantedProcessId = 9,          // int
  TARN_Property_AccessGrantedProcessName = 10,       // text

  // Kept, and without effect here.
  TARN_Property_FileSystemName = 13,             // text "FAT32", mount (too late is 5); at most 10 characters
  TARN_Property_CapabilityBit02Disabled = 35,    // bool 1, storage
  TARN_Property_UseObjectIds = 54,               // bool 1, mount
  TARN_Property_UseOffload = 45,                 // bool 0, storage
  TARN_Property_UseQuotas = 51,                  // bool 0, mount
  TARN_Property_UseShortFileNames = 56,          // bool 0, mount
  TARN_Property_CapabilityBit03 = 49,            // bool 0, mount
  TARN_Property_CapabilityBit06 = 15,            // bool 0, storage
  TARN_Property_CapabilityBit07 = 41,            // bool 0, storage
  TARN_Property_MetadataCacheSize = 20,          // int 2048
  TARN_Property_NonExistentFilesCacheSize = 26,  // int 2048
  TARN_Property_StorageParameter64 = 18,         // int64 0
  TARN_Property_StorageTimeoutOption = 44,       // bool 1, storage
};

/* Settings of Config, as "Name=value" or "Name" to ask: default, and until when it may be set.
 *   SectorSize 512, storage                 in which GetVolumeSize counts; up to 4096
 *   ClusterSize 0, storage                  as programs see it; 0: SectorSize
 *   MaxReadBlockSize, MaxWriteBlockSize 0   the most bytes in one event; 0: no limit
 *   MinWorkerThreadCount, MaxWorkerThreadCount 0, mount   threads on which events come; 0: by the number of processors,
 *                                           and more while all of them wait
 *   WorkerInitialStackSize 0, mount         in bytes
 *   UnusedMetadataLifetime 600000           how long names and attributes are kept, in ms
 *   FastRenameMove False, storage           a file stays open while it is renamed
 *   AllowReadOutsideEof False               reads go on behind the end that the file had when it was opened; counts from
 *                                           the next MountMedia on
 *   FireSetFileSizeOnWrite True, storage    SetFileSize comes before a write that makes the file longer. It would cut off what
 *                                           you add just then: set False where files also grow behind the volume
 *   ImplicitAttributeUpdates True           SetFileAttributes comes also when no program asked for it
 *   UpdateFileMetadataOnOpen False, mount   GetFileInfo comes with each first open
 *   OmitEventFilenames False                events about open files have no name, which saves a conversion: your
 *                                           context says which file it is
 *   StorageNamePrefix, storage              of the storage's names
 *   DockerContainerId, storage              only "": a volume for a container can't be made here, which is error 50
 *   VolumeGuidName                          read only, once there is a storage
 *   LoggingEnabled False, after Initialize  failures are written to the system's log
 *   SkipDriverVersionCheck False
 * Kept, and without effect here: AllowOriginatorBufferMapping, AlwaysFireIsDirectoryEmpty,
 * AsyncDeleteStorageNotifications, CacheDuringLockGetSize, CacheDuringLockPurge, CorrectAllocationSizes,
 * DeviceChangeBroadcastsEnabled, FileCachePolicyPurgeOnClose, FileCachePolicyWriteThrough, FlushFileBeforeUnlock,
 * ForceFileClose, ForceFileCloseDelay, LockRetryInterval, NrDeviceQueryInfoHandling, PhysicalMemoryWriteUseLimit,
 * SupportPosixStyleDeletion, SupportSearchIndexer, SupportUnlockAllRequests, SynchronousCleanupFile,
 * TranslateDOSCharsInEnumMasks, UpdateLastWriteTimeOnContentsChange, UpdateMetadataOfOpenFiles,
 * UseProtectiveFSFilter, UserModeFileCacheSize, UserModeLockFirst, USNJournalPolicy,
 * WriteRequestsMemoryLimitAbsolute, WriteRequestsMemoryLimitPercent, ZeroOriginatorBufferBeforeMapping.
 * All families have these:
 *   CodePage 65001                          of all texts that are not UTF-16
 *   BuildInfo, MajorVersion                 read only: "24.0.9035", "24"
 *   LastError                               read only: the text
 *   LogLevel 1                              how much the event `Log` tells, in the families that have it
 *   LogDebugFile, LogDebugOption 0          a file that gets every byte of an NFS server's connections, with option 1
 *   UseFIPSCompliantAPI False, Allow3DESInFIPS False, ZeroMemory False   of the whole process
 */

enum {
  // The volume's life.
  TARN_Method_Initialize = 26,    // text ProductGuid: any of your own, "{…}"
  TARN_Method_CreateStorage = 8,  // nothing
  TARN_Method_MountMedia = 30,    // int Timeout of an event in ms: 0 for none, or 3000 and more
  // text MountingPoint: an absolute path of an empty folder, or "Z:", where only the library's own paths lead, as a cache's
  // Location Z:\cache; int Flags: 0 lets other users in as far as the files' owners and permissions do, 0x10000000 your
  // own programs alone; int64* AuthenticationId, or 0
  // Each folder has its own locks (fcntl, flock): programs that share a database must all use it through the same one, or
  // it loses data. With several folders nobody can map files with MAP_SHARED, as SQLite does in WAL mode.
  TARN_Method_AddMountingPoint = 4,
  // int Index, or -1 and text MountingPoint, int Flags, int64* AuthenticationId
  TARN_Method_RemoveMountingPoint = 36,
  TARN_Method_UnmountMedia = 43,  // bool ForceUnmount, also while files are open
  TARN_Method_DeleteStorage = 9,  // bool ForceUnmount
  TARN_Method_Config = 6,         // text "Name=value" to set, "Name" to ask -> text
  // nothing; with SerializeEvents 2, again and again, on the thread that has set that: on any other it serves nobody
  TARN_Method_DispatchDriverRequests = 11,

  // What has changed behind the volume.
  // text FileName, int Action (1 added, 2 removed, 3 changed, 7 renamed), text NewFileName, bool Synchronous -> bool: 1 once
  // programs see it, 0 while it is on its way. Without Synchronous, and in an event, it always is; else as long as the system
  // holds it up, which it does while an event waits for what you have locked.
  TARN_Method_NotifyDirectoryChange = 31,
  TARN_Method_NotifyFileRange = 14,  // text FileName, int64* First, int64* Last, bool Synchronous

  // In an event: who asks.
  TARN_Method_GetOriginatorProcessId = 22,       // -> int
  TARN_Method_GetOriginatorProcessName = 23,     // -> text
  TARN_Method_GetOriginatorThreadId = 24,        // -> int
  TARN_Method_GetOriginatorToken = 25,           // -> int64, a file descriptor for you to close
  TARN_Method_GetHandleCreatorProcessId = 17,    // int64* HandleRef -> int
  TARN_Method_GetHandleCreatorProcessName = 18,  // int64* HandleRef -> text
  TARN_Method_GetHandleCreatorThreadId = 19,     // int64* HandleRef -> int
  TARN_Method_GetHandleCreatorToken = 20,  // int64* HandleRef -> int64, a file descriptor for you to close
  TARN_Method_GetCurrentFileName = 16,     // -> text; in events of open files
  TARN_Method_ResetTimeout = 38,           // int Timeout of this event from now on -> bool
  TARN_Method_FileMatchesMask = 13,        // text Mask, text FileName, bool CaseSensitive -> bool

  // Which programs may open its files: those that are denied may not, unless they are granted too. By name or by id, the other
  // being "" or 0; Switch and AccessMask are without effect here. In a container, an application knows no program outside: all of
  // those are let in. Nor does a name keep anybody out who can copy the program.
  TARN_Method_AddDeniedProcess = 2,       // text ProcessName, int ProcessId, bool Switch, int AccessMask
  TARN_Method_AddGrantedProcess = 3,      // text ProcessName, int ProcessId, bool Switch, int AccessMask
  TARN_Method_RemoveDeniedProcess = 34,   // text ProcessName, int ProcessId
  TARN_Method_RemoveGrantedProcess = 35,  // text ProcessName, int ProcessId

  // Storage and system.
  TARN_Method_CreateOpenedFilesSnapshot = 7,  // nothing; for the list of open files
  TARN_Method_CloseOpenedFilesSnapshot = 5,   // nothing
  TARN_Method_SetStorageSwitch = 10,          // bool Value
  TARN_Method_SignalStorage = 33,             // -> bool
  TARN_Method_PassFileHandle = 12,            // text FileName, int Flags; without effect here
  // In OpenFile or CreateFile: int64* FileRef, text FileName, int Flags (0) -> bool. Programs then read and write that file,
  // which has to be one of the system's, without events. GetFileInfo still tells its size. Error 170 when the file is open
  // already, or the volume only asks for its owner, changes or deletes it: then serve that open yourself.
  TARN_Method_RouteToFile = 39,
  TARN_Method_IsTarnVolume = 28,      // text VolumePath -> bool
  TARN_Method_GetModuleStatus = 15,   // text ProductGuid, int Module -> int, 0 unless installed, 4 if it runs
  TARN_Method_GetModuleVersion = 21,  // text ProductGuid, int Module -> int64, 0 unless installed
  // text Message, int Timeout, bool ForceAppsClosed, bool Reboot -> bool. The system is not shut down
  TARN_Method_ShutdownSystem = 41,

  // A product's driver, from its signed cabinet; InstallPath is "" for the system's folders. They answer which modules need
  // a restart of the computer.
  // text CabFileName, text ProductGuid, text InstallPath, int Modules, int Flags -> int Modules
  TARN_Method_Install = 27,
  // text CabFileName, text ProductGuid, text InstallPath, int Flags -> int Modules. 170 while the program has a volume
  TARN_Method_Uninstall = 42,

  // Icons for volumes, by the product's companion module.
  TARN_Method_InstallIcon = 32,      // text IconPath, text ProductGuid, text IconId -> int
  TARN_Method_UninstallIcon = 44,    // text ProductGuid, text IconId -> int
  TARN_Method_IsIconInstalled = 29,  // text IconId -> bool
  TARN_Method_SetIcon = 40,          // text IconId
  TARN_Method_ResetIcon = 37,        // nothing
};

// What a product installs, and how.
enum {
  TARN_Module_Bus = 0x1,
  TARN_Module_Driver = 0x2,
  TARN_Module_Companion = 0x10000,

  TARN_Install_RemoveOlderVersions = 0x1,
  TARN_Install_KeepStartType = 0x2,
  TARN_Install_OverwriteSameVersion = 0x4,
  TARN_Install_SkipSignerCheck = 0x10,

  TARN_Uninstall_OlderVersions = 0x1,
  TARN_Uninstall_ThisVersion = 0x2,  // also without any flag
  TARN_Uninstall_SkipSignerCheck = 0x10
};

// A file's attributes, the access that a program wants, and what an event would like to know.
enum {
  TARN_Attribute_ReadOnly = 0x1,
  TARN_Attribute_Hidden = 0x2,
  TARN_Attribute_System = 0x4,
  TARN_Attribute_Folder = 0x10,
  TARN_Attribute_Archive = 0x20,
  TARN_Attribute_Normal = 0x80,  // none of the others
  TARN_Attribute_ReparsePoint = 0x400,
};
enum {
  TARN_Access_Read = 0x1,
  TARN_Access_Write = 0x2,
  TARN_Access_Append = 0x4,
  TARN_Access_Delete = 0x10000,  // or rename
};
enum {
  TARN_Info_Times = 0x4,
  TARN_Info_Sizes = 0x8,
  TARN_Info_Attributes = 0x10,
  TARN_Info_FileId = 0x20,
  TARN_Info_RealFileName = 0x40,
  TARN_Info_ReparseTag = 0x80,
  TARN_Info_ShortFileName = 0x200,
  TARN_Info_EaSize = 0x400,
};

/* Events of every volume. HandleRef stands for the program's open file in the methods that take one. */

// What does a name lead to? Times that you leave at 0 are those of 1970.
enum {
  TARN_Event_GetFileInfo = 21,
  TARN_GetFileInfo_FileName = 0,        // text
  TARN_GetFileInfo_RequestedInfo = 1,   // int; what is wanted, TARN_Info_…; more does no harm
  TARN_GetFileInfo_FileExists = 2,      // -> bool; 0 for a name that leads nowhere
  TARN_GetFileInfo_CreationTime = 3,    // -> int64*
  TARN_GetFileInfo_LastAccessTime = 4,  // -> int64*
  TARN_GetFileInfo_LastWriteTime = 5,   // -> int64*
  TARN_GetFileInfo_ChangeTime = 6,      // -> int64*
  TARN_GetFileInfo_Size = 7,            // -> int64*
  TARN_GetFileInfo_AllocationSize = 8,  // -> int64*
  TARN_GetFileInfo_FileId = 9,          // -> int64*
  TARN_GetFileInfo_Attributes = 10,     // -> int64*; TARN_Attribute_…
  TARN_GetFileInfo_ReparseTag = 11,     // -> int64*
  TARN_GetFileInfo_HardLinkCount = 12,  // -> int
  TARN_GetFileInfo_ShortFileName = 13,  // -> text
  TARN_GetFileInfo_RealFileName = 14,   // -> text; the name alone, as it is stored
  TARN_GetFileInfo_EaSize = 15,         // -> int
  TARN_GetFileInfo_ResultCode = 16,     // -> int
};

// One entry of a folder at a time. It is asked again until FileFound stays 0.
enum {
  TARN_Event_EnumerateDirectory = 14,
  TARN_EnumerateDirectory_DirectoryName = 0,        // text
  TARN_EnumerateDirectory_Mask = 1,                 // text; "*" for all; FileMatchesMask compares
  TARN_EnumerateDirectory_OnDiskEntriesOnly = 2,    // bool
  TARN_EnumerateDirectory_Restart = 3,              // bool; begin again
  TARN_EnumerateDirectory_RequestedInfo = 4,        // int; what is wanted, TARN_Info_…; more does no harm
  TARN_EnumerateDirectory_FileFound = 5,            // -> bool; 0 at the end
  TARN_EnumerateDirectory_FileName = 6,             // -> text; the name alone
  TARN_EnumerateDirectory_ShortFileName = 7,        // -> text
  TARN_EnumerateDirectory_CreationTime = 8,         // -> int64*
  TARN_EnumerateDirectory_LastAccessTime = 9,       // -> int64*
  TARN_EnumerateDirectory_LastWriteTime = 10,       // -> int64*
  TARN_EnumerateDirectory_ChangeTime = 11,          // -> int64*
  TARN_EnumerateDirectory_Size = 12,                // -> int64*
  TARN_EnumerateDirectory_AllocationSize = 13,      // -> int64*
  TARN_EnumerateDirectory_FileId = 14,              // -> int64*
  TARN_EnumerateDirectory_Attributes = 15,          // -> int64*; TARN_Attribute_…
  TARN_EnumerateDirectory_ReparseTag = 16,          // -> int64*
  TARN_EnumerateDirectory_EaSize = 17,              // -> int
  TARN_EnumerateDirectory_HandleRef = 18,           // int64*
  TARN_EnumerateDirectory_FileContext = 19,         // context
  TARN_EnumerateDirectory_HandleContext = 20,       // context
  TARN_EnumerateDirectory_EnumerationContext = 21,  // context; how far you are; begins at 0
  TARN_EnumerateDirectory_ResultCode = 22,          // -> int
};

// Free what EnumerationContext stands for. May be left out.
enum {
  TARN_Event_CloseDirectoryEnumeration = 3,
  TARN_CloseDirectoryEnumeration_DirectoryName = 0,       // text
  TARN_CloseDirectoryEnumeration_FileContext = 1,         // context
  TARN_CloseDirectoryEnumeration_EnumerationContext = 2,  // context
  TARN_CloseDirectoryEnumeration_ResultCode = 3,          // -> int
};

// A file or folder that exists is opened; a file to read and write at first, also by who only reads. Refuse that if it can't be
// written, and it is opened again to read. As long as anybody has it open so, you aren't asked again, and
// who wants to write hears "Permission denied", unless FireAllOpenCloseEvents is on. May be left out.
enum {
  TARN_Event_OpenFile = 35,
  TARN_OpenFile_FileName = 0,           // text
  TARN_OpenFile_DesiredAccess = 1,      // int; TARN_Access_…
  TARN_OpenFile_Attributes = 2,         // int; TARN_Attribute_…, in the lower 16 bits
  TARN_OpenFile_ShareMode = 3,          // int; what others may do meanwhile: 1 read, 2 write, 4 delete
  TARN_OpenFile_CreateDisposition = 4,  // int; 1, or others if SetFileSize follows to empty the file
  TARN_OpenFile_EffectiveAccess = 5,    // int
  TARN_OpenFile_FileRef = 6,            // int64*
  TARN_OpenFile_HandleRef = 7,          // int64*
  TARN_OpenFile_OpenFlags = 8,          // -> int; leave it
  TARN_OpenFile_FileContext = 9,        // context; yours, for all events of the file
  TARN_OpenFile_HandleContext = 10,     // context; yours, for the events of this handle
  TARN_OpenFile_ResultCode = 11,        // -> int
};

// Put what the file has from Position on into Buffer. Fewer bytes than BytesToRead are the end of the file.
enum {
  TARN_Event_ReadFile = 40,
  TARN_ReadFile_FileName = 0,       // text
  TARN_ReadFile_Position = 1,       // int64*
  TARN_ReadFile_Buffer = 2,         // -> buffer
  TARN_ReadFile_BytesToRead = 3,    // int64*
  TARN_ReadFile_BytesRead = 4,      // -> int64*
  TARN_ReadFile_HandleRef = 5,      // int64*
  TARN_ReadFile_FileContext = 6,    // context
  TARN_ReadFile_HandleContext = 7,  // context
  TARN_ReadFile_ResultCode = 8,     // -> int
};

// The last program has closed the file; something may still be read or written for the system. May be left out.
enum {
  TARN_Event_CleanupFile = 2,
  TARN_CleanupFile_FileName = 0,       // text
  TARN_CleanupFile_HandleRef = 1,      // int64*
  TARN_CleanupFile_FileContext = 2,    // context
  TARN_CleanupFile_HandleContext = 3,  // context
  TARN_CleanupFile_ResultCode = 4,     // -> int
};

// Free what the contexts stand for. May be left out.
enum {
  TARN_Event_CloseFile = 4,
  TARN_CloseFile_FileName = 0,         // text
  TARN_CloseFile_PendingDeletion = 1,  // bool; DeleteFile follows
  TARN_CloseFile_HandleRef = 2,        // int64*
  TARN_CloseFile_FileContext = 3,      // context
  TARN_CloseFile_HandleContext = 4,    // context
  TARN_CloseFile_ResultCode = 5,       // -> int
};

// May be left out; programs then believe the volume is full.
enum {
  TARN_Event_GetVolumeSize = 28,
  TARN_GetVolumeSize_TotalSectors = 0,      // -> int64*; of 512 bytes, unless SectorSize says otherwise
  TARN_GetVolumeSize_AvailableSectors = 1,  // -> int64*
  TARN_GetVolumeSize_ResultCode = 2,        // -> int
};

// May be left out: programs here don't see a volume's label.
enum {
  TARN_Event_GetVolumeLabel = 27,
  TARN_GetVolumeLabel_VolumeLabel = 0,  // -> text
  TARN_GetVolumeLabel_ResultCode = 1,   // -> int
};

// May be left out.
enum {
  TARN_Event_GetVolumeId = 26,
  TARN_GetVolumeId_VolumeId = 0,    // -> int
  TARN_GetVolumeId_ResultCode = 1,  // -> int
};

/* Events of a volume that can be written to. */

// Make a file, or a folder if Attributes has 0x10, and open it. If there is one already: AlreadyExists.
enum {
  TARN_Event_CreateFile = 8,
  TARN_CreateFile_FileName = 0,           // text
  TARN_CreateFile_DesiredAccess = 1,      // int; TARN_Access_…
  TARN_CreateFile_Attributes = 2,         // int; TARN_Attribute_…, in the lower 16 bits
  TARN_CreateFile_ShareMode = 3,          // int; what others may do meanwhile: 1 read, 2 write, 4 delete
  TARN_CreateFile_CreateDisposition = 4,  // int; 2
  TARN_CreateFile_EffectiveAccess = 5,    // int
  TARN_CreateFile_FileRef = 6,            // int64*
  TARN_CreateFile_HandleRef = 7,          // int64*
  TARN_CreateFile_OpenFlags = 8,          // -> int; leave it
  TARN_CreateFile_FileContext = 9,        // context; yours, for all events of the file
  TARN_CreateFile_HandleContext = 10,     // context; yours, for the events of this handle
  TARN_CreateFile_ResultCode = 11,        // -> int
};

// All bytes or an error: a program hears of fewer BytesWritten, and few look.
enum {
  TARN_Event_WriteFile = 57,
  TARN_WriteFile_FileName = 0,       // text
  TARN_WriteFile_Position = 1,       // int64*
  TARN_WriteFile_Buffer = 2,         // buffer
  TARN_WriteFile_BytesToWrite = 3,   // int64*
  TARN_WriteFile_BytesWritten = 4,   // -> int64*
  TARN_WriteFile_HandleRef = 5,      // int64*
  TARN_WriteFile_FileContext = 6,    // context
  TARN_WriteFile_HandleContext = 7,  // context
  TARN_WriteFile_ResultCode = 8,     // -> int
};

// Cut the file, or make it longer with zeros.
enum {
  TARN_Event_SetFileSize = 47,
  TARN_SetFileSize_FileName = 0,       // text
  TARN_SetFileSize_Size = 1,           // int64*
  TARN_SetFileSize_HandleRef = 2,      // int64*
  TARN_SetFileSize_FileContext = 3,    // context
  TARN_SetFileSize_HandleContext = 4,  // context
  TARN_SetFileSize_ResultCode = 5,     // -> int
};

// A wish to have room for this many bytes; below the file's size it cuts the file. May be left out.
enum {
  TARN_Event_SetAllocationSize = 42,
  TARN_SetAllocationSize_FileName = 0,        // text
  TARN_SetAllocationSize_AllocationSize = 1,  // int64*
  TARN_SetAllocationSize_HandleRef = 2,       // int64*
  TARN_SetAllocationSize_FileContext = 3,     // context
  TARN_SetAllocationSize_HandleContext = 4,   // context
  TARN_SetAllocationSize_ResultCode = 5,      // -> int
};

// Times and Attributes that are 0 stay as they are.
enum {
  TARN_Event_SetFileAttributes = 45,
  TARN_SetFileAttributes_FileName = 0,        // text
  TARN_SetFileAttributes_CreationTime = 1,    // int64*
  TARN_SetFileAttributes_LastAccessTime = 2,  // int64*
  TARN_SetFileAttributes_LastWriteTime = 3,   // int64*
  TARN_SetFileAttributes_ChangeTime = 4,      // int64*
  TARN_SetFileAttributes_Attributes = 5,      // int
  TARN_SetFileAttributes_UpdateOrigin = 6,    // int; 6 when a program asked for it
  TARN_SetFileAttributes_HandleRef = 7,       // int64*
  TARN_SetFileAttributes_FileContext = 8,     // context
  TARN_SetFileAttributes_HandleContext = 9,   // context
  TARN_SetFileAttributes_ResultCode = 10,     // -> int
};

// A program wants everything to be on the disk: fsync.
enum {
  TARN_Event_FlushFile = 18,
  TARN_FlushFile_FileName = 0,     // text; empty for the whole volume
  TARN_FlushFile_FileContext = 1,  // context
  TARN_FlushFile_ResultCode = 2,   // -> int
};

// NewFileName may be there: replace it, in one step, or answer 183, and it is moved away first.
enum {
  TARN_Event_RenameOrMoveFile = 41,
  TARN_RenameOrMoveFile_FileName = 0,       // text
  TARN_RenameOrMoveFile_NewFileName = 1,    // text
  TARN_RenameOrMoveFile_HandleRef = 2,      // int64*
  TARN_RenameOrMoveFile_FileContext = 3,    // context
  TARN_RenameOrMoveFile_HandleContext = 4,  // context
  TARN_RenameOrMoveFile_ResultCode = 5,     // -> int
};

// Asked before a file is deleted or replaced. CanBeDeleted begins as 0.
enum {
  TARN_Event_CanFileBeDeleted = 1,
  TARN_CanFileBeDeleted_FileName = 0,       // text
  TARN_CanFileBeDeleted_HandleRef = 1,      // int64*
  TARN_CanFileBeDeleted_FileContext = 2,    // context
  TARN_CanFileBeDeleted_HandleContext = 3,  // context
  TARN_CanFileBeDeleted_CanBeDeleted = 4,   // -> bool
  TARN_CanFileBeDeleted_ResultCode = 5,     // -> int
};

// Asked before a folder is deleted. IsEmpty begins as 1.
enum {
  TARN_Event_IsDirectoryEmpty = 30,
  TARN_IsDirectoryEmpty_DirectoryName = 0,  // text
  TARN_IsDirectoryEmpty_IsEmpty = 1,        // -> bool
  TARN_IsDirectoryEmpty_FileContext = 2,    // context
  TARN_IsDirectoryEmpty_ResultCode = 3,     // -> int
};

// After the last CloseFile. Where files change behind the volume, TarnConnect_Error_FileNotFound reaches the program: somebody else
// has deleted it.
enum {
  TARN_Event_DeleteFile = 10,
  TARN_DeleteFile_FileName = 0,     // text
  TARN_DeleteFile_FileContext = 1,  // context
  TARN_DeleteFile_ResultCode = 2,   // -> int
};

/* The volume's life. All may be left out. */

// An error refuses the mount.
enum {
  TARN_Event_Mount = 32,
  TARN_Mount_ResultCode = 0,  // -> int
};

// The last event.
enum {
  TARN_Event_Unmount = 54,
  TARN_Unmount_ResultCode = 0,  // -> int
};

// Somebody else has unmounted the volume. The storage is gone; the object may be mounted anew or destroyed.
enum {
  TARN_Event_Ejected = 13,
  TARN_Ejected_ResultCode = 0,  // -> int
};

// On each thread on which events will come, before the first. An error refuses the thread.
enum {
  TARN_Event_WorkerThreadCreation = 55,
  TARN_WorkerThreadCreation_ResultCode = 0,  // -> int
};

enum { TARN_Event_WorkerThreadTermination = 56 };

// An event's handler has failed and not said why, or something went wrong in the background.
enum {
  TARN_Event_Error = 17,
  TARN_Error_ErrorCode = 0,    // int
  TARN_Error_Description = 1,  // text
};

/* With UseHardLinks. */

// LinkName becomes a second name of the file.
enum {
  TARN_Event_CreateHardLink = 9,
  TARN_CreateHardLink_FileName = 0,       // text
  TARN_CreateHardLink_LinkName = 1,       // text
  TARN_CreateHardLink_HandleRef = 2,      // int64*
  TARN_CreateHardLink_FileContext = 3,    // context
  TARN_CreateHardLink_HandleContext = 4,  // context
  TARN_CreateHardLink_ResultCode = 5,     // -> int
};

/* With UseReparsePoints: symbolic links, pipes, sockets and devices. GetFileInfo and EnumerateDirectory tell them by
 * TARN_Attribute_ReparsePoint and ReparseTag. Keep the bytes that SetReparsePoint brings, or make them up, as
 * samples/generated_tree.c does. Numbers are little-endian:
 *
 *   0   uint32     the tag: 0xA000000C for a link, 0x80000014 for the others
 *   4   2 uint16   how many bytes there are from 8 on; 0
 * for a link
 *   8   4 uint16   0, N, 0, N
 *   16  uint32     1 if the target is relative, else 0
 *   20  N bytes    the target in UTF-16
 * for the others
 *   8   uint64     0x4F464946 pipe, 0x4B434F53 socket, 0x524843 character device, 0x4B4C42 block device
 *   16  2 uint32   a device's major and minor number
 */

enum {
  TARN_Event_GetReparsePoint = 25,
  TARN_GetReparsePoint_FileName = 0,       // text
  TARN_GetReparsePoint_Buffer = 1,         // -> buffer
  TARN_GetReparsePoint_BufferLength = 2,   // -> int; its room, then the length; MoreData if that is more
  TARN_GetReparsePoint_HandleRef = 3,      // int64*
  TARN_GetReparsePoint_FileContext = 4,    // context
  TARN_GetReparsePoint_HandleContext = 5,  // context
  TARN_GetReparsePoint_ResultCode = 6,     // -> int
};

enum {
  TARN_Event_SetReparsePoint = 50,
  TARN_SetReparsePoint_FileName = 0,       // text
  TARN_SetReparsePoint_ReparseTag = 1,     // int64*
  TARN_SetReparsePoint_Buffer = 2,         // buffer
  TARN_SetReparsePoint_BufferLength = 3,   // int
  TARN_SetReparsePoint_HandleRef = 4,      // int64*
  TARN_SetReparsePoint_FileContext = 5,    // context
  TARN_SetReparsePoint_HandleContext = 6,  // context
  TARN_SetReparsePoint_ResultCode = 7,     // -> int
};

/* With UseExtendedAttributes. An entry: 4 bytes to the next one or 0, 1 of flags, 1 with the name's length, 2 with the
 * value's; then the name, a zero and the value. Entries begin at multiples of 4. */

// All attributes, or those named in EaList.
enum {
  TARN_Event_QueryEa = 38,
  TARN_QueryEa_FileName = 0,           // text
  TARN_QueryEa_EaBuffer = 1,           // -> buffer
  TARN_QueryEa_EaBufferLength = 2,     // int
  TARN_QueryEa_ReturnSingleEntry = 3,  // bool
  TARN_QueryEa_EaList = 4,             // buffer
  TARN_QueryEa_EaListLength = 5,       // int
  TARN_QueryEa_EaIndex = 6,            // int
  TARN_QueryEa_RestartScan = 7,        // bool
  TARN_QueryEa_BytesReturned = 8,      // -> int
  TARN_QueryEa_HandleRef = 9,          // int64*
  TARN_QueryEa_FileContext = 10,       // context
  TARN_QueryEa_HandleContext = 11,     // context
  TARN_QueryEa_ResultCode = 12,        // -> int
};

// Those with an empty value are deleted.
enum {
  TARN_Event_SetEa = 44,
  TARN_SetEa_FileName = 0,        // text
  TARN_SetEa_EaBuffer = 1,        // buffer
  TARN_SetEa_EaBufferLength = 2,  // int
  TARN_SetEa_HandleRef = 3,       // int64*
  TARN_SetEa_FileContext = 4,     // context
  TARN_SetEa_HandleContext = 5,   // context
  TARN_SetEa_ResultCode = 6,      // -> int
};

/* With UseFileSecurity: who owns a file, and its permission bits, in a security descriptor. Keep the bytes that SetFileSecurity
 * brings: the owner's number stands at 32 there, the group's at 48, the twelve bits at 84, each a little-endian uint32. Who
 * makes them up gives these 88 bytes, with his numbers at the same places:
 *
 *   01 00 04 80 14 00 00 00 24 00 00 00 00 00 00 00 34 00 00 00
 *   01 02 00 00 00 00 00 16 01 00 00 00 (owner)   01 02 00 00 00 00 00 16 02 00 00 00 (group)
 *   02 00 24 00 01 00 00 00 01 00 1C 00 00 00 00 00 01 03 00 00 00 00 00 05 58 00 00 00 03 00 00 00 (bits)
 *
 * A new file gets those of the program that makes it. One without a descriptor (DescriptorLength 0) belongs to who mounted.
 * What you change behind the volume counts as soon as you tell it; without MetadataCacheEnabled 20 ms later.
 */

// A DescriptorLength above BufferLength asks for more room.
enum {
  TARN_Event_GetFileSecurity = 23,
  TARN_GetFileSecurity_FileName = 0,             // text
  TARN_GetFileSecurity_SecurityInformation = 1,  // int
  TARN_GetFileSecurity_SecurityDescriptor = 2,   // -> buffer
  TARN_GetFileSecurity_BufferLength = 3,         // int
  TARN_GetFileSecurity_DescriptorLength = 4,     // -> int
  TARN_GetFileSecurity_HandleRef = 5,            // int64*
  TARN_GetFileSecurity_FileContext = 6,          // context
  TARN_GetFileSecurity_HandleContext = 7,        // context
  TARN_GetFileSecurity_ResultCode = 8,           // -> int
};

enum {
  TARN_Event_SetFileSecurity = 46,
  TARN_SetFileSecurity_FileName = 0,             // text
  TARN_SetFileSecurity_SecurityInformation = 1,  // int
  TARN_SetFileSecurity_SecurityDescriptor = 2,   // buffer
  TARN_SetFileSecurity_DescriptorLength = 3,     // int
  TARN_SetFileSecurity_HandleRef = 4,            // int64*
  TARN_SetFileSecurity_FileContext = 5,          // context
  TARN_SetFileSecurity_HandleContext = 6,        // context
  TARN_SetFileSecurity_ResultCode = 7,           // -> int
};

/* Ranges of a file. */

// Zeros, or a hole.
enum {
  TARN_Event_ZeroizeFileRange = 58,
  TARN_ZeroizeFileRange_FileName = 0,       // text
  TARN_ZeroizeFileRange_ByteOffset = 1,     // int64*
  TARN_ZeroizeFileRange_Length = 2,         // int64*
  TARN_ZeroizeFileRange_HandleRef = 3,      // int64*
  TARN_ZeroizeFileRange_FileContext = 4,    // context
  TARN_ZeroizeFileRange_HandleContext = 5,  // context
  TARN_ZeroizeFileRange_ResultCode = 6,     // -> int
};

// Pairs of offset and length, 8 bytes each, of what is not a hole.
enum {
  TARN_Event_QueryAllocatedRanges = 36,
  TARN_QueryAllocatedRanges_FileName = 0,       // text
  TARN_QueryAllocatedRanges_FileOffset = 1,     // int64*
  TARN_QueryAllocatedRanges_Length = 2,         // int64*
  TARN_QueryAllocatedRanges_Ranges = 3,         // -> buffer
  TARN_QueryAllocatedRanges_BufferLength = 4,   // int
  TARN_QueryAllocatedRanges_BytesReturned = 5,  // -> int
  TARN_QueryAllocatedRanges_HandleRef = 6,      // int64*
  TARN_QueryAllocatedRanges_FileContext = 7,    // context
  TARN_QueryAllocatedRanges_HandleContext = 8,  // context
  TARN_QueryAllocatedRanges_ResultCode = 9,     // -> int
};

/* Control codes that only you know. */

// Of a file or folder: ioctl. May be left out.
enum {
  TARN_Event_Fsctl = 19,
  TARN_Fsctl_FileName = 0,       // text
  TARN_Fsctl_ControlCode = 1,    // int
  TARN_Fsctl_Input = 2,          // buffer
  TARN_Fsctl_InputLength = 3,    // int
  TARN_Fsctl_Output = 4,         // -> buffer
  TARN_Fsctl_OutputLength = 5,   // int
  TARN_Fsctl_BytesReturned = 6,  // -> int
  TARN_Fsctl_FileContext = 7,    // context
  TARN_Fsctl_ResultCode = 8,     // -> int; begins as 1, unknown code
};

/* Events that don't come from a mounted folder, whatever is set: the system answers programs itself, as for locks, or has no
 * such question. They need no handlers. */

enum {
  TARN_Event_SetVolumeLabel = 52,
  TARN_SetVolumeLabel_VolumeLabel = 0,  // text
  TARN_SetVolumeLabel_ResultCode = 1,   // -> int
};

// One name of the file at a time, until LinkFound stays 0. ParentId is the FileId of the name's folder.
enum {
  TARN_Event_EnumerateHardLinks = 15,
  TARN_EnumerateHardLinks_FileName = 0,            // text
  TARN_EnumerateHardLinks_LinkFound = 1,           // -> bool
  TARN_EnumerateHardLinks_LinkName = 2,            // -> text
  TARN_EnumerateHardLinks_ParentId = 3,            // -> int64*
  TARN_EnumerateHardLinks_HandleRef = 4,           // int64*
  TARN_EnumerateHardLinks_FileContext = 5,         // context
  TARN_EnumerateHardLinks_HandleContext = 6,       // context
  TARN_EnumerateHardLinks_EnumerationContext = 7,  // context
  TARN_EnumerateHardLinks_ResultCode = 8,          // -> int
};

enum {
  TARN_Event_CloseHardLinksEnumeration = 5,
  TARN_CloseHardLinksEnumeration_FileName = 0,            // text
  TARN_CloseHardLinksEnumeration_HandleRef = 1,           // int64*
  TARN_CloseHardLinksEnumeration_FileContext = 2,         // context
  TARN_CloseHardLinksEnumeration_HandleContext = 3,       // context
  TARN_CloseHardLinksEnumeration_EnumerationContext = 4,  // context
  TARN_CloseHardLinksEnumeration_ResultCode = 5,          // -> int
};

enum {
  TARN_Event_DeleteReparsePoint = 12,
  TARN_DeleteReparsePoint_FileName = 0,       // text
  TARN_DeleteReparsePoint_Buffer = 1,         // buffer
  TARN_DeleteReparsePoint_BufferLength = 2,   // int
  TARN_DeleteReparsePoint_HandleRef = 3,      // int64*
  TARN_DeleteReparsePoint_FileContext = 4,    // context
  TARN_DeleteReparsePoint_HandleContext = 5,  // context
  TARN_DeleteReparsePoint_ResultCode = 6,     // -> int
};

enum {
  TARN_Event_LockFile = 31,
  TARN_LockFile_FileName = 0,         // text
  TARN_LockFile_ByteOffset = 1,       // int64*
  TARN_LockFile_Length = 2,           // int64*
  TARN_LockFile_Key = 3,              // int
  TARN_LockFile_ExclusiveLock = 4,    // bool
  TARN_LockFile_FailImmediately = 5,  // bool
  TARN_LockFile_HandleRef = 6,        // int64*
  TARN_LockFile_FileContext = 7,      // context
  TARN_LockFile_HandleContext = 8,    // context
  TARN_LockFile_ResultCode = 9,       // -> int
};

// ByteOffset and Length are -1 for all locks.
enum {
  TARN_Event_UnlockFile = 53,
  TARN_UnlockFile_FileName = 0,       // text
  TARN_UnlockFile_ByteOffset = 1,     // int64*
  TARN_UnlockFile_Length = 2,         // int64*
  TARN_UnlockFile_Key = 3,            // int
  TARN_UnlockFile_HandleRef = 4,      // int64*
  TARN_UnlockFile_FileContext = 5,    // context
  TARN_UnlockFile_HandleContext = 6,  // context
  TARN_UnlockFile_ResultCode = 7,     // -> int
};

enum {
  TARN_Event_EnumerateNamedStreams = 16,
  TARN_EnumerateNamedStreams_FileName = 0,              // text
  TARN_EnumerateNamedStreams_NamedStreamFound = 1,      // -> bool
  TARN_EnumerateNamedStreams_StreamName = 2,            // -> text
  TARN_EnumerateNamedStreams_StreamSize = 3,            // -> int64*
  TARN_EnumerateNamedStreams_StreamAllocationSize = 4,  // -> int64*
  TARN_EnumerateNamedStreams_HandleRef = 5,             // int64*
  TARN_EnumerateNamedStreams_FileContext = 6,           // context
  TARN_EnumerateNamedStreams_HandleContext = 7,         // context
  TARN_EnumerateNamedStreams_EnumerationContext = 8,    // context
  TARN_EnumerateNamedStreams_ResultCode = 9,            // -> int
};

enum {
  TARN_Event_CloseNamedStreamsEnumeration = 6,
  TARN_CloseNamedStreamsEnumeration_FileName = 0,            // text
  TARN_CloseNamedStreamsEnumeration_HandleRef = 1,           // int64*
  TARN_CloseNamedStreamsEnumeration_FileContext = 2,         // context
  TARN_CloseNamedStreamsEnumeration_HandleContext = 3,       // context
  TARN_CloseNamedStreamsEnumeration_EnumerationContext = 4,  // context
  TARN_CloseNamedStreamsEnumeration_ResultCode = 5,          // -> int
};

enum {
  TARN_Event_GetFileNameByFileId = 22,
  TARN_GetFileNameByFileId_FileId = 0,      // int64*
  TARN_GetFileNameByFileId_FilePath = 1,    // -> text
  TARN_GetFileNameByFileId_ResultCode = 2,  // -> int
};

// The volume's. May be left out, as SetObjectId: the library remembers it.
enum {
  TARN_Event_GetObjectId = 24,
  TARN_GetObjectId_FileName = 0,        // text
  TARN_GetObjectId_Reserved = 1,        // int
  TARN_GetObjectId_ObjectId = 2,        // -> buffer
  TARN_GetObjectId_Length = 3,          // int
  TARN_GetObjectId_Extended = 4,        // -> buffer
  TARN_GetObjectId_ExtendedLength = 5,  // int
  TARN_GetObjectId_ResultCode = 6,      // -> int
};

enum {
  TARN_Event_SetObjectId = 48,
  TARN_SetObjectId_FileName = 0,        // text
  TARN_SetObjectId_Reserved = 1,        // int
  TARN_SetObjectId_ObjectId = 2,        // buffer
  TARN_SetObjectId_Length = 3,          // int
  TARN_SetObjectId_Extended = 4,        // buffer
  TARN_SetObjectId_ExtendedLength = 5,  // int
  TARN_SetObjectId_ResultCode = 6,      // -> int
};

enum {
  TARN_Event_DeleteObjectId = 11,
  TARN_DeleteObjectId_FileName = 0,    // text
  TARN_DeleteObjectId_ResultCode = 1,  // -> int
};

enum {
  TARN_Event_QueryQuotas = 39,
  TARN_QueryQuotas_Sid = 0,                 // buffer
  TARN_QueryQuotas_SidLength = 1,           // int
  TARN_QueryQuotas_Index = 2,               // int
  TARN_QueryQuotas_QuotaFound = 3,          // -> bool
  TARN_QueryQuotas_QuotaUsed = 4,           // -> int64*
  TARN_QueryQuotas_QuotaThreshold = 5,      // -> int64*
  TARN_QueryQuotas_QuotaLimit = 6,          // -> int64*
  TARN_QueryQuotas_SidOut = 7,              // -> buffer
  TARN_QueryQuotas_SidOutLength = 8,        // int
  TARN_QueryQuotas_EnumerationContext = 9,  // context
  TARN_QueryQuotas_ResultCode = 10,         // -> int
};

enum {
  TARN_Event_SetQuotas = 49,
  TARN_SetQuotas_Sid = 0,                 // buffer
  TARN_SetQuotas_SidLength = 1,           // int
  TARN_SetQuotas_RemoveQuota = 2,         // bool
  TARN_SetQuotas_QuotaFound = 3,          // -> bool
  TARN_SetQuotas_QuotaUsed = 4,           // int64*
  TARN_SetQuotas_QuotaThreshold = 5,      // int64*
  TARN_SetQuotas_QuotaLimit = 6,          // int64*
  TARN_SetQuotas_EnumerationContext = 7,  // context
  TARN_SetQuotas_ResultCode = 8,          // -> int
};

enum {
  TARN_Event_CloseQuotasEnumeration = 7,
  TARN_CloseQuotasEnumeration_EnumerationContext = 0,  // context
  TARN_CloseQuotasEnumeration_ResultCode = 1,          // -> int
};

enum {
  TARN_Event_GetDefaultQuotaInfo = 20,
  TARN_GetDefaultQuotaInfo_DefaultQuotaThreshold = 0,  // -> int64*
  TARN_GetDefaultQuotaInfo_DefaultQuotaLimit = 1,      // -> int64*
  TARN_GetDefaultQuotaInfo_QuotaControlFlags = 2,      // -> int64*
  TARN_GetDefaultQuotaInfo_ResultCode = 3,             // -> int
};

enum {
  TARN_Event_SetDefaultQuotaInfo = 43,
  TARN_SetDefaultQuotaInfo_DefaultQuotaThreshold = 0,  // int64*
  TARN_SetDefaultQuotaInfo_DefaultQuotaLimit = 1,      // int64*
  TARN_SetDefaultQuotaInfo_QuotaControlFlags = 2,      // int64*
  TARN_SetDefaultQuotaInfo_ResultCode = 3,             // -> int
};

enum {
  TARN_Event_SetValidDataLength = 51,
  TARN_SetValidDataLength_FileName = 0,         // text
  TARN_SetValidDataLength_ValidDataLength = 1,  // int64*
  TARN_SetValidDataLength_HandleRef = 2,        // int64*
  TARN_SetValidDataLength_FileContext = 3,      // context
  TARN_SetValidDataLength_HandleContext = 4,    // context
  TARN_SetValidDataLength_ResultCode = 5,       // -> int
};

enum {
  TARN_Event_QueryCompressionInfo = 37,
  TARN_QueryCompressionInfo_FileName = 0,         // text
  TARN_QueryCompressionInfo_CompressionInfo = 1,  // -> int64*
  TARN_QueryCompressionInfo_HandleRef = 2,        // int64*
  TARN_QueryCompressionInfo_FileContext = 3,      // context
  TARN_QueryCompressionInfo_HandleContext = 4,    // context
  TARN_QueryCompressionInfo_ResultCode = 5,       // -> int
};

enum {
  TARN_Event_OffloadReadFile = 33,
  TARN_OffloadReadFile_FileName = 0,         // text
  TARN_OffloadReadFile_TokenTimeToLive = 1,  // int
  TARN_OffloadReadFile_FileOffset = 2,       // int64*
  TARN_OffloadReadFile_CopyLength = 3,       // int64*
  TARN_OffloadReadFile_TransferLength = 4,   // -> int64*
  TARN_OffloadReadFile_TokenType = 5,        // -> int
  TARN_OffloadReadFile_TokenId = 6,          // -> buffer
  TARN_OffloadReadFile_TokenIdCapacity = 7,  // int64*
  TARN_OffloadReadFile_TokenIdLength = 8,    // -> int
  TARN_OffloadReadFile_OffloadFlags = 9,     // -> int
  TARN_OffloadReadFile_HandleRef = 10,       // int64*
  TARN_OffloadReadFile_FileContext = 11,     // context
  TARN_OffloadReadFile_HandleContext = 12,   // context
  TARN_OffloadReadFile_ResultCode = 13,      // -> int
};

enum {
  TARN_Event_OffloadWriteFile = 34,
  TARN_OffloadWriteFile_FileName = 0,        // text
  TARN_OffloadWriteFile_FileOffset = 1,      // int64*
  TARN_OffloadWriteFile_CopyLength = 2,      // int64*
  TARN_OffloadWriteFile_TransferOffset = 3,  // int64*
  TARN_OffloadWriteFile_TransferLength = 4,  // -> int64*
  TARN_OffloadWriteFile_TokenType = 5,       // int
  TARN_OffloadWriteFile_TokenId = 6,         // buffer
  TARN_OffloadWriteFile_TokenIdLength = 7,   // int64*
  TARN_OffloadWriteFile_OffloadFlags = 8,    // -> int
  TARN_OffloadWriteFile_HandleRef = 9,       // int64*
  TARN_OffloadWriteFile_FileContext = 10,    // context
  TARN_OffloadWriteFile_HandleContext = 11,  // context
  TARN_OffloadWriteFile_ResultCode = 12,     // -> int
};

// A control code of the volume.
enum {
  TARN_Event_Ioctl = 29,
  TARN_Ioctl_FileName = 0,       // text
  TARN_Ioctl_ControlCode = 1,    // int
  TARN_Ioctl_Input = 2,          // buffer
  TARN_Ioctl_InputLength = 3,    // int
  TARN_Ioctl_Output = 4,         // -> buffer
  TARN_Ioctl_OutputLength = 5,   // int
  TARN_Ioctl_BytesReturned = 6,  // -> int
  TARN_Ioctl_ResultCode = 7,     // -> int; begins as 1, unknown code
};

// Of all families; only for who knows the codes.
enum {
  TarnConnect_Event_PlatformRequest = 2004,
  TarnConnect_PlatformRequest_RequestCode = 0,  // int
  TarnConnect_PlatformRequest_Values = 1,       // int64 array
  TarnConnect_PlatformRequest_Lengths = 2,      // int array
};

/* ---- FUSE: a virtual volume in FUSE-style operations ----
 *
 * Initialize and Mount bring it up, Unmount or Destroy ends it. For Ctrl+C see TARN; the event `Destroy` stands for `Ejected`.
 *
 * Paths begin with "/", which is the root, and have "/" between their parts. Result is 0 or a negative errno, for Read and
 * Write also the number of bytes; -ENOTDIR and -EISDIR reach programs as EINVAL, -ENODEV, -ENXIO and -ESPIPE as EIO. An event
 * that you don't know needs -ENOSYS, or -EROFS where nothing can be changed. Times count 100 ns from 1601 on, in UTC:
 * FileTimeToUnixTime and UnixTimeToFileTime convert them.
 *
 * What programs do, and the events that come of it:
 *   look at a name   GetAttr
 *   list a folder    ReadDir, which calls FillDir for each entry
 *   read             Open, Read, Flush, Release
 *   write anew       Create (Open and Truncate if it exists), Write, Flush, Release
 *   make a folder    MkDir
 *   delete           Open, Access with 2, Flush, Release, Unlink; ReadDir, Access with 2, RmDir for a folder
 *   rename           Open, Rename, Flush, Release; Rename alone for a folder. What is open in it has a new path then
 * Which looks into the volume your handlers have to leave stands at TARN.
 * A file that is replaced while a program has it open is first renamed to ".tarn-replaced-" and 16 digits of hexadecimal. Where a
 * file can have two names, leave it the old one, too: then the name is never missing. Should it be renamed back, only the hidden
 * one goes.
 * A program that closes a file doesn't wait for Flush and Release: it hears of errors from Write and FSync. So GetAttr and
 * ReadDir have to tell the size of what is written, also before these two come: with the old one `cp -a` and `diff -r` see an
 * empty file.
 * Many, as git and tar, give up when UTime, Chmod or Chown fail: a volume that doesn't keep these answers 0.
 *
 * The system keeps names, sizes and what was read, for ten minutes. If your files also change behind the volume, set these
 * three by Config before Mount, and let MTime change with the contents: MetadataCacheEnabled=False,
 * NonExistentFilesCacheEnabled=False and AllowReadOutsideEof=True. Another Ino under a path is another file then: who has the old
 * one open keeps it, by its FileHandle alone, as its path leads nowhere any more. Without Ino, 0, nobody notices.
 */
enum {
  FUSE_Property_SerializeEvents = 12,         // int 0, until Mount; 1: one at a time
  FUSE_Property_StorageCharacteristics = 13,  // int 16, until Mount; 16: it may be ejected, as by umount
  FUSE_Property_UserValue64 = 14,             // int64 0; yours

  // Which programs may use the volume. The lists are read only.
  FUSE_Property_ProcessRestrictionsEnabled = 11,     // int 0; the two lists count
  FUSE_Property_AccessDeniedProcessCount = 1,        // int
  FUSE_Property_AccessDeniedProcessAccessMask = 2,   // int
  FUSE_Property_AccessDeniedProcessSwitch = 3,       // int
  FUSE_Property_AccessDeniedProcessId = 4,           // int
  FUSE_Property_AccessDeniedProcessName = 5,         // text
  FUSE_Property_AccessGrantedProcessCount = 6,       // int
  FUSE_Property_AccessGrantedProcessAccessMask = 7,  // int
  FUSE_Property_AccessGrantedProcessSwitch = 8,      // int
  FUSE_Property_AccessGrantedProcessId = 9,          // int
  FUSE_Property_AccessGrantedProcessName = 10,       // text
};

/* Settings of Config, as "Name=value" or "Name" to ask; those of TARN, and:
 *   Timeout 30000, until Mount              of an event, in ms; 0 for none. Programs get ETIMEDOUT then, but what the handler
 *                                           still does is done all the same
 *   MetadataCacheEnabled, NonExistentFilesCacheEnabled True, until Mount   what the system keeps
 *   FastRenameMove True, FireSetFileSizeOnWrite False, until Mount
 *   StorageCharacteristics 16, StorageType 0, until Mount
 *   WindowsVolumeLabel                      the volume's label; kept, and without effect here
 *   AsyncMountingPointNotifications True
 *   AuthenticationId 0                      -1 mounts for your own programs alone; 0 lets other users in, as far as
 *                                           the files' owners and permissions do
 */
enum {
  FUSE_Method_Initialize = 16,  // text ProductGuid: any of your own, "{…}"; before the first Mount
  // text MountingPoint: an absolute path of an empty folder, or "Z:", as in TARN
  FUSE_Method_Mount = 18,
  FUSE_Method_Unmount = 23,  // nothing
  FUSE_Method_Config = 4,    // text "Name=value" to set, "Name" to ask -> text

  // For the handler of ReadDir, once for each entry but "." and "..": the slots stand below. -> int. It fails for a name that
  // is not UTF-8 (TarnConnect_Error_NoText): go on with the next one.
  FUSE_Method_FillDir = 7,

  FUSE_Method_FileTimeToUnixTime = 6,     // int64* FileTime -> int64, seconds since 1970
  FUSE_Method_FileTimeToNanoseconds = 5,  // int64* FileTime -> int, the part below a second
  FUSE_Method_UnixTimeToFileTime = 22,    // int64* Seconds, int Nanoseconds -> int64

  // In an event: who asks.
  FUSE_Method_GetOriginatorProcessId = 11,    // -> int
  FUSE_Method_GetOriginatorProcessName = 12,  // -> text
  FUSE_Method_GetOriginatorThreadId = 13,     // -> int
  FUSE_Method_GetOriginatorToken = 14,        // -> int64, a file descriptor for you to close

  // Which programs may open its files, as in TARN.
  FUSE_Method_AddDeniedProcess = 2,       // text ProcessName, int ProcessId, bool Switch, int AccessMask
  FUSE_Method_AddGrantedProcess = 3,      // text ProcessName, int ProcessId, bool Switch, int AccessMask
  FUSE_Method_RemoveDeniedProcess = 19,   // text ProcessName, int ProcessId
  FUSE_Method_RemoveGrantedProcess = 20,  // text ProcessName, int ProcessId

  FUSE_Method_GetModuleStatus = 8,   // text ProductGuid, int Module (2) -> int
  FUSE_Method_GetModuleVersion = 9,  // text ProductGuid -> int64

  // As those of `TARN`, but with Flags before Modules.
  FUSE_Method_Install = 17,    // text Cabinet, text ProductGuid, text Path, int Flags, int Modules -> int
  FUSE_Method_Uninstall = 21,  // text Cabinet, text ProductGuid, text Path, int Flags -> int
};

// The parameters of FillDir.
enum {
  FUSE_FillDir_FillerInfo = 0,  // int64*: the event's own slot
  FUSE_FillDir_Name = 1,        // text
  FUSE_FillDir_Ino = 2,         // int64*
  FUSE_FillDir_Mode = 3,        // int, as GetAttr has it
  FUSE_FillDir_Uid = 4,         // int: not used yet, nor are the next two
  FUSE_FillDir_Gid = 5,         // int
  FUSE_FillDir_LinkCount = 6,   // int
  FUSE_FillDir_Size = 7,        // int64*
  FUSE_FillDir_ATime = 8,       // int64*
  FUSE_FillDir_MTime = 9,       // int64*
  FUSE_FillDir_CTime = 10,      // int64*
  FUSE_FillDir_Result = 11,     // -> int; not 0: it failed, answer with it; `count` is 11
};

/* Events of every volume. */

// What does a path lead to? -ENOENT for nothing. Mode begins as that of a folder for "/".
enum {
  FUSE_Event_GetAttr = 11,
  FUSE_GetAttr_Path = 0,        // text
  FUSE_GetAttr_FileHandle = 1,  // int64*; 0
  FUSE_GetAttr_Ino = 2,         // -> int64*
  FUSE_GetAttr_Mode = 3,        // -> int; 0x4000 folder or 0x8000 file, and the twelve permission bits
  FUSE_GetAttr_Uid = 4,         // -> int; begins as your own user
  FUSE_GetAttr_Gid = 5,         // -> int; and group
  FUSE_GetAttr_LinkCount = 6,   // -> int; not used yet
  FUSE_GetAttr_Size = 7,        // -> int64*
  FUSE_GetAttr_ATime = 8,       // -> int64*
  FUSE_GetAttr_MTime = 9,       // -> int64*
  FUSE_GetAttr_CTime = 10,      // -> int64*
  FUSE_GetAttr_Result = 11,     // -> int
};

// List a folder: call FillDir for each entry.
enum {
  FUSE_Event_ReadDir = 17,
  FUSE_ReadDir_Path = 0,        // text
  FUSE_ReadDir_FillerInfo = 1,  // int64*; for FillDir
  FUSE_ReadDir_Result = 2,      // -> int
};

// A file that exists is opened; to read and write at first, also by who only reads. Refuse that if it can't be written, and it
// is opened again to read.
enum {
  FUSE_Event_Open = 15,
  FUSE_Open_Path = 0,        // text
  FUSE_Open_Flags = 1,       // int; the last two bits: 0 read, 1 write, 2 both
  FUSE_Open_OptionBit0 = 2,  // -> int
  FUSE_Open_OptionBit1 = 3,  // -> int
  FUSE_Open_OptionBit3 = 4,  // -> int
  FUSE_Open_FileHandle = 5,  // -> int64*; yours; not 0
  FUSE_Open_Result = 6,      // -> int
};

// Put what the file has from Offset on into Buffer; fewer bytes than Size are its end.
enum {
  FUSE_Event_Read = 16,
  FUSE_Read_Path = 0,        // text
  FUSE_Read_FileHandle = 1,  // int64*
  FUSE_Read_Buffer = 2,      // -> buffer
  FUSE_Read_Size = 3,        // int64*
  FUSE_Read_Offset = 4,      // int64*
  FUSE_Read_Result = 5,      // -> int; the number of bytes
};

// A program has closed the file; it hears no error any more. May be left out.
enum {
  FUSE_Event_Flush = 9,
  FUSE_Flush_Path = 0,        // text
  FUSE_Flush_FileHandle = 1,  // int64*
  FUSE_Flush_Result = 2,      // -> int
};

// The file is closed. May be left out.
enum {
  FUSE_Event_Release = 18,
  FUSE_Release_Path = 0,        // text
  FUSE_Release_FileHandle = 1,  // int64*
  FUSE_Release_Flags = 2,       // int
  FUSE_Release_Result = 3,      // -> int
};

// May be left out; programs then believe the volume is full.
enum {
  FUSE_Event_StatFS = 21,
  FUSE_StatFS_Path = 0,               // text
  FUSE_StatFS_BlockSize = 1,          // -> int64*
  FUSE_StatFS_TotalBlocks = 2,        // -> int64*
  FUSE_StatFS_FreeBlocks = 3,         // -> int64*
  FUSE_StatFS_AvailableBlocks = 4,    // -> int64*; not used, nor are the next three
  FUSE_StatFS_TotalFiles = 5,         // -> int64*
  FUSE_StatFS_FreeFiles = 6,          // -> int64*
  FUSE_StatFS_MaxFilenameLength = 7,  // -> int
  FUSE_StatFS_Result = 8,             // -> int
};

/* Events of a volume that can be written to. */

// Make a file and open it.
enum {
  FUSE_Event_Create = 5,
  FUSE_Create_Path = 0,        // text
  FUSE_Create_Mode = 1,        // int, as GetAttr has it
  FUSE_Create_FileHandle = 2,  // -> int64*; yours; not 0
  FUSE_Create_Result = 3,      // -> int
};

enum {
  FUSE_Event_Write = 25,
  FUSE_Write_Path = 0,        // text
  FUSE_Write_FileHandle = 1,  // int64*
  FUSE_Write_WritePage = 2,   // int; 0
  FUSE_Write_Offset = 3,      // int64*
  FUSE_Write_Buffer = 4,      // buffer
  FUSE_Write_Size = 5,        // int64*
  FUSE_Write_Result = 6,      // -> int; the number of bytes
};

// Cut the file, or make it longer with zeros.
enum {
  FUSE_Event_Truncate = 22,
  FUSE_Truncate_Path = 0,        // text
  FUSE_Truncate_FileHandle = 1,  // int64*
  FUSE_Truncate_Size = 2,        // int64*
  FUSE_Truncate_Result = 3,      // -> int
};

// A wish to have room for this many bytes. May be left out.
enum {
  FUSE_Event_FAllocate = 8,
  FUSE_FAllocate_Path = 0,        // text
  FUSE_FAllocate_FileHandle = 1,  // int64*
  FUSE_FAllocate_Mode = 2,        // int; 1: the file keeps its size
  FUSE_FAllocate_Offset = 3,      // int64*
  FUSE_FAllocate_Length = 4,      // int64*
  FUSE_FAllocate_Result = 5,      // -> int
};

enum {
  FUSE_Event_MkDir = 14,
  FUSE_MkDir_Path = 0,    // text
  FUSE_MkDir_Mode = 1,    // int, as GetAttr has it
  FUSE_MkDir_Result = 2,  // -> int
};

// Asked before a file or folder is deleted.
enum {
  FUSE_Event_Access = 1,
  FUSE_Access_Path = 0,    // text
  FUSE_Access_Mask = 1,    // int; 2: write
  FUSE_Access_Result = 2,  // -> int
};

// Delete a file.
enum {
  FUSE_Event_Unlink = 23,
  FUSE_Unlink_Path = 0,    // text
  FUSE_Unlink_Result = 1,  // -> int
};

// Delete a folder, which is empty.
enum {
  FUSE_Event_RmDir = 20,
  FUSE_RmDir_Path = 0,    // text
  FUSE_RmDir_Result = 1,  // -> int
};

// NewPath may be there: replace it in one step, as rename(2) does. But with Flags 1 answer EEXIST then, or EINVAL if you can't: then the
// event comes once more with 0.
enum {
  FUSE_Event_Rename = 19,
  FUSE_Rename_OldPath = 0,  // text
  FUSE_Rename_NewPath = 1,  // text
  FUSE_Rename_Flags = 2,    // int
  FUSE_Rename_Result = 3,   // -> int
};

// Change the twelve permission bits.
enum {
  FUSE_Event_Chmod = 2,
  FUSE_Chmod_Path = 0,        // text
  FUSE_Chmod_FileHandle = 1,  // int64*; 0
  FUSE_Chmod_Mode = 2,        // int
  FUSE_Chmod_Result = 3,      // -> int
};

// Change the owner and the group; also after Create and MkDir, when a program of another user makes something.
enum {
  FUSE_Event_Chown = 3,
  FUSE_Chown_Path = 0,        // text
  FUSE_Chown_FileHandle = 1,  // int64*; 0
  FUSE_Chown_Uid = 2,         // int
  FUSE_Chown_Gid = 3,         // int
  FUSE_Chown_Result = 4,      // -> int
};

enum {
  FUSE_Event_UTime = 24,
  FUSE_UTime_Path = 0,        // text
  FUSE_UTime_FileHandle = 1,  // int64*; 0
  FUSE_UTime_ATime = 2,       // int64*; 0 leaves it
  FUSE_UTime_MTime = 3,       // int64*; 0 leaves it
  FUSE_UTime_Result = 4,      // -> int
};

// A program wants everything to be on the disk.
enum {
  FUSE_Event_FSync = 10,
  FUSE_FSync_Path = 0,        // text
  FUSE_FSync_FileHandle = 1,  // int64*
  FUSE_FSync_DataSync = 2,    // int; 0
  FUSE_FSync_Result = 3,      // -> int
};

// Those of programs on a mounted folder are the system's own.
enum {
  FUSE_Event_Lock = 13,
  FUSE_Lock_Path = 0,        // text
  FUSE_Lock_FileHandle = 1,  // int64*
  FUSE_Lock_LockType = 2,    // int; 0 shared, 1 exclusive, 2 unlock
  FUSE_Lock_Start = 3,       // int64*
  FUSE_Lock_Length = 4,      // int64*
  FUSE_Lock_Cmd = 5,         // int; 6 try once, 7 wait
  FUSE_Lock_LockOwner = 6,   // int64*
  FUSE_Lock_Pid = 7,         // -> int
  FUSE_Lock_Result = 8,      // -> int
};

// Never comes.
enum {
  FUSE_Event_CopyFileRange = 4,
  FUSE_CopyFileRange_PathIn = 0,         // text
  FUSE_CopyFileRange_FileHandleIn = 1,   // int64*
  FUSE_CopyFileRange_OffsetIn = 2,       // int64*
  FUSE_CopyFileRange_PathOut = 3,        // text
  FUSE_CopyFileRange_FileHandleOut = 4,  // int64*
  FUSE_CopyFileRange_OffsetOut = 5,      // int64*
  FUSE_CopyFileRange_Size = 6,           // int64*
  FUSE_CopyFileRange_Flags = 7,          // int
  FUSE_CopyFileRange_Result = 8,         // -> int
};

/* The volume's life. All may be left out. */

// The first event. An error refuses the mount.
enum {
  FUSE_Event_Init = 12,
  FUSE_Init_Result = 0,  // -> int
};

// The last one: the volume is unmounted, perhaps by somebody else.
enum { FUSE_Event_Destroy = 6 };

// An event's handler has failed and not said why, or something went wrong in the background.
enum {
  FUSE_Event_Error = 7,
  FUSE_Error_ErrorCode = 0,    // int
  FUSE_Error_Description = 1,  // text
};

/* ---- TarnCache: remote files kept in a local container ----
 *
 * Your handlers of ReadData and WriteData reach the files, wherever they are; the cache keeps what was read, takes what is
 * written, and brings it to WriteData later. A file has the id that you give it. So a letter gets into a slow folder:
 *
 *    static int32_t OnEvent(int64_t user_data, int32_t event, int32_t count, int64_t* v, int32_t* lengths) {
 *      if (event != TarnCache_Event_ReadData && event != TarnCache_Event_WriteData) return 0;
 *      int64_t size = v[TarnCache_ReadData_BytesToRead], done = 0;  // WriteData has the same slots
 *      if (size == 0) return 0;
 *      int file = open((char*)v[TarnCache_ReadData_FileId], O_RDWR | O_CREAT, 0600);
 *      void* bytes = (void*)v[TarnCache_ReadData_Buffer];
 *      int64_t position = *(int64_t*)v[TarnCache_ReadData_Position];
 *      if (event == TarnCache_Event_ReadData) done = pread(file, bytes, size, position);
 *      if (event == TarnCache_Event_WriteData) done = pwrite(file, bytes, size, position);
 *      if (event == TarnCache_Event_WriteData && lseek(file, 0, SEEK_END) > v[TarnCache_WriteData_FileSize])
 *        if (ftruncate(file, v[TarnCache_WriteData_FileSize])) done = 0;
 *      close(file);
 *      v[TarnCache_ReadData_BytesRead] = done < 0 ? 0 : done;
 *      if (done <= 0) v[TarnCache_ReadData_ResultCode] = TarnCache_Result_Failed;
 *      return 0;
 *    }
 *
 *    int main(void) {
 *      void* cache = TarnConnect_TarnCache_Create(OnEvent, 0, NULL, 0);
 *      TarnConnect_TarnCache_Set(cache, TarnCache_Property_Location, 0, (intptr_t)"/var/tmp/letters", 0);
 *      TarnConnect_TarnCache_Set(cache, TarnCache_Property_CacheName, 0, (intptr_t)"data", 0);
 *      intptr_t file = (intptr_t)"/mnt/slow/letter", text = (intptr_t)"Dear reader";
 *      int64_t size = 0, prefetch = 0, position = 0;
 *      int64_t key[] = {(intptr_t)"", 1, 0}, opening[] = {file, (intptr_t)&size, (intptr_t)&prefetch, 0, 0};
 *      int64_t writing[] = {file, (intptr_t)&position, text, 0, 11, 0}, closing[] = {file, 2, 1, 0};
 *      int32_t lengths[6] = {0, 0, 11};  // of the text
 *      int error = TarnConnect_TarnCache_Do(cache, TarnCache_Method_OpenCache, 2, key, lengths, NULL);
 *      if (!error) error = TarnConnect_TarnCache_Do(cache, TarnCache_Method_OpenFile, 4, opening, lengths, NULL);
 *      if (!error) error = TarnConnect_TarnCache_Do(cache, TarnCache_Method_WriteFile, 5, writing, lengths, NULL);
 *      if (!error) error = TarnConnect_TarnCache_Do(cache, TarnCache_Method_CloseFileEx, 3, closing, lengths, NULL);
 *      TarnConnect_TarnCache_Destroy(cache);
 *      return error;
 *    }
 *
 * - When the last CloseFile of a file, or CloseCache, has returned 0, its changes are in the container or at the backend.
 * - While a file stays open, a change is in the container a few seconds after WriteFile, or when FlushFile has returned 0.
 *   A new size is there before a tag or an id that comes after it.
 * - After a crash no changed byte counts as unchanged, and no byte as present that was never stored.
 * - When memory has run out, which is 200 or 0x08001101, or the container's disk has failed, 1117, close the cache and open it
 *   again. Nothing that was safe is lost, and until then WriteData may get nothing: the container couldn't note it.
 * - A file's context also comes after its last CloseFile: until all is written back, and with BeforePurge as long as the cache is
 *   open. Give it the same one at each OpenFile: another may come in the middle of an upload or download.
 * - Only the container of a closed cache can be copied, or one in a snapshot of the disk.
 * - A file that SetFileSize makes longer takes no room. But one write into its middle stores the zeros before or behind it: some
 *   gigabytes in one of 100 GB.
 *
 * The next start goes on with what is not written back: open and close each file that EnumerateCachedFiles lists for 0x1.
 *
 * A handler may call any method that doesn't wait for its event. FlushFile, the last CloseFile and DeleteFile of the same
 * file would wait for ever, and so would OpenFile while the last CloseFile waits for the event, and in WriteData also
 * SetFileSize and OpenFile with a smaller size: a file is cut when nothing of its old size is on its way any more. With
 * SerializationMode 1 and 2 that holds for ReadData as well. While a file grows by writing through (CacheMode 2 and 3), WriteFile,
 * TouchFile and SetFileSize wait there, too. The methods that open, close, delete or repair the cache answer 0x48000007 there.
 *
 * Properties marked "any time" may also change while a cache is open; Location and CacheMode then count from the next
 * opening on. The others answer 0x48000001 meanwhile. 0x48000004 is the answer to a value that isn't taken.
 */
enum {
  TarnCache_Property_Active = 1,  // read only, bool: a cache is open
  // Changes are written back by themselves. What CloseFile leaves while it is 0 waits until the file is opened and closed once more.
  TarnCache_Property_AutoFlush = 2,         // bool 1, any time
  TarnCache_Property_Location = 3,          // text, any time: the container's folder
  TarnCache_Property_CacheName = 4,         // text: its name there
  TarnCache_Property_StorageSizeLimit = 5,  // int 0: MiB, 0 for none; beyond it files without changes go
  TarnCache_Property_DataCompression = 6,   // int 0: anything else compresses new containers
  TarnCache_Property_CloseFlushDelay = 7,   // int 30: seconds until a closed file is written back
  TarnCache_Property_FlushAfterSize = 8,    // int 1: MiB, for FlushPolicy
  TarnCache_Property_FlushAfterTime = 9,    // int 30: seconds without a write, for FlushPolicy
  TarnCache_Property_FlushPolicy = 10,      // int 2: 0 none, 1 by size, 2 by time, 3 either, 4 both
  // Among closed files; 0x48000002 without a cache.
  TarnCache_Property_HasUnflushedData = 11,      // read only, bool
  TarnCache_Property_FileDataSizeLimit = 12,     // int64 0: bytes that an open file keeps, 0 for all
  TarnCache_Property_CacheMode = 13,             // int 0, any time: one of the modes below
  TarnCache_Property_Offline = 14,               // bool 0, any time: the backend can't be reached
  TarnCache_Property_PurgeDelay = 15,            // int 30: seconds until a closed file's data goes
  TarnCache_Property_PurgeUnusedAfter = 16,      // int 2592000: seconds, for PurgeOnClose 3
  TarnCache_Property_PurgeOnClose = 17,          // int 3: 1 drops what is written back, 3 the unused, 0 none
  TarnCache_Property_ReadBlockSize = 18,         // int 1 MiB: bytes, at most 100 MiB
  TarnCache_Property_ReadingCapabilities = 19,   // int 0x418: bits; what excludes each other is sorted out
  TarnCache_Property_ResizingCapabilities = 20,  // int 0x13: Appending cuts: 0x2 anywhere, 0x8 whole blocks
  TarnCache_Property_SerializationMode = 21,     // int 3: 1 one event at a time, 2 one for each file; 0 to 4
  TarnCache_Property_StorageSize = 22,           // read only, int64: as last reported, like the next five
  TarnCache_Property_StatusFileId = 23,          // read only, text
  TarnCache_Property_StatusOperation = 24,       // read only, int: 0 none, 4 reading, 5 writing
  TarnCache_Property_CachedDataSize = 25,        // read only, int64
  TarnCache_Property_UnflushedDataSize = 26,     // read only, int64
  TarnCache_Property_UnflushedFileCount = 27,    // read only, int64
  TarnCache_Property_Tag = 28,                   // int64, any time: yours
  TarnCache_Property_WriteBlockSize = 29,        // int 1 MiB: as ReadBlockSize
  TarnCache_Property_WritingCapabilities = 30,   // int 0x2428: as ReadingCapabilities
};
enum {
  TarnCache_Mode_WriteBack = 0,
  TarnCache_Mode_NeverFlush = 1,
  // Nothing is kept; wants the capabilities 0x808 and 0x2808. Changes that wait from another mode are neither read nor sent until
  // that is back: HasUnflushedData tells of them.
  TarnCache_Mode_PassThrough = 2,
  TarnCache_Mode_WriteThrough = 3,  // and kept; WriteFile's bytes go as they are, whatever the capabilities
};

/* What your handlers can do with a file, for ReadingCapabilities and WritingCapabilities: one of the first four and one of
 * the second, to write also one of the last two. By default whole blocks are read and written, wherever they begin. Handlers
 * that take any piece say 0x808 and 0x2808: then ten changed bytes send ten bytes. But 0x808 also reads no more than a call of
 * ReadFile needs, each time with one event: from a distant server 0x208 gets whole blocks, in a small part of the time.
 */
enum {
  TarnCache_Capability_Sequential = 0x1,  // only from the start of the file on
  TarnCache_Capability_Appending = 0x2,   // to write: on from where ResizingCapabilities can cut it
  TarnCache_Capability_Blockwise = 0x4,   // from any multiple of the block size
  TarnCache_Capability_Anywhere = 0x8,

  TarnCache_Capability_WholeFile = 0x100,    // all in one call, up to 100 MiB
  TarnCache_Capability_AnyLength = 0x200,    // whole blocks, and what is left of the last one
  TarnCache_Capability_WholeBlocks = 0x400,  // the last one, too: zeros follow the file's end
  TarnCache_Capability_ExactLength = 0x800,  // no more than is needed

  TarnCache_Capability_ToTheEnd = 0x1000,   // whatever follows a change is written again
  TarnCache_Capability_Fragments = 0x2000,  // only what changed
};

/* Settings of Config beside those of every family: JournalingMode (0 to 2), MaxReaderThreadsPerFile, StatsRefreshInterval
 * (milliseconds, 0 for no reports), StoreDataInFiles, and LogLevel, the process's: 0 nothing, as it begins, 1 errors, 2
 * warnings, 3 progress, 4 details. BlockSize tells that of the open cache. With JournalingMode 0 a crash can cost what the
 * cache holds.
 *
 * With StoreDataInFiles=True (False) a new cache keeps the files' bytes beside its container, not encrypted. Who deletes them
 * there also deletes changes: OpenFile is 0x48000014 then, until they are back or CheckAndRepair has given them up. 0x48000012
 * is the answer to that setting together with a key, and to modes that the capabilities don't allow: SerializationMode 4 wants
 * to read Anywhere, and not the WholeFile.
 */
enum {
  // text Key: a new container is encrypted with it, "" for none; bool CaseSensitive: of ids, in A to Z. 0x48000009 for a
  // wrong key. One that was made without a key is opened with any: empty and encrypted from then on, or as it is while it has
  // changes or local files.
  TarnCache_Method_OpenCache = 34,
  TarnCache_Method_CloseCache = 5,  // int Flush, int Purge, as of CloseFileEx, for all files; Flush 0 is as 1
  TarnCache_Method_DeleteCache = 8,  // nothing; open or not, with all that is in it
  // text Key, int Flags; 1 makes a new one when it is beyond repair: 0x48000015. After 0 the cache can be opened. What was
  // damaged is gone from it: the backend is asked for that again, also where it had changed, and of a local file it can't be
  // read. -1 for no container, -3 beyond repair, -16 for a wrong key.
  TarnCache_Method_CheckAndRepair = 3,
  TarnCache_Method_ClearCache = 4,  // bool Changed: also files with changes, bool Local: also local ones
  // int Hours; deletes closed files that were unused for so long, 0 all of them. The first one that BeforePurge postpones
  // ends it.
  TarnCache_Method_StartCleanup = 37,
  TarnCache_Method_CancelCleanup = 2,       // nothing
  TarnCache_Method_RefreshStatistics = 35,  // nothing; for StorageSize and the sizes and counts of data
  TarnCache_Method_Config = 7,              // text "Name=value" to set, "Name" to ask -> text

  // text FileId, int64* Size, int64* PrefetchSize, context. A Size of -1 leaves a file that the cache knows as it is; a
  // smaller one than before cuts it, with changes that were not written back. PrefetchSize: 0 nothing, -1 all, in the background as long
  // as the file is open. When resizing or prefetching fails, the file is open nevertheless.
  // Who asks the backend for the size lets nobody else open the file from then on until OpenFile has returned: what another thread has
  // added meanwhile would be cut.
  TarnCache_Method_OpenFile = 19,
  // text FileId, int64* Size, bool Local: it has no backend, int ReadBlockSize, int WriteBlockSize, int64* PrefetchSize,
  // context
  TarnCache_Method_OpenFileEx = 20,
  // text FileId; as AutoFlush, CloseFlushDelay, PurgeOnClose and PurgeDelay say
  TarnCache_Method_CloseFile = 11,
  // text FileId, int Flush: 0 after CloseFlushDelay, 1 not, 2 before it returns; int Purge: 0 after PurgeDelay, 1 not, 2 now.
  // The handle is closed in any case. The file's last close counts: 1 then also stops an upload that another one has asked for, and
  // the remote may have half of it until the file is opened and closed again. So take 0 also for who has only read.
  TarnCache_Method_CloseFileEx = 12,
  // text FileId, int64* Position, buffer, int Index in the buffer, int Count -> bool: false when the cache had all bytes, but the
  // backend has failed for good. All of them have to lie in the file: 0x48000004.
  TarnCache_Method_ReadFile = 22,
  TarnCache_Method_WriteFile = 32,  // the same with a buffer to write -> bool; behind its end the file grows
  // text FileId, int Mode: 0 waits, 1 begins, 2 asks; int Delay in seconds, int unused -> int: 0 nothing to write back,
  // 1 there are changes, 2 they are being written, 3 they have been. What changes meanwhile follows half a minute later, or with
  // the next call; but if the file was cut, once that rests for a second.
  TarnCache_Method_FlushFile = 15,
  // text FileId, int64* Position, int Size, bool Flush; the range counts as changed
  TarnCache_Method_TouchFile = 31,
  // text FileId; drops its data, and the tags of a closed file, unless the backend lacks some of it. So where others write to the
  // file, hold them, and call FlushFile with Mode 0 first.
  TarnCache_Method_PurgeFile = 21,
  // text FileId; from the cache alone, with its changes. 0x4800000F while it is open
  TarnCache_Method_DeleteFile = 13,
  TarnCache_Method_ResetErrors = 36,  // text FileId, or "" for the backend's permanent failure

  TarnCache_Method_FileExists = 14,   // text FileId -> bool: the cache knows it
  TarnCache_Method_GetFileSize = 17,  // text FileId -> int64
  // text FileId, int64* Size, bool KeepTail: what is new is the backend's, not zeros
  TarnCache_Method_SetFileSize = 24,
  // text FileId, int64* Size, int ReadBlockSize, int WriteBlockSize, bool KeepTail
  TarnCache_Method_SetFileSizeEx = 25,
  // text FileId, int Query: 1 has changes, 2 hasn't, 3 local, 5 open -> bool
  TarnCache_Method_GetFileStatus = 18,
  TarnCache_Method_GetFilePinned = 16,  // text FileId -> bool
  TarnCache_Method_SetFilePinned = 23,  // text FileId, bool Pinned: the cache never drops it by itself
  // text FileId, text NewFileId; also of an open file: whoever has it open goes on with the new id, as the old one may soon be another
  // file's. What is on its way meanwhile is asked for or sent again, with the new id. The backend's file has to have that, too, since only
  // changes are sent: for one that it doesn't have yet, as a copy, read all of it before, and call TouchFile for all of it then.
  // An event that is under way keeps the old id, perhaps another file's by then: look at FileContext before WriteData's bytes go there.
  TarnCache_Method_ChangeFileId = 10,

  // int Filter -> int64 Handle, -1 when there is none: 0 all files, or a sum of 0x1 with changes, 0x2 without, 0x4 local, 0x10
  // pinned
  TarnCache_Method_EnumerateCachedFiles = 9,
  // int64* Handle -> text FileId; null at the end, which closes it
  TarnCache_Method_GetNextEnumeratedFile = 33,
  TarnCache_Method_CloseEnumeration = 6,  // int64* Handle

  // Up to 65,524 bytes that you keep with a file, by numbers from 0 to 0xEFFF; those of the cache itself can't be changed:
  // 0x48000004. -27 for a tag that is missing, -8 for a closed file of which nothing is kept.
  TarnCache_Method_SetFileTag = 30,      // text FileId, int Tag, buffer
  TarnCache_Method_GetFileTag = 28,      // text FileId, int Tag -> buffer, until the thread asks again
  TarnCache_Method_GetFileTagSize = 29,  // text FileId, int Tag -> int; 0 for one that is missing
  TarnCache_Method_FileTagExists = 27,   // text FileId, int Tag -> bool
  TarnCache_Method_DeleteFileTag = 26,   // text FileId, int Tag
};

// The cache is about to write back what FlushPolicy says, or once more what has failed. It doesn't ask when a close or a call of
// yours wants it. LastUnloadTime is when the file was closed, in 100 ns from 1601 on, or now for an open one.
enum {
  TarnCache_Event_BeforeFlush = 1,
  TarnCache_BeforeFlush_FileId = 0,          // text
  TarnCache_BeforeFlush_FileContext = 1,     // context
  TarnCache_BeforeFlush_LastUnloadTime = 2,  // int64*
  TarnCache_BeforeFlush_Postpone = 3,        // -> int; for so many seconds
};

// It is about to drop a closed file, or what an open one has beyond FileDataSizeLimit.
enum {
  TarnCache_Event_BeforePurge = 2,
  TarnCache_BeforePurge_FileId = 0,          // text
  TarnCache_BeforePurge_FileContext = 1,     // context
  TarnCache_BeforePurge_LastUnloadTime = 2,  // int64*; as above
  TarnCache_BeforePurge_Postpone = 3,        // -> int; for so many seconds
};

enum { TarnCache_Event_EndCleanup = 3 };  // what the method StartCleanup has begun is over

enum {
  TarnCache_Event_Error = 4,
  TarnCache_Error_ErrorCode = 0,    // int
  TarnCache_Error_Description = 1,  // text
};

enum {
  TarnCache_Event_Log = 5,
  TarnCache_Log_LogLevel = 0,  // int
  TarnCache_Log_Message = 1,   // text
};

// ClearCache has gone through another 20 files, or the last. On its thread.
enum {
  TarnCache_Event_Progress = 6,
  TarnCache_Progress_Operation = 0,  // int; 1
  TarnCache_Progress_Done = 1,       // int64*; files
  TarnCache_Progress_Total = 2,      // int64*; -1 while it only looks which may go
  TarnCache_Progress_Cancel = 3,     // -> int; not 0: the rest stays
};

/* ReadData fills the buffer with the file's bytes from Position on, WriteData takes what is in it. Say how many bytes that
 * were: fewer than the file has there are a failure. The ResultCode begins as 0, done. A call with no bytes only says that a
 * series of calls begins or ends.
 *
 * The file has FileSize bytes after WriteData, and by default its last block comes whole: a letter of ten bytes as a MiB. Keep
 * only what lies before FileSize, or take exact pieces (WritingCapabilities 0x2808). Of several pieces the first one already has
 * the FileSize of all: cut the file to that, but let the pieces make it longer, or who follows a log there reads zeros.
 *
 * That also cuts off what others have just added to the file. To keep it, take exact pieces, and cut the file before one only when
 * SetFileSize or OpenFile has made it smaller here since the last one: to the smallest of those sizes.
 *
 * When nothing but the size changed there is no event: pass it on yourself, but only when FlushFile has sent what was written, and
 * with the file's writers held meanwhile. Else others would have an empty document, or one of zeros. (After a crash while a file was
 * overwritten there may be an event without bytes, for the sake of FileSize.)
 *
 * An error of the handler itself, by SetEventErrorAndCode or another return value than 0, counts as FileFailed: nothing of
 * the file is asked for or written back before ResetErrors. So does what the cache itself lacks meanwhile, as a file descriptor
 * for StoreDataInFiles: the file's next FlushFile answers with that.
 */
enum {
  TarnCache_Result_EndOfFile = 0x81,      // ReadData: what follows is zeros
  TarnCache_Result_Failed = 0x8D,         // it is tried again
  TarnCache_Result_FileFailed = 0x8E,     // not before ResetErrors for this file
  TarnCache_Result_BackendFailed = 0x8F,  // no event for any file before ResetErrors
};

// Bits of Flags, for handlers that work through a file in series.
enum {
  TarnCache_Flag_Next = 0x1,
  TarnCache_Flag_Ended = 0x2,       // without bytes: the series is over, though its last call didn't say so
  TarnCache_Flag_WholeFile = 0x4,   // in this one call
  TarnCache_Flag_First = 0x10,      // of a series without gaps
  TarnCache_Flag_Restarted = 0x20,  // the first, after a series that was given up
  TarnCache_Flag_Last = 0x40,
  TarnCache_Flag_FirstPiece = 0x100,  // of single pieces
  TarnCache_Flag_LastPiece = 0x200,
  TarnCache_Flag_StopsBefore = 0x1000,  // as far as is known the series doesn't reach the end of the file
  TarnCache_Flag_ReachesEnd = 0x2000,
};

enum {
  TarnCache_Event_ReadData = 7,
  TarnCache_ReadData_FileId = 0,       // text
  TarnCache_ReadData_FileContext = 1,  // context
  TarnCache_ReadData_Position = 2,     // int64*
  TarnCache_ReadData_Flags = 3,        // int
  TarnCache_ReadData_Buffer = 4,       // -> buffer
  TarnCache_ReadData_BytesToRead = 5,  // int
  TarnCache_ReadData_BytesRead = 6,    // -> int
  TarnCache_ReadData_FileSize = 7,     // int64
  TarnCache_ReadData_ResultCode = 8,   // -> int
};

enum { TarnCache_Event_StartCleanup = 8 };  // before each file that the method deletes, and before EndCleanup

// Each StatsRefreshInterval or sooner, from the first read or write on.
enum {
  TarnCache_Event_Status = 9,
  TarnCache_Status_StorageSize = 0,         // int64*
  TarnCache_Status_CachedDataSize = 1,      // int64*
  TarnCache_Status_UnflushedDataSize = 2,   // int64*
  TarnCache_Status_UnflushedFileCount = 3,  // int
  TarnCache_Status_Operation = 4,           // int; the last one, as StatusOperation
  TarnCache_Status_FileId = 5,              // text; "" if there was nothing since the last event
};

enum {
  TarnCache_Event_WriteData = 10,
  TarnCache_WriteData_FileId = 0,        // text
  TarnCache_WriteData_FileContext = 1,   // context
  TarnCache_WriteData_Position = 2,      // int64*
  TarnCache_WriteData_Flags = 3,         // int
  TarnCache_WriteData_Buffer = 4,        // buffer
  TarnCache_WriteData_BytesToWrite = 5,  // int
  TarnCache_WriteData_BytesWritten = 6,  // -> int
  TarnCache_WriteData_FileSize = 7,      // int64
  TarnCache_WriteData_ResultCode = 8,    // -> int
};

/* A drive on a remote: a volume, in either style, whose handlers work on a TarnCache. samples/remote_drive is one.
 *
 * The volume
 * - MaxWorkerThreadCount=200, or a few slow reads stop the whole volume.
 * - A program's fsync is FlushFile(id, 1, 30): safe here at once, and at the remote soon.
 * - Keep names and attributes here, too: else each look at a name takes a round trip, and offline there is nothing to see.
 * - The cache's last CloseFile of a changed file waits for the disk, and so does a program that renames the file next, as git does
 *   with thousands. Programs don't need that: let a thread of yours close it some seconds after the volume's CloseFile, when it is
 *   saved, but before a DeleteFile.
 * - DeleteFile and CloseFileEx(id, 1, 1) wait for a running WriteData, and the kernel holds the folder meanwhile. So hold no lock
 *   there that your handlers take, and let WriteData give up when its file is being deleted.
 * - A file that is deleted or replaced while a program has it open is first renamed, to ".tarn-deleted-" or ".tarn-replaced-" and
 *   16 digits of hexadecimal. If somebody has changed it on the remote, leave it where it is there, or his work goes with it. What
 *   a kill has left goes at the next start; but what was to be replaced gets its name back, unless the new file has that.
 * - An event that waits while its file is renamed or replaced has the old name, which may be another file's by then. Give each
 *   file a context of its own, and let WriteData answer TarnCache_Result_Failed when the file of that name has another one.
 *
 * Reading
 * - ReadingCapabilities 0x208 and a ReadBlockSize of some MiB: one round trip for each block. Where a download can stay open,
 *   keep it, and read on while Position continues; but begin a new one after WriteData, PurgeFile or another size of the file, or it
 *   may bring what was there before.
 * - Reading more than the local disk holds would fill it, and nothing can be made or changed then. So set StorageSizeLimit
 *   before the cache is opened, to half of what is free and what the container has already, and FileDataSizeLimit for files
 *   larger than that. Files go with their tags: let BeforePurge postpone those of which the remote has yet to hear something.
 *   What is read more quickly than the cache makes room fails with 112 or -5: ResetErrors, and read that from the remote.
 * - SerializationMode: 0 and 3 read each file with one event at a time and write it with another, and all files side by side; 4
 *   reads one file with up to MaxReaderThreadsPerFile events; 1 and 2 are for handlers that can't work side by side.
 *
 * Writing
 * - Servers that change parts of a file: WritingCapabilities 0x2808. Those that take whole files: 0x1201, where Position 0 begins
 *   the upload, and the piece that reaches FileSize ends it. What can also only be read from its start on (0x201), and goes on
 *   growing there, is sent once that rests. So is what grows here more quickly than it can be sent, and FlushFile waits as long.
 * - A database that programs change all the time while it is uploaded arrives with parts of several moments, as a copy of it would
 *   have them. With 0x1101 it comes in one call and is of one moment, up to 100 MiB.
 * - While a file is being sent nothing of it goes, also beyond FileDataSizeLimit. So what is written without a pause can fill the
 *   disk: WriteFile fails with 112, and succeeds again some seconds later.
 * - An empty new file and a mere cut never reach WriteData: compare GetFileSize with the remote when a file is closed, and at
 *   each start. There what EnumerateCachedFiles lists for 0x1 is newer here.
 * - After TarnCache_Result_Failed the file is sent again after FlushAfterTime, then each second. Let that grow to minutes by
 *   BeforeFlush's Postpone.
 * - Up to 16 files are sent at once. Over a slow line let large ones take turns, or they all arrive at the very end: answer
 *   TarnCache_Result_Failed to the others, and call FlushFile when it is their turn.
 * - Set Offline while the remote can't be reached: nothing is tried then, and what is here can be read and written. Afterwards
 *   open and close the files that wait, and they are sent.
 * - Sending takes a few KiB here, for what the cache and your tags note. Keep a file of some MiB beside the cache, and delete it
 *   when that finds no room: else nothing is sent while the disk is full. Make it again once there is some.
 * - Know the remote by a hidden file in it, and where others have deleted that, by its folder's inode number and birth time.
 *   While a share isn't mounted, another folder is in its place, empty or with the same names: what is sent there would count as
 *   sent, and what isn't there as deleted. Any other remote is out of reach.
 */

/* ---- NFS: an NFS 4.0 server ----
 *
 * Set the port, StartListening, then call DoEvents again and again: everything happens inside, on your thread. Clients mount
 * it as `mount -t nfs4 -o vers=4.0,port=2049 127.0.0.1:/ DIRECTORY`, or look without mounting: `nfs-ls
 * 'nfs://127.0.0.1//?version=4&nfsport=2049'`; but nfs-cp can't send more than some 3000 bytes. Only this machine's are let
 * in, unless AllowedClients names others; who a client says to be, nobody checks. Give each machine a host name of its own:
 * of two with the same name and address, as behind a tunnel, the first one may count as started anew, lose its locks and hear
 * of it.
 *
 * Paths begin with "/", which is the root, and have "/" between their parts; a name never is ".." or holds a "/". Times
 * count 100 ns from 1601 on, in UTC; 1970 began at 116444736000000000. FileContext is yours: what Open, CreateLink or
 * ReadDir puts there comes back with every later event about the file, until another puts something else there. But GetAttr
 * also asks without it, and means what has the name now.
 *
 * A file may be deleted or replaced while clients have it open, by you or by other clients. They go on with the old one if
 * your GetAttr, Read, Write, Truncate, Commit and Close go by FileContext alone; else they hear that it is gone. What tells
 * the old one from the new one is FileId, so that nobody writes into the wrong file.
 *
 * What clients do, and the events that come of it:
 *   look at a name    Lookup, GetAttr
 *   list a folder     ReadDir, which calls AddDirEntry for each entry, again for each page
 *   read              Lookup, Open, Read, Close
 *   write anew        Lookup, Open with OpenType 1, Truncate and Chmod as they wish, Write, Commit, Close
 *   delete, rename    Unlink or RmDir, Rename
 * Names that you have made, moved or deleted, and sizes that Truncate has changed, are on the disk when you answer: clients that
 * sync only those ask for nothing. Only a new file's name may wait for Commit.
 *
 * After a restart of the server, files are found again by Lookup and GetAttr of each part of their paths. Only FileId, and
 * CTime where ids are used again, then tell a file from the next one of its name: `rm -r old` may go on in the wrong folder
 * without.
 */

/* What Result may be: these and all others of RFC 7530, 13. The client gets the number as it is. An event that you don't
 * know needs NFS_Status_NotSupported, or clients believe that it was done. */
enum {
  NFS_Status_Ok = 0,
  NFS_Status_NotPermitted = 1,
  NFS_Status_NoEntry = 2,
  NFS_Status_InputOutput = 5,
  NFS_Status_AccessDenied = 13,
  NFS_Status_Exists = 17,
  NFS_Status_NotDirectory = 20,
  NFS_Status_IsDirectory = 21,
  NFS_Status_Invalid = 22,
  NFS_Status_FileTooLarge = 27,
  NFS_Status_NoSpace = 28,
  NFS_Status_ReadOnly = 30,
  NFS_Status_NameTooLong = 63,
  NFS_Status_NotEmpty = 66,
  NFS_Status_QuotaExceeded = 69,
  NFS_Status_Stale = 70,  // the file is gone, though its name may be there again
  NFS_Status_NotSupported = 10004,
  NFS_Status_ServerFault = 10006,  // also when your handler failed and left 0
  NFS_Status_LockDenied = 10010,   // for Lock
};

enum {
  NFS_Property_LocalPort = 12,  // int 2049, until StartListening; 0: any that is free, which Get then tells
  NFS_Property_LocalHost = 11,  // text "", until StartListening; the address to listen at, "" for all
  NFS_Property_Listening = 10,  // read only, bool

  // The clients' connections; read only. All but the first take a ConnectionId.
  NFS_Property_ConnectionCount = 1,    // int
  NFS_Property_ClientConnected = 3,    // bool
  NFS_Property_ClientUid = 9,          // int; who sent the last call, as he says
  NFS_Property_ClientGid = 6,          // int
  NFS_Property_ClientGids = 2,         // text "10,20"
  NFS_Property_ClientCurrentPath = 5,  // text; the file that the last call was about
  NFS_Property_ClientRemotePort = 8,   // int
};

/* Settings of Config, as "Name=value" or "Name" to ask:
 *   AllowedClients 127.0.0.1, DeniedClients   addresses and names, separated by ","; with "*" and "?"
 *   ClientAuthUID                             when not empty, the only user who is served
 *   SelectWaitMillis 1                        how long DoEvents waits when nothing happens
 *   SpaceAvail 2^63 - 1, SpaceUsed 0          bytes, as clients see them
 *   FsIdMajor 0, FsIdMinor 0                  tell your file systems apart
 *   KeepAliveTime, KeepAliveInterval          ms; the connection of a client that is gone, or takes no data, ends
 *   MaxConnections 1000, until StartListening. A client that comes back while it has locks counts twice, as its first
 *                                             connection stays for them
 *   LogLevel 1                                3: `Log` tells each step of later connections
 */
enum {
  NFS_Method_Config = 2,           // text "Name=value" to set, "Name" to ask -> text
  NFS_Method_StartListening = 7,   // nothing; 10048: the port is in use
  NFS_Method_DoEvents = 4,         // nothing
  NFS_Method_StopListening = 8,    // nothing; connections stay
  NFS_Method_Shutdown = 6,         // nothing; ends connections too
  NFS_Method_CloseConnection = 3,  // int ConnectionId
  // For the handler of ReadDir, once for each entry but "." and "..": the slots stand below. -> int. It fails for a name that
  // is not UTF-8 (TarnConnect_Error_NoText): go on with the next one.
  NFS_Method_AddDirEntry = 5,
};

// The parameters of AddDirEntry.
enum {
  NFS_AddDirEntry_ConnectionId = 0,  // int: the event's
  NFS_AddDirEntry_Name = 1,          // text
  NFS_AddDirEntry_FileId = 2,        // int64*; 0: the server makes one
  NFS_AddDirEntry_Cookie = 3,        // int64*, 3 or more; where the client goes on behind this entry
  NFS_AddDirEntry_Mode = 4,          // int, as GetAttr has it, and so are all that follow
  NFS_AddDirEntry_User = 5,          // text
  NFS_AddDirEntry_Group = 6,         // text
  NFS_AddDirEntry_LinkCount = 7,     // int
  NFS_AddDirEntry_Size = 8,          // int64*
  NFS_AddDirEntry_ATime = 9,         // int64*
  NFS_AddDirEntry_MTime = 10,        // int64*
  NFS_AddDirEntry_CTime = 11,        // int64*
  // -> int; 500 or 501: this entry begins the next page, stop here. `count` is 12
  NFS_AddDirEntry_Result = 12,
};

/* Events of every server. */

// Is there a file of this name? NFS_Status_NoEntry if not.
enum {
  NFS_Event_Lookup = 14,
  NFS_Lookup_ConnectionId = 0,  // int
  NFS_Lookup_Name = 1,          // text
  NFS_Lookup_Path = 2,          // text; the name is its last part
  NFS_Lookup_Result = 3,        // -> int
};

// What kind of file is it? All begin as you last said.
enum {
  NFS_Event_GetAttr = 11,
  NFS_GetAttr_ConnectionId = 0,  // int
  NFS_GetAttr_Path = 1,          // text
  NFS_GetAttr_FileContext = 2,   // context
  NFS_GetAttr_FileId = 3,        // -> int64*; 0: the server makes one
  NFS_GetAttr_Mode = 4,   // -> int, as stat has it: 0x4000 folder, 0x8000 file, 0xA000 link, with permissions
  NFS_GetAttr_User = 5,   // -> record; a name or a number
  NFS_GetAttr_Group = 6,  // -> record
  // -> int; files with the same FileId and more than one are one file with several names, and events name it by any of them
  NFS_GetAttr_LinkCount = 7,
  NFS_GetAttr_Size = 8,    // -> int64*
  NFS_GetAttr_ATime = 9,   // -> int64*
  NFS_GetAttr_MTime = 10,  // -> int64*; has to change with the contents: clients keep what they have read
  // -> int64*; when it was made; 1970: nobody knows. Not st_ctime: where this changes it is another file, and who has it
  // open hears NFS_Status_Stale
  NFS_GetAttr_CTime = 11,
  NFS_GetAttr_FileHandle = 12,  // -> record; by which clients know it. Yours may have 128 bytes
  NFS_GetAttr_Result = 13,      // -> int
};

// List a folder: call AddDirEntry for each entry behind Cookie, from the first for 0. Names may come and go between two
// pages, so a cookie must not be a number that counts them.
enum {
  NFS_Event_ReadDir = 18,
  NFS_ReadDir_ConnectionId = 0,  // int
  NFS_ReadDir_FileContext = 1,   // context
  NFS_ReadDir_Path = 2,          // text
  NFS_ReadDir_Cookie = 3,        // int64*
  NFS_ReadDir_Result = 4,        // -> int
};

// A file is opened, or made and opened. Close comes once for each Open that you answered with 0. A client that insists
// on a new file, as nfs-cp does, hears without this event that it exists. Another program may make it after Lookup has said
// that it isn't there, or take it away after it was found: answer NFS_Status_Exists then, and whoever doesn't insist on a new
// one has it opened by another Lookup and Open. Only what Lookup hasn't found gets the client's permissions.
enum {
  NFS_Event_Open = 16,
  NFS_Open_ConnectionId = 0,  // int
  NFS_Open_Path = 1,          // text
  NFS_Open_ShareAccess = 2,   // int; 1 read, 2 write, 3 both
  NFS_Open_ShareDeny = 3,     // int; what others may not do meanwhile: the server sees to that
  NFS_Open_Reserved = 4,      // int
  NFS_Open_OpenType = 5,      // int; 1: make it if it isn't there
  NFS_Open_FileContext = 6,   // context
  NFS_Open_Result = 7,        // -> int
};

// May come without a connection, for a client that has vanished. Not for what is still open at Destroy. May be left out.
enum {
  NFS_Event_Close = 4,
  NFS_Close_ConnectionId = 0,  // int; 0: none
  NFS_Close_Path = 1,          // text
  NFS_Close_FileContext = 2,   // context
  NFS_Close_Result = 3,        // -> int
};

// Put what the file has from Offset on into Buffer. May come for a file that is not open.
enum {
  NFS_Event_Read = 17,
  NFS_Read_ConnectionId = 0,  // int
  NFS_Read_Path = 1,          // text
  NFS_Read_FileContext = 2,   // context
  NFS_Read_Buffer = 3,        // -> buffer
  NFS_Read_Count = 4,         // -> int; begins as the room in Buffer
  NFS_Read_Offset = 5,        // int64*
  NFS_Read_Eof = 6,           // -> bool; the file ends here
  NFS_Read_Result = 7,        // -> int
};

// Which of these rights does the client have? Both begin as all that it asks for. May be left out.
enum {
  NFS_Event_Access = 1,
  NFS_Access_ConnectionId = 0,  // int
  NFS_Access_Path = 1,          // text
  NFS_Access_Access = 2,        // -> int; 1 read, 2 look up, 4 change, 8 extend, 16 delete, 32 run
  NFS_Access_Supported = 3,     // -> int; those that you can tell
  NFS_Access_Result = 4,        // -> int
};

// Where does a symbolic link lead? As Read.
enum {
  NFS_Event_ReadLink = 19,
  NFS_ReadLink_ConnectionId = 0,  // int
  NFS_ReadLink_Path = 1,          // text
  NFS_ReadLink_FileContext = 2,   // context
  NFS_ReadLink_Buffer = 3,        // -> buffer
  NFS_ReadLink_Count = 4,         // -> int
  NFS_ReadLink_Offset = 5,        // int64*
  NFS_ReadLink_Eof = 6,           // -> bool
  NFS_ReadLink_Result = 7,        // -> int
};

/* Events of a server whose files can be changed. */

// One write of a client may come in several pieces, unless it has to be on the disk.
enum {
  NFS_Event_Write = 26,
  NFS_Write_ConnectionId = 0,  // int
  NFS_Write_Path = 1,          // text
  NFS_Write_FileContext = 2,   // context
  NFS_Write_Offset = 3,        // int64*
  NFS_Write_Buffer = 4,        // buffer
  NFS_Write_Count = 5,         // -> int; how much you took
  NFS_Write_Stable = 6,  // -> int; 0: may wait for Commit, 1 or 2: has to be on the disk when you answer
  NFS_Write_Result = 7,  // -> int
};

// All that was written has to be on the disk. A server that starts anew has clients send again what was not.
enum {
  NFS_Event_Commit = 5,
  NFS_Commit_ConnectionId = 0,  // int
  NFS_Commit_Path = 1,          // text
  NFS_Commit_FileContext = 2,   // context
  NFS_Commit_Offset = 3,        // int64*
  NFS_Commit_Count = 4,         // int; 0: to the end
  NFS_Commit_Result = 5,        // -> int
};

// Cut the file, or make it longer with zeros.
enum {
  NFS_Event_Truncate = 22,
  NFS_Truncate_ConnectionId = 0,  // int
  NFS_Truncate_Path = 1,          // text
  NFS_Truncate_FileContext = 2,   // context
  NFS_Truncate_Size = 3,          // int64*
  NFS_Truncate_Result = 4,        // -> int
};

enum {
  NFS_Event_Chmod = 2,
  NFS_Chmod_ConnectionId = 0,  // int
  NFS_Chmod_Path = 1,          // text
  NFS_Chmod_FileContext = 2,   // context
  NFS_Chmod_Mode = 3,          // int; the nine permissions
  NFS_Chmod_Result = 4,        // -> int
};

enum {
  NFS_Event_Chown = 3,
  NFS_Chown_ConnectionId = 0,  // int
  NFS_Chown_Path = 1,          // text
  NFS_Chown_FileContext = 2,   // context
  NFS_Chown_User = 3,          // text; "" leaves it
  NFS_Chown_Group = 4,         // text; "" leaves it
  NFS_Chown_Result = 5,        // -> int
};

enum {
  NFS_Event_UTime = 25,
  NFS_UTime_ConnectionId = 0,  // int
  NFS_UTime_Path = 1,          // text
  NFS_UTime_FileContext = 2,   // context
  NFS_UTime_ATime = 3,         // int64*; 116444736000000000 leaves it
  NFS_UTime_MTime = 4,         // int64*; 116444736000000000 leaves it
  NFS_UTime_Result = 5,        // -> int
};

enum {
  NFS_Event_MkDir = 15,
  NFS_MkDir_ConnectionId = 0,  // int
  NFS_MkDir_Path = 1,          // text
  NFS_MkDir_Result = 2,        // -> int
};

// Make a symbolic link, or give a file another name.
enum {
  NFS_Event_CreateLink = 8,
  NFS_CreateLink_ConnectionId = 0,  // int
  NFS_CreateLink_Path = 1,          // text; of the link
  NFS_CreateLink_Name = 2,          // text; its last part
  NFS_CreateLink_Target = 3,        // buffer; what the link says, or the path of the file. Not terminated
  NFS_CreateLink_HardLink = 4,      // int; 1: another name
  NFS_CreateLink_FileContext = 5,   // context
  NFS_CreateLink_Result = 6,        // -> int
};

// Delete a file, or a symbolic link.
enum {
  NFS_Event_Unlink = 23,
  NFS_Unlink_ConnectionId = 0,  // int
  NFS_Unlink_Path = 1,          // text
  NFS_Unlink_Result = 2,        // -> int
};

// Delete a folder; NFS_Status_NotEmpty for one that has entries.
enum {
  NFS_Event_RmDir = 21,
  NFS_RmDir_ConnectionId = 0,  // int
  NFS_RmDir_Path = 1,          // text
  NFS_RmDir_Result = 2,        // -> int
};

// A file of the new name is replaced.
enum {
  NFS_Event_Rename = 20,
  NFS_Rename_ConnectionId = 0,  // int
  NFS_Rename_OldPath = 1,       // text
  NFS_Rename_NewPath = 2,       // text
  NFS_Rename_Result = 3,        // -> int
};

// Lock a part of the file for this connection, or only say whether it could be. NFS_Status_LockDenied, with the range
// of the lock that is in the way. Locks end with Unlock, with the file's last Close, and with Disconnected. The programs of
// a client share its connection, the first one if it has several, and the server keeps them apart: you are asked only for what
// none of them forbids. When the network loses that connection, the client comes back to its locks by another one: until they
// end, or 90 seconds have passed without it, there is no Disconnected, and their ConnectionId stays.
enum {
  NFS_Event_Lock = 12,
  NFS_Lock_ConnectionId = 0,  // int
  NFS_Lock_Path = 1,          // text
  NFS_Lock_FileContext = 2,   // context
  NFS_Lock_LockType = 3,      // int; 1 and 3 shared, 2 and 4 exclusive. The client asks again: don't wait
  NFS_Lock_Offset = 4,        // -> int64*
  NFS_Lock_Length = 5,        // -> int64*; -1: to the end, wherever that will be
  NFS_Lock_Test = 6,          // bool
  NFS_Lock_Result = 7,        // -> int
};

// No program of this connection holds this part any longer. May come several times for one unlock, and before Close.
enum {
  NFS_Event_Unlock = 24,
  NFS_Unlock_ConnectionId = 0,  // int
  NFS_Unlock_Path = 1,          // text
  NFS_Unlock_FileContext = 2,   // context
  NFS_Unlock_LockType = 3,      // int
  NFS_Unlock_Offset = 4,        // int64*
  NFS_Unlock_Length = 5,        // int64*
  NFS_Unlock_Result = 6,        // -> int
};

/* The server's life. All may be left out. */

// A client wants to connect. Accept begins as what AllowedClients and DeniedClients say.
enum {
  NFS_Event_ConnectionRequest = 7,
  NFS_ConnectionRequest_Address = 0,  // text
  NFS_ConnectionRequest_Port = 1,     // int
  NFS_ConnectionRequest_Accept = 2,   // -> bool
};

// It is connected, and once more when it has said who it is.
enum {
  NFS_Event_Connected = 6,
  NFS_Connected_ConnectionId = 0,  // int
  NFS_Connected_StatusCode = 1,    // int
  NFS_Connected_Description = 2,   // text
};

enum {
  NFS_Event_Disconnected = 9,
  NFS_Disconnected_ConnectionId = 0,  // int; the next client may get it
  NFS_Disconnected_StatusCode = 1,    // int; 0, or why the connection was lost
  NFS_Disconnected_Description = 2,   // text
};

// An event's handler has failed and not said why, or something is wrong with a connection.
enum {
  NFS_Event_Error = 10,
  NFS_Error_ConnectionId = 0,  // int; 0: the server
  NFS_Error_ErrorCode = 1,     // int
  NFS_Error_Description = 2,   // text
};

enum {
  NFS_Event_Log = 13,
  NFS_Log_ConnectionId = 0,  // int; -1: the server
  NFS_Log_LogLevel = 1,      // int
  NFS_Log_Message = 2,       // text
  NFS_Log_LogType = 3,       // text "NFS"
};

// Of every family.
enum {
  TarnConnect_Property_Version = 0,      // text, always in UTF-8
  TarnConnect_Property_CodePage = 8000,  // int
  // text, buffer -> int: the text in UTF-16, and its length. In `lengths` stand the text's bytes and, unlike elsewhere, how many
  // characters the buffer holds; with 0 only the length is told. Neither text is terminated.
  TarnConnect_Method_ConvertToUnicode = 2003
};

#ifdef __cplusplus
}  // extern "C"

// What an event handler in C++ may throw instead of returning an error: `throw new ETarnConnectError(5);`. The library
// deletes it. Any other exception is an error as well.
class __attribute__((visibility("default"))) ETarnConnectError {
 public:
  explicit ETarnConnectError(int32_t error_code) : code(error_code) {}
  int32_t code;
};
#endif

#endif
