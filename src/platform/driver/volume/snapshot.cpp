/*
 * Copies who has which path open into a list, then answers from that copy, so later opens and
 * closes don't disturb it. Take has to come first; it also puts the position back to the start.
 */
#include "platform/driver/volume/snapshot.h"

#include "platform/driver/tasks/programs.h"
#include "platform/errors.h"

namespace tarn::platform::driver {

int Snapshot::Take(Volume& volume) {
  entries_.clear();
  next_ = 0;
  for (const std::shared_ptr<OpenFile>& file : volume.files.All()) {
    // PathOf takes the mutex of OpenFiles, which must come before the file's own.
    std::u16string path = volume.files.PathOf(*file);
    std::lock_guard lock(file->mutex);
    for (const OpenHandle* handle : file->handles)
      entries_.push_back({handle->originator.process, file->IsDirectory(), path, {}});
  }
  for (Entry& entry : entries_)
    if (ProgramOf(entry.process, &entry.program) != 0) entry.program.clear();
  return 0;
}

int Snapshot::AnswerCount(ControlCall& call) const {
  const uint32_t answer[] = {0, static_cast<uint32_t>(entries_.size()), 0};
  return call.Answer(answer, sizeof answer);
}

int Snapshot::AnswerNext(ControlCall& call) {
  if (call.input.size() < sizeof(uint32_t)) return SystemError::kInvalidParameter;
  if (next_ >= entries_.size()) return SystemError::kEndOfFile;
  const Entry& entry = entries_[next_];
  auto room = call.Input<uint32_t>();
  auto path_bytes = static_cast<uint32_t>(entry.path.size() * 2);
  auto program_bytes = static_cast<uint32_t>(entry.program.size() * 2);
  const uint32_t header[] = {entry.process, entry.is_folder, path_bytes, program_bytes};
  if (int error = call.Answer(header, sizeof header)) return error;
  // The upper half of room is for the path, the lower for the program: 0x00200010 allows 32 and 16
  // bytes. The header with the sizes has been answered by then, and next_ stays, so the same entry
  // can be asked for again.
  if (path_bytes > room >> 16 || program_bytes > (room & 0xFFFF)) return SystemError::kMoreData;
  constexpr uint64_t kPadding = 0;
  call.Answer(entry.path.data(), path_bytes);
  // Pads the path to a multiple of 8: 10 bytes get 6 more, 16 get none.
  call.Answer(&kPadding, (8 - path_bytes % 8) % 8);
  if (int error = call.Answer(entry.program.data(), program_bytes)) return error;
  ++next_;
  return 0;
}

}  // namespace tarn::platform::driver
