#include "nfs/operations/attributes.h"

#include <algorithm>

#include "nfs/state/names.h"
#include "platform/clock/times.h"

namespace tarn::nfs {

namespace {

enum Attribute : int {
  kSupportedAttributes = 0,
  kType = 1,
  kHandleExpireType = 2,
  kChange = 3,
  kSize = 4,
  kLinkSupport = 5,
  kSymbolicLinkSupport = 6,
  kNamedAttributes = 7,
  kFileSystemId = 8,
  kUniqueHandles = 9,
  kLeaseTime = 10,
  kReadError = 11,
  kFileHandle = 19,
  kFileId = 20,
  kMaxFileSize = 27,
  kMaxLink = 28,
  kMaxName = 29,
  kMaxRead = 30,
  kMaxWrite = 31,
  kMode = 33,
  kLinkCount = 35,
  kOwner = 36,
  kOwnerGroup = 37,
  kRawDevice = 41,
  kSpaceAvailable = 42,
  kSpaceFree = 43,
  kSpaceTotal = 44,
  kSpaceUsed = 45,
  kTimeAccess = 47,
  kTimeAccessSet = 48,
  kTimeCreate = 50,
  kTimeDelta = 51,
  kTimeMetadata = 52,
  kTimeModify = 53,
  kTimeModifySet = 54,
  kMountedOnFileId = 55,
};

constexpr int64_t kMillisPerSecond = 1000, kNanosPerMilli = 1'000'000;

void PutTime(XdrWriter& out, int64_t millis) {
  int64_t part = millis % kMillisPerSecond;
  if (part < 0) part += kMillisPerSecond;
  out.PutUInt64(static_cast<uint64_t>((millis - part) / kMillisPerSecond));
  out.PutUInt32(static_cast<uint32_t>(part * kNanosPerMilli));
}

struct Asked {
  NfsService& service;
  const FilePtr& file;
  XdrWriter& out;

