// A medium while it is in its storage: the channel to the library that serves it, and what programs have open on it.
// file_calls.h says what can be done with it.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "platform/driver/channel/request_channel.h"
#include "platform/driver/tasks/buffer.h"
#include "platform/driver/volume/media.h"
#include "platform/driver/volume/name_gate.h"
#include "platform/driver/volume/open_files.h"
#include "platform/driver/volume/process_rules.h"

namespace tarn::platform::driver {

struct ChangeAction {
  enum : uint32_t {
    kMask = 0xFFF,
    kAdded = 1,
    kRemoved = 2,
    kModified = 3,
    kDataChanged = 6,
    kRenamed = 7,
    kWritten = 0x100  // by a program; the library never says so. Owner and permissions are as before
  };
};

// What the library said about a path. Whoever keeps something about it learns that it is stale.
struct Change {
  uint32_t action = 0;
  std::u16string path;
  std::u16string new_path;  // of a renamed file
  uint64_t id = 0;          // of a changed file: others may know it by another name
};

class Mount {
 public:
  virtual ~Mount() = default;
  virtual const std::u16string& link() const = 0;
  virtual void Detach() = 0;         // out of sight; what is open goes on. Never waits for the volume
  virtual void WriteBack() = 0;      // what the kernel still keeps of changed files; waits for the workers
  virtual bool IsInUse() const = 0;  // false once nobody can use it any more
  virtual void Follow(const Change& change) = 0;  // of names and files, through another mount
  virtual void ForgetAll() = 0;                   // what the kernel keeps of names and files
  virtual bool HasForgotten() = 0;                // … and what it was told to; waits a little for that
  virtual void End() = 0;                         // nothing of it is served any more
};

class Volume : public std::enable_shared_from_this<Volume> {
 public:
  Volume(uint32_t storage, uint32_t sector_size, Media media);

  // From its end on nothing reaches the library any more, and every call answers kOperationAborted.
  void End();

  // A place where the kernel shows the volume; kept while programs use it, also when it has been taken away.
  void AddMount(std::shared_ptr<Mount> mount);
  void CountMounts();  // lets go of those that nobody uses any more
  std::shared_ptr<Mount> FindMount(std::u16string_view link);
  void WriteBack();  // see Mount; as long as a folder is being listed, the kernel may wait for that

  // Folders may have no end, and applications no haste: a listing stops between two names once its byte is set.
  class Listing {
   public:
    Listing(Volume& volume, std::atomic<uint8_t>& is_abandoned);
    ~Listing();
    Listing(const Listing&) = delete;
    Listing& operator=(const Listing&) = delete;

   private:
    Volume& volume_;
    std::atomic<uint8_t>& is_abandoned_;
  };
  bool HasListings();
  void EndListings();        // and all later ones
  void ForgetAll();          // see Mount
  void NoteOtherSpelling();  // a file was found by a name in another case than its own
  void TellOthers(const Mount& changed, const Change& change);
  void AwaitOthers(const Mount& changed);  // … until their kernels have heard it, or a little while

  const uint32_t storage;
  const uint32_t sector_size;
  const Media media;
  const std::shared_ptr<RequestChannel> channel;

  std::atomic<bool> is_mounted{false};     // the library has answered the first questions
  std::atomic<bool> is_dismounted{false};  // nothing new can be opened
  std::atomic<bool> had_mounts{false};

  // Before the volume is taken away programs may end what they are at: they close their files, while who opens another one waits
  // for what becomes of the volume.
  std::atomic<bool> holds_opens{false};
  std::atomic<int> opens_under_way{0};
  std::atomic<uint32_t> lock_retry_milliseconds{100};

  // Shown in several folders: the kernel can't know in one what happens in the other, and keeps nothing.
  std::atomic<bool> is_shared{false};

  // Whether the application finds names in any case. The kernel keeps none then.
  enum class NameCase { kUnknown, kCounts, kIgnored };
  std::atomic<NameCase> name_case{NameCase::kUnknown};
  std::atomic<bool> has_routed_files{false};  // it ever had one: see OpenHandle

