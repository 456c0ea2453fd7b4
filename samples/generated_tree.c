// A drive that a program makes up: a folder, files with owners and permissions, and a symbolic link.
//
//   generated_tree FOLDER        until Ctrl+C, or `umount FOLDER`
#include <signal.h>
#include <stdio.h>
#include <string.h>
#include <tarnconnect.h>
#include <uchar.h>
#include <unistd.h>

// Serves a small read-only drive from a constant table. The library calls OnEvent, which hands the
// event's slots to one function for each kind of question; that one looks the path up in the table
// and writes the answer through the slots. Nothing changes between events, so there is no lock,
// and how far a listing has come is kept in a slot of the event. What isn't handled gets the
// write-protected error. Meanwhile main() only builds the volume, waits for a signal and destroys
// it.
struct Entry {
  const char* path;
  uint32_t mode, user, group;  // the mode as stat has it
  const char* text;            // of a file
  const char16_t* target;      // of a link, with "/" as programs see it
};

// Paths are looked up as they stand here, from the root and without a backslash at the end. A
// listing's context is an index into this table, so the order here is the order in which programs
// get the names.
static const struct Entry tree[] = {
    {"\\", 040755, 0, 0, "", NULL},
    {"\\letters", 040750, 1000, 1000, "", NULL},
    {"\\letters\\first.txt", 0100640, 1000, 1000, "Dear reader\n", NULL},
    {"\\latest", 0120777, 1000, 1000, "", u"letters/first.txt"},
    {"\\everybody.txt", 0100444, 0, 0, "Hello\n", NULL},
};
// One bit is enough to tell the folders: 040755 has it, while 0100640 and 0120777 don't.
enum { kEntries = sizeof tree / sizeof *tree, kIsFolder = 040000 };

// Both layouts are the header's. Their numbers are little-endian, as the machine's have to be.
static const uint32_t link_tag = 0xA000000C;

// Returns the number of bytes written. The target's 16-bit units are copied without their final
// zero: "letters/first.txt" has 17 of them, so 34 bytes, and the whole takes 54.
static int MakeLinkData(const char16_t* target, uint8_t* data) {
  enum { kNames = 12, kTarget = 20 };
  // Counts bytes, not characters, hence the division by two in the index.
  uint16_t bytes = 0;
  while (target[bytes / 2] != 0) bytes += 2;
  // Both names have offset 0 and the same length, so one copy of the target serves for both. The
  // third number is what follows the first eight bytes: 12 + 34 = 46 for the link above.
  const uint16_t head[8] = {0, 0, kNames + bytes, 0, 0, bytes, 0, bytes};
  const uint32_t is_relative = target[0] != u'/';
  memcpy(data, head, sizeof head);
  // Overwrites the two zeros at the start of the head, which only kept the place for it.
  memcpy(data, &link_tag, sizeof link_tag);
  memcpy(data + sizeof head, &is_relative, sizeof is_relative);
  memcpy(data + kTarget, target, bytes);
  return kTarget + bytes;
}

enum { kOwnerBytes = 88, kUserAt = 32, kGroupAt = 48, kModeAt = 84 };

// Copies a fixed frame and fills in the three numbers that differ between entries. The frame lists
// 84 bytes; the last four are zero by the rules of C until the mode goes there.
static void MakeOwnerData(const struct Entry* entry, uint8_t* data) {
  static const uint8_t frame[kOwnerBytes] = {
      0x01, 0x00, 0x04, 0x80, 0x14, 0, 0, 0,    0x24, 0, 0,    0, 0,    0, 0, 0,
      0x34, 0,    0,    0,                                                        // where the parts are
      0x01, 0x02, 0,    0,    0,    0, 0, 0x16, 0x01, 0, 0,    0, 0,    0, 0, 0,  // the owner
      0x01, 0x02, 0,    0,    0,    0, 0, 0x16, 0x02, 0, 0,    0, 0,    0, 0, 0,  // the group
      0x02, 0x00, 0x24, 0,    0x01, 0, 0, 0,    0x01, 0, 0x1C, 0, 0,    0, 0, 0,  // permissions
      0x01, 0x03, 0,    0,    0,    0, 0, 0x05, 0x58, 0, 0,    0, 0x03, 0, 0, 0};
  // Drops the file's type: 0100640 becomes 0640.
  const uint32_t mode = entry->mode & 07777;
  memcpy(data, frame, kOwnerBytes);
  memcpy(data + kUserAt, &entry->user, 4);
  memcpy(data + kGroupAt, &entry->group, 4);
  memcpy(data + kModeAt, &mode, 4);
}

