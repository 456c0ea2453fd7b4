// Installing from a cabinet that the program carries in its own file.
#pragma once

#include "drvsuplib/install/install_cab.h"

namespace tarn {

// As DsInstallCab; `modules.cabinet` is not used. False with the last error set.
[[nodiscard]] bool DsInstallCabFromResource(uint32_t resource, CabModules modules,
                                            const CabInstallation& installation, uint32_t* restart);

}  // namespace tarn
