/*
 * Repairs a container by walking through everything that its root folder leads to. The walk marks
 * each page it reaches and notes changes as functions, without writing anything. Then the
 * container is flagged as damaged, the bitmap is rebuilt from the marked pages, and the noted
 * changes are made, one transaction for each entry. If there were any, a second walk must find
 * nothing more to change, and the bitmap is rebuilt once again to free what the changes left
 * behind. Only then is the flag taken away. What data was lost can be recorded in a tag of the
 * file.
 */
#include "vault/upkeep/repair.h"

#include <algorithm>
#include <map>
#include <set>
#include <unordered_set>
#include <utility>

#include "vault/base/dates.h"
#include "vault/data/data_pages.h"
#include "vault/entries/directory.h"
#include "vault/errors.h"
#include "vault/handle/handle_state.h"
#include "vault/names/name_keys.h"
#include "vault/pages/page_chain.h"
#include "vault/upkeep/keys.h"

namespace tarn::vault {

namespace {

constexpr uint32_t kPageVisited = 1;  // operation of the progress
constexpr size_t kLostSize = 16;      // of each range in the tag: offset and length

// Divides the errors of the survey: damage is turned into something to mend, while other errors,
// such as a failed read or an interruption, end the repair.
bool IsDamage(int error) {
  return error == VaultError::kCorrupted;
}

// A list of these is all that NameAnew needs to build the names of a folder again, with lost
// folders nested in it.
struct SavedName {
  std::u16string name;
  uint32_t entry = 0;            // 0 = a folder that is lost but for what it had
  std::vector<SavedName> below;  // then that
};

struct Orphan {
  uint32_t number = 0;
  uint8_t type = PageType::kNone;
};
using Orphans = std::multimap<uint32_t, Orphan>;

// The range as a vector, so that it can be looped over; it is empty if nothing names this owner.
std::vector<Orphans::value_type> Between(const Orphans& orphans, uint32_t owner) {
  const auto [first, last] = orphans.equal_range(owner);
  return {first, last};
}

// Digits are the same in ASCII and UTF-16, so each char can be widened on its own: 57 becomes
// u"57".
std::u16string NumberText(uint32_t number) {
  const std::string digits = std::to_string(number);
  return {digits.begin(), digits.end()};
}

// What has to be changed of one entry, all or nothing.
struct Mend {
  // Made in this order. Visit puts the rescue of the records first, because the later ones load
  // these records.
  std::vector<TreeWork> changes;
  uint32_t file = 0;  // that loses this by it
  std::vector<LostData> lost;
};

// Visits everything that the root folder leads to. Changes nothing, but notes what has to be changed.
class Survey {
 public:
  Survey(VaultHandle& handle, VaultTx& tx, const VaultProgress& progress)
      : handle_(handle),
        tx_(tx),
        names_(handle.entries->settings.names),
        progress_(progress),
        used_(VaultTxPageCount(tx)) {}

  // Works through a list that starts with the root folder and grows while it is read, as VisitKey
  // appends the entries it finds. Damage to the root that Salvage can't get over ends the repair,
  // since there is nothing else to start from.
  [[nodiscard]] int Run() {
    const uint32_t root = RootPage(handle_);
    EntryRecords records;
    bool is_damaged = false;
    if (int error = EntryRecords::Salvage(tx_, root, &records, &is_damaged)) return error;
    if (!Claim(root)) return VaultError::kCorrupted;
    entries_.push_back({root, 0});
    for (size_t i = 0; i < entries_.size(); ++i) {
      // A copy, and the loop goes by index, because Visit appends to entries_ and may move its
      // elements.
      at_ = entries_[i];
      if (int error = Visit(at_.entry)) return error;
      const uint32_t file = at_.file != 0 ? at_.file : at_.entry;
      if (!changes_.empty()) mends_.push_back({std::move(changes_), file, std::move(lost_)});
      // These two collect for one entry only; what stayed in them would be mended again with the
      // next one.
      changes_.clear();
      lost_.clear();
    }
    return 0;
  }

  const std::vector<bool>& used() const { return used_; }
  const std::vector<Mend>& mends() const { return mends_; }

 private:
  struct Visited {
    uint32_t entry = 0;
    uint32_t file = 0;  // that this alternate stream belongs to
  };

  // A range inside an alternate stream means nothing in the data of the file, where the loss is
  // recorded, so only the fact is noted, with a default LostData.
  void NoteLost(uint64_t offset, uint64_t length) {
    lost_.push_back(at_.file == 0 ? LostData{offset, length} : LostData{});
  }

