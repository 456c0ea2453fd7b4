#include "memory_files.h"

#include <cstring>
#include <mutex>

namespace {

constexpr int64_t kVolumeSectors = int64_t{64} * 1024 * 1024 * 2;  // 64 GiB
constexpr int64_t kAttributeMask = 0xFFFF & ~0x80;                 // "normal" stands for none
constexpr int64_t kFixed = Node::kFolder | Node::kReparsePoint;    // nobody sets these

// An open file keeps its node: it may be deleted meanwhile.
int64_t Keep(NodePtr node) {
  return reinterpret_cast<intptr_t>(new NodePtr(std::move(node)));
}
Node& Kept(int64_t context) {
  return **reinterpret_cast<NodePtr*>(static_cast<intptr_t>(context));
}
void Release(int64_t context) {
  delete reinterpret_cast<NodePtr*>(static_cast<intptr_t>(context));
}

// Where times, sizes, id and attributes begin: they follow each other in every event that asks for them.
void Describe(Event& event, int first, Node& node) {
  std::shared_lock lock(node.mutex);
  event.Int64(first) = node.times.creation;
  event.Int64(first + 1) = node.times.last_access;
  event.Int64(first + 2) = node.times.last_write;
  event.Int64(first + 3) = node.times.change;
  event.Int64(first + 4) = event.Int64(first + 5) = static_cast<int64_t>(node.content.size());
  event.Int64(first + 6) = node.id;
  event.Int64(first + 7) = node.attributes;
  uint32_t tag = 0;
  if (!node.reparse_data.empty()) std::memcpy(&tag, node.reparse_data.data(), sizeof tag);
  event.Int64(first + 8) = tag;
}

}  // namespace

int32_t MemoryFiles::Handle(int32_t event_id, Event event) {
  switch (event_id) {
    case TARN_Event_GetVolumeSize:
      GetVolumeSize(event);
      break;
    case TARN_Event_GetVolumeLabel:
      event.SetText(0, "Memory");
      break;
    case TARN_Event_GetVolumeId:
      event.Set(0, 0x4D454D31);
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
      event.Set(4, 1);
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
  }
  return 0;
}

void MemoryFiles::GetVolumeSize(Event& event) {
  event.Int64(0) = kVolumeSectors;
  event.Int64(1) = kVolumeSectors / 2;
}

void MemoryFiles::Create(Event& event) {
  NodePtr node;
  int error = tree_.Create(event.Text(0), event.Int(2) & kAttributeMask, &node);
  if (error == 0) event.Set(9, Keep(std::move(node)));
  event.Answer(error);
}

void MemoryFiles::Open(Event& event) {
  if (event.Int(9) != 0) return;  // somebody has it open already
  NodePtr node = tree_.Find(event.Text(0));
  if (node == nullptr) return event.Answer(kFileNotFound);
  event.Set(9, Keep(std::move(node)));
}

void MemoryFiles::Close(Event& event) {
  Release(event.Int(3));
  event.Set(3, 0);
}

void MemoryFiles::Delete(Event& event) {
  event.Answer(tree_.Remove(event.Text(0)));
}

void MemoryFiles::Read(Event& event) {
  event.Int64(4) =
      static_cast<int64_t>(Tree::Read(Kept(event.Int(6)), event.Int64(1), event.Buffer(2), event.Int64(3)));
}

void MemoryFiles::Write(Event& event) {
  int error = Tree::Write(Kept(event.Int(6)), event.Int64(1), event.Buffer(2), event.Int64(3));
  if (error == 0) event.Int64(4) = event.Int64(3);
  event.Answer(error);
}

void MemoryFiles::GetInfo(Event& event) {
  NodePtr node = tree_.Find(event.Text(0));
  event.Set(2, node != nullptr);
  if (node == nullptr) return;
  Describe(event, 3, *node);
  std::string_view path = event.Text(0);
  event.Set(12, node->links);
  event.SetText(13, path.substr(path.rfind('\\') + 1));
}

