/*
 * Turns the library's events into operations on a tree of nodes in memory. Handle picks a method
 * by the event's number; it reads its parameters from the slots, asks the tree, and puts results
 * and errors back into them. Opening or creating a file stores a pointer to its node in the file's
 * context, which reading, writing and most changes use until CloseFile releases it, while other
 * events look the path up. A listing has a context of its own, freed when the enumeration is
 * closed. Where a method here touches a node's fields itself, it mostly takes that node's lock,
 * shared for reading and exclusive for changes.
 */
#include "memory_files.h"

#include <cstring>
#include <mutex>

namespace {

constexpr int64_t kSector = 512;
// Only the low 16 bits without 0x80 are stored: 0xA0 becomes 0x20.
constexpr int64_t kAttributeMask = 0xFFFF & ~0x80;               // "normal" stands for none
constexpr int64_t kFixed = Node::kFolder | Node::kReparsePoint;  // nobody sets these

// An open file keeps its node: it may be deleted meanwhile.
int64_t Keep(NodePtr node) {
  // The context is the address of a pointer on the heap. Each one made here needs one Release, or
  // its node would stay in memory.
  return reinterpret_cast<intptr_t>(new NodePtr(std::move(node)));
}
Node& Kept(int64_t context) {
  // Follows two pointers: from the context to the kept NodePtr, and from that to the node. The
  // reference holds only until Release.
  return **reinterpret_cast<NodePtr*>(static_cast<intptr_t>(context));
}
void Release(int64_t context) {
  // A context of 0 does no harm, as deleting a null pointer does nothing.
  delete reinterpret_cast<NodePtr*>(static_cast<intptr_t>(context));
}

// What an enumeration's context stands for.
struct Listing {
  // Entries fetched from the tree at one time, and the index of the first that wasn't looked at
  // yet. When `next` reaches the end, Enumerate fetches more.
  Tree::Entries entries;
  size_t next = 0;
};

// From `first` on times, sizes, id and attributes follow each other, as in GetFileInfo.
void Describe(Event& event, int first, Node& node) {
  // Translates a slot of GetFileInfo into the same one of the event at hand: what is 3 behind
  // CreationTime there is `first` + 3 here. It relies on both events having these parameters in
  // the same order without gaps.
  auto slot = [first](int in_get_file_info) -> int {
    return first + in_get_file_info - TARN_GetFileInfo_CreationTime;
  };
  // Held to the end, so that times, size, attributes and tag belong to the same moment.
  std::shared_lock lock(node.mutex);
  const auto size = static_cast<int64_t>(node.content.size());
  event.Int64(slot(TARN_GetFileInfo_CreationTime)) = node.times.creation;
  event.Int64(slot(TARN_GetFileInfo_LastAccessTime)) = node.times.last_access;
  event.Int64(slot(TARN_GetFileInfo_LastWriteTime)) = node.times.last_write;
  event.Int64(slot(TARN_GetFileInfo_ChangeTime)) = node.times.change;
  event.Int64(slot(TARN_GetFileInfo_Size)) = size;
  event.Int64(slot(TARN_GetFileInfo_AllocationSize)) = size;
  event.Int64(slot(TARN_GetFileInfo_FileId)) = node.id;
  event.Int64(slot(TARN_GetFileInfo_Attributes)) = node.attributes;
  // The tag is the first four bytes of the reparse data; a node without such data reports 0.
  uint32_t tag = 0;
  if (!node.reparse_data.empty()) std::memcpy(&tag, node.reparse_data.data(), sizeof tag);
  event.Int64(slot(TARN_GetFileInfo_ReparseTag)) = tag;
}

}  // namespace

