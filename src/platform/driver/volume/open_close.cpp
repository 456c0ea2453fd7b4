// The life of a handle.
#include <algorithm>
#include <cerrno>

#include "platform/driver/tasks/pause.h"
#include "platform/driver/volume/file_steps.h"
#include "platform/driver/volume/hidden_names.h"
#include "platform/errors.h"

namespace tarn::platform::driver {

namespace {

struct CreateRequest {
  enum : uint32_t {
    kOptions = 16,
    kAccess = 20,
    kShare = 24,
    kDisposition = 26,
    kAttributes = 28,
    kAllocationSize = 32,
    kCreator = 96,
    kInformationBytes = 108,
    kInformation = 112,
    kEaBytes = 124,
    kEas = 128,
    kIsQuestion = 136,
    // On the way back, over some of the above.
    kRoutedFile = 24,
    kRoutingFlags = 32,
  };
  static constexpr uint16_t kFileSubtype = 2;
};

struct CloseRequest {
  enum : uint32_t { kAllocationSize = 24, kDelete = 32 };
  enum : uint16_t { kFinal = 2, kEarly = 3 };
};

bool Overwrites(uint16_t disposition) {
  return disposition == CreateDisposition::kSupersede || disposition >= CreateDisposition::kOverwrite;
}

bool NeedsExisting(uint16_t disposition) {
  return disposition == CreateDisposition::kOpen || disposition == CreateDisposition::kOverwrite;
}

// Why a program may not open a file that is there.
int CheckExisting(OpenFile& file, uint32_t attributes, const OpenParameters& parameters) {
  bool is_folder = (attributes & FileAttributeBit::kDirectory) != 0;
  if (file.is_deleted && !(parameters.is_by_node && LooksHidden(file.path))) return OpenError::kDeletePending;
  if (parameters.disposition == CreateDisposition::kCreate) return SystemError::kFileExists;
  if (is_folder && ((parameters.options & CreateOption::kNotDirectory) || Overwrites(parameters.disposition)))
    return SystemError::kAccessDenied;
  if (!is_folder && (parameters.options & CreateOption::kDirectory))
    return SystemError::kDirectoryNameInvalid;
  constexpr uint32_t kChanges = Access::kWriteData | Access::kAppendData;
  const bool is_read_only = (attributes & FileAttributeBit::kReadOnly) && !parameters.ignores_read_only;
  if (is_read_only && !is_folder && (parameters.access & kChanges)) return SystemError::kAccessDenied;
  return file.AllowsSharing(parameters.access, parameters.share) ? 0 : SystemError::kSharingViolation;
}

uint16_t AttributesToSend(const OpenParameters& parameters, bool exists, uint32_t attributes) {
  if (exists && !Overwrites(parameters.disposition)) return static_cast<uint16_t>(attributes);
  bool is_folder =
      exists ? (attributes & FileAttributeBit::kDirectory) : (parameters.options & CreateOption::kDirectory);
  return static_cast<uint16_t>(parameters.attributes |
                               (is_folder ? uint32_t{FileAttributeBit::kDirectory} : 0));
}

// The handle that the application gave only reads. Where the file can't be opened for writing it stays at that.
std::shared_ptr<File> TakeRoutedFile(uint64_t handle) {
  std::shared_ptr<File> file = FileOfHandle(handle);
  if (file == nullptr) return nullptr;
  std::string digits = std::to_string(file->Descriptor());
  std::u16string again = u"/proc/self/fd/" + std::u16string(digits.begin(), digits.end());
  File writable;
  if (CreateFile(again.c_str(), {.access = FileAccess::kReadWrite}, &writable) == 0)
    return std::make_shared<File>(std::move(writable));
  return file;
}

// Before the library opens it: the handle has to be entered then. Only who has the file's turn alone does that.
void MakeRoom(OpenFile& file) {
  std::lock_guard lock(file.mutex);
  file.handles.reserve(file.handles.size() + 1);
}

void Enter(const HandlePtr& handle) {
  std::lock_guard lock(handle->file->mutex);
  handle->file->handles.push_back(handle.get());
  handle->is_closed = false;
}

size_t Leave(OpenHandle& handle) {
  std::lock_guard lock(handle.file->mutex);
  std::erase(handle.file->handles, &handle);
  return handle.file->handles.size();
}

// Whether the library has the file open through none but this handle.
bool IsLastServed(const OpenHandle& handle) {
  std::lock_guard lock(handle.file->mutex);
  return std::ranges::none_of(handle.file->handles, [&](const OpenHandle* other) {
    return other != &handle && other->record != 0 && !other->was_closed_early;
  });
}

// The library frees its record with the last handle that it knows, whoever else has the file open.
void ForgetRecord(OpenFile& file) {
  std::lock_guard lock(file.mutex);
  if (std::ranges::all_of(file.handles, [](const OpenHandle* other) { return other->record == 0; }))
    file.record = 0;
}

// Sends the open, with the file's turn taken alone.
Task<int> SendOpen(const HandlePtr& handle, const OpenParameters& parameters, bool exists,
                   const FileInformation& known) {
  OpenFile& file = *handle->file;
  MakeRoom(file);
  handle->opened_path = file.path;
  FileInformation answered;
  Originator creator = handle->originator;
  Request request(RequestType::kCreate, file.record, 0);
  request.Set(Field::kSubtype, CreateRequest::kFileSubtype);
  request.Set(CreateRequest::kOptions, parameters.options);
  request.Set(CreateRequest::kAccess, parameters.access);
  request.Set(CreateRequest::kShare, static_cast<uint16_t>(parameters.share));
  request.Set(CreateRequest::kDisposition,
              exists ? parameters.disposition : uint16_t{CreateDisposition::kCreate});
  request.Set(CreateRequest::kAttributes, AttributesToSend(parameters, exists, known.attributes));
  request.Set(CreateRequest::kAllocationSize, parameters.allocation_size);
  request.SetName(file.path);
  // What was there before keeps its owner, and its attributes unless it begins anew.
  const bool begins_anew = !exists || Overwrites(parameters.disposition);
  if (!exists && !parameters.security.empty())
    request.SetMoreBuffer(parameters.security.data(), parameters.security.size());
  request.SetPointer(CreateRequest::kCreator, &creator);
  const bool is_question = parameters.is_question || parameters.access == Access::kDelete;
  request.Set(CreateRequest::kIsQuestion, uint32_t{is_question});
  request.Set(CreateRequest::kInformationBytes, static_cast<uint32_t>(sizeof answered));
  request.SetPointer(CreateRequest::kInformation, &answered);
  if (begins_anew) {
    request.Set(CreateRequest::kEaBytes, static_cast<uint32_t>(parameters.eas.size()));
    request.SetPointer(CreateRequest::kEas, parameters.eas.data());
  }
  uint16_t attributes = request.Get<uint16_t>(CreateRequest::kAttributes);

  if (int error = co_await handle->volume->channel->Send(request)) co_return error;
  file.record = request.Get<uint64_t>(Field::kFile);
  handle->record = request.Get<uint64_t>(Field::kHandle);
  handle->has_made_file = !exists;
  const bool is_first = file.HandleCount() == 0;
  Enter(handle);  // whatever fails from here on, it will be closed
  if (request.Get<uint32_t>(CreateRequest::kRoutingFlags) != 0) {
    handle->routed_file = TakeRoutedFile(request.Get<uint64_t>(CreateRequest::kRoutedFile));
    handle->volume->has_routed_files = true;
    file.has_other_names = true;  // the real one's
  }
  if (known.id != 0) handle->volume->files.SetId(file, known.id);
  if (known.links > 1 && !file.IsDirectory()) file.has_other_names = true;
  if (is_first || !exists) {
    bool has_answer = request.Get<uint32_t>(CreateRequest::kInformationBytes) == sizeof answered;
    file.attributes = has_answer ? answered.attributes : attributes;
    file.size = has_answer ? answered.size : exists ? known.size : 0;
    // Some applications know that only now. The kernel has what they said before.
    const bool is_as_known = answered.size == known.size && answered.last_write_time == known.last_write_time;
    if (exists && has_answer && !is_as_known) file.is_stale = true;
  }
  if (!exists || Overwrites(parameters.disposition)) {
    file.size = 0;
    handle->volume->CountChangeAt(file.path);
  }
  co_return 0;
}

class NobodysCall : public Call {
 public:
  NobodysCall() : Call(CurrentOriginator()) {}
  bool Complete(const int*) { return true; }
  void Abandon(int) override {}
};

// Closes what its user has let go of without doing so, as when a call ends for want of memory. It has the handle itself, and
// so takes none.
struct Closer {
  std::shared_ptr<OpenHandle> handle;
  std::shared_ptr<NobodysCall> call;
  void operator()(const OpenHandle*) {
    if (!handle->is_closed) Start(Close(std::move(handle)), call);
  }
};

}  // namespace

// A handle that is not open yet.
static HandlePtr MakeHandle(const Call* call, VolumePtr volume, uint32_t access, uint32_t share) {
  static const auto& nobodys_call = *new std::shared_ptr(std::make_shared<NobodysCall>());
  auto itself = std::make_shared<OpenHandle>();
  HandlePtr handle(itself.get(), Closer{itself, nobodys_call});
  handle->originator = call != nullptr ? WithProcess(call->originator) : CurrentOriginator();
  handle->volume = std::move(volume);
  handle->access = access;
  handle->share = share;
  return handle;
}

// A new file's folder may have been asked for in another spelling.
static std::u16string NewPath(Volume& volume, const std::u16string& path) {
  std::u16string folder;
  return volume.FindSpelling(FolderOf(path), &folder) ? PathIn(folder, NameOf(path)) : path;
}

static bool HasMoved(const OpenParameters& parameters) {
  return parameters.is_right && !parameters.is_right();
}

// One attempt: false when the path has changed since `changes` were counted, and everything has to be looked up again.
static Task<bool> TryOpen(const HandlePtr& handle, OpenParameters* parameters, uint32_t changes, int* error) {
  const VolumePtr& volume = handle->volume;
  Outcome<NamedInformation> found(SystemError::kFileNotFound);
  NamedInformation& known = found.value;
  std::shared_ptr<OpenFile> file = volume->files.Find(parameters->path);
  bool was_open = file != nullptr && file->HandleCount() > 0;
  const bool has_fixed_place = IsHidden(*volume, parameters->path) || parameters->path == u"\\";
  // Who has the old file open may keep it, but who opens the name gets what has it now.
  const bool may_be_another = was_open && !has_fixed_place && volume->ChangesBehind();
  bool exists = was_open;
  if (!was_open || may_be_another) {
    if (parameters->known && parameters->known->changes == changes) {
      found.error = 0;
      known = std::move(parameters->known->information);
    } else if (parameters->free_at != changes) {
      found = co_await LookUp(volume, parameters->path);
    }
    parameters->known.reset();
    exists = found.error == 0;
    if (!exists && found.error != SystemError::kFileNotFound) {
      *error = found.error;
      co_return volume->ChangesAt(parameters->path) == changes;
    }
  }
  if (may_be_another && file->IsAnother(found.error, known.information.id)) {
    const Turn::Hold alone = co_await file->turn.Alone();
    // Who has moved or deleted it through the volume has counted that.
    if (volume->ChangesAt(parameters->path) == changes && volume->files.IsAt(*file, parameters->path))
      *error = co_await SetAside(volume, *file);
    co_return *error != 0;
  }
  if (may_be_another) {
    if (exists) file->Keep(known.information, known.owner);
    exists = true;
    known = {};
  }
  if (exists && !was_open) {
    if (const std::shared_ptr<OpenFile> moved =
            co_await FindMoved(volume, parameters->path, known.information)) {
      const bool is_own = volume->channel->IsInTurn(handle->originator.thread, moved->turn);
      *error = is_own ? -EDEADLK : co_await MoveAlong(volume, moved, parameters->path, changes);
      co_return *error != 0;
    }
  }
  if (known.path.empty()) known.path = was_open ? parameters->path : NewPath(*volume, parameters->path);
  const bool is_only_name = known.information.id != 0 && known.information.links <= 1;
  if (volume->is_shared && !was_open && exists && is_only_name)
    known.path = volume->files.SpellAsOpened(std::move(known.path), known.information.id);

  file = volume->files.FindOrAdd(known.path);
  if (file->turn.IsTaken() && volume->channel->IsInTurn(handle->originator.thread, file->turn)) {
    *error = -EDEADLK;
    co_return true;
  }
  Turn::Hold alone = co_await file->turn.Alone();
  if (!volume->files.IsAt(*file, known.path)) co_return false;
  // The application learns of the first open alone: what that can't do, the others couldn't.
  if ((parameters->access & Access::kWriteData) && file->IsOpenInPassing()) {
    alone.Release();
    co_await Pause(std::chrono::milliseconds(1));
    co_return false;
  }
  bool is_open = file->HandleCount() > 0;
  // Closed meanwhile, nothing is known of it.
  if (!is_open && (was_open || volume->ChangesAt(parameters->path) != changes)) {
    volume->files.Forget(*file);
    co_return false;
  }
  if (is_open) {  // what was looked up may have been another one, which this has replaced
    exists = true;
    known.information = {};
    known.information.attributes = file->attributes;
    known.information.size = file->size;
  }
  handle->file = file;
  if (exists)
    *error = CheckExisting(*file, known.information.attributes, *parameters);
  else
    *error = NeedsExisting(parameters->disposition) ? int{SystemError::kFileNotFound} : 0;
  if (HasMoved(*parameters)) *error = kPathHasMoved;
  if (*error == 0) *error = co_await SendOpen(handle, *parameters, exists, known.information);
  if (*error == 0 && !is_open) file->Keep(known.information, known.owner);
  if (*error != 0 && !is_open && handle->is_closed) volume->files.Forget(*file);
  co_return true;
}

// Lives while a file is being opened.
class OpenUnderWay {
 public:
  explicit OpenUnderWay(Volume& volume) : volume_(volume) { ++volume_.opens_under_way; }
  ~OpenUnderWay() { --volume_.opens_under_way; }
  OpenUnderWay(const OpenUnderWay&) = delete;
  OpenUnderWay& operator=(const OpenUnderWay&) = delete;

