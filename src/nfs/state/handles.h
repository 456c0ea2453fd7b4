// The files that clients know, and the handles by which they name them. A handle holds the file's packed path, so that
// a server that starts anew finds the file again. Behind the path stands the file's identity, if the application tells any: after
// `mv a b`, a new "a" and a restart, the handle of the old one must not lead to the new one. A path that doesn't fit is replaced by
// sums of its names (name_sums.h), or by its digest where nothing tells whose it is, and no later run finds the file.
//
// A handle that is built here belongs to one file only: after `mv a b`, or `rm a`, a new "a" gets another one. What a
// client writes to the old file never lands in the new one.
//
// Several names of one file (hard links) have one handle, or clients would keep its contents once for each. The first name that
// was known answers; when it goes, the file lives on by the next. One that was moved beside the server is known by its identity
// when somebody finds it, and takes that name.
//
// Files are shared: one that is removed stays valid for whoever still holds it, and says that it is removed. Between the
// two it may be nameless: gone from its folder, but open, as a program's own file would be. One thread at a time.
#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <list>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "nfs/path_codec/path_codec.h"
#include "nfs/state/change_number.h"
#include "nfs/state/former_handles.h"
#include "nfs/state/moved_folders.h"
#include "nfs/state/name_sums.h"
#include "nfs/wire/args.h"
#include "nfs/wire/file_type.h"

namespace tarn::nfs {

// What tells a file from the next one of its name. File systems use their ids again; then the time tells.
struct FileIdentity {
  uint64_t id = 0;      // the application's; 0: it has none
  int64_t created = 0;  // milliseconds since 1970; 0: unknown
  bool operator==(const FileIdentity&) const = default;
};

struct NfsClient;
struct NfsFileHandle;
using FilePtr = std::shared_ptr<NfsFileHandle>;
using NfsNames = std::list<std::weak_ptr<NfsFileHandle>>;  // of one file

struct NfsFileHandle {
  FilePtr parent;  // null for the root
  std::string name;
  int32_t type = FileType::kUnknown;  // as it was created; what the mode says wins
  int64_t context = 0;                // the application's
  bool is_removed = false;
  bool is_nameless = false;                  // only its context leads to it; its path may be another's
  Verifier create_verifier{};                // of the exclusive OPEN that made it
  std::shared_ptr<const NfsClient> creator;  // … and its client: null for others

  // As last reported
  uint64_t file_id = 0;    // FileIdOf makes one
  bool was_asked = false;  // GetAttr has answered
  FileIdentity asked;      // what it said
  FileIdentity identity;   // the same, or what a listing said
  uint64_t fs_id_major = 0;
  uint64_t fs_id_minor = 0;
  int32_t mode = 0;
  std::string owner;
  std::string group;
  int32_t link_count = 1;  // at least
  bool has_names = true;   // the application counts some
  int64_t size = 0;
  int64_t access_time = 0;  // milliseconds since 1970
  int64_t modification_time = 0;
  int64_t creation_time = 0;
  ChangeNumber change;  // ChangeOf has that of all its names
  uint32_t failed_syncs = 0;

  std::string FullPath() const;
  int32_t Type() const;  // kUnknown until somebody says it
  bool IsAtOrBelow(const NfsFileHandle& directory) const;

 private:
  friend class NfsFileHandles;

  std::unordered_map<std::string, FilePtr> children_;
  std::vector<std::string>
      handles_;                 // the built one, and those of the application; the last one is the current
  bool was_given_out_ = false;  // the current one
  std::vector<std::string>
      given_out_;  // the built one with the identity, as clients have it; the first is the current
  std::vector<std::pair<NfsNames*, NfsNames::iterator>> places_;  // where it stands for each of them
  bool was_moved_ = false;                                        // since its handle was built
  uint64_t listed_id_ = 0;                                        // by which its other names find it
};

// Serves as the id of a file whose application has none.
uint64_t PathHash(std::string_view path);

class NfsFileHandles {
 public:
  static constexpr size_t kLongestHandle = 128;

