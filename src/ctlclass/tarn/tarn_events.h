// What the virtual volume's core asks of the application, one operation for each event. TARN passes them on as they are;
// FUSE answers them with operations of its own. Without an application nothing happens: what comes back stays as the
// caller set it.
//
// Pointers to numbers are answers, and start with what the application sees. `result_code` is a platform error. A
// handler may throw what tarnconnect.h says.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "platform/errors.h"
#include "platform/system/security.h"
#include "tarnapi/file_information.h"

namespace tarn {

struct TarnEaQuery;
struct TarnQuota;
struct TarnDefaultQuota;
struct TarnQuotaQuery;

// The file and the handle that an event is about, with the application's own values for them.
struct TarnEventFile {
  const char16_t* name = u"";
  int64_t file_ref = 0;
  int64_t handle_ref = 0;
  int64_t file_context = 0;
  int64_t handle_context = 0;
};

// A text that the application writes into the core's buffer.
struct TarnEventText {
  char16_t* buffer = nullptr;
  int32_t capacity = 0;
  int32_t length = 0;
};

class TarnEvents {
 public:
  struct Open {
    int32_t desired_access;
    int32_t attributes;
    int32_t share_mode;
    int32_t create_disposition;
    int32_t effective_access;
    int32_t open_flags = 0;
    std::optional<platform::FileOwner> owner = {};  // of a new file
  };
  struct Times {
    int64_t creation = 0;
    int64_t last_access = 0;
    int64_t last_write = 0;
    int64_t change = 0;
  };
  struct Information {
    int32_t exists = 0;
    Times times;
    int64_t size = 0;
    int64_t allocation_size = 0;
    int64_t file_id = 0;
    int64_t attributes = 0;
    int64_t reparse_tag = 0;
    int32_t hard_link_count = 1;
    int32_t ea_size = 0;
    TarnEventText short_name;
    TarnEventText name;  // the real one, or the found one
    std::optional<platform::FileOwner> owner;
  };
  struct Enumeration {
    const char16_t* mask = u"";
    int32_t on_disk_only = 0;
    int32_t restart = 0;
    int32_t requested_info = 0;
    int64_t context = 0;
  };

  struct Stream {
    int32_t found = 0;
    TarnEventText name;
    int64_t size = 0;
    int64_t allocation_size = 0;
  };
  struct Link {
    int32_t found = 0;
    TarnEventText name;
    int64_t parent_id = 0;
  };
  struct Lock {
    int64_t offset = -1;  // with the length: everything
    int64_t length = -1;
    int32_t key = 0;
    int32_t is_exclusive = 0;
    int32_t fails_immediately = 0;
  };
  struct Control {
    int32_t code = 0;
    const void* input = nullptr;
    int32_t input_length = 0;
    void* output = nullptr;
    int32_t output_length = 0;
    int32_t bytes_returned = 0;
  };
  struct Offload {  // a copy that the application makes itself, by a token for its source
    int64_t file_offset = 0;
    int64_t copy_length = 0;
    int64_t transfer_offset = 0;
    int64_t transfer_length = 0;  // the answer
    int32_t time_to_live = 0;
    int32_t token_type = 0;
    void* token_id = nullptr;
    int64_t token_id_capacity = 0;
    int32_t token_id_length = 0;
    int32_t flags = 0;
  };

  // The component
  virtual void FireError(int32_t /*code*/, const char* /*description*/) {}
  virtual void FireMount(int32_t* /*result_code*/) {}
  virtual void FireUnmount(int32_t* /*result_code*/) {}
  virtual void FireEjected(int32_t* /*result_code*/) {}
  virtual void FireWorkerThreadCreation(int32_t* /*result_code*/) {}
  virtual void FireWorkerThreadTermination() {}
  virtual void FirePlatformRequest(int32_t /*request*/, int32_t /*count*/, int64_t* /*values*/,
                                   int32_t* /*lengths*/) {}

  // The volume
  virtual void FireGetVolumeSize(int64_t* /*total_sectors*/, int64_t* /*available_sectors*/,
                                 int32_t* /*result_code*/) {}
  virtual void FireGetVolumeLabel(TarnEventText* /*label*/, int32_t* /*result_code*/) {}
  virtual void FireGetVolumeId(int32_t* /*id*/, int32_t* /*result_code*/) {}
  virtual void FireSetVolumeLabel(const char16_t* /*label*/, int32_t* /*result_code*/) {}
  virtual void FireFlushFile(const TarnEventFile& /*file*/, int32_t* /*result_code*/) {}

