// How operations get from names and handles to files.
#include "nfs/operations/attributes.h"
#include "nfs/operations/compound.h"
#include "nfs/state/names.h"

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
  if (*found == Status::kNoEntry || (*found == Status::kOk && !IsStillThere(*child))) {  // gone without us
    service.RemoveFile(*child);
    *child = nullptr;
  }
  return Status::kOk;
}

bool Nfs4CompoundContext::IsStillThere(const FilePtr& file) {
  if (!service.has_file_ids || !service.state.IsOpen(file)) return true;
  const uint64_t known = file->asked_file_id;
  return RefreshAttributes(*this, file) != Status::kOk || known == 0 || file->asked_file_id == known;
}

uint32_t Nfs4CompoundContext::LookupChild(const FilePtr& directory, const std::string& name, FilePtr* child) {
  uint32_t found;
  if (uint32_t refused = FindChild(directory, name, &found, child)) return refused;
  if (found == Status::kOk && *child == nullptr) *child = AddChild(directory, name, FileType::kUnknown);
  return found;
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

uint32_t Nfs4CompoundContext::CheckFile(const FilePtr& file) {
  int32_t type;
  if (uint32_t status = GetType(file, &type)) return status;
  if (type == FileType::kDirectory) return Status::kIsDirectory;
  return type == FileType::kFile ? uint32_t{Status::kOk} : uint32_t{Status::kSymbolicLink};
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
    if (LookupChild(file, name, &child) != Status::kOk) {
      Log("Lookup error, stop.");
      return nullptr;
    }
    file = child;
  }
  return file;
}

FilePtr Nfs4CompoundContext::RecoverFileHandle(std::string handle) {
  Log("Decompressing file handle.");
  uint64_t own_id;
  std::string path = service.files.RecoverPath(&handle, &own_id);
  if (path.empty()) {
    Log("Fallback file handle format, cannot recover.");
    return nullptr;
  }
  Log("Decompressed path: " + path);
  FilePtr file = service.files.FindFileHandle(handle);  // may have been renamed since the server started
  if (file == nullptr) file = FindPath(path);
  if (file == nullptr) return nullptr;
  if (service.files.HandleOf(file) != handle && service.files.FindFileHandle(handle) != file) return nullptr;
  if (own_id != 0) {
    if (RefreshAttributes(*this, file) != Status::kOk) return nullptr;
    const bool is_another = file->own_id != 0 && file->own_id != own_id;  // that has its name now
    if (is_another) return nullptr;
    service.files.GiveOutHandleOf(file);  // the client has it already
  }
  Log("File handle recovered for: " + path);
  return file;
}

}  // namespace tarn::nfs
