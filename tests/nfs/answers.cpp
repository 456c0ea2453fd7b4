// Calls whose answers were lost with their connection, and which come again.
#include "nfs/state/answers.h"

#include <doctest/doctest.h>

#include <optional>
#include <random>
#include <string>
#include <utility>
#include <vector>

#include "nfs/client.h"

using namespace tarn;
using namespace tarn::nfs;

namespace {

// Plays calls against an in-memory server by two connections, of which the first can be dropped in
// the middle of a test. A test encodes a call once, sends it, then changes the clock, the files or
// the connections, and sends the same bytes again. Whether the repetition was answered from memory
// or done shows in the statuses, in the application's events and in what is left of "/a". Two
// tests need no server and use LateCalls and NfsAnswers directly.
struct Server : TestServer {
  Server() : TestServer({{"/a", {TestApplication::kFile, "text"}}, {"/b", {}}}) {}
  std::optional<Client> first{std::in_place, service, 1};
  Client second{service, 2};
};

}  // namespace

TEST_CASE("a call that comes again by another connection gets its first answer, and isn't done twice") {
  const fattr4 emptied = Attributes({Size(0)});
  for (const std::vector<Op>& last : std::vector<std::vector<Op>>{
           {Remove("a")},
           {SaveFh(), Rename("a", "b")},
           {MakeDir("new")},
           {Lookup("a"), SaveFh(), PutRoot(), Link("new")},
           {Create("new", GUARDED4), GetFh()},
           {Create("a", UNCHECKED4, emptied)},
           {Lookup("a"), SetAttr(emptied)},
           {Lookup("a"), Close({})},
           {Lookup("a"), Lock({}, true)},
           {Lookup("a"), Unlock({})},
           {Remove("no")},
       }) {
    CAPTURE(last.back().argop);
    Server server;
    std::vector<Op> ops = {PutRoot()};
    ops.insert(ops.end(), last.begin(), last.end());
    const std::string call = MakeCall(ops);
    // One status for each operation means that none before the last has failed; the last may fail,
    // as Remove("no") does, and its answer must come again just the same.
    REQUIRE(server.first->Call(call).size() == ops.size());
    const std::string answer = server.first->received;
    // Taking the events also empties the list, so the check at the end sees just what the
    // repetition causes.
    CHECK_FALSE(server.application.TakeEvents().empty());
    server.first.reset();
    server.second.Call(call);
    CHECK(server.second.received == answer);
    CHECK(server.application.TakeEvents().empty());
  }
}

TEST_CASE("a call that only looks like an earlier one is done") {
  Server server;
  REQUIRE(server.first->Run({Renew(kClientId)}) == Statuses{0});
  const std::string remove = MakeCall({PutRoot(), Remove("a")}), open = MakeCall({PutRoot(), Open("b")});
  REQUIRE(server.first->Call(open) == Statuses{0, 0});
  REQUIRE(server.first->Call(remove) == Statuses{0, 0});
  // With "/a" back, a remove that is done succeeds and takes it away again, while an answer from
  // memory leaves it there. doctest runs all from the top for each subcase, so their changes don't
  // add up.
  server.application.files["/a"] = {};
  Client* sender = &server.second;
  SUBCASE("a client that always sends the same number") {
    sender = &*server.first;
  }
  SUBCASE("another client, which began with the same number") {
    REQUIRE(server.second.Run({Renew(kOtherClient)}) == Statuses{0});
  }
  SUBCASE("a client that has started anew, by its second connection") {
    server.first.reset();
    Client(server.service, 3).Run({SetClientId(std::to_string(kClientId), "boot")});
  }
  SUBCASE("a machine that was set back in time, and does the same again") {
    REQUIRE(server.first->Run({PutRoot(), Open("b")}) == Statuses{0, 0});
    REQUIRE(server.first->Run({Close(server.first->Opened())}) == Statuses{0});
    server.first.reset();
  }
  // No open or close shows here that the client has gone on; a plain call after kMillisUntilCut
  // has to do.
  SUBCASE("one that was set back, and has opened nothing") {
    server.clock.Advance(NfsAnswers::kMillisUntilCut);
    REQUIRE(server.first->Run({PutRoot()}) == Statuses{0});
    server.first.reset();
  }
  SUBCASE("it is long ago") {
    server.clock.Advance(NfsAnswers::kMillis);
    server.service.ExpireClients();
  }
  SUBCASE("the client's opens have ended") {
    server.first.reset();
    server.clock.Advance(NfsState::kLeaseMillis);
    server.service.ExpireClients();
    // The remove still gets its first answer, so "/a" stays. The open, though its bytes are the
    // same, mustn't get its old success, as the state that it told of has ended.
    CHECK(server.second.Call(remove) == Statuses{0, 0});
    CHECK(server.application.files.contains("/a"));  // that wasn't the one
    CHECK(server.second.Call(open) == Statuses{0, 10022});
    // The checks below expect the remove to be done, the opposite of this case.
    return;
  }
  CHECK(sender->Call(remove) == Statuses{0, 0});
  CHECK_FALSE(server.application.files.contains("/a"));
}

