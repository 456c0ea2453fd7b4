// What a component offers at the mount, as its settings say.
#pragma once

#include "ctlclass/tarn/settings.h"
#include "tarnapi/callbacks.h"

namespace tarn {

TarnCallbackSet MakeCallbackSet(TarnCallbacks& callbacks, const TarnSettings& settings);

}  // namespace tarn
