// Random work on a container, recorded for power cuts.
#pragma once

#include <doctest/doctest.h>

#include "vault/power_cuts.h"

namespace tarn::vault::test {

// One random operation on the container and on what it should hold.
inline int Operate(PageForest& forest, VaultHandle& handle, Forest* model, uint32_t value, Dice& dice) {
  if (model->empty() || (model->size() < 3 && dice.Roll(8) == 0)) {
    model->emplace_back();
    return forest.AddGroup();
  }
  const uint32_t group = dice.Roll(static_cast<uint32_t>(model->size()));
  std::vector<uint32_t>& pages = model->at(group);
  const uint32_t size = static_cast<uint32_t>(pages.size());
  const uint32_t count = 1 + dice.Roll(3);
  const uint32_t kind = dice.Roll(10);
  if (size < count || kind < 2) {
    pages.insert(pages.end(), count, value);
    return forest.Add(group, value, count);
  }
  if (kind == 2) {
    pages.resize(size - count);
    return forest.Remove(group, count);
  }
  if (kind == 3) {  // changes everything and thinks better of it
    int result = VaultRunInTransaction(handle, [&](VaultTx& tx) {
      if (int error = forest.WriteIn(tx, group, 0, size, value)) return error;
      if (int error = forest.AddIn(tx, group, value, count)) return error;
      if (int error = forest.RemoveIn(tx, group, count + 1)) return error;
      return int{VaultError::kInterrupted};
    });
    return result == VaultError::kInterrupted ? 0 : result;
  }
  if (kind == 4) return forest.Compact(dice.Roll(5));
  if (kind == 5) {  // one commit in all groups
    return VaultRunInTransaction(handle, [&](VaultTx& tx) {
      for (uint32_t i = 0; i < model->size(); ++i) {
        if (model->at(i).empty()) continue;
        model->at(i)[0] = value;
        if (int error = forest.WriteIn(tx, i, 0, 1, value)) return error;
      }
      return 0;
    });
  }
  const uint32_t first = dice.Roll(size - count + 1);
  std::fill_n(pages.begin() + first, count, value);
  return forest.Write(group, first, count, value);
}

// Makes the container longer without committing anything.
inline void GrowInVain(VaultHandle& handle) {
  REQUIRE(VaultTxManagerFinishCommits(*handle.mount->transactions) == 0);
  int result = VaultRunInTransaction(handle, [&handle](VaultTx& tx) {
    const uint32_t free = VaultBitmapCounts(*handle.mount->bitmap).free;
    for (uint32_t i = 0; i <= free; ++i) {
      PageHold page;
      if (int error = VaultTxNewPage(tx, PageType::kData, &page)) return error;
    }
    return int{VaultError::kInterrupted};
  });
  REQUIRE(result == VaultError::kInterrupted);
}

// Formats a container, runs that many operations on it, closes and opens it now and then, and closes it.
// With few cached pages, transactions write much of what they do before they end.
inline Recording Record(uint32_t page_size, uint32_t operations, uint64_t seed, uint32_t cached_pages = 0) {
  constexpr uint32_t kOperationsPerOpen = 9;
  Recording recording{std::make_shared<CrashDisk>(), {}};
  HandleOwner handle;
  REQUIRE(FormatDisk(recording.disk, page_size, &handle) == 0);
  recording.disk->StartLog();
  Forest model;
  recording.Add(model);
  Dice dice(seed);
  for (uint32_t i = 0; i < operations; ++i) {
    CAPTURE(i);
    if (i % kOperationsPerOpen == kOperationsPerOpen - 1) {
      GrowInVain(*handle);
      REQUIRE(VaultCloseAndFree(std::move(handle)) == 0);
      REQUIRE(OpenDisk(recording.disk, &handle) == 0);
      GrowInVain(*handle);
    }
    if (cached_pages != 0) REQUIRE(VaultCacheSetCapacity(*handle->mount->cache, cached_pages) == 0);
    PageForest forest(*handle);
    REQUIRE(Operate(forest, *handle, &model, i + 1, dice) == 0);
    recording.Add(model);
  }
  REQUIRE(VaultCloseAndFree(std::move(handle)) == 0);
  recording.Add(model);
  return recording;
}

}  // namespace tarn::vault::test
