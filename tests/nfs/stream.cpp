// Calls as the network delivers them, and what is no call at all.
#include <doctest/doctest.h>

#include <random>

#include "nfs/client.h"
#include "platform/system/random.h"

using namespace tarn;
using namespace tarn::nfs;

namespace {

// A server whose tree is one folder with a 9-byte file, plus a client on its service. The client
// is a member of the derived struct, so the base and its service are built before it and destroyed
// after it.
struct Server : TestServer {
  Server()
      : TestServer(
            {{"/dir", {TestApplication::kFolder}}, {"/dir/file", {TestApplication::kFile, "some text"}}}) {}
  Client client{service};
};

// Five calls back to back in one byte string. The last one creates "new" and writes "12345" to it,
// which Answers looks for afterwards.
std::string Session() {
  return MakeCall({PutRoot(), Lookup("dir"), GetAttr({FATTR4_TYPE, FATTR4_SIZE}), GetFh()}) +
         MakeCall({PutRoot(), Lookup("no"), GetFh()}, 2) + MakeCall({}, 3) + MakeCall({PutRoot()}, 4, 1) +
         MakeCall({PutRoot(), Lookup("dir"), Create("new", UNCHECKED4, Attributes({Mode(0644)})),
                   Write(0, "12345"), Read(0, 10)},
                  5);
}

// The same bytes in fragments of the given size.
std::string Fragmented(const std::string& calls, size_t size) {
  std::string out;
  for (size_t at = 0; at < calls.size();) {
    // Each record opens with a 4-byte big-endian mark: the low 31 bits give the length behind it
    // and the top bit says that the fragment is the last.
    const size_t length = LoadBig<uint32_t>(&calls[at]) & 0x7FFFFFFF;
    for (size_t done = 0; done < length; done += size) {
      const size_t part = std::min(size, length - done);
      char mark[4];
      // Only the piece that reaches the end of its record gets the top bit. A record of 100 bytes
      // cut by 40 becomes fragments of 40, 40 and 20, and the bit stands on the 20.
      StoreBig(mark, static_cast<uint32_t>(part | (done + part == length ? 0x80000000 : 0)));
      out.append(mark, 4).append(calls, at + 4 + done, part);
    }
    at += 4 + length;
  }
  return out;
}

std::string Answers(const std::string& bytes, size_t first_piece, size_t others) {
  // A fresh server for each run, so that files made by an earlier run can't change the answers.
  Server server;
  // The step adds the old size before it switches to the other one. With a cut at 7 the pieces are
  // bytes 0 to 6 and then the rest, where the minimum keeps the last piece inside the string.
  for (size_t at = 0, size = first_piece; at < bytes.size(); at += size, size = others)
    CHECK(server.client.session.Receive(BytesOf(bytes).subspan(at, std::min(size, bytes.size() - at))));
  // Equal answers alone could also be equal failures; this shows that the create and the write
  // took place.
  CHECK(server.application.files["/dir/new"].data == "12345");
  return server.client.received;
}

// One reply: its accept or reject status stands behind the verifier or the reply's status.
uint32_t AnswerTo(const std::string& call, size_t status_at) {
  Server server;
  CHECK(server.client.session.Receive(BytesOf(call)));
  const std::string& reply = server.client.received;
  REQUIRE(reply.size() >= status_at + 4);
  // The mark must cover all that was received, so a second reply or a torn one fails here.
  CHECK((LoadBig<uint32_t>(reply.data()) & 0x7FFFFFFF) == reply.size() - 4);
  return LoadBig<uint32_t>(&reply[status_at]);
}

// The call is taken by value, so the caller's copy stays intact for the next alteration. Offsets
// count from the record mark, not from the header behind it.
std::string With(std::string call, size_t at, uint32_t value) {
  StoreBig(&call[at], value);
  return call;
}

}  // namespace

TEST_CASE("however a session is cut, its answers are the same") {
  const platform::ScriptedRandom none({});  // or each server would have other ids
  const std::string session = Session();
  const std::string whole = Answers(session, session.size(), 1);
  CHECK(whole.size() > 300);
  CHECK(Answers(session, 1, 1) == whole);
  // Tries each place for a single cut, also inside a mark and between two calls. FAIL ends the
  // case at the first cut that differs.
  for (size_t cut = 1; cut < session.size(); ++cut)
    if (Answers(session, cut, session.size()) != whole) FAIL("cut at ", cut);
  // Fragments of 1 byte give each byte its own mark. Delivery in pieces of 50 doesn't line up with
  // the fragments: at size 3 a full one takes 7 bytes, so the pieces end at shifting places within
  // it.
  for (size_t fragment : {1, 3, 40, 1000}) CHECK(Answers(Fragmented(session, fragment), 50, 50) == whole);
}

