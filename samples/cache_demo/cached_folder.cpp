/*
 * Keeps files of a Backend in a cache and carries changes back. Commands open a file through
 * WithFile, work on the cached copy and close it; the library's events then lead to OnRead, which
 * fetches bytes, and OnWrite, which sends them and puts the finished file in place through
 * Replace. A tag on each file that OpenFile brings in holds the known versions, and comparing
 * these with the folder's decides whether cached bytes still belong to its file. Open comes before
 * the other commands.
 */
#include "cached_folder.h"

#include <fcntl.h>

#include <cerrno>
#include <cstdio>
#include <ctime>

namespace {

// Size of the buffers in Put and ReadAll. It has to fit into 32 bits, because the cache's calls
// take such counts.
constexpr int64_t kPiece = 1 << 20;
constexpr int32_t kKnownTag = 1;  // of KnownVersions: `sent` is what the cached bytes belong to
constexpr int32_t kWithChanges = 0x1;

// One file has one name.
bool IsName(const std::string& name) {
  // With a slash at both ends three searches do: an empty name gives "//", "/a" gives "//a/", "a/"
  // gives "/a//", and ".." gives "/../". A second spelling would be a second file to the cache.
  const std::string path = "/" + name + "/";
  return path.find("//") == std::string::npos && path.find("/./") == std::string::npos &&
         path.find("/../") == std::string::npos;
}

void ShowStatus(const Event& event) {
  static std::string last;  // the control task alone reports
  const std::string line = "... " + std::to_string(event.Int64(TarnCache_Status_UnflushedDataSize)) +
                           " bytes in " + std::to_string(event.Int(TarnCache_Status_UnflushedFileCount)) +
                           " files wait\n";
  // Reports with the same figures as the last one print nothing.
  if (line == last) return;
  last = line;
  std::fputs(line.c_str(), stdout);
  std::fflush(stdout);
}

}  // namespace

// Events

int32_t CachedFolder::OnEvent(int64_t user_data, int32_t event_id, int32_t count, int64_t* values,
                              int32_t* lengths) {
  // The user data is the object's address as a number. Handlers give their answers through the
  // event, so the return value stays 0.
  auto* folder = reinterpret_cast<CachedFolder*>(static_cast<intptr_t>(user_data));
  const Event event(count, values, lengths);
  if (event_id == TarnCache_Event_ReadData) folder->OnRead(event);
  if (event_id == TarnCache_Event_WriteData) folder->OnWrite(event);
  if (event_id == TarnCache_Event_BeforePurge) folder->OnPurge(event);
  if (event_id == TarnCache_Event_Status) ShowStatus(event);
  return 0;
}

void CachedFolder::OnRead(Event event) {
  const std::string name = event.Text(TarnCache_ReadData_FileId);
  const int64_t position = event.Int64(TarnCache_ReadData_Position),
                count = event.Int(TarnCache_ReadData_BytesToRead);
  if (count == 0) return;  // only says that a series of reads begins or ends
  int64_t read = 0;
  Version version;
  const int error =
      backend_.Read(name, position, event.Buffer(TarnCache_ReadData_Buffer), count, &read, &version);
  // Bytes of any version but the one in the tag must not mix with those already cached.
  // Backend::Read may have filled the buffer by then, but 0 bytes are reported.
  const bool is_it = error == 0 && version == Known(name).sent;
  if (!is_it) read = 0;
  event.Set(TarnCache_ReadData_BytesRead, read);
  if (is_it) return;
  // No error at this point means that another version was read, which is as final as a deleted
  // file. Other errors may pass, so they are reported as FileFailed and leave the cached file
  // alone.
  const bool is_gone = error == 0 || error == ENOENT;
  event.Answer(is_gone ? Miss(name) : TarnCache_Result_FileFailed);
}

// Somebody has replaced or deleted what this file was made of. With its changes it gets a name that says so, and the cache asks
// once more: then what is missing is zeros.
int CachedFolder::Miss(const std::string& name) {
  constexpr char kIncomplete[] = "incomplete";
  // Without changes there is nothing to save, so the read just fails.
  if (!HasChanges(name)) return TarnCache_Result_Failed;
  // The second round: the file already has its new name, and the end of the file is the answer
  // instead of another renaming.
  if (IsBeside(name, kIncomplete)) return TarnCache_Result_EndOfFile;
  const std::string other = NameBeside(name, kIncomplete + (" " + TimeInName({std::time(nullptr), 0})));
  (void)cache_.Do(TarnCache_Method_ChangeFileId, {Address(name), Address(other)});
  // This read still fails; the next one comes under the new name and ends in the branch above.
  return TarnCache_Result_Failed;
}

