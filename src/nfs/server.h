// The core of the NFS server. So far it has its settings and its service, which answers the calls of sessions.
#pragma once

#include "netlib/base/component/component_base.h"
#include "nfs/service.h"

namespace tarn {

class NfsServer : public ComponentBase {
 public:
  explicit NfsServer(NfsEvents& events) : service_(events) {}

  NfsEvents& Events() { return service_.events; }
  nfs::NfsService& Service() { return service_; }

 private:
  nfs::NfsService service_;
};

}  // namespace tarn
