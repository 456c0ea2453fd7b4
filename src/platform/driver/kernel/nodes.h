// The names that the kernel knows of a volume, by the numbers that it uses for them. A node keeps its number while the
// kernel remembers it, also when its file is renamed or deleted, and has it again when the kernel asks for the name once more.
// Any thread may call.
#pragma once

#include <sys/stat.h>

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "platform/driver/volume/open_files.h"
#include "platform/system/security.h"

namespace tarn::platform::driver {

class KernelNodes {
 public:
  static constexpr uint64_t kRoot = 1;

  struct Place {
    uint64_t folder;
    std::u16string name;
  };

  KernelNodes();

  // The node of a name that the kernel is about to be told; Forget() takes that back. All names of a file with several
  // are one node, found by the file's id: the kernel keeps data and size for each node. A node never changes its type, one
  // of the S_IF bits: the kernel wouldn't use it any more.
  // `told_id` is what the application tells of the file, also where that mustn't make it another one: only with the same id a forgotten
  // file gets its number back.
  // `compared` are the names in other case whose files aren't this one's. The result is 0 when the name is new, and another
  // such name has become known meanwhile: they may be one file's.
  uint64_t Remember(uint64_t folder, std::u16string_view name, uint64_t id, bool has_other_names,
                    uint32_t type = 0, uint64_t told_id = 0,
                    const std::vector<std::u16string>* compared = nullptr);
  // The same for a folder and those above it, whether or not the kernel knows them: what it knows may have moved there.
  uint64_t RememberFolder(std::u16string_view path);
  // Whether a file that was found where the node's own should be may be that: both have the same id, or one has none.
  bool MayBe(uint64_t node, uint64_t id);
  // Takes a name from its node when that isn't its file's any more: somebody has replaced it behind the kernel.
  void Correct(uint64_t folder, std::u16string_view name, uint64_t id);
  // An open file that has one name has moved there behind the kernel. Its node goes with it.
  void MoveAlong(const OpenFile& file, uint64_t folder, std::u16string_view name);
  // Takes a path where nothing is any more from a node whose file has other names. False if it was the last one.
  bool GiveUp(uint64_t node, std::u16string_view path);
  void Forget(uint64_t node, uint64_t times);
  bool IsRemembered(uint64_t folder, std::u16string_view name);

  bool FindPath(uint64_t node, std::u16string* path);  // false when its name is gone
  uint32_t renames() const { return renames_; }        // paths are as they were while it stays
  uint64_t FindNode(std::u16string_view path);         // 0 when the kernel doesn't know it
  uint64_t FindFile(uint64_t id);                      // … by any name
  // An application may give a deleted file's id to a new one while a program still has the old one in hand. To the system two files
  // with one number are one.
  bool SharesId(uint64_t node);
  bool IsFolder(uint64_t node);
  // Notes the id that the application has told of a folder at its path. If that may change behind the volume, another one than before
  // means that another folder has come there: who is in the old one must not change that, so the node leads nowhere from then on.
  bool LoseIfReplaced(uint64_t node, const std::u16string& path, uint64_t id, bool may_be_replaced);
  std::vector<uint64_t> FoldersIn(uint64_t node);  // at any depth
  std::vector<uint64_t> All();
  void Rename(uint64_t folder, std::u16string_view name, uint64_t new_folder, std::u16string_view new_name);
  void Remove(uint64_t folder, std::u16string_view name);  // takes no memory
  // Likewise, of something that isn't deleted, but has moved without the memory to note where to.
  void Lose(uint64_t folder, std::u16string_view name);

  // A name that leads to a file known by another one, as "MAKEFILE" may to "makefile": calls go by that. The kernel asks for it
  // each time before it uses it, so it is never out of date.
  void SetSpelling(uint64_t folder, std::u16string_view name, std::u16string_view known_name);
  bool FindSpelling(uint64_t folder, std::u16string_view name, std::u16string* known_name);
  // Whether the name may lead to a file that is known by another one.
  bool HasOtherNames(uint64_t folder, std::u16string_view name);
  // The other names there that differ in their case alone, as far as they are known; none when the name itself is.
  std::vector<std::u16string> FindInOtherCase(uint64_t folder, std::u16string_view name);

  // Names that the kernel keeps as missing. False when there are too many to know them all.
  bool RememberMissing(uint64_t folder, std::u16string_view name);
  std::vector<Place> TakeMissing();

