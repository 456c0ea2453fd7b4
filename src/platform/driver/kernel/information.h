// What the kernel is told about a file, and for how long it may keep that.
#pragma once

#include <sys/stat.h>

#include <cstdint>
#include <optional>
#include <string>

#include "platform/driver/kernel/mount.h"
#include "platform/driver/kernel/reparse_data.h"
#include "platform/driver/volume/file_calls.h"

namespace tarn::platform::driver {

// The size of a symbolic link is its target's length.
struct KernelInformation : FileInformation {
  std::optional<FileOwner> owner;  // see owners.h
  SpecialFile special;
  bool is_routed = false;        // the size is that of another file, which may change at any time
  bool is_last = false;          // nobody tells of its changes: by no name that the kernel knows
  bool has_known_owner = false;  // remembered, not asked for
};

KernelInformation ToldToKernel(const NamedInformation& found);
// A node's path, also a hidden one. Nobody is moving it any more.
Task<Outcome<NamedInformation>> LookUpAtRest(const VolumePtr& volume, const std::u16string& path);
Task<Outcome<KernelInformation>> Inform(const VolumePtr& volume, const std::u16string& path);
// What an open file is like, whatever becomes of its name meanwhile.
Task<Outcome<KernelInformation>> InformOfFile(const HandlePtr& handle);
// … and was like while it still had its name: nobody tells of it any more.
Outcome<KernelInformation> LastOf(OpenFile& file);
// A deleted file that only real ones serve any more is gone for the application: it was closed.
bool HasGone(OpenFile& file, int error);
// While a real file serves the node's, programs read what that one holds.
void AddRoutedSize(const MountPtr& mount, const Volume& volume, uint64_t node,
                   KernelInformation* information);

mode_t ModeOf(const KernelInformation& information);
mode_t ListedTypeOf(const FileInformation& information);  // 0 where a listing doesn't tell
struct stat StatusOf(KernelMount& mount, Volume& volume, uint64_t node, const KernelInformation& information);
uint32_t CountNames(Volume& volume, const KernelInformation& information, bool is_hidden = false);

double SecondsKept(const Volume& volume, bool exists);
// Whether the kernel was told an older time than the file's.
bool IsTimeHeldBack(const struct stat& status, const KernelInformation& information);

}  // namespace tarn::platform::driver
