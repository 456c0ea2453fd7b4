// A folder of the machine as the application's side of an NFS server: each event becomes the system call of its name.
// Whoever the server lets in may do what this program may.
#pragma once

#include <tarnconnect.h>

#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "../memory_drive/event.h"
#include "../shared/beneath.h"
#include "disks.h"

class ServedTree {
 public:
  explicit ServedTree(const char* root) : files_(root) {}
  ~ServedTree();
  bool IsThere() const { return files_.IsOpen(); }
  void SetServer(void* server) { server_ = server; }

  void Handle(int32_t event_id, Event event);

 private:
  // What all opens of a file share. Its address is the file's context.
  struct OpenFile {
    Descriptor file;
    int opens = 0;
    std::map<int64_t, Descriptor> locks;  // by connection: what one has locked keeps out all others
  };
  // One page of a folder's names, and the rest for the next pages.
  struct Listing {
    std::string path;
    timespec changed = {};
    struct Name {
      int64_t cookie;
      std::string name;
      mode_t type;  // 0 where the disk doesn't tell it
      auto operator<=>(const Name&) const = default;
    };
    std::vector<Name> names;  // by their cookies
  };

  // Each returns 0, an errno or an NFS status.
  int Answer(int32_t event_id, Event& event);
  int KeepNames(int32_t event_id, const Event& event);
  int Open(Event& event);
  int Close(Event& event);
  int Read(Event& event, int file);
  int Write(Event& event, int file);
  int Truncate(int file, int64_t size);
  // What belongs to the file, not to its data.
  template <typename Use>
  int Change(const Event& event, Use use);
  int ChangeMode(const Event& event);
  int ChangeOwner(const Event& event);
  int MayRun(Event& event);
  int ChangeTimes(const Event& event);
  int GetAttr(Event& event);
  int ReadDir(Event& event);
  int ReadLink(Event& event);
  int Rename(const Event& event);
  int CreateLink(Event& event);
  int Lock(Event& event);
  int Unlock(Event& event);
  int ListNames(const std::string& path, const Descriptor& folder);
  int AddEntry(int64_t connection, const std::string& name, int64_t cookie, int64_t id,
               const struct statx& status);
  int64_t IdOf(int folder, const char* name, const struct statx& status);
  void EndLocks(int64_t connection);

  // With the descriptor of the event's open file, or of one opened for this alone.
  template <typename Use>
  int WithFile(const Event& event, int context, int flags, Use use);
  int OpenOrMake(const std::string& path, bool writes, bool makes, Descriptor* file);
  int MakeWritable(OpenFile& open);
  int OpenAtOnce(const std::string& path, const Descriptor& file, int flags, Descriptor* opened);
  bool IsMeant(const std::string& path, const Descriptor& file);
  void NoteAsked(const std::string& path, int error, int64_t id);
  void ForgetAsked(const std::string& path);
  Place FindIn(const std::string& path);  // ESTALE where the folder isn't the one that is meant

  Beneath files_;
  Disks disks_{files_.Root()};
  void* server_ = nullptr;
  std::set<OpenFile*> open_files_;
  // What the last GetAttrs told of files by their paths. Events that use one, or change names in it, come right after that.
  struct Asked {
    std::string path;
    int64_t id;  // 0: there was none
  };
  std::deque<Asked> asked_;
  std::string missing_;  // the path that the last Lookup was about, if nothing is there
  Listing listing_;
};