  // What programs have open by a node: its file, once for each of its names. Without a name it leads there as long as they do.
  // False when they have it open by another node, as it was moved behind the kernel: what one keeps of it the other would overwrite.
  // Its name leads to that one then, and the kernel has to look again.
  [[nodiscard]] bool AddFile(uint64_t node, const std::shared_ptr<OpenFile>& file);
  std::vector<std::shared_ptr<OpenFile>> FindFiles(uint64_t node);

  // What a pipe, a socket or a device was like, or a deleted folder: programs have them open, or are in it, without the
  // volume's knowledge.
  void KeepStatus(uint64_t node, const struct stat& status);
  bool FindStatus(uint64_t node, struct stat* status);

  // The kernel takes a file's data for unchanged while its modification time is. Somebody may have changed it so fast that the time is
  // the same, or have set that, which the change time shows. Who opens the file tells both, and hears whether the kernel has to read
  // the data anew.
  void DoubtData(uint64_t node);
  bool IsDataDoubtful(uint64_t node, uint64_t write_time, uint64_t change_time);

  // Whom a node's file belonged to when that was last heard, unless it was too many milliseconds ago: somebody may have changed it
  // behind the volume. Who asks the application counts the changes before: what it says may be out of date by the time that
  // it is here.
  void SetOwner(uint64_t node, const std::optional<FileOwner>& owner);
  std::optional<FileOwner> FindOwner(uint64_t node, uint64_t trusted_for = UINT64_MAX);
  uint32_t OwnerChanges(uint64_t node);
  void LearnOwner(uint64_t node, const FileOwner& owner, uint32_t changes);

 private:
  // Places are found by what they are, without a copy of the name.
  struct PlaceView {
    uint64_t folder;
    std::u16string_view name;
    PlaceView(uint64_t its_folder, std::u16string_view its_name) : folder(its_folder), name(its_name) {}
    PlaceView(const Place& place) : folder(place.folder), name(place.name) {}
    bool operator==(const PlaceView&) const = default;
  };
  struct InAnyCase {
    PlaceView place;
  };
  struct PlaceHash {
    using is_transparent = void;
    size_t operator()(const PlaceView& place) const;  // the same in any case
    size_t operator()(const InAnyCase& any) const { return (*this)(any.place); }
  };
  struct SamePlace {
    using is_transparent = void;
    bool operator()(const PlaceView& a, const PlaceView& b) const { return a == b; }
    bool operator()(const InAnyCase& a, const PlaceView& b) const;
    bool operator()(const PlaceView& a, const InAnyCase& b) const { return (*this)(b, a); }
  };
  struct Node {
    std::vector<Place> places;  // empty once its names are gone
    uint64_t id = 0;
    bool shares_id = false;
    uint32_t type = 0;
    uint64_t times = 0;
    uint64_t children = 0;
    std::vector<std::weak_ptr<OpenFile>> files;
    bool has_doubtful_data = false;
    uint64_t write_time = 0, change_time = 0;  // when it was last opened
    std::optional<FileOwner> owner;
    uint32_t owner_changes = 0;
    uint64_t owner_heard_at = 0;  // by GetTickCount64()
    std::unique_ptr<struct stat> status;
    std::u16string told_path;  // of a folder, with its id there
    uint64_t told_id = 0;
    uint64_t number_id = 0;  // with which it has its number
  };

  std::vector<std::u16string> ListInOtherCase(const Place& place) const;
  bool FindPathOf(const Place& place, std::u16string* path);
  static std::vector<std::shared_ptr<OpenFile>> OpenOf(const Node& node);
  static bool MayBe(const Node& node, uint64_t id);
  void LetGo(uint64_t node);
  // Programs take a file with another number for another file: git stops a rebase, and backups save it again.
  void KeepNumber(uint64_t number, const Node& node);
  uint64_t NumberFor(const Place& place, uint32_t type, uint64_t told_id);
  void MoveTo(const Place& place, uint64_t node);  // which has no other name then
  void Attach(uint64_t node, const Place& place);
  void Detach(uint64_t node, const Place& place);

  std::atomic<uint32_t> renames_{0};
  std::mutex mutex_;  // guards all below
  uint64_t last_;
  std::unordered_map<uint64_t, Node> nodes_;
  std::unordered_map<Place, uint64_t, PlaceHash, SamePlace> places_;
  std::unordered_map<Place, std::u16string, PlaceHash, SamePlace> spellings_;
  std::unordered_set<Place, PlaceHash, SamePlace> missing_;
  std::unordered_map<uint64_t, uint64_t> ids_;
  std::unordered_map<uint64_t, uint64_t> numbers_,
      older_numbers_;  // of what the kernel has forgotten, by NumberKey
};

}  // namespace tarn::platform::driver
