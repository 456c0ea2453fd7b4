// What may come when. The steps stand here as data of their own: the engine's table is not asked.
#include <set>

#include "netlib/tls/base/names.h"
#include "netlib/tls/handshake/messages.h"
#include "script.h"

using namespace tarn;
using namespace tarn::tls;

namespace {

constexpr TlsEngine::Role kClient = TlsEngine::kClient, kServer = TlsEngine::kServer;
constexpr uint32_t kOld = TlsProtocolMask::kTls12, kNew = TlsProtocolMask::kTls13;

enum Extra { kNothing, kAsksClient, kResumes, kRetries };

// For each message that an honest peer sends, and once behind them all, what may come in its place: numbers of messages,
// "c" for a ChangeCipherSpec, "d" for data. Also what is only passed over.
struct Flow {
  const char* what;
  // The side under test; the scripted peer plays the other one.
  TlsEngine::Role victim;
  uint32_t protocols;
  const char* suite;
  const char* key;
  Extra extra;
  // Spaces part the steps and commas the codes within one. "1 c 20 1,d" has three messages of an
  // honest peer and a fourth step for what may follow the finished handshake.
  const char* steps;
};
// The rows differ where the rules do. A client before TLS 1.3 has "0" at every step, since a
// HelloRequest is passed over even in mid-handshake. Where a certificate is wanted, "0,13,14" is
// followed by "0,14": one CertificateRequest may come, not two. After a retry "0,2,6,c" becomes
// "2,c", so a second retry is refused.
constexpr Flow kFlows[] = {
    {"ECDHE", kClient, kOld, "*", "ECDSA_P256", kNothing, "0,2,6,c 0,11 0,12 0,13,14 0,4,c 0,20 0,d"},
    {"ECDHE, TLS 1.0", kClient, TlsProtocolMask::kTls10, "*", "ECDSA_P256", kNothing,
     "0,2,6,c 0,11 0,12 0,13,14 0,4,c 0,20 0,d"},
    {"certificate wanted", kClient, kOld, "*", "RSA", kAsksClient,
     "0,2,6,c 0,11 0,12 0,13,14 0,14 0,4,c 0,20 0,d"},
    {"RSA", kClient, kOld, "TLS_RSA_WITH_AES_128_GCM_SHA256", "RSA", kNothing,
     "0,2,c 0,11 0,12,13,14 0,4,c 0,20 0,d"},
    {"static ECDH", kClient, kOld, "TLS_ECDH_ECDSA_WITH_AES_128_GCM_SHA256", "ECDSA_P256", kNothing,
     "0,2,c 0,11 0,13,14 0,4,c 0,20 0,d"},
    {"anonymous", kClient, kOld, "TLS_ECDH_ANON_WITH_AES_128_CBC_SHA", "RSA", kNothing,
     "0,2,c 0,12 0,14 0,4,c 0,20 0,d"},
    {"session", kClient, kOld, "*", "ECDSA_P256", kResumes, "0,2,6,c 0,4,c 0,20 0,d"},
    {"TLS 1.3", kClient, kNew, "*", "ECDSA_P256", kNothing, "0,2,6,c 8 11,13 15 20 4,24,d"},
    {"TLS 1.3, certificate wanted", kClient, kNew, "*", "ECDSA_P256", kAsksClient,
     "0,2,6,c 8 11,13 11 15 20 4,24,d"},
    {"TLS 1.3, ticket", kClient, kNew, "*", "ECDSA_P256", kResumes, "0,2,6,c 8 20 4,24,d"},
    {"TLS 1.3, retry", kClient, kNew, "*", "ECDSA_P256", kRetries, "0,2,6,c 2,c 8 11,13 15 20 4,24,d"},

    {"ECDHE", kServer, kOld, "*", "ECDSA_P256", kNothing, "1 16 c 20 1,d"},
    {"ECDHE, TLS 1.0", kServer, TlsProtocolMask::kTls10, "*", "ECDSA_P256", kNothing, "1 16 c 20 1,d"},
    {"certificate wanted", kServer, kOld, "*", "RSA", kAsksClient, "1 11 16 15 c 20 1,d"},
    {"session", kServer, kOld, "*", "ECDSA_P256", kResumes, "1 c 20 1,d"},
    {"TLS 1.3", kServer, kNew, "*", "ECDSA_P256", kNothing, "1 20 24,d"},
    {"TLS 1.3, certificate wanted", kServer, kNew, "*", "ECDSA_P256", kAsksClient, "1 11 15 20 24,d"},
    {"TLS 1.3, ticket", kServer, kNew, "*", "ECDSA_P256", kResumes, "1 20 24,d"},
    {"TLS 1.3, retry", kServer, kNew, "*", "ECDSA_P256", kRetries, "1 1,c 20 24,d"},
};

// Every message that the tests try at each step. The codes match those in the flows.
constexpr struct {
  const char* code;
  // Also what the victim's error text has to say when the message comes out of turn. Numbers that
  // stand for no known message appear there as plain digits.
  const char* name;
} kMessages[] = {{"0", "HelloRequest"},        {"1", "ClientHello"},
                 {"2", "ServerHello"},         {"3", "3"},
                 {"4", "NewSessionTicket"},    {"5", "5"},
                 {"6", "HelloRetryRequest"},   {"8", "EncryptedExtensions"},
                 {"11", "Certificate"},        {"12", "ServerKeyExchange"},
                 {"13", "CertificateRequest"}, {"14", "ServerHelloDone"},
                 {"15", "CertificateVerify"},  {"16", "ClientKeyExchange"},
                 {"20", "Finished"},           {"22", "22"},
                 {"24", "KeyUpdate"},          {"254", "254"},
                 {"c", "ChangeCipherSpec"},    {"d", "ApplicationData"}};

// Makes one set per step: "0,2 c" becomes {0, 2} and {c}.
std::vector<std::set<std::string>> StepsOf(const char* text) {
  std::vector<std::set<std::string>> steps;
  for (std::string_view step : TlsListItems(text, ' ')) {
    auto& codes = steps.emplace_back();
    for (std::string_view code : TlsListItems(step, ',')) codes.emplace(code);
  }
  return steps;
}

// Both sides of a first connection, whose session the next ones take up.
const Hostile& FirstConnection(const Flow& flow) {
  // Made once for each side and version and kept for later tests, since every step of a flow needs
  // it again. Suite and key aren't part of the map's key: the flows that resume all have "*" and
  // ECDSA_P256.
  static std::map<std::pair<int, uint32_t>, std::unique_ptr<Hostile>> made;
  auto& first = made[{flow.victim, flow.protocols}];
  if (first == nullptr) {
    first = std::make_unique<Hostile>(flow.victim);
    first->Server().engine.settings.enabled_protocols = flow.protocols;
    first->Server().engine.session_cache = std::make_shared<SessionCache>();
    first->Run();
    // A ticket for TLS 1.3 therefore comes from an ordinary pair. Its terms are worked out anew
    // from this client's settings, so that they don't stay those of the other pair.
    if (flow.protocols == kNew) {  // the script keeps no tickets
      Pair pair;
      pair.Connect();
      first->Client().engine.session = pair.client.engine.session;
      first->Client().engine.session.terms = TlsTermsOf(first->Client().engine.settings);
    }
    // A first connection that failed would leave nothing to resume, and later failures would point
    // at the wrong place.
    REQUIRE(first->victim.times_done == 1);
  }
  return *first;
}

// Has to run before the script does. The flow's settings are written after TakeOver, so they hold
// whatever that brought along.
void Prepare(const Flow& flow, Hostile& script) {
  TlsSettings &client = script.Client().engine.settings, &server = script.Server().engine.settings;
  if (flow.extra == kResumes) {
    const Hostile& first = FirstConnection(flow);
    TakeOver(script.victim.engine, first.victim.engine);
    TakeOver(script.peer.engine, first.peer.engine);
  }
  client.enabled_cipher_suites = server.enabled_cipher_suites = flow.suite;
  server.enabled_protocols = flow.protocols;
  server.own_certificate = client.own_certificate = Identity(flow.key);
  server.authenticate_clients = flow.extra == kAsksClient;
  if (flow.extra == kRetries) server.tls13_supported_groups = "ecdhe_secp256r1";
}

}  // namespace

