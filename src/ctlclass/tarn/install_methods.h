// The virtual volume's methods that install and remove its driver.
#pragma once

#include "ctlclass/frame/item_tables.h"

namespace tarn {

int Install(ComponentBase& core, MethodCall& call);
int Uninstall(ComponentBase& core, MethodCall& call);

}  // namespace tarn
