// Requests that carry at most one buffer each way, and those about the volume as a whole.
#include <algorithm>

#include "platform/driver/volume/file_steps.h"
#include "platform/errors.h"

namespace tarn::platform::driver {

namespace {

// Where a record has its buffers. One in place goes there with the question and comes back with the answer.
enum class Place { kNone, kFirst, kSecond, kInPlace };

// Tells Send how to fill and read the record of one request type. The plain numbers are byte
// offsets into that record.
struct Shape {
  RequestType type;
  uint32_t feature;       // one of these bits must be set, here
  uint32_t more_feature;  // or in the second word
  uint32_t handle;        // where the handle's record goes
  Place input;
  Place answer;
  uint32_t count;   // where the library leaves the answer's length
  uint32_t number;  // and the size that it needs
};

// Marks a field that a type doesn't have, so offset 0 can't stand for a real one in count or
// number.
constexpr uint32_t kNowhere = 0;
constexpr uint32_t kRangeFeatures = MoreFeature::kRanges | MoreFeature::kMoreRanges;
// Where count and number are the same, one field tells both lengths. kGetSecurity keeps them
// apart: the length of the answer is at 60, the size needed at 28. A type without a row here is
// answered with kNotSupported.
constexpr Shape kShapes[] = {
    {RequestType::kStreams, Feature::kNamedStreams, 0, 16, Place::kNone, Place::kFirst, 60, 60},
    {RequestType::kLinks, Feature::kHardLinks, 0, 16, Place::kNone, Place::kFirst, 60, 60},
    {RequestType::kFsControl, Feature::kFsControl, 0, 16, Place::kFirst, Place::kSecond, 76, 76},
    {RequestType::kDeviceControl, Feature::kDeviceControl, 0, 16, Place::kFirst, Place::kSecond, 76, 76},
    {RequestType::kGetSecurity, Feature::kSecurity, 0, 16, Place::kNone, Place::kFirst, 60, 28},
    {RequestType::kSetSecurity, Feature::kSecurity, 0, 16, Place::kFirst, Place::kNone, kNowhere, kNowhere},
    {RequestType::kQuotaQuery, Feature::kQuotas, 0, 8, Place::kFirst, Place::kSecond, 76, 76},
    {RequestType::kQuotaSet, Feature::kQuotas, 0, 8, Place::kFirst, Place::kNone, kNowhere, kNowhere},
    {RequestType::kQuotaSetDefault, Feature::kQuotas, 0, 8, Place::kFirst, Place::kNone, kNowhere, kNowhere},
    {RequestType::kQuotaGetDefault, Feature::kQuotas, 0, 8, Place::kInPlace, Place::kInPlace, kNowhere,
     kNowhere},
    {RequestType::kSetObjectId, Feature::kObjectIds, 0, 8, Place::kFirst, Place::kNone, kNowhere, kNowhere},
    {RequestType::kGetObjectId, Feature::kObjectIds, 0, 8, Place::kInPlace, Place::kInPlace, kNowhere,
     kNowhere},
    {RequestType::kGetReparse, Feature::kReparsePoints, 0, 16, Place::kNone, Place::kFirst, 60, 60},
    {RequestType::kSetReparse, Feature::kReparsePoints, 0, 16, Place::kFirst, Place::kNone, kNowhere,
     kNowhere},
    {RequestType::kDeleteReparse, Feature::kReparsePoints, 0, 16, Place::kFirst, Place::kNone, kNowhere,
     kNowhere},
    {RequestType::kOffloadRead, Feature::kOffload, 0, 16, Place::kInPlace, Place::kInPlace, 60, 60},
    {RequestType::kOffloadWrite, Feature::kOffload, 0, 16, Place::kInPlace, Place::kInPlace, 60, 60},
    {RequestType::kSetEa, 0, MoreFeature::kEas, 16, Place::kFirst, Place::kNone, kNowhere, kNowhere},
    {RequestType::kQueryEa, 0, MoreFeature::kEas, 16, Place::kSecond, Place::kFirst, 36, 36},
    {RequestType::kRanges, 0, kRangeFeatures, 16, Place::kFirst, Place::kSecond, 24, 24},
    {RequestType::kCompression, 0, kRangeFeatures, 16, Place::kNone, Place::kNone, kNowhere, 24},
};

const Shape* FindShape(RequestType type) {
  auto found = std::ranges::find(kShapes, type, &Shape::type);
  return found == std::end(kShapes) ? nullptr : found;
}

void SetBuffer(Place place, const Buffer& buffer, Request* request) {
  if (place == Place::kFirst || place == Place::kInPlace) request->SetBuffer(buffer.data(), buffer.size());
  if (place == Place::kSecond) request->SetMoreBuffer(buffer.data(), buffer.size());
}

void SetCode(const Query& query, Request* request) {
  constexpr uint32_t kCode = 24, kEaKind = 4, kEaRestart = 28, kByList = 2;
  request->Set(kCode, query.code);
  if (query.type != RequestType::kQueryEa) return;
  // A query with input asks for the entries listed in it; without input the kind is 0. The restart
  // byte below is 1 only when the code is 0.
  request->Set(kEaKind, query.input.empty() ? 0 : kByList);
  request->Set(kEaRestart, uint8_t{query.code == 0});
}

// Fills in the parts that a type's shape describes, sends the record and takes the answer out of
// it. The arguments are references, so the caller has to keep them alive until this has finished;
// the callers here do so by awaiting it at once.
Task<Outcome<Answer>> Send(Volume& volume, const Shape& shape, Query& query, Request& request) {
  Outcome<Answer> result;
  bool in_place = shape.answer == Place::kInPlace;
  SetCode(query, &request);
  SetBuffer(shape.input, query.input, &request);
  if (in_place)
    result.value.bytes = std::move(query.input);
  else
    result.value.bytes = Buffer(query.answer_size);
  // The answer's buffer must be in its final place before the record points to it. One in place
  // was set above as input, but has moved into the result since, so it is set again.
  if (shape.answer != Place::kNone) SetBuffer(shape.answer, result.value.bytes, &request);

  result.error = co_await volume.channel->Send(request);
  // The number is read whatever the error, so that a caller whose buffer was too small can still
  // learn the size needed. Only kCompression has one of 64 bits.
  if (shape.type == RequestType::kCompression)
    result.value.number = request.Get<uint64_t>(shape.number);
  else if (shape.number != kNowhere)
    result.value.number = request.Get<uint32_t>(shape.number);
  // kMoreData comes with a part of the answer, which is kept along with the error.
  bool has_answer = result.error == 0 || result.error == SystemError::kMoreData;
  // After any other error no bytes are left. Otherwise the buffer is cut to what was filled: with
  // room for 4096 bytes and 200 at offset 60, a kStreams answer keeps 200. A buffer in place keeps
  // its full length, even where the shape has a count.
  if (!has_answer)
    result.value.bytes.Shorten(0);
  else if (shape.count != kNowhere && !in_place)
    result.value.bytes.Shorten(request.Get<uint32_t>(shape.count));
  co_return result;
}

bool IsServed(const Media& media, const Shape* shape) {
  // The null test comes first, so whoever gets true may use the shape.
  return shape != nullptr && (media.Has(shape->feature) || media.HasMore(shape->more_feature));
}

}  // namespace

// Shares the file's turn with other such requests and holds it until the answer is there, which
// keeps out those that need the turn alone. Who already has the turn calls AskInTurn instead.
Task<Outcome<Answer>> Ask(HandlePtr handle, Query query) {
  Turn::Hold hold = co_await handle->file->turn.Together();
  co_return co_await AskInTurn(handle, std::move(query));
}

Task<Outcome<Answer>> AskInTurn(HandlePtr handle, Query query) {
  const Shape* shape = FindShape(query.type);
  if (!IsServed(handle->volume->media, shape)) co_return Outcome<Answer>(SystemError::kNotSupported);
  // Checked under the turn, since the handle's state may have changed during the wait for it.
  if (int error = CheckHandle(*handle)) co_return Outcome<Answer>(error);
  Request request(query.type);
  request.Set(Field::kFile, handle->file->record);
  request.Set(shape->handle, handle->record);
  co_return co_await Send(*handle->volume, *shape, query, request);
}

// Asks without a file or a handle, so no turn is taken and the record's handle field isn't set.
// The device name is taken by value because the record points into it until the answer has come.
Task<Outcome<Answer>> AskVolume(VolumePtr volume, Query query, std::u16string device) {
  constexpr uint32_t kDeviceBytes = 92, kDevice = 96;
  Outcome<Answer> result;
  const Shape* shape = FindShape(query.type);
  result.error = IsServed(volume->media, shape) ? 0 : SystemError::kNotSupported;
  if (result.error != 0) co_return result;
  Request request(query.type);
  request.Set(kDeviceBytes, static_cast<uint32_t>(device.size() * 2));
  request.SetPointer(kDevice, device.data());
  co_return co_await Send(*volume, *shape, query, request);
}

Task<int> ZeroRange(HandlePtr handle, ByteRange range) {
  constexpr uint32_t kOffset = 24, kLength = 32;
  // What the volume doesn't support is refused before waiting for the turn.
  if (!handle->volume->media.HasMore(kRangeFeatures)) co_return SystemError::kNotSupported;
  Turn::Hold hold = co_await handle->file->turn.Together();
  if (int error = CheckHandle(*handle)) co_return error;
  Request request(RequestType::kZero, handle->file->record, handle->record);
  request.Set(kOffset, range.offset);
  request.Set(kLength, range.length);
  co_return co_await handle->volume->channel->Send(request);
}

Task<Outcome<ByteCount>> GetVolumeSize(VolumePtr volume) {
  constexpr uint32_t kTotal = 8, kFree = 16;
  Outcome<ByteCount> result;
  Request request(RequestType::kVolumeSize);
  result.error = co_await volume->channel->Send(request);
  // The library counts in sectors: 1000 of them at 512 bytes make 512000. Both values are computed
  // after an error too, so the caller has to look at the error first.
  result.value.total = request.Get<uint64_t>(kTotal) * volume->sector_size;
  result.value.free = request.Get<uint64_t>(kFree) * volume->sector_size;
  co_return result;
}

Task<Outcome<VolumeLabel>> GetVolumeLabel(VolumePtr volume) {
  constexpr uint32_t kWantsLabel = 4, kSerialNumber = 8, kRoom = 66;
  Outcome<VolumeLabel> result;
  Buffer label(kRoom);
  Request request(RequestType::kVolumeLabel);
  request.Set(kWantsLabel, uint32_t{1});
  request.SetPointer(Field::kBuffer, label.data());
  result.error = co_await volume->channel->Send(request);
  if (result.error != 0) co_return result;
  // The reported length is bounded by the buffer, so 80 would become 66 bytes, or 33 characters.
  // An odd length loses its last byte: 7 gives 3 characters and copies 6 bytes, just what the
  // string has room for.
  size_t bytes = std::min(request.Get<uint32_t>(Field::kBytes), kRoom);
  result.value.label.resize(bytes / 2);
  std::memcpy(result.value.label.data(), label.data(), bytes & ~size_t{1});
  result.value.serial_number = request.Get<uint32_t>(kSerialNumber);
  co_return result;
}

Task<int> SetVolumeLabel(VolumePtr volume, std::u16string label) {
  Request request(RequestType::kSetLabel);
  // The length is in bytes, two for each character, and the label lives in this coroutine until
  // the request is done.
  request.SetBuffer(label.data(), label.size() * 2);
  co_return co_await volume->channel->Send(request);
}

Task<Outcome<std::u16string>> GetNameById(VolumePtr volume, uint64_t id) {
  // The room is the largest even number that fits in 16 bits, enough for 32767 characters.
  constexpr uint32_t kId = 8, kRoom = 65534;
  Outcome<std::u16string> result;
  result.error = volume->media.Has(Feature::kFileIds) ? 0 : SystemError::kNotSupported;
  if (result.error != 0) co_return result;
  Buffer path(kRoom);
  Request request(RequestType::kNameById);
  request.Set(kId, id);
  request.SetBuffer(path.data(), path.size());
  result.error = co_await volume->channel->Send(request);
  if (result.error != 0) co_return result;
  // Bounded by the room and rounded down to whole characters, as for the label.
  size_t bytes = std::min(request.Get<uint32_t>(Field::kBytes), kRoom);
  result.value.resize(bytes / 2);
  std::memcpy(result.value.data(), path.data(), bytes & ~size_t{1});
  co_return result;
}

}  // namespace tarn::platform::driver
