// What the road between a program and the library's workers costs: reads of 4 KiB that the workers answer at once.
#include <atomic>
#include <cstdio>
#include <cstring>
#include <thread>
#include <vector>

#include "platform/driver/bus/bus.h"
#include "platform/driver/bus/volume_client.h"
#include "platform/driver/channel/request.h"
#include "platform/modules/devices.h"

using namespace tarn::platform;
using namespace tarn::platform::driver;

namespace {

void AnswerReads(DeviceHandle worker) {
  struct {
    int status = 0;
    uint32_t reserved = 0;
    Record record;
  } block;
  static uint64_t file = 1;
  while (DeviceIoControl(worker, 0x222007, &block, sizeof block)) {
    auto type = block.record.Get<RequestType>(Field::kType);
    block.status = 0;
    if (type == RequestType::kInfo) {
      auto* information = reinterpret_cast<FileInformation*>(block.record.Get<uint64_t>(80));
      information->size = 1 << 20;
      block.record.Set(92, uint16_t{0});
    } else if (type == RequestType::kCreate) {
      for (uint32_t field : {8, 16}) block.record.Set(field, &file);
      for (uint32_t field : {24, 32, 108}) block.record.Set(field, uint64_t{0});
    } else if (type == RequestType::kRead) {
      block.record.Set(60, block.record.Get<uint32_t>(32));
    } else if (type == RequestType::kVolumeLabel) {
      block.record.Set(60, 0u);
    }
  }
  CloseDevice(worker);
}

template <typename Answer>
Answer Ask(DeviceHandle device, uint32_t code, std::vector<uint32_t> input) {
  Answer answer{};
  DeviceIoControl(device, code, input.data(), static_cast<uint32_t>(input.size() * 4), &answer,
                  sizeof answer);
  return answer;
}

void MeasureReads(uint32_t storage, int callers) {
  constexpr int kReads = 400'000;
  std::vector<std::thread> programs;
  auto start = std::chrono::steady_clock::now();
  for (int i = 0; i < callers; ++i)
    programs.emplace_back([=] {
      VolumeClient client;
      VolumeFile file;
      OpenParameters parameters;
      parameters.path = u"\\file";
      if (client.Connect(storage) != 0 || client.Open(std::move(parameters), &file) != 0) return;
      std::vector<uint8_t> bytes(4096);
      uint32_t read;
      for (int n = 0; n < kReads / callers; ++n)
        if (file.Read(n % 256 * 4096, bytes, &read) != 0) std::puts("a read failed");
    });
  for (std::thread& program : programs) program.join();
  std::chrono::duration<double> passed = std::chrono::steady_clock::now() - start;
  std::printf("%2d programs, 4 workers %12.0f reads a second\n", callers, kReads / passed.count());
}

}  // namespace

int main() {
  DeviceHandle bus = OpenDevice((u"\\\\.\\" + BusGuidText()).c_str());
  auto storage = Ask<uint32_t>(bus, 0x2A2004, {7, 0, 512, 0, 0, 0, 0, 0});
  auto device = Ask<DeviceHandle>(bus, 0x2A2014, {0, 0, storage});
  struct {
    DeviceHandle pool, medium;
  } handles = Ask<decltype(handles)>(device, 0x242004, {0, 520 | 65534u << 16, 0, 0, 0, 0, 0, 0, 0, 0, 0});
  std::vector<std::thread> workers;
  for (int i = 0; i < 4; ++i)
    workers.emplace_back(AnswerReads, Ask<DeviceHandle>(handles.pool, 0x222000, {1}));
  if (!DeviceIoControl(handles.medium, 0x242008, nullptr, 0)) return 1;
  for (int callers : {1, 8, 64}) MeasureReads(storage, callers);
  CloseDevice(handles.pool);
  for (std::thread& worker : workers) worker.join();
  return 0;
}
