#include "platform/driver/kernel/mount.h"

#include <fcntl.h>
#include <sys/statvfs.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <thread>

#include "platform/driver/kernel/calls.h"
#include "platform/driver/kernel/conversions.h"
#include "platform/driver/kernel/notices.h"
#include "platform/driver/kernel/session_device.h"
#include "platform/driver/volume/file_steps.h"
#include "platform/errors.h"
#include "platform/files/kept_descriptor.h"
#include "platform/files/paths.h"
#include "platform/threads/thread.h"

namespace tarn::platform::driver {

namespace {

// A worker's room for the kernel's next request.
struct ReadBuffer {
  fuse_buf buffer{};
  ~ReadBuffer() { free(buffer.mem); }
};
thread_local ReadBuffer received;

}  // namespace

bool IsFolderLink(std::u16string_view link) {
  bool is_below_drive = link.size() > 3 && link[1] == u':' && (link[2] == u'\\' || link[2] == u'/');
  return link.starts_with(u'/') || is_below_drive;
}

int KernelMount::Create(const std::shared_ptr<Volume>& volume, const std::u16string& link, Visitors visitors,
                        std::function<void()> unmounted) {
  std::string folder;
  if (int error = HostPath(link.c_str(), &folder)) return error;
  if (!folder.starts_with('/')) return SystemError::kInvalidParameter;
  auto mount = std::make_shared<KernelMount>(volume, link, std::move(unmounted));
  if (int error = mount->Attach(folder, visitors)) return error;
  mount->watcher_ = volume->AddWatcher(
      [notices = mount->notices_, known = std::weak_ptr<KernelMount>(mount)](const Change& change) {
        notices->Add(change);
        if (const std::shared_ptr<KernelMount> there = known.lock()) there->FollowByOtherName(change);
      });
  volume->AddMount(mount);
  const int error = volume->channel->AddSource(mount);
  if (error != 0) {
    mount->End();
    volume->CountMounts();
  }
  return error;
}

KernelMount::KernelMount(const std::shared_ptr<Volume>& volume, std::u16string link,
                         std::function<void()> unmounted)
    : volume_(volume),
      link_(std::move(link)),
      unmounted_(std::move(unmounted)),
      owner_(geteuid()),
      group_(getegid()) {}

int KernelMount::Attach(const std::string& folder, Visitors visitors) {
  if (int error = folder_.Mount(folder, visitors)) return error;
  CloseInChildren(folder_.device());  // or the folder would hang for as long as one lives after us
  char program[] = "tarn";
  char* all[] = {program};
  fuse_args arguments = FUSE_ARGS_INIT(1, all);
  session_ = fuse_session_new(&arguments, &KernelOperations(), sizeof(fuse_lowlevel_ops), this);
  fuse_opt_free_args(&arguments);
  if (session_ == nullptr || UseDevice(session_, folder_.device()) != 0) return SystemError::kNotSupported;
  fcntl(descriptor(), F_SETFL, O_RDWR | O_NONBLOCK);  // a program may take its request back
  notices_ = std::make_shared<KernelNotices>(session_, nodes, folder, SeparatorsOf(volume_.lock()->media));
  return notices_->Start();
}

KernelMount::~KernelMount() {
  has_ended_ = true;
  Detach();
  if (notices_ != nullptr) notices_->Stop();
  ForgetKept(folder_.device());
  if (session_ != nullptr) fuse_session_destroy(session_);
}

void KernelMount::RememberFree(const std::u16string& path, uint32_t changes) {
  std::lock_guard lock(names_mutex_);
  free_names_[std::hash<std::u16string>()(path) % free_names_.size()] = {path, changes};
}

std::optional<uint32_t> KernelMount::FindFree(const std::u16string& path) {
  std::lock_guard lock(names_mutex_);
  const FreeName& name = free_names_[std::hash<std::u16string>()(path) % free_names_.size()];
  return name.path == path ? std::optional(name.changes) : std::nullopt;
}

void KernelMount::Forget(const Change& change) {
  notices_->Add(change);
}

void KernelMount::ForgetData(uint64_t node, bool waits, uint64_t begin, uint64_t size) {
  const uint64_t notice = notices_->AddData(node, begin, size);
  if (waits) notices_->AwaitData(notice);
}

void KernelMount::ForgetAll() {
  {
    std::lock_guard lock(names_mutex_);
    for (FreeName& name : free_names_) name = {};
  }
  notices_->AddAll();
}

bool KernelMount::HasForgotten() {
  return notices_->AwaitSent();
}

bool KernelMount::KeepMissing(uint64_t folder, std::u16string_view name) {
  if (nodes.RememberMissing(folder, name)) return true;
  notices_->AddMissing();
  return false;
}

bool KernelMount::KeepsPages(uint64_t node) {
  for (const std::shared_ptr<OpenFile>& file : nodes.FindFiles(node)) {
    std::lock_guard lock(file->mutex);
    for (const OpenHandle* handle : file->handles)
      if (handle->mount == this && !handle->is_direct) return true;
  }
  return false;
}

void KernelMount::Follow(const Change& change) {
  const uint32_t action = change.action & ChangeAction::kMask;
  const uint64_t folder = nodes.FindNode(FolderOf(change.path));
  if (action == ChangeAction::kRenamed) {
    const uint64_t new_folder = nodes.RememberFolder(FolderOf(change.new_path));
    nodes.Rename(folder, NameOf(change.path), new_folder, NameOf(change.new_path));
    nodes.Forget(new_folder, 1);
  }
  if (action == ChangeAction::kRemoved) nodes.Remove(folder, NameOf(change.path));
  const uint64_t node = nodes.FindNode(change.path), file = nodes.FindFile(change.id);
  if (action == ChangeAction::kWritten && !KeepsPages(node) && !KeepsPages(file)) return;
  if (action != ChangeAction::kWritten)
    for (uint64_t changed : {node, file}) nodes.SetOwner(changed, {});
  notices_->Add(change);
  // The kernel may know the file by another name alone.
  std::u16string path;
  if (file != node && nodes.FindPath(file, &path)) notices_->Add({action, path, {}});
}

static Task<int> FollowFile(std::shared_ptr<KernelMount> mount, VolumePtr volume, Change change) {
  const Outcome<NamedInformation> found = co_await LookUp(volume, change.path);
  if (found.error != 0 || found.value.information.links <= 1) co_return found.error;
  change.id = found.value.information.id;
  for (const std::shared_ptr<OpenFile>& file : volume->files.AllOf(change.id))
    file->is_stale = file->has_other_names = true;
  mount->Follow(change);
  co_return 0;
}

void KernelMount::FollowByOtherName(const Change& change) {
  const uint32_t action = change.action & ChangeAction::kMask;
  const bool is_change = action == ChangeAction::kModified || action == ChangeAction::kDataChanged;
  const VolumePtr volume = volume_.lock();
  if (!is_change || volume == nullptr || !volume->media.Has(Feature::kHardLinks)) return;
  if (nodes.FindNode(change.path) != 0) return;
  Start(FollowFile(shared_from_this(), volume, change), std::make_shared<BlockingCall<int>>());
}

bool KernelMount::IsForgetting() {
  return notices_->IsSending();
}

void KernelMount::ForgetStatus(uint64_t node) {
  constexpr off_t kNoData = -1;  // with data, the kernel could wait for a request of ours
  fuse_lowlevel_notify_inval_inode(session_, node, kNoData, 0);
}

KernelFile* KernelMount::Keep(std::shared_ptr<OpenHandle> handle) {
  std::list<KernelFile> kept(1);
  KernelFile& file = kept.front();
  file.handle = std::move(handle);
  file.handle->is_kept = true;
  file.place = kept.begin();
  std::lock_guard lock(mutex_);
  files_.splice(files_.end(), kept);
  return &file;
}

std::shared_ptr<OpenHandle> KernelMount::TakeBack(KernelFile* file) {
  std::list<KernelFile> taken;  // freed without the lock
  {
    std::lock_guard lock(mutex_);
    taken.splice(taken.end(), files_, file->place);
  }
  return std::move(file->handle);
}

void KernelMount::Detach() {
  if (!is_detached_.exchange(true)) folder_.Unmount();
}

// What is out of sight no path leads to. The kernel writes a file's pages before it forgets them, and waits for that.
void KernelMount::WriteBackUnseen() {
  for (const uint64_t node : nodes.All())
    if (!nodes.FindFiles(node).empty()) fuse_lowlevel_notify_inval_inode(session_, node, 0, 0);
}

// The kernel hands over what it keeps of mapped files, but waits for no answer. So everything that was on its way has to
// be served: a question behind it is answered last, unless the kernel held some of it back.
void KernelMount::WriteBack() {
  constexpr int kMostRounds = 1000;  // some program may never stop
  const int root = is_detached_ ? -1 : folder_.Open();
  if (root < 0) return WriteBackUnseen();
  const int folder = openat(root, ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  close(root);
  if (folder < 0) return;
  syncfs(folder);
  uint64_t begun = 0;
  for (int i = 0; i < kMostRounds && (i == 0 || begun != writes_begun_); ++i) {
    begun = writes_begun_;
    struct statvfs unused;
    fstatvfs(folder, &unused);
    while (writes_open_ > 0) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  close(folder);
}

// A notice on its way may wait for a request that no worker answers any more, and keep the device open. Not every machine
// lets the guard cut that off.
void KernelMount::AnswerTheRest() {
  while (!notices_->HasStopped()) {
    if (fuse_session_receive_buf(session_, &received.buffer) > 0)
      Serve();
    else
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
}

void KernelMount::End() {
  has_ended_ = true;
  notices_->Cancel();
  Detach();
  std::shared_ptr<Volume> volume = volume_.lock();
  if (volume != nullptr) volume->channel->RemoveSource(*this);
  folder_.guard().CutOff();
  AnswerTheRest();
  fuse_session_exit(session_);  // or it tells the application's terminal of each worker that still reads
  // Late answers still go to the session's descriptor, which must not become another file's. ThreadSanitizer's own dup3 crashes beside
  // them.
  const int nowhere = open("/dev/null", O_RDWR | O_CLOEXEC);
  syscall(SYS_dup3, nowhere, fuse_session_fd(session_), O_CLOEXEC);
  close(nowhere);
  if (volume != nullptr) volume->RemoveWatcher(watcher_);
  notices_->Stop();
}

RequestSource::Came KernelMount::Receive() {
  int result;
  while ((result = fuse_session_receive_buf(session_, &received.buffer)) == -ENOMEM || result == -EINTR)
    if (result == -ENOMEM) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  if (result > 0) return Came::kRequest;
  if (result == -EAGAIN) return Came::kNothing;
  if (has_ended_ || has_gone_.exchange(true)) return Came::kEnd;
  if (!is_detached_) unmounted_();
  if (std::shared_ptr<Volume> volume = volume_.lock()) volume->CountMounts();
  // A notice on its way may be looking into this folder, where the volume may be mounted again: no worker can wait for it.
  if (!RunOnThreadOfItsOwn([mount = shared_from_this()] { mount->End(); })) End();
  return Came::kEnd;
}

void KernelMount::Serve() {
  fuse_session_process_buf(session_, &received.buffer);
}

int KernelMount::descriptor() const {
  return fuse_session_fd(session_);
}

}  // namespace tarn::platform::driver
