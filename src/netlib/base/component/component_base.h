// What every component has: an error, an event error and a `Config` answer for each thread that uses it, the code
// page of its narrow texts, and the settings that all components share.
//
//   class TarnCore : public ComponentBase {
//     int Config(ConfigSetting& setting, const char** result) override;    // its own names, then the base's
//   };
//   if (int error = core.ConfigText("CodePage=1252", &answer)) …            // Error::kRefused: unknown name
//
// Any thread may call; a setting must not change while another thread uses the object. Texts that are returned
// stay valid until the calling thread's next call.
#pragma once

#include "netlib/base/component/config_setting.h"
#include "netlib/base/component/thread_local_map.h"
#include "netlib/base/text/string.h"

namespace tarn {

class ComponentBase {
 public:
  ComponentBase();
  virtual ~ComponentBase() = default;
  ComponentBase(const ComponentBase&) = delete;
  ComponentBase& operator=(const ComponentBase&) = delete;

  virtual int SetBuildNumber(const char* text);
  virtual int GetCodePage() const { return code_page_; }
  // Answers a setting or asks the base class. A query stores its text with SetConfigResult.
  virtual int Config(ConfigSetting& setting, const char** result);
  virtual int GetAllInMainThread() const { return 0; }
  virtual int SetAllInMainThread(bool) { return 0; }

  [[nodiscard]] int ConfigText(const char* text, const char** result);
  int SetConfigResult(const char** result, const char* text);
  int SetConfigResultW(const char** result, const char16_t* text, int code_page);
  int SetConfigResultInt(const char** result, int value);

  void ResetState();

  // The calling thread's last error. Each returns the code, so that a failure can be reported and returned at once.
  int SetError(int code, const char* text);
  int SetErrorW(int code, const char16_t* text);
  int SetErrorFromSystem(int code);
  int SetErrorByCode(int code);       // with the container engine's text
  int SetStorageError(int code);      // with the container engine's or the cache's text
  int SetDefaultErrorText(int code);  // for a code whose text nobody set
  [[nodiscard]] int ReplaceError(int code, const char* text);  // the result is that of the copy
  [[nodiscard]] int SetErrorTextWithCode(const char* prefix, int code, const char* suffix);
  [[nodiscard]] int SetErrorTextWithHexCode(const char* message);  // adds the platform's last error

  int LastErrorCode() const;
  void SetLastErrorCode(int code);
  const char* LastErrorText();
  void ClearLastError();
  [[nodiscard]] int AppendLastErrorText(const char* text);

  int EventErrorCode() const;
  const char* EventErrorText();
  int SetEventError(int code, const char* text);  // the code; std::bad_alloc when it can't be kept
  void ClearEventError();

  int LogLevel() const { return log_level_; }
  bool WritesLogFile() const { return !log_debug_file_.IsEmpty(); }
  const char* LogDebugFile() const { return log_debug_file_.Data(); }
  unsigned LogDebugOption() const { return log_debug_option_; }
  [[nodiscard]] int SetDebugLog(const char* file, unsigned option);
  int CharsetMode() const { return charset_mode_; }
  const char* ProductName() const { return product_name_.Data(); }
  int SetProductName(const char* text) { return product_name_.AssignSz(text); }
  const char* BuildNumber() const { return build_number_.Data(); }

  // Waiting loops stop with "Interrupted." when it is off.
  bool IsRunning() const { return running_; }
  void SetRunning(bool running) { running_ = running; }

 private:
  struct ThreadState {
    int last_error_code = 0;
    String last_error_text;
    int event_error_code = 0;
    String event_error_text;
    String config_result;
  };
  struct CommonSetting;

  ThreadState* State();  // null without memory for it: errors are told at the end of objects, too

  ThreadLocalMap<ThreadState> thread_states_;
  int code_page_ = 0;
  int log_level_ = 1;
  unsigned log_debug_option_ = 0;
  int8_t charset_mode_ = 0;
  std::atomic<bool> running_{true};
  BasicString<20> log_debug_file_;
  String product_name_;
  BasicString<20> build_number_;
};

}  // namespace tarn
