// Folders, as the kernel reads them.
#include <chrono>

#include "platform/driver/kernel/tasks.h"
#include "platform/driver/tasks/pause.h"
#include "platform/driver/tasks/programs.h"
#include "platform/driver/volume/file_steps.h"

namespace tarn::platform::driver {

using Names = std::shared_ptr<const KernelListing>;

constexpr size_t kDots = 2;  // every folder has "." and ".."

static Names KeptNames(FolderReading& reading) {
  std::lock_guard lock(reading.mutex);
  return reading.names;
}

// An application may list the folder itself while it replaces a file there.
static Task<int> AwaitReplacements(VolumePtr volume) {
  constexpr int kMostPauses = 100;
  for (int i = 0; i < kMostPauses && volume->is_shared && volume->replacing > 0; ++i)
    co_await Pause(std::chrono::milliseconds(1));
  co_return 0;
}

// They are listed whole when the program begins to read, and stay as they were then.
static Task<Outcome<Names>> ListNames(HandlePtr handle, ReadingPtr reading, off_t offset) {
  Outcome<Names> result;
  if (offset > 0) result.value = KeptNames(*reading);
  if (result.value != nullptr) co_return result;
  Turn::Hold hold = co_await handle->file->turn.Together();
  const bool is_gone = handle->file->path.empty();  // see OpenNothing()
  result.error = is_gone ? 0 : CheckHandle(*handle);
  if (result.error != 0) co_return result;
  std::shared_ptr<KernelListing> listing;
  auto add = [&](const ListedEntry& entry) {
    listing->Add(HostName(entry.name, SeparatorsOf(handle->volume->media)).c_str(),
                 ListedTypeOf(entry.information));
    return true;
  };
  const VolumePtr& volume = handle->volume;
  for (int tries = 4; tries > 0; --tries) {
    co_await AwaitReplacements(volume);
    const uint32_t replaced = volume->replaced;
    listing = std::make_shared<KernelListing>();
    for (const char* name : {".", ".."}) listing->Add(name, S_IFDIR);
    if (!is_gone) result.error = (co_await ListFolder(handle, u"*", add, &reading->is_abandoned)).error;
    const bool is_beside = volume->replacing > 0 || volume->replaced != replaced;
    if (result.error != 0 || !volume->is_shared || !is_beside) break;
  }
  ++reading->steps;
  if (result.error != 0) co_return result;
  result.value = std::move(listing);
  std::lock_guard lock(reading->mutex);
  reading->names = result.value;
  co_return result;
}

Task<int> AwaitDeath(ReadingPtr reading, uint32_t thread) {
  const uint32_t current = reading->steps;
  while (!IsDying(thread)) {
    co_await Pause(std::chrono::milliseconds(100));
    if (reading->steps != current || reading.use_count() == 1) co_return 0;
  }
  reading->is_abandoned = 1;
  co_return 0;
}

Task<int> ReadFolder(CallPtr call, HandlePtr handle, ReadingPtr reading, size_t size, off_t offset) {
  const Outcome<Names> names = co_await ListNames(handle, reading, offset);
  if (names.error != 0) co_return names.error;
  std::span<const char> records = names.value->Behind(static_cast<size_t>(offset), size);
  if (fuse_req_t request = call->Take()) fuse_reply_buf(request, records.data(), records.size());
  co_return 0;
}

// The kernel always reads a folder's first names with their status, the others only for a program that looks at the files.
static bool LooksAtFiles(const CallPtr& call, uint64_t folder, size_t names, off_t offset) {
  return offset > 0 || call->mount->readers.Begin(call->originator.thread, folder, names - kDots);
}

static Task<int> AddStatus(MountPtr mount, uint64_t folder, std::string name, fuse_entry_param* entry) {
  Child known;
  if (int error = FindChild(mount, folder, name, &known)) co_return error;
  if (mount->nodes.IsRemembered(folder, known.name)) co_return 0;  // the kernel has it
  const Outcome<FoundName> found = co_await FindName(mount, folder, std::move(name));
  const auto& [child, changes, node, information] = found.value;
  if (found.error == 0) *entry = MakeEntry(mount, child, node, information);
  co_return found.error;
}

// With what the kernel would look up of each name. It would take a request for each, which costs much more than the events
// of most applications; one that takes its time is asked for few that nobody may want.
Task<int> ReadFolderWithStatus(CallPtr call, uint64_t folder, HandlePtr handle, ReadingPtr reading,
                               size_t size, off_t offset) {
  using Clock = std::chrono::steady_clock;
  constexpr auto kPatience = std::chrono::milliseconds(10);
  const Clock::time_point end = Clock::now() + kPatience;
  const Outcome<Names> names = co_await ListNames(handle, reading, offset);
  if (names.error != 0) co_return names.error;
  const Volume& volume = *handle->volume;
  const bool is_kept = volume.keeps_names && volume.names_lifetime > 0;
  const bool wants_status = LooksAtFiles(call, folder, names.value->size(), offset) && is_kept;
  std::string records(size, '\0');
  size_t used = 0;
  std::vector<uint64_t> nodes;
  for (auto i = static_cast<size_t>(offset); i < names.value->size(); ++i) {
    const std::string name = names.value->NameAt(i);
    fuse_entry_param entry = {};  // without a node the kernel looks it up when it has to
    entry.attr = StatusOfName(names.value->TypeAt(i));
    if (used + fuse_add_direntry_plus(nullptr, nullptr, 0, name.c_str(), &entry, 0) > size) break;
    if (wants_status && i >= kDots && !reading->is_abandoned && Clock::now() < end)
      co_await AddStatus(call->mount, folder, name, &entry);
    if (entry.ino != 0) nodes.push_back(entry.ino);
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