  virtual void FireQueryQuotas(TarnQuotaQuery* /*query*/, int64_t* /*context*/, int32_t* /*result_code*/) {}
  virtual void FireSetQuotas(std::span<const uint8_t> /*sid*/, const TarnQuota& /*quota*/,
                             int32_t /*removes*/, int32_t* /*found*/, int64_t* /*context*/,
                             int32_t* /*result_code*/) {}
  virtual void FireCloseQuotasEnumeration(int64_t /*context*/, int32_t* /*result_code*/) {}
  virtual void FireSetDefaultQuotaInfo(const TarnDefaultQuota& /*quota*/, int32_t* /*result_code*/) {}
  virtual void FireGetDefaultQuotaInfo(TarnDefaultQuota* /*quota*/, int32_t* /*result_code*/) {}

  // Files
  virtual void FireCreateFile(TarnEventFile* /*file*/, Open* /*open*/, int32_t* /*result_code*/) {}
  virtual void FireOpenFile(TarnEventFile* /*file*/, Open* /*open*/, int32_t* /*result_code*/) {}
  // The file is open already, but only to read, as the application has refused more; now somebody wants to write. For who can open it
  // anew behind the same context; others go on refusing.
  virtual void FireOpenForMore(TarnEventFile* /*file*/, Open* /*open*/, int32_t* result_code) {
    *result_code = platform::SystemError::kAccessDenied;
  }
  virtual void FireCleanupFile(TarnEventFile* /*file*/, int32_t* /*result_code*/) {}
  virtual void FireCloseFile(TarnEventFile* /*file*/, int32_t /*pending_deletion*/,
                             int32_t* /*result_code*/) {}
  virtual void FireDeleteFile(TarnEventFile* /*file*/, int32_t* /*result_code*/) {}
  virtual void FireReadFile(TarnEventFile* /*file*/, int64_t /*position*/, void* /*buffer*/,
                            int64_t /*bytes_to_read*/, int64_t* /*bytes_read*/, int32_t* /*result_code*/) {}
  virtual void FireWriteFile(TarnEventFile* /*file*/, int64_t /*position*/, const void* /*data*/,
                             int64_t /*bytes_to_write*/, int64_t* /*bytes_written*/,
                             int32_t* /*result_code*/) {}
  virtual void FireGetFileInfo(const char16_t* /*name*/, int32_t /*requested_info*/,
                               Information* /*information*/, int32_t* /*result_code*/) {}
  virtual void FireSetFileAttributes(TarnEventFile* /*file*/, const Times& /*times*/, int64_t /*attributes*/,
                                     int32_t /*update_origin*/, int32_t* /*result_code*/) {}
  virtual void FireSetAllocationSize(TarnEventFile* /*file*/, int64_t /*size*/, int32_t* /*result_code*/) {}
  virtual void FireSetFileSize(TarnEventFile* /*file*/, int64_t /*size*/, int32_t* /*result_code*/) {}
  virtual void FireSetValidDataLength(TarnEventFile* /*file*/, int64_t /*length*/, int32_t* /*result_code*/) {
  }
  virtual void FireGetFileSecurity(TarnEventFile* /*file*/, int32_t /*parts*/, void* /*buffer*/,
                                   int32_t /*size*/, int32_t* /*length*/, int32_t* /*result_code*/) {}
  virtual void FireSetFileSecurity(TarnEventFile* /*file*/, int32_t /*parts*/, const void* /*descriptor*/,
                                   int32_t /*length*/, int32_t* /*result_code*/) {}
  virtual void FireSetEa(TarnEventFile* /*file*/, const void* /*eas*/, int32_t /*length*/,
                         int32_t* /*result_code*/) {}
  virtual void FireQueryEa(TarnEventFile* /*file*/, const TarnEaQuery& /*query*/, int32_t* /*returned*/,
                           int32_t* /*result_code*/) {}
  virtual void FireRenameOrMoveFile(TarnEventFile* /*file*/, const char16_t* /*new_name*/, bool /*replaces*/,
                                    int32_t* /*result_code*/) {}
  virtual void FireCanFileBeDeleted(TarnEventFile* /*file*/, int32_t* /*can_be_deleted*/,
                                    int32_t* /*result_code*/) {}
  virtual void FireIsDirectoryEmpty(TarnEventFile* /*directory*/, int32_t* /*is_empty*/,
                                    int32_t* /*result_code*/) {}
  virtual void FireEnumerateDirectory(TarnEventFile* /*directory*/, Enumeration* /*enumeration*/,
                                      Information* /*found*/, int32_t* /*result_code*/) {}
  virtual void FireCloseDirectoryEnumeration(TarnEventFile* /*directory*/, int64_t /*enumeration_context*/,
                                             int32_t* /*result_code*/) {}

