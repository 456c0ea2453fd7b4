#include "ctlclass/frame/exported_object.h"

#include <cstring>

#include "netlib/base/errors.h"
#include "netlib/base/text/text_helpers.h"
#include "platform/errors.h"
#include "platform/text/text.h"
#include "platform/threads/sleep.h"
#include "platform/threads/thread.h"

namespace tarn {

namespace {

constexpr const char* kProduct = "TarnConnect";
constexpr const char* kBuild = "9035";
constexpr const char* kVersion = "TARNCONNECT_VERSION_24_0_9035";
constexpr const char* kBuildInfo = "24.0.9035";
constexpr const char* kMajorVersion = "24";
constexpr int32_t kFirstUtf16Number = 10001;
constexpr int32_t kFirstNarrowAgain = 20001;
constexpr const char* kErrorEvent = "Error";

struct Item {
  int32_t number;
  bool utf16;
};

// Properties know a third range, narrow again; methods do not.
Item PropertyItem(int32_t number) {
  if (number >= kFirstNarrowAgain) return {number - 20000, false};
  return number >= kFirstUtf16Number ? Item{number - 10000, true} : Item{number, false};
}

Item MethodItem(int32_t number) {
  return number >= kFirstUtf16Number ? Item{number - 10000, true} : Item{number, false};
}

template <typename Row>
const Row* FindRow(std::span<const Row> rows, int32_t number) {
  for (const Row& row : rows)
    if (row.number == number) return &row;
  return nullptr;
}

template <typename T>
const T* Pointer(int64_t value) {
  return reinterpret_cast<const T*>(static_cast<intptr_t>(value));
}

}  // namespace

// A method's parameters with its texts in UTF-16, whichever way the application gave them.
class ExportedObject::Call final : public MethodCall {
 public:
  Call(ExportedObject& object, Item method, int64_t* values, int32_t* lengths, int64_t* result)
      : MethodCall(values, lengths, result), object_(object), method_(method.number), utf16_(method.utf16) {}

  [[nodiscard]] int TakeTexts(uint32_t mask) {
    for (int i = 0; mask >> i != 0; ++i) {
      if (!(mask >> i & 1) || utf16_) continue;
      String& text = texts_[i];
      if (int error = text.AssignUtf16FromCodePage(Address<const char>(i), object_.Core().GetCodePage()))
        return error;
    }
    return 0;
  }

  const char16_t* Text(int i) const override {
    const char16_t* text = utf16_ ? Address<const char16_t>(i) : nullptr;
    if (auto found = texts_.find(i); found != texts_.end()) text = found->second.Utf16();
    return text ? text : u"";
  }

  int SetText(int i, const char16_t* text) override {
    return object_.KeepForThread(&ThreadTexts::methods, method_, utf16_, text, &values_[i]);
  }

  bool IsUtf16() const { return utf16_; }