TEST_CASE("calls that can't be served are refused, and the next one is read from its start") {
  constexpr size_t kRpcVersion = 12, kProgram = 16, kVersion = 20, kProcedure = 24, kFlavor = 28;
  // Behind mark, id, message type and reply status, a refusal has its reason at 16. An accepted
  // reply first has a verifier of two words, flavor and length, which moves its status to 24.
  constexpr size_t kAccept = 24, kReject = 16;
  const std::string call = MakeCall({PutRoot()});
  CHECK(AnswerTo(With(call, kProgram, 200000), kAccept) == 0);
  CHECK(AnswerTo(With(call, kVersion, 3), kAccept) == 2);
  CHECK(AnswerTo(With(call, kProcedure, 2), kAccept) == 3);
  CHECK(AnswerTo(With(call, kRpcVersion, 3), kReject) == 0);
  CHECK(AnswerTo(With(call, kFlavor, 6), kReject) == 1);
  std::string shortened = call.substr(0, call.size() - 2);
  // The mark is rewritten to fit the shortened call, less its own 4 bytes. Otherwise the session
  // would still be waiting for the two missing bytes instead of answering that the arguments are
  // bad.
  CHECK(AnswerTo(With(shortened, 0, 0x80000000 | static_cast<uint32_t>(shortened.size() - 4)), kAccept) == 4);

  Server server;
  // The refused call and a good one arrive in one piece. Receive stays true, so a refusal doesn't
  // end the connection.
  for (const std::string& refused :
       {With(call, kVersion, 3), With(call, kRpcVersion, 9), shortened.substr(0, 0)})
    CHECK(server.client.session.Receive(BytesOf(refused + call)));
  CHECK(server.client.Run({PutRoot(), Lookup("dir")}) == Statuses{0, 0});
  // Read as a mark, "GET " is 0x47455420: a fragment of more than a billion bytes that isn't the
  // last.
  CHECK_FALSE(server.client.session.Receive(BytesOf("GET / HTTP/1.1\r\n\r\n")));
}

TEST_CASE("only the user whom the setting names is served") {
  const std::string call = MakeCall({PutRoot()});
  Server server;
  server.service.settings.client_auth_uid = "1000";
  auto status_for = [&](uint32_t uid) {
    XdrWriter sys;
    // The body of a Unix credential: stamp, empty machine name, user, group 5, then a count of 2
    // and the groups 10 and 20. Only those last two show up in gids below.
    for (uint32_t value : {0u, 0u, uid, 5u, 2u, 10u, 20u}) sys.PutUInt32(value);
    XdrWriter out;
    // Keeps the 28 bytes up to the credential, puts in a new one and goes on at 36, behind the old
    // flavor and length. This holds only while MakeCall writes an empty credential. The record
    // grows by 28 bytes, so the copied mark no longer fits until the call is finished.
    out.PutFixed(BytesOf(call).first(28));
    out.PutUInt32(1);
    out.PutOpaque({reinterpret_cast<const char*>(sys.Bytes().data()), sys.size()});
    out.PutFixed(BytesOf(call).subspan(36));
    FinishReply(out);
    server.client.received.clear();
    CHECK(server.client.session.Receive(out.Bytes()));
    return LoadBig<uint32_t>(&server.client.received[12]);
  };
  CHECK(status_for(1000) == 0);
  CHECK(server.client.session.Context().Credentials().gids == "10,20");
  // User 0 gets no exception from the setting.
  CHECK(status_for(0) == 1);
  server.client.received.clear();
  CHECK(server.client.session.Receive(BytesOf(call)));  // nobody in particular
  CHECK(LoadBig<uint32_t>(&server.client.received[12]) == 1);
}

TEST_CASE("a client that takes its answers slowly gets them all, and is not read meanwhile") {
  Server server;
  Client& client = server.client;
  const std::string call = MakeCall({PutRoot(), Lookup("dir"), GetFh()});
  // The client takes 10 bytes, less than one reply, so the first answer gets stuck halfway.
  client.room = 10;
  CHECK(client.session.Receive(BytesOf(call + call)));
  CHECK(client.session.Receive(BytesOf(call)));
  CHECK(client.session.IsSending());
  CHECK(server.application.TakeEvents().size() == 2);
  // A second client of the same service gets its answer while the first one is stuck.
  Client other(server.service, 2);
  CHECK(other.Run({PutRoot()}) == Statuses{0});
  while (client.session.IsSending()) {
    client.room = 10;
    CHECK(client.session.ReadyToSend());
  }
  CHECK(server.application.TakeEvents().size() == 2);
  // The three calls are identical, so each answer is a third of the bytes. The first equal to the
  // last means that nothing was lost or mixed in between.
  const size_t length = client.received.size() / 3;
  CHECK(client.received.substr(0, length) == client.received.substr(2 * length));
}