TEST_CASE("a scripted peer that behaves gets through") {
  for (const Flow& flow : kFlows) {
    CAPTURE(flow.what);
    Hostile script(flow.victim);
    Prepare(flow, script);
    script.Run();
    CAPTURE(script.victim.error_text);
    CAPTURE(script.peer.error_text);
    CHECK(script.victim.times_done == 1);
    // The position ends on the step behind the last message, counted from zero. For "1 c 20 1,d"
    // that is 3, and there are 4 steps. This ties the table to what an honest peer really sends.
    CHECK(script.position + 1 == StepsOf(flow.steps).size());
  }
}

TEST_CASE("whatever comes out of order ends the connection, and nothing that follows changes that") {
  for (const Flow& flow : kFlows) {
    const auto steps = StepsOf(flow.steps);
    for (size_t step = 0; step < steps.size(); ++step)
      for (const auto& message : kMessages) {
        const std::string code = message.code;
        // What may come here is no error, so just the codes missing from the step are tried.
        if (steps[step].contains(code)) continue;
        const std::string what = std::string(flow.what) + (flow.victim == kClient ? ", client" : ", server") +
                                 ", step " + std::to_string(step) + ": " + message.name;
        Hostile script(flow.victim);
        Prepare(flow, script);
        // Called for each position, and once behind the last message with no item. An empty string
        // leaves the script's own course alone; anything else is sent at that step.
        script.act = [&](size_t position, ScriptItem* item) -> std::string {
          if (position != step) return "";
          // The wrong message is protected just like the one whose place it takes. Otherwise the
          // victim would stumble over the record and not over the order. Behind the last message
          // the keys are in use, so a missing item means protected.
          const bool is_protected = item == nullptr || item->is_protected;
          if (code == "c") return script.peer.Write(TlsContentType::kChangeCipherSpec, "\1", is_protected);
          if (code == "d") return script.peer.Write(TlsContentType::kApplicationData, "data", is_protected);
          // The body is empty, so the message has to be refused by its type before anything tries
          // to parse it.
          return script.peer.Write(TlsContentType::kHandshake, MessageOf(std::stoi(code), ""), is_protected);
        };
        script.Run();
        CHECK_MESSAGE(script.victim.error == 276, what);
        CHECK_MESSAGE(script.victim.error_text == message.name, what);
        CHECK_MESSAGE(script.victim.received.empty(), what);
        // At the last step the handshake was already complete, so the connection had been reported
        // once. At earlier steps it must not be reported at all.
        CHECK_MESSAGE(script.victim.times_done == (step + 1 == steps.size()), what);
        // The peer has to be able to read the alert, so this also checks that it was sent under
        // the right keys.
        CHECK_MESSAGE(script.peer.error_text == "Received fatal alert: UNEXPECTED_MESSAGE", what);
      }
  }
}

