// An application may find names in any case, or by short ones. For the kernel a file is one node all the same, with the name by
// which it was met first; so programs that write it differently share what the kernel keeps of it.
#pragma once

#include "platform/driver/kernel/call.h"

namespace tarn::platform::driver {

// What was asked for is there, mostly by the one name that it has. Else `child` gets the one by which its file is known.
bool IsKnownName(KernelMount& mount, const Child& child, const NamedInformation& found);
Task<int> FindKnownName(MountPtr mount, Child* child, const NamedInformation* found);

// Whether a name that is missing stays so until somebody makes it, which takes an application that tells names apart by their
// case. It is asked once, by a name that is there in another case.
Task<bool> TellsCaseApart(MountPtr mount, VolumePtr volume);

// After a call has gone by another name than the file's own: the kernel still keeps that one.
void ForgetOtherNames(KernelMount& mount, const Child& child);

}  // namespace tarn::platform::driver
