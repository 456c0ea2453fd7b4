// The 58 functions of the C interface. What they do stands behind ExportedObject, EventString and ExportedStream.
#include <memory>
#include <mutex>
#include <new>

#include "cache/base/task_pool.h"
#include "ctlclass/cache/tarn_cache.h"
#include "ctlclass/frame/event_string.h"
#include "ctlclass/frame/library.h"
#include "ctlclass/fuse/fuse.h"
#include "ctlclass/nfs/nfs.h"
#include "ctlclass/tarn/tarn.h"
#include "netlib/base/component/thread_data_registry.h"
#include "netlib/base/errors.h"
#include "netlib/base/files/exported_stream.h"
#include "netlib/crypto/cng/entry_points.h"
#include "platform/system/process.h"
#include "tarnconnect.h"

using namespace tarn;

namespace {

// Held only while Create constructs the object; the Config call that follows runs without it.
std::mutex create_lock;  // objects are built one at a time
// One variable for all families, so the latest StaticInit call decides its value.
void* module_handle = nullptr;

// The handle must be a pointer that Create returned. Create converts an ExportedObject pointer to
// void*, so the way back has to name exactly that type: with several bases, the address of a
// derived object may differ from that of its base.
ExportedObject* From(void* object) {
  return static_cast<ExportedObject*>(object);
}

// Runs a call on an object; `without_object` is the answer when there is none. Memory that runs out ends here.
template <typename Result, typename Call>
Result Guarded(void* object, Result without_object, Result out_of_memory, Call call) {
  // Tested first, because Use and the call both need a real object.
  if (object == nullptr) return without_object;
  // Declared outside the try block, so it is still alive when the handler below writes the error
  // code.
  ExportedObject::Use use(*From(object), ExportedObject::Use::Kind::kCall);
  try {
    return call(*From(object));
  } catch (const std::bad_alloc&) {
    // The code is also stored in the object because the return value may not show the failure.
    // Get, for one, answers 0 here, which can just as well be a property's value.
    From(object)->Core().SetLastErrorCode(Error::kOutOfMemory);
    return out_of_memory;
  }
}

// The short form for calls that return an error code. A null object gives kOutOfMemory too, so
// callers of these functions cannot tell the two cases apart by the code.
template <typename Call>
int Guarded(void* object, Call call) {
  return Guarded<int>(object, Error::kOutOfMemory, Error::kOutOfMemory, call);
}

// Builds an object of one family, sets its code page and hands it to the caller, who gives it back
// through the family's Destroy function. The answer is null when memory runs out during
// construction.
template <typename Family>
ExportedObject* Create(const ObjectOptions& options, int32_t config_method) {
  std::unique_ptr<ExportedObject> object;
  try {
    // The lock ends with the try block, before Config runs.
    std::lock_guard lock(create_lock);
    object = std::make_unique<Family>(options);
  } catch (const std::bad_alloc&) {
    return nullptr;
  }
  // Code page 65001 is UTF-8. The setting takes the same way through Guarded and Do as a Config
  // call from the application.
  int64_t values[] = {event::AddressOf("CodePage=65001"), 0};
  int32_t lengths[] = {0, 0};
  Guarded(object.get(), [&](ExportedObject& o) { return o.Do(config_method, 1, values, lengths, nullptr); });
  // From here on the application owns the object.
  return object.release();
}

}  // namespace

// Writes the fourteen C functions of one family. Family goes into the function names and the
// Config constant, Class is the C++ type to build; they are separate because the two can differ,
// as with TARN and Tarn. Unnamed parameters are ignored and only keep the signature. The functions
// returning error texts answer null for a null object, and Destroy goes directly to ExportedObject
// without Guarded. The backslashes join all lines into one, so a // comment inside would swallow
// everything after it.
#define TARN_EXPORT_FAMILY(Family, Class)                                                                    \
  int32_t TarnConnect_##Family##_StaticInit(void* module) {                                                  \
    return module_handle = module, 0;                                                                        \
  }                                                                                                          \
  int32_t TarnConnect_##Family##_StaticDestroy(void) {                                                       \
    return 0;                                                                                                \
  }                                                                                                          \
  void* TarnConnect_##Family##_Create(TarnConnect_EventCallback callback, int64_t user_data, void*,          \
                                      int32_t options) {                                                     \
    return Create<Class>({callback, user_data, options}, Family##_Method_Config);                            \
  }                                                                                                          \
  int32_t TarnConnect_##Family##_Destroy(void* object) {                                                     \
    return ExportedObject::Destroy(From(object));                                                            \
  }                                                                                                          \
  int32_t TarnConnect_##Family##_CheckIndex(void* object, int32_t property, int32_t index) {                 \
    return Guarded(object, [&](ExportedObject& o) { return o.CheckIndex(property, index); });                \
  }                                                                                                          \
  int64_t TarnConnect_##Family##_Get(void* object, int32_t property, int32_t index, int64_t,                 \
                                     int64_t* result) {                                                      \
    return Guarded<int64_t>(object, 0, 0,                                                                    \
                            [&](ExportedObject& o) { return o.Get(property, index, result); });              \
  }                                                                                                          \
  int32_t TarnConnect_##Family##_Set(void* object, int32_t property, int32_t, int64_t value, int32_t) {      \
    return Guarded(object, [&](ExportedObject& o) { return o.Set(property, value); });                       \
  }                                                                                                          \
  int32_t TarnConnect_##Family##_Do(void* object, int32_t method, int32_t count, int64_t* values,            \
                                    int32_t* lengths, int64_t* result) {                                     \
    return Guarded(object, [&](ExportedObject& o) { return o.Do(method, count, values, lengths, result); }); \
  }                                                                                                          \
  const char* TarnConnect_##Family##_GetLastError(void* object) {                                            \
    return object ? From(object)->Core().LastErrorText() : nullptr;                                          \
  }                                                                                                          \
  int32_t TarnConnect_##Family##_GetLastErrorCode(void* object) {                                            \
    return Guarded(object, [](ExportedObject& o) { return o.Core().LastErrorCode(); });                      \
  }                                                                                                          \
  int32_t TarnConnect_##Family##_SetLastErrorAndCode(void* object, int32_t code, const char* text) {         \
    return Guarded(object, [&](ExportedObject& o) { return o.Core().SetError(code, text); });                \
  }                                                                                                          \
  const char* TarnConnect_##Family##_GetEventError(void* object) {                                           \
    return object ? From(object)->Core().EventErrorText() : nullptr;                                         \
  }                                                                                                          \
  int32_t TarnConnect_##Family##_GetEventErrorCode(void* object) {                                           \
    return Guarded(object, [](ExportedObject& o) { return o.Core().EventErrorCode(); });                     \
  }                                                                                                          \
  int32_t TarnConnect_##Family##_SetEventErrorAndCode(void* object, int32_t code, const char* text) {        \
    return Guarded(object, [&](ExportedObject& o) { return o.Core().SetEventError(code, text); });           \
  }

