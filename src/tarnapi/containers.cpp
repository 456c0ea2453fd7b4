#include "tarnapi/containers.h"

#include "drvsuplib/errors.h"
#include "drvsuplib/misc/silolib.h"
#include "platform/errors.h"

namespace tarn {

using platform::SystemError;

namespace {

constexpr size_t kFullId = 64;
constexpr std::u16string_view kNamePrefix = u"\\Container_";

}  // namespace

bool TarnEnumerateSilos(std::vector<TarnContainer>* containers) {
  std::vector<SiloLibSilo> silos;
  if (!SiloLibIoctl222000(&silos)) return false;
  containers->clear();
  for (const SiloLibSilo& silo : silos)
    if (silo.name.starts_with(kNamePrefix) && silo.name.size() == kNamePrefix.size() + kFullId)
      containers->push_back({silo.id, silo.name.substr(kNamePrefix.size())});
  return true;
}

bool TarnFindSiloById(const platform::Guid& silo, TarnContainer* container) {
  std::vector<TarnContainer> all;
  if (!TarnEnumerateSilos(&all)) return false;
  for (TarnContainer& each : all) {
    if (each.silo != silo) continue;
    *container = std::move(each);
    return true;
  }
  return Fail(SystemError::kInvalidParameter);
}

bool TarnGetCurrentSilo(TarnContainer* container) {
  if (SiloLibIsAvailable()) return Fail(SystemError::kNotSupported);
  platform::Guid current = {};
  return SiloLibIoctl22200C(&current) && TarnFindSiloById(current, container);
}

}  // namespace tarn
