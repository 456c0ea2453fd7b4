/*
 * Checks the registry, the proxy settings derived from the environment and the permissions of the
 * machine's folder. TestRegistry and Machine objects are kept in scope for as long as a test needs
 * them, and what they replace is back afterwards.
 */
#include "platform/system/registry.h"

#include <doctest/doctest.h>
#include <sys/stat.h>

#include <cstdlib>

#include "platform/errors.h"
#include "platform/files/temp_folder.h"
#include "platform/system/machine_lock.h"
#include "platform/system/proxy_environment.h"

using namespace tarn::platform;

TEST_CASE("keys and values are found whatever their case") {
  TestRegistry registry;
  RegistryValue value = {RegistryType::kNumber, {1, 0, 0, 0}}, read;
  std::u16string name;
  CHECK(RegistryRead(u"SOFTWARE\\A", u"x", &read) == SystemError::kFileNotFound);
  CHECK(RegistryWrite(u"SOFTWARE\\A\\B", u"Number", value) == 0);
  // Written in another case, this still lands in the key made above, as its second value with
  // index 1.
  CHECK(RegistryWrite(u"software\\a\\b", u"second", value) == 0);
  CHECK(RegistryRead(u"software\\A\\b", u"NUMBER", &read) == 0);
  CHECK(read.data == value.data);
  CHECK(RegistryEnumValue(u"SOFTWARE\\A\\B", 1, &name, &read) == 0);
  CHECK(name == u"second");
  CHECK(RegistryEnumValue(u"SOFTWARE\\A\\B", 2, &name, &read) == SystemError::kNoMoreItems);
  CHECK(RegistryEnumKey(u"SOFTWARE", 0, &name) == 0);
  CHECK(name == u"A");
  // A key that still has a key below it cannot be deleted, so B has to go before A.
  CHECK(RegistryDeleteKey(u"SOFTWARE\\A") == SystemError::kAccessDenied);
  CHECK(RegistryDeleteValue(u"SOFTWARE\\A\\B", u"second") == 0);
  CHECK(RegistryDeleteKey(u"SOFTWARE\\A\\B") == 0);
  CHECK(RegistryDeleteKey(u"SOFTWARE\\A") == 0);
}

TEST_CASE("a fresh machine has the driver for every product") {
  constexpr std::u16string_view kDriver = u"SYSTEM\\CurrentControlSet\\Services\\tarn24";
  RegistryValue value;
  {
    // Starts out empty, without the driver that the look-up after this block finds.
    TestRegistry bare;
    CHECK(RegistryRead(kDriver, u"Guid-tarn24-{any}", &value) == SystemError::kFileNotFound);
  }
  CHECK(RegistryRead(kDriver, u"Guid-tarn24-{any}", &value) == 0);
  // 36 characters, two braces and a closing zero make 39 UTF-16 units of two bytes each.
  constexpr size_t kGuidTextBytes = 78;
  CHECK(RegistryRead(std::u16string(kDriver) + u"\\Parameters", u"StorLibBusGuid", &value) == 0);
  CHECK(value.data.size() == kGuidTextBytes);
}

// The user part ends at the last @, so "ann:p@w@gate:3128" leaves gate:3128. A proxy without a
// port gets 80, a socks5 address becomes a socks entry, and a leading dot in no_proxy turns into
// "*.".
TEST_CASE("the environment's proxy as the registry has it") {
  struct {
    const char* http;
    const char* https;
    const char* none;
    const char* servers;
    const char* exceptions;
  } cases[] = {
      {"http://ann:p@w@gate:3128/", "gate:8080", ".corp.lan, localhost", "http=gate:3128;https=gate:8080",
       "*.corp.lan;localhost"},
      {"gate", "socks5://gate:1080", "*", "http=gate:80;socks=gate:1080", "*"},
      {"", "", "", "", ""},
  };
  for (auto& c : cases) {
    setenv("http_proxy", c.http, 1);
    setenv("https_proxy", c.https, 1);
    setenv("no_proxy", c.none, 1);
    ProxyEnvironment proxy = ReadProxyEnvironment();
    CHECK(proxy.servers == c.servers);
    CHECK(proxy.exceptions == c.exceptions);
  }
}

TEST_CASE("nobody else gets at what is installed, whatever mask the program has") {
  const TempFolder folder;
  const Machine machine(folder.Host("new"));
  // A mask of 0 takes no permissions away, so the 0700 found below must have been asked for by the
  // code that makes the folder.
  const mode_t mask = umask(0);
  { const MachineLock lock; }
  umask(mask);
  struct stat status;
  REQUIRE(stat(folder.Host("new").c_str(), &status) == 0);
  CHECK((status.st_mode & 0777) == 0700);
}
