// The application's code runs on this thread, in an event of a cache. No lock may be held then.
//
//   CacheEventScope scope(this);
//   events_.FireReadData(…);
//
//   if (CacheEventScope::IsInEventOf(this)) return CacheError::kInvalidContext;    // this call would wait for its event
#pragma once

namespace tarn {

class CacheEventScope {
 public:
  explicit CacheEventScope(const void* cache);
  ~CacheEventScope();
  CacheEventScope(const CacheEventScope&) = delete;
  CacheEventScope& operator=(const CacheEventScope&) = delete;

  static bool IsInEventOf(const void* cache);
  static bool IsInEvent();  // of any cache

 private:
  const void* const cache_;
  CacheEventScope* const outer_;
};

}  // namespace tarn
