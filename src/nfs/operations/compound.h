// Answers the calls of one connection. A COMPOUND (RFC 7530, 1.4.1) is run operation by operation until one fails; each
// is a function in ops_*.cpp that gets its arguments, asks the application and appends its results to the reply.
//
//   ByteView reply = context.Answer(record, has_all);  // valid until the next call; empty when none is due
//
// One thread at a time. An event may do anything but let this connection's next call run before this one has ended.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "nfs/operations/credentials.h"
#include "nfs/state/service.h"
#include "nfs/wire/status.h"
#include "nfs/wire/xdr.h"

namespace tarn::nfs {

// An entry of a directory as the application tells it.
struct DirEntry {
  std::string name;
  int64_t cookie = 0;
  uint64_t file_id = 0;
  int32_t mode = 0;
  std::string user = {};
  std::string group = {};
  int32_t link_count = 0;
  int64_t size = 0;
  int64_t access_time = 0;  // in 100 nanoseconds since 1601
  int64_t modification_time = 0;
  int64_t creation_time = 0;
};

struct AddDirResult {
  enum : int32_t { kAdded = 0, kDirCountReached = 500, kMaxCountReached = 501 };
};

class Nfs4CompoundContext {
 public:
  Nfs4CompoundContext(NfsService& service, int32_t connection_id, uint32_t connection_uid, bool verbose);
  ~Nfs4CompoundContext();
  Nfs4CompoundContext(const Nfs4CompoundContext&) = delete;
  Nfs4CompoundContext& operator=(const Nfs4CompoundContext&) = delete;

  // Whether the client has repeated the call by a later connection, and has left this one.
  bool IsLate(const OwnedPtrList& record) const;
  ByteView Answer(const OwnedPtrList& record,
                  bool has_all_replies);  // whether the client has all earlier ones

  const NfsCredentials& Credentials() const { return credentials_; }
  std::string CurrentPath() const { return current ? current->FullPath() : std::string(); }

  // For the application, inside the event that lists a directory; false at any other time.
  bool AddDirEntry(const DirEntry& entry, int32_t* result);

  void Log(const std::string& text);
  void Log(const char* text, int64_t number) {
    if (verbose_) Log(text + std::to_string(number));
  }
  void LogSending(bool is_sent);  // with the sizes of the reply's head and its results

  // For the operations

  NfsService& service;
  XdrWriter reply;
  FilePtr current;  // both stay from one call to the next
  FilePtr saved;
  FilePtr just_asked;  // its attributes are those of this moment

  NfsEvents& Events() { return service.events; }
  int32_t ConnectionId() const { return connection_id_; }
  NfsSubject Subject(const FilePtr& file) const { return {connection_id_, file->FullPath(), file->context}; }

  // 0 when there is a current file that still exists.
  uint32_t CheckCurrent() const;
  // The connection now belongs to this client.
  void SetClient(const NfsState::ClientPtr& client);
  const NfsState::ClientPtr& Client() const { return client_; }  // null at first
  // The client's, by whichever of its connections it asks. Their connection may end inside an event.
  std::shared_ptr<NfsLocks> Locks() const;
  // Whether the client's locks stand here, to which it may come back by another connection: then this object has to stay when
  // its own one ends. `End` says that it does.
  bool HasLocks() const;
  void End();
  void LeaveClient();  // its next lock stands elsewhere
  // Whether an operation may go on with this id; a client is known by it. `access` says what happens to the data, as with OPEN.
  uint32_t UseStateId(const StateId& state, uint32_t access = 0);
  // For what concerns an open file: a client may have looked it up by a name that is new to the server.
  void FindOpened();

