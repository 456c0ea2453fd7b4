#include "nfs/state/handles.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <utility>

#include "netlib/base/bytes/endian.h"
#include "netlib/crypto/primitives/sha2.h"
#include "nfs/state/names.h"

namespace tarn::nfs {

namespace {

constexpr std::string_view kDigestPrefix = "NSFHSHA256-";

// Behind the path: the file's id and the lower half of its creation time; and a number, where both are another's too.
constexpr size_t kIdentitySize = 12, kNumberSize = 4;

}  // namespace

template <typename Use>
void NfsFileHandles::ForEachFrom(const FilePtr& file, Use use) {
  std::vector<NfsFileHandle*> waiting = {file.get()};
  while (!waiting.empty()) {
    NfsFileHandle* next = waiting.back();
    waiting.pop_back();
    use(*next);
    for (auto& [name, child] : next->children_) waiting.push_back(child.get());
  }
}

// Of the path as XDR has it, and of a number where the path alone would not be enough.
NfsFileHandles::Digest NfsFileHandles::DigestOf(std::string path, const uint64_t* number) {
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
  known_.push_back(file);
  due_ += 2;  // or what is there would never be fewer
  return file;
}

FilePtr NfsFileHandles::FindKnown(const std::string& path) const {
  FilePtr file = root_;
  for (size_t start = 1; file != nullptr && start < path.size();) {
    const size_t end = std::min(path.find('/', start), path.size());
    file = FindChildHandle(file, path.substr(start, end - start));
    start = end + 1;
  }
  return file;
}

void NfsFileHandles::Move(const FilePtr& file, const FilePtr& parent, const std::string& name) {
  HandleOf(file);  // of the path that it had: nobody else may get that one
  FilePtr keep = file;
  file->parent->children_.erase(file->name);
  file->parent = parent;
  file->name = name;
  parent->children_[name] = keep;

  file->asked = {};
  ForEachFrom(file, [](NfsFileHandle& moved) { moved.was_moved_ = true; });
}

void NfsFileHandles::ForgetAskedBelow(const FilePtr& directory) {
  for (const auto& [name, child] : directory->children_)
    ForEachFrom(child, [](NfsFileHandle& known) { known.asked = {}; });
}

void NfsFileHandles::Remove(const FilePtr& file, std::vector<FilePtr>* removed) {
  if (file == root_ || file->is_removed) return;
  if (const FilePtr other = OtherName(file)) {
    SwapNames(file, other);
    return Remove(other, removed);
  }
  FilePtr keep = file;
  auto& siblings = file->parent->children_;
  if (auto own = siblings.find(file->name); own != siblings.end() && own->second == file) siblings.erase(own);
  RemoveBelow(keep, removed);
  removed->push_back(keep);
}

FilePtr NfsFileHandles::OtherName(const FilePtr& file) const {
  const std::string* handle = GivenOut(*file);
  auto names = handle != nullptr ? by_handle_.find(*handle) : by_handle_.end();
  if (names == by_handle_.end() || names->second.size() < 2 || names->second.front().lock() != file)
    return nullptr;
  FilePtr other = std::next(names->second.begin())->lock();
  return other->is_nameless ? nullptr : other;
}

void NfsFileHandles::FindLinksBelow(const FilePtr& directory, std::vector<FilePtr>* links) const {
  for (const auto& [name, child] : directory->children_) {
    if (HasOtherName(child)) links->push_back(child);
    FindLinksBelow(child, links);
  }
}

void NfsFileHandles::SwapNames(const FilePtr& file, const FilePtr& other) {
  std::swap(file->parent, other->parent);
  std::swap(file->name, other->name);
  for (const FilePtr& swapped : {file, other}) {
    swapped->parent->children_[swapped->name] = swapped;
    swapped->was_moved_ = true;
  }
  if (other->asked.id != 0) file->asked = other->asked;  // some applications make their ids of the paths
}

void NfsFileHandles::AddName(const FilePtr& file, const FilePtr& name) {
  const FilePtr first = FirstName(file);
  if (first == nullptr || first->identity.id == 0) return;  // it shows when somebody asks for it
  name->asked = name->identity = first->identity;
  name->file_id = first->file_id;
  name->link_count = first->link_count;
  HandleOf(name);  // which every name has whose handle clients know
  if (const std::string* handle = GivenOut(*first)) AddHandle(name, *handle);
}

FilePtr NfsFileHandles::FindAlike(const FilePtr& file) const {
  if (file->listed_id_ == file->identity.id) return nullptr;  // it is the one
  const FilePtr other = FindById(file->identity.id);
  const bool is_alike = other != nullptr && other != file && other->identity == file->identity &&
                        other->Type() == FileType::kFile && file->fs_id_major == other->fs_id_major &&
                        file->fs_id_minor == other->fs_id_minor;
  const std::string* handle = GivenOut(*file);
  return is_alike && (handle == nullptr || FindPacked(*handle) != other) ? other : nullptr;
}

void NfsFileHandles::TakePlace(const FilePtr& file, const FilePtr& place) {
  const FilePtr keep = place;
  HandleOf(file);  // of the path that it had: nobody else may get that one
  for (const std::string& handle : place->given_out_) AddHandle(file, handle);
  ForgetHandles(place, false);
  auto& siblings = file->parent->children_;
  if (auto own = siblings.find(file->name); own != siblings.end() && own->second == file) siblings.erase(own);
  file->parent = place->parent;
  file->name = place->name;
  file->parent->children_[file->name] = file;
  file->asked = place->asked;
  file->was_moved_ = true;
  file->is_nameless = false;
  place->is_removed = true;
  NoteFolder(file);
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
    if (next != file) removed->push_back(std::move(next));
  }
}

