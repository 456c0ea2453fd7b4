// Cuts the power while a container with folders is in use, and wants everything back that a call had reported as
// done: all of it or nothing, whatever the cut left on the disk.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "vault/crash_store.h"
#include "vault/folder_work.h"
#include "vault/paths/files.h"

namespace tarn::vault::test {

using DiskPtr = std::shared_ptr<CrashDisk>;

inline int OpenOnDisk(const DiskPtr& disk, HandleOwner* handle) {
  *handle = VaultCreateHandle({.name_case = 1});
  VaultUseIo(**handle, std::make_unique<CrashStore>(disk));
  return VaultOpenHandle(**handle, {});
}

inline int FormatOnDisk(const DiskPtr& disk, uint32_t page_size, HandleOwner* handle) {
  *handle = VaultCreateHandle({.name_case = 1});
  VaultUseIo(**handle, std::make_unique<CrashStore>(disk));
  return VaultFormat(**handle, {.page_size = page_size});
}

// Names, and of each file its first byte and how many follow that are the same.
inline int ListFiles(VaultHandle& handle, Listing* listing) {
  if (int error = ListContainer(handle, listing)) return error;
  listing->erase("/after the cut");
  for (auto& [path, what] : *listing) {
    StreamOwner stream;
    uint64_t size = 0;
    const std::u16string name(path.begin(), path.end());
    const int opened = VaultOpenFileEx(handle, name, {}, {}, &stream);
    if (opened == VaultError::kFileNotFound) continue;  // it is a folder
    if (opened != 0) return opened;
    if (int error = VaultStreamGetSize(*stream, &size)) return error;
    std::string text(size, '?');
    size_t count = 0;
    if (size > 0)
      if (int error = VaultStreamReadAt(*stream, 0, text.data(), size, &count)) return error;
    const size_t same = std::min(text.find_first_not_of(text.substr(0, 1)), text.size());
    what = text.substr(0, 1) + std::to_string(same);
  }
  return 0;
}

class ContentCuts {
 public:
  using Reader = std::function<int(VaultHandle&, Listing*)>;

  // `read` tells what has to survive.
  explicit ContentCuts(DiskPtr disk, Reader read = ListContainer)
      : disk_(std::move(disk)), read_(std::move(read)) {}

  // From here on the container holds this. Call it after each operation, with what it has now.
  void Add(const Listing& listing) { steps_.push_back({disk_->EventCount(), listing}); }

  // The first loss, with cuts after every `stride`-th thing that happened to the disk.
  std::string FirstLoss(uint32_t stride) const {
    PowerCuts cuts(*disk_);
    size_t step = 0;
    for (size_t events = 0; events <= disk_->log().size(); events += stride) {
      cuts.MoveTo(events);
      while (step + 1 < steps_.size() && steps_[step + 1].events <= events) ++step;
      const Listing& last = steps_[step].listing;
      const Listing& running = steps_[std::min(step + 1, steps_.size() - 1)].listing;
      for (Leftover leftover : {Leftover::kEverything, Leftover::kNothing, Leftover::kTornLastWrite,
                                PowerCuts::SomeSectors(events), PowerCuts::SomeSectors(events + 1)}) {
        const std::string loss = CheckImage(cuts.Image(leftover), last, running);
        if (!loss.empty())
          return "cut after event " + std::to_string(events) + ", leaving " +
                 std::to_string(static_cast<int>(leftover)) + ": " + loss;
      }
      const std::string loss = CheckImage(RecoveredAfterKill(cuts), last, running);
      if (!loss.empty()) return "kill after event " + std::to_string(events) + ": " + loss;
    }
    return {};
  }

 private:
  struct Step {
    size_t events;
    Listing listing;
  };

  // The next process reads all that the killed one had written, also what the disk has lost.
  static DiskBytes RecoveredAfterKill(const PowerCuts& cuts) {
    const DiskPtr disk = cuts.AfterKill(true);
    HandleOwner handle;
    (void)OpenOnDisk(disk, &handle);
    PowerCuts left(*disk);
    left.MoveTo(disk->log().size());
    return left.Image(Leftover::kNothing);
  }

  std::string CheckImage(DiskBytes image, const Listing& last, const Listing& running) const {
    const auto disk = std::make_shared<CrashDisk>(std::move(image));
    HandleOwner handle;
    if (int error = OpenOnDisk(disk, &handle)) return "open fails with " + std::to_string(error);
    Listing found;
    if (int error = read_(*handle, &found)) return "reading fails with " + std::to_string(error);
    if (found != last && found != running) return "an operation is lost or half there";
    if (std::string fault = FindPageFault(*handle); !fault.empty()) return fault;
    if (int error = VaultCreateDirectory(*handle, u"after the cut", {}))
      return "a change fails with " + std::to_string(error);
    if (int error = VaultCloseAndFree(std::move(handle))) return "close fails with " + std::to_string(error);
    return {};
  }

  DiskPtr disk_;
  Reader read_;
  std::vector<Step> steps_;
};

struct FolderCuts {
  uint32_t page_size;
  uint32_t before;  // operations that fill the folders first, so that their trees split and merge
  uint32_t operations;
  uint32_t names;
  uint32_t stride;
  uint64_t seed = 0;
};

// The first loss in random work on folders.
inline std::string CutFolderWork(const FolderCuts& plan) {
  const DiskPtr disk = std::make_shared<CrashDisk>();
  HandleOwner handle;
  if (FormatOnDisk(disk, plan.page_size, &handle) != 0) return "can't be made";
  FolderWork work(plan.seed * 1000 + plan.names, 3, plan.names);
  std::string fault;
  for (uint32_t i = 0; i < plan.before && fault.empty(); ++i) fault = work.Operate(*handle);
  if (VaultCloseAndFree(std::move(handle)) != 0) return "can't be closed";
  disk->StartLog();
  ContentCuts cuts(disk);
  cuts.Add(work.reference().List());
  if (OpenOnDisk(disk, &handle) != 0) return "can't be opened";
  for (uint32_t i = 0; i < plan.operations && fault.empty(); ++i) {
    fault = work.Operate(*handle);
    cuts.Add(work.reference().List());
  }
  if (!fault.empty()) return fault;
  if (VaultCloseAndFree(std::move(handle)) != 0) return "can't be closed";
  cuts.Add(work.reference().List());
  return cuts.FirstLoss(plan.stride);
}

}  // namespace tarn::vault::test
