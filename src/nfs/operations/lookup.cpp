// How operations get from names and handles to files.
#include <algorithm>
#include <utility>

#include "nfs/operations/attributes.h"
#include "nfs/operations/compound.h"
#include "nfs/state/names.h"
#include "platform/clock/times.h"

namespace tarn::nfs {

uint32_t Nfs4CompoundContext::CheckCurrent() const {
  if (current == nullptr) return Status::kInvalid;
  return current->is_removed ? uint32_t{Status::kStale} : uint32_t{Status::kOk};
}

uint32_t Nfs4CompoundContext::FindChild(const FilePtr& directory, const std::string& name, uint32_t* found,
                                        FilePtr* child) {
  if (uint32_t refused = CheckName(name)) return refused;
  std::string path = PathBelow(directory->FullPath(), name);
  if (path.size() > NfsFhCodec::kLongestPath) return Status::kNameTooLong;
  *found = Events().FireLookup(connection_id_, name, path);
  *child = service.files.FindChildHandle(directory, name);
  if (*child == nullptr) return Status::kOk;
  // Somebody may have deleted or replaced it beside the server: who opens the new one must not get the old one's contents.
  const uint32_t now = *found == Status::kOk ? AskByItsName(*this, *child) : *found;
  const bool is_about_name =
      service.files.FindChildHandle(directory, name) == *child;  // not about its next one
  if (now == Status::kNoEntry && is_about_name) {
    *found = Status::kNoEntry;
    service.RemoveFile(*child);
  }
  *child = service.files.FindChildHandle(directory, name);
  return Status::kOk;
}

uint32_t Nfs4CompoundContext::LookupChild(const FilePtr& directory, const std::string& name, FilePtr* child) {
  uint32_t found;
  if (uint32_t refused = FindChild(directory, name, &found, child)) return refused;
  if (found == Status::kOk && *child == nullptr) *child = AddChild(directory, name, FileType::kUnknown);
  return found;
}

FilePtr Nfs4CompoundContext::AsMoved(FilePtr file) {
  const FilePtr known = service.files.FindAlike(file);
  if (known == nullptr || service.state.IsOpen(file) || service.HasName(known)) return file;
  service.files.TakePlace(known, file);
  for (FilePtr* used : {&current, &saved})
    if (*used == file) *used = known;
  return known;
}

FilePtr Nfs4CompoundContext::AsClientsKnow(const FilePtr& named) {
  const bool is_known = named->identity.id != 0 || named->was_asked || named->parent == nullptr;
  if (!is_known) (void)RefreshAttributes(*this, named);  // the handle holds its identity
  if (named->is_removed) return named;
  const FilePtr file = AsMoved(named);
  NfsFileHandles& files = service.files;
  FilePtr first = files.FirstName(file);
  const auto ask = [&] {
    if (first == nullptr || first == file) return;
    if (first->asked.id == 0) first->asked = first->identity;  // an id of two names isn't made of a path
    (void)HasItsName(*this, first);
  };
  // Where the last change is told for the creation, both have to be of now.
  if (!files.IsGivenOut(file)) ask();
  first = files.FindFileHandle(files.GiveOutHandleOf(file));
  ask();  // or it goes on by this one
  return first != nullptr ? first : file;
}

FilePtr Nfs4CompoundContext::AddChild(const FilePtr& directory, const std::string& name, int32_t type) {
  if (FilePtr old = service.files.FindChildHandle(directory, name)) service.RemoveFile(old);
  return service.files.CreateFileHandle(directory, name, type);
}

uint32_t Nfs4CompoundContext::GetType(const FilePtr& file, int32_t* type) {
  if (file->Type() == FileType::kUnknown) {
    if (uint32_t status = RefreshAttributes(*this, file)) return status;
    if (file->Type() == FileType::kUnknown) file->type = FileType::kFile;
  }
  *type = file->Type();
  return Status::kOk;
}

uint32_t Nfs4CompoundContext::CheckDirectory(const FilePtr& file, uint32_t for_link) {
  int32_t type;
  if (uint32_t status = GetType(file, &type)) return status;
  if (type == FileType::kDirectory) return Status::kOk;
  return type == FileType::kSymbolicLink ? for_link : uint32_t{Status::kNotDirectory};
}

uint32_t Nfs4CompoundContext::CheckFile(const FilePtr& file, uint32_t for_others) {
  int32_t type;
  if (uint32_t status = GetType(file, &type)) return status;
  if (type == FileType::kDirectory) return Status::kIsDirectory;
  if (type == FileType::kFile) return Status::kOk;
  return type == FileType::kSymbolicLink ? uint32_t{Status::kSymbolicLink} : for_others;
}

FilePtr Nfs4CompoundContext::FindPath(const std::string& path) {
  FilePtr file = service.files.Root();
  for (size_t start = 0; start < path.size();) {
    size_t end = std::min(path.find('/', start), path.size());
    std::string name = path.substr(start, end - start);
    start = end + 1;
    if (name.empty()) continue;
    Log("Lookup path segment: " + name);
    FilePtr child;
    // Clients can make up handles: by one for a name below a link they would see what that leads to.
    if (CheckDirectory(file) != Status::kOk || LookupChild(file, name, &child) != Status::kOk) {
      Log("Lookup error, stop.");
      return nullptr;
    }
    file = child;
  }
  return file;
}

bool Nfs4CompoundContext::ListNames(const std::string& path) {
  ListedNames::Names names;
  std::vector<FilePtr> folders;
  for (const std::string& place : service.files.PlacesSince(path)) {
    const FilePtr folder = FindPath(place);
    if (folder == nullptr || CheckDirectory(folder) != Status::kOk) continue;
    (void)RefreshAttributes(*this, folder);
    names.change += service.files.ChangeOf(folder).Value();
    folders.push_back(folder);
  }
  if (folders.empty() || !service.files.MayListNames(path, names.change, platform::GetTickCount64()))
    return false;
  for (const FilePtr& folder : folders) {
    listing.directory = folder;
    listing.names.emplace();
    NfsSubject subject = Subject(folder);
    const uint32_t status = Events().FireReadDir(subject, 0);
    folder->context = subject.context;
    ListedNames::Names added = *std::exchange(listing, {}).names;
    if (status != Status::kOk) return false;  // the client may ask again
    names.by_sum.merge(added.by_sum);
    names.sums.merge(added.sums);
  }
  service.files.KeepNamesOf(path, std::move(names));
  return true;
}

bool Nfs4CompoundContext::FindInList(const std::string& folder, const std::function<bool()>& find) {
  const bool is_known = service.files.HasNamesOf(folder);
  if (!is_known) (void)ListNames(folder);
  return find() || (is_known && ListNames(folder) && find());
}

std::string Nfs4CompoundContext::FindNames(const NfsFileHandles::Unpacked& handle) {
  std::string path = handle.name_sums.empty() ? "" : "/";
  for (size_t i = 0; i < handle.name_sums.size(); ++i) {
    std::string name;
    const bool is_last = i + 1 == handle.name_sums.size();
    const bool is_found = FindInList(path, [&] {
      name = service.files.FindName(path, handle.name_sums[i]);
      return !name.empty() || is_last;  // without one it may have another now
    });
    if (!is_found) return {};
    path = PathBelow(path, name);
  }
  return path;
}

FilePtr Nfs4CompoundContext::FindRenamed(const NfsFileHandles::Unpacked& handle) {
  if (handle.id == 0 || handle.created == 0) return nullptr;  // ids are used again
  std::vector<std::string> folders = service.files.FoldersOf(handle.id);
  if (!handle.path.empty()) folders.push_back(FolderOf(handle.path));
  FilePtr file;
  const auto is_in = [&](const std::string& folder) {
    const std::string name = service.files.FindNameById(folder, handle.id);
    if (name.empty()) return false;
    return std::ranges::any_of(service.files.PlacesSince(folder), [&](const std::string& place) {
      file = FindPath(PathBelow(place, name));
      return file != nullptr && IsMeant(file, handle) &&
             NfsFileHandles::ShortTime(file->asked.created) == handle.created;
    });
  };
  for (const std::string& folder : folders)
    if (FindInList(folder, [&] { return is_in(folder); })) return file;
  return nullptr;
}

bool Nfs4CompoundContext::IsMeant(const FilePtr& file, const NfsFileHandles::Unpacked& handle) {
  if (file == service.files.Root()) return handle.id == 0;
  if (RefreshAttributes(*this, file) != Status::kOk) return false;
  const FileIdentity& now = file->asked;
  if (now.id != 0 && now.id != handle.id) return false;  // another has its name now
  if (now.id == 0)
    return service.files.HandleOf(file) == handle.packed || service.files.FindPacked(handle.packed) == file;
  const bool is_same_time =
      handle.created == 0 || now.created == 0 || handle.created == NfsFileHandles::ShortTime(now.created);
  // Where times of creation are those of the last change, a file that was changed meanwhile is still the same.
  if (!is_same_time && !service.has_creation_times) (void)RefreshAttributes(*this, service.files.Root());
  return is_same_time || !service.has_creation_times;
}

FilePtr Nfs4CompoundContext::FindMeant(const NfsFileHandles::Unpacked& handle) {
  const auto is_meant = [&](const FilePtr& file) { return file != nullptr && IsMeant(file, handle); };
  FilePtr file = service.files.FindPacked(handle.packed);  // may have been renamed since the server started
  if (is_meant(file)) return file;
  const std::vector<std::string> places = service.files.PlacesSince(handle.path);
  // They may be many: one question tells that the file isn't there, not one for each folder above it. Those have to be known:
  // applications hear of a folder before they are asked what is in it, and its name was checked.
  const auto is_missing = [&](const std::string& path) {
    const FilePtr folder = places.size() > 1 ? service.files.FindKnown(FolderOf(path)) : nullptr;
    FilePtr child;
    return folder != nullptr &&
           (CheckDirectory(folder) != Status::kOk ||
            LookupChild(folder, path.substr(path.rfind('/') + 1), &child) == Status::kNoEntry);
  };
  for (const std::string& path : places)
    if (!is_missing(path) && is_meant(file = FindPath(path))) return file;
  file = service.files.FindById(handle.id);  // it had several names, and lives by one that was found since
  return is_meant(file) ? file : FindRenamed(handle);
}

FilePtr Nfs4CompoundContext::RecoverFileHandle(const std::string& handle) {
  Log("Decompressing file handle.");
  NfsFileHandles& files = service.files;
  NfsFileHandles::Unpacked unpacked = files.Unpack(handle);
  if (unpacked.path.empty()) unpacked.path = FindNames(unpacked);
  if (unpacked.path.empty() && unpacked.id == 0) {
    Log("Fallback file handle format, cannot recover.");
    return nullptr;
  }
  Log("Decompressed path: " + unpacked.path);
  FilePtr file = unpacked.path.empty() ? FindRenamed(unpacked) : FindMeant(unpacked);  // its folder is gone
  if (file == nullptr) return nullptr;
  if (unpacked.id != 0) {
    if (const FilePtr first = files.FirstName(file); first->identity == file->identity) file = first;
    files.AddHandle(file, handle);
  }
  Log("File handle recovered for: " + unpacked.path);
  return file;
}

}  // namespace tarn::nfs