// Forgetting

FilePtr NfsFileHandles::TakeOldest(size_t most) {
  if (known_.size() <= most) due_ = 0;
  while (due_ > 0 && known_.size() > most) {
    --due_;
    FilePtr file = known_.front().lock();
    known_.pop_front();
    if (file != nullptr && !file->is_removed && !file->is_nameless) return file;
  }
  return nullptr;
}

bool NfsFileHandles::Forget(const FilePtr& file) {
  constexpr int kOwners = 2;  // its folder, and who asks
  if (file.use_count() > kOwners || file->context != 0 || !IsFoundAgain(file)) return false;
  ForgetHandles(file, false);
  NoteName(file);
  file->parent->children_.erase(file->name);
  return true;
}

bool NfsFileHandles::IsFoundAgain(const FilePtr& file) const {
  const std::string* handle = GivenOut(*file);
  if (handle != nullptr && FindPacked(*handle) != file) return true;  // by another name, which stays
  if (file->was_moved_ || file->handles_.size() > 1 || HasOtherName(file)) return false;
  if (handle == nullptr) return true;
  const bool has_path = !handle->starts_with(kDigestPrefix);
  // The next folder of that name and number would be another, in which somebody may just be deleting all.
  const bool is_told_apart = file->identity.created != 0 || file->Type() == FileType::kFile;
  return has_path && *handle != file->handles_.front() && is_told_apart;
}

void NfsFileHandles::NoteMove(const FilePtr& file, const std::string& from, const std::string& to) {
  const int32_t type = file != nullptr ? file->Type() : FileType::kUnknown;
  if (type == FileType::kDirectory || type == FileType::kUnknown)
    moved_folders_.Note(from, to);
  else if (file->identity.id != 0)
    moved_folders_.NoteFile(file->identity.id, FolderOf(to));
}

std::string NfsFileHandles::FindName(const std::string& folder, uint32_t sum) const {
  const std::string listed = listed_.Find(folder, sum);
  return listed.empty() ? moved_folders_.FindName(folder, sum) : listed;
}

// Handles

FilePtr NfsFileHandles::FindFileHandle(const std::string& handle) const {
  FilePtr file = FindPacked(handle);
  if (file == nullptr || file->identity.id == 0 || file == root_ || handle != file->handles_.front())
    return file;
  const bool was_given_out =
      std::find(file->given_out_.begin(), file->given_out_.end(), handle) != file->given_out_.end();
  return was_given_out ? file : nullptr;
}

