// Data that a program carries in its own file, by type and number. Programs of this system have none: tests say what there
// is.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace tarn::platform {

constexpr int kNoSuchResource = 1814;
constexpr std::u16string_view kRawData = u"#10";  // the type of what has none of its own

// An error number, also the thread's last error.
[[nodiscard]] int LoadResource(uint32_t number, std::u16string_view type, std::vector<uint8_t>* data);

// One that there is while this lives.
class TestResource {
 public:
  TestResource(uint32_t number, std::u16string type, std::vector<uint8_t> data);
  ~TestResource();
  TestResource(const TestResource&) = delete;
  TestResource& operator=(const TestResource&) = delete;

 private:
  const uint32_t number_;
  const std::u16string type_;
};

}  // namespace tarn::platform