// Returns 0 in every case: errors travel in the event's result slot, through Answer. The Event is
// a copy, but it points to the library's own slots, so what the methods set arrives there. A
// method that doesn't call Answer leaves the result as it came.
int32_t MemoryFiles::Handle(int32_t event_id, Event event) {
  switch (event_id) {
    case TARN_Event_GetVolumeSize:
      GetVolumeSize(event);
      break;
    case TARN_Event_GetVolumeLabel:
      event.SetText(TARN_GetVolumeLabel_VolumeLabel, "Memory");
      break;
    case TARN_Event_GetVolumeId:
      event.Set(TARN_GetVolumeId_VolumeId, 0x4D454D31);
      break;
    case TARN_Event_CreateFile:
      Create(event);
      break;
    case TARN_Event_OpenFile:
      Open(event);
      break;
    case TARN_Event_CloseFile:
      Close(event);
      break;
    case TARN_Event_DeleteFile:
      Delete(event);
      break;
    case TARN_Event_ReadFile:
      Read(event);
      break;
    case TARN_Event_WriteFile:
      Write(event);
      break;
    case TARN_Event_GetFileInfo:
      GetInfo(event);
      break;
    case TARN_Event_SetFileAttributes:
      SetAttributes(event);
      break;
    case TARN_Event_SetAllocationSize:
      SetAllocationSize(event);
      break;
    case TARN_Event_SetFileSize:
      SetSize(event);
      break;
    case TARN_Event_RenameOrMoveFile:
      Rename(event);
      break;
    case TARN_Event_CanFileBeDeleted:
      // Says yes for everything. Whether it can really go is up to the tree when DeleteFile comes,
      // and Delete passes on its error.
      event.Set(TARN_CanFileBeDeleted_CanBeDeleted, 1);
      break;
    case TARN_Event_IsDirectoryEmpty:
      IsEmpty(event);
      break;
    case TARN_Event_EnumerateDirectory:
      Enumerate(event);
      break;
    case TARN_Event_CloseDirectoryEnumeration:
      CloseEnumeration(event);
      break;
    case TARN_Event_CreateHardLink:
      CreateLink(event);
      break;
    case TARN_Event_EnumerateHardLinks:
      EnumerateLinks(event);
      break;
    case TARN_Event_GetReparsePoint:
      GetReparsePoint(event);
      break;
    case TARN_Event_SetReparsePoint:
      SetReparsePoint(event);
      break;
    case TARN_Event_DeleteReparsePoint:
      DeleteReparsePoint(event);
      break;
    case TARN_Event_GetFileSecurity:
      GetSecurity(event);
      break;
    case TARN_Event_SetFileSecurity:
      SetSecurity(event);
      break;
    case TARN_Event_Mount:
    case TARN_Event_Unmount:
    case TARN_Event_Ejected:
    case TARN_Event_WorkerThreadCreation:
    case TARN_Event_WorkerThreadTermination:
    case TARN_Event_Error:
    case TARN_Event_CleanupFile:
    case TARN_Event_FlushFile:
    case TARN_Event_SetValidDataLength:
    case TARN_Event_CloseHardLinksEnumeration:
    case TARN_Event_GetObjectId:  // the library remembers it
    case TARN_Event_SetObjectId:
    case TARN_Event_Fsctl:  // begins as an error
    case TARN_Event_Ioctl:
      break;  // nothing to do
    default:  // 0 would mean that it is done
      event.Answer(TarnConnect_Error_NotSupported);
  }
  return 0;
}

void MemoryFiles::GetVolumeSize(Event& event) {
  // The volume's size is counted in sectors: room for 4 GiB is 8,388,608 of them. The room is
  // shared by all files, so what is available shrinks as any of them takes memory.
  event.Int64(TARN_GetVolumeSize_TotalSectors) = Content::Room() / kSector;
  event.Int64(TARN_GetVolumeSize_AvailableSectors) = (Content::Room() - Content::Used()) / kSector;
}

void MemoryFiles::Create(Event& event) {
  NodePtr node;
  int error = tree_.Create(event.Text(TARN_CreateFile_FileName),
                           event.Int(TARN_CreateFile_Attributes) & kAttributeMask, &node);
  // Only a node that was really created gets a context; after an error the slot stays as it was.
  if (error == 0) event.Set(TARN_CreateFile_FileContext, Keep(std::move(node)));
  event.Answer(error);
}