  // False for a page that does not exist, or that something else has already.
  bool Claim(uint32_t number) {
    if (number >= used_.size() || VaultBitmapPageFor(*handle_.mount->bitmap, number) == number ||
        used_[number])
      return false;
    // Being cancelled doesn't make the page count as damaged: it is still claimed, and Visit
    // returns kInterrupted once it is through with the entry.
    is_cancelled_ |= !progress_.Tell(visited_++, static_cast<uint32_t>(used_.size()));
    return used_[number] = true;
  }

  // Checks one entry whose first page is claimed already, by Run or by VisitKey; here the other
  // pages of its records follow. Then come the references, the names, the link target and the
  // data, each noting its own changes.
  [[nodiscard]] int Visit(uint32_t entry) {
    EntryRecords records;
    bool is_damaged = false;
    if (int error = EntryRecords::Salvage(tx_, entry, &records, &is_damaged)) return error;
    for (uint32_t page : records.Pages())
      if (page != entry) is_damaged |= !Claim(page);
    // Has to be noted before all other changes of the entry, which load the records and would meet
    // the damage. The lambda's own records are const, so Rescue works on a copy.
    if (is_damaged) changes_.push_back([records](VaultTx& tx) { return EntryRecords(records).Rescue(tx); });
    // The rest of the records may have said what the data is.
    const bool has_data = records.Find(RecordTag::kSize) &&
                          (records.Find(RecordTag::kInlineData) || records.Find(RecordTag::kDataRoot));
    const bool is_folder = (records.Header().attributes & EntryAttribute::kDirectory) != 0;
    // Offset 0 with length UINT64_MAX stands for all of the data, where nothing more exact is
    // known.
    if (is_damaged && !has_data && !is_folder) NoteLost(0, UINT64_MAX);
    CheckReferences(records);
    if (int error = VisitNames(records)) return error;
    if (int error = VisitTarget(records)) return error;
    if (int error = VisitData(records)) return error;
    return is_cancelled_ ? int{VaultError::kInterrupted} : 0;
  }

  // One that nobody follows would name pages that are free or another's.
  void CheckReferences(const EntryRecords& records) {
    // A tag is taken out of the set when it is met, so erase returns 0 for a tag that is not in
    // it.
    std::set<uint16_t> known{RecordTag::kNameTree, RecordTag::kDataRoot, RecordTag::kTargetChain};
    for (const auto& record : records.List(RecordTag::kFirstReference, RecordTag::kLastReference))
      if (known.erase(record.tag) == 0) DropRecord(records.entry(), record.tag);
    if (records.Find(RecordTag::kDead)) DropRecord(records.entry(), RecordTag::kDead);
  }

  // One lost node or one doubtful name is enough to build the whole tree anew from the names that
  // were found; a good tree is only claimed. The orphans are looked for only below nodes that were
  // lost.
  [[nodiscard]] int VisitNames(const EntryRecords& records) {
    std::vector<TreeKey> keys;
    std::vector<uint32_t> lost;
    const VaultTree tree{records.FindPage(RecordTag::kNameTree), records.PageOf(RecordTag::kNameTree)};
    if (int error = AddKeys(tree, &keys, &lost)) return error;
    bool is_damaged = !lost.empty();
    if (int error = AddOrphans(std::move(lost), &keys)) return error;
    std::vector<SavedName> saved;
    if (int error = VisitKeys(keys, &saved, &is_damaged)) return error;
    if (!is_damaged) return 0;
    // The lambda runs when the survey is gone. names_ refers to the settings of the handle, so
    // this reference still holds then; capturing this would not.
    changes_.push_back([&names = names_, entry = records.entry(), saved = std::move(saved)](VaultTx& tx) {
      return NameAnew(names, tx, entry, saved);
    });
    return 0;
  }

  // What was below a lost node still names it, and so do the entries whose names were in it.
  [[nodiscard]] int AddOrphans(std::vector<uint32_t> lost, std::vector<TreeKey>* keys) {
    // The list can grow on the way, since AddKeys appends the nodes that it can't read either.
    // Hence the index, and the test of the size in each round.
    for (size_t i = 0; i < lost.size(); ++i) {
      if (int error = FindOrphans()) return error;
      for (const auto& [owner, orphan] : Between(orphans_, lost[i])) {
        if (orphan.type == PageType::kRecords)
          keys->push_back(KeyWithoutName(orphan.number, owner));
        else if (int error = AddKeys({orphan.number, owner}, keys, &lost))
          return error;
      }
    }
    return 0;
  }