void CachedFolder::OnWrite(Event event) {
  const int64_t count = event.Int(TarnCache_WriteData_BytesToWrite),
                position = event.Int64(TarnCache_WriteData_Position);
  if (count == 0) return;
  const char* name = event.Text(TarnCache_WriteData_FileId);
  int64_t written = 0;
  int error = backend_.Write(name, position, event.Buffer(TarnCache_WriteData_Buffer), count, &written);
  if (error == 0 && position + written == event.Int(TarnCache_WriteData_FileSize)) error = Replace(name);
  // A failed Replace also reports 0 bytes, although the backend had taken them: without it they
  // are not in place.
  event.Set(TarnCache_WriteData_BytesWritten, error == 0 ? written : 0);
  // ECANCELED comes from Replace when the file is just being removed, which is no trouble of the
  // backend's.
  if (error != 0) event.Answer(error == ECANCELED ? TarnCache_Result_Failed : TarnCache_Result_FileFailed);
}

// After a kill nobody knows whether it has arrived: so both versions are known before.
int CachedFolder::Replace(const std::string& name) {
  // Shared with SetRemoved: a replacement is either over before the name is marked as removed, or
  // it sees the mark and stops.
  const std::lock_guard lock(replacing_);
  if (name == removed_) return ECANCELED;
  KnownVersions known = Known(name);
  // Complete updates `known`, the tag stores it, and only then does the file take its place. If
  // the tag can't be stored, the folder keeps its old file.
  if (int error = backend_.Complete(name, &known)) return error;
  return cache_.SetTag(name, kKnownTag, &known, KnownVersions::kVersionsSize).empty()
             ? backend_.Replace(name, known)
             : EIO;
}

// The cache's copy may be all that knows of a new size.
void CachedFolder::OnPurge(Event event) {
  constexpr int64_t kAWhile = 60;
  // Files whose size matches the tag may be purged, since the folder can supply them again.
  if (HasOtherSize(event.Text(TarnCache_BeforePurge_FileId)))
    event.Set(TarnCache_BeforePurge_Postpone, kAWhile);
}

// Open files

KnownVersions CachedFolder::Known(const std::string& name) {
  // Without a tag of this size GetTag leaves the object alone, and callers get what KnownVersions
  // starts with.
  KnownVersions known;
  (void)cache_.GetTag(name, kKnownTag, &known, KnownVersions::kVersionsSize);
  return known;
}

Failure CachedFolder::OpenFile(const std::string& name, bool may_be_new) {
  constexpr int64_t kAsItIs = -1, kNoPrefetch = 0;
  if (!IsName(name)) return SystemFailure(EINVAL);
  bool is_cached = cache_.HasFile(name);
  // Asked before Look, and the order matters. Otherwise Look could see the old version, the
  // write-back could finish, and the file would then seem unchanged with a tag that differs from
  // `now`: the new copy would be deleted as stale.
  const bool is_newer = is_cached && (HasChanges(name) || HasOtherSize(name));  // it may arrive while we look
  Version now;
  const int error = backend_.Look(name, &now);
  // Under these errors the name can't be a file here, cached or not. Others, such as EIO or
  // ENETDOWN, still let a cached copy be used.
  if (error == EISDIR || error == ENOTDIR || error == ENAMETOOLONG) return SystemFailure(error);
  // The copy is stale only when the folder has answered, its version differs from the tag and
  // nothing here waits to be sent. Then it is dropped and opened afresh below.
  if (is_cached && !is_newer && error == 0 && now != Known(name).sent) {
    Failure failure = cache_.Do(TarnCache_Method_DeleteFile, {Address(name)});
    if (!failure.empty()) return failure;
    is_cached = false;
  }
  // With neither a copy nor leave to create one, the folder has to have the file. A negative size
  // without an error means that it is missing.
  if (!is_cached && !may_be_new && (error != 0 || now.size < 0)) return SystemFailure(error ? error : ENOENT);

  // -1 leaves a cached file's size alone. A file new to the cache gets the folder's size, and one
  // that is missing there gets 0 in place of the negative number.
  const int64_t size = is_cached ? kAsItIs : std::max<int64_t>(now.size, 0);
  Failure failure =
      cache_.Do(TarnCache_Method_OpenFile, {Address(name), Address(&size), Address(&kNoPrefetch), 0});
  // A cached file keeps the tag it has, which may differ from `now` on purpose when changes wait.
  if (!failure.empty() || is_cached) return failure;
  // Nothing has been sent yet, so both versions are the one just seen.
  const KnownVersions known{now, now};
  failure = cache_.SetTag(name, kKnownTag, &known, KnownVersions::kVersionsSize);
  // Without the tag nobody could tell which version the bytes belong to, so the file doesn't stay
  // open.
  if (!failure.empty()) (void)CloseFile(name);
  return failure;
}

