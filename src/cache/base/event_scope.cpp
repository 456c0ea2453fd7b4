#include "cache/base/event_scope.h"

#include <cassert>

#include "cache/base/task_pool.h"

namespace tarn {

static thread_local CacheEventScope* innermost = nullptr;

CacheEventScope::CacheEventScope(const void* cache) : cache_(cache), outer_(innermost) {
  assert(HeldCacheLocks() == 0 && "the application's code may call and wait for anything");
  innermost = this;
  PoolTask::NoteEvent(true);
}

CacheEventScope::~CacheEventScope() {
  innermost = outer_;
  PoolTask::NoteEvent(outer_ != nullptr);
}

bool CacheEventScope::IsInEventOf(const void* cache) {
  for (const CacheEventScope* scope = innermost; scope != nullptr; scope = scope->outer_)
    if (scope->cache_ == cache) return true;
  return false;
}

bool CacheEventScope::IsInEvent() {
  return innermost != nullptr;
}

}  // namespace tarn
