/*
 * Builds and recognizes names of a fixed start and 16 lower-case hex digits. An ArrivingName has 8
 * digits from StartOfArriving, 4 of the run and 4 of a counter, and stays in used_ as long as it
 * lives. The other two makers fill all 16 at once, from a checksum or by chance.
 */
#include "arriving_names.h"

#include <atomic>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <functional>
#include <iterator>
#include <random>
#include <system_error>

#include "checksum.h"

static constexpr char kStart[] = ".arriving-";

static std::string Digits(size_t number, int count) {
  // Written at full width, of which the last `count` digits are returned: 0x1234abcd and 4 give
  // "abcd".
  char text[2 * sizeof number + 1];
  std::snprintf(text, sizeof text, "%0*zx", static_cast<int>(sizeof text) - 1, number);
  return text + sizeof text - 1 - count;
}

bool IsArrivingName(const std::string& name) {
  constexpr size_t kLength = sizeof kStart - 1, kDigits = 16;
  return name.starts_with(kStart) && name.size() == kLength + kDigits &&
         name.find_first_not_of("0123456789abcdef", kLength) == std::string::npos;
}

std::string StartOfArriving(const std::string& place) {
  std::ifstream file("/etc/machine-id");
  const std::string machine(std::istreambuf_iterator<char>(file), {});
  std::error_code ignored;  // it may be ""
  const std::string path = std::filesystem::absolute(place, ignored);
  return kStart + Digits(std::hash<std::string>()(machine + path), 8);
}

static std::string NewName(const std::string& start) {
  // Drawn once per run, so that names left by an earlier one with the same start are unlikely to
  // come again.
  static const size_t run = std::random_device()();
  static std::atomic<size_t> count = 0;
  return start + Digits(run, 4) + Digits(++count, 4);
}

ArrivingName::ArrivingName(const std::string& start) : text_(NewName(start)) {
  const std::lock_guard lock(mutex_);
  used_.insert(text_);
}

ArrivingName::~ArrivingName() {
  const std::lock_guard lock(mutex_);
  used_.erase(text_);
}

bool ArrivingName::IsUsed(const std::string& name) {
  // Knows only the names of this process.
  const std::lock_guard lock(mutex_);
  return used_.contains(name);
}

std::string ArrivingNameFor(const std::string& name, size_t use) {
  // Depends on nothing but the name and the use; the next use gives the next number.
  return kStart +
         Digits(static_cast<size_t>(AddToChecksum(kFirstChecksum, name.data(), name.size())) + use, 16);
}

std::string RandomArrivingName() {
  std::random_device random;
  return kStart + Digits(size_t{random()} << 32 | random(), 16);
}