// Compares exactly, upper and lower case included. NULL means that there is no such entry, which
// GetFileInfo reports as a file that doesn't exist.
static const struct Entry* Find(const char* path) {
  for (int i = 0; i < kEntries; ++i)
    if (strcmp(tree[i].path, path) == 0) return &tree[i];
  return NULL;
}

// The entry's name if it stands in this folder.
static const char* NameIn(const char* folder, const struct Entry* entry) {
  // For "\letters\first.txt" the name begins at 9 and the length of its folder is 8, which
  // "\letters" matches. For "\latest" that length is 0, so the root has to count as an empty text
  // below.
  const char* name = strrchr(entry->path, '\\') + 1;
  size_t length = name - entry->path - 1;
  if (strcmp(folder, "\\") == 0) folder = "";
  // The root's own entry has an empty name. Without the first test the root would list itself.
  return *name != 0 && strlen(folder) == length && strncmp(folder, entry->path, length) == 0 ? name : NULL;
}

// Some slots hold the address of a number instead of the number itself; this turns such a slot
// into a pointer.
static int64_t* Number(int64_t value) {
  return (int64_t*)(intptr_t)value;
}

// Takes addresses, so that GetFileInfo and EnumerateDirectory can share it though their slots
// differ. The target is tested first: a link is a link whatever its mode says. Folders and links
// have an empty text and so the size 0.
static void Describe(const struct Entry* entry, int64_t size, int64_t attributes, int64_t tag) {
  *Number(size) = strlen(entry->text);
  *Number(attributes) = entry->target             ? TARN_Attribute_ReparsePoint
                        : entry->mode & kIsFolder ? TARN_Attribute_Folder
                                                  : TARN_Attribute_Normal;
  *Number(tag) = entry->target ? link_tag : 0;
}

static void GetFileInfo(int64_t* values) {
  const struct Entry* entry = Find((const char*)values[TARN_GetFileInfo_FileName]);
  values[TARN_GetFileInfo_FileExists] = entry != NULL;
  if (entry == NULL) return;
  Describe(entry, values[TARN_GetFileInfo_Size], values[TARN_GetFileInfo_Attributes],
           values[TARN_GetFileInfo_ReparseTag]);
}

// Gives one name for each event. The root's listing passes over itself, gives "letters", passes
// over "first.txt", then gives "latest" and "everybody.txt"; the event after that leaves FileFound
// untouched, which ends it.
static void EnumerateDirectory(int64_t* values, int32_t* lengths) {
  const char* folder = (const char*)values[TARN_EnumerateDirectory_DirectoryName];
  int64_t* next = &values[TARN_EnumerateDirectory_EnumerationContext];
  if (values[TARN_EnumerateDirectory_Restart]) *next = 0;
  while (*next < kEntries) {
    // Steps on before the test, so that neither an entry passed over nor one handed out comes
    // again.
    const struct Entry* entry = &tree[(*next)++];
    const char* name = NameIn(folder, entry);
    if (name == NULL) continue;
    values[TARN_EnumerateDirectory_FileFound] = 1;
    strcpy((char*)values[TARN_EnumerateDirectory_FileName], name);
    lengths[TARN_EnumerateDirectory_FileName] = strlen(name);
    Describe(entry, values[TARN_EnumerateDirectory_Size], values[TARN_EnumerateDirectory_Attributes],
             values[TARN_EnumerateDirectory_ReparseTag]);
    return;
  }
}

static void ReadFile(int64_t* values) {
  const char* text = Find((const char*)values[TARN_ReadFile_FileName])->text;
  const int64_t position = *Number(values[TARN_ReadFile_Position]), all = strlen(text);
  int64_t size = *Number(values[TARN_ReadFile_BytesToRead]);
  // Behind the end there is nothing to copy. Exactly at the end, the code below reports 0 bytes.
  if (position > all) return;
  // Of "Hello\n", 6 bytes long, a read of 4096 at position 4 gets 2.
  if (size > all - position) size = all - position;
  memcpy((void*)values[TARN_ReadFile_Buffer], text + position, size);
  *Number(values[TARN_ReadFile_BytesRead]) = size;
}

static int64_t GetReparsePoint(int64_t* values) {
  uint8_t data[1024];
  // Has to be read first: the same slot takes the length of the data below, also when the buffer
  // is too small for them.
  const int64_t room = values[TARN_GetReparsePoint_BufferLength];
  const int bytes = MakeLinkData(Find((const char*)values[TARN_GetReparsePoint_FileName])->target, data);
  values[TARN_GetReparsePoint_BufferLength] = bytes;
  if (bytes > room) return TarnConnect_Error_MoreData;
  memcpy((void*)values[TARN_GetReparsePoint_Buffer], data, bytes);
  return 0;
}

