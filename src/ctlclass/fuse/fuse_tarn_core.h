// The virtual volume's core for FUSE-style file systems: what TARN's core asks its application is answered here with
// FuseOperations. A file's context is its FuseFile, a listing's context its FuseListing.
#pragma once

#include <mutex>
#include <string>

#include "ctlclass/fuse/fuse_operations.h"
#include "ctlclass/tarn/tarn_core.h"
#include "netlib/base/function_ref.h"

namespace tarn {

// Connects TARN's core with an application that thinks in FUSE terms: the core calls the private
// overrides, which work through FuseOperations and report system errors in `result_code`. What
// belongs to an open file or a listing travels through the core as an address in its context, so
// the closing requests have to come for it to be freed. The volume label is the one thing that the
// class keeps itself, behind a mutex. TarnEvents has to stay the first base, because the
// constructor hands it to TarnCore.
class FuseTarnCore final : private TarnEvents, public TarnCore {
 public:
  // Keeps a reference to `operations`, which has to outlive the core.
  explicit FuseTarnCore(FuseOperations& operations);

  // Returns a copy, which stays valid when the label changes later.
  std::u16string VolumeLabel() const;
  void ChangeVolumeLabel(std::u16string label);  // at any time

  // The component has no method that would serve requests on the owner's thread.
  int SetAllInMainThread(bool on) override;

 private:
  void FireMount(int32_t* result_code) override;
  void FireUnmount(int32_t* result_code) override;
  void FireGetVolumeSize(int64_t* total_sectors, int64_t* available_sectors, int32_t* result_code) override;
  void FireGetVolumeLabel(TarnEventText* label, int32_t* result_code) override;
  void FireGetVolumeId(int32_t* id, int32_t* result_code) override;
  void FireSetVolumeLabel(const char16_t* label, int32_t* result_code) override;
  void FireFlushFile(const TarnEventFile& file, int32_t* result_code) override;

  // On success the context holds a new FuseFile with an open count of 1; on failure it isn't
  // touched.
  void FireCreateFile(TarnEventFile* file, Open* open, int32_t* result_code) override;
  void FireOpenFile(TarnEventFile* file, Open* open, int32_t* result_code) override;
  // Reopens a file with more access under the same FuseFile, without another count. Folders, and
  // files without a context, are left alone.
  void FireOpenForMore(TarnEventFile* file, Open* open, int32_t* result_code) override;
  void FireCloseFile(TarnEventFile* file, int32_t pending_deletion, int32_t* result_code) override;
  void FireDeleteFile(TarnEventFile* file, int32_t* result_code) override;
  void FireReadFile(TarnEventFile* file, int64_t position, void* buffer, int64_t bytes_to_read,
                    int64_t* bytes_read, int32_t* result_code) override;
  void FireWriteFile(TarnEventFile* file, int64_t position, const void* data, int64_t bytes_to_write,
                     int64_t* bytes_written, int32_t* result_code) override;
  void FireGetFileInfo(const char16_t* name, int32_t requested_info, Information* information,
                       int32_t* result_code) override;
  void FireSetFileAttributes(TarnEventFile* file, const Times& times, int64_t attributes,
                             int32_t update_origin, int32_t* result_code) override;
  void FireSetAllocationSize(TarnEventFile* file, int64_t size, int32_t* result_code) override;
  void FireSetFileSize(TarnEventFile* file, int64_t size, int32_t* result_code) override;
  void FireRenameOrMoveFile(TarnEventFile* file, const char16_t* new_name, bool replaces,
                            int32_t* result_code) override;
  void FireCanFileBeDeleted(TarnEventFile* file, int32_t* can_be_deleted, int32_t* result_code) override;
  void FireIsDirectoryEmpty(TarnEventFile* directory, int32_t* is_empty, int32_t* result_code) override;
  // Gives one entry per call and keeps its place in the enumeration's context.
  void FireEnumerateDirectory(TarnEventFile* directory, Enumeration* enumeration, Information* found,
                              int32_t* result_code) override;
  // Frees the listing; the context must not be used afterwards.
  void FireCloseDirectoryEnumeration(TarnEventFile* directory, int64_t enumeration_context,
                                     int32_t* result_code) override;

  void FireGetFileSecurity(TarnEventFile* file, int32_t parts, void* buffer, int32_t size, int32_t* length,
                           int32_t* result_code) override;
  void FireSetFileSecurity(TarnEventFile* file, int32_t parts, const void* descriptor, int32_t length,
                           int32_t* result_code) override;

  void FireLockFile(TarnEventFile* file, const Lock& lock, int32_t* result_code) override;
  void FireUnlockFile(TarnEventFile* file, const Lock& lock, int32_t* result_code) override;

  // There are no operations for these; what nobody does must not seem done.
  void FireFsctl(const TarnEventFile& file, Control* control, int32_t* result_code) override;
  void FireIoctl(const char16_t* name, Control* control, int32_t* result_code) override;
  void FireZeroizeFileRange(TarnEventFile* file, int64_t offset, int64_t length,
                            int32_t* result_code) override;

  // For a file that was just made and still belongs to the application's user. An error makes
  // FireCreateFile remove it again.
  int GiveTo(const char16_t* name, const platform::FileOwner& owner);
  int LockRange(const TarnEventFile& file, int32_t type, int32_t command, const Lock& lock);

  FuseOperations& operations_;
  mutable std::mutex label_mutex_;  // guards volume_label_
  std::u16string volume_label_;
};

}  // namespace tarn
