#include "netlib/base/component/thread_data_registry.h"

#include <algorithm>

namespace tarn {

std::atomic<bool> ThreadDataRegistry::torn_down_{false};

ThreadDataRegistry& ThreadDataRegistry::Object() {
  static auto* const registry = new ThreadDataRegistry;
  return *registry;
}

ThreadDataRegistry* ThreadDataRegistry::Instance() {
  return torn_down_ ? nullptr : &Object();
}

void ThreadDataRegistry::StartUp() {
  ThreadDataRegistry& registry = Object();
  if (!registry.IsUsable()) registry.slot_ = platform::FlsAlloc(&ThreadDataRegistry::OnThreadEnd);
  torn_down_ = false;
}

void ThreadDataRegistry::TearDown() {
  torn_down_ = true;
  uint32_t slot = Object().slot_.exchange(platform::kNoSlot);
  if (slot != platform::kNoSlot) platform::FlsFree(slot);
}

void ThreadDataRegistry::Register(ThreadEndListener* listener) {
  std::lock_guard lock(mutex_);
  listeners_.push_back(listener);
}

void ThreadDataRegistry::Unregister(ThreadEndListener* listener) {
  std::lock_guard lock(mutex_);
  std::erase(listeners_, listener);
}

void ThreadDataRegistry::WatchCurrentThread() {
  uint32_t slot = slot_;
  if (slot != platform::kNoSlot) platform::FlsSetValue(slot, this);
}

void ThreadDataRegistry::OnThreadEnd(void* registry) {
  auto* self = static_cast<ThreadDataRegistry*>(registry);
  std::lock_guard lock(self->mutex_);
  for (ThreadEndListener* listener : self->listeners_) listener->RemoveCurrentThreadEntry();
}

}  // namespace tarn
