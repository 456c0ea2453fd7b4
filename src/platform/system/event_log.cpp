#include "platform/system/event_log.h"

#include <syslog.h>

namespace tarn::platform {

namespace {

std::mutex recorder_mutex;  // guards recorder, and keeps it while an entry goes in
EventLogRecorder* recorder = nullptr;

int Priority(EventType type) {
  return type == EventType::kError ? LOG_ERR : type == EventType::kWarning ? LOG_WARNING : LOG_INFO;
}

}  // namespace

void ReportEvent(const EventLogEntry& entry) {
  syslog(LOG_USER | Priority(entry.type), "%s: %s", entry.source.c_str(), entry.message.c_str());
  std::lock_guard lock(recorder_mutex);
  if (recorder == nullptr) return;
  std::lock_guard entries_lock(recorder->mutex_);
  recorder->entries_.push_back(entry);
}

EventLogRecorder::EventLogRecorder() {
  std::lock_guard lock(recorder_mutex);
  recorder = this;
}

EventLogRecorder::~EventLogRecorder() {
  std::lock_guard lock(recorder_mutex);
  recorder = nullptr;
}

std::vector<EventLogEntry> EventLogRecorder::Entries() const {
  std::lock_guard lock(mutex_);
  return entries_;
}

}  // namespace tarn::platform
