// Whose cabinets are installed.
#include <doctest/doctest.h>

#include "drvsuplib/errors.h"
#include "drvsuplib/install/cabinet.h"
#include "drvsuplib/install/install_cab.h"
#include "install/test_product.h"
#include "platform/setup/signature.h"

using namespace tarn;

namespace {

void ChangeByte(const std::string& path, std::streamoff at) {
  std::fstream file(path, std::ios::binary | std::ios::in | std::ios::out);
  file.seekg(at);
  const char byte = static_cast<char>(file.get() ^ 1);
  file.seekp(at);
  file.put(byte);
}

}  // namespace

TEST_CASE("only a trusted signature of exactly the maker's name counts") {
  TestMachine machine;
  TestProduct product(machine);
  const Maker& maker = product.maker;
  maker.MakeAuthority("unknown");
  maker.MakeSigner("maker2", "trusted", "/CN=Merrowby Softworks, Inc.");
  maker.MakeSigner("unit", "trusted", "/O=Somebody/OU=Merrowby Softworks, Inc.");
  maker.MakeSigner("small", "trusted", "/CN=merrowby softworks, inc.");
  maker.MakeSigner("other", "trusted", "/CN=Other Company/O=Merrowby Softworks, Inc.");
  maker.MakeSigner("forger", "unknown", "/CN=Merrowby Softworks, Inc.");
  std::filesystem::create_directories(maker.Host("files"));
  std::ofstream(maker.Host("files/a")) << std::string(2000, 'a');
  maker.Pack("unsigned", "files", "");
  for (const char* signer : {"maker", "unit", "small", "other", "forger"})
    maker.Sign("unsigned", signer, signer);
  maker.Sign("maker", "twice", "maker2", "-nest");
  maker.Sign("forger", "forger_other", "other", "-nest");
  maker.Sign("forger", "forger_maker", "maker", "-nest");
  maker.Run("cp maker changed && cp maker cut && truncate -s -1000 cut");
  ChangeByte(maker.Host("changed"), 1000);
  struct {
    const char* cabinet;
    bool is_trusted;
  } cases[] = {{"maker", true},    {"twice", true},         {"unit", true},          {"unsigned", false},
               {"changed", false}, {"cut", false},          {"other", false},        {"small", false},
               {"forger", false},  {"forger_other", false}, {"forger_maker", false}, {"missing", false}};
  for (auto& c : cases) {
    CAPTURE(c.cabinet);
    CHECK(DsVerifyCabSigner(TestProduct::Path(c.cabinet), kMaker) == c.is_trusted);
  }
  const platform::MissingSignatureTool missing;
  CHECK_FALSE(DsVerifyCabSigner(TestProduct::Path("maker"), kMaker));
}

TEST_CASE("the file that was checked is the one that is unpacked") {
  TestMachine machine;
  TestProduct product(machine);
  const std::u16string cabinet = product.Cabinet(1);
  product.maker.Run("cp 1.cab product.cab");
  bool was_asked = false;
  const CabRemoval removal = {.may_remove = [&] {
    product.maker.Run("cp 1u.cab product.cab");
    return was_asked = true;
  }};
  const CabModules modules = {.cabinet = TestProduct::Path("product.cab"),
                              .product = ProductId(u"tarn24-{1}", u"tarn24"),
                              .modules = {u"tarn24.sys"},
                              .driver_file = u"tarn24.sys"};
  uint32_t restart = 0;
  CHECK_FALSE(DsUninstallCabEx(modules, removal, &restart));
  CHECK(platform::GetLastError() == kBadSignature);
  CHECK(was_asked);
}
