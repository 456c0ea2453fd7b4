#include "platform/driver/kernel/nodes.h"

#include <algorithm>
#include <chrono>

#include "platform/clock/times.h"
#include "platform/text/letter_case.h"

namespace tarn::platform::driver {

size_t KernelNodes::PlaceHash::operator()(const PlaceView& place) const {
  size_t hash = place.folder * 0x9E3779B97F4A7C15;  // FNV-1a from here on
  for (char16_t unit : place.name) hash = (hash ^ FoldCase(unit)) * 1099511628211u;
  return hash ^ hash >> 32;
}

bool KernelNodes::SamePlace::operator()(const InAnyCase& a, const PlaceView& b) const {
  return a.place.folder == b.folder && DifferInCaseAtMost(a.place.name, b.name);
}

// Numbers outlive the mount: backups and NFS clients know files by them. Fewer are used than microseconds pass, so none comes again
// for another file when the volume is next mounted. JavaScript's are exact below 2^53, which is in 2255.
static uint64_t FirstNumber() {
  const auto now = std::chrono::system_clock::now().time_since_epoch();
  return KernelNodes::kRoot +
         static_cast<uint64_t>(std::chrono::duration_cast<std::chrono::microseconds>(now).count());
}

KernelNodes::KernelNodes() : last_(FirstNumber()) {
  nodes_[kRoot].times = 1;
  nodes_[kRoot].type = S_IFDIR;
}

uint64_t KernelNodes::Remember(uint64_t folder, std::u16string_view name, uint64_t id, bool has_other_names,
                               uint32_t type, uint64_t told_id, const std::vector<std::u16string>* compared) {
  std::lock_guard lock(mutex_);
  Place place = {folder, std::u16string(name)};
  auto found = places_.find(place);
  if (found == places_.end() && compared != nullptr) {
    const auto is_new = [&](const std::u16string& other) {
      return std::ranges::count(*compared, other) == 0;
    };
    if (std::ranges::any_of(ListInOtherCase(place), is_new)) return 0;
  }
  uint64_t node = found == places_.end() ? 0 : found->second;
  if (node != 0 && nodes_[node].type != type) {  // replaced behind the kernel's back
    Detach(node, place);
    LetGo(node);
    node = 0;
  }
  if (node == 0) {
    auto same_file = has_other_names ? ids_.find(id) : ids_.end();
    node = same_file != ids_.end() ? same_file->second : NumberFor(place, type, told_id);
    Attach(node, place);
    if (S_ISDIR(type) && id != 0 && FindPathOf(place, &nodes_[node].told_path)) nodes_[node].told_id = id;
  }
  Node& remembered = nodes_[node];
  if (id != 0 && remembered.id == 0 && !S_ISDIR(type)) {
    const auto other = nodes_.find(std::exchange(ids_[id], node));
    remembered.shares_id = other != nodes_.end() && other->first != node && other->second.places.empty();
    remembered.id = id;
  }
  remembered.type = type;
  remembered.number_id = told_id;
  ++remembered.times;
  return node;
}

uint64_t KernelNodes::RememberFolder(std::u16string_view path) {
  uint64_t folder = kRoot;
  while (path.size() > 1) {
    path.remove_prefix(1);  // the separator
    const size_t end = std::min(path.find(u'\\'), path.size());
    const uint64_t next = Remember(folder, path.substr(0, end), 0, false, S_IFDIR);
    Forget(std::exchange(folder, next), 1);
    path.remove_prefix(end);
  }
  return folder;
}

// An application may give a file that is renamed another id. The open file's is up to date.
bool KernelNodes::MayBe(const Node& node, uint64_t id) {
  const std::vector<std::shared_ptr<OpenFile>> open = OpenOf(node);
  const uint64_t own = open.empty() ? node.id : open.front()->id.load();
  return own == 0 || id == 0 || own == id;
}

bool KernelNodes::MayBe(uint64_t node, uint64_t id) {
  std::lock_guard lock(mutex_);
  auto found = nodes_.find(node);
  return found == nodes_.end() || MayBe(found->second, id);
}

void KernelNodes::Correct(uint64_t folder, std::u16string_view name, uint64_t id) {
  std::lock_guard lock(mutex_);
  auto found = places_.find(PlaceView(folder, name));
  if (found == places_.end() || MayBe(nodes_[found->second], id)) return;
  const Place place = found->first;
  const uint64_t node = found->second;
  Detach(node, place);
  LetGo(node);
}

void KernelNodes::MoveAlong(const OpenFile& file, uint64_t folder, std::u16string_view name) {
  std::lock_guard lock(mutex_);
  const Place place = {folder, std::u16string(name)};
  if (nodes_.contains(file.node) && !places_.contains(place)) MoveTo(place, file.node);
}

void KernelNodes::MoveTo(const Place& place, uint64_t node) {
  ++renames_;
  Attach(node, place);
  while (nodes_[node].places.size() > 1) Detach(node, Place(nodes_[node].places.front()));
  // The application may have told of a change by this name, when nobody knew whose it is.
  nodes_[node].owner.reset();
  ++nodes_[node].owner_changes;
}

bool KernelNodes::GiveUp(uint64_t node, std::u16string_view path) {
  std::lock_guard lock(mutex_);
  auto found = nodes_.find(node);
  if (found == nodes_.end() || found->second.places.size() < 2) return false;
  const std::vector<Place>& places = found->second.places;
  std::u16string known;
  const auto gone = std::ranges::find_if(
      places, [&](const Place& place) { return FindPathOf(place, &known) && known == path; });
  if (gone == places.end()) return false;
  Detach(node, Place(*gone));
  return true;
}

// Without memory it leaves everything as it was.
void KernelNodes::Attach(uint64_t node, const Place& place) {
  Node& folder = nodes_[place.folder];
  std::vector<Place>& places = nodes_[node].places;
  places.push_back(place);
  try {
    places_[place] = node;
  } catch (const std::bad_alloc&) {
    places.pop_back();
    throw;
  }
  ++folder.children;
}

void KernelNodes::Detach(uint64_t node, const Place& place) {
  std::erase_if(nodes_[node].places, [&](const Place& other) { return SamePlace()(other, place); });
  if (auto found = places_.find(place); found != places_.end()) places_.erase(found);
  --nodes_[place.folder].children;
  LetGo(place.folder);
}

void KernelNodes::Forget(uint64_t node, uint64_t times) {
  std::lock_guard lock(mutex_);
  auto found = nodes_.find(node);
  if (found == nodes_.end() || node == kRoot) return;
  found->second.times -= std::min(times, found->second.times);
  LetGo(node);
}

bool KernelNodes::IsRemembered(uint64_t folder, std::u16string_view name) {
  std::lock_guard lock(mutex_);
  auto found = places_.find(PlaceView(folder, name));
  return found != places_.end() && nodes_[found->second].times > 0;
}

// A folder stays while names below it are known.
void KernelNodes::LetGo(uint64_t node) {
  auto found = nodes_.find(node);
  if (node == kRoot || found == nodes_.end() || found->second.times > 0 || found->second.children > 0) return;
  KeepNumber(node, found->second);
  while (!found->second.places.empty()) {
    const Place place = std::move(found->second.places.back());
    found->second.places.pop_back();
    Detach(node, place);
  }
  if (auto same = ids_.find(found->second.id); same != ids_.end() && same->second == node) ids_.erase(same);
  nodes_.erase(node);
}

static uint64_t NumberKey(uint64_t folder, std::u16string_view name, uint32_t type, uint64_t told_id) {
  constexpr uint64_t kSpread = 0x9E3779B97F4A7C15;
  return std::hash<std::u16string_view>()(name) ^ ((folder * kSpread + type) * kSpread + told_id);
}

// Without memory it gets another one.
void KernelNodes::KeepNumber(uint64_t number, const Node& node) {
  constexpr size_t kMost = 250'000;
  if (node.places.empty()) return;
  const Place& place = node.places.front();
  try {
    if (numbers_.size() >= kMost) older_numbers_ = std::exchange(numbers_, {});
    numbers_[NumberKey(place.folder, place.name, node.type, node.number_id)] = number;
  } catch (const std::bad_alloc&) {
  }
}

uint64_t KernelNodes::NumberFor(const Place& place, uint32_t type, uint64_t told_id) {
  const uint64_t key = NumberKey(place.folder, place.name, type, told_id);
  for (auto* numbers : {&numbers_, &older_numbers_})
    if (const auto kept = numbers->extract(key); !kept.empty() && !nodes_.contains(kept.mapped()))
      return kept.mapped();
  return ++last_;
}

bool KernelNodes::FindPath(uint64_t node, std::u16string* path) {
  std::lock_guard lock(mutex_);
  if (node == kRoot) return *path = u"\\", true;
  auto found = nodes_.find(node);
  if (found == nodes_.end()) return false;
  // The folder of one name may be gone.
  return std::ranges::any_of(found->second.places,
                             [&](const Place& place) { return FindPathOf(place, path); });
}

bool KernelNodes::FindPathOf(const Place& place, std::u16string* path) {
  std::vector<const std::u16string*> names = {&place.name};
  for (uint64_t folder = place.folder; folder != kRoot;) {
    auto found = nodes_.find(folder);
    if (found == nodes_.end() || found->second.places.empty()) return false;
    names.push_back(&found->second.places.front().name);
    folder = found->second.places.front().folder;
  }
  path->clear();
  for (size_t i = names.size(); i > 0; --i) (*path += u'\\') += *names[i - 1];
  return true;
}

uint64_t KernelNodes::FindNode(std::u16string_view path) {
  std::lock_guard lock(mutex_);
  uint64_t node = kRoot;
  while (!path.empty()) {
    path.remove_prefix(1);  // the separator
    size_t end = std::min(path.find(u'\\'), path.size());
    if (end == 0) break;
    auto found = places_.find(PlaceView(node, path.substr(0, end)));
    if (found == places_.end()) return 0;
    node = found->second;
    path.remove_prefix(end);
  }
  return node;
}

uint64_t KernelNodes::FindFile(uint64_t id) {
  std::lock_guard lock(mutex_);
  auto found = ids_.find(id);
  return found == ids_.end() ? 0 : found->second;
}

bool KernelNodes::SharesId(uint64_t node) {
  std::lock_guard lock(mutex_);
  auto found = nodes_.find(node);
  return found != nodes_.end() && found->second.shares_id;
}

bool KernelNodes::IsFolder(uint64_t node) {
  std::lock_guard lock(mutex_);
  auto found = nodes_.find(node);
  return found != nodes_.end() && S_ISDIR(found->second.type);
}

bool KernelNodes::LoseIfReplaced(uint64_t node, const std::u16string& path, uint64_t id,
                                 bool may_be_replaced) {
  std::lock_guard lock(mutex_);
  auto found = nodes_.find(node);
  if (found == nodes_.end() || node == kRoot || id == 0 || !S_ISDIR(found->second.type)) return false;
  Node& folder = found->second;
  if (folder.told_path != path || !may_be_replaced) {  // some applications make ids of names
    folder.told_path = path;
    folder.told_id = id;
  }
  if (folder.told_id == id) return false;
  ++renames_;
  folder.files.clear();
  folder.status.reset();
  while (!folder.places.empty()) Detach(node, Place(folder.places.front()));
  LetGo(node);
  return true;
}

std::vector<uint64_t> KernelNodes::FoldersIn(uint64_t node) {
  std::lock_guard lock(mutex_);
  std::vector<uint64_t> inside;
  auto above = nodes_.find(node);
  if (above == nodes_.end() || above->second.children == 0) return inside;
  for (const auto& [number, folder] : nodes_) {
    if (!S_ISDIR(folder.type)) continue;
    for (const Node* at = &folder; !at->places.empty(); at = &nodes_[at->places.front().folder])
      if (at->places.front().folder == node) {
        inside.push_back(number);
        break;
      }
  }
  return inside;
}

std::vector<uint64_t> KernelNodes::All() {
  std::lock_guard lock(mutex_);
  std::vector<uint64_t> all;
  for (const auto& [node, unused] : nodes_) all.push_back(node);
  return all;
}

void KernelNodes::SetSpelling(uint64_t folder, std::u16string_view name, std::u16string_view known_name) {
  constexpr size_t kMost = 100'000;
  std::lock_guard lock(mutex_);
  if (name == known_name) {
    if (auto found = spellings_.find(PlaceView(folder, name)); found != spellings_.end())
      spellings_.erase(found);
    return;
  }
  if (spellings_.size() >= kMost) spellings_.clear();
  spellings_[{folder, std::u16string(name)}] = known_name;
}

bool KernelNodes::FindSpelling(uint64_t folder, std::u16string_view name, std::u16string* known_name) {
  std::lock_guard lock(mutex_);
  auto found = spellings_.find(PlaceView(folder, name));
  if (found == spellings_.end()) return false;
  *known_name = found->second;
  return true;
}

bool KernelNodes::HasOtherNames(uint64_t folder, std::u16string_view name) {
  const PlaceView place(folder, name);
  std::lock_guard lock(mutex_);
  return spellings_.contains(place) || (!places_.contains(place) && places_.contains(InAnyCase{place}));
}

std::vector<std::u16string> KernelNodes::FindInOtherCase(uint64_t folder, std::u16string_view name) {
  const Place place{folder, std::u16string(name)};
  std::lock_guard lock(mutex_);
  return places_.contains(place) ? std::vector<std::u16string>() : ListInOtherCase(place);
}

// They have the same hash.
std::vector<std::u16string> KernelNodes::ListInOtherCase(const Place& place) const {
  std::vector<std::u16string> names;
  const size_t bucket = places_.bucket_count() > 0 ? places_.bucket(place) : 0;
  for (auto other = places_.begin(bucket); other != places_.end(bucket); ++other)
    if (SamePlace()(InAnyCase{place}, other->first)) names.push_back(other->first.name);
  return names;
}

bool KernelNodes::RememberMissing(uint64_t folder, std::u16string_view name) {
  constexpr size_t kMost = 100'000;
  std::lock_guard lock(mutex_);
  if (missing_.size() >= kMost) return false;
  missing_.insert({folder, std::u16string(name)});
  return true;
}

std::vector<KernelNodes::Place> KernelNodes::TakeMissing() {
  std::lock_guard lock(mutex_);
  std::vector<Place> all(missing_.begin(), missing_.end());
  missing_.clear();
  return all;
}

void KernelNodes::Rename(uint64_t folder, std::u16string_view name, uint64_t new_folder,
                         std::u16string_view new_name) {
  std::lock_guard lock(mutex_);
  ++renames_;
  const Place old_place = {folder, std::u16string(name)}, place = {new_folder, std::u16string(new_name)};
  if (auto replaced = places_.find(place); replaced != places_.end()) {
    const uint64_t old_node = replaced->second;
    Detach(old_node, place);
    LetGo(old_node);
  }
  auto found = places_.find(old_place);
  if (found == places_.end()) return;
  uint64_t node = found->second;
  Attach(node, place);
  Detach(node, old_place);
}

void KernelNodes::Remove(uint64_t folder, std::u16string_view name) {
  std::lock_guard lock(mutex_);
  auto found = places_.find(PlaceView(folder, name));
  if (found == places_.end()) return;
  const auto entry = places_.extract(found);
  const uint64_t node = entry.mapped();
  Detach(node, entry.key());
  LetGo(node);
}

void KernelNodes::Lose(uint64_t folder, std::u16string_view name) {
  {
    std::lock_guard lock(mutex_);
    auto found = places_.find(PlaceView(folder, name));
    if (found != places_.end()) nodes_[found->second].status.reset();  // a deleted folder's is asked for
  }
  Remove(folder, name);
}

static bool IsOpen(const std::shared_ptr<OpenFile>& file) {
  return file != nullptr && file->HandleCount() > 0;
}

std::vector<std::shared_ptr<OpenFile>> KernelNodes::OpenOf(const Node& node) {
  std::vector<std::shared_ptr<OpenFile>> open;
  for (const std::weak_ptr<OpenFile>& known : node.files)
    if (std::shared_ptr<OpenFile> file = known.lock(); IsOpen(file)) open.push_back(std::move(file));
  return open;
}

bool KernelNodes::AddFile(uint64_t node, const std::shared_ptr<OpenFile>& file) {
  std::lock_guard lock(mutex_);
  auto found = nodes_.find(node);
  if (found == nodes_.end()) return true;
  const uint64_t known = file->node;
  const bool is_open = known != node && nodes_.contains(known) && file->HandleCount() > 1;
  if (is_open && !S_ISDIR(found->second.type) && found->second.places.size() == 1) {
    const Place place = found->second.places.front();
    Detach(node, place);
    MoveTo(place, known);
    return false;
  }
  file->node = node;
  std::vector<std::weak_ptr<OpenFile>>& files = found->second.files;
  if (std::ranges::any_of(files, [&](const auto& other) { return other.lock() == file; })) return true;
  std::erase_if(files, [](const auto& other) { return !IsOpen(other.lock()); });
  files.push_back(file);
  return true;
}

std::vector<std::shared_ptr<OpenFile>> KernelNodes::FindFiles(uint64_t node) {
  std::lock_guard lock(mutex_);
  auto found = nodes_.find(node);
  return found == nodes_.end() ? std::vector<std::shared_ptr<OpenFile>>() : OpenOf(found->second);
}

void KernelNodes::KeepStatus(uint64_t node, const struct stat& status) {
  std::lock_guard lock(mutex_);
  if (auto found = nodes_.find(node); found != nodes_.end())
    found->second.status = std::make_unique<struct stat>(status);
}

bool KernelNodes::FindStatus(uint64_t node, struct stat* status) {
  std::lock_guard lock(mutex_);
  auto found = nodes_.find(node);
  if (found == nodes_.end() || found->second.status == nullptr) return false;
  if (S_ISDIR(found->second.status->st_mode) && !found->second.places.empty()) return false;
  *status = *found->second.status;
  return true;
}

void KernelNodes::DoubtData(uint64_t node) {
  std::lock_guard lock(mutex_);
  if (auto found = nodes_.find(node); found != nodes_.end()) found->second.has_doubtful_data = true;
}

bool KernelNodes::IsDataDoubtful(uint64_t node, uint64_t write_time, uint64_t change_time) {
  std::lock_guard lock(mutex_);
  auto found = nodes_.find(node);
  if (found == nodes_.end()) return false;
  Node& opened = found->second;
  const bool is_time_set = opened.write_time == write_time && opened.change_time != change_time;
  opened.write_time = write_time;
  opened.change_time = change_time;
  return std::exchange(opened.has_doubtful_data, false) || is_time_set;
}

void KernelNodes::SetOwner(uint64_t node, const std::optional<FileOwner>& owner) {
  std::lock_guard lock(mutex_);
  auto found = nodes_.find(node);
  if (found == nodes_.end()) return;
  found->second.owner = owner;
  found->second.owner_heard_at = GetTickCount64();
  ++found->second.owner_changes;
}

uint32_t KernelNodes::OwnerChanges(uint64_t node) {
  std::lock_guard lock(mutex_);
  auto found = nodes_.find(node);
  return found == nodes_.end() ? 0 : found->second.owner_changes;
}

void KernelNodes::LearnOwner(uint64_t node, const FileOwner& owner, uint32_t changes) {
  std::lock_guard lock(mutex_);
  auto found = nodes_.find(node);
  if (found == nodes_.end() || found->second.owner_changes != changes) return;
  found->second.owner = owner;
  found->second.owner_heard_at = GetTickCount64();
}

std::optional<FileOwner> KernelNodes::FindOwner(uint64_t node, uint64_t trusted_for) {
  std::lock_guard lock(mutex_);
  auto found = nodes_.find(node);
  if (found == nodes_.end() || GetTickCount64() - found->second.owner_heard_at >= trusted_for)
    return std::nullopt;
  return found->second.owner;
}

}  // namespace tarn::platform::driver