#pragma GCC visibility push(default)
extern "C" {

TARN_EXPORT_FAMILY(TarnCache, TarnCache)
TARN_EXPORT_FAMILY(TARN, Tarn)
TARN_EXPORT_FAMILY(FUSE, FUSE)
TARN_EXPORT_FAMILY(NFS, NFS)

void* TarnConnect_EvtStr(void* record, int32_t operation, void* value, int32_t encoding) {
  if (record == nullptr || (encoding != TarnConnect_Narrow && encoding != TarnConnect_Wide)) return nullptr;
  auto& text = *static_cast<EventString*>(record);
  // Both typed views of value are made below, but only the one that matches this flag is used. Get
  // ignores value altogether.
  bool wide = encoding == TarnConnect_Wide;
  auto* narrow_value = static_cast<const char*>(value);
  auto* wide_value = static_cast<const char16_t*>(value);
  // Setting or converting a text may allocate, and no exception may cross the C interface, so a
  // lack of memory ends in the null answer below.
  try {
    switch (operation) {
      case TarnConnect_EvtStr_Get:
        // The casts remove const because the C function returns void*. The application is still
        // not meant to write through the pointer.
        return wide ? const_cast<char16_t*>(text.Wide())
                    : static_cast<void*>(const_cast<char*>(text.Narrow()));
      case TarnConnect_EvtStr_SetByReference:
        wide ? text.SetByReference(wide_value) : text.SetByReference(narrow_value);
        break;
      case TarnConnect_EvtStr_SetByCopy:
        wide ? text.SetByCopy(wide_value) : text.SetByCopy(narrow_value);
        break;
    }
  } catch (const std::bad_alloc&) {
  }
  // Null is the answer after both setters, after an unknown operation and after a lack of memory,
  // so it says nothing about success.
  return nullptr;
}

}  // extern "C"
#pragma GCC visibility pop

namespace tarn {

// Thread data comes first here and goes last in LibraryDetach, so it is there for everything in
// between. The StaticInit calls hand module_handle its own value and leave it unchanged.
void LibraryAttach() {
  ThreadDataRegistry::StartUp();
  TarnConnect_TarnCache_StaticInit(module_handle);
  TarnConnect_TARN_StaticInit(module_handle);
  TarnConnect_FUSE_StaticInit(module_handle);
  TarnConnect_NFS_StaticInit(module_handle);
}

// The task pool ends first, before the crypto functions and the thread data that its tasks might
// use are taken away.
void LibraryDetach() {
  TaskPool::Instance().End();
  TarnConnect_TarnCache_StaticDestroy();
  TarnConnect_TARN_StaticDestroy();
  TarnConnect_FUSE_StaticDestroy();
  TarnConnect_NFS_StaticDestroy();
  crypto::CngUnloadAll();
  ThreadDataRegistry::TearDown();
}

}  // namespace tarn

namespace {

// Set when the library is loaded. The constant initial value is in place before any code runs, so
// no later initialization can overwrite what OnLoad stores.
uint32_t attached_process = 0;

// Runs while the library is being loaded, before the application can call any of its functions.
[[gnu::constructor]] void OnLoad() {
  attached_process = platform::GetCurrentProcessId();
  LibraryAttach();
}
[[gnu::destructor]] void OnUnload() {
  // A fork copies attached_process along with the rest of the memory. If process 100 loads the
  // library and forks process 101, the child compares 101 with 100 and skips the detach.
  if (attached_process == platform::GetCurrentProcessId())
    LibraryDetach();  // a forked child has none of the threads
}

}  // namespace
