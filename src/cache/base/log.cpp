#include "cache/base/log.h"

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <utility>
#include <vector>

#include "cache/base/locks.h"
#include "netlib/base/text/string.h"

namespace tarn {

namespace {

constexpr size_t kLongestLine = 1023;

struct Line {
  int level;
  std::u16string text;
};

std::atomic<int> log_level{LogLevel::kNothing};
std::mutex receiver_mutex;  // guards receiver
CacheLogReceiver* receiver = nullptr;

// Plain, as locks are still taken on threads whose other variables have ended.
thread_local std::vector<Line>* held_back = nullptr;
thread_local bool is_delivering = false;

std::u16string FormatNumber(const std::string& directive, const LogValue& value) {
  String text;
  std::string format = directive;
  if (value.is_long) format.insert(format.size() - 1, "I64");
  (void)(value.is_long ? text.Format(format.c_str(), value.number)
                       : text.Format(format.c_str(), static_cast<int32_t>(value.number)));
  return {text.Data(), text.Data() + std::char_traits<char>::length(text.Data())};
}

std::u16string FormatLine(const char* format, std::initializer_list<LogValue> values) {
  std::u16string line;
  auto value = values.begin();
  for (const char* at = format; *at != 0; ++at) {
    if (*at != '%' || value == values.end()) {
      line += static_cast<char16_t>(*at);
      continue;
    }
    std::string directive = "%";
    while (*++at >= '0' && *at <= '9') directive += *at;
    line += value->text ? value->text : FormatNumber(directive + *at, *value);
    ++value;
  }
  if (line.size() > kLongestLine) line.resize(kLongestLine);
  return line;
}

}  // namespace

class LogDelivery {
 public:
  static void Install(CacheLogReceiver& next) {
    next.deliveries_.Open();
    std::lock_guard lock(receiver_mutex);
    receiver = &next;
  }

  static void Remove(CacheLogReceiver& old) {
    {
      std::lock_guard lock(receiver_mutex);
      if (receiver == &old) receiver = nullptr;
    }
    old.deliveries_.Close();
  }

  static void Deliver(const Line& line) {
    std::unique_lock lock(receiver_mutex);
    if (receiver == nullptr || line.level > log_level) return;
    CacheLogReceiver& to = *receiver;
    OperationCount::Pass pass(to.deliveries_);  // it stays until this has ended
    lock.unlock();
    if (!pass) return;
    is_delivering = true;
    to.OnCacheLog(line.level, line.text.c_str());
    is_delivering = false;
  }
};

void CacheLogReceiver::Receive() {
  LogDelivery::Install(*this);
}
void CacheLogReceiver::StopReceiving() {
  LogDelivery::Remove(*this);
}

int CacheLogLevel() {
  return log_level;
}
void SetCacheLogLevel(int level) {
  log_level = level;
}

void CacheLogLine(int level, const char* format, std::initializer_list<LogValue> values) {
  if (is_delivering) return;
  try {
    Line line{level, FormatLine(format, values)};
    if (HeldCacheLocks() == 0) return LogDelivery::Deliver(line);
    if (held_back == nullptr) held_back = new std::vector<Line>;
    held_back->push_back(std::move(line));
  } catch (const std::bad_alloc&) {  // the line is lost, and nothing else
  }
}

bool HasHeldBackLog() {
  return held_back != nullptr;
}

void DeliverHeldBackLog() {
  std::unique_ptr<std::vector<Line>> lines(std::exchange(held_back, nullptr));
  if (lines == nullptr) return;
  for (const Line& line : *lines) LogDelivery::Deliver(line);
}

}  // namespace tarn
