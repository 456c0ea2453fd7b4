// The files of a volume that programs have open. The library keeps one record for each open path, so there is one
// OpenFile for each as well, made before the first open is sent and kept while anybody uses it.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/driver/tasks/call.h"
#include "platform/driver/tasks/turn.h"
#include "platform/files/files.h"
#include "platform/system/security.h"

namespace tarn::platform::driver {

struct FileAttributeBit {
  enum : uint32_t { kReadOnly = 0x1, kDirectory = 0x10, kNormal = 0x80, kReparsePoint = 0x400 };
};

// Laid out as the library fills it.
struct FileInformation {
  uint64_t creation_time = 0;
  uint64_t last_access_time = 0;
  uint64_t last_write_time = 0;
  uint64_t change_time = 0;
  uint64_t size = 0;
  uint64_t allocation_size = 0;
  uint64_t id = 0;
  uint32_t attributes = 0;
  uint32_t links = 0;
  uint32_t reparse_tag = 0;
  uint32_t ea_size = 0;

  bool IsDirectory() const { return (attributes & FileAttributeBit::kDirectory) != 0; }
};
static_assert(sizeof(FileInformation) == 72);

struct Access {
  enum : uint32_t {
    kReadData = 0x1,
    kWriteData = 0x2,
    kAppendData = 0x4,
    kDelete = 0x10000,
    kRead = 0x120089,
    kWrite = 0x120116,
    kReadWrite = kRead | kWrite,
  };
};

struct ShareMode {
  enum : uint32_t { kRead = 1, kWrite = 2, kDelete = 4, kAll = 7 };
};

class Mount;
class Volume;
struct OpenHandle;

struct OpenFile {
  explicit OpenFile(std::u16string its_path) : path(std::move(its_path)) {}

  Turn turn;  // requests that change what the file is run alone

  // Changed only by who has the turn alone.
  std::u16string path;
  uint64_t hidden_id = 0;   // under which OpenFiles counts the path as a hidden name
  uint64_t counted_id = 0;  // … and the file
  uint64_t record = 0;      // the library's; 0 until the first open has succeeded
  std::atomic<uint32_t> attributes{0};

  // The same for all names of a file, as far as the application tells it. Set by OpenFiles.
  std::atomic<uint64_t> id{0};
  std::atomic<uint64_t> size{0};
  std::atomic<bool> has_new_size{false};     // since it was opened
  std::atomic<bool> is_stale{false};         // size and attributes have to be asked for again
  std::atomic<bool> has_other_names{false};  // under which it may change: the same, always
  std::atomic<uint64_t> node{0};             // the kernel's, by which programs have it open: see KernelNodes
  std::atomic<bool> has_mapping{false};      // through which a program has changed it
  std::atomic<bool> may_be_closed{false};    // by the application: its id may be another file's by now
  std::atomic<bool> is_confirmed{false};     // the application has opened the one with this id
  std::atomic<bool> is_deleted{false};       // the last close deletes it
  std::atomic<int> delete_error{0};          // of that

  bool is_set_aside = false;  // another file may have its name: see SetAside()

  std::mutex mutex;  // guards all below
  std::vector<OpenHandle*> handles;
  FileInformation last;  // as it was told while the file had its name
  std::optional<FileOwner> last_owner;

  void Keep(const FileInformation& information, const std::optional<FileOwner>& owner);
  FileInformation Last();
  void NoteWrite();  // nobody may tell its time later
  // Whether what was found under its name is another file, or nothing. Only an application that gives ids tells.
  bool IsAnother(int error, uint64_t found_id) const;
  bool IsDirectory() const { return (attributes & FileAttributeBit::kDirectory) != 0; }
  size_t HandleCount();
  // Whether nobody has it open but the driver itself, for a moment and not to write.
  bool IsOpenInPassing();
  bool HasOtherWriters(const OpenHandle& handle);  // programs
  // Whether what others have open allows another one like this.
  bool AllowsSharing(uint32_t access, uint32_t share);
};

struct ByteRange {
  int64_t offset = 0;
  int64_t length = 0;
};

struct OpenHandle : std::enable_shared_from_this<OpenHandle> {
  std::shared_ptr<Volume> volume;
  std::shared_ptr<OpenFile> file;
  std::u16string opened_path;  // the file's, at the time
  uint64_t record = 0;         // the library's; 0 when it leaves the file to a real one
  uint32_t access = 0;
  uint32_t share = 0;
  Originator originator;
  bool deletes_on_close = false;
  bool has_made_file = false;
  std::atomic<bool> is_kept{false};          // by a program, until that closes it
  std::atomic<bool> only_reads{false};       // … whatever it was opened for
  std::atomic<bool> is_direct{false};        // the system keeps nothing of what a program does by it
  std::atomic<const Mount*> mount{nullptr};  // where it does, once that is decided
  std::atomic<bool> is_closed{true};         // also before it is open
  bool was_closed_early = false;
  Turn listing;  // one directory request at a time

  // A real file that serves reads and writes in place of the library.
  std::shared_ptr<File> routed_file;

  std::mutex mutex;  // guards locks
  std::vector<ByteRange> locks;
};

class OpenFiles {
 public:
  std::shared_ptr<OpenFile> Find(const std::u16string& path);  // null when it isn't in use
  std::shared_ptr<OpenFile> FindOrAdd(const std::u16string& path);
  // How who has the file open spells its path. Two mounts of a volume may have met it by names in different case.
  std::u16string SpellAsOpened(std::u16string path, uint64_t id);
  void SetId(OpenFile& file, uint64_t id);
  std::vector<std::shared_ptr<OpenFile>> AllOf(uint64_t id);    // open by whatever name
  bool IsAt(const OpenFile& file, const std::u16string& path);  // false once the path means another one
  void Rename(OpenFile& file, std::u16string path, std::u16string same_path);  // takes no memory
  void Forget(OpenFile& file);                                                 // nobody has it open any more

  std::vector<std::shared_ptr<OpenFile>> All();                                 // those with open handles
  std::vector<std::shared_ptr<OpenFile>> AllBelow(std::u16string_view folder);  // … or opens under way
  std::u16string PathOf(const OpenFile& file);  // for those who don't have its turn
  uint32_t HiddenNamesOf(uint64_t id);          // see hidden_names.h: programs have deleted them

  // Names that look hidden, but were given by programs. Folders don't count: those may move.
  void Give(std::u16string_view name);
  void TakeBack(std::u16string_view name);
  bool IsGiven(std::u16string_view name);

 private:
  using Counts = std::map<uint64_t, uint32_t>;
  static void Count(Counts& counts, uint64_t* counted_id, uint64_t id);  // 0: no longer
  void CountHiddenName(OpenFile& file, bool has_name);

  std::mutex mutex_;  // guards all below, and the paths in files_
  Counts hidden_names_, files_by_id_;
  std::multiset<std::u16string, std::less<>> given_names_;
  // In order: a folder's stand together, behind it.
  std::map<std::u16string, std::weak_ptr<OpenFile>, std::less<>> files_;
};

// Whether a path is another one or lies below it.
bool IsAtOrBelow(std::u16string_view path, std::u16string_view folder);

}  // namespace tarn::platform::driver
