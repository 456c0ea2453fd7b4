#include "platform/driver/kernel/mount.h"

#include <dirent.h>
#include <fcntl.h>
#include <poll.h>
#include <sys/mount.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <fstream>
#include <thread>

#include "platform/driver/kernel/calls.h"
#include "platform/driver/kernel/helper.h"
#include "platform/driver/kernel/notices.h"
#include "platform/errors.h"
#include "platform/files/paths.h"

namespace tarn::platform::driver {

namespace {

int CheckFolder(const std::string& folder) {
  DIR* names = opendir(folder.c_str());
  if (names == nullptr) return ErrorFromErrno(errno);
  int count = 0;
  while (readdir(names) != nullptr) ++count;
  closedir(names);
  constexpr int kItselfAndParent = 2;
  return count > kItselfAndParent ? SystemError::kDirectoryNotEmpty : 0;
}

// Every user but the superuser needs the machine's permission to show others a file system of his own.
bool MayLetOthersIn() {
  if (geteuid() == 0) return true;
  std::ifstream settings("/etc/fuse.conf");
  for (std::string line; std::getline(settings, line);)
    if (line == "user_allow_other") return true;
  return false;
}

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

int KernelMount::Create(const std::shared_ptr<Volume>& volume, const std::u16string& link,
                        std::function<void()> unmounted) {
  std::string folder;
  if (int error = HostPath(link.c_str(), &folder)) return error;
  if (int error = CheckFolder(folder)) return error;
  auto mount = std::make_shared<KernelMount>(volume, link, std::move(unmounted));
  if (int error = mount->Attach(folder)) return error;
  mount->notices_ = std::make_shared<KernelNotices>(mount->session_, mount->nodes);
  mount->watcher_ =
      volume->AddWatcher([notices = mount->notices_](const Change& change) { notices->Add(change); });
  volume->AddMount(mount);
  volume->channel->AddSource(mount);
  return 0;
}

KernelMount::KernelMount(const std::shared_ptr<Volume>& volume, std::u16string link,
                         std::function<void()> unmounted)
    : volume_(volume),
      link_(std::move(link)),
      unmounted_(std::move(unmounted)),
      owner_(geteuid()),
      group_(getegid()) {}

int KernelMount::Attach(const std::string& folder) {
  std::string options = "default_permissions,fsname=tarnconnect,subtype=tarn";
  if (MayLetOthersIn()) options += ",allow_other";
  int device = -1;
  if (geteuid() != 0)
    if (int error = MountByHelper(folder, options, &device)) return error;
  char program[] = "tarn", marker[] = "-o";
  char* all[] = {program, marker, options.data()};
  fuse_args arguments = FUSE_ARGS_INIT(3, all);
  session_ = fuse_session_new(&arguments, &KernelOperations(), sizeof(fuse_lowlevel_ops), this);
  fuse_opt_free_args(&arguments);
  if (session_ == nullptr) {
    if (device >= 0) close(device);  // the mount is gone with it
    return SystemError::kNotSupported;
  }
  const std::string at = device < 0 ? folder : "/dev/fd/" + std::to_string(device);
  if (fuse_session_mount(session_, at.c_str()) != 0) {
    fuse_session_destroy(std::exchange(session_, nullptr));
    return SystemError::kAccessDenied;
  }
  folder_ = folder;
  return 0;
}

KernelMount::~KernelMount() {
  Detach();
  if (notices_ != nullptr) notices_->Stop();
  if (root_ >= 0) close(root_);
  if (session_ != nullptr) {
    // Frees the session's names, and unmounts the folder unless the device says that nothing is there: by now it could
    // be somebody else's.
    pollfd device = {fuse_session_fd(session_), 0, 0};
    if (poll(&device, 1, 0) == 1 && (device.revents & POLLERR)) fuse_session_unmount(session_);
    fuse_session_destroy(session_);
  }
  for (KernelFile* file : files_) delete file;
}

void KernelMount::Keep(KernelFile* file) {
  std::lock_guard lock(mutex_);
  files_.insert(file);
}

std::unique_ptr<KernelFile> KernelMount::TakeBack(KernelFile* file) {
  std::lock_guard lock(mutex_);
  files_.erase(file);
  return std::unique_ptr<KernelFile>(file);
}

void KernelMount::Detach() {
  if (folder_.empty() || is_detached_.exchange(true)) return;
  root_ = open(folder_.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC);
  // Lazily, so that it never waits for a program. Only the superuser may do it without help.
  if (umount2(folder_.c_str(), MNT_DETACH | UMOUNT_NOFOLLOW) == 0 || errno != EPERM) return;
  UnmountByHelper(folder_);
}

void KernelMount::End() {
  has_ended_ = true;
  Detach();
  std::shared_ptr<Volume> volume = volume_.lock();
  auto has_readers = [&] { return volume != nullptr && volume->channel->ReadersOf(*this) > 0; };
  // Each question wakes one of the workers that wait at the kernel; it then sees that the volume is gone. The last one
  // may find nobody to answer it, until the device is closed.
  std::thread waker([&] {
    struct statvfs unused;
    while (has_readers()) fstatvfs(root_, &unused);
  });
  while (has_readers()) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  // Late answers still go to the session's descriptor, which must not become another file's.
  int nowhere = open("/dev/fuse", O_RDWR | O_CLOEXEC);
  if (nowhere < 0) nowhere = open("/dev/null", O_RDWR | O_CLOEXEC);
  dup3(nowhere, fuse_session_fd(session_), O_CLOEXEC);
  close(nowhere);
  waker.join();
  if (volume != nullptr) volume->RemoveWatcher(watcher_);
  notices_->Stop();
  if (volume != nullptr) volume->channel->RemoveSource(*this);
}

bool KernelMount::Receive() {
  int result;
  do result = fuse_session_receive_buf(session_, &received.buffer);
  while (result == -EINTR || result == -EAGAIN);
  if (result <= 0 && !is_detached_) unmounted_();
  return result > 0;
}

void KernelMount::Serve() {
  fuse_session_process_buf(session_, &received.buffer);
}

int KernelMount::descriptor() const {
  return fuse_session_fd(session_);
}

}  // namespace tarn::platform::driver
