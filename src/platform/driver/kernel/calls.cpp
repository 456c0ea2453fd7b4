#include "platform/driver/kernel/calls.h"

#include <fcntl.h>
#include <sys/xattr.h>

#include <cerrno>

#include "platform/driver/kernel/session_device.h"
#include "platform/driver/kernel/tasks.h"
#include "platform/driver/tasks/programs.h"

namespace tarn::platform::driver {

namespace {

KernelFile& FileOf(const fuse_file_info* info) {
  return *reinterpret_cast<KernelFile*>(info->fh);
}

// The kernel tells of the first signal alone; a program that lives on wants its answer, but may be killed later.
void StopReading(fuse_req_t request, void* reading) try {
  const auto thread = static_cast<uint32_t>(fuse_req_ctx(request)->pid);
  Start(AwaitDeath(static_cast<FolderReading*>(reading)->shared_from_this(), thread),
        std::make_shared<BlockingCall<int>>());
} catch (const std::bad_alloc&) {  // it reads to the end
}

std::shared_ptr<FolderReading> ReadingOf(fuse_req_t request, const fuse_file_info* info) {
  const std::shared_ptr<FolderReading>& reading = FileOf(info).reading;
  reading->is_abandoned = 0;
  ++reading->steps;
  fuse_req_interrupt_func(request, &StopReading, reading.get());
  return reading;
}

template <typename Work, typename... Arguments>
void Run(fuse_req_t request, Work work, Arguments... arguments) {
  auto call = std::make_shared<KernelCall>(request);
  Start(work(call, std::move(arguments)...), call);
}

void Initialize(void*, fuse_conn_info* connection) {
  constexpr unsigned kLargestWrite = 1024 * 1024;
  constexpr unsigned kMostAhead = 10000;
  connection->max_write = kLargestWrite;
  connection->max_background = kMostAhead;  // else a dozen slow reads hold up those of all other files
  connection->want &=
      ~unsigned{FUSE_CAP_WRITEBACK_CACHE | FUSE_CAP_ATOMIC_O_TRUNC | FUSE_CAP_SPLICE_READ |
                FUSE_CAP_SPLICE_WRITE | FUSE_CAP_SPLICE_MOVE | FUSE_CAP_POSIX_LOCKS | FUSE_CAP_FLOCK_LOCKS};
  ServeFoldersInParallel();
}

// What has no call yet when memory runs out is answered here: no exception may get into the caller, which is C.
template <typename... Arguments>
using Entry = void (*)(fuse_req_t, Arguments...);
template <auto serve, typename... Arguments>
void Guarded(fuse_req_t request, Arguments... arguments) try {
  serve(request, arguments...);
} catch (const std::bad_alloc&) {
  fuse_reply_err(request, ENOMEM);
}

template <typename Serve>
class Operation {
 public:
  constexpr explicit Operation(Serve) {}
  template <typename... Arguments>
  operator Entry<Arguments...>() const {
    return &Guarded<Serve{}, Arguments...>;
  }
};

fuse_lowlevel_ops MakeOperations() {
  fuse_lowlevel_ops ops = {};
  ops.init = Initialize;
  ops.lookup = Operation([](fuse_req_t r, fuse_ino_t folder, const char* name) {
    Run(r, LookUpName, folder, std::string(name));
  });
  ops.forget = [](fuse_req_t r, fuse_ino_t node, uint64_t times) {
    static_cast<KernelMount*>(fuse_req_userdata(r))->nodes.Forget(node, times);
    fuse_reply_none(r);
  };
  ops.getattr = Operation([](fuse_req_t r, fuse_ino_t node, fuse_file_info*) { Run(r, ReplyStatus, node); });
  ops.setattr =
      Operation([](fuse_req_t r, fuse_ino_t node, struct stat* asked, int what, fuse_file_info* info) {
        Run(r, SetStatus, node, *asked, what, info ? FileOf(info).handle : nullptr);
      });
  ops.mknod = Operation([](fuse_req_t r, fuse_ino_t folder, const char* name, mode_t mode, dev_t device) {
    if (S_ISREG(mode))
      Run(r, CreateName, folder, std::string(name), mode, false, fuse_file_info{});
    else
      Run(r, CreateSpecialFile, folder, std::string(name), mode, device);
  });
  ops.mkdir = Operation([](fuse_req_t r, fuse_ino_t folder, const char* name, mode_t mode) {
    Run(r, CreateName, folder, std::string(name), mode | S_IFDIR, false, fuse_file_info{});
  });
  ops.create =
      Operation([](fuse_req_t r, fuse_ino_t folder, const char* name, mode_t mode, fuse_file_info* info) {
        Run(r, CreateName, folder, std::string(name), mode | S_IFREG, true, *info);
      });
  ops.unlink = Operation([](fuse_req_t r, fuse_ino_t folder, const char* name) {
    Run(r, RemoveName, folder, std::string(name), false);
  });
  ops.rmdir = Operation([](fuse_req_t r, fuse_ino_t folder, const char* name) {
    Run(r, RemoveName, folder, std::string(name), true);
  });
  ops.rename = Operation([](fuse_req_t r, fuse_ino_t folder, const char* name, fuse_ino_t new_folder,
                            const char* new_name, unsigned flags) {
    Run(r, RenameName, folder, std::string(name), new_folder, std::string(new_name), flags);
  });
  ops.link = Operation([](fuse_req_t r, fuse_ino_t node, fuse_ino_t folder, const char* name) {
    Run(r, LinkName, node, folder, std::string(name));
  });
  ops.symlink = Operation([](fuse_req_t r, const char* target, fuse_ino_t folder, const char* name) {
    Run(r, CreateSymbolicLink, std::string(target), folder, std::string(name));
  });
  ops.readlink = Operation([](fuse_req_t r, fuse_ino_t node) { Run(r, ReadSymbolicLink, node); });
  ops.fallocate =
      Operation([](fuse_req_t r, fuse_ino_t, int mode, off_t offset, off_t length, fuse_file_info* info) {
        Run(r, Allocate, FileOf(info).handle, mode, offset, length);
      });
  ops.lseek = Operation([](fuse_req_t r, fuse_ino_t, off_t offset, int whence, fuse_file_info* info) {
    Run(r, SeekData, FileOf(info).handle, offset, whence);
  });
  ops.ioctl = Operation([](fuse_req_t r, fuse_ino_t, unsigned code, void*, fuse_file_info* info, unsigned,
                           const void* input, size_t input_size, size_t answer_size) {
    Run(r, ControlFile, FileOf(info).handle, uint32_t{code},
        Buffer({static_cast<const uint8_t*>(input), input_size}), answer_size);
  });
  ops.getxattr = Operation([](fuse_req_t r, fuse_ino_t node, const char* name, size_t size) {
    Run(r, GetAttribute, node, std::string(name), size);
  });
  ops.listxattr =
      Operation([](fuse_req_t r, fuse_ino_t node, size_t size) { Run(r, ListAttributes, node, size); });
  ops.setxattr = Operation(
      [](fuse_req_t r, fuse_ino_t node, const char* name, const char* value, size_t size, int flags) {
        Run(r, SetAttribute, node, std::string(name), Buffer({reinterpret_cast<const uint8_t*>(value), size}),
            flags);
      });
  ops.removexattr = Operation([](fuse_req_t r, fuse_ino_t node, const char* name) {
    Run(r, SetAttribute, node, std::string(name), Buffer(), XATTR_REPLACE);
  });
  ops.open = Operation(
      [](fuse_req_t r, fuse_ino_t node, fuse_file_info* info) { Run(r, OpenNode, node, *info, false); });
  ops.opendir = Operation(
      [](fuse_req_t r, fuse_ino_t node, fuse_file_info* info) { Run(r, OpenNode, node, *info, true); });
  ops.read = Operation([](fuse_req_t r, fuse_ino_t node, size_t size, off_t offset, fuse_file_info* info) {
    Run(r, ReadFile, node, FileOf(info).handle, static_cast<uint32_t>(size), static_cast<uint64_t>(offset),
        info->flags);
  });
  ops.write = Operation(
      [](fuse_req_t r, fuse_ino_t node, const char* data, size_t size, off_t offset, fuse_file_info* info) {
        const bool is_page = info->writepage;
        Run(r, WriteFile, node, FileOf(info).handle, Buffer({reinterpret_cast<const uint8_t*>(data), size}),
            static_cast<uint64_t>(offset), is_page ? 0 : info->flags, is_page);
      });
  ops.readdir = Operation([](fuse_req_t r, fuse_ino_t, size_t size, off_t offset, fuse_file_info* info) {
    Run(r, ReadFolder, FileOf(info).handle, ReadingOf(r, info), size, offset);
  });
  ops.readdirplus =
      Operation([](fuse_req_t r, fuse_ino_t folder, size_t size, off_t offset, fuse_file_info* info) {
        Run(r, ReadFolderWithStatus, folder, FileOf(info).handle, ReadingOf(r, info), size, offset);
      });
  ops.release = ops.releasedir = Operation([](fuse_req_t r, fuse_ino_t, fuse_file_info* info) {
    Run(r, ReleaseFile, static_cast<KernelMount*>(fuse_req_userdata(r))->TakeBack(&FileOf(info)));
  });
  ops.fsync = ops.fsyncdir = Operation(
      [](fuse_req_t r, fuse_ino_t, int, fuse_file_info* info) { Run(r, SyncFile, FileOf(info).handle); });
  ops.statfs = Operation([](fuse_req_t r, fuse_ino_t) { Run(r, ReplyVolumeSize); });
  return ops;
}

}  // namespace

const fuse_lowlevel_ops& KernelOperations() {
  static const fuse_lowlevel_ops operations = MakeOperations();
  return operations;
}

}  // namespace tarn::platform::driver
