#include "platform/driver/kernel/folder_guard.h"

#include <unistd.h>

#include <cerrno>
#include <chrono>

#include "platform/driver/kernel/helper.h"
#include "platform/errors.h"
#include "platform/files/kept_descriptor.h"
#include "platform/system/child_process.h"

namespace tarn::platform::driver {

namespace {

// What it is told, a line each; its end without a word is the process's.
//
// fusermount3 offers to wait itself, but looks into the folder before it frees it, as the superuser, who sees nothing of what
// another user mounts for himself; and it would free the folder of the next volume there. Only a dead one has no file system
// to ask; its attributes the kernel still knows.
// A log-out or a service's end signals all processes, and the folder is to be freed after that.
// The open file "abort" belongs to this one connection: once that has gone, nothing happens by it. Where a machine doesn't
// show it, root unmounts by force, which cuts off as well. The kernel gives the number of a volume that has gone to the next
// one, which may be in the same folder: that one answers.
// While a process dumps its memory all its threads wait, and it would for the one that waits for the volume. Nothing tells of
// that, so the guard looks now and then: from before the first request on, as each may be what the process breaks down in.
// Of a process that hangs often only one thread is left, and not its first. A list of its threads may lack that one while
// others end: their number counts.
constexpr const char* kProgram = R"sh(trap '' HUP INT PIPE QUIT TERM
cd /
cut_off() { echo 1 >&3; } 2>/dev/null
is_answered() { stat -f -- "$0" & sleep 1; ! kill -0 $!; }  # a dying thread may have taken its question
free_waiting() {
  cut_off || [ "$(findmnt -nr -o MAJ:MIN -M "$0")" != "0:$number" ] || is_answered || umount -f -- "$0"
}
hangs() {
  for i in 1 2 3 4 5 6 7 8 9 10; do
    grep -qsE '^State:.[^XZ]|^Threads:.([^1]|..)' "/proc/$1/status" || return
    sleep 0.1
  done
}
stop_watching() {
  [ -n "$watcher" ] || return
  read -r sleep <"/proc/$watcher/task/$watcher/children"
  kill -KILL "$watcher" $sleep
} 2>/dev/null
unmount() { /usr/bin/fusermount3 -u -q -z -- "$0"; } >/dev/null 2>&1
dumps_core() {  # asked each second: without a process for it
  while read -r name value; do
    [ "$name" != CoreDumping: ] || break
  done <"/proc/$1/status"
  [ "$value" = 1 ]
}
watch() {
  while [ -d "/proc/$1" ] && sleep 1; do
    ! dumps_core "$1" || free_waiting
  done
}
while read -r order connection; do
  case $order in
    connection)
      { command exec 3>"/sys/fs/fuse/connections/$connection/abort"; } 2>/dev/null
      number=$connection
      watch "$1" >/dev/null 2>&1 &
      watcher=$!
      echo ;;
    forget) is_free=1 ;;
    abort) cut_off ;;
    unmount)
      trap 'exec /usr/bin/fusermount3 -u -q -z -- "$0"' EXIT  # where no new process can be made
      unmount
      trap - EXIT
      is_free=1
      echo ;;
    leave) stop_watching; exit ;;
  esac
done
exec >/dev/null 2>&1  # what can't say its word to a process that has ended would fail
stop_watching
[ -z "$is_free" ] || { cut_off; exit; }
cut_off || ! hangs "$1" || free_waiting
[ -n "$number" ] || sleep 0.5  # fusermount3 may be about to mount
! /usr/bin/stat -f -- "$0" || exit
unmount)sh";

constexpr std::string_view kConnection = "connection ", kUnmount = "unmount\n", kLeave = "leave\n";

}  // namespace

int FolderGuard::Start(const std::string& folder) {
  if (int error = CheckHelper()) return error;
  process_ = getpid();
  thread_ = Thread::Start(0, [this, folder] { Run(folder); });
  if (thread_ == nullptr) return GetLastError();
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [this] { return start_error_.has_value(); });
  return *start_error_;
}

void FolderGuard::Watch(unsigned connection) {
  Order(std::string(kConnection) + std::to_string(connection) + "\n");
}

bool FolderGuard::Unmount() {
  return Order(kUnmount);
}

void FolderGuard::CutOff() {
  Order("abort\n");
}

void FolderGuard::ForgetFolder() {
  Order("forget\n");
}

void FolderGuard::Dismiss() {
  Order(kLeave);
  thread_.reset();
}

bool FolderGuard::Order(std::string_view order) {
  if (process_ != getpid()) return false;  // a forked child has no such thread
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [this] { return order_.empty(); });  // another thread's
  if (!is_there_) return false;
  order_ = order;
  changed_.notify_all();
  changed_.wait(lock, [this] { return order_.empty(); });
  return is_obeyed_;
}

// The guard's input ends with the last of those who can write to it. So nobody can but this thread, which waits for nothing
// that could keep it.
void FolderGuard::Run(const std::string& folder) {
  LeaveDescriptors();
  ChildProcess program;
  int error = program.CreatePipes();
  if (error == 0)
    error = program.StartOnItsOwn("/bin/sh", {"-c", kProgram, folder, std::to_string(process_)});
  std::unique_lock lock(mutex_);
  start_error_ = error;
  is_there_ = error == 0;
  changed_.notify_all();
  while (is_there_) Serve(program, lock);
}

void FolderGuard::Serve(ChildProcess& program, std::unique_lock<std::mutex>& lock) {
  changed_.wait(lock, [this] { return !order_.empty(); });
  is_obeyed_ = is_there_ = program.Write(order_.data(), order_.size()) == 0;
  // The connection's number may be another one's as soon as it has gone: it has to be found before that.
  const bool has_answer = order_ == kUnmount || order_ == kLeave || order_.starts_with(kConnection);
  if (is_obeyed_ && has_answer) {
    lock.unlock();  // programs still use the volume
    char answer;
    size_t count = 0;
    const bool has_ended = program.Read(&answer, sizeof answer, &count) != 0 || count == 0;
    lock.lock();
    is_there_ = !has_ended && order_ != kLeave;
  }
  order_.clear();
  changed_.notify_all();
}

}  // namespace tarn::platform::driver