  ~NfsFileHandles() { RemoveBelow(root_, nullptr); }

  // The first call makes the root, and says from where its run counts: handles of other runs must differ.
  void Start(uint64_t run);
  const FilePtr& Root() const { return root_; }
  void SetFileSystemId(uint64_t major, uint64_t minor) { fs_id_major_ = major, fs_id_minor_ = minor; }
  void SetLog(std::function<void(const std::string&)> log) { log_ = std::move(log); }

  FilePtr FindChildHandle(const FilePtr& parent, const std::string& name) const;
  FilePtr FindKnown(const std::string& path) const;  // null for one that was never asked for, or is forgotten
  FilePtr CreateFileHandle(const FilePtr& parent, const std::string& name, int32_t type);
  // What the application said of the file itself is forgotten: its id may be made of the path.
  void Move(const FilePtr& file, const FilePtr& parent, const std::string& name);
  void ForgetAskedBelow(const FilePtr& directory);
  // Takes the file out of the tree with all that lies below it, and adds each to `removed`. Their handles still lead to them
  // until they are forgotten.
  void Remove(const FilePtr& file, std::vector<FilePtr>* removed);
  // Unless it is gone, they may come to lead to it again.
  void ForgetHandles(const FilePtr& file, bool is_gone = true);
  // The name that answers for the file, which may be this one. Before clients have its handle that is sure only if the two have
  // one identity.
  FilePtr FirstName(const FilePtr& file) const;
  static bool IsGivenOut(const FilePtr& file) { return GivenOut(*file) != nullptr; }
  ChangeNumber& ChangeOf(const FilePtr& file) const;
  // A client has given the file another name, whose entry is new.
  void AddName(const FilePtr& file, const FilePtr& name);
  // The one by whose identity clients know the file, where it isn't known yet that this is another of its names; null: none.
  FilePtr FindAlike(const FilePtr& file) const;
  // The file has lost its name, and is found by that of `place`, which ends. Its handles lead to the file.
  void TakePlace(const FilePtr& file, const FilePtr& place);
  // Whether the file lives on by another name when this one goes.
  bool HasOtherName(const FilePtr& file) const { return OtherName(file) != nullptr; }
  // Adds those below a directory that do.
  void FindLinksBelow(const FilePtr& directory, std::vector<FilePtr>* links) const;

  // Files that are known for long, a few for each new one while there are more than `most`. Null when none is due. It comes
  // again after PutBack.
  FilePtr TakeOldest(size_t most);
  void PutBack(const FilePtr& file) { known_.push_back(file); }
  // Forgets a file that exists, if nobody uses it and a client's handle finds it again, as after a restart. If it has a time of
  // creation, that must not be the last change's.
  bool Forget(const FilePtr& file);

