// A peer that can be told to misbehave. An honest engine makes up its messages; they are written anew, record by record, by
// the engine's own record writer and keys, with others in front of them or with changed contents.
#pragma once

#include <functional>

#include "netlib/tls/keys/key_schedule.h"
#include "netlib/tls/keys/prf.h"
#include "netlib/tls/record/direction.h"
#include "pair.h"

namespace tarn::tls {

struct ScriptItem {
  int record;           // TlsContentType
  std::string content;  // with a handshake message's header
  bool is_protected;

  int Message() const { return record == TlsContentType::kHandshake ? static_cast<uint8_t>(content[0]) : -1; }
};

inline std::string MessageOf(int type, std::string_view body) {
  std::string message(4, '\0');
  message[0] = static_cast<char>(type);
  for (int i = 0; i < 3; ++i) message[static_cast<size_t>(3 - i)] = static_cast<char>(body.size() >> (8 * i));
  return message.append(body);
}

class Scripted : public Side {
 public:
  explicit Scripted(TlsEngine::Role role) : Side(role) { engine.settings.log_packets = true; }

  std::vector<ScriptItem> items;  // what the engine wanted to send

  void OnTlsStatus(const char* text) override {
    Side::OnTlsStatus(text);
    const std::string_view line = text;
    if (!line.starts_with("[TLS] Outgoing ") || error != 0) return;
    const bool is_protected = engine.current.write.IsActive();
    if (line.find("Handshake Protocol") != line.npos) {
      if (engine.transcript.IsEmpty()) return;  // a ticket
      items.push_back({TlsContentType::kHandshake, LastMessage(), is_protected});
      if (items.back().Message() == TlsMessageType::kFinished) NoteKeys();
    } else if (line.find("ChangeCipherSpec") != line.npos) {
      items.push_back({TlsContentType::kChangeCipherSpec, "\1", is_protected});
    }
  }

  // One record as this side would send it now. Its first protected one takes the handshake's keys.
  std::string Write(int record, std::string_view content, bool is_protected) {
    String wire;
    if (is_protected && !has_keys_) UseKeys(handshake_keys_);
    const int failure = is_protected
                            ? writer_.Protect(record, BytesOf(content), wire)
                            : TlsWritePlainRecord(record, TlsVersion::kTls12, BytesOf(content), wire);
    REQUIRE(failure == 0);
    return std::string(wire.View());
  }

  // TLS 1.3: behind the Finished.
  void UseApplicationKeys() {
    const TlsConnectionState& state = engine.current.IsTls13() ? engine.current : engine.pending;
    const TlsSecretPair& secrets = state.application_traffic;
    TlsRecordKeys keys;
    REQUIRE(TlsTrafficKeys(*state.suite, engine.is_client ? secrets.client : secrets.server, &keys) == 0);
    UseKeys(keys);
  }

 private:
  std::string LastMessage() const {
    const std::string_view all = engine.transcript.View();
    size_t start = 0, next = 0;
    while (next < all.size()) {
      start = next;
      next += 4 + (static_cast<uint8_t>(all[next + 1]) << 16 | static_cast<uint8_t>(all[next + 2]) << 8 |
                   static_cast<uint8_t>(all[next + 3]));
    }
    return std::string(all.substr(start));
  }

  void NoteKeys() {
    const TlsConnectionState& state = engine.pending;
    suite_ = state.suite, version_ = state.version;
    TlsRecordKeys client, server;
    if (state.IsTls13()) {
      REQUIRE(TlsTrafficKeys(*suite_, state.handshake_traffic.client, &client) == 0);
      REQUIRE(TlsTrafficKeys(*suite_, state.handshake_traffic.server, &server) == 0);
    } else {
      REQUIRE(TlsDeriveKeyBlock(state, &client, &server) == 0);
    }
    handshake_keys_ = engine.is_client ? client : server;
  }
  void UseKeys(const TlsRecordKeys& keys) {
    REQUIRE(writer_.SetKeys(*suite_, version_, keys, TlsDirectionState::kProtect) == 0);
    has_keys_ = true;
  }

  const TlsCipherSuite* suite_ = nullptr;
  int version_ = 0;
  TlsRecordKeys handshake_keys_;
  TlsDirectionState writer_;
  bool has_keys_ = false;
};

// A victim and its peer, in either role.
struct Hostile {
  Side victim;
  Scripted peer;
  size_t position = 0;  // of the next item

  // Runs before each item and once behind the last; what it returns goes first. It may change the item, which is null at
  // the end.
  std::function<std::string(size_t position, ScriptItem* item)> act = [](size_t, ScriptItem*) { return ""; };

  explicit Hostile(TlsEngine::Role victim_role)
      : victim(victim_role),
        peer(victim_role == TlsEngine::kClient ? TlsEngine::kServer : TlsEngine::kClient) {
    for (Side* side : {&victim, static_cast<Side*>(&peer)}) {
      TlsSettings& settings = side->engine.settings;
      settings.ca_certificates = IssuerText();
      settings.own_certificate = Identity("ECDSA_P256");
      settings.server_name = kHost;
      settings.tls13_key_share_groups = "ecdhe_x25519";
    }
  }

  Side& Client() { return victim.engine.is_client ? victim : peer; }
  Side& Server() { return victim.engine.is_client ? peer : victim; }

  void Run() {
    (void)Server().engine.Start();
    (void)Client().engine.Start();
    bool has_more = true;
    while (has_more) {
      has_more = false;
      for (; position < peer.items.size(); ++position) {
        ScriptItem item = peer.items[position];
        const std::string first = act(position, &item);
        if (!first.empty()) (void)victim.Receive(first);
        (void)victim.Receive(peer.Write(item.record, item.content, item.is_protected));
        has_more = true;
      }
      peer.sent.clear();
      if (!victim.sent.empty()) has_more = true;
      (void)peer.Receive(std::exchange(victim.sent, {}));
    }
    if (peer.engine.IsEstablished() && peer.engine.current.IsTls13()) peer.UseApplicationKeys();
    const std::string last = act(position, nullptr);
    if (!last.empty()) (void)victim.Receive(last);
    (void)peer.Receive(std::exchange(victim.sent, {}));
  }
};

}  // namespace tarn::tls