 private:
  Volume& volume_;
};

// Who takes the volume away looks into its root himself.
static bool HasToWait(const Volume& volume, const std::u16string& path) {
  return volume.holds_opens && !volume.is_dismounted && path != u"\\";
}

Task<Outcome<HandlePtr>> Open(VolumePtr volume, OpenParameters parameters) {
  Outcome<HandlePtr> result;
  const Call* call = co_await CurrentCall();
  HandlePtr handle = MakeHandle(call, volume, parameters.access, parameters.share);
  handle->deletes_on_close = (parameters.options & CreateOption::kDeleteOnClose) != 0;
  if (!volume->rules.MayOpen(handle->originator.process)) result.error = SystemError::kAccessDenied;
  if (!parameters.is_by_node && IsHidden(*volume, parameters.path)) result.error = SystemError::kFileNotFound;
  std::optional<OpenUnderWay> under_way(*volume);
  while (HasToWait(*volume, parameters.path)) {
    under_way.reset();
    co_await Pause(std::chrono::milliseconds(1));
    under_way.emplace(*volume);
  }
  for (bool is_decided = result.error != 0; !is_decided;) {
    // Counted before the gate: who gets past it just ahead of a rename finds other changes and comes again.
    uint32_t changes = volume->ChangesAt(parameters.path);
    if (volume->gate.IsClosed()) co_await volume->gate.Pass(parameters.path);
    if (volume->is_dismounted) co_return Outcome<HandlePtr>(OpenError::kDismounted);
    is_decided = co_await TryOpen(handle, &parameters, changes, &result.error);
  }
  if (result.error == 0)
    result.value = std::move(handle);
  else if (HasMoved(parameters))
    result.error = kPathHasMoved;
  co_return result;
}

Task<Outcome<HandlePtr>> OpenForMove(VolumePtr volume, std::shared_ptr<OpenFile> file,
                                     FileInformation known) {
  Outcome<HandlePtr> result;
  OpenParameters parameters;
  parameters.access = Access::kDelete;
  if (file->HandleCount() > 0) known.attributes = file->attributes;
  result.error = CheckExisting(*file, known.attributes, parameters);
  if (result.error != 0) co_return result;
  const Call* call = co_await CurrentCall();
  HandlePtr handle = MakeHandle(call, volume, parameters.access, parameters.share);
  handle->file = file;
  result.error = co_await SendOpen(handle, parameters, true, known);
  if (result.error != 0) co_return result;
  result.value = std::move(handle);
  co_return result;
}

namespace {

Task<int> SendClose(OpenHandle& handle, uint16_t subtype) {
  Request request(RequestType::kClose, handle.file->record, handle.record);
  request.Set(Field::kSubtype, subtype);
  request.Set(CloseRequest::kAllocationSize, kUnchanged);
  request.Set(CloseRequest::kDelete, uint32_t{handle.file->is_deleted && IsLastServed(handle)});
  co_return co_await handle.volume->channel->Send(request);
}

Task<int> CleanUp(const HandlePtr& handle) {
  if (handle->record == 0) co_return 0;  // the open was routed away from the library
  OpenFile& file = *handle->file;
  if (handle->deletes_on_close && !file.is_deleted) file.is_deleted = co_await CheckDeletion(handle) == 0;
  Request request(RequestType::kCleanup, file.record, handle->record);
  request.Set(Field::kSubtype, uint16_t{2});
  co_return co_await handle->volume->channel->Send(request);
}

}  // namespace

Task<int> Close(HandlePtr handle) {
  if (handle->is_closed.exchange(true)) co_return SystemError::kInvalidHandle;
  if (handle->volume->media.Has(Feature::kLocks)) co_await UnlockAll(handle);
  std::shared_ptr<OpenFile> file = handle->file;
  Turn::Hold alone = co_await file->turn.Alone();
  if (!handle->was_closed_early) co_await CleanUp(handle);
  bool is_last = Leave(*handle) == 0;
  if (handle->record != 0) {
    const int error = co_await SendClose(*handle, CloseRequest::kFinal);
    if (file->is_deleted) file->delete_error = error;
  }
  ForgetRecord(*file);
  if (!is_last) co_return 0;
  // Who has looked the path up looks again, before taking it for free or writing at an old end.
  if (file->is_deleted || file->has_new_size) handle->volume->CountChangeAt(file->path);
  if (file->is_deleted && file->IsDirectory()) handle->volume->ForgetSpellings(file->path);
  handle->volume->files.Forget(*file);
  co_return 0;
}

Task<int> Undo(Outcome<HandlePtr> opened) {
  if (opened.error != 0) co_return opened.error;
  co_return co_await Close(opened.value);
}

Task<int> CloseDeleted(VolumePtr volume) {
  std::vector<HandlePtr> handles;
  for (const std::shared_ptr<OpenFile>& file : volume->files.All()) {
    std::lock_guard lock(file->mutex);
    for (OpenHandle* handle : file->handles)
      if (file->is_deleted) handles.push_back(handle->weak_from_this().lock());
  }
  for (const HandlePtr& handle : handles)
    if (handle != nullptr) co_await Close(handle);
  co_return 0;
}

Task<int> CloseEarly(HandlePtr handle) {
  if (!handle->volume->media.HasMore(MoreFeature::kEarlyClose)) co_return SystemError::kNotSupported;
  Turn::Hold alone = co_await handle->file->turn.Alone();
  if (int error = CheckHandle(*handle)) co_return error;
  if (handle->was_closed_early) co_return 0;
  co_await CleanUp(handle);
  handle->was_closed_early = true;
  co_return co_await SendClose(*handle, CloseRequest::kEarly);
}

}  // namespace tarn::platform::driver
