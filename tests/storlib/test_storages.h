// Storages on the driver's bus, as an application's library has them; they go with the object.
#pragma once

#include <doctest/doctest.h>

#include "platform/driver/bus/bus.h"
#include "storlib/storages.h"

namespace tarn {

struct TestStorages {
  uint32_t first = 0, second = 0;

  TestStorages() {
    platform::Guid bus = {};
    REQUIRE(platform::CLSIDFromString(platform::driver::BusGuidText(), &bus));
    StorLibSetBusGuid(bus);
    uint32_t between = 0;
    for (uint32_t* id : {&first, &between, &second}) REQUIRE(StorLibCreateStorage({}, id));
    REQUIRE(StorLibDeleteStorage(between, true));
  }
  ~TestStorages() {
    for (uint32_t id : {first, second}) CHECK(StorLibDeleteStorage(id, true));
  }
};

}  // namespace tarn
