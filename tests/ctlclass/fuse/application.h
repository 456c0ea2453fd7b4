// A FUSE component whose application notes its events and answers with the test's function.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "ctlclass/fuse/fuse.h"

namespace tarn {

class FuseApplication {
 public:
  using Answer = std::function<int(int32_t id, int64_t* values)>;

  std::vector<int32_t> events;
  Answer answer;

  FUSE& Object() { return object_; }
  FuseTarnCore& Core() { return object_.Core().Volume(); }
  TarnEvents& Requests() { return Core().Events(); }

  std::vector<int32_t> TakeEvents() { return std::exchange(events, {}); }

  int Do(int32_t method, std::vector<int64_t> values, int64_t* result = nullptr) {
    values.resize(values.size() + 1);  // for an answer
    int error = object_.Do(method, static_cast<int32_t>(values.size()) - 1, values.data(), nullptr, result);
    last_answer = values.back();
    return error;
  }
  int64_t last_answer = 0;

  // Sets, or asks and returns the text.
  int Set(const char* setting) {
    const char* text;
    return object_.Core().ConfigText(setting, &text);
  }
  std::string Ask(const char* setting) {
    const char* text = "";
    return object_.Core().ConfigText(setting, &text) == 0 ? text : "-";
  }

 private:
  static int32_t OnEvent(int64_t user_data, int32_t id, int32_t, int64_t* values, int32_t*) {
    auto& self = *reinterpret_cast<FuseApplication*>(user_data);
    self.events.push_back(id);
    return self.answer ? self.answer(id, values) : 0;
  }

  FUSE object_{{&OnEvent, event::AddressOf(this), 0}};
};

template <typename T = const char>
T* At(int64_t value) {
  return reinterpret_cast<T*>(static_cast<intptr_t>(value));
}

}  // namespace tarn
