// The library's life in the process. Loading and unloading call these; a program that links the code in calls them
// itself.
#pragma once

namespace tarn {

void LibraryAttach();
void LibraryDetach();  // other threads may still run: nothing goes that they can reach

}  // namespace tarn
