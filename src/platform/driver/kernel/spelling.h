// An application may find names in any case, or by short ones. For the kernel a file is one node all the same, with the name by
// which it was met first; so programs that write it differently share what the kernel keeps of it.
#pragma once

#include "platform/driver/kernel/call.h"

namespace tarn::platform::driver {

// What was asked for is there, mostly by the one name that it has. Else `child` gets the one by which its file is known, unless
// that changes meanwhile.
bool IsKnownName(KernelMount& mount, const Child& child, const NamedInformation& found);
Task<int> FindKnownName(MountPtr mount, Child* child, const NamedInformation* found, uint32_t changes,
                        std::vector<std::u16string>* compared);

// Asks the application once whether it tells names apart by their case: by one that is there.
Task<int> LearnNameCase(VolumePtr volume, std::u16string path, uint32_t changes);
// Only then the kernel may keep the name: what programs do by another spelling it would know of that one alone.
bool HasOneSpelling(const Child& child);

// After a call has gone by another name than the file's own: the kernel still keeps that one.
void ForgetOtherNames(KernelMount& mount, const Child& child);

}  // namespace tarn::platform::driver
