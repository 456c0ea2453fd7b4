// A drive on a remote fetches small files before programs ask for them.
#include "remote_drive/read_ahead.h"

#include <doctest/doctest.h>

#include <chrono>
#include <filesystem>
#include <fstream>
#include <string>
#include <thread>

#include "platform/files/temp_folder.h"

TEST_CASE("files are there before a shell comes to them, whether capitals count in its order or not") {
  const std::string rows[][3] = {{"x10", "X11", "x12"}, {"X57", "X59", "x00"}};
  tarn::platform::TempFolder place, folder;
  std::filesystem::create_directory(place.Host("names"));
  for (int i = 0; i < 60; ++i) {
    const int number = i * 37 % 60;  // listed in another order
    const std::string name = (number % 2 ? "X" : "x") + std::to_string(100 + number).substr(1);
    for (const std::string& side : {folder.Host(name), place.Host("names/" + name)})
      std::ofstream(side) << name;
  }
  Remote remote(folder.Host().c_str(), place.Host(), false, 0);
  remote.Find();
  const Beneath names(place.Host("names").c_str());
  NameGate gate;
  for (const auto& row : rows) {
    CAPTURE(row[2]);
    ReadAhead ahead(remote, names, gate, [](const std::string&) { return false; });
    const auto read = [&](const std::string& name) {
      char bytes[4] = {};
      int64_t count = 0;
      Version version;
      bool may_go_on = false;
      const int error = ahead.Read("/" + name, 0, bytes, sizeof bytes, &count, &version, &may_go_on);
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
      return error == 0 && bytes == name;
    };
    bool is_there = false;
    for (int i = 0; i < 1000 && !is_there; ++i) {
      REQUIRE((read(row[0]) && read(row[1])));
      std::ofstream(folder.Host(".offline"));
      is_there = read(row[2]);
      std::filesystem::remove(folder.Host(".offline"));
    }
    CHECK(is_there);
  }
}
