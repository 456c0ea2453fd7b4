#include <doctest/doctest.h>

#include "drvsuplib/misc/silolib.h"
#include "platform/driver/bus/control_device.h"
#include "platform/errors.h"

using namespace tarn;
using namespace tarn::platform::driver;

TEST_CASE("a container is named by its identifier or by its number") {
  const DriverState before = GetDriverState();
  DriverState state;
  state.silos = {{{1}, u"one"}, {{2}, u"two"}};
  SetDriverState(state);
  REQUIRE(SiloLibInit(u"tarn24"));

  platform::Guid silo = {};
  CHECK((SiloLibGetSiloIdFromText(u"{00000007-0000-0000-0000-000000000000}", &silo) &&
         silo == platform::Guid{7}));
  CHECK((SiloLibGetSiloIdFromText(u"2", &silo) && silo == platform::Guid{2}));
  uint32_t number = 0;
  CHECK((SiloLibIoctl222004(silo, &number) && number == 2));
  for (std::u16string_view wrong : {u"0", u"-1", u"2x", u""}) {
    CHECK_FALSE(SiloLibGetSiloIdFromText(wrong, &silo));
    CHECK(platform::GetLastError() == platform::SystemError::kInvalidParameter);
  }

  state.has_silos = false;
  SetDriverState(state);
  CHECK_FALSE(SiloLibGetSiloIdFromText(u"2", &silo));
  CHECK(platform::GetLastError() == 0);
  CHECK_FALSE(SiloLibIsAvailable());
  SetDriverState(before);
}
