#include "exchanged_files.h"

int ExchangedFiles::Exchange(const std::string& path, const struct stat& there,
                             const std::function<void()>& tell) {
  {
    const std::lock_guard lock(mutex_);
    struct stat here;
    std::string id;
    if (int error = files_.Look(path, &here)) return error;
    has_any_ = true;  // who reads it just now waits for the lock
    if (int error = files_.Replace(path, there, &id)) return error;
    ids_[here.st_ino] = id;
  }
  return tell(), 0;
}

std::string ExchangedFiles::IdOf(const std::string& path, int descriptor) {
  struct stat opened;
  if (!has_any_ || fstat(descriptor, &opened) != 0) return path;
  const std::lock_guard lock(mutex_);
  const auto exchanged = ids_.find(opened.st_ino);
  return exchanged != ids_.end() ? exchanged->second : path;
}

bool ExchangedFiles::Close(int descriptor) {
  const std::string id = IdOf("", descriptor);
  if (id.empty()) return false;
  files_.Close(id);
  if (files_.IsOpen(id)) return true;
  {
    const std::lock_guard lock(mutex_);
    std::erase_if(ids_, [&](const auto& exchanged) { return exchanged.second == id; });
    has_any_ = !ids_.empty();
  }
  files_.Delete(id);
  return true;
}
