// A disk that is full for a moment. Tests make each change of files fail in its turn.
#pragma once

namespace tarn::platform {

// The change with this number, from 0 on, of those that follow fails with kDiskFull. One at a time.
class FailingFileChange {
 public:
  explicit FailingFileChange(int number);
  ~FailingFileChange();
  FailingFileChange(const FailingFileChange&) = delete;
  FailingFileChange& operator=(const FailingFileChange&) = delete;

  bool HasFailed() const;
};

// For the platform's own functions that need room on the disk: an error number, also the thread's last error.
[[nodiscard]] int CountFileChange();

}  // namespace tarn::platform
