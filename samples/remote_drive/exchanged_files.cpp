#include "exchanged_files.h"

#include <fcntl.h>

#include <vector>

int ExchangedFiles::Exchange(const std::string& path, const struct stat& there,
                             const std::function<void()>& tell) {
  {
    const std::lock_guard lock(mutex_);
    struct stat here;
    Exchanged exchanged{"", files_.names().Open(path, O_PATH)};
    if (fstat(exchanged.file.Get(), &here) != 0) return errno;
    has_any_ = true;  // who reads it just now waits for the lock
    if (int error = files_.Replace(path, there, &exchanged.id)) return error;
    exchanged_.emplace(here.st_ino, std::move(exchanged));
  }
  return tell(), 0;
}

std::string ExchangedFiles::IdOf(const std::string& path, int descriptor) {
  struct stat opened;
  if (!has_any_ || fstat(descriptor, &opened) != 0) return path;
  const std::lock_guard lock(mutex_);
  const auto exchanged = exchanged_.find(opened.st_ino);
  return exchanged != exchanged_.end() ? exchanged->second.id : path;
}

bool ExchangedFiles::Close(int descriptor) {
  const std::string id = IdOf("", descriptor);
  if (!id.empty()) files_.Close(id);
  if (has_any_) DeleteClosed();
  return !id.empty();
}

// The cache may have a file open for some time after the last one has closed it.
void ExchangedFiles::DeleteClosed() {
  std::vector<std::string> ids;
  {
    const std::lock_guard lock(mutex_);
    std::erase_if(exchanged_, [&](const auto& exchanged) {
      const std::string& id = exchanged.second.id;
      if (files_.IsOpen(id)) return false;
      ids.push_back(id);
      return true;
    });
    has_any_ = !exchanged_.empty();
  }
  for (const std::string& id : ids) files_.Delete(id);
}
