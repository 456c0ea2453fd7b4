// The core of the NFS server. So far it has the settings that all components share and its events.
#pragma once

#include "ctlclass/nfs/nfs_events.h"
#include "netlib/base/component/component_base.h"

namespace tarn {

class NfsServer : public ComponentBase {
 public:
  explicit NfsServer(NfsEvents& events) : events_(events) {}

  NfsEvents& Events() { return events_; }

 private:
  NfsEvents& events_;
};

}  // namespace tarn
