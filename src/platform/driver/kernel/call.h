// One request of the kernel on its way, and what the answers to several of them share.
#pragma once

#include <sys/stat.h>

#include <atomic>
#include <memory>
#include <string>

#include "platform/driver/kernel/calls.h"
#include "platform/driver/kernel/mount.h"
#include "platform/driver/kernel/reparse_data.h"
#include "platform/driver/volume/file_calls.h"
#include "platform/errors.h"

namespace tarn::platform::driver {

using MountPtr = std::shared_ptr<KernelMount>;

constexpr int kNotPermitted = 1314;     // becomes EPERM
constexpr int kNeverOffered = -5000;    // becomes ENOSYS: the kernel never asks for it again
constexpr size_t kMostNameBytes = 255;  // as programs are told

int ErrnoOf(int error);

// What a call needs of a file's permissions; the first three as they stand there.
struct Right {
  enum : mode_t { kRead = 4, kWrite = 2, kSearch = 1, kAll = 7, kOwner = 8 };
};

// The parts of a security descriptor, as requests name them.
struct SecurityPart {
  enum : uint32_t { kOwner = 1, kGroup = 2, kDacl = 4, kAll = 7 };
};

// One request of the kernel. Its task answers through Take(), unless the driver has answered already; a task that ends
// without having answered gives its error number.
class KernelCall : public Call {
 public:
  explicit KernelCall(fuse_req_t request)
      : Call({0, static_cast<uint32_t>(fuse_req_ctx(request)->pid)}),
        mount(static_cast<KernelMount*>(fuse_req_userdata(request))->shared_from_this()),
        user(fuse_req_ctx(request)->uid),
        group(fuse_req_ctx(request)->gid),
        request_(request) {}

  fuse_req_t Take() { return request_.exchange(nullptr); }
  void Abandon(int error) override {
    is_abandoned_ = true;
    Answer(error);
  }
  bool Complete(const int* error) {
    Answer(*error);
    if (!is_abandoned_) return true;
    for (const Change& change : changes_) mount->Forget(change);
    return true;
  }

  // What the call has just done. The volume's other mounts learn of it; and the kernel, when its program has had an answer
  // before: it took what was under way for failed.
  void Tell(uint32_t action, std::u16string_view path, std::u16string_view new_path = {}) {
    const VolumePtr volume = mount->volume();
    try {
      Change change = {action, std::u16string(path), std::u16string(new_path)};
      if (volume != nullptr) volume->TellOthers(*mount, change);
      changes_.push_back(std::move(change));
    } catch (const std::bad_alloc&) {  // it is done nevertheless
      if (volume != nullptr) volume->ForgetAll();
    }
  }

  const MountPtr mount;           // and with it the session, which the answer needs
  const uint32_t user, group;     // of the program
  mode_t needed = Right::kOwner;  // asked where a node leads to another file than the kernel has checked
  bool was_sent_back = false;     // has looked the name up again: see KernelMount

 private:
  void Answer(int error) {
    // Nobody may have had the memory to tell what was done by then.
    if (IsLackOfMemory(error)) mount->ForgetAll();
    if (fuse_req_t request = Take()) fuse_reply_err(request, ErrnoOf(error));
  }

