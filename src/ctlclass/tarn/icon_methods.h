// The virtual volume's methods for icons.
#pragma once

#include "ctlclass/frame/item_tables.h"

namespace tarn {

int IsIconInstalled(ComponentBase& core, MethodCall& call);
int InstallIcon(ComponentBase& core, MethodCall& call);
int UninstallIcon(ComponentBase& core, MethodCall& call);
int SetIcon(ComponentBase& core, MethodCall& call);
int ResetIcon(ComponentBase& core, MethodCall& call);

}  // namespace tarn
