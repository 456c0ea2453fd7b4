// The core of the cache. So far it has the settings that all components share and its events.
#pragma once

#include "ctlclass/cache/cache_events.h"
#include "netlib/base/component/component_base.h"

namespace tarn {

class TarnCacheCore : public ComponentBase {
 public:
  explicit TarnCacheCore(CacheEvents& events) : events_(events) {}

  CacheEvents& Events() { return events_; }

 private:
  CacheEvents& events_;
};

}  // namespace tarn
