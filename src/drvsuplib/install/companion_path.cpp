#include "drvsuplib/errors.h"
#include "drvsuplib/install/companion.h"
#include "drvsuplib/misc/machines.h"
#include "platform/text/ascii.h"

namespace tarn {

static bool IsPlainDllName(std::u16string_view name) {
  constexpr std::u16string_view kExtension = u".dll";
  return name.size() > kExtension.size() && name.find_first_of(u"\\/") == name.npos &&
         platform::EqualsIgnoreCase(name.substr(name.size() - kExtension.size()), kExtension);
}

std::u16string DsComposeHelperDllPath(std::u16string_view directory, std::u16string_view name,
                                      uint16_t machine) {
  if (!name.empty() && !IsPlainDllName(name)) {
    Fail(platform::SystemError::kInvalidParameter);
    return {};
  }
  std::u16string path(directory);
  if (path.ends_with(u'\\')) path.pop_back();
  if (path.empty())
    path = DsGetSystemDirectoryForMachine(machine);
  else if (machine == MachineType::kX86)
    path += u"\\WOW64";
  return name.empty() || path.empty() ? path : path + u"\\" + std::u16string(name);
}

}  // namespace tarn
