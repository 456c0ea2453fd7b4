#include "platform/driver/kernel/folder_readers.h"

#include <algorithm>

namespace tarn::platform::driver {

bool FolderReaders::Begin(uint32_t thread, uint64_t folder, size_t names) {
  constexpr int kFolders = 10;
  std::lock_guard lock(mutex_);
  Reader& reader = ReaderOf(thread);
  if (reader.thread != thread) reader = {};
  const bool has_looked = reader.looked_up > 0 && reader.looked_up * 2 >= reader.names;
  const int told = has_looked ? kFolders : std::max(reader.told - 1, 0);
  reader = {thread, folder, names, 0, told};
  return told > 0;
}

void FolderReaders::LookUp(uint32_t thread, uint64_t folder) {
  std::lock_guard lock(mutex_);
  Reader& reader = ReaderOf(thread);
  if (reader.thread == thread && reader.folder == folder) ++reader.looked_up;
}

}  // namespace tarn::platform::driver
