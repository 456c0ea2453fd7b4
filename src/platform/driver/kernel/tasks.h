// The tasks behind the kernel's requests: each answers its call, or ends with the error number to answer.
#pragma once

#include "platform/driver/kernel/call.h"
#include "platform/driver/kernel/node_files.h"
#include "platform/driver/kernel/owners.h"

namespace tarn::platform::driver {

Task<int> LookUpName(CallPtr call, uint64_t folder, std::string name);
Task<int> ReplyStatus(CallPtr call, uint64_t node);
Task<int> SetStatus(CallPtr call, uint64_t node, struct stat asked, int what, HandlePtr handle);
// A file that a user writes to no longer runs with its owner's rights. The kernel sees to that only where it keeps data.
bool MayHaveSetIds(const KernelCall& call, uint64_t node, const OpenHandle& handle);
Task<int> TakeSetIds(CallPtr call, uint64_t node, HandlePtr handle);
Task<int> SetDescriptor(CallPtr call, uint64_t node, Buffer descriptor);
Task<int> CreateName(CallPtr call, uint64_t folder, std::string name, mode_t mode, bool stays_open,
                     fuse_file_info info);
Task<int> RemoveName(CallPtr call, uint64_t folder, std::string name, bool is_folder);
Task<int> RenameName(CallPtr call, uint64_t folder, std::string name, uint64_t new_folder,
                     std::string new_name, unsigned flags);

Task<int> OpenNode(CallPtr call, uint64_t node, fuse_file_info info, bool is_folder);
Task<int> ReadFile(CallPtr call, uint64_t node, HandlePtr handle, uint32_t size, uint64_t position,
                   int flags);
Task<int> WriteFile(CallPtr call, uint64_t node, HandlePtr handle, Buffer data, uint64_t position, int flags,
                    bool is_page);
using ReadingPtr = std::shared_ptr<FolderReading>;
Task<int> AwaitDeath(ReadingPtr reading, uint32_t thread);  // of the program: it ends what that one lists
Task<int> ReadFolder(CallPtr call, HandlePtr handle, ReadingPtr reading, size_t size, off_t offset);
Task<int> ReadFolderWithStatus(CallPtr call, uint64_t folder, HandlePtr handle, ReadingPtr reading,
                               size_t size, off_t offset);
Task<int> ReleaseFile(CallPtr call, HandlePtr handle);
Task<int> SyncFile(CallPtr call, HandlePtr handle);
Task<int> ReplyVolumeSize(CallPtr call);

Task<int> LinkName(CallPtr call, uint64_t node, uint64_t new_folder, std::string new_name);
Task<int> CreateSymbolicLink(CallPtr call, std::string target, uint64_t folder, std::string name);
Task<int> CreateSpecialFile(CallPtr call, uint64_t folder, std::string name, mode_t mode, dev_t device);
Task<int> ReadSymbolicLink(CallPtr call, uint64_t node);
Task<int> Allocate(CallPtr call, HandlePtr handle, int mode, off_t offset, off_t length);
Task<int> SeekData(CallPtr call, HandlePtr handle, off_t offset, int whence);
Task<int> ControlFile(CallPtr call, HandlePtr handle, uint32_t code, Buffer input, size_t answer_size);
Task<int> GetAttribute(CallPtr call, uint64_t node, std::string name, size_t size);
Task<int> ListAttributes(CallPtr call, uint64_t node, size_t size);
Task<int> SetAttribute(CallPtr call, uint64_t node, std::string name, Buffer value, int flags);

}  // namespace tarn::platform::driver
