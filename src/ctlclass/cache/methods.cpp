#include <limits>

#include "cache/base/errors.h"
#include "ctlclass/cache/tables.h"
#include "netlib/base/errors.h"
#include "platform/errors.h"
#include "tarnconnect.h"

namespace tarn {

namespace {

using Call = MethodCall;

// What travels as an address, or in a slot as it is.
int64_t Int64(const Call& call, int i) {
  const auto* value = call.Address<const int64_t>(i);
  return value != nullptr ? *value : 0;
}
int64_t InSlot(const Call& call, int i) {
  return reinterpret_cast<int64_t>(call.Address<const void>(i));
}

template <typename Mode>
Mode ModeOf(const Call& call, int i) {
  return static_cast<Mode>(call.Int(i));
}

// Calls work(engine) for the open cache, and makes its failure the thread's last error.
template <typename Work>
int WithCache(ComponentBase& core, const Work& work) {
  const auto engine = TarnCacheCoreOf(core).Engine();
  if (engine == nullptr) return TarnCacheCoreOf(core).RefuseWhileClosed();
  const int error = work(*engine);
  return error == 0 || error == Error::kRefused ? error : core.SetStorageError(error);
}

// A method of the engine that takes the file's id, and maybe gives an answer into the slot behind it.
template <int (CacheEngine::*kDo)(const std::u16string&)>
int OnFile(ComponentBase& core, Call& call) {
  return WithCache(core, [&](CacheEngine& cache) { return (cache.*kDo)(call.Text(0)); });
}
template <int (CacheEngine::*kAsk)(const std::u16string&, bool*)>
int AskFile(ComponentBase& core, Call& call) {
  return WithCache(core, [&](CacheEngine& cache) {
    bool answer = false;
    const int error = (cache.*kAsk)(call.Text(0), &answer);
    if (error == 0) call.SetInt(1, answer);
    return error;
  });
}

// The cache

int OpenCache(ComponentBase& core, Call& call) {
  return TarnCacheCoreOf(core).OpenCache(call.Text(0), call.Int(1) != 0);
}
int CloseCache(ComponentBase& core, Call& call) {
  return TarnCacheCoreOf(core).CloseCache(ModeOf<FlushMode>(call, 0), ModeOf<PurgeMode>(call, 1));
}
int DeleteCache(ComponentBase& core, Call&) {
  return TarnCacheCoreOf(core).DeleteCache();
}
int CheckAndRepair(ComponentBase& core, Call& call) {
  constexpr int32_t kMayRecreate = 1;
  return TarnCacheCoreOf(core).CheckAndRepair(call.Text(0), (call.Int(1) & kMayRecreate) != 0);
}
int ClearCache(ComponentBase& core, Call& call) {
  constexpr int32_t kClearing = 1;
  return WithCache(core, [&](CacheEngine& cache) {
    return cache.Clear(call.Int(0) != 0, call.Int(1) != 0, [&](int64_t done, int64_t total) {
      int32_t stop = 0;
      TarnCacheCoreOf(core).GuardedFireProgress(kClearing, done, total, &stop);
      return stop == 0;
    });
  });
}
int StartCleanup(ComponentBase& core, Call& call) {
  return WithCache(core, [&](CacheEngine& cache) { return cache.control().StartCleanup(call.Int(0)), 0; });
}
int CancelCleanup(ComponentBase& core, Call&) {
  return WithCache(core, [](CacheEngine& cache) { return cache.control().CancelCleanup(), 0; });
}
int RefreshStatistics(ComponentBase& core, Call&) {
  return TarnCacheCoreOf(core).RefreshStatistics();
}

// Lists of files

int EnumerateCachedFiles(ComponentBase& core, Call& call) {
  return WithCache(core, [&](CacheEngine& cache) {
    std::vector<std::u16string> ids;
    if (int error = cache.EnumerateFiles(call.Int(0), &ids)) return error;
    const int64_t handle = TarnCacheCoreOf(core).StartEnumeration(std::move(ids));
    const int error = call.SetResult(handle);
    if (error != 0 && handle != TarnCacheCore::kNoEnumeration)
      (void)TarnCacheCoreOf(core).CloseEnumeration(handle);
    return error;
  });
}
int GetNextEnumeratedFile(ComponentBase& core, Call& call) {
  std::u16string id;
  bool is_end = false;
  if (int error = TarnCacheCoreOf(core).GetNextEnumerated(Int64(call, 0), &id, &is_end)) return error;
  return call.SetText(1, is_end ? nullptr : id.c_str());
}
int CloseEnumeration(ComponentBase& core, Call& call) {
  return TarnCacheCoreOf(core).CloseEnumeration(Int64(call, 0));
}

// One file

// A size that is missing would be 0, and cut the file.
int RefuseMissing(ComponentBase& core, const Call& call, int i) {
  return call.Address<const int64_t>(i) != nullptr
             ? 0
             : core.SetErrorFromSystem(platform::SystemError::kInvalidParameter);
}

int OpenFile(ComponentBase& core, Call& call) {
  if (int error = RefuseMissing(core, call, 1)) return error;
  return WithCache(core, [&](CacheEngine& cache) {
    return cache.OpenFile(
        call.Text(0), {.size = Int64(call, 1), .prefetch_size = Int64(call, 2), .context = InSlot(call, 3)});
  });
}
int OpenFileEx(ComponentBase& core, Call& call) {
  if (int error = RefuseMissing(core, call, 1)) return error;
  return WithCache(core, [&](CacheEngine& cache) {
    return cache.OpenFile(call.Text(0), {.size = Int64(call, 1),
                                         .is_local = call.Int(2) != 0,
                                         .read_block_size = call.Int(3),
                                         .write_block_size = call.Int(4),
                                         .prefetch_size = Int64(call, 5),
                                         .context = InSlot(call, 6)});
  });
}
int CloseFileEx(ComponentBase& core, Call& call) {
  return WithCache(core, [&](CacheEngine& cache) {
    return cache.CloseFile(call.Text(0), ModeOf<FlushMode>(call, 1), ModeOf<PurgeMode>(call, 2));
  });
}
int FlushFile(ComponentBase& core, Call& call) {
  return WithCache(core, [&](CacheEngine& cache) {
    FlushStatus status = FlushStatus::kNothingToFlush;
    const int error = cache.FlushFile(call.Text(0), ModeOf<FlushCall>(call, 1), call.Int(2), &status);
    call.SetInt(4, static_cast<int64_t>(status));
    return error;
  });
}
int TouchFile(ComponentBase& core, Call& call) {
  return WithCache(core, [&](CacheEngine& cache) {
    return cache.TouchFile(call.Text(0), Int64(call, 1), call.Int(2), call.Int(3) != 0);
  });
}
int ChangeFileId(ComponentBase& core, Call& call) {
  return WithCache(core, [&](CacheEngine& cache) { return cache.ChangeFileId(call.Text(0), call.Text(1)); });
}

template <typename Byte>
FileTransfer<Byte> TransferOf(const Call& call) {
  Byte* const buffer = call.Address<Byte>(2);
  const int32_t size = buffer != nullptr ? std::max(call.Length(2), 0) : 0;
  return {Int64(call, 1), {buffer, static_cast<size_t>(size)}, call.Int(3), call.Int(4)};
}
int ReadFile(ComponentBase& core, Call& call) {
  return WithCache(core, [&](CacheEngine& cache) {
    bool is_complete = true;
    const int error = cache.ReadFile(call.Text(0), TransferOf<uint8_t>(call), &is_complete);
    if (error == 0) call.SetInt(5, is_complete);
    return error;
  });
}
int WriteFile(ComponentBase& core, Call& call) {
  return WithCache(core, [&](CacheEngine& cache) {
    const int error = cache.WriteFile(call.Text(0), TransferOf<const uint8_t>(call));
    if (error == 0) call.SetInt(5, true);
    return error;
  });
}

int GetFileSize(ComponentBase& core, Call& call) {
  return WithCache(core, [&](CacheEngine& cache) {
    int64_t size = 0;
    const int error = cache.GetFileSize(call.Text(0), &size);
    return error == 0 ? call.SetResult(size) : error;
  });
}
int SetFileSize(ComponentBase& core, Call& call) {
  if (int error = RefuseMissing(core, call, 1)) return error;
  return WithCache(core, [&](CacheEngine& cache) {
    return cache.SetFileSize(call.Text(0), Int64(call, 1), 0, 0, call.Int(2) != 0);
  });
}
int SetFileSizeEx(ComponentBase& core, Call& call) {
  if (int error = RefuseMissing(core, call, 1)) return error;
  return WithCache(core, [&](CacheEngine& cache) {
    return cache.SetFileSize(call.Text(0), Int64(call, 1), call.Int(2), call.Int(3), call.Int(4) != 0);
  });
}
int SetFilePinned(ComponentBase& core, Call& call) {
  return WithCache(core,
                   [&](CacheEngine& cache) { return cache.SetFilePinned(call.Text(0), call.Int(1) != 0); });
}
int GetFileStatus(ComponentBase& core, Call& call) {
  return WithCache(core, [&](CacheEngine& cache) {
    bool answer = false;
    const int error = cache.GetFileStatus(call.Text(0), call.Int(1), &answer);
    if (error == 0) call.SetInt(2, answer);
    return error;
  });
}

// Tags

uint16_t TagOf(const Call& call) {
  return static_cast<uint16_t>(call.Int(1));
}
int FileTagExists(ComponentBase& core, Call& call) {
  return WithCache(core, [&](CacheEngine& cache) {
    bool exists = false;
    const int error = cache.FileTagExists(call.Text(0), TagOf(call), &exists);
    if (error == 0) call.SetInt(2, exists);
    return error;
  });
}
int GetFileTag(ComponentBase& core, Call& call) {
  static thread_local std::vector<uint8_t> value;  // the application may read it until the thread asks again
  return WithCache(core, [&](CacheEngine& cache) {
    const int error = cache.GetFileTag(call.Text(0), TagOf(call), &value);
    if (error == 0) call.SetBytes(2, value.data(), static_cast<int32_t>(value.size()));
    return error;
  });
}
int GetFileTagSize(ComponentBase& core, Call& call) {
  return WithCache(core, [&](CacheEngine& cache) {
    uint32_t size = 0;
    const int error = cache.GetFileTagSize(call.Text(0), TagOf(call), &size);
    if (error == 0) call.SetInt(2, size);
    return error;
  });
}
int SetFileTag(ComponentBase& core, Call& call) {
  const std::span value(call.Address<const uint8_t>(2), static_cast<size_t>(std::max(call.Length(2), 0)));
  return WithCache(core,
                   [&](CacheEngine& cache) { return cache.SetFileTag(call.Text(0), TagOf(call), value); });
}
int DeleteFileTag(ComponentBase& core, Call& call) {
  return WithCache(core, [&](CacheEngine& cache) { return cache.DeleteFileTag(call.Text(0), TagOf(call)); });
}

using E = CacheEngine;

constexpr MethodRow kMethods[] = {
    {TarnCache_Method_CancelCleanup, "", CancelCleanup},
    {TarnCache_Method_CheckAndRepair, "text int", CheckAndRepair},
    {TarnCache_Method_ClearCache, "bool bool", ClearCache},
    {TarnCache_Method_CloseCache, "int int", CloseCache},
    {TarnCache_Method_CloseEnumeration, "int64*", CloseEnumeration},
    {TarnCache_Method_DeleteCache, "", DeleteCache},
    {TarnCache_Method_EnumerateCachedFiles, "int -> int64", EnumerateCachedFiles},
    {TarnCache_Method_ChangeFileId, "text text", ChangeFileId},
    {TarnCache_Method_CloseFile, "text", OnFile<&E::CloseFile>},
    {TarnCache_Method_CloseFileEx, "text int int", CloseFileEx},
    {TarnCache_Method_DeleteFile, "text", OnFile<&E::DeleteFile>},
    {TarnCache_Method_FileExists, "text -> bool", AskFile<&E::FileExists>},
    {TarnCache_Method_FlushFile, "text int int int -> int", FlushFile},
    {TarnCache_Method_GetFilePinned, "text -> bool", AskFile<&E::GetFilePinned>},
    {TarnCache_Method_GetFileSize, "text -> int64", GetFileSize},
    {TarnCache_Method_GetFileStatus, "text int -> bool", GetFileStatus},
    {TarnCache_Method_OpenFile, "text int64* int64* context", OpenFile},
    {TarnCache_Method_OpenFileEx, "text int64* bool int int int64* context", OpenFileEx},
    {TarnCache_Method_PurgeFile, "text", OnFile<&E::PurgeFile>},
    {TarnCache_Method_ReadFile, "text int64* buffer int int -> bool", ReadFile},
    {TarnCache_Method_SetFilePinned, "text bool", SetFilePinned},
    {TarnCache_Method_SetFileSize, "text int64* bool", SetFileSize},
    {TarnCache_Method_SetFileSizeEx, "text int64* int int bool", SetFileSizeEx},
    {TarnCache_Method_DeleteFileTag, "text int", DeleteFileTag},
    {TarnCache_Method_FileTagExists, "text int -> bool", FileTagExists},
    {TarnCache_Method_GetFileTag, "text int -> buffer", GetFileTag},
    {TarnCache_Method_GetFileTagSize, "text int -> int", GetFileTagSize},
    {TarnCache_Method_SetFileTag, "text int buffer", SetFileTag},
    {TarnCache_Method_TouchFile, "text int64* int bool", TouchFile},
    {TarnCache_Method_WriteFile, "text int64* buffer int int -> bool", WriteFile},
    {TarnCache_Method_GetNextEnumeratedFile, "int64* -> text", GetNextEnumeratedFile},
    {TarnCache_Method_OpenCache, "text bool", OpenCache},
    {TarnCache_Method_RefreshStatistics, "", RefreshStatistics},
    {TarnCache_Method_ResetErrors, "text", OnFile<&E::ResetErrors>},
    {TarnCache_Method_StartCleanup, "int", StartCleanup},
};

}  // namespace

std::span<const MethodRow> TarnCacheMethodRows() {
  return kMethods;
}

}  // namespace tarn
