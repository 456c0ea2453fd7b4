/*
 * Collects a folder's entries from the application and hands out those that match a mask. Read
 * fills the listing, by ReadDir for a wildcard or by a single GetAttr for a plain name, and Next
 * then walks it. During ReadDir the listing is registered under a number, by which
 * FuseFillDirEntry finds it again; one mutex guards that registry.
 */
#include "ctlclass/fuse/fuse_listing.h"

#include <map>
#include <mutex>
#include <string_view>

#include "ctlclass/fuse/fuse_conversions.h"
#include "ctlclass/fuse/fuse_paths.h"
#include "drvsuplib/misc/text.h"
#include "platform/errors.h"
#include "platform/files/paths.h"

namespace tarn {

using platform::SystemError;

namespace {

constexpr int kNoContext = 1, kOutOfMemory = -12, kInvalidArgument = 22;
constexpr int kMissing = -2, kStale = -116;

std::mutex mutex;  // guards all below, and what is in the listings
int64_t last_number = 0;
auto& under_way = *new std::map<int64_t, FuseEnumContext*>;  // folders are listed until the process is gone

// Keeps a listing findable exactly as long as ReadDir runs. Numbers are not reused, so a late call
// with an old one finds nothing instead of a dead pointer.
class UnderWay {
 public:
  explicit UnderWay(FuseEnumContext* listing) {
    std::lock_guard lock(mutex);
    number = ++last_number;
    under_way[number] = listing;
  }
  ~UnderWay() {
    std::lock_guard lock(mutex);
    under_way.erase(number);
  }
  UnderWay(const UnderWay&) = delete;
  UnderWay& operator=(const UnderWay&) = delete;

  int64_t number;
};

int ReadEntries(FuseEnumContext* into) {
  const UnderWay listing(into);  // also when a handler throws
  return into->operations.ReadDir(into->directory, listing.number);
}

}  // namespace

int FuseFillDirEntry(FuseEnumContext* context, const char16_t* name, const FuseStat* stat) try {
  if (context == nullptr) return kNoContext;
  FuseDirEntry entry = {name, {}};
  // Skipped entries count as success, so that the application goes on with the next.
  if (entry.name == u"." || entry.name == u"..") return 0;
  if (stat != nullptr)
    entry.stat = *stat;
  else if (int error = context->operations.GetAttr(FusePathJoin(context->directory, entry.name), &entry.stat))
    return error;
  // Only after GetAttr, which has to see the name as the application spelled it.
  platform::HideSeparators(&entry.name);
  context->entries.push_back(std::move(entry));
  return 0;
} catch (const std::bad_alloc&) {
  return kOutOfMemory;
}

int FuseFillDirEntry(int64_t number, const char16_t* name, const FuseStat& stat) {
  // Held until the entry is added, so the listing cannot be unregistered meanwhile. The stat is
  // passed along, so no GetAttr runs under the lock.
  std::lock_guard lock(mutex);
  auto found = under_way.find(number);
  return found == under_way.end() ? kInvalidArgument : FuseFillDirEntry(found->second, name, &stat);
}

int FuseListing::Read() {
  if (mask_.find_first_of(u"*?") == mask_.npos) return ReadSingle();
  const int error = ReadEntries(&found_);
  // -2 becomes -116, which has no row in the conversion table and so comes out as -116.
  return SystemErrorFromFuse(error == kMissing ? kStale : error);  // programs would take it for an empty one
}

int FuseListing::ReadSingle() {
  FuseStat stat;
  std::u16string name = mask_;
  platform::ShowSeparators(&name);
  int error = SystemErrorFromFuse(found_.operations.GetAttr(FusePathJoin(found_.directory, name), &stat));
  // A missing file is a successful listing without entries.
  if (error == SystemError::kFileNotFound) return 0;
  if (error == 0) found_.entries.push_back({mask_, stat});
  return error;
}

const FuseDirEntry* FuseListing::Next() {
  while (next_ < found_.entries.size()) {
    const FuseDirEntry& entry = found_.entries[next_++];
    // Entries that do not match are passed over for good. The pointer holds until the listing
    // grows again.
    if (entry.name == mask_ || DsMatchWildcard(entry.name, mask_, false)) return &entry;
  }
  return nullptr;
}

bool IsEmptyFolder(FuseOperations& operations, const std::u16string& directory) {
  FuseEnumContext found = {operations, directory, {}};
  // A folder that cannot be listed counts as not empty.
  return ReadEntries(&found) == 0 && found.entries.empty();
}

}  // namespace tarn
