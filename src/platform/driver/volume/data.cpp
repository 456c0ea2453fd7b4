// Reading and writing.
#include <sys/uio.h>

#include <algorithm>
#include <cerrno>

#include "platform/driver/volume/file_steps.h"
#include "platform/driver/volume/hidden_names.h"
#include "platform/errors.h"

namespace tarn::platform::driver {

namespace {

struct ReadRequest {
  enum : uint32_t { kPosition = 24, kCount = 32 };
};

struct WriteRequest {
  enum : uint32_t { kPosition = 24, kExtends = 32, kWritten = 8, kHasExtended = 12, kStatus = 20 };
};

Outcome<Buffer> ReadRouted(const File& file, uint64_t position, uint32_t count) {
  Outcome<Buffer> result;
  result.value = Buffer(count);
  size_t read = 0;
  result.error = ReadFile(file, position, result.value.data(), count, &read);
  result.value.Shorten(read);
  // Reading nothing is the end only if something was asked for: a count of 0 succeeds with an
  // empty buffer.
  if (result.error == 0 && read == 0 && count > 0) result.error = SystemError::kEndOfFile;
  return result;
}

// The request carries a bare pointer into the result's buffer, which has to live in this task
// until Send() is done. After an error the buffer is cut to 0 bytes, so that none of its content
// passes as data.
Task<Outcome<Buffer>> SendRead(OpenHandle& handle, uint64_t position, uint32_t count) {
  Outcome<Buffer> result;
  result.value = Buffer(count);
  Request request(RequestType::kRead, handle.file->record, handle.record);
  request.Set(ReadRequest::kPosition, position);
  request.Set(ReadRequest::kCount, count);
  request.SetPointer(Field::kBuffer, result.value.data());
  result.error = co_await handle.volume->channel->Send(request);
  result.value.Shorten(result.error == 0 ? request.Get<uint32_t>(Field::kBytes) : 0);
  co_return result;
}

struct Written {
  uint32_t count = 0;
  bool has_extended = false;
};

Task<Outcome<Written>> SendWrite(OpenHandle& handle, uint64_t position, std::span<const uint8_t> data,
                                 bool extends) {
  Outcome<Written> result;
  Request request(RequestType::kWrite, handle.file->record, handle.record);
  request.Set(WriteRequest::kPosition, position);
  request.Set(WriteRequest::kExtends, uint8_t{extends});
  request.SetBuffer(data.data(), data.size());
  result.error = co_await handle.volume->channel->Send(request);
  if (result.error != 0) co_return result;
  // The request may go through and the write still fail: the answer has a status of its own, and
  // beside it a count of what was written. That count is capped at the data's size, since
  // WriteBytes() works out the new end from it.
  result.error = request.Get<int>(WriteRequest::kStatus);
  result.value.count =
      std::min(request.Get<uint32_t>(WriteRequest::kWritten), static_cast<uint32_t>(data.size()));
  result.value.has_extended = request.Get<uint32_t>(WriteRequest::kHasExtended) != 0;
  co_return result;
}

// The library has set the new end before it wrote. What was not written must not stay behind as zeros.
Task<int> TakeBackEnd(OpenHandle& handle, uint64_t position, uint32_t written, uint64_t old_size) {
  // With an old size of 100, 20 bytes written at 100 give 120, and 5 at 90 leave 100. Nothing
  // written at 200 also gives 100, not 200.
  uint64_t end = written > 0 ? std::max(position + written, old_size) : old_size;
  co_return co_await SendSize(handle, end, kUnchanged);
}

}  // namespace

int CheckHandle(const OpenHandle& handle) {
  if (handle.is_closed) return SystemError::kInvalidHandle;
  return handle.record == 0 ? SystemError::kNotSupported : 0;
}

Task<Outcome<Buffer>> Read(HandlePtr handle, uint64_t position, uint32_t count) {
  if (handle->routed_file) co_return ReadRouted(*handle->routed_file, position, count);
  Turn& turn = handle->file->turn;
  const Call* call = co_await CurrentCall();
  // A thread that is already inside the alone turn reads without taking one, as Together() would
  // wait for that very turn to end.
  const bool is_inside =
      turn.IsTakenAlone() && handle->volume->channel->IsInTurn(call->originator.thread, turn);
  Turn::Hold hold;
  if (!is_inside) hold = co_await turn.Together();
  Outcome<Buffer> result(CheckHandle(*handle));
  if (result.error != 0) co_return result;
  // The count is cut to the known size here: at size 100, 50 bytes from 90 become 10, and from 100
  // they become 0 with kEndOfFile.
  if (!handle->volume->media.Has(Feature::kReadPastEnd)) {
    if (handle->file->is_stale || handle->file->has_other_names)
      co_await Refresh(*handle->file, *handle->volume);
    uint64_t size = handle->file->size;
    if (position >= size) result.error = count > 0 ? SystemError::kEndOfFile : 0;
    count = position >= size ? 0 : static_cast<uint32_t>(std::min<uint64_t>(count, size - position));
  }
  if (count == 0) co_return result;
  co_return co_await SendRead(*handle, position, count);
}

// Mostly one read tells: only the last byte that was known is there, and a few more.
Task<int> FindEnd(OpenFile& file) {
  constexpr uint32_t kPiece = 64 * 1024;
  const HandlePtr handle = AnyHandle(file);
  if (handle == nullptr) co_return 0;
  // The end lies between `end` and `beyond`. A read with bytes moves the first, an empty one the
  // second; a short read, or an empty one at `end` itself, settles it. If 100 bytes were known and
  // 40 are left, reads at 99 and 49 find nothing, and one at 24 finds 16 bytes: 24 + 16 = 40.
  uint64_t end = 0, beyond = INT64_MAX, step = kPiece;
  for (uint64_t position = std::max<uint64_t>(file.size, 1) - 1;;) {
    const Outcome<Buffer> read = co_await SendRead(*handle, position, kPiece);
    if (read.error != 0 && read.error != SystemError::kEndOfFile) co_return read.error;
    const size_t count = read.value.size();
    (count > 0 ? end : beyond) = position + count;
    if (count > 0 ? count < kPiece || end >= beyond : position == end) break;
    // Jumps double from 128 KiB on but stay within half of what is left, so a file that has grown
    // a lot takes few reads.
    position = end + std::min((beyond - end) / 2, step *= 2);
  }
  if (file.size.exchange(end) != end) file.NoteWrite();
  co_return 0;
}

Task<Outcome<uint32_t>> Write(HandlePtr handle, uint64_t position, Buffer data) {
  Outcome<uint32_t> written = co_await WriteBytes(handle, position, data.span());
  if (written.value > 0) written.error = 0;  // the next write tells why there was no more
  co_return written;
}

// The real file's end, wherever others have moved that: through another mount, or there.
static Outcome<uint32_t> AppendRouted(const File& file, std::span<const uint8_t> data) {
  Outcome<uint32_t> result;
  const iovec bytes = {const_cast<uint8_t*>(data.data()), data.size()};
  // RWF_APPEND makes the kernel ignore the offset of 0 and write at the end it finds at that
  // moment.
  const ssize_t written = pwritev2(file.Descriptor(), &bytes, 1, 0, RWF_APPEND);
  if (written < 0) return Outcome<uint32_t>(ErrorFromErrno(errno));
  result.value = static_cast<uint32_t>(written);
  return result;
}

static Outcome<uint32_t> WriteRouted(const File& file, uint64_t position, std::span<const uint8_t> data) {
  if (position == kAtEnd) return AppendRouted(file, data);
  Outcome<uint32_t> result;
  result.error = WriteFile(file, position, data.data(), data.size());
  if (result.error == 0) result.value = static_cast<uint32_t>(data.size());
  return result;
}

Task<Outcome<uint32_t>> WriteBytes(const HandlePtr& handle, uint64_t position,
                                   std::span<const uint8_t> data) {
  if (handle->routed_file) co_return WriteRouted(*handle->routed_file, position, data);
  Outcome<uint32_t> result;
  OpenFile& file = *handle->file;
  const bool appends = position == kAtEnd;
  uint64_t end = appends ? 0 : position + data.size();
  // The first test catches a sum that wraps around 64 bits, the second an end that no signed file
  // offset can hold.
  if (!appends && (end < position || end > uint64_t{INT64_MAX}))
    co_return Outcome<uint32_t>(SystemError::kInvalidParameter);
  // A write beyond the end moves it first, which would cut a longer one beside it.
  const bool is_alone = appends || end > file.size;
  Turn::Hold hold;
  if (is_alone)
    hold = co_await file.turn.Alone();
  else
    hold = co_await file.turn.Together();
  // Others may have moved its end, and be cut by a new one.
  const bool needs_end = appends || (is_alone && !handle->volume->media.Has(Feature::kWritesMoveEnd));
  // Marked stale, the size is asked for again before it decides where an append goes or whether
  // the end moves.
  if (needs_end && handle->volume->ChangesBehind()) file.is_stale = true;
  if (file.is_stale || file.has_other_names) co_await Refresh(file, *handle->volume);
  if (appends) position = file.size;
  if (appends) end = position + data.size();
  if (end > file.size && !is_alone) {  // it has become shorter
    // Released first: Alone() would otherwise wait for this task's own turn and never begin.
    hold.Release();
    hold = co_await file.turn.Alone();
    if (file.has_other_names) co_await Refresh(file, *handle->volume);
  }
  result.error = CheckHandle(*handle);
  if (result.error != 0) co_return result;
  // Read only now, as the size may have changed during the waits above.
  uint64_t old_size = file.size;
  bool extends = end > old_size;
  Outcome<Written> written = co_await SendWrite(*handle, position, data, extends);
  result.error = written.error;
  result.value = written.value.count;
  if (result.value > 0) file.NoteWrite();
  if (!extends) co_return result;
  file.has_new_size = true;
  // The end already stands at `end`, so a short write has to take the rest back. Otherwise the
  // file has grown only as far as bytes were written, and a short write that stops within the old
  // size must not shrink it.
  if (written.value.has_extended) {
    file.size = end;
    if (written.value.count < data.size())
      co_await TakeBackEnd(*handle, position, written.value.count, old_size);
  } else if (written.value.count > 0) {
    file.size = std::max(old_size, position + written.value.count);
  }
  co_return result;
}

// Shares the turn with reads and other writes, so it begins after an alone write that was queued
// before it. Without kFlush it succeeds and sends nothing.
Task<int> Flush(HandlePtr handle) {
  if (handle->routed_file) co_return FlushFileBuffers(*handle->routed_file);
  if (!handle->volume->media.Has(Feature::kFlush)) co_return 0;
  Turn::Hold hold = co_await handle->file->turn.Together();
  if (int error = CheckHandle(*handle)) co_return error;
  Request request(RequestType::kFlush, handle->file->record, 0);
  co_return co_await handle->volume->channel->Send(request);
}

Task<int> FlushVolume(VolumePtr volume) {
  if (!volume->media.Has(Feature::kFlush)) co_return 0;
  Request request(RequestType::kFlush);
  co_return co_await volume->channel->Send(request);
}

}  // namespace tarn::platform::driver
