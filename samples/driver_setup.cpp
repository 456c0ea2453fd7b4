// Installs what a product's signed cabinet carries, shows it, and removes it:
//
//   driver_setup install CABINET
//   driver_setup status
//   driver_setup remove CABINET
//
// The product is that of the sample memory_drive, which then runs on this driver.
#include <tarnconnect.h>

#include <cstdio>
#include <cstring>
#include <initializer_list>

namespace {

constexpr const char* kProduct = "{7D1A5C2E-93F4-4B0B-8C61-52E0A6D3B914}";
constexpr const char* kSystemFolders = "";

struct Module {
  int64_t number;
  const char* name;
};
constexpr Module kModules[] = {{TARN_Module_Bus, "storage bus"},
                               {TARN_Module_Driver, "driver"},
                               {TARN_Module_Companion, "companion module"}};

class Installer {
 public:
  Installer() : object_(TarnConnect_TARN_Create(nullptr, 0, nullptr, 0)) {}
  ~Installer() { TarnConnect_TARN_Destroy(object_); }

  int Install(const char* cabinet) {
    const int64_t all = TARN_Module_Bus | TARN_Module_Driver | TARN_Module_Companion, no_flags = 0;
    return Change(TARN_Method_Install,
                  {Address(cabinet), Address(kProduct), Address(kSystemFolders), all, no_flags});
  }

  int Remove(const char* cabinet) {
    return Change(TARN_Method_Uninstall,
                  {Address(cabinet), Address(kProduct), Address(kSystemFolders), TARN_Uninstall_ThisVersion});
  }

  int ShowStatus() {
    for (const Module& module : kModules) {
      int64_t values[] = {Address(kProduct), module.number}, version = 0;
      int32_t lengths[2] = {};
      if (int error = Do(TARN_Method_GetModuleVersion, 2, values, lengths, &version)) return error;
      const auto part = [version](int shift) { return static_cast<int>(version >> shift & 0xFFFF); };
      if (version == 0)
        std::printf("%-17s not installed\n", module.name);
      else
        std::printf("%-17s %d.%d.%d.%d\n", module.name, part(48), part(32), part(16), part(0));
    }
    return 0;
  }

 private:
  static int64_t Address(const char* text) { return reinterpret_cast<intptr_t>(text); }

  int Do(int32_t method, int32_t count, int64_t* values, int32_t* lengths, int64_t* result) {
    int error = TarnConnect_TARN_Do(object_, method, count, values, lengths, result);
    if (error != 0) std::fprintf(stderr, "%s (%d)\n", TarnConnect_TARN_GetLastError(object_), error);
    return error;
  }

  // Both methods answer which modules need a restart.
  int Change(int32_t method, std::initializer_list<int64_t> parameters) {
    int64_t values[6] = {};
    int32_t lengths[6] = {}, count = 0;
    for (int64_t parameter : parameters) values[count++] = parameter;
    int error = Do(method, count, values, lengths, nullptr);
    for (const Module& module : kModules)
      if (values[count] & module.number)
        std::printf("The %s needs a restart of the computer.\n", module.name);
    return error;
  }

  void* object_;
};

}  // namespace

int main(int argc, char** argv) {
  const char* task = argc > 1 ? argv[1] : "";
  Installer installer;
  if (argc == 3 && std::strcmp(task, "install") == 0)
    return installer.Install(argv[2]) != 0 || installer.ShowStatus() != 0;
  if (argc == 3 && std::strcmp(task, "remove") == 0)
    return installer.Remove(argv[2]) != 0 || installer.ShowStatus() != 0;
  if (argc == 2 && std::strcmp(task, "status") == 0) return installer.ShowStatus() != 0;
  std::fprintf(stderr, "usage: driver_setup install CABINET | status | remove CABINET\n");
  return 2;
}
