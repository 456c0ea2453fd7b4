#include "cached_folder.h"

#include <fcntl.h>

#include <cerrno>
#include <cstdio>

namespace {

constexpr int64_t kPiece = 1 << 20;
constexpr int32_t kVersionTag = 1;  // what the folder had when the cache last looked
constexpr int32_t kWithChanges = 0x1;

// One file has one name.
bool IsName(const std::string& name) {
  const std::string path = "/" + name + "/";
  return path.find("//") == std::string::npos && path.find("/./") == std::string::npos &&
         path.find("/../") == std::string::npos;
}

void ShowStatus(const Event& event) {
  static std::string last;  // the control task alone reports
  const std::string line = "... " + std::to_string(event.Int64(TarnCache_Status_UnflushedDataSize)) +
                           " bytes in " + std::to_string(event.Int(TarnCache_Status_UnflushedFileCount)) +
                           " files wait\n";
  if (line == last) return;
  last = line;
  std::fputs(line.c_str(), stdout);
  std::fflush(stdout);
}

}  // namespace

// Events

int32_t CachedFolder::OnEvent(int64_t user_data, int32_t event_id, int32_t count, int64_t* values,
                              int32_t* lengths) {
  auto* folder = reinterpret_cast<CachedFolder*>(static_cast<intptr_t>(user_data));
  const Event event(count, values, lengths);
  if (event_id == TarnCache_Event_ReadData) folder->OnRead(event);
  if (event_id == TarnCache_Event_WriteData) folder->OnWrite(event);
  if (event_id == TarnCache_Event_BeforePurge) folder->OnPurge(event);
  if (event_id == TarnCache_Event_Status) ShowStatus(event);
  return 0;
}

void CachedFolder::OnRead(Event event) {
  const int64_t position = event.Int64(TarnCache_ReadData_Position),
                count = event.Int(TarnCache_ReadData_BytesToRead);
  if (count == 0) return;  // only says that a series of reads begins or ends
  int64_t read = 0;
  const int error = backend_.Read(event.Text(TarnCache_ReadData_FileId), position,
                                  event.Buffer(TarnCache_ReadData_Buffer), count, &read);
  event.Set(TarnCache_ReadData_BytesRead, read);
  if (error != 0) event.Answer(TarnCache_Result_FileFailed);
}

void CachedFolder::OnWrite(Event event) {
  const int64_t count = event.Int(TarnCache_WriteData_BytesToWrite);
  if (count == 0) return;
  const char* name = event.Text(TarnCache_WriteData_FileId);
  int64_t written = 0;
  Version version;
  const int error =
      backend_.Write(name, event.Int(TarnCache_WriteData_FileSize), event.Int64(TarnCache_WriteData_Position),
                     event.Buffer(TarnCache_WriteData_Buffer), count, &written, &version);
  event.Set(TarnCache_WriteData_BytesWritten, written);
  // The cache forgets the change when this returns. From then on the folder has to be known as it is now.
  if (error != 0 || !cache_.SetTag(name, kVersionTag, &version, sizeof version).empty())
    event.Answer(TarnCache_Result_FileFailed);
}

// The cache's copy may be all that knows of a new size.
void CachedFolder::OnPurge(Event event) {
  constexpr int64_t kAWhile = 60;
  if (!PassSizeOn(event.Text(TarnCache_BeforePurge_FileId)).empty())
    event.Set(TarnCache_BeforePurge_Postpone, kAWhile);
}

// Open files

