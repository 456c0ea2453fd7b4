#include "platform/driver/kernel/nodes.h"

#include <doctest/doctest.h>

using namespace tarn::platform::driver;

TEST_CASE("a file is found by its other name when the folder of the first one is gone") {
  constexpr uint64_t kRoot = KernelNodes::kRoot;
  KernelNodes nodes;
  std::u16string path;
  const uint64_t one = nodes.Remember(kRoot, u"one", 0, false, S_IFDIR);
  const uint64_t file = nodes.Remember(one, u"a", 7, false, S_IFREG);
  CHECK(nodes.Remember(kRoot, u"b", 7, true, S_IFREG) == file);
  nodes.Remove(kRoot, u"one");
  REQUIRE(nodes.FindPath(file, &path));
  CHECK(path == u"\\b");
}

TEST_CASE("a new file with a deleted one's id shares it only while the kernel still knows that one") {
  constexpr uint64_t kRoot = KernelNodes::kRoot, kId = 7;
  KernelNodes nodes;
  for (const bool is_forgotten : {false, true}) {
    const uint64_t old_node = nodes.Remember(kRoot, u"old", kId, false, S_IFREG);
    nodes.Remove(kRoot, u"old");
    if (is_forgotten) nodes.Forget(old_node, 1);
    const uint64_t node = nodes.Remember(kRoot, u"new", kId, false, S_IFREG);
    CHECK(nodes.SharesId(node) == !is_forgotten);
    nodes.Forget(node, 1);
    nodes.Forget(old_node, 1);
  }
}

TEST_CASE("two who look for one file at once, by names in different case, don't make two nodes of it") {
  constexpr uint64_t kRoot = KernelNodes::kRoot;
  KernelNodes nodes;
  auto remember = [&](const char16_t* name, const std::vector<std::u16string>& compared) {
    return nodes.Remember(kRoot, name, 0, false, S_IFREG, 0, &compared);
  };
  const uint64_t node = remember(u"doc", {});
  CHECK(remember(u"Doc", {}) == 0);
  CHECK(remember(u"doc", {}) == node);
  CHECK(remember(u"Doc", {u"doc"}) != 0);  // that is another one's
  CHECK(remember(u"doc", {}) == node);
  CHECK(remember(u"DOC", {u"doc"}) == 0);
}

TEST_CASE("a node follows its names, and goes when the kernel has forgotten it") {
  constexpr uint64_t kRoot = KernelNodes::kRoot;
  KernelNodes nodes;
  std::u16string path;
  uint64_t folder = nodes.Remember(kRoot, u"folder", 0, false);
  uint64_t file = nodes.Remember(folder, u"a", 7, false);
  CHECK(nodes.IsRemembered(folder, u"a"));
  CHECK_FALSE(nodes.IsRemembered(folder, u"b"));
  CHECK(nodes.Remember(folder, u"a", 7, false) == file);
  CHECK(nodes.Remember(folder, u"b", 7, true) == file);   // a hard link
  CHECK(nodes.Remember(folder, u"c", 7, false) != file);  // ids alone don't make one: they may repeat

  nodes.Rename(kRoot, u"folder", kRoot, u"moved");
  nodes.Remove(folder, u"a");
  REQUIRE(nodes.FindPath(file, &path));
  CHECK(path == u"\\moved\\b");
  CHECK(nodes.FindNode(path) == file);
  nodes.Remove(folder, u"b");
  CHECK_FALSE(nodes.FindPath(file, &path));

  uint64_t replaced = nodes.Remember(kRoot, u"old", 0, false);
  nodes.Rename(kRoot, u"moved", kRoot, u"old");
  CHECK(nodes.FindNode(u"\\old") == folder);
  CHECK_FALSE(nodes.FindPath(replaced, &path));

  nodes.Forget(folder, 1);
  CHECK(nodes.FindNode(u"\\old\\c") != 0);  // a known name below keeps the folder
  nodes.Forget(nodes.FindNode(u"\\old\\c"), 1);
  CHECK(nodes.FindNode(u"\\old") == 0);
}

TEST_CASE("a file has its number again when the kernel has forgotten it, unless it is another one by then") {
  constexpr uint64_t kRoot = KernelNodes::kRoot;
  KernelNodes nodes;
  const uint64_t folder = nodes.Remember(kRoot, u"folder", 0, false, S_IFDIR);
  const uint64_t file = nodes.Remember(folder, u"a", 0, false, S_IFREG, 7);
  const uint64_t replaced = nodes.Remember(folder, u"b", 0, false, S_IFREG, 8);
  for (const uint64_t node : {file, replaced, folder}) nodes.Forget(node, 1);
  CHECK(nodes.Remember(kRoot, u"folder", 0, false, S_IFDIR) == folder);
  CHECK(nodes.Remember(folder, u"a", 0, false, S_IFREG, 7) == file);
  CHECK(nodes.Remember(folder, u"b", 0, false, S_IFREG, 9) != replaced);
  nodes.Remove(folder, u"a");  // a program still has it open
  CHECK(nodes.Remember(folder, u"a", 0, false, S_IFREG, 7) != file);
}

TEST_CASE(
    "a file that programs have open by one node isn't opened by another: each would keep other data of it") {
  KernelNodes nodes;
  const uint64_t old = nodes.Remember(KernelNodes::kRoot, u"old", 7, false);
  const uint64_t next = nodes.Remember(KernelNodes::kRoot, u"new", 7, false);  // moved behind the kernel
  const auto file = std::make_shared<OpenFile>(u"\\new");
  OpenHandle first, second;
  file->handles = {&first};
  CHECK(nodes.AddFile(old, file));
  file->handles.push_back(&second);
  CHECK_FALSE(nodes.AddFile(next, file));
  CHECK(nodes.FindNode(u"\\new") == old);
  CHECK(nodes.FindNode(u"\\old") == 0);
}
