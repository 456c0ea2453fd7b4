// Installing through the C interface, where `FUSE` has flags and modules in the other order.
#include <doctest/doctest.h>
#include <tarnconnect.h>

#include "install/test_product.h"

using namespace tarn;

namespace {

using Do = int32_t (*)(void*, int32_t, int32_t, int64_t*, int32_t*, int64_t*);

}  // namespace

TEST_CASE("both kinds of volumes install and remove") {
  struct {
    const char* name;
    void* object;
    int32_t (*destroy)(void*);
    Do call;
    int32_t install, remove, version;
    bool has_flags_first;
  } kinds[] = {
      {"TARN", TarnConnect_TARN_Create(nullptr, 0, nullptr, 0), TarnConnect_TARN_Destroy, TarnConnect_TARN_Do,
       TARN_Method_Install, TARN_Method_Uninstall, TARN_Method_GetModuleVersion, false},
      {"FUSE", TarnConnect_FUSE_Create(nullptr, 0, nullptr, 0), TarnConnect_FUSE_Destroy, TarnConnect_FUSE_Do,
       FUSE_Method_Install, FUSE_Method_Uninstall, FUSE_Method_GetModuleVersion, true},
  };
  for (auto& kind : kinds) {
    CAPTURE(kind.name);
    TestMachine machine;
    TestProduct product(machine);
    product.UnsignedCabinet(1);
    const std::string cabinet = product.maker.Host("1u.cab");
    const int64_t path = reinterpret_cast<intptr_t>(cabinet.c_str()),
                  guid = reinterpret_cast<intptr_t>("{1}"), folder = reinterpret_cast<intptr_t>("");
    const int64_t flags = TARN_Install_SkipSignerCheck, modules = TARN_Module_Driver;
    int64_t install[] = {path, guid, folder, modules, flags, -1}, remove[] = {path, guid, folder, flags, -1};
    if (kind.has_flags_first) std::swap(install[3], install[4]);
    int64_t ask[] = {guid, modules, 0}, version = 0;
    int32_t lengths[6] = {};
    CHECK(kind.call(kind.object, kind.install, 5, install, lengths, nullptr) == 0);
    CHECK(install[5] == 0);
    CHECK(kind.call(kind.object, kind.version, kind.has_flags_first ? 1 : 2, ask, lengths, &version) == 0);
    CHECK(version == 0x00180000'00000001);
    CHECK(kind.call(kind.object, kind.remove, 4, remove, lengths, nullptr) == 0);
    CHECK(remove[4] == 0);
    CHECK(kind.call(kind.object, kind.remove, 4, remove, lengths, nullptr) == 588);
    kind.destroy(kind.object);
  }
}