  // The file that has a handle, or had it before a rename or before the application set another. Where files have identities,
  // a path alone is nobody's handle.
  FilePtr FindFileHandle(const std::string& handle) const;
  FilePtr FindPacked(const std::string& packed) const;  // the first that had the path in this run
  FilePtr FindById(uint64_t id) const;                  // one whose handle clients have; null: none
  // Where a file may be that had the path when it was forgotten: there, or where its folders went.
  std::vector<std::string> PlacesSince(const std::string& path) const {
    return moved_folders_.PlacesSince(path);
  }
  // The file is in another folder than before, also for the next run.
  void NoteFolder(const FilePtr& file) {
    if (file->identity.id != 0) moved_folders_.NoteFile(file->identity.id, file->parent->FullPath());
  }
  std::vector<std::string> FoldersOf(uint64_t id) const { return moved_folders_.FoldersOf(id); }  // since
  // Before it is moved: the server may be killed in between. Null: nobody has asked for it yet.
  void NoteMove(const FilePtr& file, const std::string& from, const std::string& to);
  void KeepMoves(const std::string& file) { moved_folders_.Start(file); }  // for the next run
  // Whether it belonged to a file that is gone.
  bool IsFormer(const std::string& handle) const { return former_.Contains(handle); }
  // What is in a handle that this or an earlier run has built; for all others path and sums are empty.
  struct Unpacked {
    std::string path;
    std::vector<uint32_t> name_sums;  // in its place
    std::string packed;               // the path alone
    uint64_t id = 0;
    uint32_t created = 0;
  };
  Unpacked Unpack(const std::string& handle);
  // The name that a sum stands for in a folder, once the names there and at all places where it has been since are kept. Empty: none.
  bool HasNamesOf(const std::string& folder) const { return listed_.Has(folder); }
  bool MayListNames(const std::string& folder, uint64_t change, uint64_t now) {
    return listed_.MayRead(folder, change, now);
  }
  void KeepNamesOf(const std::string& folder, ListedNames::Names names) {
    listed_.Keep(folder, std::move(names));
  }
  void NoteName(const FilePtr& file) {  // which has come since
    listed_.Add(file->parent->FullPath(), file->name, file->identity.id);
  }
  std::string FindName(const std::string& folder, uint32_t sum) const;
  std::string FindNameById(const std::string& folder, uint64_t id) const {
    return listed_.FindById(folder, id);
  }
  static uint32_t ShortTime(int64_t created) { return static_cast<uint32_t>(created); }  // as handles have it

  const std::string& HandleOf(const FilePtr& file);
  // For a client, who may come back with it at any time.
  const std::string& GiveOutHandleOf(const FilePtr& file);
  // One of an earlier run, by which a client knows the file.
  void AddHandle(const FilePtr& file, const std::string& handle);
  void SetHandle(const FilePtr& file, const std::string& handle);
  uint64_t FileIdOf(const FilePtr& file);

 private:
  template <typename Use>
  static void ForEachFrom(const FilePtr& file, Use use);  // and all below it
  void BuildFileHandle(const FilePtr& file);
  std::string BuildWithIdentity(const FilePtr& file);
  struct Digest {
    std::string handle;
    uint64_t file_id = 0;
  };
  static Digest DigestOf(std::string path, const uint64_t* number);
  Digest NumberedDigest(const std::string& path);  // that nobody has or had
  bool IsTaken(const std::string& handle) const { return by_handle_.contains(handle) || IsFormer(handle); }
  // Adds it to one of the file's lists.
  void Register(const FilePtr& file, std::vector<std::string>* handles, std::string handle);
  // False when another file has it, too.
  bool Unregister(const FilePtr& file, const std::string& handle);
  bool IsFoundAgain(const FilePtr& file) const;
  static const std::string* GivenOut(const NfsFileHandle& file);  // as clients have it; null: none does
  FilePtr OtherName(const FilePtr& file) const;
  void SwapNames(const FilePtr& file, const FilePtr& other);
  void RemoveBelow(const FilePtr& file, std::vector<FilePtr>* removed);
  void Log(const std::string& text) const {
    if (log_) log_(text);
  }

  FilePtr root_;
  // Those with the same handle are names of one file: the first one answers.
  std::unordered_map<std::string, NfsNames> by_handle_;
  std::unordered_map<uint64_t, std::weak_ptr<NfsFileHandle>> by_id_;  // those with a handle that clients have
  FormerHandles former_;
  std::deque<std::weak_ptr<NfsFileHandle>> known_;
  size_t due_ = 0;  // of them, to be looked at
  MovedFolders moved_folders_;
  ListedNames listed_;
  NfsFhCodec codec_;
  uint64_t next_number_ = 0;
  uint64_t fs_id_major_ = 0;
  uint64_t fs_id_minor_ = 0;
  std::function<void(const std::string&)> log_;
};

}  // namespace tarn::nfs