TEST_CASE("data that arrives inside an event is answered after it") {
  Server server;
  const std::string call = MakeCall({PutRoot(), Lookup("dir")});
  int depth = 0, deepest = 0, left = 2;
  // Each of the first two events feeds in another call, the third finds left at 0: three events in
  // all. Were a call served inside the hook, depth would reach 2.
  server.application.hook = [&](const std::string&) {
    deepest = std::max(deepest, ++depth);
    if (left-- > 0) CHECK(server.client.session.Receive(BytesOf(call)));
    --depth;
  };
  CHECK(server.client.session.Receive(BytesOf(call)));
  CHECK(deepest == 1);
  CHECK(server.application.events.size() == 3);
}

TEST_CASE("a traced connection tells each step") {
  Server server;
  Client client(server.service, 2, true);
  REQUIRE(client.Run({PutRoot(), Lookup("no")}) == Statuses{0, 2});
  // The 76 bytes are the mark of 4, a call header of 40 and 32 of arguments. The 8 consumed by the
  // last operation are the name's length and "no" padded to four bytes. The list also fixes the
  // order: the response is sent before the consumed arguments are reported.
  CHECK(server.application.log ==
        std::vector<std::string>{
            "feed data : 76", "Procedure id: 1", "before feedParameters", "onOperationsStart",
            "onProcedureCompStart", "start op = OP_PUTROOTFH", "end op = OP_PUTROOTFH", "onPutRootFH",
            "start op = OP_LOOKUP", "end op = OP_LOOKUP", "onLookUp", "onProcedureCompEnd result = 2",
            "onProcedureFinished id: 1", "begin sending response = 2832", "end sending response = 2832",
            "feedOpArgs consumed = 8", "after feedParameters, consumed = 32", "exit feed data : 76"});
}

TEST_CASE("altered calls do no harm, and the next client is served") {
  Server server;
  // A fixed seed, so a failing round comes back on the next run.
  std::mt19937 random(1);
  server.application.add_entry = [&](const std::string& name, int64_t cookie, const auto&) {
    int32_t result = 0;
    return server.client.session.Context().AddDirEntry({name, cookie}, &result) && result == 0;
  };
  REQUIRE(server.client.Run({PutRoot(), Lookup("dir"), GetFh()}) == Statuses{0, 0, 0});
  const std::string handle = server.client.Handle();
  const std::string calls[] = {
      Session(),
      MakeCall(
          {PutFh(handle), ReadDir(0, 5000, {1, 4, 19, 33}), Remove("file"), SaveFh(), Rename("new", "x")}),
      MakeCall(
          {PutRoot(), Lookup("dir"), Open("file"), Lock({}, true), Read(0, 100), SetClientId("me", "x")}),
      MakeCall({PutRoot(), MakeLink("l", "to"), ReadLink(), SetAttr(Attributes({Size(9), Mode(7)}))}),
  };
  for (int round = 0; round < 6000; ++round) {
    std::string call = calls[random() % std::size(calls)];
    // Overwrites one to four bytes, since i starts at 0 to 3 and the loop includes 0. The mark can
    // be hit as well.
    for (int i = random() % 4; i >= 0; --i) call[random() % call.size()] = static_cast<char>(random());
    Client client(server.service, 5);
    // The result is ignored: an altered call may be answered or may end the connection. That is
    // also why each round has its own client.
    client.session.Receive(BytesOf(call));
    // The rounds share one application. Without these limits on files and their data, whatever
    // altered creates and writes leave behind would pile up over 6000 rounds.
    if (server.application.files.size() > 50)
      server.application.files.erase(std::prev(server.application.files.end()));
    server.application.events.clear();
    for (auto& [path, file] : server.application.files)
      file.data.resize(std::min<size_t>(file.data.size(), 100));
  }
  // The rounds may have changed or removed the root, and the last check needs one.
  server.application.files["/"] = {TestApplication::kFolder};
  CHECK(Client(server.service, 6).Run({PutRoot(), GetFh()}) == Statuses{0, 0});
}
