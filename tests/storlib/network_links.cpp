// Names that lead to a storage, over the network or not, and the shares behind some of them.
#include "storlib/network_links.h"

#include <doctest/doctest.h>

#include "drvsuplib/misc/nt_path.h"
#include "platform/modules/volumes.h"
#include "storlib/mounting_points.h"
#include "storlib/storage_by_name.h"
#include "storlib/test_storages.h"

using namespace tarn;

namespace {

uint32_t StorageOf(const std::u16string& name) {
  uint32_t id = kNoStorage;
  return StorLibGetStorageIdByName(name, &id) ? id : kNoStorage;
}

}  // namespace

TEST_CASE("a storage is found by every name that it has") {
  TestStorages storages;
  REQUIRE(StorLibAddMountingPoint(storages.second, 0, {}, u"Z:", nullptr));
  REQUIRE(StorLibAddMountingPoint(storages.second, StorLibMounting::kNetwork, {}, u"Y:;HOST;data", nullptr));
  CHECK(StorLibResolveFileName(u"\\??\\Z:\\a") == u"\\Device\\TarnVolume2\\a");
  std::u16string volume;
  REQUIRE(StorLibGetVolumeGuidName(storages.second, &volume));
  for (std::u16string name :
       {u"Z:", u"\\\\.\\z:", u"Z:\\a\\b", u"Y:", u"\\\\HOST\\data", u"\\Device\\TarnVolume2\\a"})
    CHECK(StorageOf(name) == storages.second);
  CHECK(StorageOf(u"\\\\?\\" + volume + u"\\") == storages.second);
  for (std::u16string name : {u"X:", u"C:\\", u"\\", u"\\\\HOST\\dat", u"\\Device\\TarnVolume22"})
    CHECK(StorageOf(name) == kNoStorage);
}

TEST_CASE("a share's hidden link moves to the storage that shares the name last") {
  TestStorages storages;
  constexpr uint32_t kShared = StorLibMounting::kNetwork | StorLibMounting::kReadOnlyShare;
  std::u16string hidden = StorLibMakeShareLinkName(u"data");
  REQUIRE(StorLibAddMountingPoint(storages.first, kShared, {}, u";;data", nullptr));
  CHECK(StorageOf(hidden) == storages.first);
  std::u16string used;
  REQUIRE(StorLibAddMountingPoint(storages.second, kShared, {}, u"Y:;;data", &used));
  CHECK(used == u"Y:;" + platform::GetComputerName() + u";data");
  CHECK(StorageOf(hidden) == storages.second);
  CHECK(StorLibRemoveExistingMountingPoint({}, used));
  CHECK(StorageOf(hidden) == kNoStorage);
  CHECK_FALSE(StorLibRemoveExistingMountingPoint({}, used));
}