void MemoryFiles::Open(Event& event) {
  // All who have the file open share one context. A second one would overwrite the first, which
  // then nobody could release.
  if (event.Int(TARN_OpenFile_FileContext) != 0) return;  // somebody has it open already
  NodePtr node = tree_.Find(event.Text(TARN_OpenFile_FileName));
  if (node == nullptr) return event.Answer(kFileNotFound);
  event.Set(TARN_OpenFile_FileContext, Keep(std::move(node)));
}

void MemoryFiles::Close(Event& event) {
  Release(event.Int(TARN_CloseFile_FileContext));
  // Open takes any context but 0 for a file that is still open, so a released one must not stay in
  // the slot.
  event.Set(TARN_CloseFile_FileContext, 0);
}

void MemoryFiles::Delete(Event& event) {
  event.Answer(tree_.Remove(event.Text(TARN_DeleteFile_FileName)));
}

void MemoryFiles::Read(Event& event) {
  // Works on the kept node and not on the name, so an open file can still be read after it was
  // renamed or deleted. The tree returns how many bytes there were, which may be fewer than asked
  // for.
  event.Int64(TARN_ReadFile_BytesRead) = static_cast<int64_t>(
      Tree::Read(Kept(event.Int(TARN_ReadFile_FileContext)), event.Int64(TARN_ReadFile_Position),
                 event.Buffer(TARN_ReadFile_Buffer), event.Int64(TARN_ReadFile_BytesToRead)));
}

void MemoryFiles::Write(Event& event) {
  int error = Tree::Write(Kept(event.Int(TARN_WriteFile_FileContext)), event.Int64(TARN_WriteFile_Position),
                          event.Buffer(TARN_WriteFile_Buffer), event.Int64(TARN_WriteFile_BytesToWrite));
  // Reports either all bytes or, after an error, leaves the count alone.
  if (error == 0) event.Int64(TARN_WriteFile_BytesWritten) = event.Int64(TARN_WriteFile_BytesToWrite);
  event.Answer(error);
}

void MemoryFiles::GetInfo(Event& event) {
  NodePtr node = tree_.Find(event.Text(TARN_GetFileInfo_FileName));
  // A path that leads nowhere is an answer here and no error: FileExists is 0 and the other slots
  // stay untouched.
  event.Set(TARN_GetFileInfo_FileExists, node != nullptr);
  if (node == nullptr) return;
  Describe(event, TARN_GetFileInfo_CreationTime, *node);
  std::string_view path = event.Text(TARN_GetFileInfo_FileName);
  event.Set(TARN_GetFileInfo_HardLinkCount, node->links);
  // The last part of the path as the caller wrote it: "\letters\a.txt" gives "a.txt". Without a
  // backslash, rfind() gives npos, and adding 1 wraps to 0, which takes the whole path.
  event.SetText(TARN_GetFileInfo_RealFileName, path.substr(path.rfind('\\') + 1));
}

void MemoryFiles::SetAttributes(Event& event) {
  Node& node = Kept(event.Int(TARN_SetFileAttributes_FileContext));
  std::unique_lock lock(node.mutex);
  // Comes before the loop, so that a change time given by the caller replaces this one.
  node.times.change = Now();
  // In the order of the event's slots, which the loop counts on from CreationTime. A time of 0
  // means that it stays as it is.
  int64_t* const times[] = {&node.times.creation, &node.times.last_access, &node.times.last_write,
                            &node.times.change};
  for (int i = 0; i < 4; ++i)
    if (int64_t time = event.Int64(TARN_SetFileAttributes_CreationTime + i)) *times[i] = time;
  // 0 leaves the attributes alone, while 0x80 by itself passes this test and then clears all but
  // the fixed ones. Whether the node is a folder or a reparse point comes from the node, whatever
  // the caller says.
  if (int64_t attributes = event.Int(TARN_SetFileAttributes_Attributes))
    node.attributes = (attributes & kAttributeMask & ~kFixed) | (node.attributes & kFixed);
}

