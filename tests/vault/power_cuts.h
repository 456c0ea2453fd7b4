// Records what a workload does to a disk, and looks at what power cuts would leave of it.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "vault/crash_store.h"
#include "vault/page_forest.h"

namespace tarn::vault::test {

using DiskPtr = std::shared_ptr<CrashDisk>;

inline int OpenDisk(const DiskPtr& disk, HandleOwner* handle, bool read_only = false) {
  *handle = VaultCreateHandle({});
  (*handle)->page_types = ForestPageTypes();
  VaultUseIo(**handle, std::make_unique<CrashStore>(disk));
  return VaultOpenHandle(**handle, {.read_only = read_only});
}

inline int FormatDisk(const DiskPtr& disk, uint32_t page_size, HandleOwner* handle) {
  *handle = VaultCreateHandle({});
  (*handle)->page_types = ForestPageTypes();
  VaultUseIo(**handle, std::make_unique<CrashStore>(disk));
  return VaultFormat(**handle, {.page_size = page_size});
}

// What has to be there once so much has happened to the disk.
struct Step {
  size_t events = 0;
  Forest forest;
};

struct Recording {
  DiskPtr disk;
  std::vector<Step> steps;

  void Add(const Forest& forest) { steps.push_back({disk->EventCount(), forest}); }
};

struct CutPlan {
  uint32_t seeds = 2;   // images with some of the sectors, for each cut
  uint32_t stride = 1;  // every so many events
  uint32_t offset = 0;
  int depth = 0;       // cuts while the image of a cut is recovered and used, and so on
  bool kills = false;  // the first cut only ends the process: the next one finds what was never flushed
};

class CutCheck {
 public:
  explicit CutCheck(const CutPlan& plan) : plan_(plan) {}

  // The first thing that a cut loses or spoils; empty when there is none.
  std::string FirstLoss(const Recording& recording) {
    return Check(recording, plan_.depth, plan_.stride, plan_.offset);
  }

  size_t image_count() const { return image_count_; }

 private:
  std::string Check(const Recording& recording, int depth, uint32_t stride, uint32_t offset) {
    PowerCuts cuts(*recording.disk);
    size_t step = 0;
    for (size_t events = offset; events <= recording.disk->log().size(); events += stride) {
      cuts.MoveTo(events);
      while (step + 1 < recording.steps.size() && recording.steps[step + 1].events <= events) ++step;
      const Forest& last = recording.steps[step].forest;
      const Forest& running = recording.steps[std::min(step + 1, recording.steps.size() - 1)].forest;
      if (plan_.kills && depth == plan_.depth) {
        std::string loss = CheckImage(cuts.AfterKill(events % 2 != 0), last, running, depth);
        if (!loss.empty()) return "kill after event " + std::to_string(events) + ": " + loss;
        continue;
      }
      for (Leftover leftover : Leftovers(events, cuts.PendingCount())) {
        std::string loss =
            CheckImage(std::make_shared<CrashDisk>(cuts.Image(leftover)), last, running, depth);
        if (loss.empty()) continue;
        return "cut after event " + std::to_string(events) + ", leaving " +
               std::to_string(static_cast<int>(leftover)) + ": " + loss;
      }
    }
    return {};
  }

  std::vector<Leftover> Leftovers(size_t events, size_t pending) const {
    if (pending == 0) return {Leftover::kNothing};
    if (pending == 1) return {Leftover::kNothing, Leftover::kEverything};
    std::vector<Leftover> leftovers = {Leftover::kEverything, Leftover::kNothing, Leftover::kTornLastWrite,
                                       Leftover::kSizesOnly, Leftover::kWritesOnly};
    for (uint32_t i = 0; i < plan_.seeds; ++i) leftovers.push_back(PowerCuts::SomeSectors(events * 31 + i));
    return leftovers;
  }

  // Opens, reads, writes, closes and opens again; then does the same to every cut of that.
  std::string CheckImage(const DiskPtr& disk, const Forest& last, const Forest& running, int depth) {
    ++image_count_;
    Recording next{disk, {}};
    const size_t unflushed = disk->EventCount();
    HandleOwner handle;
    Forest found;
    std::string fault;
    if (image_count_ % 4 == 0) {  // a look at the container shows the same and changes nothing
      if (int error = OpenDisk(next.disk, &handle, true))
        return "read-only open fails with " + std::to_string(error);
      if (int error = PageForest(*handle).Read(&found, &fault))
        return "a look fails with " + std::to_string(error);
      if (found != last && found != running) return "a look shows half an operation";
      handle.reset();
      if (next.disk->EventCount() != unflushed) return "a look writes";
    }
    if (int error = OpenDisk(next.disk, &handle)) return "open fails with " + std::to_string(error);
    fault = ReadAll(*handle, &found);
    if (!fault.empty()) return fault;
    if (found != last && found != running) return "an operation is lost or half there";
    next.steps.push_back({0, unflushed == 0 ? found : last});
    next.Add(found);

    PageForest forest(*handle);
    Forest changed = found;
    for (uint32_t group = 0; group < changed.size(); ++group) {
      if (changed[group].empty()) continue;
      if (int error = forest.Write(group, 0, 1, kMark + group))
        return "write fails with " + std::to_string(error);
      changed[group][0] = kMark + group;
      next.Add(changed);
    }
    if (int error = VaultCloseAndFree(std::move(handle))) return "close fails with " + std::to_string(error);
    if (int error = OpenDisk(next.disk, &handle)) return "second open fails with " + std::to_string(error);
    fault = ReadAll(*handle, &found);
    if (!fault.empty()) return "after a close: " + fault;
    if (found != changed) return "a close loses changes";
    handle.reset();
    return depth == 0 ? "" : Check(next, depth - 1, 1, static_cast<uint32_t>(unflushed));
  }

  static std::string ReadAll(VaultHandle& handle, Forest* found) {
    PageForest forest(handle);
    std::string fault;
    if (int error = forest.Read(found, &fault)) return "read fails with " + std::to_string(error);
    if (int error = forest.CheckBitmap(&fault)) return "bitmap read fails with " + std::to_string(error);
    return fault;
  }

  static constexpr uint32_t kMark = 0x55000000;

  const CutPlan plan_;
  size_t image_count_ = 0;
};

}  // namespace tarn::vault::test
