// ComponentBase: the errors that each thread sees.
#include <new>
#include <string>

#include "netlib/base/component/component_base.h"
#include "netlib/base/component/storage_error_texts.h"
#include "netlib/base/errors.h"
#include "netlib/base/text/text_helpers.h"
#include "platform/errors.h"
#include "platform/text/text.h"

namespace tarn {

ComponentBase::ThreadState* ComponentBase::State() {
  try {
    return thread_states_.GetOrCreate();
  } catch (const std::bad_alloc&) {
    return nullptr;
  }
}

int ComponentBase::SetError(int code, const char* text) {
  (void)ReplaceError(code, text);
  return code;
}

int ComponentBase::ReplaceError(int code, const char* text) {
  ThreadState* state = State();
  if (state == nullptr) return Error::kOutOfMemory;
  state->last_error_code = code;
  return state->last_error_text.AssignSz(text);
}

void ComponentBase::ClearLastError() {
  const ThreadState* state = thread_states_.Find();
  if (state != nullptr && (state->last_error_code != 0 || !state->last_error_text.IsEmpty()))
    (void)ReplaceError(0, "");
}

int ComponentBase::SetErrorW(int code, const char16_t* text) {
  SetLastErrorCode(code);
  std::u16string_view wide = text ? text : u"";
  if (wide.empty()) return code;
  std::string narrow(wide.size() * 3, 0);
  int length = platform::WideCharToMultiByte(platform::CodePage::kUtf8, text, static_cast<int>(wide.size()),
                                             narrow.data(), static_cast<int>(narrow.size()),
                                             platform::ConvertOption::kReplaceInvalid);
  narrow.resize(length);
  return SetError(code, narrow.c_str());
}

int ComponentBase::SetErrorFromSystem(int code) {
  if (code == 0) {
    SetLastErrorCode(0);
    return 0;
  }
  std::string text = platform::ErrorMessage(code);
  if (!text.empty()) return SetError(code, text.c_str());
  String unknown;
  (void)unknown.Format("Undefined error with code 0x%x", code);
  return SetError(code, unknown.Data());
}

int ComponentBase::SetErrorByCode(int code) {
  return SetError(code, VaultErrorText(code).c_str());
}

int ComponentBase::SetStorageError(int code) {
  constexpr int kLastVaultCode = -43;
  bool is_vault_code = code < 0 && code >= kLastVaultCode;
  return SetError(code, (is_vault_code ? VaultErrorText(code) : TarnCacheErrorText(code)).c_str());
}

int ComponentBase::SetDefaultErrorText(int code) {
  if (code != Error::kOutOfMemory) return code;
  if (ThreadState* state = State()) (void)state->last_error_text.AssignSz("Out of memory.");
  return code;
}

int ComponentBase::SetErrorTextWithCode(const char* prefix, int code, const char* suffix) {
  String text;
  if (int error = text.AssignSz(prefix)) return error;
  if (int error = text.AppendHex(code)) return error;
  if (int error = BytesAppendSz(text, suffix)) return error;
  ThreadState* state = State();
  return state ? text.CopyTo(state->last_error_text) : Error::kOutOfMemory;
}

int ComponentBase::SetErrorTextWithHexCode(const char* message) {
  String prefix;
  if (int error = prefix.AssignSz(message)) return error;
  if (int error = BytesAppendSz(prefix, " (error ")) return error;
  return SetErrorTextWithCode(prefix.Data(), platform::GetLastError(), ").");
}

int ComponentBase::LastErrorCode() const {
  const ThreadState* state = thread_states_.Find();
  return state ? state->last_error_code : 0;
}

void ComponentBase::SetLastErrorCode(int code) {
  if (code == 0 && thread_states_.Find() == nullptr) return;
  if (ThreadState* state = State()) state->last_error_code = code;
}

const char* ComponentBase::LastErrorText() {
  const ThreadState* state = thread_states_.Find();
  return state ? state->last_error_text.Data() : "";
}

int ComponentBase::AppendLastErrorText(const char* text) {
  if (IsNullOrEmpty(text)) return 0;
  ThreadState* state = State();
  return state ? state->last_error_text.Append(text) : Error::kOutOfMemory;
}

int ComponentBase::EventErrorCode() const {
  const ThreadState* state = thread_states_.Find();
  return state ? state->event_error_code : 0;
}

const char* ComponentBase::EventErrorText() {
  const ThreadState* state = thread_states_.Find();
  return state ? state->event_error_text.Data() : "";
}

int ComponentBase::SetEventError(int code, const char* text) {
  ThreadState* state = State();
  if (state == nullptr && code != 0) throw std::bad_alloc();  // the event would count as a success
  if (state == nullptr) return 0;
  state->event_error_code = code;
  (void)state->event_error_text.AssignSz(text);
  return code;
}

void ComponentBase::ClearEventError() {
  if (thread_states_.Find() != nullptr) SetEventError(0, "");
}

}  // namespace tarn
