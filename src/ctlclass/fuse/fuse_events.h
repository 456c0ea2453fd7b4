// What the component with FUSE-style operations asks of the application, one operation for each event. Without an
// application nothing happens: what comes back stays as the caller set it.
//
// Paths have "/" between their parts. `result` is 0 or a negative errno; for reads and writes also the bytes moved.
#pragma once

#include "ctlclass/fuse/fuse_records.h"

namespace tarn {

class FuseEvents {
 public:
  using Path = const char16_t*;

  // The component
  virtual void FireInit(int32_t* /*result*/) {}
  virtual void FireDestroy() {}
  virtual void FireError(int32_t /*code*/, const char* /*description*/) {}
  virtual void FirePlatformRequest(int32_t /*request*/, int32_t /*count*/, int64_t* /*values*/,
                                   int32_t* /*lengths*/) {}

  // Names
  virtual void FireAccess(Path /*path*/, int32_t /*mask*/, int32_t* /*result*/) {}
  virtual void FireChmod(Path /*path*/, int32_t /*mode*/, int32_t* /*result*/) {}
  virtual void FireChown(Path /*path*/, int32_t /*user*/, int32_t /*group*/, int32_t* /*result*/) {}
  virtual void FireGetAttr(Path /*path*/, FuseStat* /*stat*/, int32_t* /*result*/) {}
  virtual void FireMkDir(Path /*path*/, int32_t /*mode*/, int32_t* /*result*/) {}
  virtual void FireReadDir(Path /*path*/, int64_t /*filler_info*/, int32_t* /*result*/) {}
  virtual void FireRename(Path /*old_path*/, Path /*new_path*/, int32_t /*flags*/, int32_t* /*result*/) {}
  virtual void FireRmDir(Path /*path*/, int32_t* /*result*/) {}
  virtual void FireStatFS(Path /*path*/, FuseVolumeSize* /*size*/, int32_t* /*result*/) {}
  virtual void FireUnlink(Path /*path*/, int32_t* /*result*/) {}
  // A time of 0 stays as it is.
  virtual void FireUTime(Path /*path*/, int64_t /*access_time*/, int64_t /*modification_time*/,
                         int32_t* /*result*/) {}

  // Open files. Without a record the file is not open.
  virtual void FireCreate(Path /*path*/, int32_t /*mode*/, FuseFile* /*file*/, int32_t* /*result*/) {}
  virtual void FireOpen(Path /*path*/, FuseFile* /*file*/, int32_t* /*result*/) {}
  virtual void FireRelease(Path /*path*/, const FuseFile& /*file*/, int32_t* /*result*/) {}
  virtual void FireFlush(Path /*path*/, int64_t /*file_handle*/, int32_t* /*result*/) {}
  virtual void FireFSync(Path /*path*/, int64_t /*file_handle*/, int32_t /*data_sync*/, int32_t* /*result*/) {
  }
  virtual void FireRead(Path /*path*/, int64_t /*file_handle*/, void* /*buffer*/, int64_t /*size*/,
                        int64_t /*offset*/, int32_t* /*result*/) {}
  virtual void FireWrite(Path /*path*/, int64_t /*file_handle*/, const void* /*buffer*/, int64_t /*size*/,
                         int64_t /*offset*/, int32_t* /*result*/) {}
  virtual void FireTruncate(Path /*path*/, int64_t /*file_handle*/, int64_t /*size*/, int32_t* /*result*/) {}
  virtual void FireFAllocate(Path /*path*/, int64_t /*file_handle*/, int32_t /*mode*/, int64_t /*offset*/,
                             int64_t /*length*/, int32_t* /*result*/) {}
  virtual void FireLock(Path /*path*/, int64_t /*file_handle*/, const FuseLock& /*lock*/,
                        int32_t* /*result*/) {}
  virtual void FireCopyFileRange(Path /*path_in*/, int64_t /*handle_in*/, int64_t /*offset_in*/,
                                 Path /*path_out*/, int64_t /*handle_out*/, int64_t /*offset_out*/,
                                 int64_t /*size*/, int32_t /*flags*/, int32_t* /*result*/) {}

 protected:
  ~FuseEvents() = default;
};

}  // namespace tarn