  // Features that a volume may leave out
  virtual void FireEnumerateNamedStreams(TarnEventFile* /*file*/, Stream* /*stream*/, int64_t* /*context*/,
                                         int32_t* /*result_code*/) {}
  virtual void FireCloseNamedStreamsEnumeration(TarnEventFile* /*file*/, int64_t /*context*/,
                                                int32_t* /*result_code*/) {}
  virtual void FireEnumerateHardLinks(TarnEventFile* /*file*/, Link* /*link*/, int64_t* /*context*/,
                                      int32_t* /*result_code*/) {}
  virtual void FireCloseHardLinksEnumeration(TarnEventFile* /*file*/, int64_t /*context*/,
                                             int32_t* /*result_code*/) {}
  virtual void FireCreateHardLink(TarnEventFile* /*file*/, const char16_t* /*link_name*/,
                                  int32_t* /*result_code*/) {}
  virtual void FireGetFileNameByFileId(int64_t /*file_id*/, TarnEventText* /*path*/,
                                       int32_t* /*result_code*/) {}
  virtual void FireLockFile(TarnEventFile* /*file*/, const Lock& /*lock*/, int32_t* /*result_code*/) {}
  virtual void FireUnlockFile(TarnEventFile* /*file*/, const Lock& /*lock*/, int32_t* /*result_code*/) {}
  virtual void FireFsctl(const TarnEventFile& /*file*/, Control* /*control*/, int32_t* /*result_code*/) {}
  virtual void FireIoctl(const char16_t* /*name*/, Control* /*control*/, int32_t* /*result_code*/) {}
  virtual void FireSetObjectId(void* /*id*/, void* /*extended*/, int32_t* /*result_code*/) {}
  virtual void FireGetObjectId(void* /*id*/, void* /*extended*/, int32_t* /*result_code*/) {}
  virtual void FireDeleteObjectId(int32_t* /*result_code*/) {}
  virtual void FireGetReparsePoint(TarnEventFile* /*file*/, void* /*buffer*/, int32_t* /*length*/,
                                   int32_t* /*result_code*/) {}
  virtual void FireSetReparsePoint(TarnEventFile* /*file*/, int64_t /*tag*/, const void* /*data*/,
                                   int32_t /*length*/, int32_t* /*result_code*/) {}
  virtual void FireDeleteReparsePoint(TarnEventFile* /*file*/, const void* /*data*/, int32_t /*length*/,
                                      int32_t* /*result_code*/) {}
  virtual void FireOffloadReadFile(TarnEventFile* /*file*/, Offload* /*offload*/, int32_t* /*result_code*/) {}
  virtual void FireOffloadWriteFile(TarnEventFile* /*file*/, Offload* /*offload*/, int32_t* /*result_code*/) {
  }
  virtual void FireQueryAllocatedRanges(TarnEventFile* /*file*/, int64_t /*offset*/, int64_t /*length*/,
                                        Control* /*ranges*/, int32_t* /*result_code*/) {}
  virtual void FireQueryCompressionInfo(TarnEventFile* /*file*/, int64_t* /*information*/,
                                        int32_t* /*result_code*/) {}
  virtual void FireZeroizeFileRange(TarnEventFile* /*file*/, int64_t /*offset*/, int64_t /*length*/,
                                    int32_t* /*result_code*/) {}

 protected:
  ~TarnEvents() = default;
};

}  // namespace tarn
