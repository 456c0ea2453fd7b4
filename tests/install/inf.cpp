#include "drvsuplib/install/inf.h"

#include <doctest/doctest.h>

#include "drvsuplib/errors.h"
#include "install/test_inf.h"
#include "platform/setup/inf.h"

using namespace tarn;

TEST_CASE("an INF says what a driver needs, in either encoding") {
  TestMachine machine;
  const std::u16string inf = BusInf(machine, "cab", 1);
  for (bool is_wide : {false, true}) {
    CAPTURE(is_wide);
    if (is_wide) {
      std::string wide = "\xFF\xFE";
      for (char c : BusInfText()) wide += {c, '\0'};
      std::ofstream(machine.Host("cab/tarnpnpbus.inf"), std::ios::binary) << wide;
    }
    std::u16string text, binary;
    DriverKind kind;
    uint64_t version = 0;
    REQUIRE(DsGetInfDeviceClass(inf, &text));
    CHECK(text == u"{4D36E97D-E325-11CE-BFC1-08002BE10318}");
    REQUIRE(DsGetInfDeviceHardwareId(inf, &text));
    CHECK(text == u"root\\MerrowbySoftworks_virtual_pnp_bus");
    REQUIRE(DsGetInfDeviceServiceParameters(inf, &kind, &text, &binary));
    CHECK(text == kBusService);
    CHECK(binary == u"tarnpnpbus.sys");
    CHECK((kind.type == 1 && kind.start_type == 3 && kind.error_control == 1));
    REQUIRE(DsGetInfFileVersion(inf, &version));
    CHECK(version == 0x00180000'00000001);
    REQUIRE(DsGetInfSourceName(inf, u"tarnpnpbus.sys", &text));
    CHECK(text == u"C:\\cab\\tarnpnpbus.sys");
    REQUIRE(DsGetInfSourceName(inf, u"elsewhere.sys", &text));
    CHECK(text == u"C:\\cab\\medium\\sub\\elsewhere.sys");
  }
}

TEST_CASE("a quoted comma parts no fields") {
  TestMachine machine;
  std::u16string text;
  REQUIRE(DsGetInfDeviceClass(BusInf(machine, "cab", 1, "[Version]\nClassGuid=\"a,b\",c"), &text));
  CHECK(text == u"a,b");
}

TEST_CASE("versions with missing parts") {
  TestMachine machine;
  struct {
    const char* text;
    uint64_t version;
  } cases[] = {{"01/01/2024,3.1.2", 0x00030001'00000000},
               {"01/01/2024,3", 0},
               {"01/01/2024,1.2.3.4", 0x00010002'00030004}};
  for (auto& c : cases) {
    CAPTURE(c.text);
    uint64_t version = 7;
    REQUIRE(DsGetInfFileVersion(BusInf(machine, "cab", 1, BusInfText(c.text)), &version));
    CHECK(version == c.version);
  }
}

TEST_CASE("what is no INF, or lacks a line") {
  TestMachine machine;
  struct {
    const char* text;
    int error;
  } cases[] = {{"", platform::InfError::kNotAnInf},
               {"[Version]\nClass=System", platform::InfError::kLineNotFound},
               {"[Version]\nClassGuid", 0},
               {"[Version]\nClassGuid=\"", 0},
               {"%[Version]%\n=,,\\", platform::InfError::kNotAnInf}};
  for (auto& c : cases) {
    CAPTURE(c.text);
    std::u16string text;
    CHECK(ErrorUnless(DsGetInfDeviceClass(BusInf(machine, "cab", 1, c.text), &text)) == c.error);
  }
}

TEST_CASE("an INF that ends anywhere, or is changed anywhere, is read or refused") {
  TestMachine machine;
  const std::string whole = BusInfText();
  std::u16string text;
  DriverKind kind;
  size_t read = 0;
  for (size_t i = 0; i < whole.size(); i += 3) {
    std::string changed = whole;
    changed[i] = "%\",=[\\\n"[i % 7];
    for (const std::string& each : {whole.substr(0, i), changed}) {
      const std::u16string inf = BusInf(machine, "cab", 1, each);
      read += DsGetInfDeviceServiceParameters(inf, &kind, &text, &text);
    }
  }
  CHECK(read > 0);
}
