#include "nfs/state/handles.h"

#include <algorithm>
#include <array>
#include <utility>

#include "netlib/base/bytes/endian.h"
#include "netlib/crypto/primitives/sha2.h"
#include "nfs/state/names.h"

namespace tarn::nfs {

namespace {

constexpr std::string_view kDigestPrefix = "NSFHSHA256-";

struct Digest {
  std::string handle;
  uint64_t file_id;
};

// Of the path as XDR has it, and of a number where the path alone would not be enough.
Digest DigestOf(std::string path, const uint64_t* number) {
  path.resize(PaddedLength(path.size()));
  if (number != nullptr) {
    uint8_t bytes[8];
    StoreBig(bytes, *number);
    path.append(reinterpret_cast<const char*>(bytes), sizeof bytes);
  }
  auto digest = crypto::BlockDigest<crypto::sha2::Sha256>::Of(path.data(), path.size());
  std::string handle(kDigestPrefix);
  handle.append(reinterpret_cast<const char*>(digest.data()), digest.size());
  return {handle, LoadBig<uint64_t>(digest.data())};
}

}  // namespace

uint64_t PathHash(std::string_view path) {
  static constexpr auto kTable = [] {
    std::array<int64_t, 256> table{};
    for (int i = 0; i < 256; ++i) {
      table[i] = i;
      for (int bit = 0; bit < 8; ++bit) {
        if (table[i] & 1) table[i] ^= static_cast<int64_t>(0x92D8AF2BAF0E1E85);
        table[i] >>= 1;  // with the sign
      }
    }
    return table;
  }();
  int64_t hash = 0;
  for (char c : path) hash = kTable[(hash ^ c) & 0xFF] ^ (hash >> 8);
  return static_cast<uint64_t>(hash);
}

// One file

std::string NfsFileHandle::FullPath() const {
  return parent ? PathBelow(parent->FullPath(), name) : name;
}

int32_t NfsFileHandle::Type() const {
  int32_t reported = FileTypeOfMode(static_cast<uint32_t>(mode));
  return reported != FileType::kUnknown ? reported : type;
}

bool NfsFileHandle::IsAtOrBelow(const NfsFileHandle& directory) const {
  const NfsFileHandle* file = this;
  while (file != nullptr && file != &directory) file = file->parent.get();
  return file != nullptr;
}

// The tree

void NfsFileHandles::Start(uint64_t run) {
  if (root_ != nullptr) return;
  next_number_ = run;
  root_ = std::make_shared<NfsFileHandle>();
  root_->name = "/";
  root_->type = FileType::kDirectory;
  root_->fs_id_major = fs_id_major_;
  root_->fs_id_minor = fs_id_minor_;
  HandleOf(root_);
}

FilePtr NfsFileHandles::FindChildHandle(const FilePtr& parent, const std::string& name) const {
  auto found = parent->children_.find(name);
  return found != parent->children_.end() ? found->second : nullptr;
}

FilePtr NfsFileHandles::CreateFileHandle(const FilePtr& parent, const std::string& name, int32_t type) {
  Log("Create file handle for: " + name);
  auto file = std::make_shared<NfsFileHandle>();
  file->parent = parent;
  file->name = name;
  file->type = type;
  file->fs_id_major = fs_id_major_;
  file->fs_id_minor = fs_id_minor_;
  parent->children_[name] = file;
  return file;
}

void NfsFileHandles::Move(const FilePtr& file, const FilePtr& parent, const std::string& name) {
  HandleOf(file);  // of the path that it had: nobody else may get that one
  FilePtr keep = file;
  file->parent->children_.erase(file->name);
  file->parent = parent;
  file->name = name;
  parent->children_[name] = keep;
}

void NfsFileHandles::Remove(const FilePtr& file, std::vector<FilePtr>* removed) {
  if (file == root_ || file->is_removed) return;
  // A client may have it from an earlier run: it must not come to mean the next file of this name.
  HandleOf(file);
  FilePtr keep = file;
  file->parent->children_.erase(file->name);
  RemoveBelow(keep, removed);
  removed->push_back(keep);
}

// Directories hold their files, which hold them: the circle ends here.
void NfsFileHandles::RemoveBelow(const FilePtr& file, std::vector<FilePtr>* removed) {
  std::vector<FilePtr> waiting;
  if (file != nullptr) waiting.push_back(file);
  while (!waiting.empty()) {
    FilePtr next = std::move(waiting.back());
    waiting.pop_back();
    for (auto& [name, child] : std::exchange(next->children_, {})) waiting.push_back(std::move(child));
    if (removed == nullptr) continue;
    next->is_removed = true;
    for (const std::string& handle : next->handles_) Forget(next, handle);
    Forget(next, next->given_out_);
    if (next != file) removed->push_back(std::move(next));
  }
}

// Handles

FilePtr NfsFileHandles::FindFileHandle(const std::string& handle) const {
  auto found = by_handle_.find(handle);
  return found != by_handle_.end() ? found->second.front().lock() : nullptr;
}

bool NfsFileHandles::IsFormer(const std::string& handle) const {
  return former_.contains(std::hash<std::string>()(handle));
}

std::string NfsFileHandles::RecoverPath(std::string* handle, uint64_t* own_id) {
  std::string path = codec_.Decompress(*handle);
  const std::string packed = codec_.Compress(path, kLongestHandle);
  const bool has_id = handle->size() == packed.size() + sizeof *own_id;
  *own_id = has_id ? LoadBig<uint64_t>(handle->data() + packed.size()) : 0;
  if (has_id) handle->resize(packed.size());
  return *handle == packed ? path : std::string();  // else it was cut or altered
}

const std::string& NfsFileHandles::HandleOf(const FilePtr& file) {
  if (file->handles_.empty()) BuildFileHandle(file);
  return file->handles_.back();
}

const std::string& NfsFileHandles::GiveOutHandleOf(const FilePtr& file) {
  const std::string& handle = HandleOf(file);
  file->was_given_out_ = true;
  if (!handle.starts_with(NfsFhCodec::kParameterWord)) return handle;
  if (!file->given_out_.empty()) return file->given_out_;
  file->given_out_ = handle;
  uint8_t id[sizeof file->own_id];
  StoreBig(id, file->own_id);
  // The root is the same in every run, whatever the folder behind it.
  if (file != root_ && file->own_id != 0 && handle.size() + sizeof id <= kLongestHandle) {
    file->given_out_.append(reinterpret_cast<const char*>(id), sizeof id);
    by_handle_[file->given_out_].push_back(file);
  }
  return file->given_out_;
}

void NfsFileHandles::SetHandle(const FilePtr& file, const std::string& handle) {
  if (handle.empty() || handle.size() > kLongestHandle || handle == HandleOf(file)) return;
  std::vector<std::string>& handles = file->handles_;
  const bool is_built = handles.size() == 1;  // stays the file's, so that no other gets it
  if (!is_built && !file->was_given_out_) {
    Forget(file, handles.back());
    handles.pop_back();
  }
  file->was_given_out_ = false;
  if (auto known = std::find(handles.begin(), handles.end(), handle); known != handles.end()) {
    std::rotate(known, known + 1, handles.end());
    file->was_given_out_ = true;
    return;
  }
  handles.push_back(handle);
  by_handle_[handle].push_back(file);
}

uint64_t NfsFileHandles::FileIdOf(const FilePtr& file) {
  if (file->file_id == 0) HandleOf(file);  // both are made of the same path
  return file->file_id;
}

void NfsFileHandles::BuildFileHandle(const FilePtr& file) {
  const std::string path = file->FullPath();
  Log("Create file handle for full path: " + path);
  std::string handle = codec_.Compress(path, kLongestHandle);
  Log("Compressed length: " + std::to_string(handle.size()));
  Log(handle.empty() ? "Using SHA256 file handle format." : "Using compressed file handle format.");
  if (handle.empty()) handle = DigestOf(path, nullptr).handle;
  while (IsTaken(handle)) {
    Digest digest = DigestOf(path, &next_number_);
    ++next_number_;
    handle = digest.handle;
    if (file->file_id == 0) file->file_id = digest.file_id;  // that of the path is taken too
  }
  if (file->file_id == 0) file->file_id = PathHash(path);
  file->handles_.push_back(handle);
  by_handle_[handle].push_back(file);
}

void NfsFileHandles::Forget(const FilePtr& file, const std::string& handle) {
  auto found = by_handle_.find(handle);
  if (found == by_handle_.end()) return;
  std::erase_if(found->second,
                [&](const std::weak_ptr<NfsFileHandle>& other) { return other.lock() == file; });
  if (!found->second.empty()) return;
  by_handle_.erase(found);
  former_.insert(std::hash<std::string>()(handle));
}

}  // namespace tarn::nfs
