// The core of FUSE-style operations. So far it has the settings that all components share and its events.
#pragma once

#include "ctlclass/fuse/fuse_events.h"
#include "netlib/base/component/component_base.h"

namespace tarn {

class FuseComponent : public ComponentBase {
 public:
  explicit FuseComponent(FuseEvents& events) : events_(events) {}

  FuseEvents& Events() { return events_; }

 private:
  FuseEvents& events_;
};

}  // namespace tarn
