#include <doctest/doctest.h>

#include "ctlclass/tarn/container_entry.h"
#include "drvsuplib/misc/silolib.h"
#include "platform/driver/bus/control_device.h"

using namespace tarn;
using namespace tarn::platform::driver;

TEST_CASE("a component lists the machine's containers, and its own from inside") {
  const DriverState before = GetDriverState();
  const std::u16string first(64, u'a'), second(64, u'b');
  DriverState state;
  state.silos = {{{1}, u"\\Container_" + first}, {{2}, u"\\Container_" + second}, {{3}, u"\\Other"}};
  SetDriverState(state);
  REQUIRE(SiloLibOpenControlDevice(u"tarn24"));

  std::vector<ContainerEntry> containers;
  CHECK(CollectContainers(&containers) == 0);
  REQUIRE(containers.size() == 2);
  CHECK(containers[0].name.View() == first);
  CHECK(containers[0].guid.View() == u"00000001-0000-0000-0000-000000000000");

  state.current_silo = {2};
  SetDriverState(state);
  CHECK(CollectContainers(&containers) == 0);
  REQUIRE(containers.size() == 1);
  CHECK(containers[0].name.View() == second);
  SetDriverState(before);
}