  // `depth` counts lost folders that are inside each other.
  [[nodiscard]] int VisitKeys(const std::vector<TreeKey>& keys, std::vector<SavedName>* saved,
                              bool* is_damaged, uint32_t depth = 0) {
    constexpr uint32_t kDeepest = 1000;
    for (const TreeKey& key : keys) {
      SavedName name;
      int error = VisitKey(key, &name, is_damaged);
      if (IsDamage(error)) {
        *is_damaged = true;
        // A lost entry is looked into once, even if several keys name it, which also ends circles
        // of entries that own each other. The limit keeps the recursion off the end of the stack.
        if (depth == kDeepest || !lost_entries_.insert(key.entry()).second) continue;
        // VisitKey may have filled in the entry before it failed, and NameAnew makes a new folder
        // only where the entry is 0.
        name = {};
        if (int failed = VisitName(key, &name.name, is_damaged)) return failed;
        std::vector<TreeKey> below;
        if (int failed = AddOrphans({key.entry()}, &below)) return failed;
        if (below.empty()) continue;
        error = VisitKeys(below, &name.below, is_damaged, depth + 1);
      }
      if (error != 0) return error;
      saved->push_back(std::move(name));
    }
    return 0;
  }

  // Claims the nodes that can be read while their keys are gathered, so a node that belongs to two
  // trees counts for the first one only.
  [[nodiscard]] int AddKeys(const VaultTree& tree, std::vector<TreeKey>* keys, std::vector<uint32_t>* lost) {
    return VaultTreeSalvage(
        tx_, names_, tree, [this](uint32_t node) { return Claim(node); }, keys, lost);
  }

  // Holds nothing but the number of the entry. If that gives an empty name, VisitName makes one
  // from the number, such as "~57" for entry 57.
  TreeKey KeyWithoutName(uint32_t entry, uint32_t node) const {
    TreeKey key{std::vector<uint8_t>(names_.key_size), node};
    StoreLittle(key.bytes.data() + KeyOffset::kEntry, entry);
    return key;
  }

  // Nodes and entries by the page that they name as owner; read once, and only where something is lost.
  [[nodiscard]] int FindOrphans() {
    if (std::exchange(has_orphans_, true)) return 0;
    for (uint32_t number = RootPage(handle_); number < used_.size(); ++number) {
      VaultBitmap& bitmap = *handle_.mount->bitmap;
      PageUse use;
      // Pages of the bitmap have no state to ask for and can't be anybody's node or entry.
      if (VaultBitmapPageFor(bitmap, number) == number) continue;
      if (int error = VaultBitmapGetPageState(bitmap, number, &use)) return error;
      PageHold page;
      // A page that can't be read is passed over rather than reported: here the survey only looks
      // for what can still be used.
      if (!use.committed || VaultTxAcquirePage(tx_, number, PageAccess::kRead, &page) != 0) continue;
      if (page->Type() == PageType::kDirectory || BeginsEntry(page))
        orphans_.emplace(page->Owner(), Orphan{number, page->Type()});
    }
    return 0;
  }

  // The other pages of its records belong to those before them.
  static bool BeginsEntry(const PageHold& page) {
    return page->Type() == PageType::kRecords &&
           page->Get<uint16_t>(ChainOffset::kBytes + 2) == RecordTag::kHeader;
  }

  // Damage of the entry itself is an error; a name of which only the beginning is left is not.
  [[nodiscard]] int VisitKey(const TreeKey& key, SavedName* saved, bool* is_damaged) {
    PageHold page;
    if (int error = VaultChainReadPage(tx_, PageType::kRecords, key.node, key.entry(), &page)) return error;
    page.Release();
    EntryRecords records;
    bool is_cut = false;
    if (int error = EntryRecords::Salvage(tx_, key.entry(), &records, &is_cut)) return error;
    if (!Claim(key.entry())) return VaultError::kCorrupted;
    // Streams are named by their file, which is the entry being visited now.
    const bool is_stream = (records.Header().attributes & EntryAttribute::kStream) != 0;
    entries_.push_back({key.entry(), is_stream ? at_.entry : 0});
    saved->entry = key.entry();
    return VisitName(key, &saved->name, is_damaged);
  }

