// The core of the virtual volume: it answers the driver interface by raising events (TarnCallbacks on one side,
// TarnEvents on the other). The handlers stand in handlers/, one file for each family of requests.
//
// They run on the storage's worker threads, several at once. What they all do alike is HandleEvent's. The storage itself
// is TarnVolume's.
#pragma once

#include <initializer_list>

#include "ctlclass/tarn/open_objects.h"
#include "ctlclass/tarn/setting_sends.h"
#include "ctlclass/tarn/tarn_events.h"
#include "ctlclass/tarn/volume.h"
#include "netlib/base/component/component_base.h"
#include "netlib/base/function_ref.h"
#include "tarnapi/callbacks.h"

namespace tarn {

// Until when a setting may change.
enum class TarnGuard { kNone, kUntilStorage, kUntilMount };

class TarnCore : public ComponentBase, public TarnCallbacks {
 public:
  explicit TarnCore(TarnEvents& events);

  TarnEvents& Events() { return events_; }
  TarnSettings& Settings() { return settings_; }
  TarnVolume& Volume() { return volume_; }
  // Ends the storage. For the owner's destructor, while it can still answer events.
  void Close() { volume_.Close(); }

  int Config(ConfigSetting& setting, const char** result) override;
  int GetAllInMainThread() const override { return volume_.Owner().IsOn(); }
  int SetAllInMainThread(bool on) override;

  // While the volume is mounted the driver learns of it first; when it refuses, nothing changes.
  int ChangeSetting(TarnGuard guard, TarnSettingSend send, FunctionRef<void(TarnSettings&)> change);
  int CheckGuard(TarnGuard guard);
  int RefuseActive();    // kActiveConnections, with its text
  int RefuseInactive();  // DriverError::kStorageNotActive, with its text

  // Whether the calling thread runs one of this component's events. It must not wait for the storage then.
  bool IsInEvent() const;
  void RaiseEjected(int32_t* result, FunctionRef<bool()> is_destroyed);

  // Questions of the component's own, outside of any request.
  int CheckDirectory(const std::u16string& path);
  int ForEachEntry(const std::u16string& directory, const std::u16string& mask,
                   FunctionRef<int(const std::u16string& name)> take);

  // The path of the file whose event the calling thread runs; null outside of one.
  const char16_t* GetCurrentFileName() const;

  // TarnCallbacks, for the driver interface.
  int Mount() override;
  void Unmount() override;
  int WorkerThreadCreation() override;
  void WorkerThreadTermination() override;
  int GetVolumeSize(uint64_t* total_sectors, uint64_t* free_sectors) override;
  int GetVolumeLabel(std::u16string* label) override;
  int SetVolumeLabel(std::u16string_view label) override;
  int GetVolumeId(uint32_t* id) override;
  int FlushFile(TarnFileRecord* file) override;
  int CreateFile(TarnHandleRecord& handle, const TarnOpenRequest& request, uint32_t* open_flags) override;
  int OpenFile(TarnHandleRecord& handle, const TarnOpenRequest& request, uint32_t* open_flags) override;
  int CleanupFile(TarnHandleRecord& handle) override;
  int CloseFile(TarnHandleRecord& handle, bool delete_file) override;
  int ReadFile(TarnFileRecord& file, TarnHandleRecord* handle, uint64_t position, void* buffer,
               uint32_t count, uint64_t* read) override;
  int WriteFile(TarnFileRecord& file, TarnHandleRecord* handle, uint64_t position, const void* data,
                uint32_t count, uint64_t* written) override;
  int SetFileSize(TarnFileRecord& file, TarnHandleRecord* handle, const uint64_t* allocation_size,
                  const uint64_t* end_of_file) override;
  int SetValidDataLength(TarnFileRecord& file, TarnHandleRecord* handle, uint64_t length) override;
  int SetFileAttributes(TarnFileRecord& file, TarnHandleRecord* handle, const int64_t (&times)[4],
                        uint32_t attributes, uint32_t origin) override;
  int GetFileSecurity(TarnFileRecord& file, TarnHandleRecord* handle, uint32_t parts, void* buffer,
                      uint32_t size, uint32_t* length) override;
  int SetFileSecurity(TarnFileRecord& file, TarnHandleRecord* handle, uint32_t parts, const void* descriptor,
                      uint32_t length) override;
  int SetEa(TarnFileRecord& file, TarnHandleRecord* handle, const void* eas, uint32_t length) override;
  int QueryEa(TarnFileRecord& file, TarnHandleRecord* handle, const TarnEaQuery& query,
              uint32_t* returned) override;
  int QueryQuotas(TarnHandleRecord& handle, TarnQuotaQuery* query) override;
  int SetQuotas(TarnHandleRecord& handle, std::span<const uint8_t> sid, const TarnQuota& quota, bool removes,
                bool* found) override;
  int SetDefaultQuotaInfo(const TarnDefaultQuota& quota) override;
  int GetDefaultQuotaInfo(TarnDefaultQuota* quota) override;
  int GetFileInfo(std::u16string_view name, NameRequest* names, TarnFileInformation* information) override;
  int RenameOrMoveFile(TarnHandleRecord& handle, std::u16string_view new_name,
                       std::span<TarnFileRecord* const> below, bool replaces) override;
  bool ChangeName(TarnFileRecord& file, std::u16string_view new_name, bool is_after_rename) override;
  int CanFileBeDeleted(TarnHandleRecord& handle) override;
  int IsDirectoryEmpty(TarnHandleRecord& handle) override;
  int EnumerateDirectory(TarnHandleRecord& handle, DirectoryRequest* request) override;
  int EnumerateNamedStreams(TarnHandleRecord& handle, uint32_t room, TarnStream* stream) override;
  int EnumerateHardLinks(TarnHandleRecord& handle, std::vector<TarnHardLink>* links) override;
  int CreateHardLink(TarnHandleRecord& handle, std::u16string_view link_name) override;
  int GetFileNameByFileId(uint64_t file_id, std::u16string* path) override;
  int LockFile(TarnFileRecord& file, TarnHandleRecord* handle, const TarnLock& lock) override;
  int UnlockFile(TarnFileRecord& file, TarnHandleRecord* handle, const TarnLock& lock) override;
  int Fsctl(TarnFileRecord* file, TarnHandleRecord* handle, TarnControlCall* call) override;
  int Ioctl(const std::u16string& name, TarnControlCall* call) override;
  int SetObjectId(uint8_t* id, uint8_t* extended) override;
  int GetObjectId(uint8_t* id, uint8_t* extended) override;
  int GetReparsePoint(TarnFileRecord& file, TarnHandleRecord* handle, void* buffer,
                      uint32_t* length) override;
  int GetReparsePointByName(std::u16string_view name, void* buffer, uint32_t* length) override;
  int SetReparsePoint(TarnFileRecord& file, TarnHandleRecord* handle, uint32_t tag, const void* data,
                      uint32_t length) override;
  int DeleteReparsePoint(TarnFileRecord& file, TarnHandleRecord* handle, const void* data,
                         uint32_t length) override;
  int OffloadReadFile(TarnFileRecord& file, TarnHandleRecord* handle, TarnOffload* offload) override;
  int OffloadWriteFile(TarnFileRecord& file, TarnHandleRecord* handle, TarnOffload* offload) override;
  int QueryAllocatedRanges(TarnFileRecord& file, TarnHandleRecord* handle, int64_t offset, int64_t length,
                           TarnControlCall* ranges) override;
  int QueryCompressionInfo(TarnFileRecord& file, TarnHandleRecord* handle, uint64_t* information) override;
  int ZeroizeFileRange(TarnFileRecord& file, TarnHandleRecord* handle, int64_t offset,
                       int64_t length) override;

