// The object behind the functions TarnConnect_FUSE_…: it passes the operations' events on to the application.
#pragma once

#include "ctlclass/frame/exported_object.h"
#include "ctlclass/fuse/fuse_component.h"

namespace tarn {

// One object of the application's interface. Events enter through FuseEvents, which is a private
// base so that outsiders cannot raise them on this object; core_ can, because it is given the
// reference from inside. Being final matters to the destructor: no derived part can be gone
// already when closing raises its last events.
class FUSE final : public ExportedObject, private FuseEvents {
 public:
  explicit FUSE(const ObjectOptions& options);
  ~FUSE() override;

  // The reference is to a member and holds only as long as this object.
  FuseComponent& Core() override { return core_; }

 private:
  // Joins the two sources of errors: what the base reports takes the same path as the component's
  // own FireError.
  void RaiseError(int32_t code, const char* text) override { FireError(code, text); }

  // Private here, yet callable by whoever holds a FuseEvents reference, since access is checked
  // against the type of the reference.
  void FireInit(int32_t* result) override;
  void FireDestroy() override;
  void FireError(int32_t code, const char* description) override;
  void FirePlatformRequest(int32_t request, int32_t count, int64_t* values, int32_t* lengths) override;

  void FireAccess(Path path, int32_t mask, int32_t* result) override;
  void FireChmod(Path path, int32_t mode, int32_t* result) override;
  void FireChown(Path path, int32_t user, int32_t group, int32_t* result) override;
  void FireGetAttr(Path path, FuseStat* stat, int32_t* result) override;
  void FireMkDir(Path path, int32_t mode, int32_t* result) override;
  void FireReadDir(Path path, int64_t filler_info, int32_t* result) override;
  void FireRename(Path old_path, Path new_path, int32_t flags, int32_t* result) override;
  void FireRmDir(Path path, int32_t* result) override;
  void FireStatFS(Path path, FuseVolumeSize* size, int32_t* result) override;
  void FireUnlink(Path path, int32_t* result) override;
  void FireUTime(Path path, int64_t access_time, int64_t modification_time, int32_t* result) override;

  void FireCreate(Path path, int32_t mode, FuseFile* file, int32_t* result) override;
  void FireOpen(Path path, FuseFile* file, int32_t* result) override;
  // Unlike Create and Open, this takes the record as const: nothing the application answers may
  // change it.
  void FireRelease(Path path, const FuseFile& file, int32_t* result) override;
  void FireFlush(Path path, int64_t file_handle, int32_t* result) override;
  void FireFSync(Path path, int64_t file_handle, int32_t data_sync, int32_t* result) override;
  void FireRead(Path path, int64_t file_handle, void* buffer, int64_t size, int64_t offset,
                int32_t* result) override;
  void FireWrite(Path path, int64_t file_handle, const void* buffer, int64_t size, int64_t offset,
                 int32_t* result) override;
  void FireTruncate(Path path, int64_t file_handle, int64_t size, int32_t* result) override;
  void FireFAllocate(Path path, int64_t file_handle, int32_t mode, int64_t offset, int64_t length,
                     int32_t* result) override;
  void FireLock(Path path, int64_t file_handle, const FuseLock& lock, int32_t* result) override;
  void FireCopyFileRange(Path path_in, int64_t handle_in, int64_t offset_in, Path path_out,
                         int64_t handle_out, int64_t offset_out, int64_t size, int32_t flags,
                         int32_t* result) override;

  // Constructed after both bases, so the FuseEvents it refers to already exists, and destroyed
  // before them. The constructor's body is the first place where it can be used.
  FuseComponent core_{*this};
};

}  // namespace tarn
