/*
 * Reads and writes a file through one 4096-byte buffer, which holds either bytes read ahead or
 * bytes still to be written. Reading, moving elsewhere, flushing, changing the length and closing
 * first write what is pending, while Write drops what was read ahead. As long as bytes are
 * pending, position_ is right behind them, which is what lets Write append. Operations on the file
 * begin with Check, which sets or clears the last error. A Write that returns 0 may have reached
 * only the buffer, and its disk error then comes from a later call.
 */
#include "vault/storage/block_file_stream.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "platform/errors.h"
#include "platform/files/copy.h"
#include "platform/files/scattered.h"

namespace tarn::vault {

// When the file can't be opened, the next operation replaces the error with kNotOpen, so the last
// error must be read right after construction.
BlockFileStream::BlockFileStream(std::u16string_view folder, std::u16string_view directory,
                                 std::u16string_view name, bool reads, bool writes)
    : reads_(reads), writes_(writes) {
  const std::u16string path = std::u16string(folder) + u'/' + std::u16string(directory);
  // Else one that is missing shows when the file is opened.
  if (platform::CreatePrivateDirectory(path.c_str()) == platform::SystemError::kDiskFull) {
    Record(platform::SystemError::kDiskFull);
    return;
  }
  const unsigned access =
      (reads ? platform::FileAccess::kRead : 0u) | (writes ? platform::FileAccess::kWrite : 0u);
  Record(platform::CreateFile((path + u'/' + std::u16string(name)).c_str(),
                              {.access = access,
                               .share = platform::FileShare::kNone,
                               .disposition = platform::Disposition::kOpenAlways,
                               .owner_only = true},
                              &file_));
}

BlockFileStream::~BlockFileStream() {
  // An error of this last write is lost with the stream; whoever needs it calls Close first and
  // reads the last error.
  if (file_.IsOpen()) BlockFileStream::Close();
}

int BlockFileStream::Check(bool has_access) {
  if (!file_.IsOpen()) return Record(BlockFileError::kNotOpen);
  return Record(has_access ? 0 : int{BlockFileError::kNoAccess});
}

int BlockFileStream::WritePending() {
  if (pending_ == 0) return 0;
  // On failure pending_ and buffer_at_ stay as they are, so the next try writes the same bytes to
  // the same place.
  if (int error = platform::WriteFile(file_, buffer_at_, buffer_.data(), pending_)) return error;
  pending_ = 0;
  return 0;
}

int BlockFileStream::Read(void* buffer, int32_t count, int32_t* read) {
  *read = 0;
  if (int error = Check(reads_)) return error;
  if (int error = WritePending()) return Record(error);
  auto* out = static_cast<uint8_t*>(buffer);
  for (size_t left = static_cast<size_t>(std::max(count, 0)); left > 0;) {
    // Seek doesn't clear what was read ahead, so the position can lie outside it, on either side.
    if (position_ < buffer_at_ || position_ >= buffer_at_ + ahead_) {
      // From 4096 bytes on, the caller's memory is filled directly and by a single read, so *read
      // can be less than count.
      const bool is_direct = left >= buffer_.size();
      size_t got = 0;
      if (int error = platform::ReadFile(file_, position_, is_direct ? out : buffer_.data(),
                                         is_direct ? left : buffer_.size(), &got))
        return Record(error);
      // The end of the file is no error; *read tells how much came before it.
      if (got == 0) return 0;
      if (is_direct) {
        *read += static_cast<int32_t>(got);
        position_ += got;
        return 0;
      }
      buffer_at_ = position_;
      ahead_ = static_cast<uint32_t>(got);
    }
    const size_t start = position_ - buffer_at_;
    const size_t part = std::min<size_t>(left, ahead_ - start);
    std::memcpy(out, buffer_.data() + start, part);
    out += part;
    left -= part;
    position_ += part;
    *read += static_cast<int32_t>(part);
  }
  return 0;
}

int BlockFileStream::Write(const void* buffer, int32_t count, int32_t* written) {
  *written = 0;
  if (int error = Check(writes_)) return error;
  ahead_ = 0;
  const auto* bytes = static_cast<const uint8_t*>(buffer);
  size_t left = static_cast<size_t>(std::max(count, 0));
  if (pending_ > 0) {
    // With 4000 bytes pending and 200 new ones, 96 fill the buffer, it is written, and the other
    // 104 start a new one below. If all fit, even exactly, nothing is written yet.
    const uint32_t part = static_cast<uint32_t>(std::min<size_t>(left, buffer_.size() - pending_));
    std::memcpy(buffer_.data() + pending_, bytes, part);
    pending_ += part;
    if (part < left)
      if (int error = WritePending()) {
        pending_ -= part;  // the caller will bring them again
        return Record(error);
      }
    bytes += part;
    left -= part;
    position_ += part;
    *written = static_cast<int32_t>(part);
  }
  // If anything is left here, nothing is pending and the buffer is free. Should this write fail,
  // *written and position_ already count the part taken above, and the caller can go on behind it.
  if (left >= buffer_.size()) {
    if (int error = platform::WriteFile(file_, position_, bytes, left)) return Record(error);
  } else if (left > 0) {
    std::memcpy(buffer_.data(), bytes, left);
    buffer_at_ = position_;
    pending_ = static_cast<uint32_t>(left);
  }
  position_ += left;
  *written += static_cast<int32_t>(left);
  return 0;
}

int BlockFileStream::Seek(int64_t offset, int origin, int64_t* position) {
  *position = 0;
  if (int error = Check(true)) return error;
  int64_t from = 0;
  if (origin == SeekOrigin::kCurrent) from = static_cast<int64_t>(position_);
  if (origin == SeekOrigin::kEnd) from = GetLength();
  // GetLength reports failure as -1, which must not be used as a place to count from.
  if (error_ != 0) return error_;
  if (from + offset < 0) return Record(platform::SystemError::kSeek);
  const uint64_t target = static_cast<uint64_t>(from + offset);
  // Pending bytes may wait only if the position stays, or the next Write would append to them what
  // belongs elsewhere. Asking for the position with offset 0 thus costs no write.
  if (target != position_)
    if (int error = WritePending()) return Record(error);
  position_ = target;
  *position = static_cast<int64_t>(position_);
  return 0;
}

int BlockFileStream::Flush() {
  if (int error = Check(true)) return error;
  if (!writes_) return 0;
  if (int error = WritePending()) return Record(error);
  // Stands behind WritePending, so that pending bytes still get into the file after a flush was
  // refused. That first refusal is then repeated for the life of the stream.
  if (flush_error_ != 0) return Record(flush_error_);
  flush_error_ = platform::FlushFileBuffers(file_);
  if (flush_error_ != 0) WriteAnew();
  return Record(flush_error_);
}

// Uses the buffer for copying, so nothing may be pending; Flush has written it before. Failed
// writes are passed over, since flush_error_ already holds the error to report.
void BlockFileStream::WriteAnew() {
  ahead_ = 0;
  size_t got = 0;
  for (uint64_t at = 0; platform::ReadFile(file_, at, buffer_.data(), buffer_.size(), &got) == 0 && got > 0;
       at += got)
    (void)platform::WriteFile(file_, at, buffer_.data(), got);
}

void BlockFileStream::Close() {
  if (Check(true) != 0) return;
  // The file is closed even if this fails, and this error goes before that of closing.
  const int lost = WritePending();
  const int error = platform::CloseHandle(&file_);
  Record(lost != 0 ? lost : error);
}

bool BlockFileStream::Can(StreamAbility ability) const {
  return reads_ && (ability != StreamAbility::kWrite || writes_);
}

int BlockFileStream::SetLength(int64_t length) {
  if (int error = Check(true)) return error;
  // Written later, these bytes could lengthen the file again: 100 bytes pending at 0 would undo a
  // length of 0.
  if (int error = WritePending()) return Record(error);
  ahead_ = 0;
  // What had room before may not have it at the new length, so the next FindRoom must ask the
  // system.
  room_start_ = room_end_ = 0;
  return Record(platform::LengthenFile(file_, static_cast<uint64_t>(length)));
}

int BlockFileStream::FindRoom(int64_t position, int64_t count) {
  constexpr int64_t kUnit = 4096;  // or each small write would ask the system
  if (int error = Check(writes_)) return error;
  if (position >= room_start_ && position + count <= room_end_) return 0;
  // Position 5000 with count 100 reserves 4096 to 8192, so a following call for 5100 with count
  // 3000 returns without asking the system.
  const int64_t start = position / kUnit * kUnit, end = (position + count + kUnit - 1) / kUnit * kUnit;
  if (int error =
          platform::ReserveFile(file_, static_cast<uint64_t>(start), static_cast<uint64_t>(end - start),
                                platform::Reserve::kWithoutLength))
    return Record(error);
  room_start_ = start;
  room_end_ = end;
  return 0;
}

// Includes bytes that are still pending, and clears the last error even when the file isn't open.
int64_t BlockFileStream::GetPosition() {
  error_ = 0;
  return static_cast<int64_t>(position_);
}

int64_t BlockFileStream::GetLength() {
  if (Check(true) != 0) return -1;
  uint64_t size = 0;
  if (Record(platform::GetFileSize(file_, &size)) != 0) return -1;
  // Pending bytes can reach past the file's end: size 4096 with 100 bytes pending at 4096 gives
  // 4196. If they only overwrite the middle, the size stands.
  return static_cast<int64_t>(std::max(size, pending_ > 0 ? buffer_at_ + pending_ : 0));
}

}  // namespace tarn::vault
