// The machine's event log: entries go to syslog, and to a recorder while a test has one.
#pragma once

#include <cstdint>
#include <mutex>
#include <string>
#include <vector>

namespace tarn::platform {

enum class EventType : uint16_t { kError = 1, kWarning = 2, kInformation = 4 };

struct EventLogEntry {
  std::string source;
  EventType type = EventType::kError;
  std::string message;
  std::vector<uint8_t> data;
};

void ReportEvent(const EventLogEntry& entry);

// Collects what is reported while it lives; one at a time.
class EventLogRecorder {
 public:
  EventLogRecorder();
  ~EventLogRecorder();
  EventLogRecorder(const EventLogRecorder&) = delete;
  EventLogRecorder& operator=(const EventLogRecorder&) = delete;

  std::vector<EventLogEntry> Entries() const;

 private:
  friend void ReportEvent(const EventLogEntry& entry);

  mutable std::mutex mutex_;  // guards entries_
  std::vector<EventLogEntry> entries_;
};

}  // namespace tarn::platform