FilePtr NfsFileHandles::FindPacked(const std::string& packed) const {
  auto found = by_handle_.find(packed);
  return found != by_handle_.end() ? found->second.front().lock() : nullptr;
}

FilePtr NfsFileHandles::FindById(uint64_t id) const {
  auto found = by_id_.find(id);
  return found != by_id_.end() ? found->second.lock() : nullptr;
}

NfsFileHandles::Unpacked NfsFileHandles::Unpack(const std::string& handle) {
  Unpacked result;
  size_t size = handle.size() - std::min(kIdentitySize, handle.size());
  result.name_sums = UnpackNameSums(std::string_view(handle).substr(0, size));
  if (result.name_sums.empty()) {
    result.path = codec_.Decompress(handle);
    if (result.path.empty()) return {};
    result.packed = codec_.Compress(result.path, kLongestHandle);
    if (!handle.starts_with(result.packed)) return {};  // it was cut or altered
    size = result.packed.size();
  }
  const std::string_view rest = std::string_view(handle).substr(size);
  if (rest.empty()) return result;
  const bool has_time = rest.size() == kIdentitySize || rest.size() == kIdentitySize + kNumberSize;
  if (!has_time && rest.size() != sizeof result.id) return {};
  result.id = LoadBig<uint64_t>(rest.data());
  if (has_time) result.created = LoadBig<uint32_t>(rest.data() + sizeof result.id);
  return result;
}

const std::string* NfsFileHandles::GivenOut(const NfsFileHandle& file) {
  if (file.handles_.size() > 1) return &file.handles_.back();
  return file.given_out_.empty() ? nullptr : &file.given_out_.front();
}

const std::string& NfsFileHandles::HandleOf(const FilePtr& file) {
  if (file->handles_.empty()) BuildFileHandle(file);
  return file->handles_.back();
}

const std::string& NfsFileHandles::GiveOutHandleOf(const FilePtr& file) {
  const std::string& handle = HandleOf(file);
  file->was_given_out_ = true;
  const bool is_applications = file->handles_.size() > 1;
  // The root is the same in every run, whatever the folder behind it.
  if (is_applications || file == root_) return handle;
  if (file->given_out_.empty()) {
    if (file->identity.id == 0)
      file->given_out_.push_back(handle);
    else if (const FilePtr first = FirstName(file); first != file && first->identity == file->identity)
      AddHandle(file, first->given_out_.front());
    else
      AddHandle(file, BuildWithIdentity(file));
  }
  return file->given_out_.front();
}

void NfsFileHandles::AddHandle(const FilePtr& file, const std::string& handle) {
  constexpr size_t kMost = 8;  // a client could make up more without end; they are looked up each time
  if (file->given_out_.size() >= kMost) return;
  // Twice in the list, it would be its own other name.
  if (std::ranges::find(file->given_out_, handle) == file->given_out_.end())
    Register(file, &file->given_out_, handle);
  const uint64_t id = file->identity.id;
  if (id == 0 || file->listed_id_ != 0) return;
  const FilePtr known = FindById(id);
  if (known != nullptr && known->identity == file->identity) return;
  if (known != nullptr) known->listed_id_ = 0;  // of a file that is gone, though nobody has noticed yet
  by_id_[id] = file;
  file->listed_id_ = id;
}

FilePtr NfsFileHandles::FirstName(const FilePtr& file) const {
  if (const std::string* handle = GivenOut(*file)) return FindPacked(*handle);
  const FilePtr other = FindById(file->identity.id);
  const bool is_same = other != nullptr && !other->is_nameless && file->link_count > 1 &&
                       file->Type() == FileType::kFile && file->fs_id_major == other->fs_id_major &&
                       file->fs_id_minor == other->fs_id_minor;
  return is_same ? other : file;
}

ChangeNumber& NfsFileHandles::ChangeOf(const FilePtr& file) const {
  const FilePtr first = file->link_count > 1 ? FirstName(file) : file;
  return first != nullptr ? first->change : file->change;  // null: it is gone
}