 private:
  ExportedObject& object_;
  const int32_t method_;
  const bool utf16_;
  std::map<int, String> texts_;
};

int MethodCall::SetResult(int64_t value) {
  if (result_ == nullptr) return Error::kRefused;
  *result_ = value;
  return 0;
}

int ExportedObject::Destroy(ExportedObject* object) {
  if (object != nullptr && object->process_ != platform::GetCurrentProcessId()) return 0;
  Use* outermost = nullptr;
  for (Use* use = Use::innermost_; use != nullptr; use = use->outer_)
    if (&use->object_ == object) outermost = use;
  if (outermost == nullptr) return delete object, 0;
  if (outermost->kind_ == Use::Kind::kCall) return outermost->destroys_ = true, 0;
  auto end = [object] {
    while (object->calls_ > 0) platform::Sleep(1);  // a notice could come too late for the object
    delete object;                                  // waits for the threads on which events come
  };
  return platform::RunOnThreadOfItsOwn(end) ? 0 : platform::GetLastError();
}

ExportedObject::Use::~Use() {
  innermost_ = outer_;
  if (kind_ == Kind::kCall) --object_.calls_;
  if (destroys_) delete &object_;
}

void ExportedObject::NameCore() {
  if (Core().SetProductName(kProduct) != 0 || Core().SetBuildNumber(kBuild) != 0) throw std::bad_alloc();
}

int ExportedObject::FinishCall(int result) {
  ComponentBase& core = Core();
  if (*core.LastErrorText() == 0) core.SetDefaultErrorText(result);
  core.SetLastErrorCode(result);
  return result;
}

int ExportedObject::RefuseText(int error) {
  if (error != Error::kConversionFailed) return error;
  return Core().SetError(error, "A text is not valid in the code page.");
}

int64_t ExportedObject::Get(int32_t number, int32_t index, int64_t* result) {
  Item item = PropertyItem(number);
  if (item.number == TarnConnect_Property_Version) return event::AddressOf(kVersion);
  if (item.number == TarnConnect_Property_CodePage) return Core().GetCodePage();
  ComponentBase& core = Core();
  core.SetLastErrorCode(0);
  const PropertyRow* row = FindRow(tables_.properties, item.number);
  if (row == nullptr) return 0;
  bool is_outside = row->list != nullptr && !row->list->has(core, index);
  if (is_outside) core.SetError(Error::kBadRange, row->list->out_of_bounds);
  if (row->kind == PropertyKind::kText)
    return is_outside ? event::AddressOf(u"") : ReadText(*row, index, item.utf16);
  if (is_outside) return 0;
  int64_t value = row->read(core, index);
  if (row->kind == PropertyKind::kNumber) return static_cast<int32_t>(value);
  if (result != nullptr) *result = value;
  return 0;
}

int64_t ExportedObject::ReadText(const PropertyRow& row, int32_t index, bool utf16) {
  int64_t address = 0;
  const auto* text = Pointer<char16_t>(row.read(Core(), index));
  (void)KeepForThread(&ThreadTexts::properties, row.number, utf16, text, &address);
  return address;
}

int ExportedObject::KeepForThread(TextsByNumber ThreadTexts::*list, int32_t number, bool utf16,
                                  const char16_t* text, int64_t* address) {
  *address = 0;
  if (text == nullptr) return 0;
  ThreadTexts* kept = thread_texts_.GetOrCreate();
  if (kept == nullptr) return Error::kOutOfMemory;
  KeptText& copy = (kept->*list)[number];
  if (utf16) {
    copy.wide = text;
    *address = event::AddressOf(copy.wide.c_str());
    return 0;
  }
  if (int error = copy.narrow.AssignMultiByteFromUtf16(text, Core().GetCodePage())) return error;
  *address = event::AddressOf(copy.narrow.Data());
  return 0;
}

int ExportedObject::Set(int32_t number, int64_t value) {
  Item item = PropertyItem(number);
  const PropertyRow* row = FindRow(tables_.properties, item.number);
  if (row == nullptr || row->write == nullptr) return Error::kRefused;
  if (row->kind == PropertyKind::kText) return FinishCall(WriteText(*row, value, item.utf16));
  if (row->kind == PropertyKind::kNumber) return FinishCall(row->write(Core(), static_cast<int32_t>(value)));
  return FinishCall(value ? row->write(Core(), *Pointer<int64_t>(value))
                          : platform::SystemError::kInvalidParameter);
}

int ExportedObject::WriteText(const PropertyRow& row, int64_t value, bool utf16) {
  if (utf16 || value == 0) return row.write(Core(), value ? value : event::AddressOf(u""));
  String wide;
  if (int error = wide.AssignUtf16FromCodePage(Pointer<char>(value), Core().GetCodePage()))
    return RefuseText(error);
  return row.write(Core(), event::AddressOf(wide.Utf16()));
}

int ExportedObject::CheckIndex(int32_t number, int32_t index) {
  const PropertyRow* row = FindRow(tables_.properties, number);
  if (row == nullptr || row->list == nullptr) return 0;
  ComponentBase& core = Core();
  if (row->list->has(core, index)) return 0;
  core.SetError(core.LastErrorCode(), row->list->out_of_bounds);
  return Error::kIndexOutOfBounds;
}

int ExportedObject::Do(int32_t number, int32_t count, int64_t* values, int32_t* lengths, int64_t* result) {
  Item item = MethodItem(number);
  if (item.number == TarnConnect_Method_ConvertToUnicode) return ConvertToUnicode(count, values, lengths);
  constexpr MethodRow kConfig = {0, "text -> text", nullptr};
  const bool is_config = item.number == tables_.config_method;
  const MethodRow* row = is_config ? &kConfig : FindRow(tables_.methods, item.number);
  if (row == nullptr) return FinishCall(0);
  const MethodParameters& parameters = row->parameters;
  if (count < parameters.inputs || (values == nullptr && (parameters.inputs > 0 || parameters.answers)) ||
      (lengths == nullptr && parameters.has_buffer))
    return FinishCall(Core().SetErrorFromSystem(platform::SystemError::kInvalidParameter));
  Call call(*this, item, values, lengths, result);
  if (is_config) return FinishCall(RunConfig(call));
  if (int error = call.TakeTexts(parameters.texts)) return FinishCall(RefuseText(error));
  return FinishCall(row->run(Core(), call));
}

int ExportedObject::RunConfig(Call& call) {
  String setting;
  if (call.IsUtf16()) {
    if (int error = setting.AssignMultiByteFromUtf16(call.Text(0), Core().GetCodePage()))
      return RefuseText(error);
  } else if (int error = setting.AssignSz(call.Address<const char>(0))) {
    return error;
  }
  const char* answer = "";
  int result = 0;
  if (setting.EqualsIgnoreCase("BuildInfo"))
    answer = kBuildInfo;
  else if (setting.EqualsIgnoreCase("MajorVersion"))
    answer = kMajorVersion;
  else
    result = Core().ConfigText(setting.Data(), &answer);
  if (!call.IsUtf16()) {
    call.SetInt(1, event::AddressOf(answer));
    return result;
  }
  String wide;
  if (int error = wide.AssignUtf16FromCodePage(answer, Core().GetCodePage())) return error;
  int error = call.SetText(1, wide.Utf16());
  return result ? result : error;
}

// Slot 0 the text, slot 1 the buffer; the count comes back in slot 2, although the caller says that there are two.
int ExportedObject::ConvertToUnicode(int32_t count, int64_t* values, const int32_t* lengths) {
  if (count != 2) return Error::kRefused;
  if (values == nullptr || lengths == nullptr) return platform::SystemError::kInvalidParameter;
  const char* text = Pointer<char>(values[0]);
  int32_t length = lengths[0], capacity = lengths[1];
  int code_page = Core().GetCodePage();
  if (capacity < 1) {
    values[2] = length < 1 ? 0 : platform::MultiByteToWideChar(code_page, text, length, nullptr, 0);
    return 0;
  }
  auto* buffer = reinterpret_cast<char16_t*>(static_cast<intptr_t>(values[1]));
  values[2] = platform::MultiByteToWideChar(code_page, text, length, buffer, capacity);
  return values[2] == 0 ? platform::GetLastError() : 0;
}

int ExportedObject::ReportEventError(const char* name, int result) {
  ComponentBase& core = Core();
  if (*core.EventErrorText() != 0) return result;
  String text;
  (void)text.Format("An unhandled error occurred in the %s event handler", name);
  int code = core.SetEventError(result, text.Data());
  if (std::strcmp(name, kErrorEvent) != 0) RaiseError(code, text.Data());
  return code;
}

int ExportedObject::RaisePlatformRequest(int32_t request, int32_t count, int64_t* values, int32_t* lengths) {
  constexpr int32_t kReleaseText = 2000;
  constexpr int32_t kIsText = -1;
  if (options_.callback == nullptr) return 0;
  platform_texts_.clear();
  platform_texts_.reserve(count);  // the texts must not move
  std::vector<int32_t> lengths_before(lengths, lengths + count);
  int64_t outer_values[] = {request, event::AddressOf(values), event::AddressOf(lengths)};
  int32_t outer_lengths[] = {0, count, count, 0};
  Use use(*this, Use::Kind::kEvent);
  int result = options_.callback(options_.user_data, TarnConnect_Event_PlatformRequest, 3, outer_values,
                                 outer_lengths);
  for (int i = 0; i < count; ++i) {
    if (lengths_before[i] != kIsText || values[i] == 0) continue;
    const char* text = Pointer<char>(values[i]);
    size_t length = lengths[i] < 1 ? std::strlen(text) : static_cast<size_t>(lengths[i]);
    int64_t release[] = {kReleaseText, values[i]};
    values[i] = event::AddressOf(platform_texts_.emplace_back(std::string_view(text, length)).Data());
    options_.callback(options_.user_data, TarnConnect_Event_PlatformRequest, 2, release, nullptr);
  }
  return result == 0 ? 0 : ReportEventError("PlatformRequest", result);
}

}  // namespace tarn
