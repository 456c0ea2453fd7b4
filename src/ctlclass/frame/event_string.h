// A text parameter that an event handler reads or replaces in the encoding of its choice, by TarnConnect_EvtStr. The
// other form is made when it is asked for, and kept.
#pragma once

#include <string>

namespace tarn {

class EventString {
 public:
  explicit EventString(int code_page) : code_page_(code_page) {}
  EventString(const EventString&) = delete;
  EventString& operator=(const EventString&) = delete;

  // Null when there is no text, or when it can't be converted: it is given up then, and ConversionError tells why.
  const char* Narrow();
  const char16_t* Wide();
  int ConversionError() const { return conversion_error_; }

  // The text has to stay as long as the record; one that the record itself handed out is copied.
  void SetByReference(const char* text);
  void SetByReference(const char16_t* text);
  void SetByCopy(const char* text);
  void SetByCopy(const char16_t* text);

 private:
  template <typename Unit>
  struct Form {
    const Unit* text = nullptr;
    std::basic_string<Unit> copy;

    bool IsOwned() const { return text == copy.c_str(); }
    void Keep(std::basic_string<Unit> owned) {
      copy = std::move(owned);
      text = copy.c_str();
    }
  };

  template <typename Unit>
  void Refer(Form<Unit>& form, const Unit* text);
  template <typename Unit>
  void Copy(Form<Unit>& form, const Unit* text);
  void Release();

  int code_page_;
  int conversion_error_ = 0;
  Form<char> narrow_;
  Form<char16_t> wide_;
};

}  // namespace tarn