// Less room than the file needs shortens it; more is not reserved.
void MemoryFiles::SetAllocationSize(Event& event) {
  Node& file = Kept(event.Int(TARN_SetAllocationSize_FileContext));
  uint64_t size = event.Int64(TARN_SetAllocationSize_AllocationSize);
  // Both are taken before the file is cut, so the last test compares with the old state. For a
  // file of 10 MB with 15 MB left, a wish for 30 MB needs 20 more and is refused, while one for 20
  // MB passes without taking anything.
  const uint64_t room = Content::Room() - Content::Used(), old_size = Tree::Size(file);
  if (size < old_size) Tree::Resize(file, size);
  if (size > old_size && size - old_size > room) event.Answer(kDiskFull);
}

void MemoryFiles::SetSize(Event& event) {
  Tree::Resize(Kept(event.Int(TARN_SetFileSize_FileContext)), event.Int64(TARN_SetFileSize_Size));
}

void MemoryFiles::Rename(Event& event) {
  event.Answer(
      tree_.Move(event.Text(TARN_RenameOrMoveFile_FileName), event.Text(TARN_RenameOrMoveFile_NewFileName)));
}

void MemoryFiles::IsEmpty(Event& event) {
  NodePtr folder = tree_.Find(event.Text(TARN_IsDirectoryEmpty_DirectoryName));
  // A folder that is no longer there counts as empty.
  event.Set(TARN_IsDirectoryEmpty_IsEmpty, folder == nullptr || tree_.IsEmpty(*folder));
}

// The next ones are found behind the last name, even if that is gone by then.
void MemoryFiles::Enumerate(Event& event) {
  // Each event hands out one name that fits the mask. The first one creates the Listing; later
  // ones find it by the context and go on from there.
  auto* listing = reinterpret_cast<Listing*>(
      static_cast<intptr_t>(event.Int(TARN_EnumerateDirectory_EnumerationContext)));
  if (listing == nullptr) listing = new Listing;
  // Stored before anything below can return, so that CloseEnumeration finds the listing to delete
  // even after an error.
  event.Set(TARN_EnumerateDirectory_EnumerationContext, reinterpret_cast<intptr_t>(listing));
  // Forgets the entries too, and with them the last name, so that the search begins anew.
  if (event.Int(TARN_EnumerateDirectory_Restart) != 0) *listing = {};
  // Only an entry that doesn't fit the mask gets to the step in the loop's head; one that fits
  // leaves the loop with `next` still on it.
  for (;; ++listing->next) {
    if (listing->next == listing->entries.size()) {
      NodePtr folder = tree_.Find(event.Text(TARN_EnumerateDirectory_DirectoryName));
      if (folder == nullptr) return event.Answer(kFileNotFound);
      // A copy, since the entries that it comes from are replaced by the next statement.
      std::string last = listing->entries.empty() ? "" : listing->entries.back().first;
      *listing = {tree_.EntriesBehind(*folder, last)};
      Tree::NoteRead(*folder, std::shared_lock(folder->mutex));
      // Nothing follows the last name: FileFound isn't set, which tells the library that the
      // listing is complete.
      if (listing->entries.empty()) return;
    }
    if (volume_.Matches(listing->entries[listing->next].first.c_str(),
                        event.Text(TARN_EnumerateDirectory_Mask)))
      break;
  }
  // Moves on for the next event. The references stay good, as the entries themselves don't change
  // here.
  const auto& [name, node] = listing->entries[listing->next++];
  event.Set(TARN_EnumerateDirectory_FileFound, 1);
  event.SetText(TARN_EnumerateDirectory_FileName, name);
  Describe(event, TARN_EnumerateDirectory_CreationTime, *node);
}

void MemoryFiles::CloseEnumeration(Event& event) {
  delete reinterpret_cast<Listing*>(
      static_cast<intptr_t>(event.Int(TARN_CloseDirectoryEnumeration_EnumerationContext)));
}

void MemoryFiles::CreateLink(Event& event) {
  event.Answer(
      tree_.Link(Kept(event.Int(TARN_CreateHardLink_FileContext)), event.Text(TARN_CreateHardLink_LinkName)));
}

