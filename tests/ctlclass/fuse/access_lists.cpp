// What a folder drive for everybody shows of files with an access control list.
#include <doctest/doctest.h>
#include <linux/posix_acl.h>
#include <linux/posix_acl_xattr.h>
#include <sys/stat.h>
#include <sys/xattr.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <fstream>
#include <vector>

#include "folder_drive/served_folder.h"
#include "platform/files/temp_folder.h"

namespace {

unsigned AskMode(ServedFolder& served) {
  int64_t room = 0, values[FUSE_GetAttr_Result + 1];
  int32_t lengths[FUSE_GetAttr_Result + 1] = {};
  std::fill(std::begin(values), std::end(values), reinterpret_cast<intptr_t>(&room));
  values[FUSE_GetAttr_Path] = reinterpret_cast<intptr_t>("/file");
  served.Handle(FUSE_Event_GetAttr, Event(FUSE_GetAttr_Result + 1, values, lengths));
  return values[FUSE_GetAttr_Mode] & 07777;
}

}  // namespace

TEST_CASE("who an access control list keeps out isn't let in by a file's mode") {
  const tarn::platform::TempFolder folder;
  const std::string file = folder.Host("file");
  std::ofstream(file) << "text";
  using Entry = posix_acl_xattr_entry;
  constexpr uint32_t kNobody = ~0u;
  constexpr uint16_t kAll = 7;
  struct {
    const char* change;
    std::vector<Entry> named;  // and the file's own group, before the mask
    uint16_t others;
    unsigned mode, shown;
  } cases[] = {
      {"u:1:rw", {{ACL_USER, 6, 1}, {ACL_GROUP_OBJ, 0, kNobody}}, 0, 0670, 0600},
      {"u:1:-", {{ACL_USER, 0, 1}, {ACL_GROUP_OBJ, 4, kNobody}}, 4, 0674, 0600},
      {"g:1:-", {{ACL_GROUP_OBJ, 4, kNobody}, {ACL_GROUP, 0, 1}}, 4, 0674, 0640},
  };
  for (const auto& c : cases) {
    CAPTURE(c.change);
    std::vector<Entry> entries = {{ACL_USER_OBJ, 6, kNobody}};
    entries.insert(entries.end(), c.named.begin(), c.named.end());
    entries.insert(entries.end(), {{ACL_MASK, kAll, kNobody}, {ACL_OTHER, c.others, kNobody}});
    std::vector<uint32_t> list(1 + 2 * entries.size(), POSIX_ACL_XATTR_VERSION);
    std::memcpy(&list[1], entries.data(), entries.size() * sizeof(Entry));
    if (setxattr(file.c_str(), "system.posix_acl_access", list.data(), list.size() * 4, 0) != 0) {
      REQUIRE(errno == EOPNOTSUPP);
      return;
    }
    ServedFolder own(folder.Host("")), served(folder.Host(""), "", true);
    CHECK(AskMode(own) == c.mode);
    CHECK(AskMode(served) == c.shown);
  }
}
