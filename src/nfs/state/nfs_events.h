// What the NFS server asks of the application, one operation for each event. Without an application nothing happens:
// what comes back stays as the server set it.
//
// Texts are UTF-8. A question about a file answers with the status of the operation, 0 for success; one that the
// application failed to answer is never a success.
#pragma once

#include <cstdint>
#include <string>

#include "netlib/base/bytes/byte_view.h"

namespace tarn {

// Whom a question is about: the client's connection, the full path, and the value that the application keeps with the
// file. Open, Close, CreateLink and ReadDir may change that.
struct NfsSubject {
  int32_t connection_id = 0;
  std::string path;
  int64_t context = 0;
};

struct NfsFileInfo {
  int64_t file_id = 0;
  int32_t mode = 0;
  std::string user;
  std::string group;
  int32_t link_count = 0;
  int64_t size = 0;
  int64_t access_time = 0;  // all times in 100 nanoseconds since 1601
  int64_t modification_time = 0;
  int64_t creation_time = 0;
  std::string handle;  // in hexadecimal; another text becomes the file's handle as it is
};

struct NfsReadBuffer {
  uint8_t* bytes = nullptr;
  int32_t size = 0;
  int32_t count = 0;  // in it afterwards
  int64_t offset = 0;
  bool eof = false;
};

class NfsEvents {
 public:
  using Text = const std::string&;

  // The server
  virtual void FireConnected(int32_t /*connection_id*/, int32_t /*code*/, const char* /*description*/) {}
  virtual void FireConnectionRequest(const char* /*address*/, int32_t /*port*/, bool* /*accept*/) {}
  virtual void FireDisconnected(int32_t /*connection_id*/, int32_t /*code*/, const char* /*description*/) {}
  virtual void FireError(int32_t /*connection_id*/, int32_t /*code*/, const char* /*description*/) {}
  virtual void FireLog(int32_t /*connection_id*/, int32_t /*level*/, Text /*message*/) {}
  virtual void FirePlatformRequest(int32_t /*request*/, int32_t /*count*/, int64_t* /*values*/,
                                   int32_t* /*lengths*/) {}

  // Names
  virtual uint32_t FireLookup(int32_t /*connection_id*/, Text /*name*/, Text /*path*/) { return 0; }
  virtual uint32_t FireMkDir(const NfsSubject&) { return 0; }
  virtual uint32_t FireCreateLink(NfsSubject&, Text /*name*/, Text /*target*/, bool /*is_hard*/) { return 0; }
  virtual uint32_t FireReadLink(const NfsSubject&, NfsReadBuffer*) { return 0; }
  virtual uint32_t FireRename(int32_t /*connection_id*/, Text /*old_path*/, Text /*new_path*/) { return 0; }
  virtual uint32_t FireRmDir(const NfsSubject&) { return 0; }
  virtual uint32_t FireUnlink(const NfsSubject&) { return 0; }
  virtual uint32_t FireReadDir(NfsSubject&, int64_t /*cookie*/) { return 0; }

  // Attributes
  virtual uint32_t FireAccess(const NfsSubject&, uint32_t* /*access*/, uint32_t* /*supported*/) { return 0; }
  virtual uint32_t FireGetAttr(const NfsSubject&, NfsFileInfo*) { return 0; }
  virtual uint32_t FireChmod(const NfsSubject&, int32_t /*mode*/) { return 0; }
  virtual uint32_t FireChown(const NfsSubject&, Text /*user*/, Text /*group*/) { return 0; }
  virtual uint32_t FireTruncate(const NfsSubject&, int64_t /*size*/) { return 0; }
  virtual uint32_t FireUTime(const NfsSubject&, int64_t /*access_time*/, int64_t /*modification_time*/) {
    return 0;
  }

  // Open files
  virtual uint32_t FireOpen(NfsSubject&, uint32_t /*share_access*/, uint32_t /*share_deny*/,
                            uint32_t /*type*/) {
    return 0;
  }
  virtual uint32_t FireClose(NfsSubject&) { return 0; }
  virtual uint32_t FireRead(const NfsSubject&, NfsReadBuffer*) { return 0; }
  virtual uint32_t FireWrite(const NfsSubject&, int64_t /*offset*/, ByteView /*data*/, int32_t* /*count*/,
                             int32_t* /*stable*/) {
    return 0;
  }
  virtual uint32_t FireCommit(const NfsSubject&, int64_t /*offset*/, int32_t /*count*/) { return 0; }
  virtual uint32_t FireLock(const NfsSubject&, uint32_t /*type*/, int64_t* /*offset*/, int64_t* /*length*/,
                            bool /*test*/) {
    return 0;
  }
  virtual uint32_t FireUnlock(const NfsSubject&, uint32_t /*type*/, int64_t /*offset*/, int64_t /*length*/) {
    return 0;
  }

 protected:
  ~NfsEvents() = default;
};

}  // namespace tarn