// The context counts the names that were handed out.
void MemoryFiles::EnumerateLinks(Event& event) {
  // The names are fetched anew for each event, so the context is a plain number and closing the
  // enumeration has nothing to free. With two names, contexts 0 and 1 each give one and leave 1
  // and 2 behind; at 2, LinkFound becomes 0.
  std::vector<Tree::Name> names = tree_.NamesOf(Kept(event.Int(TARN_EnumerateHardLinks_FileContext)));
  auto next = static_cast<size_t>(event.Int(TARN_EnumerateHardLinks_EnumerationContext));
  event.Set(TARN_EnumerateHardLinks_LinkFound, next < names.size());
  if (next >= names.size()) return;
  event.SetText(TARN_EnumerateHardLinks_LinkName, names[next].name);
  event.Int64(TARN_EnumerateHardLinks_ParentId) = names[next].folder_id;
  event.Set(TARN_EnumerateHardLinks_EnumerationContext, static_cast<int64_t>(next + 1));
}

void MemoryFiles::GetReparsePoint(Event& event) {
  constexpr int kNotAReparsePoint = 4390;
  // Goes by the name, unlike setting and deleting, which use the context of an open file.
  NodePtr node = tree_.Find(event.Text(TARN_GetReparsePoint_FileName));
  if (node == nullptr) return event.Answer(kFileNotFound);
  std::shared_lock lock(node->mutex);
  if (node->reparse_data.empty()) return event.Answer(kNotAReparsePoint);
  // The room is read before the same slot takes the full size. Of 54 bytes with room for 20, the
  // first 20 are copied, the length says 54 and the result is MoreData.
  size_t size = node->reparse_data.size(), room = event.Int(TARN_GetReparsePoint_BufferLength);
  std::memcpy(event.Buffer(TARN_GetReparsePoint_Buffer), node->reparse_data.data(), std::min(size, room));
  event.Set(TARN_GetReparsePoint_BufferLength, static_cast<int64_t>(size));
  if (size > room) event.Answer(TarnConnect_Error_MoreData);
}

void MemoryFiles::SetReparsePoint(Event& event) {
  Node& node = Kept(event.Int(TARN_SetReparsePoint_FileContext));
  std::unique_lock lock(node.mutex);
  node.reparse_data.assign(
      event.Buffer(TARN_SetReparsePoint_Buffer),
      event.Buffer(TARN_SetReparsePoint_Buffer) + event.Int(TARN_SetReparsePoint_BufferLength));
  // Set under the same lock as the data, so Describe can't see the one without the other.
  // SetAttributes keeps this bit, so only the two reparse methods here change it.
  node.attributes |= Node::kReparsePoint;
}

void MemoryFiles::DeleteReparsePoint(Event& event) {
  Node& node = Kept(event.Int(TARN_DeleteReparsePoint_FileContext));
  std::unique_lock lock(node.mutex);
  // Empty data is how GetReparsePoint and Describe know that there is no reparse point, so data
  // and attribute go together.
  node.reparse_data.clear();
  node.attributes &= ~Node::kReparsePoint;
}

void MemoryFiles::GetSecurity(Event& event) {
  Node& node = Kept(event.Int(TARN_GetFileSecurity_FileContext));
  std::shared_lock lock(node.mutex);
  const size_t size = node.security.size(), room = event.Int(TARN_GetFileSecurity_BufferLength);
  // All or nothing, as opposed to GetReparsePoint: with too little room no byte is copied, and the
  // length below tells how much is needed. A node without a descriptor reports 0.
  if (size <= room)
    std::copy(node.security.begin(), node.security.end(),
              event.Buffer(TARN_GetFileSecurity_SecurityDescriptor));
  event.Set(TARN_GetFileSecurity_DescriptorLength, static_cast<int64_t>(size));
}

void MemoryFiles::SetSecurity(Event& event) {
  Node& node = Kept(event.Int(TARN_SetFileSecurity_FileContext));
  std::unique_lock lock(node.mutex);
  const char* descriptor = event.Buffer(TARN_SetFileSecurity_SecurityDescriptor);
  // The bytes are stored as they come and given back the same way; nothing here looks into them.
  node.security.assign(descriptor, descriptor + event.Int(TARN_SetFileSecurity_DescriptorLength));
  node.times.change = Now();
}
