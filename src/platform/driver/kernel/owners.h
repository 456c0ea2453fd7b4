// Whom files belong to, on volumes that keep that. Some applications tell it with the rest; others have to open the file for it,
// so it is remembered with the node. Without an owner nothing may be shown of a file: by default everybody could read it.
//
//   if (!AddKnownOwner(mount, volume, node, &information))
//     error = co_await FindOwner(mount, volume, path, &information);
//   …                                                        // still the same file?
//   KeepOwner(mount, node, information, owner_changes);      // KernelNodes::OwnerChanges() from before all this
#pragma once

#include "platform/driver/kernel/call.h"

namespace tarn::platform::driver {

// The parts of a security descriptor, as requests name them.
struct SecurityPart {
  enum : uint32_t { kOwner = 1, kGroup = 2, kDacl = 4, kAll = 7 };
};

// False where it has to be asked for: nobody has told it, or too long ago.
bool AddKnownOwner(const MountPtr& mount, const Volume& volume, uint64_t node,
                   KernelInformation* information);
// Opens the file, which need not look up again what was `told` at the count of changes.
Task<int> FindOwner(const MountPtr& mount, const VolumePtr& volume, const std::u16string& path,
                    KernelInformation* information, NamedInformation* told = nullptr, uint32_t changes = 0);
Task<int> ReadOwner(const MountPtr& mount, const HandlePtr& handle, KernelInformation* information,
                    bool has_turn = false);
// With the node, once it is certain that the information was its own file's: programs get at another one by it.
void KeepOwner(const MountPtr& mount, uint64_t node, const KernelInformation& information, uint32_t changes);

// What a program makes is its own; a folder with the group bit passes its group on.
FileOwner OwnerOfNew(const KernelCall& call, uint64_t folder, mode_t mode);

}  // namespace tarn::platform::driver
