#include "ctlclass/tarn/container_entry.h"

#include "drvsuplib/misc/silolib.h"
#include "platform/errors.h"
#include "tarnapi/containers.h"

namespace tarn {

int CollectContainers(std::vector<ContainerEntry>* containers) try {
  containers->clear();
  std::vector<TarnContainer> found;
  if (SiloLibIsAvailable()) {
    if (!TarnEnumerateSilos(&found)) return platform::GetLastError();
  } else {
    found.emplace_back();
    if (!TarnGetCurrentSilo(&found.front())) return platform::GetLastError();
  }
  for (const TarnContainer& container : found) {
    ContainerEntry& entry = containers->emplace_back();
    entry.SetGuid(container.silo.data());
    entry.SetName(container.id.c_str());
  }
  return 0;
} catch (const std::bad_alloc&) {
  containers->clear();
  return platform::SystemError::kOutOfMemory;
}

}  // namespace tarn