  // Reads the name and claims the chain that holds the rest of a long one. If the chain is damaged
  // or the name is empty, the part inside the key is used, with the number of the entry to tell it
  // from others: "Repo" of entry 57 becomes "Repo~57".
  [[nodiscard]] int VisitName(const TreeKey& key, std::u16string* name, bool* is_damaged) {
    const PageChain chain{.type = PageType::kNameChain, .owner = key.node, .first = key.chain()};
    int error = ClaimChain(chain);
    if (error == 0) error = VaultKeyGetName(tx_, names_, key, name);
    if (error != 0 && !IsDamage(error)) return error;
    if (error == 0 && !name->empty()) return 0;
    *is_damaged = true;
    TreeKey beginning = key;
    // Without a chain, only the bytes in the key itself are read.
    StoreLittle(beginning.bytes.data() + KeyOffset::kChain, uint32_t{0});
    if (int failed = VaultKeyGetName(tx_, names_, beginning, name)) return failed;
    *name += u'~' + NumberText(key.entry());
    return 0;
  }

  // Claims nothing until the whole chain has been read, so a broken one leaves no marks. If one of
  // its pages is taken already, those before it stay marked until the second survey.
  [[nodiscard]] int ClaimChain(const PageChain& chain) {
    std::vector<uint8_t> bytes;
    std::vector<uint32_t> pages;
    if (int error = VaultChainRead(tx_, chain, &bytes, &pages)) return error;
    for (uint32_t page : pages)
      if (!Claim(page)) return VaultError::kCorrupted;
    return 0;
  }

  // How the container's users tell names apart is not known here; exact case keeps them all.
  static int NameAnew(const VaultTreeDescriptor& names, VaultTx& tx, uint32_t entry,
                      const std::vector<SavedName>& saved) {
    EntryRecords records;
    if (int error = EntryRecords::Load(tx, entry, &records)) return error;
    VaultTree tree;
    // A copy, because the name and the entry are changed below, while the mend that holds them is
    // const.
    for (SavedName name : saved) {
      // A lost folder gets a new entry, and is filled before its own name is inserted.
      if (name.entry == 0) {
        if (int error = VaultEntryCreate(tx, {.attributes = EntryAttribute::kDirectory, .mode = 040777},
                                         PageType::kRecords, &name.entry))
          return error;
        if (int error = NameAnew(names, tx, name.entry, name.below)) return error;
      }
      // Tries until the name is free. If "a" is there already, entry 12 becomes "a~12", and then
      // "a~12~12" if that is taken too.
      for (;; name.name += u'~' + NumberText(name.entry)) {
        TreeKey key;
        if (int error = VaultKeyFromName(tx, names, name.name, name.entry, &key)) return error;
        const int error =
            VaultTreeInsert(tx, names, &tree, VaultNameOrder(tx, names, name.name, true), key.bytes);
        if (error == 0) break;
        if (error != VaultError::kNameExists) return error;
      }
    }
    // Only the reference goes. The nodes of the old tree are no longer reached by the second
    // survey, and the recount after it frees them.
    records.Delete(RecordTag::kNameTree);
    if (tree.root == 0) return records.Save(tx);
    if (int error = records.SetPage(RecordTag::kNameTree, tree.root)) return error;
    if (int error = records.Save(tx)) return error;
    // The new tree may begin where the old one did, which then looks as if nothing had changed.
    return VaultTxSetPageOwner(tx, tree.root, records.PageOf(RecordTag::kNameTree));
  }

  [[nodiscard]] int VisitTarget(const EntryRecords& records) {
    const PageChain chain{.type = PageType::kValueChain,
                          .owner = records.PageOf(RecordTag::kTargetChain),
                          .first = records.FindPage(RecordTag::kTargetChain)};
    const int error = ClaimChain(chain);
    // Leaves with 0 as well, when the chain is good.
    if (!IsDamage(error)) return error;
    DropRecord(records.entry(), RecordTag::kTargetChain);
    changes_.push_back([entry = records.entry()](VaultTx& tx) { return VaultLinkSetTarget(tx, entry, {}); });
    return 0;
  }