TEST_CASE("a call that comes late, when its client has repeated it and gone on, isn't done again") {
  for (const Op& last : {Remove("a"), Write(0, std::string(0x5000, 'x'))}) {
    CAPTURE(last.argop);
    Server server;
    std::vector<Op> ops = {PutRoot(), last};
    // A write needs a file as the current one, so the lookup goes between PutRoot and it; Remove
    // works on the folder itself.
    if (last.argop == OP_WRITE) ops.insert(ops.begin() + 1, Lookup("a"));
    const std::string call = MakeCall(ops);
    REQUIRE(server.second.Call(call).back() == 0);
    REQUIRE(server.second.Run({PutRoot(), Open("b")}) == Statuses{0, 0});
    REQUIRE(server.second.Run({Close(server.second.Opened())}) == Statuses{0});
    // Another file has the name by now, so a remove or write done late would harm what the call
    // never meant.
    server.application.files["/a"] = {TestApplication::kFile, "somebody's"};
    server.first->Call(call);
    // The late call gets no answer, but the end of its connection.
    CHECK_FALSE(server.first->is_connected);
    CHECK(server.application.files["/a"].data == "somebody's");
  }
}

TEST_CASE("a late call is known also when its client has made 100,000 changes since") {
  LateCalls late_calls;
  std::mt19937_64 next;
  std::vector<uint64_t> first;
  // The generator has its default seed, so each run tests the same numbers. emplace_back returns
  // the stored number, which is noted at once.
  for (int i = 0; i < 100; ++i) late_calls.Note(first.emplace_back(next()), 2);
  for (int i = 0; i < 100'000; ++i) late_calls.Note(next(), 2);
  for (const uint64_t call : first) {
    // Noted for connection 2, a call is late when it comes by connection 1, but not by 2 itself.
    CHECK(late_calls.Has(call, 1));
    CHECK_FALSE(late_calls.Has(call, 2));
  }
}

TEST_CASE("who goes on while an answer is on its way over a slow line can ask for it again") {
  Server server;
  const std::string remove = MakeCall({PutRoot(), Remove("a")});
  REQUIRE(server.first->Call(remove) == Statuses{0, 0});
  server.application.files["/a"] = {};
  // The client sends on but hears nothing, so its next call mustn't count as a sign that the
  // answer has arrived, however long that took.
  server.first->hears = false;
  server.clock.Advance(NfsAnswers::kMillisUntilCut);
  REQUIRE(server.first->Run({PutRoot()}) == Statuses{0});
  server.first.reset();
  CHECK(server.second.Call(remove) == Statuses{0, 0});
  CHECK(server.application.files.contains("/a"));
}

TEST_CASE("a call that comes again while an event of it lets others run isn't done meanwhile") {
  Server server;
  const std::string call = MakeCall({PutRoot(), Lookup("b"), PutRoot(), Remove("a")});
  std::vector<int32_t> ended;
  bool is_first = true;
  server.service.end_connection = [&](int32_t connection) { ended.push_back(connection); };
  server.application.hook = [&](const std::string& event) {
    // The second connection sends the call while the first is still in its lookup. The flag is
    // cleared before the nested call, so a second "Lookup /b" can't start another one.
    if (event == "Lookup /b" && std::exchange(is_first, false)) CHECK(server.second.Call(call).empty());
  };
  CHECK(server.first->Call(call) == Statuses{0, 0, 0, 0});
  CHECK(ended == std::vector{2});
  // "/a" is gone, so doing the call again would fail at Remove; four zeros can only be the kept
  // answer.
  CHECK(Client(server.service, 3).Call(call) == Statuses{0, 0, 0, 0});
}

TEST_CASE("who sends many calls pushes out only his own answers") {
  platform::ManualClock clock;
  NfsAnswers answers;
  const std::string reply(0x4000, 'r');
  answers.Keep("of a lost connection", 1, nullptr, "", BytesOf(reply));
  // Together these are 2000 times 16 KiB, about 31 MiB, from one connection: its oldest go, its
  // newest stay, and connection 1 loses nothing.
  for (int i = 0; i < 2000; ++i) answers.Keep(std::to_string(i), 2, nullptr, "", BytesOf(reply));
  CHECK(answers.Find("of a lost connection") != nullptr);
  CHECK(answers.Find("1999") != nullptr);
  CHECK(answers.Find("0") == nullptr);
  const auto restless = std::make_shared<NfsClient>();
  // 1997 connections share one client here, so changing connections doesn't let it push out the
  // answer of another.
  for (uint32_t i = 3; i < 2000; ++i, clock.Advance(1))
    answers.Keep(std::to_string(i), i, restless, "", BytesOf(reply));
  CHECK(answers.Find("of a lost connection") != nullptr);
  for (uint32_t i = 3; i < 2000; ++i) answers.Keep(std::to_string(i), i, nullptr, "", BytesOf(reply));
  CHECK(answers.Find("1000") == nullptr);  // where there are too many clients, they go, too
}
