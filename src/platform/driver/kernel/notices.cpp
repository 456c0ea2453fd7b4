#include "platform/driver/kernel/notices.h"

#include <sys/stat.h>

#include <algorithm>
#include <thread>

#include "platform/driver/kernel/calls.h"
#include "platform/driver/kernel/conversions.h"
#include "platform/errors.h"

namespace tarn::platform::driver {

namespace {

constexpr size_t kMostThreads = 32;
constexpr std::chrono::milliseconds kLongest(20);  // what is on its way for longer is held up
constexpr std::chrono::microseconds kStep(500);    // who waits looks each time whether it is

}  // namespace

int KernelNotices::Start() {
  threads_.reserve(kMostThreads);
  on_their_way_.reserve(kMostThreads);
  std::lock_guard lock(mutex_);
  return StartThread();
}

int KernelNotices::StartThread() {
  ++running_;
  std::unique_ptr<Thread> thread = Thread::Start(0, [this] {
    Run();
    --running_;
  });
  if (thread == nullptr) {
    --running_;
    return GetLastError();
  }
  threads_.push_back(std::move(thread));
  return 0;
}

void KernelNotices::Add(const Change& change) {
  const uint32_t action = change.action & ChangeAction::kMask;
  Push(change.path, action == ChangeAction::kWritten       ? Stale::kData
                    : action == ChangeAction::kDataChanged ? Stale::kFile
                    : action == ChangeAction::kModified    ? Stale::kName
                                                           : Stale::kFolders);
  if (!change.new_path.empty()) Push(change.new_path, Stale::kFolders);
}

void KernelNotices::AddMissing() {
  Widen(Scope::kMissing);
}

void KernelNotices::AddAll() {
  Widen(Scope::kAll);
}

uint64_t KernelNotices::AddData(uint64_t node, uint64_t begin, uint64_t size) {
  return Push({}, Stale::kData, node, begin, size);
}

uint64_t KernelNotices::Push(std::u16string_view path, Stale stale, uint64_t node, uint64_t begin,
                             uint64_t size) {
  try {
    Notice notice = {std::u16string(path), stale, node, begin, size};
    std::lock_guard lock(mutex_);
    if (!notices_.empty() && notices_.back() == notice) return added_count_;
    notices_.push_back(std::move(notice));
    changed_.notify_one();
    return ++added_count_;
  } catch (const std::bad_alloc&) {
    AddAll();
    return 0;
  }
}

void KernelNotices::Widen(Scope scope) {
  std::lock_guard lock(mutex_);
  scope_ = std::max(scope_, scope);
  changed_.notify_one();
}

bool KernelNotices::IsSending() {
  std::lock_guard lock(mutex_);
  return sending_ > 0 || scope_ != Scope::kNone || !notices_.empty();
}

// A notice may be held up by a request that needs what our caller has locked: then he waits in vain each time. Now and then that
// may happen, but in the long run it takes him no more than a tenth of his time.
bool KernelNotices::AwaitSent() {
  constexpr std::chrono::milliseconds kPrice(200), kCredit(2000);
  std::unique_lock lock(mutex_);
  for (const uint64_t last = added_count_; !is_over_ && SentCount() < last; sent_.wait_for(lock, kStep)) {
    const uint64_t next = SentCount() + 1;
    if (Clock::now() + kCredit < paid_at_) return false;
    if (!IsHeldUp(next, kLongest)) continue;
    // Several may have waited for the same one.
    if (std::exchange(held_up_, next) != next) paid_at_ = std::max(paid_at_, Clock::now()) + kPrice;
    return false;
  }
  return true;
}

// The kernel may have locked a page until the write is answered. Nobody reads that meanwhile, so the notice, which waits for it, may
// come later.
void KernelNotices::AwaitData(uint64_t number) {
  constexpr std::chrono::milliseconds kMoment(1);
  std::unique_lock lock(mutex_);
  while (!is_over_ && !IsSent(number) && !IsHeldUp(number, kMoment)) sent_.wait_for(lock, kStep);
}

void KernelNotices::Cancel() {
  std::lock_guard lock(mutex_);
  is_over_ = true;
  changed_.notify_all();
  sent_.notify_all();
}

void KernelNotices::Stop() {
  Cancel();
  std::vector<std::unique_ptr<Thread>> threads;
  {
    std::lock_guard lock(mutex_);
    threads.swap(threads_);
  }
}

uint64_t KernelNotices::SentCount() const {
  const auto first = std::ranges::min_element(on_their_way_, {}, &OnItsWay::number);
  return first != on_their_way_.end() ? first->number - 1 : added_count_ - notices_.size();
}

bool KernelNotices::IsSent(uint64_t number) const {
  return number <= added_count_ - notices_.size() &&
         std::ranges::find(on_their_way_, number, &OnItsWay::number) == on_their_way_.end();
}

bool KernelNotices::IsHeldUp(uint64_t number, Clock::duration longest) const {
  const auto found = std::ranges::find(on_their_way_, number, &OnItsWay::number);
  if (found != on_their_way_.end()) return Clock::now() - found->begun >= longest;
  return sending_ == threads_.size();  // nobody is left to send it
}

// One thread sends, as that is quick. Another one waits in case it is held up, and then takes its place.
void KernelNotices::Run() {
  std::unique_lock lock(mutex_);
  for (;;) {
    changed_.wait(lock, [this] { return is_over_ || scope_ != Scope::kNone || !notices_.empty(); });
    if (is_over_) return;
    if (turn_ != 0) {
      const auto goes_on = [this, turn = turn_] { return is_over_ || turn_ != turn; };
      if (!changed_.wait_for(lock, kLongest, goes_on)) turn_ = 0;
      continue;
    }
    const uint64_t turn = turn_ = ++begun_count_;
    if (++sending_ == threads_.size() && sending_ < kMostThreads) (void)StartThread();
    SendNext(lock);
    --sending_;
    if (turn_ == turn) turn_ = 0;
  }
}

// The kernel throws away a file's status when a notice overtakes it, and keeps the one before. Of the volume's own folder
// there may be none yet: it would let in nobody but root.
void KernelNotices::SendNext(std::unique_lock<std::mutex>& lock) {
  constexpr auto kForMemory = std::chrono::milliseconds(10);
  const Scope scope = std::exchange(scope_, Scope::kNone);
  const uint64_t number = added_count_ - notices_.size() + 1;
  Notice notice;
  if (scope == Scope::kNone) {
    notice = std::move(notices_.front());
    notices_.pop_front();
    on_their_way_.push_back({number, Clock::now()});
  }
  lock.unlock();
  std::call_once(is_folder_known_, [this] {
    struct stat unused;
    stat(folder_.c_str(), &unused);
  });
  try {
    scope == Scope::kNone ? Send(notice) : Send(scope);
  } catch (const std::bad_alloc&) {
    std::this_thread::sleep_for(kForMemory);
    AddAll();
  }
  lock.lock();
  if (scope != Scope::kNone) return;
  std::erase_if(on_their_way_, [&](const OnItsWay& sent) { return sent.number == number; });
  sent_.notify_all();
}

// What the kernel doesn't know needs no notice; but it may keep that a name is missing.
void KernelNotices::Send(const Notice& notice) {
  const std::u16string& path = notice.path;
  const uint64_t node = notice.node != 0 ? notice.node : nodes_.FindNode(path);
  if (notice.stale != Stale::kData) nodes_.SetOwner(node, {});
  const auto begin = static_cast<off_t>(notice.begin), size = static_cast<off_t>(notice.size);
  if (node != 0) fuse_lowlevel_notify_inval_inode(session_, node, begin, size);
  if (notice.stale < Stale::kName) return;
  const uint64_t folder = nodes_.FindNode(FolderOf(path));
  if (folder == 0 || NameOf(path).empty()) return;
  fuse_lowlevel_notify_inval_inode(session_, folder, 0, 0);
  SendName(folder, path);
  if (notice.stale < Stale::kFolders) return;
  // Another folder may be there now. Of the old one the kernel keeps what leads to programs that are in it, or have a file open.
  for (uint64_t inside : nodes_.FoldersIn(node)) {
    nodes_.SetOwner(inside, {});
    fuse_lowlevel_notify_inval_inode(session_, inside, 0, 0);
  }
}

// Without its name, programs in a folder don't know where they are until somebody looks: getcwd() fails. In one that was moved
// behind the kernel's back rename() does, too: the kernel can't take it along meanwhile.
void KernelNotices::SendName(uint64_t folder, std::u16string path) {
  const std::string name = HostName(NameOf(path), separators_);
  fuse_lowlevel_notify_inval_entry(session_, folder, name.c_str(), name.size());
  if (!nodes_.IsFolder(nodes_.FindNode(path))) return;
  std::ranges::replace(path, u'\\', u'/');
  struct stat unused;
  stat((folder_ + HostName(path, separators_)).c_str(), &unused);
}

// The names of files stay: taken away, programs in a folder would no longer know where they are. Whoever comes by one asks for
// the file, and hears when it has gone. Nor is a name missing that the kernel knows by now. Where all is told anew it may have missed the
// answer, but not if a program has the file open.
void KernelNotices::Send(Scope scope) {
  for (const auto& [folder, name] : nodes_.TakeMissing()) {
    std::u16string path;
    if (!nodes_.FindPath(folder, &path)) continue;
    path = PathIn(path, name);
    const bool is_there = nodes_.IsRemembered(folder, name) &&
                          (scope == Scope::kMissing || !nodes_.FindFiles(nodes_.FindNode(path)).empty());
    if (!is_there) SendName(folder, path);
  }
  if (scope != Scope::kAll) return;
  for (uint64_t node : nodes_.All()) {
    nodes_.SetOwner(node, {});
    fuse_lowlevel_notify_inval_inode(session_, node, 0, 0);
  }
}

}  // namespace tarn::platform::driver