TEST_CASE("once TLS 1.3 has keys, plain records change nothing or end the connection") {
  constexpr struct {
    const char* what;
    int record;
    // The handshake record is a Finished, type 0x14, with a length of zero; it has zero bytes in
    // it, so its size is given. The alert is a fatal one, number 0x28, which is HANDSHAKE_FAILURE.
    std::string_view content;
  } kRecords[] = {{"ChangeCipherSpec", TlsContentType::kChangeCipherSpec, "\1"},
                  {"Handshake", TlsContentType::kHandshake, std::string_view("\x14\0\0\0", 4)},
                  {"Alert", TlsContentType::kAlert, "\2\x28"}};
  for (const Flow& flow : kFlows) {
    if (flow.protocols != kNew) continue;
    const size_t last = StepsOf(flow.steps).size() - 1;
    // Step 0 comes before there are keys, and after a retry step 1 does too, so the loop begins
    // behind them.
    for (size_t step = flow.extra == kRetries ? 2 : 1; step <= last; ++step)
      for (const auto& record : kRecords) {
        Hostile script(flow.victim);
        Prepare(flow, script);
        script.act = [&](size_t position, ScriptItem*) {
          // The last argument asks for a plain record, whatever keys the peer already has.
          return position == step ? script.peer.Write(record.record, record.content, false) : "";
        };
        script.Run();
        CAPTURE(flow.what);
        CAPTURE(flow.victim);
        CAPTURE(step);
        CAPTURE(record.what);
        const bool is_first = step == (flow.extra == kRetries ? 2 : 1);
        // Until the handshake is complete a plain ChangeCipherSpec is passed over and the
        // connection comes about as usual. Behind it the same record is an error.
        if (record.record == TlsContentType::kChangeCipherSpec && step < last) {
          CHECK(script.victim.error == 0);
          CHECK(script.victim.times_done == 1);
        } else if (record.record == TlsContentType::kAlert && flow.victim == kServer && is_first) {
          CHECK(script.victim.error_text ==
                "Received fatal alert: HANDSHAKE_FAILURE");  // of a client without keys
        } else {
          CHECK(script.victim.error_text == record.what);
          CHECK(script.victim.times_done == (step == last));
        }
      }
  }
}
