#include "platform/driver/volume/open_files.h"

#include <algorithm>

#include "platform/driver/volume/hidden_names.h"

namespace tarn::platform::driver {

size_t OpenFile::HandleCount() {
  std::lock_guard lock(mutex);
  return handles.size();
}

// Access that a share mode can refuse.
static uint32_t SharedAccess(uint32_t access) {
  uint32_t shared = 0;
  if (access & Access::kReadData) shared |= ShareMode::kRead;
  if (access & (Access::kWriteData | Access::kAppendData)) shared |= ShareMode::kWrite;
  if (access & Access::kDelete) shared |= ShareMode::kDelete;
  return shared;
}

bool OpenFile::IsOpenInPassing() {
  std::lock_guard lock(mutex);
  return !handles.empty() && std::ranges::none_of(handles, [](const OpenHandle* handle) {
    return handle->is_kept || (handle->access & Access::kWriteData);
  });
}

bool OpenFile::AllowsSharing(uint32_t access, uint32_t share) {
  std::lock_guard lock(mutex);
  return std::ranges::all_of(handles, [&](const OpenHandle* other) {
    return (SharedAccess(access) & ~other->share) == 0 && (SharedAccess(other->access) & ~share) == 0;
  });
}

std::shared_ptr<OpenFile> OpenFiles::Find(const std::u16string& path) {
  std::lock_guard lock(mutex_);
  auto found = files_.find(path);
  return found == files_.end() ? nullptr : found->second.lock();
}

std::shared_ptr<OpenFile> OpenFiles::FindOrAdd(const std::u16string& path) {
  std::lock_guard lock(mutex_);
  std::weak_ptr<OpenFile>& entry = files_[path];
  std::shared_ptr<OpenFile> file = entry.lock();
  if (file == nullptr) entry = file = std::make_shared<OpenFile>(path);
  return file;
}

bool OpenFiles::IsAt(const OpenFile& file, const std::u16string& path) {
  std::lock_guard lock(mutex_);
  auto found = files_.find(path);
  return found != files_.end() && found->second.lock().get() == &file;
}

void OpenFiles::Rename(OpenFile& file, std::u16string path) {
  std::lock_guard lock(mutex_);
  auto found = files_.find(file.path);
  if (found == files_.end()) return;
  std::weak_ptr<OpenFile> entry = std::move(found->second);
  files_.erase(found);
  file.path = std::move(path);
  files_[file.path] = std::move(entry);
}

void OpenFiles::Forget(const OpenFile& file) {
  std::lock_guard lock(mutex_);
  auto found = files_.find(file.path);
  // Who waits for its turn finds it no longer at its path, and looks that up again.
  if (found != files_.end() && found->second.lock().get() == &file) files_.erase(found);
}

std::vector<std::shared_ptr<OpenFile>> OpenFiles::All() {
  std::vector<std::shared_ptr<OpenFile>> all;
  std::lock_guard lock(mutex_);
  for (auto& [path, entry] : files_)
    if (std::shared_ptr<OpenFile> file = entry.lock(); file && file->HandleCount() > 0)
      all.push_back(std::move(file));
  return all;
}

std::pair<OpenFiles::Files::iterator, OpenFiles::Files::iterator> OpenFiles::RangeBelow(
    std::u16string_view folder) {
  constexpr char16_t kSeparator = u'\\';
  std::u16string bound(folder);
  if (!bound.ends_with(kSeparator)) bound += kSeparator;
  const auto first = files_.upper_bound(bound);  // the root itself ends so
  ++bound.back();
  return {first, files_.lower_bound(bound)};
}

std::vector<std::shared_ptr<OpenFile>> OpenFiles::AllBelow(std::u16string_view folder) {
  std::vector<std::shared_ptr<OpenFile>> all;
  std::lock_guard lock(mutex_);
  for (auto [next, end] = RangeBelow(folder); next != end; ++next)
    if (std::shared_ptr<OpenFile> file = next->second.lock(); file && file->HandleCount() > 0)
      all.push_back(std::move(file));
  return all;
}

bool OpenFiles::HasOpenBelow(std::u16string_view folder) {
  std::lock_guard lock(mutex_);
  const auto [first, end] = RangeBelow(folder);
  return std::any_of(first, end, [](const auto& entry) {
    const auto& [path, weak_file] = entry;
    if (IsHidden(path)) return false;
    std::shared_ptr<OpenFile> file = weak_file.lock();
    return file != nullptr && file->HandleCount() > 0;
  });
}

std::u16string OpenFiles::PathOf(const OpenFile& file) {
  std::lock_guard lock(mutex_);
  return file.path;
}

bool IsAtOrBelow(std::u16string_view path, std::u16string_view folder) {
  if (folder == u"\\") return true;
  return path.starts_with(folder) && (path.size() == folder.size() || path[folder.size()] == u'\\');
}

}  // namespace tarn::platform::driver
