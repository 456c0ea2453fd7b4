// What a program asks the machine to announce or to do: drives that come and go, changes for the shell, network shares,
// a shutdown. Nothing here has such an audience: the requests are kept for tests, and no machine is ever shut down.
//
//   NoticeRecorder recorder;                                 // one at a time
//   StorLibAddMountingPoint(…);
//   CHECK(recorder.Notices().back().kind == NoticeKind::kDriveBroadcast);
#pragma once

#include <cstdint>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

namespace tarn::platform {

// A network share of this machine. Shares live as long as the process.
struct Share {
  std::u16string name;
  std::u16string path;
  bool read_only = false;
};
constexpr int kShareExists = 2118;
constexpr int kNoSuchShare = 2310;

void BroadcastDeviceChange(uint32_t event, uint32_t unit_mask);  // bit 0 is drive A
void SHChangeNotify(uint32_t event, std::u16string_view path);
[[nodiscard]] int NetShareAdd(const Share& share);
[[nodiscard]] int NetShareDel(std::u16string_view name);
struct Shutdown {
  std::u16string_view message;  // for who is logged on; may be empty
  uint32_t timeout = 0;         // in seconds, for programs to end
  bool force = false;           // also those that don't
  bool restart = false;
};
void InitiateSystemShutdown(const Shutdown& shutdown);

enum class NoticeKind { kDriveBroadcast, kShell, kShareAdded, kShareDeleted, kShutdown };

struct Notice {
  NoticeKind kind;
  uint32_t event = 0;      // the broadcast's or the shell's number; of a shutdown 1 restart, 2 force
  uint32_t unit_mask = 0;  // of a broadcast
  std::u16string text;     // the shell's path, the share's name, the message of a shutdown
  uint32_t timeout = 0;    // of a shutdown
};

class NoticeRecorder {
 public:
  NoticeRecorder();
  ~NoticeRecorder();
  NoticeRecorder(const NoticeRecorder&) = delete;
  NoticeRecorder& operator=(const NoticeRecorder&) = delete;

  std::vector<Notice> Notices() const;

 private:
  friend void Record(Notice notice);

  mutable std::mutex mutex_;  // guards notices_
  std::vector<Notice> notices_;
};

}  // namespace tarn::platform
