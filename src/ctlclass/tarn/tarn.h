// The object behind the functions TarnConnect_TARN_…: it passes the core's events on to the application.
#pragma once

#include "ctlclass/frame/exported_object.h"
#include "ctlclass/tarn/tarn_core.h"

namespace tarn {

inline event::OutText Out(TarnEventText* text) {
  return event::OutText(text->buffer, text->capacity, &text->length);
}
// For a name that would be another one when it was cut.
inline event::OutText OutWhole(TarnEventText* text) {
  return event::OutText(text->buffer, text->capacity, &text->length, true);
}

class Tarn final : public ExportedObject, private TarnEvents {
 public:
  explicit Tarn(const ObjectOptions& options);
  ~Tarn() override;

  TarnCore& Core() override { return core_; }

 private:
  void RaiseError(int32_t code, const char* text) override { FireError(code, text); }

  void FireError(int32_t code, const char* description) override;
  void FireMount(int32_t* result_code) override;
  void FireUnmount(int32_t* result_code) override;
  void FireEjected(int32_t* result_code) override;
  void FireWorkerThreadCreation(int32_t* result_code) override;
  void FireWorkerThreadTermination() override;
  void FirePlatformRequest(int32_t request, int32_t count, int64_t* values, int32_t* lengths) override;

  void FireGetVolumeSize(int64_t* total_sectors, int64_t* available_sectors, int32_t* result_code) override;
  void FireGetVolumeLabel(TarnEventText* label, int32_t* result_code) override;
  void FireGetVolumeId(int32_t* id, int32_t* result_code) override;
  void FireSetVolumeLabel(const char16_t* label, int32_t* result_code) override;
  void FireFlushFile(const TarnEventFile& file, int32_t* result_code) override;

  void FireCreateFile(TarnEventFile* file, Open* open, int32_t* result_code) override;
  void FireOpenFile(TarnEventFile* file, Open* open, int32_t* result_code) override;
  void FireCleanupFile(TarnEventFile* file, int32_t* result_code) override;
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
  void FireSetValidDataLength(TarnEventFile* file, int64_t length, int32_t* result_code) override;
  // security_events.cpp
  void FireGetFileSecurity(TarnEventFile* file, int32_t parts, void* buffer, int32_t size, int32_t* length,
                           int32_t* result_code) override;
  void FireSetFileSecurity(TarnEventFile* file, int32_t parts, const void* descriptor, int32_t length,
                           int32_t* result_code) override;
  void FireSetEa(TarnEventFile* file, const void* eas, int32_t length, int32_t* result_code) override;
  void FireQueryEa(TarnEventFile* file, const TarnEaQuery& query, int32_t* returned,
                   int32_t* result_code) override;
  void FireQueryQuotas(TarnQuotaQuery* query, int64_t* context, int32_t* result_code) override;
  void FireSetQuotas(std::span<const uint8_t> sid, const TarnQuota& quota, int32_t removes, int32_t* found,
                     int64_t* context, int32_t* result_code) override;
  void FireCloseQuotasEnumeration(int64_t context, int32_t* result_code) override;
  void FireSetDefaultQuotaInfo(const TarnDefaultQuota& quota, int32_t* result_code) override;
  void FireGetDefaultQuotaInfo(TarnDefaultQuota* quota, int32_t* result_code) override;

  void FireRenameOrMoveFile(TarnEventFile* file, const char16_t* new_name, bool replaces,
                            int32_t* result_code) override;
  void FireCanFileBeDeleted(TarnEventFile* file, int32_t* can_be_deleted, int32_t* result_code) override;
  void FireIsDirectoryEmpty(TarnEventFile* directory, int32_t* is_empty, int32_t* result_code) override;
  void FireEnumerateDirectory(TarnEventFile* directory, Enumeration* enumeration, Information* found,
                              int32_t* result_code) override;
  void FireCloseDirectoryEnumeration(TarnEventFile* directory, int64_t enumeration_context,
                                     int32_t* result_code) override;

  // feature_events.cpp
  void FireEnumerateNamedStreams(TarnEventFile* file, Stream* stream, int64_t* context,
                                 int32_t* result_code) override;
  void FireCloseNamedStreamsEnumeration(TarnEventFile* file, int64_t context, int32_t* result_code) override;
  void FireEnumerateHardLinks(TarnEventFile* file, Link* link, int64_t* context,
                              int32_t* result_code) override;
  void FireCloseHardLinksEnumeration(TarnEventFile* file, int64_t context, int32_t* result_code) override;
  void FireCreateHardLink(TarnEventFile* file, const char16_t* link_name, int32_t* result_code) override;
  void FireGetFileNameByFileId(int64_t file_id, TarnEventText* path, int32_t* result_code) override;
  void FireLockFile(TarnEventFile* file, const Lock& lock, int32_t* result_code) override;
  void FireUnlockFile(TarnEventFile* file, const Lock& lock, int32_t* result_code) override;
  void FireFsctl(const TarnEventFile& file, Control* control, int32_t* result_code) override;
  void FireIoctl(const char16_t* name, Control* control, int32_t* result_code) override;
  void FireSetObjectId(void* id, void* extended, int32_t* result_code) override;
  void FireGetObjectId(void* id, void* extended, int32_t* result_code) override;
  void FireDeleteObjectId(int32_t* result_code) override;
  void FireGetReparsePoint(TarnEventFile* file, void* buffer, int32_t* length, int32_t* result_code) override;
  void FireSetReparsePoint(TarnEventFile* file, int64_t tag, const void* data, int32_t length,
                           int32_t* result_code) override;
  void FireDeleteReparsePoint(TarnEventFile* file, const void* data, int32_t length,
                              int32_t* result_code) override;
  void FireOffloadReadFile(TarnEventFile* file, Offload* offload, int32_t* result_code) override;
  void FireOffloadWriteFile(TarnEventFile* file, Offload* offload, int32_t* result_code) override;
  void FireQueryAllocatedRanges(TarnEventFile* file, int64_t offset, int64_t length, Control* ranges,
                                int32_t* result_code) override;
  void FireQueryCompressionInfo(TarnEventFile* file, int64_t* information, int32_t* result_code) override;
  void FireZeroizeFileRange(TarnEventFile* file, int64_t offset, int64_t length,
                            int32_t* result_code) override;

  TarnCore core_{*this};
};

}  // namespace tarn
