#include "cache/base/locks.h"

#include <cassert>

namespace tarn {

namespace {

thread_local uint32_t held_places = 0;  // a bit for each

}  // namespace

int HeldCacheLocks() {
  return __builtin_popcount(held_places);
}

// The places that a thread holds are taken upwards, so the highest is the one to give back.
HeldPlace::HeldPlace(LockPlace place) {
  const uint32_t bit = 1u << static_cast<int>(place);
  assert(held_places < bit && "locks are taken in their order, and no place twice");
  held_places |= bit;
}

HeldPlace::~HeldPlace() {
  held_places &= ~(1u << (31 - __builtin_clz(held_places)));
  if (held_places == 0 && HasHeldBackLog()) DeliverHeldBackLog();
}

bool HeldPlace::DeliverLog(std::unique_lock<std::mutex>& lock) {
  assert(HeldCacheLocks() == 1 && "nobody waits with another lock held");
  if (!HasHeldBackLog()) return false;
  const uint32_t held = held_places;
  lock.unlock();
  held_places = 0;
  DeliverHeldBackLog();
  held_places = held;
  lock.lock();
  return true;
}

}  // namespace tarn
