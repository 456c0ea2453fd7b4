#include "tarnapi/containers.h"

#include "drvsuplib/errors.h"
#include "drvsuplib/misc/silolib.h"
#include "netlib/base/function_ref.h"
#include "platform/errors.h"
#include "platform/text/ascii.h"

namespace tarn {

using platform::SystemError;

namespace {

constexpr size_t kShortId = 12, kFullId = 64;
constexpr std::u16string_view kNamePrefix = u"\\Container_";

bool Find(FunctionRef<bool(const TarnContainer&)> matches, TarnContainer* container) {
  std::vector<TarnContainer> all;
  if (!TarnEnumerateSilos(&all)) return false;
  for (TarnContainer& each : all) {
    if (!matches(each)) continue;
    *container = std::move(each);
    return true;
  }
  return Fail(SystemError::kInvalidParameter);
}

}  // namespace

std::u16string TarnNormalizeContainerId(std::u16string_view text) {
  if (text.size() != kShortId && text.size() != kFullId) return {};
  std::u16string id;
  for (char16_t c : text) {
    char16_t lower = platform::ToLowerAscii(c);
    bool is_valid = (lower >= u'a' && lower <= u'z') || (lower >= u'0' && lower <= u'9');
    if (!is_valid) return {};
    id += lower;
  }
  return id;
}

bool TarnEnumerateSilos(std::vector<TarnContainer>* containers) {
  std::vector<SiloLibSilo> silos;
  if (!SiloLibIoctl222000(&silos)) return false;
  containers->clear();
  for (const SiloLibSilo& silo : silos)
    if (silo.name.starts_with(kNamePrefix) && silo.name.size() == kNamePrefix.size() + kFullId)
      containers->push_back({silo.id, silo.name.substr(kNamePrefix.size())});
  return true;
}

bool TarnFindSiloByContainerId(std::u16string_view id, TarnContainer* container) {
  if (id.size() != kShortId && id.size() != kFullId) return Fail(SystemError::kInvalidParameter);
  return Find([&](const TarnContainer& each) { return each.id.starts_with(id); }, container);
}

bool TarnFindSiloById(const platform::Guid& silo, TarnContainer* container) {
  return Find([&](const TarnContainer& each) { return each.silo == silo; }, container);
}

bool TarnGetCurrentSilo(TarnContainer* container) {
  if (SiloLibIsAvailable()) return Fail(SystemError::kNotSupported);
  platform::Guid current = {};
  return SiloLibIoctl22200C(&current) && TarnFindSiloById(current, container);
}

}  // namespace tarn