  // Takes away all records with this tag. An entry that then has neither inline data nor a data
  // root gets the size 0, since a size without data would contradict the records. The records are
  // loaded anew each time, because earlier changes of the same mend may have altered them.
  void DropRecord(uint32_t entry, uint16_t tag) {
    changes_.push_back([entry, tag](VaultTx& tx) {
      EntryRecords records;
      if (int error = EntryRecords::Load(tx, entry, &records)) return error;
      while (records.Delete(tag)) continue;
      if (!records.Find(RecordTag::kInlineData) && !records.Find(RecordTag::kDataRoot)) {
        SizeRecord size = records.Size();
        size.size = size.pages = size.held_pages = size.inline_length = 0;
        if (int error = records.SetSize(size)) return error;
      }
      return records.Save(tx);
    });
  }

  // What says how the data is to be read contradicts itself.
  void DropData(uint32_t entry) {
    DropRecord(entry, RecordTag::kCompression);
    DropRecord(entry, RecordTag::kInlineData);
    DropRecord(entry, RecordTag::kDataRoot);
    NoteLost(0, UINT64_MAX);
  }

  // Records that FileData can't make sense of lose all their data. Otherwise the index is walked
  // from its root; without a root there are no pages to check. Single lost pages become holes, but
  // damage that VisitDataPage can't confine to a page costs the whole root.
  [[nodiscard]] int VisitData(const EntryRecords& records) {
    if (FileData(DataSettings(handle_)).Load(records) != 0) return DropData(records.entry()), 0;
    const uint32_t root = records.FindPage(RecordTag::kDataRoot);
    if (root == 0) return 0;
    const CompressionRecord compression = records.Compression();
    // Without compression each page is a unit of its own. That keeps the divisions by unit_ in
    // AddHole and CheckGroups valid.
    unit_ = compression.method != 0 ? compression.unit : 1;
    held_ = 0;
    // Visit may have noted a loss before; only what is added from here on changes the number of
    // held pages.
    const size_t known = lost_.size();
    const int error = VisitDataPage(root, records.PageOf(RecordTag::kDataRoot), kAnyDataPage, {});
    if (error != 0 && !IsDamage(error)) return error;
    // Also after damage, because it empties packed_ and lost_units_, which would otherwise be
    // taken for pages of the next file.
    CheckGroups();
    if (IsDamage(error)) {
      DropRecord(records.entry(), RecordTag::kDataRoot);
      NoteLost(0, UINT64_MAX);
    } else if (lost_.size() > known) {
      changes_.push_back(
          [entry = records.entry(), held = held_](VaultTx& tx) { return SetHeld(tx, entry, held); });
    }
    return 0;
  }

  // Where a page of data is named, and which one of the file it is.
  struct DataPlace {
    uint32_t leaf = 0;
    uint32_t entry = 0;
    uint32_t number = 0;
    uint32_t depth = 0;
    uint8_t group = 0;
  };

  // An index has few levels, or it is none.
  [[nodiscard]] int VisitDataPage(uint32_t number, uint32_t owner, uint8_t kind, const DataPlace& place) {
    constexpr uint32_t kMostLevels = 8;
    std::vector<uint32_t> below;
    uint8_t child_type = PageType::kNone;
    uint32_t first = 0;
    {
      PageHold page;
      if (int error = VaultTxAcquirePage(tx_, number, PageAccess::kRead, &page)) return error;
      // Claim stands last, so a page of the wrong type or owner isn't marked as used on behalf of
      // this file.
      if (!IsOfKind(page->Type(), kind) || page->Owner() != owner || place.depth > kMostLevels ||
          !Claim(number))
        return VaultError::kCorrupted;
      if (page->Type() == PageType::kData) return CheckData(*page, number, place), 0;
      const IndexPage index(*page, VaultTxPageSize(tx_));
      // More entries than fit would make the loop below read beyond the page.
      if (index.Used() > index.fan_out()) return VaultError::kCorrupted;
      child_type = index.ChildType();
      first = index.First();
      for (uint32_t i = 0; i < index.Used(); ++i) below.push_back(index.Number(i));
    }
    for (uint32_t i = 0; i < below.size(); ++i) {
      if (below[i] == 0) continue;
      // If an index page begins with page 512 of the file, its entry 3 names page 515.
      const DataPlace child{.leaf = number, .entry = i, .number = first + i, .depth = place.depth + 1};
      const int error = VisitDataPage(below[i], number, child_type, child);
      if (error != 0 && !IsDamage(error)) return error;
      if (error == 0) continue;
      if (child_type != PageType::kData)
        return error;  // whole parts of the data are gone, and where they were
      AddHole(child);
    }
    return 0;
  }