Failure CachedFolder::CloseFile(const std::string& name) {
  (void)SendSize(name);  // else it waits, like the bytes
  return cache_.Do(TarnCache_Method_CloseFile, {Address(name)});
}

// Opens, works and closes, also when the work fails. The work's failure is returned before that of
// closing, as it came first.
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
  // A failed question counts as no changes.
  return cache_.Do(TarnCache_Method_GetFileStatus, {Address(name), kHasChanges}, &answer).empty() &&
         answer != 0;
}

bool CachedFolder::HasOtherSize(const std::string& name) {
  int64_t size = 0;
  // A copy cut from 100 bytes to 40 differs from the 100 in the tag, even if the cache sees no
  // changed bytes in it.
  return cache_.GetSize(name, &size).empty() && size != Known(name).sent.size;
}

// Of an open file. The cache asks for nothing when it only became shorter, or is empty.
Failure CachedFolder::SendSize(const std::string& name) {
  constexpr int64_t kStart = 0, kOneByte = 1, kNotYet = 0;
  int64_t size = 0, written = 0;
  Failure failure = cache_.GetSize(name, &size);
  // Changes that wait will take the size along, and an equal size needs no sending.
  if (!failure.empty() || HasChanges(name) || !HasOtherSize(name)) return failure;
  // Touching the first byte gives the cache a reason to write the file back with its new size.
  if (size > 0)
    return cache_.Do(TarnCache_Method_TouchFile, {Address(name), Address(&kStart), kOneByte, kNotYet});
  // An empty file has no byte to touch, so it goes to the backend directly: a write of 0 bytes
  // starts it, and Replace puts it in place.
  const int error = backend_.Write(name, 0, nullptr, 0, &written);
  return SystemFailure(error != 0 ? error : Replace(name));
}

Failure CachedFolder::WriteBack(const std::string& name) {
  constexpr int64_t kWait = 0, kAtOnce = 0, kUnused = 0;
  return WithFile(name, false, [&] {
    // First, or a file that only became shorter would give FlushFile nothing to send.
    Failure failure = SendSize(name);
    return failure.empty() ? cache_.Do(TarnCache_Method_FlushFile, {Address(name), kWait, kAtOnce, kUnused})
                           : failure;
  });
}

