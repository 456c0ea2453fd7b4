/*
 * Keeps one record for each path in use, and finds records by path, by folder or by file id. The
 * map holds them weakly: whoever uses a file owns it, so an entry may outlast its record and has
 * to be locked before use. Paths, the map and the counts by id change under the mutex of
 * OpenFiles. Several searches call HandleCount while they hold it, so that mutex is taken first
 * and a file's own second; the other way round could deadlock.
 */
#include "platform/driver/volume/open_files.h"

#include <algorithm>

#include "platform/clock/times.h"
#include "platform/driver/volume/hidden_names.h"
#include "platform/driver/volume/volume.h"
#include "platform/errors.h"
#include "platform/text/letter_case.h"

namespace tarn::platform::driver {

size_t OpenFile::HandleCount() {
  std::lock_guard lock(mutex);
  return handles.size();
}

void OpenFile::Keep(const FileInformation& information, const std::optional<FileOwner>& owner) {
  std::lock_guard lock(mutex);
  last = information;
  if (owner) last_owner = owner;
}

// The kernel may lack what others had written, and reads it once the time is another.
void OpenFile::NoteWrite() {
  std::lock_guard lock(mutex);
  last.last_write_time = GetSystemTimeAsFileTime();
}

FileInformation OpenFile::Last() {
  std::lock_guard lock(mutex);
  return last;
}

bool OpenFile::IsAnother(int error, uint64_t found_id) const {
  if (id == 0) return false;
  // Success with a found id of 0 proves nothing, so it counts as the same file.
  return error == SystemError::kFileNotFound || (error == 0 && found_id != 0 && found_id != id);
}

// Access that a share mode can refuse.
static uint32_t SharedAccess(uint32_t access) {
  // Other rights drop out here: kWrite, 0x120116, has the bits 0x2 and 0x4 and gives just
  // ShareMode::kWrite.
  uint32_t shared = 0;
  if (access & Access::kReadData) shared |= ShareMode::kRead;
  if (access & (Access::kWriteData | Access::kAppendData)) shared |= ShareMode::kWrite;
  if (access & Access::kDelete) shared |= ShareMode::kDelete;
  return shared;
}

bool OpenFile::IsOpenInPassing() {
  std::lock_guard lock(mutex);
  bool is_open = false;
  for (const OpenHandle* handle : handles) {
    if (handle->record == 0) continue;  // a real file serves it
    if (handle->is_kept || (handle->access & Access::kWriteData)) return false;
    is_open = true;
  }
  return is_open;
}

bool OpenFile::HasOtherWriters(const OpenHandle& handle) {
  std::lock_guard lock(mutex);
  return std::ranges::any_of(handles, [&](const OpenHandle* other) {
    return other != &handle && other->is_kept && !other->only_reads;
  });
}

bool OpenFile::AllowsSharing(uint32_t access, uint32_t share) {
  std::lock_guard lock(mutex);
  return std::ranges::all_of(handles, [&](const OpenHandle* other) {
    // Each side must allow what the other does. A new open to write that shares reading meets a
    // reader that shares all: 2 & ~7 and 1 & ~1 are both 0, so it passes. Had the other opened to
    // write, 2 & ~1 would leave 2 and refuse it.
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
  // An entry that is new or has lost its record gets one while the lock is still held, so two
  // threads that open the same path share it.
  if (file == nullptr) entry = file = std::make_shared<OpenFile>(path);
  return file;
}

std::u16string OpenFiles::SpellAsOpened(std::u16string path, uint64_t id) {
  std::lock_guard lock(mutex_);
  for (const auto& [other, entry] : files_)
    if (DifferInCaseAtMost(other, path))
      if (std::shared_ptr<OpenFile> file = entry.lock(); file && file->id == id && file->HandleCount() > 0)
        return other;
  return path;
}

void OpenFiles::SetId(OpenFile& file, uint64_t id) {
  std::lock_guard lock(mutex_);
  file.id = id;
  Count(files_by_id_, &file.counted_id, id);
}

std::vector<std::shared_ptr<OpenFile>> OpenFiles::AllOf(uint64_t id) {
  std::vector<std::shared_ptr<OpenFile>> all;
  std::lock_guard lock(mutex_);
  if (!files_by_id_.contains(id)) return all;  // as nearly always
  for (auto& [path, entry] : files_)
    if (std::shared_ptr<OpenFile> file = entry.lock();
        file && file->id == id && !file->may_be_closed && file->HandleCount() > 0)
      all.push_back(std::move(file));
  return all;
}

bool OpenFiles::IsAt(const OpenFile& file, const std::u16string& path) {
  std::lock_guard lock(mutex_);
  auto found = files_.find(path);
  return found != files_.end() && found->second.lock().get() == &file;
}

void OpenFiles::Rename(OpenFile& file, std::u16string path, std::u16string same_path) {
  std::lock_guard lock(mutex_);
  auto found = files_.find(file.path);
  if (found == files_.end() || found->second.lock().get() != &file) return;  // forgotten meanwhile
  auto entry = files_.extract(found);
  // Inserting fails where the key exists, so an older record at the new path goes first, and
  // before path is moved from. The extracted node is used again with a ready string as its key, so
  // nothing needs to be allocated.
  files_.erase(path);
  CountHiddenName(file, false);
  file.path = std::move(path);
  // The name counts as hidden only if no program gave it and the file isn't set aside. Count
  // catches a lack of memory, which matters while the entry is out of the map.
  CountHiddenName(file,
                  LooksHidden(file.path) && !given_names_.contains(NameOf(file.path)) && !file.is_set_aside);
  entry.key() = std::move(same_path);
  files_.insert(std::move(entry));
}

void OpenFiles::Forget(OpenFile& file) {
  std::lock_guard lock(mutex_);
  // This comes before the check of the path, because a file whose entry was replaced by a rename
  // is still counted by its id.
  Count(files_by_id_, &file.counted_id, 0);
  auto found = files_.find(file.path);
  // Who waits for its turn finds it no longer at its path, and looks that up again.
  if (found == files_.end() || found->second.lock().get() != &file) return;
  CountHiddenName(file, false);
  files_.erase(found);
}

// Moves one count from the id remembered in counted_id to the new one; the caller holds the mutex.
// From 5 to 9, the count of 5 drops from 1 to 0 and is erased, and that of 9 rises to 1. If that
// last step fails, counted_id stays 0, so nothing is taken off later that was never added.
void OpenFiles::Count(Counts& counts, uint64_t* counted_id, uint64_t id) {
  if (*counted_id != 0 && --counts[*counted_id] == 0) counts.erase(*counted_id);
  *counted_id = 0;
  if (id == 0) return;
  try {
    ++counts[id];
    *counted_id = id;
  } catch (const std::bad_alloc&) {  // programs see one name too many, or two files where one was moved
  }
}

void OpenFiles::CountHiddenName(OpenFile& file, bool has_name) {
  Count(hidden_names_, &file.hidden_id, has_name ? file.id.load() : 0);
}

uint32_t OpenFiles::HiddenNamesOf(uint64_t id) {
  std::lock_guard lock(mutex_);
  auto found = hidden_names_.find(id);
  return found == hidden_names_.end() ? 0 : found->second;
}

void OpenFiles::Give(std::u16string_view name) {
  if (!LooksHidden(name)) return;
  std::lock_guard lock(mutex_);
  given_names_.emplace(name);
}

void OpenFiles::TakeBack(std::u16string_view name) {
  if (!LooksHidden(name)) return;
  std::lock_guard lock(mutex_);
  // Erasing by iterator takes away one of several equal names; by key it would drop them all.
  if (auto found = given_names_.find(name); found != given_names_.end()) given_names_.erase(found);
}

bool OpenFiles::IsGiven(std::u16string_view name) {
  std::lock_guard lock(mutex_);
  return given_names_.contains(name);
}

std::vector<std::shared_ptr<OpenFile>> OpenFiles::All() {
  std::vector<std::shared_ptr<OpenFile>> all;
  std::lock_guard lock(mutex_);
  for (auto& [path, entry] : files_)
    if (std::shared_ptr<OpenFile> file = entry.lock(); file && file->HandleCount() > 0)
      all.push_back(std::move(file));
  return all;
}

std::vector<std::shared_ptr<OpenFile>> OpenFiles::AllBelow(std::u16string_view folder) {
  constexpr char16_t kSeparator = u'\\';
  std::u16string bound(folder);
  if (!bound.ends_with(kSeparator)) bound += kSeparator;
  std::vector<std::shared_ptr<OpenFile>> all;
  std::lock_guard lock(mutex_);
  const auto first = files_.upper_bound(bound);  // the root itself ends so
  ++bound.back();
  for (auto next = first, end = files_.lower_bound(bound); next != end; ++next)
    if (std::shared_ptr<OpenFile> file = next->second.lock()) all.push_back(std::move(file));
  return all;
}

std::u16string OpenFiles::PathOf(const OpenFile& file) {
  std::lock_guard lock(mutex_);
  return file.path;
}

bool IsAtOrBelow(std::u16string_view path, std::u16string_view folder) {
  // The root already ends in a separator, so the test below, which wants one right after the
  // folder, would miss \a.
  if (folder == u"\\") return true;
  return path.starts_with(folder) && (path.size() == folder.size() || path[folder.size()] == u'\\');
}

}  // namespace tarn::platform::driver