void MemoryFiles::SetAttributes(Event& event) {
  Node& node = Kept(event.Int(8));
  std::unique_lock lock(node.mutex);
  int64_t* const times[] = {&node.times.creation, &node.times.last_access, &node.times.last_write,
                            &node.times.change};
  for (int i = 0; i < 4; ++i)
    if (event.Int64(i + 1) != 0) *times[i] = event.Int64(i + 1);
  if (int64_t attributes = event.Int(5))
    node.attributes = (attributes & kAttributeMask & ~kFixed) | (node.attributes & kFixed);
}

// Less room than the file needs shortens it; there is nothing to reserve.
void MemoryFiles::SetAllocationSize(Event& event) {
  Node& file = Kept(event.Int(3));
  uint64_t size = event.Int64(1);
  if (size < Tree::Size(file)) event.Answer(Tree::Resize(file, size));
}

void MemoryFiles::SetSize(Event& event) {
  event.Answer(Tree::Resize(Kept(event.Int(3)), event.Int64(1)));
}

void MemoryFiles::Rename(Event& event) {
  event.Answer(tree_.Move(event.Text(0), event.Text(1)));
}

void MemoryFiles::IsEmpty(Event& event) {
  NodePtr folder = tree_.Find(event.Text(0));
  event.Set(1, folder == nullptr || tree_.IsEmpty(*folder));
}

// The enumeration's context is the last name, after which the next one is found even if that is gone.
void MemoryFiles::Enumerate(Event& event) {
  auto* last = reinterpret_cast<std::string*>(static_cast<intptr_t>(event.Int(21)));
  if (last == nullptr) last = new std::string;
  event.Set(21, reinterpret_cast<intptr_t>(last));
  if (event.Int(3) != 0) last->clear();
  NodePtr folder = tree_.Find(event.Text(0)), node;  // it may be listed without having been opened
  if (folder == nullptr) return event.Answer(kFileNotFound);
  do node = tree_.Next(*folder, last);
  while (node != nullptr && !volume_.Matches(last->c_str(), event.Text(1)));
  event.Set(5, node != nullptr);
  if (node == nullptr) return;
  event.SetText(6, *last);
  Describe(event, 8, *node);
}

void MemoryFiles::CloseEnumeration(Event& event) {
  delete reinterpret_cast<std::string*>(static_cast<intptr_t>(event.Int(2)));
}

void MemoryFiles::CreateLink(Event& event) {
  event.Answer(tree_.Link(Kept(event.Int(3)), event.Text(1)));
}

// The context counts the names that were handed out.
void MemoryFiles::EnumerateLinks(Event& event) {
  std::vector<Tree::Name> names = tree_.NamesOf(Kept(event.Int(5)));
  auto next = static_cast<size_t>(event.Int(7));
  event.Set(1, next < names.size());
  if (next >= names.size()) return;
  event.SetText(2, names[next].name);
  event.Int64(3) = names[next].folder_id;
  event.Set(7, static_cast<int64_t>(next + 1));
}

void MemoryFiles::GetReparsePoint(Event& event) {
  constexpr int kMoreData = 234, kNotAReparsePoint = 4390;
  NodePtr node = tree_.Find(event.Text(0));
  if (node == nullptr) return event.Answer(kFileNotFound);
  std::shared_lock lock(node->mutex);
  if (node->reparse_data.empty()) return event.Answer(kNotAReparsePoint);
  size_t size = node->reparse_data.size(), room = event.Int(2);
  std::memcpy(event.Buffer(1), node->reparse_data.data(), std::min(size, room));
  event.Set(2, static_cast<int64_t>(size));
  if (size > room) event.Answer(kMoreData);
}

void MemoryFiles::SetReparsePoint(Event& event) {
  Node& node = Kept(event.Int(5));
  std::unique_lock lock(node.mutex);
  node.reparse_data.assign(event.Buffer(2), event.Buffer(2) + event.Int(3));
  node.attributes |= Node::kReparsePoint;
}

void MemoryFiles::DeleteReparsePoint(Event& event) {
  Node& node = Kept(event.Int(4));
  std::unique_lock lock(node.mutex);
  node.reparse_data.clear();
  node.attributes &= ~Node::kReparsePoint;
}