Failure CachedFolder::Flush() {
  // Lists again after each round, because files may change while others are written back. It ends
  // when none waits or at the first failure.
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

Failure CachedFolder::Open() {
  const size_t slash = container_.rfind('/');
  // "a/b/c" splits into "a/b/" and "c". For a plain "c" the place is ".", and npos + 1 is 0, so
  // the whole text is the name.
  const std::string location = slash == std::string::npos ? "." : container_.substr(0, slash + 1);
  constexpr int64_t kWholeFiles =
      TarnCache_Capability_Sequential | TarnCache_Capability_ExactLength | TarnCache_Capability_ToTheEnd;
  constexpr int64_t kSoon = 1;
  // Both properties are set before the cache opens, since files it already holds may be written
  // back from then on.
  Failure failure = cache_.Set(TarnCache_Property_WritingCapabilities, kWholeFiles);
  if (failure.empty()) failure = cache_.Set(TarnCache_Property_CloseFlushDelay, kSoon);
  if (failure.empty()) failure = cache_.Open(location, container_.substr(slash + 1));
  if (!failure.empty()) return failure;

  std::vector<std::string> names;
  if (failure = cache_.ListFiles(0, &names); !failure.empty()) return failure;
  // Done before a file is opened below, as opening is what starts writing back.
  backend_.DeleteLeftovers(names);

  // The cache writes back what was open since this start. So is now whatever waited at the end of the last run.
  names.clear();
  failure = cache_.ListFiles(kWithChanges, &names);
  for (const std::string& name : names)
    if (failure.empty()) failure = WithFile(name, false, [] { return Failure(); });
  return failure;
}

Failure CachedFolder::Put(const std::string& file, const std::string& name) {
  // Opened before the cache is touched, so a missing source changes nothing there.
  const Descriptor source(open(file.c_str(), O_RDONLY | O_CLOEXEC));
  if (!source.IsOpen()) return SystemFailure(errno);
  return WithFile(name, true, [&] {
    std::vector<char> piece(kPiece);
    int64_t size = 0;
    // A count of 0 ends the loop. An error is negative and so enters it, where it is caught.
    while (const ssize_t count = read(source.Get(), piece.data(), piece.size())) {
      if (count < 0) return SystemFailure(errno);
      Failure failure = cache_.WriteFile(name, size, piece.data(), static_cast<int32_t>(count));
      if (!failure.empty()) return failure;
      size += count;
    }
    constexpr int64_t kZeros = 0;
    // Cuts off the rest of a longer earlier version: 3000 bytes put over 5000 would else keep the
    // last 2000.
    return cache_.Do(TarnCache_Method_SetFileSize, {Address(name), Address(&size), kZeros});
  });
}

Failure CachedFolder::ReadAll(const std::string& name, const Taker& take) {
  std::vector<char> piece(kPiece);
  int64_t size = 0;
  Failure failure = cache_.GetSize(name, &size);
  for (int64_t at = 0; at < size && failure.empty(); at += kPiece) {
    // The last piece is what remains: 2500000 bytes come as two pieces of 1048576 and one of
    // 402848. An empty file never reaches `take`.
    const int64_t count = std::min(kPiece, size - at);
    failure = cache_.ReadFile(name, at, piece.data(), static_cast<int32_t>(count));
    if (failure.empty()) failure = SystemFailure(take(piece.data(), static_cast<size_t>(count)));
  }
  return failure;
}

Failure CachedFolder::Get(const std::string& name, const std::string& file) {
  return WithFile(name, false, [&] {
    // Opened within the work, so an existing copy is only emptied once the cache has opened the
    // file.
    const Descriptor copy(open(file.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0666));
    if (!copy.IsOpen()) return SystemFailure(errno);
    return ReadAll(name, [&](const char* bytes, size_t count) {
      // write may take fewer bytes than given, so the rest is offered again.
      while (count > 0) {
        const ssize_t written = write(copy.Get(), bytes, count);
        if (written < 0) return errno;
        bytes += written;
        count -= static_cast<size_t>(written);
      }
      return 0;
    });
  });
}

// The rest of the file comes first: once somebody replaces it in the folder, nobody else has that.
Failure CachedFolder::Write(const std::string& name, int64_t position, const std::string& text) {
  return WithFile(name, false, [&] {
    // The bytes are dropped here; reading them is what brings them into the cache.
    Failure failure = ReadAll(name, [](const char*, size_t) { return 0; });
    return failure.empty() ? cache_.WriteFile(name, position, text.data(), static_cast<int32_t>(text.size()))
                           : failure;
  });
}

// A version that somebody has just put there stays.
Failure CachedFolder::Remove(const std::string& name) {
  if (!IsName(name)) return SystemFailure(EINVAL);
  SetRemoved(name);  // or what is just arriving there would pass for somebody else's
  Failure failure = RemoveKnown(name);
  SetRemoved("");
  return failure;
}

void CachedFolder::SetRemoved(const std::string& name) {
  // Waits for a Replace that is under way. After that, Replace refuses this name until another is
  // set.
  const std::lock_guard lock(replacing_);
  removed_ = name;
}

Failure CachedFolder::RemoveKnown(const std::string& name) {
  Version now;
  // If the folder doesn't answer, nothing is deleted, in the cache either.
  if (int error = backend_.Look(name, &now)) return SystemFailure(error);
  const bool is_cached = cache_.HasFile(name);
  if (!is_cached && now.size < 0) return SystemFailure(ENOENT);
  // For a file that isn't cached, the version just seen is the known one. Backend::Remove looks
  // again and refuses if it has changed since.
  const KnownVersions known = is_cached ? Known(name) : KnownVersions{now, now};
  if (!known.Has(now)) return SystemFailure(EBUSY);
  Failure failure = is_cached ? cache_.Do(TarnCache_Method_DeleteFile, {Address(name)}) : Failure();
  return failure.empty() ? SystemFailure(backend_.Remove(name, known)) : failure;
}

Failure CachedFolder::List(std::vector<Entry>* entries) {
  std::vector<std::string> names;
  Failure failure = cache_.ListFiles(0, &names);
  for (const std::string& name : names) {
    // Both questions are needed, since a mere change of size may not count as changes.
    Entry entry{0, HasChanges(name) || HasOtherSize(name), name};
    // After a failure the remaining files are still listed, with size 0, and the first failure is
    // returned.
    if (failure.empty()) failure = cache_.GetSize(name, &entry.size);
    entries->push_back(std::move(entry));
  }
  return failure;
}

Failure CachedFolder::Behave(Answers answers, int delay) {
  backend_.Behave(answers, delay);
  // Only kNever takes the cache offline; with errors or partial answers it goes on asking the
  // backend.
  Failure failure = cache_.Set(TarnCache_Property_Offline, answers == Answers::kNever);
  // Errors are reset only once the backend works again, or they would come straight back.
  if (answers != Answers::kWell) return failure;
  std::vector<std::string> names = {""};  // the errors of the whole cache, then those of each file
  if (failure.empty()) failure = cache_.ListFiles(0, &names);
  for (const std::string& name : names)
    if (failure.empty()) failure = cache_.Do(TarnCache_Method_ResetErrors, {Address(name)});
  return failure;
}
