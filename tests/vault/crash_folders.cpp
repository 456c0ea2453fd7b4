// Power cuts while folders change.

#include <doctest/doctest.h>

#include <cstdlib>
#include <fstream>
#include <iterator>

#include "vault/content_cuts.h"

namespace tarn::vault::test {

// Checks folders against power cuts in two ways: CutFolderWork runs four plans with page sizes
// from 512 to 65536 and answers with an empty text if nothing was lost, and a stored container
// with a half-done commit is opened and listed.
TEST_CASE("no power cut loses a name or half of one") {
  const FolderCuts plans[] = {
      {512, 400, 40, 120, 19}, {512, 0, 30, 12, 11}, {4096, 200, 25, 200, 41}, {65536, 30, 8, 60, 97}};
  for (const FolderCuts& plan : plans) {
    CAPTURE(plan.page_size);
    CAPTURE(plan.before);
    CHECK(CutFolderWork(plan) == "");
  }
}

// Its journal names the pages that have copies, and they name the copies.
TEST_CASE("a commit that an older engine left half done is finished") {
  std::ifstream file(std::string(std::getenv("TARN_SOURCE_DIR")) + "/tests/vault/fixtures/crashed.box",
                     std::ios::binary);
  // The bytes go to a disk in memory, so finishing the commit leaves the fixture as it is.
  const DiskBytes image{std::istreambuf_iterator<char>(file), {}};
  HandleOwner handle;
  REQUIRE(OpenOnDisk(std::make_shared<CrashDisk>(image), &handle) == 0);
  Listing listing;
  REQUIRE(ListContainer(*handle, &listing) == 0);
  CHECK(listing.size() == 2);
  CHECK(listing.contains("/two"));
  CHECK(listing.contains("/three"));
  CHECK(FindPageFault(*handle) == "");
}

}  // namespace tarn::vault::test
