// What not every volume offers: links, extended attributes, holes.
#include <fcntl.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "platform/driver/kernel/tasks.h"
#include "platform/driver/volume/file_steps.h"
#include "platform/errors.h"
#include "platform/files/paths.h"
#include "platform/text/ascii.h"

namespace tarn::platform::driver {

Task<int> LinkName(CallPtr call, uint64_t node, uint64_t new_folder, std::string new_name) {
  Child child;
  if (int error = FindChild(call->mount, new_folder, new_name, &child)) co_return error;
  if (!child.volume->media.Has(Feature::kCreateHardLink)) co_return kNotPermitted;
  Outcome<HandlePtr> opened = co_await OpenNodeFor(call, node, Access::kRead);
  if (opened.error != 0) co_return opened.error;
  auto is_right = [&] { return IsStillMeant(*call, child); };
  int error;
  do {
    error = FindChild(call->mount, new_folder, new_name, &child);
    if (error == 0) error = co_await CreateLink(opened.value, child.path, is_right);
  } while (error == kPathHasMoved && !call->is_abandoned());
  co_await Close(opened.value);
  if (error != 0) co_return error;
  call->Tell(ChangeAction::kAdded, child.path);
  co_return co_await LookUpName(call, new_folder, new_name);
}

// A file that its reparse data makes something else.
static Task<int> CreateWithData(CallPtr call, uint64_t folder, std::string name, mode_t mode, Buffer data) {
  Child child;
  if (int error = FindChild(call->mount, folder, name, &child)) co_return error;
  if (!child.volume->media.Has(Feature::kReparsePoints)) co_return kNotPermitted;
  auto to_create = [&](const Child& at) {
    OpenParameters parameters = ToOpen(at.path, Access::kReadWrite);
    parameters.disposition = CreateDisposition::kCreate;
    parameters.attributes = FileAttributeBit::kNormal;
    if (at.volume->media.Has(Feature::kSecurity))
      parameters.security = Buffer(MakeSecurityDescriptor(OwnerOfNew(*call, folder, mode)));
    return parameters;
  };
  Outcome<HandlePtr> created = co_await OpenChild(call, folder, name, &child, to_create);
  if (created.error != 0) co_return created.error;
  Query query{RequestType::kSetReparse};
  query.input = std::move(data);
  Outcome<Answer> answer = co_await Ask(created.value, std::move(query));
  if (answer.error != 0) created.value->file->is_deleted = true;
  co_await Close(created.value);
  if (answer.error != 0) co_return answer.error;
  call->Tell(ChangeAction::kAdded, child.path);
  co_return co_await LookUpName(call, folder, name);
}

Task<int> CreateSymbolicLink(CallPtr call, std::string target, uint64_t folder, std::string name) {
  std::u16string wide;
  constexpr size_t kLongest = 4095;
  if (WideFromHost(target, &wide) != 0 || wide.size() > kLongest) co_return SystemError::kInvalidName;
  co_return co_await CreateWithData(call, folder, name, 0777, MakeLinkData(wide, !target.starts_with('/')));
}

Task<int> CreateSpecialFile(CallPtr call, uint64_t folder, std::string name, mode_t mode, dev_t device) {
  co_return co_await CreateWithData(call, folder, name, mode, MakeSpecialData({mode & S_IFMT, device}));
}

Task<int> ReadSymbolicLink(CallPtr call, uint64_t node) {
  NodePath at;
  Outcome<NamedInformation> found;
  do {
    VolumePtr volume;
    if (int error = FindPath(*call, node, &volume, &at)) co_return error;
    found = co_await LookUpAtRest(volume, at.path);
  } while (IsOvertaken(*call, node, at));
  if (found.error != 0) co_return found.error == SystemError::kFileNotFound ? -ESTALE : found.error;
  std::string target = TargetOf(found.value.reparse_data);
  if (target.empty()) co_return SystemError::kInvalidParameter;
  if (fuse_req_t request = call->Take()) fuse_reply_readlink(request, target.c_str());
  co_return 0;
}

Task<int> SeekData(CallPtr call, HandlePtr handle, off_t offset, int whence) {
  if (!handle->volume->media.HasMore(MoreFeature::kRanges | MoreFeature::kMoreRanges))
    co_return kNeverOffered;  // the kernel then takes all for data
  auto size = static_cast<int64_t>(handle->file->size.load());
  if (offset < 0 || offset >= size) co_return -ENXIO;
  // The application has yet to hear of what programs write through mappings: all may be data.
  if (!handle->only_reads || handle->file->HasOtherWriters(*handle)) {
    if (fuse_req_t request = call->Take()) fuse_reply_lseek(request, whence == SEEK_HOLE ? size : offset);
    co_return 0;
  }
  ByteRange rest = {offset, size - offset};
  Query query{RequestType::kRanges};
  query.input = Buffer({reinterpret_cast<const uint8_t*>(&rest), sizeof rest});
  query.answer_size = 1024 * sizeof(ByteRange);
  Outcome<Answer> answer = co_await Ask(handle, std::move(query));
  if (answer.error == SystemError::kNotSupported) co_return kNeverOffered;
  if (answer.error != 0 && answer.error != SystemError::kMoreData) co_return answer.error;

  bool wants_hole = whence == SEEK_HOLE;
  int64_t found = wants_hole ? offset : -1;
  const Buffer& ranges = answer.value.bytes;
  for (size_t at = 0; at + sizeof(ByteRange) <= ranges.size(); at += sizeof(ByteRange)) {
    auto range = Load<ByteRange>(ranges, at);
    if (wants_hole && range.offset <= found) found = std::max(found, range.offset + range.length);
    if (!wants_hole && found < 0 && range.offset + range.length > offset)
      found = std::max<int64_t>(range.offset, offset);
  }
  if (found < 0) co_return -ENXIO;
  if (fuse_req_t request = call->Take()) fuse_reply_lseek(request, std::min(found, size));
  co_return 0;
}

Task<int> ControlFile(CallPtr call, HandlePtr handle, uint32_t code, Buffer input, size_t answer_size) {
  if (!handle->volume->media.Has(Feature::kFsControl)) co_return -ENOTTY;
  Query query{RequestType::kFsControl};
  query.code = code;
  query.input = std::move(input);
  query.answer_size = static_cast<uint32_t>(answer_size);
  Outcome<Answer> answer = co_await Ask(handle, std::move(query));
  if (answer.error == SystemError::kInvalidFunction) co_return -ENOTTY;
  if (answer.error != 0) co_return answer.error;
  const Buffer& bytes = answer.value.bytes;
  if (fuse_req_t request = call->Take()) fuse_reply_ioctl(request, 0, bytes.data(), bytes.size());
  co_return 0;
}

Task<int> Allocate(CallPtr, HandlePtr handle, int mode, off_t offset, off_t length) {
  ByteRange range = {offset, length};
  const bool keeps_size = mode & FALLOC_FL_KEEP_SIZE;
  if (mode & (FALLOC_FL_PUNCH_HOLE | FALLOC_FL_ZERO_RANGE)) {
    int error = co_await ZeroRange(handle, range);
    if (error != 0 || keeps_size) co_return error;
  } else if (mode & ~FALLOC_FL_KEEP_SIZE) {
    co_return SystemError::kNotSupported;
  }
  if (handle->routed_file) co_return SystemError::kNotSupported;
  OpenFile& file = *handle->file;
  Turn::Hold alone = co_await file.turn.Alone();
  if (int error = CheckHandle(*handle)) co_return error;
  file.is_stale = true;  // it may have grown behind our back, and must not be cut
  if (int error = co_await Refresh(file, *handle->volume)) co_return error;
  const auto end = static_cast<uint64_t>(offset + length);
  const bool grows = !keeps_size && end > file.size;
  co_return co_await SendSize(*handle, grows ? end : kUnchanged, std::max<uint64_t>(end, file.size));
}

namespace {

constexpr std::string_view kUserNames = "user.";
constexpr std::string_view kSecurity = "user.tarn.security";
constexpr uint32_t kMostBytes = 65536;

// One extended attribute in the published layout: the distance to the next one, flags, the lengths of name and value,
// the name with its terminator, the value.
struct EaRecord {
  enum : uint32_t { kNext = 0, kNameBytes = 5, kValueBytes = 6, kName = 8 };
};

struct NamedValue {
  std::string name;
  std::string value;
};

std::vector<NamedValue> ReadValues(const Buffer& eas) {
  std::vector<NamedValue> values;
  for (size_t at = 0; at + EaRecord::kName <= eas.size();) {
    size_t name_bytes = Load<uint8_t>(eas, at + EaRecord::kNameBytes);
    size_t value_bytes = Load<uint16_t>(eas, at + EaRecord::kValueBytes);
    if (at + EaRecord::kName + name_bytes + 1 + value_bytes > eas.size()) break;
    const char* name = reinterpret_cast<const char*>(eas.data()) + at + EaRecord::kName;
    values.push_back({std::string(name, name_bytes), std::string(name + name_bytes + 1, value_bytes)});
    auto next = Load<uint32_t>(eas, at + EaRecord::kNext);
    if (next == 0) break;
    at += next;
  }
  return values;
}

// Applications may keep a name in another case; those that tell them apart give both.
const NamedValue* FindValue(const std::vector<NamedValue>& values, std::string_view name) {
  auto found = std::ranges::find(values, name, &NamedValue::name);
  if (found == values.end())
    found = std::ranges::find_if(values,
                                 [&](const NamedValue& value) { return EqualsIgnoreCase(value.name, name); });
  return found == values.end() ? nullptr : &*found;
}

Buffer MakeEa(std::string_view name, const Buffer& value) {
  Buffer ea(EaRecord::kName + name.size() + 1 + value.size());
  std::memset(ea.data(), 0, ea.size());
  Store(ea, EaRecord::kNameBytes, static_cast<uint8_t>(name.size()));
  Store(ea, EaRecord::kValueBytes, static_cast<uint16_t>(value.size()));
  std::memcpy(ea.data() + EaRecord::kName, name.data(), name.size());
  if (!value.empty()) std::memcpy(ea.data() + EaRecord::kName + name.size() + 1, value.data(), value.size());
  return ea;
}

// Owners and permission bits are no such attributes: the kernel would ask before every write whether there are more.
bool HasAttributes(const Volume& volume) {
  return volume.media.HasMore(MoreFeature::kEas);
}

// Opens the node's file for one question.
Task<Outcome<Answer>> AskNode(CallPtr call, uint64_t node, Query query) {
  VolumePtr volume = call->mount->volume();
  if (volume == nullptr) co_return Outcome<Answer>(SystemError::kNotReady);
  // Told so, the kernel doesn't ask again; otherwise it does before every write.
  if (!HasAttributes(*volume)) co_return Outcome<Answer>(kNeverOffered);
  Outcome<HandlePtr> opened = co_await OpenNodeFor(call, node, Access::kRead);
  if (opened.error != 0) co_return Outcome<Answer>(opened.error);
  Outcome<Answer> answer = co_await Ask(opened.value, std::move(query));
  co_await Close(opened.value);
  co_return answer;
}

Task<Outcome<std::vector<NamedValue>>> ReadAttributes(CallPtr call, uint64_t node) {
  constexpr uint32_t kMostRoom = 1 << 24;
  Outcome<std::vector<NamedValue>> result;
  Outcome<Answer> answer;
  uint32_t room = kMostBytes;
  do {  // nobody says how much there is
    Query query{RequestType::kQueryEa};
    query.answer_size = room *= 2;
    answer = co_await AskNode(call, node, std::move(query));
  } while (answer.error == SystemError::kMoreData && room < kMostRoom);
  result.error = answer.error == SystemError::kNotSupported ? 0 : answer.error;
  if (answer.error == 0) result.value = ReadValues(answer.value.bytes);
  co_return result;
}

// A size of 0 asks how much there is.
int ReplyBytes(const CallPtr& call, const char* bytes, size_t count, size_t size) {
  if (size != 0 && count > size) return -ERANGE;
  fuse_req_t request = call->Take();
  if (request != nullptr && size == 0)
    fuse_reply_xattr(request, count);
  else if (request != nullptr)
    fuse_reply_buf(request, bytes, count);
  return 0;
}

}  // namespace

Task<int> GetAttribute(CallPtr call, uint64_t node, std::string name, size_t size) {
  if (name == kSecurity) {
    Query query{RequestType::kGetSecurity};
    query.code = SecurityPart::kAll;
    query.answer_size = kMostBytes;
    Outcome<Answer> answer = co_await AskNode(call, node, std::move(query));
    if (answer.error != 0) co_return answer.error;
    const Buffer& bytes = answer.value.bytes;
    co_return ReplyBytes(call, reinterpret_cast<const char*>(bytes.data()), bytes.size(), size);
  }
  // The kernel looks for one of its own before every write.
  const VolumePtr volume = call->mount->volume();
  if (!name.starts_with(kUserNames) && volume != nullptr && HasAttributes(*volume)) co_return -ENODATA;
  Outcome<std::vector<NamedValue>> read = co_await ReadAttributes(call, node);
  if (read.error != 0) co_return read.error;
  const NamedValue* found = FindValue(read.value, std::string_view(name).substr(kUserNames.size()));
  if (found == nullptr) co_return -ENODATA;
  co_return ReplyBytes(call, found->value.data(), found->value.size(), size);
}

Task<int> ListAttributes(CallPtr call, uint64_t node, size_t size) {
  Outcome<std::vector<NamedValue>> read = co_await ReadAttributes(call, node);
  if (read.error != 0) co_return read.error;
  std::string names;
  for (const NamedValue& value : read.value) names += std::string(kUserNames) + value.name + '\0';
  co_return ReplyBytes(call, names.data(), names.size(), size);
}

static Task<int> StoreAttribute(CallPtr call, uint64_t node, std::string name, Buffer value, int flags) {
  if (flags != 0) {
    Outcome<std::vector<NamedValue>> read = co_await ReadAttributes(call, node);
    if (read.error != 0) co_return read.error;
    const bool exists = FindValue(read.value, name) != nullptr;
    if (exists && (flags & XATTR_CREATE)) co_return SystemError::kAlreadyExists;
    if (!exists && (flags & XATTR_REPLACE)) co_return -ENODATA;
  }
  Query query{RequestType::kSetEa};
  query.input = MakeEa(name, value);
  co_return (co_await AskNode(call, node, std::move(query))).error;
}

Task<int> SetAttribute(CallPtr call, uint64_t node, std::string name, Buffer value, int flags) {
  VolumePtr volume = call->mount->volume();
  if (volume != nullptr && !HasAttributes(*volume)) co_return kNeverOffered;
  if (name == kSecurity) co_return co_await SetDescriptor(call, node, std::move(value));
  if (!name.starts_with(kUserNames)) co_return SystemError::kNotSupported;
  name.erase(0, kUserNames.size());
  if (name.empty()) co_return SystemError::kInvalidParameter;
  if (name.size() > UINT8_MAX || value.size() > UINT16_MAX) co_return -ERANGE;
  if (flags == 0 || volume == nullptr || !volume->is_shared)
    co_return co_await StoreAttribute(call, node, std::move(name), std::move(value), flags);
  // Only one may be the first to make an attribute; the kernel sees to that in one folder alone.
  const Outcome<HandlePtr> opened = co_await OpenNodeFor(call, node, Access::kRead);
  if (opened.error != 0) co_return opened.error;
  const std::shared_ptr<Turn> turn = volume->StatusTurn(*opened.value->file);
  Turn::Hold alone = co_await turn->Alone();
  const int error = co_await StoreAttribute(call, node, std::move(name), std::move(value), flags);
  alone.Release();
  co_await Close(opened.value);
  co_return error;
}

}  // namespace tarn::platform::driver