static void GetFileSecurity(int64_t* values) {
  const struct Entry* entry = Find((const char*)values[TARN_GetFileSecurity_FileName]);
  // Set in either case, so that a caller with too little room learns how much it needs.
  values[TARN_GetFileSecurity_DescriptorLength] = kOwnerBytes;
  if (values[TARN_GetFileSecurity_BufferLength] >= kOwnerBytes)
    MakeOwnerData(entry, (uint8_t*)values[TARN_GetFileSecurity_SecurityDescriptor]);
}

static int32_t OnEvent(int64_t user_data, int32_t event_id, int32_t count, int64_t* values,
                       int32_t* lengths) {
  (void)user_data;
  switch (event_id) {
    case TARN_Event_GetFileInfo:
      return GetFileInfo(values), 0;
    case TARN_Event_EnumerateDirectory:
      return EnumerateDirectory(values, lengths), 0;
    case TARN_Event_ReadFile:
      return ReadFile(values), 0;
    case TARN_Event_GetReparsePoint:
      // This result goes into the event's last slot; the function itself returns 0 as for the
      // others.
      values[count - 1] = GetReparsePoint(values);
      return 0;
    case TARN_Event_GetFileSecurity:
      return GetFileSecurity(values), 0;
    case TARN_Event_Ejected:
      return kill(getpid(), SIGINT);  // main() waits for it
    case TARN_Event_Mount:
    case TARN_Event_Unmount:
    case TARN_Event_WorkerThreadCreation:
    case TARN_Event_GetVolumeSize:
    case TARN_Event_GetVolumeLabel:
    case TARN_Event_GetVolumeId:
    case TARN_Event_OpenFile:
    case TARN_Event_CleanupFile:
    case TARN_Event_CloseFile:
    case TARN_Event_CloseDirectoryEnumeration:
      return 0;
    default:
      // Refuses what isn't listed above, such as creating or writing. An event without parameters
      // has no slot for a result.
      if (count > 0) values[count - 1] = TarnConnect_Error_WriteProtected;
      return 0;
  }
}

// Calls a method with `first` as its first parameter and zeros for the rest, four at most. An
// error is printed at once, while the volume still exists to give its text.
static int Do(void* volume, int32_t method, int32_t count, intptr_t first) {
  int64_t values[4] = {first};
  int32_t lengths[4] = {0};
  const int error = TarnConnect_TARN_Do(volume, method, count, values, lengths, NULL);
  if (error != 0) fprintf(stderr, "%s (%d)\n", TarnConnect_TARN_GetLastError(volume), error);
  return error;
}

int main(int argc, char** argv) {
  if (argc != 2) return fprintf(stderr, "generated_tree FOLDER\n"), 2;
  sigset_t end;
  sigemptyset(&end);
  sigaddset(&end, SIGINT);
  sigaddset(&end, SIGTERM);
  // Has to come before the volume is created, as threads inherit the mask of the one that starts
  // them. A signal then stays pending until sigwait() takes it, instead of ending the process
  // before the volume is destroyed.
  sigprocmask(SIG_BLOCK, &end, NULL);  // also for the volume's threads

  void* volume = TarnConnect_TARN_Create(OnEvent, 0, NULL, 0);
  TarnConnect_TARN_Set(volume, TARN_Property_UseReparsePoints, 0, 1, 0);
  TarnConnect_TARN_Set(volume, TARN_Property_UseFileSecurity, 0, 1, 0);
  int error = Do(volume, TARN_Method_Initialize, 1, (intptr_t) "{0D4B7E61-5A2C-4F38-9E17-C6B3A8F20D95}");
  // Each step runs only if those before it succeeded, so `error` keeps the first failure.
  if (error == 0) error = Do(volume, TARN_Method_CreateStorage, 0, 0);
  if (error == 0) error = Do(volume, TARN_Method_MountMedia, 1, 0);
  if (error == 0) error = Do(volume, TARN_Method_AddMountingPoint, 3, (intptr_t)argv[1]);
  int signal_number;
  if (error == 0) sigwait(&end, &signal_number);
  // Reached after a failed step too, so a volume that is half set up is also cleaned up.
  TarnConnect_TARN_Destroy(volume);
  return error != 0;
}
