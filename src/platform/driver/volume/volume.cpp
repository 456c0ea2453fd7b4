#include "platform/driver/volume/volume.h"

#include <algorithm>

#include "platform/text/letter_case.h"

namespace tarn::platform::driver {

Volume::Volume(uint32_t its_storage, uint32_t its_sector_size, Media its_media)
    : storage(its_storage),
      sector_size(its_sector_size),
      media(std::move(its_media)),
      channel(std::make_shared<RequestChannel>(media.time_limit)) {}

void Volume::End() {
  EndListings();
  channel->End();
  std::vector<std::shared_ptr<Mount>> mounts;
  {
    std::lock_guard lock(mutex_);
    mounts.swap(mounts_);
  }
  for (const auto& mount : mounts) mount->End();
}

void Volume::AddMount(std::shared_ptr<Mount> mount) {
  had_mounts = true;
  {
    std::lock_guard lock(mutex_);
    mounts_.push_back(std::move(mount));
  }
  CountMounts();
}

void Volume::CountMounts() {
  std::vector<std::shared_ptr<Mount>> over;  // freed without the lock
  std::lock_guard lock(mutex_);
  const auto first = std::ranges::stable_partition(mounts_, &Mount::IsInUse).begin();
  over.assign(first, mounts_.end());
  mounts_.erase(first, mounts_.end());
  const bool is_several = mounts_.size() > 1;
  if (is_shared.exchange(is_several) == is_several) return;
  for (const auto& mount : mounts_) mount->ForgetAll();
}

void Volume::ForgetAll() {
  std::lock_guard lock(mutex_);
  for (const auto& mount : mounts_) mount->ForgetAll();
}

void Volume::NoteOtherSpelling() {
  if (name_case.exchange(NameCase::kIgnored) != NameCase::kIgnored) ForgetAll();
}

void Volume::TellOthers(const Mount& changed, const Change& change) {
  if (!is_shared) return;
  CountChangeAt(change.path);  // for look-ups under way
  std::lock_guard lock(mutex_);
  for (const auto& mount : mounts_)
    if (mount.get() != &changed) mount->Follow(change);
}

void Volume::AwaitOthers(const Mount& changed) {
  if (!is_shared) return;
  std::vector<std::shared_ptr<Mount>> mounts;
  {
    std::lock_guard lock(mutex_);
    mounts = mounts_;
  }
  for (const auto& mount : mounts)
    if (mount.get() != &changed) mount->HasForgotten();
}

void Volume::WriteBack() {
  std::vector<std::shared_ptr<Mount>> mounts;
  {
    std::lock_guard lock(mutex_);
    mounts = mounts_;
  }
  for (const auto& mount : mounts) mount->WriteBack();
}

Volume::Listing::Listing(Volume& volume, std::atomic<uint8_t>& is_abandoned)
    : volume_(volume), is_abandoned_(is_abandoned) {
  std::lock_guard lock(volume.mutex_);
  volume.listings_.push_back(&is_abandoned);
  if (volume.ends_listings_) is_abandoned = 1;
}

Volume::Listing::~Listing() {
  std::lock_guard lock(volume_.mutex_);
  volume_.listings_.erase(std::ranges::find(volume_.listings_, &is_abandoned_));
}

bool Volume::HasListings() {
  std::lock_guard lock(mutex_);
  return !listings_.empty();
}

void Volume::EndListings() {
  std::lock_guard lock(mutex_);
  ends_listings_ = true;
  for (std::atomic<uint8_t>* is_abandoned : listings_) *is_abandoned = 1;
}

std::shared_ptr<Mount> Volume::FindMount(std::u16string_view link) {
  std::lock_guard lock(mutex_);
  // The same folder may have been unmounted by hand before.
  for (auto mount = mounts_.rbegin(); mount != mounts_.rend(); ++mount)
    if ((*mount)->link() == link) return *mount;
  return nullptr;
}

size_t Volume::PlaceOf(std::u16string_view path) {
  size_t hash =
      14695981039346656037u;  // FNV-1a; without case, as the application may not tell names apart by it
  for (char16_t unit : path) hash = (hash ^ FoldCase(unit)) * 1099511628211u;
  return (hash ^ hash >> 32) % kPlaces;
}

uint32_t Volume::ChangesAt(std::u16string_view path) const {
  return changes_[PlaceOf(path)] + folder_moves_;
}

std::shared_ptr<Turn> Volume::StatusTurn(const OpenFile& file) {
  const uint64_t id = file.id;
  std::lock_guard lock(mutex_);
  std::erase_if(status_turns_, [](const auto& known) { return known.second.expired(); });
  std::weak_ptr<Turn>& known = status_turns_[id != 0 ? id : reinterpret_cast<uintptr_t>(&file)];
  std::shared_ptr<Turn> turn = known.lock();
  if (turn == nullptr) known = turn = std::make_shared<Turn>();
  return turn;
}

bool Volume::FindSpelling(std::u16string_view folder, std::u16string* spelling) {
  if (folder == u"\\") {
    *spelling = folder;
    return true;
  }
  std::lock_guard lock(mutex_);
  auto found = spellings_.find(folder);
  if (found == spellings_.end()) return false;
  *spelling = found->second;
  return true;
}

void Volume::LearnSpelling(std::u16string_view folder, std::u16string spelling) {
  constexpr size_t kMost = 100'000;
  std::lock_guard lock(mutex_);
  if (spellings_.size() >= kMost) spellings_.clear();
  has_folders_with_others_ |= folder != spelling;
  spellings_.insert_or_assign(std::u16string(folder), std::move(spelling));
}

void Volume::ForgetSpellings(std::u16string_view folder) {
  std::lock_guard lock(mutex_);
  if (std::exchange(has_folders_with_others_, false)) {
    spellings_.clear();
    return;
  }
  auto first = spellings_.lower_bound(folder), end = first;
  while (end != spellings_.end() && end->first.starts_with(folder)) ++end;
  spellings_.erase(first, end);
}

std::vector<Change> Volume::Doubt(const std::vector<Change>& changes) {
  std::vector<Change> all;
  has_told_changes = true;
  for (const Change& change : changes) {
    const uint32_t action = change.action & ChangeAction::kMask;
    const bool is_moved = action != ChangeAction::kModified && action != ChangeAction::kDataChanged;
    for (const std::u16string* path : {&change.path, &change.new_path}) {
      if (path->empty()) continue;
      if (std::shared_ptr<OpenFile> file = files.Find(*path)) file->is_stale = true;
      CountChangeAt(*path);
      // Another folder may be there now, and its files aren't those that programs have open.
      if (!is_moved) continue;
      for (const std::shared_ptr<OpenFile>& file : files.AllBelow(*path)) {
        file->is_stale = true;
        all.push_back({change.action, files.PathOf(*file), {}});
      }
    }
    all.push_back(change);
  }
  return all;
}

void Volume::Notify(const std::vector<Change>& changes) {
  std::vector<std::shared_ptr<Watcher>> watchers;
  {
    std::lock_guard lock(mutex_);
    for (auto& [id, watcher] : watchers_) watchers.push_back(watcher);
  }
  for (const Change& change : Doubt(changes))
    for (const auto& watcher : watchers) (*watcher)(change);
}

bool Volume::HasForgotten() {
  std::vector<std::shared_ptr<Mount>> mounts;
  {
    std::lock_guard lock(mutex_);
    mounts = mounts_;
  }
  return std::ranges::all_of(mounts, [](const auto& mount) { return mount->HasForgotten(); });
}

uint64_t Volume::AddWatcher(Watcher watcher) {
  std::lock_guard lock(mutex_);
  watchers_.emplace(++last_watcher_, std::make_shared<Watcher>(std::move(watcher)));
  return last_watcher_;
}

void Volume::RemoveWatcher(uint64_t id) {
  std::lock_guard lock(mutex_);
  watchers_.erase(id);
}

std::u16string_view FolderOf(std::u16string_view path) {
  size_t separator = path.rfind(u'\\');
  return separator == 0 || separator == path.npos ? std::u16string_view(u"\\") : path.substr(0, separator);
}

std::u16string_view NameOf(std::u16string_view path) {
  return path.substr(path.rfind(u'\\') + 1);
}

std::u16string PathIn(std::u16string_view folder, std::u16string_view name) {
  std::u16string path;
  path.reserve(folder.size() + 1 + name.size());
  path = folder;
  if (!path.ends_with(u'\\')) path += u'\\';
  return path += name;
}

}  // namespace tarn::platform::driver
