// What becomes of files that differ here and on the remote, at the start: what waits to be written there wins, else the newer
// one. A file that is only here was deleted there, unless it is empty: that may never have been told.
#include <fcntl.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>

#include "drive.h"
#include "side_by_side.h"

namespace {

constexpr int64_t kHasChanges = 1;

bool IsNewer(const struct stat& a, const struct stat& b) {
  const timespec &x = a.st_mtim, &y = b.st_mtim;
  return x.tv_sec != y.tv_sec ? x.tv_sec > y.tv_sec : x.tv_nsec > y.tv_nsec;
}

struct Listing {
  int error = 0;
  std::vector<FolderEntry> entries;
};

}  // namespace

int RemoteDrive::CompareAll() {
  std::vector<std::string> folders = {"/"}, below;
  for (; !folders.empty(); folders.swap(below), below.clear()) {
    std::vector<Listing> listings(folders.size());
    RunSideBySide(folders.size(),
                  [&](size_t i) { listings[i].error = remote_.List(folders[i], &listings[i].entries); });
    for (size_t i = 0; i < folders.size(); ++i) {
      // A new folder isn't there yet.
      if (listings[i].error != 0 && listings[i].error != ENOENT) return listings[i].error;
      if (int error = CompareFolder(folders[i], listings[i].entries, &below)) return error;
    }
  }
  return 0;
}

int RemoteDrive::CompareFolder(const std::string& folder, const std::vector<FolderEntry>& there,
                               std::vector<std::string>* below) {
  std::vector<FolderEntry> here;
  if (int error = ListFolder(here_, folder, &here)) return error;
  std::map<std::string, std::pair<const struct stat*, const struct stat*>> all;
  for (const FolderEntry& entry : here) all[entry.name].first = &entry.status;
  for (const FolderEntry& entry : there) all[entry.name].second = &entry.status;
  for (const auto& [name, both] : all) {
    const std::string path = (folder == "/" ? "" : folder) + "/" + name;
    if (int error = Compare(path, both.first, both.second)) return error;
    struct stat status;
    if (Look(path, &status) == 0 && S_ISDIR(status.st_mode)) below->push_back(path);
  }
  return 0;
}

int RemoteDrive::Compare(const std::string& path, const struct stat* here, const struct stat* there) {
  if (here != nullptr && there != nullptr && (here->st_mode & S_IFMT) != (there->st_mode & S_IFMT)) {
    if (int error = Forget(path)) return error;
    here = nullptr;
  }
  if (S_ISDIR((here != nullptr ? here : there)->st_mode)) {
    if (here == nullptr)
      if (int error = Take(path, *there)) return error;
    if (there == nullptr) NoteNews(path);
    return 0;
  }
  if (here == nullptr) return Take(path, *there);
  if (Is(kHasChanges, path)) {
    if (there == nullptr) SendAll(path, here->st_size);
    return 0;
  }
  if (there == nullptr && here->st_size > 0) return Forget(path);
  const bool is_same = there != nullptr && here->st_size == there->st_size && !IsNewer(*here, *there) &&
                       !IsNewer(*there, *here);
  if (is_same && here->st_mode == there->st_mode) return 0;
  // One that became longer here would wait with its new bytes.
  const bool wins =
      there == nullptr || is_same || (IsNewer(*here, *there) && here->st_size <= there->st_size);
  if (!wins) return Take(path, *there);
  NoteNews(path, there == nullptr);
  return 0;
}

// Its changes alone would make a file of zeros there.
void RemoteDrive::SendAll(const std::string& path, int64_t size) {
  constexpr int64_t kMost = 1 << 30, kNotYet = 0;
  if (Open(path) != 0) return;
  for (int64_t at = 0; at < size; at += kMost)
    (void)cache_.Do(TarnCache_Method_TouchFile,
                    {Address(path), Address(&at), std::min(kMost, size - at), kNotYet});
  (void)cache_.Do(TarnCache_Method_CloseFile, {Address(path)});
}

int RemoteDrive::Take(const std::string& path, const struct stat& there) {
  const Place place = here_.Find(path);
  if (S_ISDIR(there.st_mode))
    return place.With([](int folder, const char* name) { return mkdirat(folder, name, 0755); }) == 0 ? 0
                                                                                                     : errno;
  if (int error = Forget(path)) return error;
  const Descriptor file = here_.Open(path, O_WRONLY | O_CREAT | O_EXCL, 0600);
  const timespec times[] = {there.st_atim, there.st_mtim};
  const bool is_made = file.IsOpen() && ftruncate(file.Get(), there.st_size) == 0 &&
                       fchmod(file.Get(), there.st_mode & ALLPERMS) == 0 && futimens(file.Get(), times) == 0;
  return is_made ? 0 : errno;
}

int RemoteDrive::Forget(const std::string& path) {
  if (cache_.HasFile(path)) (void)cache_.Do(TarnCache_Method_DeleteFile, {Address(path)});
  std::error_code error;
  std::filesystem::remove_all(place_ + "/names" + path, error);
  return error.value();
}
