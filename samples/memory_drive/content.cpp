/*
 * Keeps a file's bytes in a map of pieces of up to 1 MiB and counts the memory of all files in one
 * shared number. Read and Write cut their range at the borders of pieces; what no piece holds
 * reads as zeros. Write asks for room before a piece grows, and Resize gives memory back and cuts
 * off what lies behind the end.
 */
#include "content.h"

#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <string>

namespace {

constexpr uint64_t kPiece = 1024 * 1024;

// Calls `work` with each piece's number, the place in it, and what of the range lies there.
template <typename Work>
bool ForEachPiece(uint64_t position, size_t count, Work work) {
  // Ten bytes at 1,048,570 become 6 at the end of piece 0 and 4 at the start of piece 1. A false
  // from `work` ends it at once.
  for (size_t done = 0; done < count;) {
    const uint64_t at = position + done, in_piece = at % kPiece;
    const size_t part = std::min<uint64_t>(count - done, kPiece - in_piece);
    if (!work(at / kPiece, in_piece, done, part)) return false;
    done += part;
  }
  return true;
}

// The machine's memory, or what its container or service may take of it: who takes more is killed.
int64_t MemoryOfProcess() {
  int64_t limit = sysconf(_SC_PHYS_PAGES) * sysconf(_SC_PAGESIZE);
  std::ifstream groups("/proc/self/cgroup");
  for (std::string line;
       std::getline(groups, line);) {  // "0::/group", or "4:memory:/group" on older machines
    const bool is_old = line.find(":memory:") != line.npos;
    if (!is_old && !line.starts_with("0::")) continue;
    const std::filesystem::path top = is_old ? "/sys/fs/cgroup/memory" : "/sys/fs/cgroup";
    std::filesystem::path group = line.substr(line.find('/') + 1);
    // A group above may allow less than the process's own, so it goes up to the top and keeps the
    // smallest. A file that is missing or says "max" gives no number and changes nothing.
    for (bool is_top = false; !is_top; group = group.parent_path()) {
      is_top = group.empty();
      int64_t own = 0;
      if (std::ifstream(top / group / (is_old ? "memory.limit_in_bytes" : "memory.max")) >> own)
        limit = std::min(limit, own);
    }
  }
  return limit;
}

}  // namespace

int64_t Content::Room() {
  static const int64_t room = MemoryOfProcess() / 2;
  return room;
}

void Content::Resize(uint64_t size) {
  // Starts at the piece in which the new end lies: that one keeps what is before the end, those
  // behind it go. Bytes left there would show up again if the file grew later.
  for (auto last = pieces_.lower_bound(size / kPiece); last != pieces_.end();) {
    std::vector<char>& piece = last->second;
    const size_t kept = last->first == size / kPiece ? std::min(piece.size(), size % kPiece) : 0;
    if (kept < piece.size()) {
      // Memory is counted by capacity, so it is taken off before the change and added again after
      // it.
      used_ -= static_cast<int64_t>(piece.capacity());
      piece.resize(kept);
      piece.shrink_to_fit();
      used_ += static_cast<int64_t>(piece.capacity());
    }
    last = kept == 0 ? pieces_.erase(last) : std::next(last);
  }
  size_ = size;
}

void Content::Read(uint64_t position, char* bytes, size_t count) const {
  ForEachPiece(position, count, [&](uint64_t number, size_t from, size_t done, size_t part) {
    auto piece = pieces_.find(number);
    const size_t there = piece == pieces_.end() ? 0 : piece->second.size();
    // With 100 bytes in the piece, 50 wanted from 80 on are 20 stored ones and 30 zeros.
    const size_t kept = std::min(part, there - std::min(from, there));
    if (kept > 0) std::memcpy(bytes + done, piece->second.data() + from, kept);
    std::memset(bytes + done + kept, 0, part - kept);
    return true;
  });
}

bool Content::Write(uint64_t position, const char* bytes, size_t count) {
  const bool has_room =
      ForEachPiece(position, count, [&](uint64_t number, size_t from, size_t done, size_t part) {
        std::vector<char>& piece = pieces_[number];
        const size_t old_room = piece.capacity(), end = from + part;
        if (end > old_room) {  // it grows faster than it is filled, or each small write would copy it
          // Needing 5000 bytes with room for 4096 makes it 8192, but never more than a whole
          // piece.
          const size_t room = std::min<size_t>(std::max(end, 2 * old_room), kPiece);
          const auto more = static_cast<int64_t>(room - old_room);
          if (used_ + more > Room()) return false;
          piece.reserve(room);
          used_ += more;
        }
        if (piece.size() < end) piece.resize(end);
        std::memcpy(piece.data() + from, bytes + done, part);
        return true;
      });
  // After a failure this drops what was added behind the old end. Bytes before it that were
  // already overwritten stay so.
  Resize(has_room ? std::max(size_, position + count) : size_);  // nothing stays behind the end
  return has_room;
}
