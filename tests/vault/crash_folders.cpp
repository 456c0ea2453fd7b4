// Power cuts while folders change.

#include <doctest/doctest.h>

#include "vault/content_cuts.h"

namespace tarn::vault::test {

TEST_CASE("no power cut loses a name or half of one") {
  const FolderCuts plans[] = {
      {512, 400, 40, 120, 19}, {512, 0, 30, 12, 11}, {4096, 200, 25, 200, 41}, {65536, 30, 8, 60, 97}};
  for (const FolderCuts& plan : plans) {
    CAPTURE(plan.page_size);
    CAPTURE(plan.before);
    CHECK(CutFolderWork(plan) == "");
  }
}

}  // namespace tarn::vault::test