  // Counts the page as held and sorts it: compressed ones wait in packed_ until the whole file is
  // known, because their group has to be judged together. A group of 0 marks one that is too long,
  // and CheckGroups takes that as bad.
  void CheckData(PageView page, uint32_t number, const DataPlace& place) {
    ++held_;
    const bool is_packed = unit_ > 1 && page.Get<uint8_t>(DataOffset::kMethod) != 0;
    const bool is_too_long = page.Get<uint16_t>(DataOffset::kUsed) > DataBytes(VaultTxPageSize(tx_));
    if (is_packed) {
      packed_[place.number] = place;
      packed_[place.number].group = is_too_long ? uint8_t{0} : page.Get<uint8_t>(DataOffset::kGroup);
    } else if (is_too_long || page.Get<uint8_t>(DataOffset::kMethod) != 0) {
      // Its bytes are there, but only who reads them all finds them.
      changes_.push_back([number](VaultTx& tx) { return DescribeData(tx, number); });
    }
  }

  // Pages that were compressed together can't be read without each other, so they become holes together. A group begins
  // where the reader comes to it: behind the one before.
  void CheckGroups() {
    for (auto page = packed_.begin(); page != packed_.end();) {
      const uint32_t unit = page->first / unit_, length = page->second.group;
      const bool is_good =
          length != 0 && page->first % unit_ + length <= unit_ && !lost_units_.contains(unit);
      const auto end = packed_.lower_bound(is_good ? page->first + length : (unit + 1) * unit_);
      // CheckData has counted these pages as held, so they are taken off again. Pages that could
      // not be read never got into the count.
      for (; page != end; ++page)
        if (!is_good) --held_, AddHole(page->second);
    }
    // Losses are noted by whole units: in the example above, 16 pages' worth of bytes from the
    // start of page 32. With unit_ 1 it is the single page.
    const uint64_t unit_bytes = uint64_t{unit_} * DataBytes(VaultTxPageSize(tx_));
    for (uint32_t unit : lost_units_) NoteLost(unit * unit_bytes, unit_bytes);
    lost_units_.clear();
    packed_.clear();
  }

  void AddHole(const DataPlace& place) {
    changes_.push_back([place](VaultTx& tx) { return MakeHole(tx, place.leaf, place.entry); });
    lost_units_.insert(place.number / unit_);
  }

  static int MakeHole(VaultTx& tx, uint32_t leaf, uint32_t entry) {
    PageHold page;
    if (int error = VaultTxChangePage(tx, leaf, &page)) return error;
    // The data page itself stays as it is. No index names it now, so the second survey doesn't
    // reach it and the recount frees it.
    IndexPage(*page, VaultTxPageSize(tx)).Set(entry, 0, EntryState::kNone);
    return 0;
  }

  static int DescribeData(VaultTx& tx, uint32_t number) {
    PageHold page;
    if (int error = VaultTxChangePage(tx, number, &page)) return error;
    const uint32_t used = page->Get<uint16_t>(DataOffset::kUsed);
    page->Set(DataOffset::kMethod, uint8_t{0});
    page->Set(DataOffset::kGroup, uint8_t{1});
    // Never more than a page can hold: if that were 4000 bytes, 9000 would become 4000, and 1200
    // would stay.
    page->Set(DataOffset::kUsed, static_cast<uint16_t>(std::min(used, DataBytes(VaultTxPageSize(tx)))));
    return 0;
  }

  static int SetHeld(VaultTx& tx, uint32_t entry, uint32_t held) {
    EntryRecords records;
    if (int error = EntryRecords::Load(tx, entry, &records)) return error;
    SizeRecord size = records.Size();
    // The number that was counted, not a difference, so it doesn't matter what the damaged record
    // said.
    size.held_pages = held;
    if (int error = records.SetSize(size)) return error;
    return records.Save(tx);
  }

