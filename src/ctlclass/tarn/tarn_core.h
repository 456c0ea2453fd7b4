// The core of the virtual volume. So far it has the settings that all components share and its events.
#pragma once

#include "ctlclass/tarn/tarn_events.h"
#include "netlib/base/component/component_base.h"

namespace tarn {

class TarnCore : public ComponentBase {
 public:
  explicit TarnCore(TarnEvents& events) : events_(events) {}

  TarnEvents& Events() { return events_; }

 private:
  TarnEvents& events_;
};

}  // namespace tarn
