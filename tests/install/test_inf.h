// The INF file of a storage bus with its binary, as a cabinet has them.
#pragma once

#include "install/test_machine.h"

namespace tarn {

constexpr const char16_t *kBusService = u"tarnpnpbus",
                         *kBusHardwareId = u"root\\merrowbysoftworks_virtual_pnp_bus";

inline std::string BusInfText(const std::string& version = "12/23/2026,24.0.0.1",
                              const std::string& class_guid = "{4D36E97D-E325-11CE-BFC1-08002BE10318}") {
  return R"([Version]
Signature = "$Windows NT$"  ; a comment; "with quotes"
Class = System
ClassGuid = )" +
         class_guid + R"(
Provider = %Maker%
DriverVer = )" +
         version + R"(
[Manufacturer]
%Maker% = Devices,NTamd64,NTarm64
[Devices]
"an older system's" = Other, root\other
[Devices.NTamd64]
%Name% = Bus_Install, root\MerrowbySoftworks_virtual_pnp_bus
[Devices.NTarm64]
%Name% = Bus_Install, root\MerrowbySoftworks_virtual_pnp_bus
[Bus_Install.NT.Services]
AddService = tarnpnpbus, 0x2, \
  Bus_Service
[Bus_Install.NT]
CopyFiles = Bus_Files
[Bus_Service]
ServiceType = 1
StartType = 0x3
ErrorControl = 1
ServiceBinary = %12%\tarnpnpbus.sys
[SourceDisksNames]
1 = %Name%,,,\medium
[SourceDisksFiles]
elsewhere.sys = 1,sub
[LegacyDrivers]
tarn23.sys
tarn.2.sys
[Strings]
Maker = "Merrowby Softworks, Inc."
Name = "Virtual ""bus"""
)";
}

// Returns the INF's path.
inline std::u16string BusInf(TestMachine& machine, const std::string& folder, uint32_t version,
                             const std::string& text = BusInfText()) {
  machine.Binary(folder + "/tarnpnpbus.sys", version);
  std::ofstream(machine.Host(folder + "/tarnpnpbus.inf")) << text;
  return u"C:\\" + std::u16string(folder.begin(), folder.end()) + u"\\tarnpnpbus.inf";
}

}  // namespace tarn
