// What room the disk with the cache has. Sending a file takes a few KiB there, for what the cache notes: so that a full disk doesn't hold
// it up, a file of some MiB lies beside the cache until then, and again once there is room. Any thread may call.
#pragma once

#include <cstdint>
#include <string>
#include <utility>

class CacheDisk {
 public:
  static constexpr char kContainer[] = "data";

  // `place` is the folder for all that is kept.
  explicit CacheDisk(std::string place) : place_(std::move(place)) {}

  // For the container, in MiB.
  int64_t SizeLimit() const;
  // Whether a file of this size can be here, if need be in place of all others.
  bool HasRoomFor(int64_t size) const;
  bool IsFull() const;

  void KeepReserve() const;
  bool GiveUpReserve() const;  // false without one

 private:
  const std::string place_;
};
