// Descriptors that the library keeps.
#pragma once

namespace tarn::platform {

// The same, above 2. A program that has closed its standard streams gets their numbers for whatever it opens next, and what
// it prints would then land in our file. Takes and gives a failed call's -1 as it is.
int KeptDescriptor(int descriptor);

}  // namespace tarn::platform
