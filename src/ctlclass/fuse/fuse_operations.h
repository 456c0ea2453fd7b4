// The operations of a FUSE-style file system; each asks the application by raising its event.
//
// Results are 0, a negative errno, or the code with which a handler failed its event. A failure becomes the component's
// last error for the calling thread. Several threads may call at once; the caller keeps changes of one FuseFile apart.
#pragma once

#include <string>

#include "ctlclass/fuse/fuse_events.h"
#include "netlib/base/component/component_base.h"
#include "netlib/base/function_ref.h"

namespace tarn {

class FuseOperations {
 public:
  FuseOperations(ComponentBase& component, FuseEvents& events) : component_(component), events_(events) {}

  FuseEvents& Events() { return events_; }

  // The volume
  int Init();
  void Destroy();
  int StatFS(FuseVolumeSize* size);

  // Names
  int Access(const std::u16string& path, int32_t mask);
  int Chmod(const std::u16string& path, int32_t mode);
  int Chown(const std::u16string& path, int32_t user, int32_t group);
  // A file belongs to this process, with the usual permissions, unless the application says otherwise.
  int GetAttr(const std::u16string& path, FuseStat* stat);
  int MkDir(const std::u16string& path, int32_t mode);
  int ReadDir(const std::u16string& path, int64_t filler_info);
  int Rename(const std::u16string& old_path, const std::u16string& new_path, bool replaces);
  int RmDir(const std::u16string& path);
  int Unlink(const std::u16string& path);
  int UTime(const std::u16string& path, int64_t access_time, int64_t modification_time);  // 0: unchanged

  // Open files
  int Create(const std::u16string& path, int32_t mode, FuseFile* file);
  int Open(const std::u16string& path, FuseFile* file);
  int Flush(const std::u16string& path, const FuseFile& file);
  int Release(const std::u16string& path, const FuseFile& file);
  int FSync(const std::u16string& path, const FuseFile* file);
  int Read(const std::u16string& path, const FuseFile* file, void* buffer, int64_t size, int64_t offset,
           int64_t* read);
  int Write(const std::u16string& path, const FuseFile* file, const void* buffer, int64_t size,
            int64_t offset, int64_t* written);
  int Truncate(const std::u16string& path, const FuseFile* file, int64_t size);  // one that is not open too
  int FAllocate(const std::u16string& path, const FuseFile* file, int64_t size);
  int Lock(const std::u16string& path, const FuseFile* file, const FuseLock& lock);

 private:
  int Raise(FunctionRef<void(int32_t* result)> fire);
  int Transfer(FunctionRef<void(int32_t* result)> fire, int64_t* moved);
  int Finish(int result);

  ComponentBase& component_;
  FuseEvents& events_;
};

}  // namespace tarn