  std::atomic<fuse_req_t> request_;
  std::atomic<bool> is_abandoned_{false};
  std::vector<Change> changes_;
};
using CallPtr = std::shared_ptr<KernelCall>;

// A name in a folder that the kernel knows.
struct Child {
  VolumePtr volume;
  uint64_t folder = 0;
  std::u16string name;
  std::u16string path;
  std::u16string other_name;  // by which a program means it; "" for its own. See spelling.h
  uint32_t renames = 0;       // see KernelNodes
};

[[nodiscard]] int FindChild(const MountPtr& mount, uint64_t folder, const std::string& name, Child* child);
bool IsStillThere(KernelMount& mount, const Child& child);  // no folder above was renamed

// The path under which the library knows a node's file. One that was deleted has a hidden one while it is open; what
// replaced another takes over its node, where the program has the rights to it. The kernel looks the name up again when
// neither is there.
struct NodePath {
  std::u16string path;
  bool is_successor = false;
  uint32_t changes = 0;  // Volume::ChangesAt() the path
  bool operator==(const NodePath&) const = default;
};
Task<int> FindPath(CallPtr call, uint64_t node, VolumePtr* volume, NodePath* found);
bool IsOvertaken(const KernelCall& call, uint64_t node,
                 const NodePath& path);  // the node's path is another by now

// What the kernel is told about a file. The size of a symbolic link is its target's length.
struct KernelInformation : FileInformation {
  std::optional<FileOwner> owner;
  SpecialFile special;
  bool is_routed = false;        // the size is that of another file, which may change at any time
  bool is_last = false;          // nobody tells of the file any more
  bool has_known_owner = false;  // remembered, not asked for
};
Task<Outcome<KernelInformation>> Inform(const VolumePtr& volume, const std::u16string& path);
mode_t ModeOf(const KernelInformation& information);
mode_t ListedTypeOf(const FileInformation& information);  // 0 where a listing doesn't tell
// On volumes that keep owners: adds the file's. False as long as nobody has told it: then it is asked for. That takes an open,
// which need not look up again what was `told` at the count of changes. Without an owner nothing may be shown of the file: by
// default everybody could read it.
bool AddKnownOwner(const MountPtr& mount, const Volume& volume, uint64_t node,
                   KernelInformation* information);
Task<int> FindOwner(const MountPtr& mount, const VolumePtr& volume, const std::u16string& path,
                    KernelInformation* information, NamedInformation* told = nullptr, uint32_t changes = 0);
Task<int> ReadOwner(const MountPtr& mount, const HandlePtr& handle, KernelInformation* information,
                    bool has_turn = false);
// With the node, once it is certain that the information was its own file's: programs get at another one by it.
void KeepOwner(const MountPtr& mount, uint64_t node, const KernelInformation& information, uint32_t changes);
// What a program makes is its own; a folder with the group bit passes its group on.
FileOwner OwnerOfNew(const KernelCall& call, uint64_t folder, mode_t mode);
uint64_t FromTimespec(const timespec& time);
uint64_t RememberNode(const MountPtr& mount, const Child& child, uint64_t folder,
                      const KernelInformation& information);
fuse_entry_param MakeEntry(const MountPtr& mount, const Child& child, uint64_t node,
                           const KernelInformation& information);
// Answers with a node that has been remembered for this.
void ReplyNode(const CallPtr& call, const Child& child, uint64_t node, const KernelInformation& information);

struct FoundName {
  Child child;
  uint32_t changes = 0;  // Volume::ChangesAt() when it was looked up
  uint64_t node = 0;     // remembered for the kernel; 0 when the name is missing
  KernelInformation information;
};
Task<Outcome<FoundName>> FindName(const MountPtr& mount, uint64_t folder, const std::string& name);
Task<int> TellMissing(CallPtr call, const FoundName& found);  // that the kernel may keep that
Task<int> LookUpName(CallPtr call, uint64_t folder, std::string name);
Task<int> ReplyStatus(CallPtr call, uint64_t node);
Task<Outcome<KernelInformation>> InformOfNode(CallPtr call, uint64_t node, NodePath* at);

// What an open file is like, whatever becomes of its name meanwhile.
Task<Outcome<KernelInformation>> InformOfFile(const HandlePtr& handle);

OpenParameters ToOpen(std::u16string path, uint32_t access);
// Opens or makes what has a name in a folder; `child` is where it was found.
using ParametersFor = std::function<OpenParameters(const Child&)>;
Task<Outcome<HandlePtr>> OpenChild(const MountPtr& mount, uint64_t folder, const std::string& name,
                                   Child* child, ParametersFor parameters_for);
// A node's file.
Task<Outcome<HandlePtr>> OpenKnown(const VolumePtr& volume, const std::u16string& path, uint32_t access,
                                   bool is_question = false, NamedInformation* told = nullptr,
                                   uint32_t changes = 0);

// Opens a node's file while others may rename or replace it.
using OpenFunction =
    std::function<Task<Outcome<HandlePtr>>(const VolumePtr& volume, const std::u16string& path)>;
Task<Outcome<HandlePtr>> OpenNodeWith(CallPtr call, uint64_t node, NodePath* at, OpenFunction open);
Task<Outcome<HandlePtr>> OpenNodeFor(CallPtr call, uint64_t node, uint32_t access);  // for the driver itself

std::string HostName(std::u16string_view name);  // as programs know it
std::string HostText(std::u16string_view text);

}  // namespace tarn::platform::driver
