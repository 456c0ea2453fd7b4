#include "platform/system/security.h"

#include <doctest/doctest.h>

#include <vector>

#include "platform/system/tokens.h"

using namespace tarn::platform;

TEST_CASE("identifiers and descriptors are read only within their bytes") {
  const std::vector<uint8_t> everyone = {1, 1, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0};
  CHECK(GetLengthSid(everyone) == everyone.size());
  CHECK(GetLengthSid(std::span(everyone).first(11)) == 0);
  CHECK(EqualSid(everyone, everyone));
  CHECK_FALSE(EqualSid({}, {}));

  std::vector<uint8_t> bytes = {1, 0, 0x04, 0x80, 20, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0};
  bytes.insert(bytes.end(), everyone.begin(), everyone.end());
  SecurityDescriptor descriptor;
  REQUIRE(ReadSecurityDescriptor(bytes, &descriptor) == 0);
  CHECK((descriptor.control & DescriptorControl::kDaclPresent) != 0);
  CHECK(EqualSid(descriptor.owner, everyone));
  CHECK(descriptor.group.empty());
  bytes[4] = 30;  // the owner now reaches beyond the end
  CHECK(ReadSecurityDescriptor(bytes, &descriptor) == kInvalidSecurityDescriptor);
}

TEST_CASE("a descriptor holds a file's owner and permission bits, also one that others wrote") {
  const FileOwner owner = {04750, 1000, 70000};
  const OwnerDescriptor bytes = MakeSecurityDescriptor(owner);
  FileOwner read;
  CHECK(ReadFileOwner(bytes, &read) == 0);
  CHECK(read == owner);

  // Without the entry for the exact bits (28 bytes, the first one) the others say what they can.
  constexpr size_t kDacl = 20 + 16 + 16, kEntry = 28;
  std::vector<uint8_t> plain(bytes.begin(), bytes.end());
  plain.erase(plain.begin() + kDacl + 8, plain.begin() + kDacl + 8 + kEntry);
  plain[kDacl + 2] -= kEntry;
  --plain[kDacl + 4];
  CHECK(ReadFileOwner(plain, &read) == 0);
  CHECK(read == FileOwner{0750, 1000, 70000});
  for (size_t size = 0; size < plain.size(); ++size)
    static_cast<void>(ReadFileOwner(std::span(plain).first(size), &read));
}

TEST_CASE("a thread acts for another session while it has a token of its own") {
  CHECK(OpenThreadToken() == nullptr);
  auto other = std::make_shared<Token>(5, std::vector<Privilege>{{u"SeShutdownPrivilege"}});
  {
    Impersonation impersonation(other);
    CHECK(OpenThreadToken() == other);
    CHECK(other->EnablePrivilege(u"SeShutdownPrivilege") == 0);
    CHECK(other->Privileges()[0].enabled);
    CHECK(other->EnablePrivilege(u"SeBackupPrivilege") == TokenError::kNotAllAssigned);
  }
  CHECK(OpenThreadToken() == nullptr);
  CHECK(OpenProcessToken()->authentication_id() != 5);
}