  // Asks the application for the name, and finds the file that is known by it. The result is not 0 for a name that is
  // refused without a question; else `found` is the application's answer.
  uint32_t FindChild(const FilePtr& directory, const std::string& name, uint32_t* found, FilePtr* child);
  // The same for a file that has to exist, and becomes known.
  uint32_t LookupChild(const FilePtr& directory, const std::string& name, FilePtr* child);
  // The file that its handle leads to: for one of several names (hard links) that is the first that was known. What clients do
  // with the file stands there.
  FilePtr AsClientsKnow(const FilePtr& file);
  // The same for one that was moved beside the server: it is the file that clients know by its former name, and may have open.
  FilePtr AsMoved(FilePtr file);
  FilePtr AddChild(const FilePtr& directory, const std::string& name, int32_t type);
  // Null when the handle leads nowhere.
  FilePtr RecoverFileHandle(const std::string& handle);

  // Asks the application once when nobody has said yet what kind of file it is.
  uint32_t GetType(const FilePtr& file, int32_t* type);
  // Whether it has data of its own: a pipe would hang the server, and a device belongs to the machine.
  uint32_t CheckFile(const FilePtr& file, uint32_t for_others = Status::kSymbolicLink);
  uint32_t CheckDirectory(const FilePtr& file, uint32_t for_link = Status::kNotDirectory);

  // The directory that is being listed, right into the reply.
  struct Listing {
    FilePtr directory;  // null: none
    std::vector<uint32_t> mask;
    uint32_t dir_count = 0;
    uint32_t max_count = 0;
    size_t start = 0;  // in the reply
    uint32_t dir_used = 0;
    int entries = 0;
    int32_t refused = 0;                           // with what; then all others are too
    std::vector<FilePtr> alike = {};               // to files that are known by other names
    std::optional<ListedNames::Names> names = {};  // or only for these
  };
  Listing listing;

 private:
  // Null when it leads nowhere.
  FilePtr FindPath(const std::string& path);
  // The path that a long one's sums stand for; empty: none.
  std::string FindNames(const NfsFileHandles::Unpacked& handle);
  bool ListNames(const std::string& folder);  // and keeps them; false: there are no new ones
  // Whether `find` finds something by the names that are kept, or by new ones: a program may have changed them since.
  bool FindInList(const std::string& folder, const std::function<bool()>& find);
  // The file with the handle's id in the folder where it was, or to which a client has moved it.
  FilePtr FindRenamed(const NfsFileHandles::Unpacked& handle);
  FilePtr FindMeant(const NfsFileHandles::Unpacked& handle);
  // Whether the handle of an earlier run, or of a forgotten file, means this one.
  bool IsMeant(const FilePtr& file, const NfsFileHandles::Unpacked& handle);

  // Whether somebody's open forbids it to who comes without one.
  bool IsDenied(uint32_t access);

  ByteView AnswerOnce(const OwnedPtrList& record);
  bool IsSentAgain(const NfsAnswer& known) const;
  ByteView Run(const OwnedPtrList& record);
  ByteView Finish();
  void LogConsumed(size_t* bytes, const char* text);
  void RunCompound(const RpcCall& call, const RpcOutcome& outcome, XdrReader& in);
  // The status of the last operation that ran. When the reader has failed, its arguments weren't all there.
  uint32_t RunOperations(uint32_t count, XdrReader& in, uint32_t* results, uint32_t* last);
  uint32_t RunOperation(uint32_t number, XdrReader& in);
  int32_t PackEntry(const DirEntry& entry);

  const int32_t connection_id_;
  const std::shared_ptr<NfsLocks> locks_;
  const bool verbose_;
  bool is_done_once_ = false;  // the call
  bool has_written_ = false;
  std::string given_state_;  // the id of the open or lock that its answer gives
  bool is_begun_ = false;    // by another connection, in an event that lets this one run
  size_t header_size_ = 0;
  size_t last_consumed_ = 0;  // by the last operation's arguments, told when what came of it is
  size_t consumed_ = 0;       // by all
  NfsCredentials credentials_;
  NfsState::ClientPtr client_;
};

}  // namespace tarn::nfs
