// Folders, as the kernel reads them.
#include <chrono>

#include "platform/driver/kernel/tasks.h"
#include "platform/driver/volume/file_steps.h"

namespace tarn::platform::driver {

using Names = std::shared_ptr<const KernelListing>;

static Names KeptNames(FolderReading& reading) {
  std::lock_guard lock(reading.mutex);
  return reading.names;
}

// They are listed whole when the program begins to read, and stay as they were then.
static Task<Outcome<Names>> ListNames(HandlePtr handle, ReadingPtr reading, off_t offset) {
  Outcome<Names> result;
  if (offset > 0) result.value = KeptNames(*reading);
  if (result.value != nullptr) co_return result;
  result.error = CheckHandle(*handle);
  if (result.error != 0) co_return result;
  auto listing = std::make_shared<KernelListing>();
  for (const char* name : {".", ".."}) listing->Add(name, S_IFDIR);
  Turn::Hold hold = co_await handle->file->turn.Together();
  auto add = [&](const ListedEntry& entry) {
    listing->Add(HostName(entry.name).c_str(), ListedTypeOf(entry.information));
    return true;
  };
  result.error = (co_await ListFolder(handle, u"*", add, &reading->is_abandoned)).error;
  if (result.error != 0) co_return result;
  result.value = std::move(listing);
  std::lock_guard lock(reading->mutex);
  reading->names = result.value;
  co_return result;
}

Task<int> ReadFolder(CallPtr call, HandlePtr handle, ReadingPtr reading, size_t size, off_t offset) {
  const Outcome<Names> names = co_await ListNames(handle, reading, offset);
  if (names.error != 0) co_return names.error;
  std::span<const char> records = names.value->Behind(static_cast<size_t>(offset), size);
  if (fuse_req_t request = call->Take()) fuse_reply_buf(request, records.data(), records.size());
  co_return 0;
}

// With what the kernel would look up of each name. That takes it a request for each, which costs much more than the events
// of most applications.
Task<int> ReadFolderWithStatus(CallPtr call, uint64_t folder, HandlePtr handle, ReadingPtr reading,
                               size_t size, off_t offset) {
  using Clock = std::chrono::steady_clock;
  constexpr auto kPatience = std::chrono::milliseconds(10);  // a slow application is asked for less ahead
  const Clock::time_point end = Clock::now() + kPatience;
  const Outcome<Names> names = co_await ListNames(handle, reading, offset);
  if (names.error != 0) co_return names.error;
  // The kernel always reads the first names in this way, the others only for a program that looks at the files.
  const VolumePtr volume = handle->volume;
  const bool wants_status = offset > 0 && volume->keeps_names;
  std::string records(size, '\0');
  size_t used = 0;
  std::vector<uint64_t> nodes;
  for (auto i = static_cast<size_t>(offset); i < names.value->size(); ++i) {
    const std::string name = names.value->NameAt(i);
    fuse_entry_param entry = {};  // without a node the kernel looks it up when it has to
    entry.attr = StatusOfName(names.value->TypeAt(i));
    if (used + fuse_add_direntry_plus(nullptr, nullptr, 0, name.c_str(), &entry, 0) > size) break;
    if (wants_status && !reading->is_abandoned && Clock::now() < end) {
      const Outcome<FoundName> found = co_await FindName(call->mount, folder, name);
      if (found.error == 0) {
        nodes.push_back(found.value.node);
        entry = MakeEntry(call->mount, *volume, found.value.node, found.value.information);
      }
    }
    used += fuse_add_direntry_plus(nullptr, &records[used], size - used, name.c_str(), &entry,
                                   static_cast<off_t>(i + 1));
  }
  fuse_req_t request = call->Take();
  const bool is_told = request != nullptr && fuse_reply_buf(request, records.data(), used) == 0;
  for (uint64_t node : nodes)
    if (!is_told) call->mount->nodes.Forget(node, 1);
  co_return 0;
}

}  // namespace tarn::platform::driver
