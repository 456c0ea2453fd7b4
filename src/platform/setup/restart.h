// What a restart of the computer does to the machine: Machine::Restart() and its parts.
#pragma once

namespace tarn::platform {

// Does a restart's work when the computer has started anew since the machine's state was saved. Whoever uses services
// calls this first, without any lock.
void CatchUpWithRestart();

// Nothing runs and no file is in use any more. Services that start by themselves are found running at the next look.
void StopAllDrivers();

}  // namespace tarn::platform
