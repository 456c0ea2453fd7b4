// What stands behind an object of the C interface: the application's callback, the family's tables and the core that
// does the work. A family derives from it, owns its core and raises its events.
//
//   class Tarn final : public ExportedObject, public TarnEvents { … TarnCore core_; };
//
// Any thread may call. include/tarnconnect.h says what each function does for the application.
#pragma once

#include <atomic>
#include <map>
#include <span>
#include <utility>
#include <vector>

#include "ctlclass/frame/event_parameters.h"
#include "ctlclass/frame/item_tables.h"
#include "netlib/base/component/component_base.h"
#include "platform/system/process.h"
#include "tarnconnect.h"

namespace tarn {

struct FamilyTables {
  int32_t config_method;
  std::span<const PropertyRow> properties;
  std::span<const MethodRow> methods;
};

// What Create was given.
struct ObjectOptions {
  TarnConnect_EventCallback callback = nullptr;
  int64_t user_data = 0;
  int32_t options = 0;
};

class ExportedObject {
 public:
  virtual ~ExportedObject() = default;
  ExportedObject(const ExportedObject&) = delete;
  ExportedObject& operator=(const ExportedObject&) = delete;

  // Deletes the object, whose last events may still come. In a forked child nothing happens: the object is its parent's, with
  // threads that the child doesn't have. In one of its events the calls and threads that raised it still
  // need the object: it then lives until they have left it.
  static int Destroy(ExportedObject* object);

  // The calling thread is in a call of the application, or in an event.
  class Use {
   public:
    enum class Kind { kCall, kEvent };
    Use(ExportedObject& object, Kind kind)
        : object_(object), kind_(kind), outer_(std::exchange(innermost_, this)) {
      if (kind == Kind::kCall) ++object.calls_;
    }
    ~Use();
    Use(const Use&) = delete;
    Use& operator=(const Use&) = delete;

   private:
    friend ExportedObject;
    static inline thread_local Use* innermost_ = nullptr;

    ExportedObject& object_;
    const Kind kind_;
    Use* const outer_;
    bool destroys_ = false;
  };

  int64_t Get(int32_t number, int32_t index, int64_t* result);
  int Set(int32_t number, int64_t value);
  int Do(int32_t number, int32_t count, int64_t* values, int32_t* lengths, int64_t* result);
  int CheckIndex(int32_t number, int32_t index);

  virtual ComponentBase& Core() = 0;

 protected:
  ExportedObject(const FamilyTables& tables, const ObjectOptions& options)
      : tables_(tables), options_(options) {}
  void NameCore();  // product and build; for the family's constructor, once its core is there

  // Calls the application. The result is 0, the handler's, or that of a text which could not be converted; one that
  // nobody described is reported as the thread's event error and through the family's `Error` event.
  template <typename... Parameters>
  int RaiseEvent(const char* name, int32_t id, Parameters... parameters);

  // The exchange of which every family has one. Entries with a length of -1 may come back as texts: they are copied,
  // and stay until the next request.
  int RaisePlatformRequest(int32_t request, int32_t count, int64_t* values, int32_t* lengths);

  virtual void RaiseError(int32_t code, const char* text) = 0;

 private:
  // Texts that the application may read until the same thread asks for the same property or method again, by their
  // numbers.
  struct KeptText {
    String narrow;
    std::u16string wide;
  };
  using TextsByNumber = std::map<int32_t, KeptText>;
  struct ThreadTexts {
    TextsByNumber properties, methods;
  };
  class Call;

  event::Encoding EventEncoding() {
    return {(options_.options & TarnConnect_Utf16Events) != 0, Core().GetCodePage()};
  }
  int ReportEventError(const char* name, int result);

  int64_t ReadText(const PropertyRow& row, int32_t index, bool utf16);
  // Gives the text's address in the caller's encoding; null stays null.
  int KeepForThread(TextsByNumber ThreadTexts::*list, int32_t number, bool utf16, const char16_t* text,
                    int64_t* address);
  int WriteText(const PropertyRow& row, int64_t value, bool utf16);
  int RunConfig(Call& call);
  int ConvertToUnicode(int32_t count, int64_t* values, const int32_t* lengths);
  int FinishCall(int result);
  int RefuseText(int error);

  const FamilyTables& tables_;
  const uint32_t process_ = platform::GetCurrentProcessId();
  const ObjectOptions options_;
  std::atomic<int> calls_{0};  // of the application, on all threads
  ThreadLocalMap<ThreadTexts> thread_texts_;
  std::vector<String> platform_texts_;
};

template <typename... Parameters>
int ExportedObject::RaiseEvent(const char* name, int32_t id, Parameters... parameters) {
  if (options_.callback == nullptr) return 0;
  [[maybe_unused]] event::Encoding encoding = EventEncoding();
  constexpr int32_t kCount = sizeof...(parameters);
  int64_t values[kCount + 1] = {};
  int32_t lengths[kCount + 1] = {};
  int result = 0, i = 0;
  ((result = result ? result : parameters.Pack(encoding, event::Slot{values[i], lengths[i]}), ++i), ...);
  if (result == 0) {
    Use use(*this, Use::Kind::kEvent);
    result = options_.callback(options_.user_data, id, kCount, values, lengths);
    i = 0;
    ((result = parameters.Unpack(encoding, event::Slot{values[i], lengths[i]}, result), ++i), ...);
  }
  return result == 0 ? 0 : ReportEventError(name, result);
}

}  // namespace tarn
