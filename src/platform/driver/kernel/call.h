// One request of the kernel on its way, and what the answers to several of them share.
#pragma once

#include <sys/stat.h>

#include <atomic>
#include <memory>
#include <string>

#include "platform/driver/kernel/calls.h"
#include "platform/driver/kernel/conversions.h"
#include "platform/driver/kernel/information.h"
#include "platform/driver/kernel/mount.h"
#include "platform/driver/volume/file_calls.h"
#include "platform/errors.h"

namespace tarn::platform::driver {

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
  bool is_abandoned() const { return is_abandoned_; }
  void Abandon(int error) override {
    is_abandoned_ = true;
    Answer(error);
  }
  bool Complete(const int* error) {
    Answer(*error);
    if (*error == 0 && !is_abandoned_) return true;
    for (const Change& change : changes_) mount->Forget(change);
    return true;
  }

  // What the call has just done. The volume's other mounts learn of it; and the kernel, when its program hears of an error
  // nevertheless, or has had an answer before: it takes all for failed.
  void Tell(uint32_t action, std::u16string_view path, std::u16string_view new_path = {}, uint64_t id = 0) {
    const VolumePtr volume = mount->volume();
    try {
      Change change = {action, std::u16string(path), std::u16string(new_path), id};
      if (volume != nullptr) volume->TellOthers(*mount, change);
      changes_.push_back(std::move(change));
    } catch (const std::bad_alloc&) {  // it is done nevertheless
      if (volume != nullptr) volume->ForgetAll();
    }
  }

  // The size that a program asks for through another mount is lost to the kernel when it hears of the change meanwhile: who was told that
  // the file is free would write at its old end.
  void Tell(uint32_t action, const OpenHandle& changed) {
    Tell(action, changed.volume->files.PathOf(*changed.file), {}, changed.file->id);
    changed.volume->AwaitOthers(*mount);
  }

  const MountPtr mount;        // and with it the session, which the answer needs
  const uint32_t user, group;  // of the program

 private:
  void Answer(int error) {
    if (error == -ESTALE) mount->SendBack(originator.thread);
    // Nobody may have had the memory to tell what was done by then.
    if (IsLackOfMemory(error)) mount->ForgetAll();
    if (fuse_req_t request = Take()) fuse_reply_err(request, ErrnoOf(error));
  }

  std::atomic<fuse_req_t> request_;
  std::atomic<bool> is_abandoned_{false};
  std::vector<Change> changes_;
};
using CallPtr = std::shared_ptr<KernelCall>;

// Whether the program may do with a user's files as with its own: who isn't that one needs the system's capability.
bool ActsFor(const KernelCall& call, uint32_t user, unsigned capability);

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
// … and the program hasn't heard yet that it waited too long: others may have put their own file there since.
bool IsStillMeant(const KernelCall& call, const Child& child);

uint64_t RememberNode(const MountPtr& mount, const Child& child, uint64_t folder,
                      const KernelInformation& information,
                      const std::vector<std::u16string>* compared = nullptr);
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
void TellMissing(const CallPtr& call, const FoundName& found);  // that the kernel may keep that

OpenParameters ToOpen(std::u16string path, uint32_t access);
// Opens or makes what has a name in a folder; `child` is where it was found.
using ParametersFor = std::function<OpenParameters(const Child&)>;
Task<Outcome<HandlePtr>> OpenChild(const CallPtr& call, uint64_t folder, const std::string& name,
                                   Child* child, ParametersFor parameters_for);
// A node's file.
Task<Outcome<HandlePtr>> OpenKnown(const VolumePtr& volume, const std::u16string& path, uint32_t access,
                                   bool is_question = false, NamedInformation* told = nullptr,
                                   uint32_t changes = 0);

}  // namespace tarn::platform::driver
