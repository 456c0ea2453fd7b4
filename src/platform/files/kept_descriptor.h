// Descriptors that the library keeps.
#pragma once

namespace tarn::platform {

// The same, above 2. A program that has closed its standard streams gets their numbers for whatever it opens next, and what
// it prints would then land in our file. Takes and gives a failed call's -1 as it is.
int KeptDescriptor(int descriptor);

// A forked child has copies, by which locks, ports and mounted folders would stay taken until it ends. It closes those of the
// descriptors that are told here, and need not know: CloseKept leaves a number alone that is its own by then.
void CloseInChildren(int descriptor);
bool ForgetKept(int descriptor);  // for who closes it otherwise; false when there is nothing to close
int CloseKept(int descriptor);    // as close(), told or not

// From here on what this thread has open is its own, beginning with nothing; it closes with the thread, however that ends, and
// forked children know nothing of it.
void LeaveDescriptors();

}  // namespace tarn::platform
