// One request of the kernel on its way, and what the answers to several of them share.
#pragma once

#include <sys/stat.h>

#include <atomic>
#include <memory>
#include <string>

#include "platform/driver/kernel/calls.h"
#include "platform/driver/kernel/mount.h"
#include "platform/driver/volume/file_calls.h"

namespace tarn::platform::driver {

using MountPtr = std::shared_ptr<KernelMount>;

constexpr int kNotPermitted = 1314;  // becomes EPERM

int ErrnoOf(int error);

// One request of the kernel. Its task answers through Take(), unless the driver has answered already; a task that ends
// without having answered gives its error number.
class KernelCall : public Call {
 public:
  explicit KernelCall(fuse_req_t request)
      : Call({static_cast<uint32_t>(fuse_req_ctx(request)->pid),
              static_cast<uint32_t>(fuse_req_ctx(request)->pid)}),
        mount(static_cast<KernelMount*>(fuse_req_userdata(request))->shared_from_this()),
        request_(request) {}

  fuse_req_t Take() { return request_.exchange(nullptr); }
  void Abandon(int error) override {
    if (fuse_req_t request = Take()) fuse_reply_err(request, ErrnoOf(error));
  }
  bool Complete(const int* error) {
    Abandon(*error);
    return true;
  }

  const MountPtr mount;  // and with it the session, which the answer needs

 private:
  std::atomic<fuse_req_t> request_;
};
using CallPtr = std::shared_ptr<KernelCall>;

// A name in a folder that the kernel knows.
struct Child {
  VolumePtr volume;
  std::u16string name;
  std::u16string path;
};

[[nodiscard]] int FindChild(const MountPtr& mount, uint64_t folder, const std::string& name, Child* child);

// The path under which the library knows a node's file; that of a deleted one is hidden.
[[nodiscard]] int FindPath(const MountPtr& mount, uint64_t node, VolumePtr* volume, std::u16string* path);

// What the kernel is told about a file. The size of a symbolic link is its target's length.
Task<Outcome<FileInformation>> Inform(VolumePtr volume, std::u16string path);
mode_t ModeOf(const FileInformation& information);
uint64_t FromTimespec(const timespec& time);
uint64_t RememberNode(const MountPtr& mount, const Child& child, uint64_t folder,
                      const FileInformation& information);
fuse_entry_param MakeEntry(const MountPtr& mount, const Volume& volume, uint64_t node,
                           const FileInformation& information);
void ReplyEntry(const CallPtr& call, const Child& child, uint64_t folder, const FileInformation& information);

Task<int> LookUpName(CallPtr call, uint64_t folder, std::string name);
Task<int> ReplyStatus(CallPtr call, uint64_t node);

OpenParameters ToOpen(std::u16string path, uint32_t access);

std::string HostName(const std::u16string& name);  // as the kernel has names: in UTF-8
std::string TargetOf(const Buffer& reparse_data);  // of a symbolic link; empty for anything else

}  // namespace tarn::platform::driver