 protected:
  struct Outcome {
    int status;
    bool has_answers;  // no exception came: what the event answered counts
  };
  // Around every event: the thread's current file, its event error, what the handler threw, and which of the three says
  // how it ended. A failure becomes the thread's last error, unless it is one of two codes that only end a listing.
  Outcome HandleEvent(const TarnFile* file, FunctionRef<void(int32_t* result_code)> raise,
                      std::initializer_list<int> not_errors = {});

  // An event about an open file: its name and the application's values, which are stored back if the handler changed
  // them. The handle may be null.
  Outcome HandleFileEvent(TarnFile& file, TarnHandle* handle,
                          FunctionRef<void(TarnEventFile* file, int32_t* result_code)> raise,
                          std::initializer_list<int> not_errors = {});

  // What most requests on an open file come to: the event, and a look at the file when it is said to be gone.
  int RaiseOnFile(TarnFileRecord& file, TarnHandleRecord* handle, int no_open_handle,
                  FunctionRef<void(TarnEventFile* file, int32_t* result_code)> raise);

  // The length that a handler says it has written into a buffer of `size` bytes. When that is more than fits, the buffer
  // is full and success becomes kMoreData.
  int CutAnswer(int status, int32_t written, uint32_t size, uint32_t* returned);

  // What the driver may still do with a file: kFileInvalid, or `no_open_handle`, or 811 for a handle that a rename closed.
  static int CheckOpen(const TarnFile* file, const TarnHandle* handle, int no_open_handle);

  // The application said that the file is gone (kFileInvalid): look, and tell the driver what is true.
  void CheckStaleFile(const std::u16string& name);
  void NotifyDriver(uint32_t action, const std::u16string& name);  // behind the request's back

  const char16_t* EventName(const std::u16string& name) const {
    return settings_.omit_event_filenames ? u"" : name.c_str();
  }

 private:
  int RaiseOpen(void (TarnEvents::*fire)(TarnEventFile*, TarnEvents::Open*, int32_t*), TarnFile& file,
                TarnHandle& handle, uint32_t* open_flags);
  int RaiseClose(TarnFile& file, TarnHandle& handle, bool pending_deletion);
  int SupplyInformation(TarnFile& file, TarnHandle& handle);
  int CloseEnumeration(TarnFile& file, TarnHandle& handle);
  int RaiseOnQuotas(TarnHandleRecord& handle,
                    FunctionRef<void(int64_t* context, int32_t* result_code)> raise);
  int CloseQuotas(const TarnFile& file, TarnHandle& handle);
  void CloseStreams(TarnFile& file, TarnHandle& handle);
  bool FiresRanges() const { return settings_.capability_bit23 || settings_.capability_bit30; }
  void CloseForRename(TarnFile& file);
  void ReopenAfterRename(TarnFile& file);

  TarnEvents& events_;
  TarnSettings settings_;
  ThreadLocalMap<const TarnFile*> current_file_;
  std::atomic<uint64_t> object_id_{0};  // the volume's, until the application answers for itself
  std::atomic<uint64_t> extended_object_id_{0};
  TarnVolume volume_{*this};
};

// For the rows of the tables, which know only the base.
inline TarnCore& TarnCoreOf(ComponentBase& core) {
  return static_cast<TarnCore&>(core);
}

}  // namespace tarn
