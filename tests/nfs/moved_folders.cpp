#include "nfs/state/moved_folders.h"

#include <doctest/doctest.h>

#include <fstream>
#include <iterator>

#include "nfs/state/name_sums.h"
#include "platform/files/temp_folder.h"

using namespace tarn;
using namespace tarn::nfs;

TEST_CASE("a server that is killed while it notes a move loses that one only") {
  platform::TempFolder folder;
  const std::string file = folder.Host("moves");
  size_t first_size = 0;
  std::string text;
  {
    MovedFolders moved;
    moved.Start(file);
    moved.NoteFile(1, "/first");
    first_size = std::filesystem::file_size(file);
    moved.NoteFile(2, "/second/folder");
    std::ifstream in(file, std::ios::binary);
    text.assign(std::istreambuf_iterator<char>(in), {});
  }
  for (size_t size = first_size; size < text.size(); ++size) {
    CAPTURE(size);
    std::ofstream(file, std::ios::binary) << text.substr(0, size);
    for (bool is_noted : {false, true}) {
      MovedFolders moved;
      moved.Start(file);
      CHECK(moved.FoldersOf(1) == std::vector<std::string>{"/first"});
      CHECK(moved.FoldersOf(3).size() == is_noted);
      moved.NoteFile(3, "/third");
    }
  }
}

TEST_CASE("a folder's name is known that has left it after it was renamed itself") {
  MovedFolders moved;
  moved.Note("/customer", "/old");
  moved.Note("/old/letters", "/archive");
  CHECK(moved.FindName("/customer", SumOfName("letters")) == "letters");
  CHECK(moved.PlacesSince("/customer/letters/first").back() == "/archive/first");
  moved.Note("/old", "/archive/customer");  // and the place that it has left goes on
  CHECK(moved.FindName("/customer", SumOfName("letters")) == "letters");
}