  void Put32(uint32_t value) const { out.PutUInt32(value); }
  void Put64(uint64_t value) const { out.PutUInt64(value); }
};

void PutSupported(const Asked& asked);

void PutChange(const Asked& asked) {
  asked.Put64(asked.service.files.ChangeOf(asked.file).Value());
}
void PutFileSize(const Asked& asked) {
  asked.Put64(static_cast<uint64_t>(asked.file->size));
}
void PutFileId(const Asked& asked) {
  asked.Put64(asked.service.files.FileIdOf(asked.file));
}
void PutSpaceAvailable(const Asked& asked) {
  asked.Put64(static_cast<uint64_t>(asked.service.settings.space_available));
}
void PutModificationTime(const Asked& asked) {
  PutTime(asked.out, asked.file->modification_time);
}
void PutTrue(const Asked& asked) {
  asked.Put32(1);
}

enum : uint8_t {
  kListed = 1,        // also in a directory's listing
  kApplications = 2,  // GetAttr knows it
  kLasting = 4,       // once is enough
};

struct Row {
  Attribute number;
  uint8_t flags;
  void (*put)(const Asked& asked);  // null: announced, and left out
};

constexpr Row kRows[] = {
    {kSupportedAttributes, 0, &PutSupported},
    {kType, kListed,
     [](const Asked& a) {
       a.Put32(static_cast<uint32_t>(std::max<int32_t>(a.file->Type(), FileType::kFile)));
     }},
    {kHandleExpireType, 0,
     [](const Asked& a) {
       constexpr uint32_t kVolatileAny = 2;
       a.Put32(kVolatileAny);
     }},
    {kChange, kListed | kApplications, &PutChange},
    {kSize, kListed | kApplications, &PutFileSize},
    {kLinkSupport, 0, &PutTrue},
    {kSymbolicLinkSupport, 0, &PutTrue},
    {kNamedAttributes, 0, nullptr},
    {kFileSystemId, kListed,
     [](const Asked& a) { a.Put64(a.file->fs_id_major), a.Put64(a.file->fs_id_minor); }},
    {kUniqueHandles, 0, nullptr},
    {kLeaseTime, 0, [](const Asked& a) { a.Put32(NfsState::kLeaseMillis / 1000); }},
    {kReadError, kListed, [](const Asked& a) { a.Put32(0); }},
    {kFileHandle, kListed | kLasting,
     [](const Asked& a) { a.out.PutOpaque(a.service.files.GiveOutHandleOf(a.file)); }},
    {kFileId, kListed | kLasting, &PutFileId},
    {kMaxFileSize, 0, [](const Asked& a) { a.Put64(0xFFFFFFFFFF000000); }},
    {kMaxLink, 0, [](const Asked& a) { a.Put32(255); }},
    {kMaxName, 0, [](const Asked& a) { a.Put32(255); }},
    {kMaxRead, 0, [](const Asked& a) { a.Put64(NfsSettings::kMaxRead); }},
    {kMaxWrite, 0, [](const Asked& a) { a.Put64(NfsSettings::kMaxWrite); }},
    {kMode, kListed | kApplications, [](const Asked& a) { a.Put32(a.file->mode & 0x1FF); }},
    {kLinkCount, kListed | kApplications,
     [](const Asked& a) { a.Put32(static_cast<uint32_t>(a.file->link_count)); }},
    {kOwner, kListed | kApplications, [](const Asked& a) { a.out.PutOpaque(a.file->owner); }},
    {kOwnerGroup, kListed | kApplications, [](const Asked& a) { a.out.PutOpaque(a.file->group); }},
    {kRawDevice, kListed, [](const Asked& a) { a.Put64(0); }},
    {kSpaceAvailable, 0, &PutSpaceAvailable},
    {kSpaceFree, 0, &PutSpaceAvailable},
    {kSpaceTotal, 0,
     [](const Asked& a) {
       const NfsSettings& settings = a.service.settings;
       a.Put64(static_cast<uint64_t>(settings.space_available) + static_cast<uint64_t>(settings.space_used));
     }},
    {kSpaceUsed, kListed | kApplications, &PutFileSize},
    {kTimeAccess, kListed | kApplications, [](const Asked& a) { PutTime(a.out, a.file->access_time); }},
    {kTimeAccessSet, 0, nullptr},
    {kTimeCreate, kListed | kApplications, [](const Asked& a) { PutTime(a.out, a.file->creation_time); }},
    {kTimeDelta, 0, [](const Asked& a) { a.Put64(0), a.Put32(4 * kNanosPerMilli); }},
    {kTimeMetadata, kListed | kApplications, &PutModificationTime},
    {kTimeModify, kListed | kApplications, &PutModificationTime},
    {kTimeModifySet, 0, nullptr},
    {kMountedOnFileId, kListed | kLasting, &PutFileId},
};

void PutSupported(const Asked& asked) {
  AttributeMask mask;
  for (const Row& row : kRows) AddAttribute(&mask, row.number);
  asked.out.PutBitmap(mask);
}

int64_t FileTimeOf(int64_t millis) {
  return static_cast<int64_t>(platform::FileTimeFromUnixMillis(millis));
}
int64_t MillisOf(int64_t file_time) {
  return platform::UnixMillisFromFileTime(static_cast<platform::FileTime>(file_time));
}

std::string HexOf(std::string_view bytes) {
  constexpr char kDigits[] = "0123456789abcdef";
  std::string text;
  for (char c : bytes) {
    text += kDigits[static_cast<uint8_t>(c) >> 4];
    text += kDigits[c & 0xF];
  }
  return text;
}

}  // namespace

bool HasAttribute(std::span<const uint32_t> mask, int number) {
  size_t word = static_cast<size_t>(number) / 32;
  return word < mask.size() && (mask[word] >> number % 32 & 1) != 0;
}

void AddAttribute(AttributeMask* mask, int number) {
  size_t word = static_cast<size_t>(number) / 32;
  if (mask->size() <= word) mask->resize(word + 1);
  (*mask)[word] |= 1u << number % 32;
}

bool HasFileHandle(std::span<const uint32_t> mask) {
  return HasAttribute(mask, kFileHandle);
}

// Asking

void HearChange(Nfs4CompoundContext& context, const FilePtr& file, ChangeNumber::Teller teller,
                int64_t modification_time) {
  uint64_t state = 0;
  for (uint64_t part : {static_cast<uint64_t>(modification_time), static_cast<uint64_t>(file->size),
                        static_cast<uint64_t>(file->mode), static_cast<uint64_t>(file->link_count),
                        PathHash(file->owner), PathHash(file->group)}) {
    state = (state ^ part) * 0x9E3779B97F4A7C15;
    state ^= state >> 32;
  }
  bool* lists_all = &context.service.lists_all[file->Type() == FileType::kDirectory];
  context.service.files.ChangeOf(file).Hear(teller, state, modification_time, lists_all);
}

bool IsCreation(int64_t created, int64_t modification_time) {
  const platform::FileTime now = platform::GetSystemTimeAsFileTime();
  return created != 0 && created < modification_time &&
         modification_time <= platform::UnixMillisFromFileTime(now);
}

namespace {

// A file that nobody has written to since it was made looks as with those applications. The served directory tells: names come
// into it later, and no client sets its time.
void AskForBirthTimes(Nfs4CompoundContext& context) {
  const FilePtr& root = context.service.files.Root();
  if (!root->was_asked) (void)RefreshAttributes(context, root);
}

// What the application has said of the file itself; or a listing, where those have the time of birth, too.
FileIdentity KnownIdentity(const NfsService& service, const NfsFileHandle& file) {
  const bool is_only_listed = file.asked.created == 0 && file.asked.id == file.identity.id;
  return is_only_listed && service.lists_birth_times ? file.identity : file.asked;
}

}  // namespace

bool IsAnother(const NfsService& service, const NfsFileHandle& file, const FileIdentity& now,
               int64_t modification_time, ChangeNumber::Teller teller) {
  const FileIdentity known = KnownIdentity(service, file);
  if (known.id == 0 || now.id == 0) return false;
  const bool has_birth_times =
      teller == ChangeNumber::kListing ? service.lists_birth_times : service.has_birth_times;
  const bool has_other_time = known.created != 0 && now.created != 0 && now.created != known.created;
  return now.id != known.id ||
         (has_other_time && (has_birth_times || IsCreation(now.created, modification_time)));
}

namespace {

uint32_t AskByName(Nfs4CompoundContext& context, const FilePtr& file, const NfsSubject& subject) {
  NfsFileHandles& files = context.service.files;
  const std::string handle = HexOf(files.HandleOf(file));
  NfsFileInfo info;
  info.file_id = static_cast<int64_t>(files.FileIdOf(file));
  info.mode = file->mode;
  info.user = file->owner;
  info.group = file->group;
  info.link_count = file->link_count;
  info.size = file->size;
  info.access_time = FileTimeOf(file->access_time);
  info.modification_time = FileTimeOf(file->modification_time);
  info.creation_time = FileTimeOf(file->creation_time);
  info.handle = handle;
  if (uint32_t status = context.Events().FireGetAttr(subject, &info)) {
    const bool lives_on = files.FirstName(file) != file || files.HasOtherName(file);
    // Whose handle nobody has, or the next file of this name would get it without an identity.
    const bool is_new = !file->was_asked && file->identity.id == 0 && !files.IsGivenOut(file);
    if (status == Status::kNoEntry && (lives_on || is_new)) context.service.RemoveFile(file);
    return status;
  }
  // The question holds what a listing told. Where that was the last change, and the application leaves it as it is, nothing
  // is known but what was known before.
  const bool is_left = info.creation_time == FileTimeOf(file->creation_time);
  if (is_left && file->asked.created != 0 && file->creation_time >= file->modification_time)
    info.creation_time = FileTimeOf(file->asked.created);

  const auto id = static_cast<uint64_t>(info.file_id);
  const bool is_own =
      id != 0 && (id != file->file_id || id == file->identity.id);  // not the one that was made here
  context.service.has_ids |= id != 0 && id != file->file_id;
  const int64_t modification_time = MillisOf(info.modification_time);
  const FileIdentity now{is_own ? id : 0, std::max<int64_t>(MillisOf(info.creation_time), 0)};
  const int64_t created = KnownIdentity(context.service, *file).created;
  const bool is_time_needed = info.link_count > 1 || (created != 0 && created != now.created);
  if (file != files.Root() && is_time_needed) AskForBirthTimes(context);
  if (file != files.Root() &&
      IsAnother(context.service, *file, now, modification_time, ChangeNumber::kAnswer)) {
    context.service.RemoveFile(file);
    return Status::kStale;
  }
  const bool is_told = !is_left || file == files.Root();  // which no listing has
  const bool is_creation = is_told && IsCreation(now.created, modification_time);
  context.service.has_creation_times |= is_creation;
  context.service.has_birth_times |= is_creation && file == files.Root();
  file->was_asked = true;
  if (subject.context == file->context) context.just_asked = file;
  if (is_own) file->asked = file->identity = now, file->file_id = id;
  file->mode = info.mode;
  file->owner = info.user;
  file->group = info.group;
  file->link_count = std::max(info.link_count, 1);
  file->has_names = info.link_count > 0;
  file->size = info.size;
  file->access_time = MillisOf(info.access_time);
  file->modification_time = modification_time;
  file->creation_time = MillisOf(info.creation_time);
  HearChange(context, file, ChangeNumber::kAnswer, info.modification_time);
  if (info.handle != handle) files.SetHandle(file, info.handle);
  return Status::kOk;
}

// Where its name leads to nothing, or to another file, a file with several goes on by the next.
uint32_t AskAttributes(Nfs4CompoundContext& context, const FilePtr& file, int64_t file_context) {
  for (;;) {
    const std::string path = file->FullPath();
    const uint32_t status = AskByName(context, file, {context.ConnectionId(), path, file_context});
    if (status == Status::kOk || file->is_removed || file->FullPath() == path) return status;
  }
}

}  // namespace

uint32_t RefreshAttributes(Nfs4CompoundContext& context, const FilePtr& file) {
  return AskAttributes(context, file, file->context);
}

uint32_t AskByItsName(Nfs4CompoundContext& context, const FilePtr& file) {
  return file->asked.id != 0 ? AskAttributes(context, file, 0) : uint32_t{Status::kOk};
}

bool HasItsName(Nfs4CompoundContext& context, const FilePtr& file) {
  if (file == context.service.files.Root()) return true;
  if (file->is_nameless || file->is_removed) return false;
  (void)AskByItsName(context, file);
  return !file->is_nameless && !file->is_removed;
}

uint32_t RefreshIfAsked(Nfs4CompoundContext& context, const FilePtr& file, std::span<const uint32_t> mask) {
  const bool is_known = file->was_asked || file->identity.id != 0;
  const int asked = is_known ? kApplications : kApplications | kLasting;
  bool is_asked = HasAttribute(mask, kType) && file->Type() == FileType::kUnknown;
  for (const Row& row : kRows) is_asked = is_asked || ((row.flags & asked) && HasAttribute(mask, row.number));
  return is_asked ? RefreshAttributes(context, file) : uint32_t{Status::kOk};
}

void PutAttributes(Nfs4CompoundContext& context, const FilePtr& file, std::span<const uint32_t> mask,
                   AttributeUse use, XdrWriter& out) {
  auto is_put = [&](const Row& row) {
    return row.put != nullptr && HasAttribute(mask, row.number) &&
           (use == AttributeUse::kFile || (row.flags & kListed));
  };
  AttributeMask present;
  for (const Row& row : kRows)
    if (is_put(row)) AddAttribute(&present, row.number);
  out.PutBitmap(present);
  const size_t length_at = out.size();
  out.PutUInt32(0);
  const Asked asked{context.service, file, out};
  for (const Row& row : kRows)
    if (is_put(row)) row.put(asked);
  out.SetUInt32(length_at, static_cast<uint32_t>(out.size() - length_at - sizeof(uint32_t)));
}

// Setting

namespace {

// A time that the client has or wants to be now; none for one that can't be expressed.
std::optional<int64_t> ReadTime(XdrReader& in) {
  constexpr uint32_t kNanosPerSecond = 1'000'000'000;
  auto seconds = static_cast<int64_t>(in.UInt64());
  uint32_t nanos = in.UInt32();
  constexpr int64_t kMost = INT64_MAX / kMillisPerSecond - 1;
  if (nanos >= kNanosPerSecond || seconds > kMost || seconds < -kMost) return std::nullopt;
  uint64_t time = platform::FileTimeFromUnixMillis(seconds * kMillisPerSecond + nanos / kNanosPerMilli);
  if (time == UINT64_MAX) return std::nullopt;
  // The epoch itself says to the application that no time is set.
  return static_cast<int64_t>(time == platform::kUnixEpoch ? time + 1 : time);
}

std::optional<int64_t> ReadTimeToSet(XdrReader& in) {
  constexpr uint32_t kClientTime = 1;
  if (in.UInt32() == kClientTime) return ReadTime(in);
  return static_cast<int64_t>(platform::GetSystemTimeAsFileTime());
}

}  // namespace

uint32_t ReadNewAttributes(const GivenAttributes& given, NewAttributes* attributes) {
  for (int number = 0; number < static_cast<int>(given.mask.size()) * 32; ++number)
    if (HasAttribute(given.mask, number) && number != kSize && number != kMode && number != kOwner &&
        number != kOwnerGroup && number != kTimeAccessSet && number != kTimeCreate &&
        number != kTimeModifySet)
      return Status::kAttributeNotSupported;

  XdrReader in(given.values);
  bool is_valid = true;
  if (HasAttribute(given.mask, kSize)) {
    attributes->size = static_cast<int64_t>(in.UInt64());
    is_valid = *attributes->size >= 0;
  }
  if (HasAttribute(given.mask, kMode)) attributes->mode = in.UInt32() & 0x1FF;
  if (HasAttribute(given.mask, kOwner)) attributes->owner = in.Text();
  if (HasAttribute(given.mask, kOwnerGroup)) attributes->group = in.Text();
  auto read_time = [&](Attribute number, std::optional<int64_t>* time) {
    if (!HasAttribute(given.mask, number)) return;
    *time = ReadTimeToSet(in);
    is_valid = is_valid && time->has_value();
  };
  read_time(kTimeAccessSet, &attributes->access_time);
  attributes->has_creation_time = HasAttribute(given.mask, kTimeCreate);
  if (attributes->has_creation_time) ReadTime(in);
  read_time(kTimeModifySet, &attributes->modification_time);
  if (in.HasFailed()) return Status::kBadXdr;
  is_valid = is_valid && IsText(attributes->owner.value_or("")) && IsText(attributes->group.value_or(""));
  return is_valid ? uint32_t{Status::kOk} : uint32_t{Status::kInvalid};
}

uint32_t ApplyAttributes(Nfs4CompoundContext& context, const FilePtr& file, NewAttributes attributes,
                         AttributeMask* applied) {
  if (file->is_nameless) {  // applications may do by the path, which can be another's, what isn't about the data
    if (attributes.mode || attributes.owner || attributes.group) return Status::kStale;
    // ftruncate() sends them: with the size, or alone where that stays.
    attributes.access_time = attributes.modification_time = std::nullopt;
  }
  if (!attributes.IsEmpty()) context.service.files.ChangeOf(file).Note();
  NfsEvents& events = context.Events();
  const NfsSubject subject = context.Subject(file);
  if (attributes.size) {
    if (uint32_t status = events.FireTruncate(subject, *attributes.size)) {
      ++file->failed_syncs;  // it syncs what others have written, too
      return status;
    }
    AddAttribute(applied, kSize);
  }
  if (attributes.mode) {
    if (uint32_t status = events.FireChmod(subject, static_cast<int32_t>(*attributes.mode))) return status;
    AddAttribute(applied, kMode);
  }
  const std::string owner = attributes.owner.value_or(""), group = attributes.group.value_or("");
  if (!owner.empty() || !group.empty())
    if (uint32_t status = events.FireChown(subject, owner, group)) return status;
  if (attributes.owner) AddAttribute(applied, kOwner);
  if (attributes.group) AddAttribute(applied, kOwnerGroup);
  if (attributes.has_creation_time) AddAttribute(applied, kTimeCreate);
  if (attributes.access_time || attributes.modification_time) {
    constexpr auto kNotSet = static_cast<int64_t>(platform::kUnixEpoch);
    if (uint32_t status = events.FireUTime(subject, attributes.access_time.value_or(kNotSet),
                                           attributes.modification_time.value_or(kNotSet)))
      return status;
    if (attributes.access_time) AddAttribute(applied, kTimeAccessSet);
    if (attributes.modification_time) AddAttribute(applied, kTimeModifySet);
  }
  return Status::kOk;
}

}  // namespace tarn::nfs
