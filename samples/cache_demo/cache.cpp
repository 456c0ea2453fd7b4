/*
 * Wraps the C interface of a TarnConnect cache so that errors come back as text, empty on success.
 * Most methods go through Call, which passes numbers and addresses alike as 64-bit values and adds
 * a slot for the answer; Do hands that slot to its caller. GetTag calls the library itself,
 * because it also needs the length of the answer.
 */
#include "cache.h"

#include <cstdio>
#include <cstring>

namespace {

// Code 5 becomes "0x5 " and the text. Eight hex digits at most fit the 16 characters with room to
// spare.
Failure Describe(int code, const char* text) {
  char number[16];
  std::snprintf(number, sizeof number, "%#x ", static_cast<unsigned>(code));
  return std::string(number) + text;
}

}  // namespace

Failure SystemFailure(int error) {
  return error == 0 ? Failure() : Describe(error, std::strerror(error));
}

Cache::Cache(TarnConnect_EventCallback callback, int64_t user_data)
    : cache_(TarnConnect_TarnCache_Create(callback, user_data, nullptr, 0)) {}
Cache::~Cache() {
  TarnConnect_TarnCache_Destroy(cache_);
}

Failure Cache::Result(int error) {
  return error == 0 ? Failure() : Describe(error, TarnConnect_TarnCache_GetLastError(cache_));
}

Failure Cache::Call(int32_t method, std::vector<int64_t>& values, std::vector<int32_t> lengths,
                    int64_t* result) {
  // Counted before the slot for the answer is added, so the library sees the parameters alone.
  const auto count = static_cast<int32_t>(values.size());
  values.push_back(0);  // for the answer
  // Fills up with zeros: ReadFile's {0, 0, count} grows to six lengths for its five values and the
  // answer.
  lengths.resize(values.size());
  return Result(TarnConnect_TarnCache_Do(cache_, method, count, values.data(), lengths.data(), result));
}

Failure Cache::Do(int32_t method, std::vector<int64_t> parameters, int64_t* answer) {
  Failure failure = Call(method, parameters, {}, nullptr);
  // Written after a failure too, so callers look at the Failure first.
  if (answer != nullptr) *answer = parameters.back();
  return failure;
}

Failure Cache::Set(int32_t property, int64_t value) {
  return Result(TarnConnect_TarnCache_Set(cache_, property, 0, value, 0));
}

int64_t Cache::GetInt64(int32_t property) const {
  // The call's error code is dropped; the 0 gives the result a defined start.
  int64_t value = 0;
  TarnConnect_TarnCache_Get(cache_, property, 0, 0, &value);
  return value;
}

Failure Cache::Open(const std::string& folder, const std::string& name, const std::string& key) {
  constexpr int64_t kCaseSensitive = 1;
  // Location and name have to be set before the cache is opened, and the first failure ends the
  // sequence.
  Failure failure = Set(TarnCache_Property_Location, Address(folder));
  if (failure.empty()) failure = Set(TarnCache_Property_CacheName, Address(name));
  return failure.empty() ? Do(TarnCache_Method_OpenCache, {Address(key), kCaseSensitive}) : failure;
}

Failure Cache::Close() {
  constexpr int64_t kNoFlush = 1, kKeep = 1;
  return Do(TarnCache_Method_CloseCache, {kNoFlush, kKeep});
}

bool Cache::HasFile(const std::string& name) {
  int64_t exists = 0;
  // False also when the question itself fails.
  return Do(TarnCache_Method_FileExists, {Address(name)}, &exists).empty() && exists != 0;
}

Failure Cache::GetSize(const std::string& name, int64_t* size) {
  std::vector<int64_t> values = {Address(name)};
  // The size comes through the result pointer, not through the answer slot.
  return Call(TarnCache_Method_GetFileSize, values, {}, size);
}

Failure Cache::ReadFile(const std::string& name, int64_t position, char* bytes, int32_t count) {
  // The position goes by address, and the parameter lives until the call returns. The third length
  // is that of the buffer.
  std::vector<int64_t> values = {Address(name), Address(&position), Address(bytes), 0, count};
  return Call(TarnCache_Method_ReadFile, values, {0, 0, count}, nullptr);
}

Failure Cache::WriteFile(const std::string& name, int64_t position, const char* bytes, int32_t count) {
  std::vector<int64_t> values = {Address(name), Address(&position), Address(bytes), 0, count};
  return Call(TarnCache_Method_WriteFile, values, {0, 0, count}, nullptr);
}

Failure Cache::ListFiles(int32_t filter, std::vector<std::string>* names) {
  constexpr int64_t kNoFiles = -1;
  // Still -1 after the call when there is nothing to walk through; then `names` stays as it was.
  int64_t handle = kNoFiles;
  std::vector<int64_t> values = {filter};
  Failure failure = Call(TarnCache_Method_EnumerateCachedFiles, values, {}, &handle);
  if (handle == kNoFiles) return failure;
  int64_t name = 0;
  while (failure.empty()) {
    failure = Do(TarnCache_Method_GetNextEnumeratedFile, {Address(&handle)}, &name);
    if (!failure.empty() || name == 0) break;
    // Copies the text before the next call. Names are appended, so whatever the caller had in the
    // vector stays.
    names->push_back(reinterpret_cast<const char*>(static_cast<intptr_t>(name)));
  }
  return failure;
}

Failure Cache::SetTag(const std::string& name, int32_t tag, const void* bytes, int32_t size) {
  std::vector<int64_t> values = {Address(name), tag, Address(bytes)};
  return Call(TarnCache_Method_SetFileTag, values, {0, 0, size}, nullptr);
}

bool Cache::GetTag(const std::string& name, int32_t tag, void* bytes, int32_t size) {
  int64_t values[] = {Address(name), tag, 0};
  int32_t lengths[3] = {};
  // The third slot receives the address of the tag's bytes, and its length their size. With
  // another size `bytes` is left untouched, so the caller's defaults survive.
  if (TarnConnect_TarnCache_Do(cache_, TarnCache_Method_GetFileTag, 2, values, lengths, nullptr) != 0 ||
      lengths[2] != size)
    return false;
  std::memcpy(bytes, reinterpret_cast<const void*>(static_cast<intptr_t>(values[2])),
              static_cast<size_t>(size));
  return true;
}
