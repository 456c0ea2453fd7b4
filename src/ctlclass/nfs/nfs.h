// The object behind the functions TarnConnect_NFS_…
#pragma once

#include "ctlclass/frame/exported_object.h"
#include "nfs/server.h"
#include "nfs/state/nfs_events.h"

namespace tarn {

class NFS final : public ExportedObject, private NfsEvents {
 public:
  explicit NFS(const ObjectOptions& options);

  NfsServer& Core() override { return core_; }

 private:
  using Subject = NfsSubject;

  void RaiseError(int32_t code, const char* text) override { FireError(0, code, text); }

  // Calls the application, whose handler may also throw; false when it failed or could not be called.
  template <typename... Parameters>
  bool Tell(const char* name, int32_t id, Parameters... parameters);

  // The same with one more parameter, the status that it answers. That is an error when the handler
  // failed, whatever it says, and when it could not be called: nobody may believe that something was done.
  template <typename... Parameters>
  uint32_t Ask(const char* name, int32_t id, Parameters... parameters);

  void FireConnected(int32_t connection_id, int32_t code, const char* description) override;
  void FireConnectionRequest(const char* address, int32_t port, bool* accept) override;
  void FireDisconnected(int32_t connection_id, int32_t code, const char* description) override;
  void FireError(int32_t connection_id, int32_t code, const char* description) override;
  void FireLog(int32_t connection_id, int32_t level, Text message) override;
  void FirePlatformRequest(int32_t request, int32_t count, int64_t* values, int32_t* lengths) override;

  uint32_t FireLookup(int32_t connection_id, Text name, Text path) override;
  uint32_t FireMkDir(const Subject& subject) override;
  uint32_t FireCreateLink(Subject& subject, Text name, Text target, bool is_hard) override;
  uint32_t FireReadLink(const Subject& subject, NfsReadBuffer* buffer) override;
  uint32_t FireRename(int32_t connection_id, Text old_path, Text new_path) override;
  uint32_t FireRmDir(const Subject& subject) override;
  uint32_t FireUnlink(const Subject& subject) override;
  uint32_t FireReadDir(Subject& subject, int64_t cookie) override;

  uint32_t FireAccess(const Subject& subject, uint32_t* access, uint32_t* supported) override;
  uint32_t FireGetAttr(const Subject& subject, NfsFileInfo* info) override;
  uint32_t FireChmod(const Subject& subject, int32_t mode) override;
  uint32_t FireChown(const Subject& subject, Text user, Text group) override;
  uint32_t FireTruncate(const Subject& subject, int64_t size) override;
  uint32_t FireUTime(const Subject& subject, int64_t access_time, int64_t modification_time) override;

  uint32_t FireOpen(Subject& subject, uint32_t share_access, uint32_t share_deny, uint32_t type) override;
  uint32_t FireClose(Subject& subject) override;
  uint32_t FireRead(const Subject& subject, NfsReadBuffer* buffer) override;
  uint32_t FireWrite(const Subject& subject, int64_t offset, ByteView data, int32_t* count,
                     int32_t* stable) override;
  uint32_t FireCommit(const Subject& subject, int64_t offset, int32_t count) override;
  uint32_t FireLock(const Subject& subject, uint32_t type, int64_t* offset, int64_t* length,
                    bool test) override;
  uint32_t FireUnlock(const Subject& subject, uint32_t type, int64_t offset, int64_t length) override;

  NfsServer core_{*this};
};

}  // namespace tarn