  VaultHandle& handle_;
  VaultTx& tx_;
  const VaultTreeDescriptor& names_;
  const VaultProgress& progress_;
  // Set by Claim alone; this is what the new bitmap is made from.
  std::vector<bool> used_;  // by page
  std::vector<Visited> entries_;
  Visited at_;
  Orphans orphans_;
  bool has_orphans_ = false;
  std::unordered_set<uint32_t> lost_entries_;
  std::vector<Mend> mends_;
  std::vector<TreeWork> changes_;  // this and the next are of the entry that is visited
  std::vector<LostData> lost_;
  uint32_t unit_ = 1;  // this and the next are of its data: pages that are compressed together, at most
  uint32_t held_ = 0;
  // By number in the file. CheckGroups needs the order to go from group to group.
  std::map<uint32_t, DataPlace> packed_;
  std::set<uint32_t> lost_units_;
  uint32_t visited_ = 0;
  bool is_cancelled_ = false;
};

// Frees what was not reached.
int RebuildBitmap(VaultHandle& handle, const std::vector<bool>& used, const VaultProgress& progress) {
  VaultMount& mount = *handle.mount;
  if (int error = VaultTxManagerFinishCommits(*mount.transactions)) return error;
  const BitmapCounts counts = VaultBitmapCounts(*mount.bitmap);
  // A bitmap page describes four pages with each byte behind its header, and is followed by these
  // pages. So bitmap pages are group + 1 apart, beginning with first_page.
  const uint32_t group = 4 * (mount.container->page_size() - kPageHeaderSize);
  // Rounded up, so that a last, incomplete group gets a table too.
  BitmapTables tables((counts.total - counts.first_page + group) / (group + 1),
                      std::vector<uint32_t>(group / 32));
  for (uint32_t number = counts.first_page + 1; number < counts.total && number < used.size(); ++number) {
    // Place 0 is the bitmap page itself and has no bit. Place 1 is bit 0 of the first word, and
    // place 34 is bit 1 of the second: 33 / 32 is 1, and 33 % 32 is 1.
    const uint32_t place = (number - counts.first_page) % (group + 1);
    if (!used[number] || place == 0) continue;
    tables[(number - counts.first_page) / (group + 1)][(place - 1) / 32] |= 1u << ((place - 1) % 32);
  }
  if (int error = VaultBitmapRecount(*mount.bitmap, &tables, progress)) return error;
  if (int error = VaultCacheFlushAll(*mount.cache)) return error;
  return mount.container->Barrier(BarrierPoint::kNone);
}

// Runs a survey in a transaction that changes nothing. The mends outlive both, so their functions
// must not keep the survey or its transaction; they are given another one when they run. The
// results are handed out only if the survey got to its end.
int LookAround(VaultHandle& handle, const VaultProgress& progress, std::vector<bool>* used,
               std::vector<Mend>* mends) {
  TxOwner tx;
  if (int error = VaultTxBegin(*handle.mount->transactions, &tx)) return error;
  Survey survey(handle, *tx, progress);
  if (int error = survey.Run()) return error;
  *used = survey.used();
  *mends = survey.mends();
  return 0;
}

// Taking the flag away also clears the list of damage in the header; setting it leaves the list
// alone.
int SetDamaged(VaultHandle& handle, bool is_damaged) {
  VaultContainer& container = *handle.mount->container;
  if (int error = container.WriteHeader([is_damaged](HeaderPage& header) {
        const uint32_t flags = header.Get32(HeaderOffset::kFlags);
        header.Set32(HeaderOffset::kFlags, is_damaged ? flags | kFlagDamaged : flags & ~kFlagDamaged);
        if (!is_damaged) std::fill_n(header.bytes() + HeaderOffset::kDamage, 8 * kDamageCount, uint8_t{0});
      }))
    return error;
  return container.Barrier(BarrierPoint::kNone);
}

// Appends 16 bytes, the offset in the first 8 and the length in the last 8, both little-endian.
// VaultReadLostTag reads the same layout.
void AddLost(const LostData& data, std::vector<uint8_t>* value) {
  const size_t at = value->size();
  value->resize(at + kLostSize);
  StoreLittle(value->data() + at, data.offset);
  StoreLittle(value->data() + at + kLostSize / 2, data.length);
}

// Adds to what an earlier repair has left there.
int SetLostTag(VaultTx& tx, uint32_t entry, uint16_t tag, const std::vector<LostData>& lost) {
  EntryRecords records;
  if (int error = EntryRecords::Load(tx, entry, &records)) return error;
  std::vector<uint8_t> value;
  if (const auto old = records.Find(tag)) value.assign(old->begin(), old->end());
  for (const LostData& data : lost) AddLost(data, &value);
  // The single ranges are then given up for one that covers everything, which still tells the
  // truth about the file, if less exactly.
  if (records.Set(tag, value) != 0) {  // more than a tag can hold
    value.clear();
    AddLost({0, UINT64_MAX}, &value);
    if (int error = records.Set(tag, value)) return error;
  }
  return records.Save(tx);
}

// All in one transaction: if a change fails, the entry is not left half mended.
int MakeMend(VaultHandle& handle, uint16_t lost_tag, const Mend& mend) {
  return VaultChangeTree(*handle.entries, [&](VaultTx& tx) {
    for (const TreeWork& change : mend.changes)
      if (int error = change(tx)) return error;
    // With tag 0 the caller wants no record of the losses.
    if (lost_tag == 0) return 0;
    if (!mend.lost.empty())
      if (int error = SetLostTag(tx, mend.file, lost_tag, mend.lost)) return error;
    // An empty list adds no range, but the tag is then there on the root folder, as a sign that
    // something in the container was mended.
    return SetLostTag(tx, RootPage(handle), lost_tag, {});
  });
}

// Survey, recount and mends, in an order that matters. has_mended is set as soon as the first
// survey is done, so it can be true even if an error follows; it speaks of entries only and stays
// false if nothing but the bitmap had to be rebuilt.
int Repair(VaultHandle& handle, const RepairRequest& request, bool* has_mended) {
  if (int error = VaultSetCompactThreshold(handle, 0)) return error;  // the numbers of pages are noted
  handle.mount->container->SilenceDamage(true);
  VaultProgress progress = request.progress;
  progress.operation = kPageVisited;
  VaultProgress recount = request.progress;
  recount.operation = VaultProgress::kRepairRecount;
  std::vector<bool> used;
  std::vector<Mend> mends;
  if (int error = LookAround(handle, progress, &used, &mends)) return error;
  *has_mended = !mends.empty();
  // From here on a crash leaves a container that says that it is damaged.
  if (int error = SetDamaged(handle, true)) return error;
  // Before the mends, because they take new pages: a damaged bitmap could give them one that is in
  // use.
  if (int error = RebuildBitmap(handle, used, recount)) return error;
  for (const Mend& mend : mends)
    if (int error = MakeMend(handle, request.lost_tag, mend)) return error;
  if (!mends.empty()) {
    // The mends have moved references and taken pages, so the old marks no longer fit. Whatever
    // still needs mending now could not be mended, and the container stays flagged as damaged.
    if (int error = LookAround(handle, {}, &used, &mends)) return error;
    if (!mends.empty()) return VaultError::kCorrupted;
    if (int error = RebuildBitmap(handle, used, recount)) return error;
  }
  return SetDamaged(handle, false);
}

HandleOwner MakeHandle(const RepairRequest& request) {
  HandleOwner handle = VaultCreateHandle({.full_journaling = true, .separator = u'/'});
  handle->purges = false;
  handle->crypt = request.crypt;
  if (request.callbacks != nullptr)
    VaultSetCallbacks(*handle, *request.callbacks);
  else
    VaultUseFileIo(*handle);
  return handle;
}

// The password comes last, and with it the recovery of a container that was not closed. Damage
// reported from here can therefore come from its commits as well as from its pages.
int OpenForRepair(const RepairRequest& request, HandleOwner* handle) {
  *handle = MakeHandle(request);
  if (int error = VaultOpenHandle(**handle, {.name = request.name})) return error;
  if ((*handle)->read_only) return VaultError::kReadOnly;
  return VaultChangePassword(**handle, request.password);
}

}  // namespace

// If opening fails because of damage, the commits are given up and it is tried once more with a
// new handle. The handle is closed even after an error; the first error is returned, and that of
// closing only if there was none before.
int VaultCheckAndRepair(const RepairRequest& request, bool* has_mended) {
  bool is_changed = false;
  HandleOwner handle;
  int error = OpenForRepair(request, &handle);
  if (IsDamage(error)) {
    handle = MakeHandle(request);
    if (int failed = VaultForgetCommits(*handle, request.name)) return failed;
    error = OpenForRepair(request, &handle);
  }
  if (error == 0) error = Repair(*handle, request, &is_changed);
  const int closed = VaultCloseAndFree(std::move(handle));
  if (has_mended != nullptr) *has_mended = is_changed;
  return error != 0 ? error : closed;
}

// Takes the ranges in the order in which they were added. A rest that is shorter than 16 bytes is
// ignored: 40 bytes give two ranges.
std::vector<LostData> VaultReadLostTag(TagBytes value) {
  std::vector<LostData> lost;
  for (; value.size() >= kLostSize; value = value.subspan(kLostSize))
    lost.push_back({LoadLittle<uint64_t>(value.data()), LoadLittle<uint64_t>(value.data() + kLostSize / 2)});
  return lost;
}

}  // namespace tarn::vault