std::string NfsFileHandles::BuildWithIdentity(const FilePtr& file) {
  const std::string& built = file->handles_.front();
  const bool has_path = built.starts_with(NfsFhCodec::kParameterWord) && !file->was_moved_;
  std::string handle = has_path ? built : codec_.Compress(file->FullPath(), kLongestHandle);
  const bool has_sums = handle.empty() || handle.size() + kIdentitySize > kLongestHandle;
  if (has_sums) handle = PackNameSums(file->FullPath(), kLongestHandle - kIdentitySize);
  if (handle.empty()) return NumberedDigest(file->FullPath()).handle;
  auto append = [&](auto value) {
    uint8_t bytes[sizeof value];
    StoreBig(bytes, value);
    handle.append(reinterpret_cast<const char*>(bytes), sizeof bytes);
  };
  append(file->identity.id);
  append(ShortTime(file->identity.created));
  if (!IsTaken(handle)) return handle;
  // Of one that was made and deleted within the same tick of the clock.
  append(static_cast<uint32_t>(next_number_++));
  const bool is_new = !has_sums && handle.size() <= kLongestHandle && !by_handle_.contains(handle);
  return is_new ? handle : NumberedDigest(file->FullPath()).handle;
}

NfsFileHandles::Digest NfsFileHandles::NumberedDigest(const std::string& path) {
  Digest digest;
  do digest = DigestOf(path, &next_number_), ++next_number_;
  while (by_handle_.contains(digest.handle));
  return digest;
}

void NfsFileHandles::SetHandle(const FilePtr& file, const std::string& handle) {
  if (handle.empty() || handle.size() > kLongestHandle || handle == HandleOf(file)) return;
  std::vector<std::string>& handles = file->handles_;
  const bool is_built = handles.size() == 1;  // stays the file's, so that no other gets it
  if (!is_built && !file->was_given_out_) {
    Unregister(file, handles.back());
    handles.pop_back();
  }
  file->was_given_out_ = false;
  if (auto known = std::find(handles.begin(), handles.end(), handle); known != handles.end()) {
    std::rotate(known, known + 1, handles.end());
    file->was_given_out_ = true;
    return;
  }
  Register(file, &handles, handle);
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
  if (IsTaken(handle)) {
    const Digest digest = NumberedDigest(path);
    handle = digest.handle;
    if (file->file_id == 0) file->file_id = digest.file_id;  // that of the path is taken too
  }
  if (file->file_id == 0) file->file_id = PathHash(path);
  Register(file, &file->handles_, handle);
}

void NfsFileHandles::Register(const FilePtr& file, std::vector<std::string>* handles, std::string handle) {
  // First all that takes memory: a handle that leads nowhere would stay so.
  NfsNames name = {file};
  handles->reserve(handles->size() + 1);
  file->places_.reserve(file->places_.size() + 1);
  NfsNames& names = by_handle_[handle];
  names.splice(names.end(), name);
  file->places_.emplace_back(&names, std::prev(names.end()));
  handles->push_back(std::move(handle));
}

bool NfsFileHandles::Unregister(const FilePtr& file, const std::string& handle) {
  auto found = by_handle_.find(handle);
  if (found == by_handle_.end()) return true;
  NfsNames& names = found->second;  // of which a file can have thousands
  std::erase_if(file->places_, [&](const auto& place) {
    if (place.first != &names) return false;
    names.erase(place.second);
    return true;
  });
  if (!names.empty()) return false;
  by_handle_.erase(found);
  return true;
}

void NfsFileHandles::ForgetHandles(const FilePtr& file, bool is_gone) {
  if (file->listed_id_ != 0) by_id_.erase(std::exchange(file->listed_id_, 0));
  // Without an identity clients may have the built one from an earlier run: it must not come to mean the next file of this
  // name. With one only those count that were given out.
  if (is_gone && file->identity.id == 0) HandleOf(file);
  for (size_t i = 0; i < file->handles_.size(); ++i)
    if (Unregister(file, file->handles_[i]) && is_gone && (i > 0 || file->identity.id == 0))
      former_.Add(file->handles_[i]);
  for (const std::string& handle : file->given_out_)
    if (Unregister(file, handle) && is_gone) former_.Add(handle);
}

}  // namespace tarn::nfs