Failure CachedFolder::OpenFile(const std::string& name, bool may_be_new) {
  constexpr int64_t kAsItIs = -1, kNoPrefetch = 0;
  if (!IsName(name)) return SystemFailure(EINVAL);
  Version now, known;
  const int error = backend_.Look(name, &now);
  bool is_cached = cache_.HasFile(name);
  const bool is_known = cache_.GetTag(name, kVersionTag, &known, sizeof known);
  if (is_cached && !HasChanges(name) && !HasOtherSize(name) && (!is_known || (error == 0 && now != known))) {
    Failure failure = cache_.Do(TarnCache_Method_DeleteFile, {Address(name)});
    if (!failure.empty()) return failure;
    is_cached = false;
  }
  if (!is_cached && !may_be_new && (error != 0 || now.size < 0)) return SystemFailure(error ? error : ENOENT);

  const int64_t size = is_cached ? kAsItIs : std::max<int64_t>(now.size, 0);
  Failure failure =
      cache_.Do(TarnCache_Method_OpenFile, {Address(name), Address(&size), Address(&kNoPrefetch), 0});
  if (!failure.empty() || is_cached) return failure;
  failure = cache_.SetTag(name, kVersionTag, &now, sizeof now);
  if (!failure.empty()) (void)CloseFile(name);
  return failure;
}

Failure CachedFolder::CloseFile(const std::string& name) {
  Failure failure = cache_.Do(TarnCache_Method_CloseFile, {Address(name)});
  if (!HasChanges(name)) (void)PassSizeOn(name);  // else it waits, like the bytes
  return failure;
}

template <typename Work>
Failure CachedFolder::WithFile(const std::string& name, bool may_be_new, Work work) {
  Failure failure = OpenFile(name, may_be_new);
  if (!failure.empty()) return failure;
  failure = work();
  Failure closing = CloseFile(name);
  return failure.empty() ? closing : failure;
}

// What waits

bool CachedFolder::HasChanges(const std::string& name) {
  constexpr int64_t kHasChanges = 1;
  int64_t answer = 0;
  return cache_.Do(TarnCache_Method_GetFileStatus, {Address(name), kHasChanges}, &answer).empty() &&
         answer != 0;
}

bool CachedFolder::HasOtherSize(const std::string& name) {
  Version known;
  int64_t size = 0;
  return cache_.GetTag(name, kVersionTag, &known, sizeof known) && cache_.GetSize(name, &size).empty() &&
         size != known.size;
}

// The cache asks for nothing when a file only became shorter, or is empty.
Failure CachedFolder::PassSizeOn(const std::string& name) {
  if (!HasOtherSize(name)) return {};
  int64_t size = 0, written = 0;
  Failure failure = cache_.GetSize(name, &size);
  if (!failure.empty()) return failure;
  Version version;
  if (int error = backend_.Write(name, size, 0, nullptr, 0, &written, &version)) return SystemFailure(error);
  return cache_.SetTag(name, kVersionTag, &version, sizeof version);
}

Failure CachedFolder::WriteBack(const std::string& name) {
  constexpr int64_t kWait = 0, kAtOnce = 0, kUnused = 0;
  Failure failure = WithFile(name, false, [&] {
    return cache_.Do(TarnCache_Method_FlushFile, {Address(name), kWait, kAtOnce, kUnused});
  });
  return failure.empty() ? PassSizeOn(name) : failure;
}

Failure CachedFolder::Flush() {
  for (;;) {
    std::vector<Entry> entries;
    Failure failure = List(&entries);
    std::erase_if(entries, [](const Entry& entry) { return !entry.is_waiting; });
    if (!failure.empty() || entries.empty()) return failure;
    for (const Entry& entry : entries)
      if (failure = WriteBack(entry.name); !failure.empty()) return failure;
  }
}

// Commands