  // What the kernel may keep, as the library has set it.
  std::atomic<uint32_t> cache_mode{0};            // 0: no data
  std::atomic<uint32_t> names_lifetime{600'000};  // milliseconds
  std::atomic<bool> keeps_names{true};
  std::atomic<bool> keeps_missing_names{true};

  // For how many milliseconds what the application has told of a file holds, unless it tells of a change.
  uint32_t TrustedFor() const { return keeps_names ? names_lifetime.load() : 0; }

  // Files may change behind the volume: at any time where the kernel may keep no names, or the application has told of such a
  // change. Another id under a name is another file then.
  bool ChangesUntold() const { return TrustedFor() == 0; }
  bool ChangesBehind() const { return ChangesUntold() || has_told_changes; }
  std::atomic<bool> has_told_changes{false};
  // Some applications make a file's id of its name: until a renamed one has kept its own, or where a file can have several names.
  std::atomic<bool> ids_outlast_names{media.Has(Feature::kHardLinks)};

  // Lives while an open file is replaced: that takes two steps, and its name is missing in between. Who lists a folder through
  // another mount just then has to look again.
  class Replacing {
   public:
    explicit Replacing(Volume& volume) : volume_(volume) { ++volume.replacing; }
    ~Replacing() {
      ++volume_.replaced;
      --volume_.replacing;
    }
    Replacing(const Replacing&) = delete;
    Replacing& operator=(const Replacing&) = delete;

   private:
    Volume& volume_;
  };
  std::atomic<uint32_t> replaced{0};
  std::atomic<int> replacing{0};

  OpenFiles files;
  NameGate gate;
  ProcessRules rules;

  // Counts what was made, moved or deleted at a path, so that an open notices when its look-up is out of date.
  uint32_t ChangesAt(std::u16string_view path) const;
  void CountChangeAt(std::u16string_view path) { ++changes_[PlaceOf(path)]; }
  void CountFolderMove() { ++folder_moves_; }

  // Who changes a file's owner or permissions begins by reading them, and nobody else may until he is done: neither in another
  // folder, nor by another name. An application may change other files until then.
  std::shared_ptr<Turn> StatusTurn(const OpenFile& file);

  // How the application spells a folder that was asked for in whatever case: one file has one path.
  bool FindSpelling(std::u16string_view folder, std::u16string* spelling);
  void LearnSpelling(std::u16string_view folder, std::u16string spelling);
  void ForgetSpellings(std::u16string_view folder);  // and of all below it

  // What open files had is asked for again from here on: who writes at an old end cuts off what was added behind the volume. The
  // result is all that has to be told.
  std::vector<Change> Doubt(const std::vector<Change>& changes);
  void Notify(const std::vector<Change>& changes);
  bool HasForgotten();  // see Mount
  using Watcher = std::function<void(const Change&)>;
  uint64_t AddWatcher(Watcher watcher);  // it must not wait for the volume
  void RemoveWatcher(uint64_t id);       // it may still be running

 private:
  static size_t PlaceOf(std::u16string_view path);

  static constexpr size_t kPlaces = 1024;
  std::array<std::atomic<uint32_t>, kPlaces> changes_{};
  std::atomic<uint32_t> folder_moves_{0};

  std::mutex mutex_;  // guards all below
  std::map<std::u16string, std::u16string, std::less<>> spellings_;
  bool has_folders_with_others_ = false;
  std::map<uint64_t, std::weak_ptr<Turn>> status_turns_;
  std::vector<std::shared_ptr<Mount>> mounts_;
  std::map<uint64_t, std::shared_ptr<Watcher>> watchers_;
  uint64_t last_watcher_ = 0;
  std::vector<std::atomic<uint8_t>*> listings_;
  bool ends_listings_ = false;
};

// The folder that holds a path, and the name in it. The root's folder is the root.
std::u16string_view FolderOf(std::u16string_view path);
std::u16string_view NameOf(std::u16string_view path);
std::u16string PathIn(std::u16string_view folder, std::u16string_view name);

}  // namespace tarn::platform::driver
