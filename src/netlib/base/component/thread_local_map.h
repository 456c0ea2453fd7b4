// A value for each thread that uses an object; it goes with the thread or with the object, whichever ends first.
// Any thread may call. The first value that is kept registers the map, so that an object which keeps none costs
// nothing but its memory.
//
//   ThreadLocalMap<int> last_error;
//   last_error.Set(5);                                      // this thread's
//   int code = last_error.Get();                            // 0 on a thread that never set one
#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <mutex>

#include "netlib/base/component/thread_data_registry.h"
#include "netlib/base/errors.h"
#include "platform/threads/thread_slots.h"

namespace tarn {

template <typename Value>
class ThreadLocalMap final : private ThreadEndListener {
 public:
  ThreadLocalMap() = default;
  ThreadLocalMap(const ThreadLocalMap&) = delete;
  ThreadLocalMap& operator=(const ThreadLocalMap&) = delete;
  ~ThreadLocalMap() {
    if (registered_with_) registered_with_->Unregister(this);
  }

  // kRefused, with nothing kept, when the system cannot tell of a thread's end.
  int Set(Value value) {
    Value* kept = GetOrCreate();
    if (kept == nullptr) return Error::kRefused;
    *kept = std::move(value);
    return 0;
  }

  // A copy; for values that are small.
  Value Get() const {
    const Value* value = Find();
    return value ? *value : Value();
  }

  // The calling thread's value or null. It stays where it is until the thread ends.
  const Value* Find() const {
    if (last_.map == id_) return last_.value;
    std::lock_guard lock(mutex_);
    auto found = values_.find(platform::GetCurrentThreadId());
    last_ = {id_, found == values_.end() ? nullptr : const_cast<Value*>(&found->second)};
    return last_.value;
  }

  // Null where Set would be refused.
  Value* GetOrCreate() {
    ThreadDataRegistry* registry = ThreadDataRegistry::Instance();
    if (registry != nullptr && !registry->IsUsable()) return nullptr;
    if (last_.map == id_ && last_.value != nullptr) return last_.value;
    std::call_once(registration_, [&] {
      if (registry) registry->Register(this);
      registered_with_ = registry;
    });
    Value* value;
    bool is_new;
    {
      std::lock_guard lock(mutex_);
      auto [entry, inserted] = values_.try_emplace(platform::GetCurrentThreadId());
      value = &entry->second;
      is_new = inserted;
    }
    if (is_new && registry != nullptr) registry->WatchCurrentThread();
    last_ = {id_, value};
    return value;
  }

 private:
  // What a thread found last, as one event asks several times. Ids are never used again, so that a map which is gone is
  // not mistaken for another.
  struct Last {
    uint64_t map = 0;
    Value* value = nullptr;
  };
  static inline thread_local constinit Last last_;
  static inline std::atomic<uint64_t> last_id_{0};

  void RemoveCurrentThreadEntry() override {
    if (last_.map == id_) last_ = {};
    typename std::map<uint32_t, Value>::node_type removed;  // destroyed without the lock
    std::lock_guard lock(mutex_);
    removed = values_.extract(platform::GetCurrentThreadId());
  }

  const uint64_t id_ = ++last_id_;
  std::once_flag registration_;
  ThreadDataRegistry* registered_with_ = nullptr;
  mutable std::mutex mutex_;  // guards the map itself; each value belongs to its thread
  std::map<uint32_t, Value> values_;
};

}  // namespace tarn