Failure CachedFolder::Open(const std::string& container) {
  const size_t slash = container.rfind('/');
  const std::string location = slash == std::string::npos ? "." : container.substr(0, slash + 1);
  // Changed bytes alone are sent, wherever they are.
  constexpr int64_t kAnyBytes =
      TarnCache_Capability_Anywhere | TarnCache_Capability_ExactLength | TarnCache_Capability_Fragments;
  constexpr int64_t kSoon = 1;
  Failure failure = cache_.Set(TarnCache_Property_WritingCapabilities, kAnyBytes);
  if (failure.empty()) failure = cache_.Set(TarnCache_Property_CloseFlushDelay, kSoon);
  if (failure.empty()) failure = cache_.Open(location, container.substr(slash + 1));
  if (!failure.empty()) return failure;

  // The cache writes back what was open since this start. So is now whatever waited at the end of the last run.
  std::vector<std::string> names;
  failure = cache_.ListFiles(kWithChanges, &names);
  for (const std::string& name : names)
    if (failure.empty()) failure = WithFile(name, false, [] { return Failure(); });
  return failure;
}

Failure CachedFolder::Put(const std::string& file, const std::string& name) {
  const Descriptor source(open(file.c_str(), O_RDONLY | O_CLOEXEC));
  if (!source.IsOpen()) return SystemFailure(errno);
  return WithFile(name, true, [&] {
    std::vector<char> piece(kPiece);
    int64_t size = 0;
    while (const ssize_t count = read(source.Get(), piece.data(), piece.size())) {
      if (count < 0) return SystemFailure(errno);
      Failure failure = cache_.WriteFile(name, size, piece.data(), static_cast<int32_t>(count));
      if (!failure.empty()) return failure;
      size += count;
    }
    constexpr int64_t kZeros = 0;
    return cache_.Do(TarnCache_Method_SetFileSize, {Address(name), Address(&size), kZeros});
  });
}

Failure CachedFolder::Get(const std::string& name, const std::string& file) {
  return WithFile(name, false, [&] {
    const Descriptor copy(open(file.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0666));
    if (!copy.IsOpen()) return SystemFailure(errno);
    std::vector<char> piece(kPiece);
    int64_t size = 0;
    Failure failure = cache_.GetSize(name, &size);
    for (int64_t at = 0; at < size && failure.empty(); at += kPiece) {
      const int64_t count = std::min(kPiece, size - at);
      failure = cache_.ReadFile(name, at, piece.data(), static_cast<int32_t>(count));
      if (failure.empty() && write(copy.Get(), piece.data(), static_cast<size_t>(count)) != count)
        return SystemFailure(errno);
    }
    return failure;
  });
}

Failure CachedFolder::Write(const std::string& name, int64_t position, const std::string& text) {
  return WithFile(name, false, [&] {
    return cache_.WriteFile(name, position, text.data(), static_cast<int32_t>(text.size()));
  });
}

Failure CachedFolder::Remove(const std::string& name) {
  if (!IsName(name)) return SystemFailure(EINVAL);
  Version version;
  if (int error = backend_.Look(name, &version)) return SystemFailure(error);
  const bool is_cached = cache_.HasFile(name);
  if (!is_cached && version.size < 0) return SystemFailure(ENOENT);
  Failure failure = is_cached ? cache_.Do(TarnCache_Method_DeleteFile, {Address(name)}) : Failure();
  return failure.empty() ? SystemFailure(backend_.Remove(name)) : failure;
}

Failure CachedFolder::List(std::vector<Entry>* entries) {
  std::vector<std::string> names;
  Failure failure = cache_.ListFiles(0, &names);
  for (const std::string& name : names) {
    Entry entry{0, HasChanges(name) || HasOtherSize(name), name};
    if (failure.empty()) failure = cache_.GetSize(name, &entry.size);
    entries->push_back(std::move(entry));
  }
  return failure;
}

Failure CachedFolder::Behave(Answers answers, int delay) {
  backend_.Behave(answers, delay);
  Failure failure = cache_.Set(TarnCache_Property_Offline, answers == Answers::kNever);
  if (answers != Answers::kWell) return failure;
  std::vector<std::string> names = {""};  // the errors of the whole cache, then those of each file
  if (failure.empty()) failure = cache_.ListFiles(0, &names);
  for (const std::string& name : names)
    if (failure.empty()) failure = cache_.Do(TarnCache_Method_ResetErrors, {Address(name)});
  return failure;
}
