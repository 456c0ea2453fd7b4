// The library's own TLS, from 1.0 to 1.3, for one connection.
//
//   TlsEngine engine(owner, TlsEngine::kClient);         // the owner moves the bytes, see owner.h
//   engine.settings.server_name = "example.org";
//   if (int error = engine.Start()) …                    // close: the connection has failed
//   … engine.ReceiveData(what came) …                    // the same
//   … engine.Send(data, &sent) …                         // once owner.OnTlsHandshakeDone has been called
//
// It has no socket, no thread and no clock, and is done with its connection: the next one has an engine of its own, which
// may take the session along. The first error is final. From then on every function answers its code, nothing is sent
// and nothing delivered, and all secrets are gone once the outermost call has returned.
//
// The engine stands on three folders, and the handshake on the engine, whose open members it shares:
//
//   base/       numbers, names, suites, settings
//   record/     protects the records of one direction
//   keys/       secrets and signatures
//   handshake/  messages: functions that take the engine and answer 0 or what Fail answered; handshake.h is their door
//
// engine_records.cpp cuts records and asks gate.h about each, engine_keys.cpp says which keys are used from when on.
#pragma once

#include "netlib/tls/base/errors.h"
#include "netlib/tls/base/settings.h"
#include "netlib/tls/gate.h"
#include "netlib/tls/handshake_notes.h"
#include "netlib/tls/keys/connection_state.h"
#include "netlib/tls/offer.h"
#include "netlib/tls/owner.h"
#include "netlib/tls/session.h"

namespace tarn::tls {

// What a handshake has come to, for SSLNegotiated… and its status text.
struct TlsNegotiated : NegotiatedSecurity {
  std::string alpn;
};

inline constexpr char kTlsPeerLeftText[] = "Remote host disconnected during SSL negotiation.";
inline constexpr size_t kTlsMostOutput =
    1 << 20;  // that a peer can have waiting who asks and doesn't read the answers

class TlsEngine {
 public:
  enum Role { kServer = 0, kClient = 1 };

  // The owner must outlive the engine.
  TlsEngine(TlsOwner& owner, Role role);
  ~TlsEngine();
  TlsEngine(const TlsEngine&) = delete;
  TlsEngine& operator=(const TlsEngine&) = delete;

  // ---- For the owner. Functions that return an int return 0 or the code with which the connection has failed: it is to be
  // closed at once then, whatever output waits.

  TlsSettings settings;  // before Start

  // What a client resumes, and what it may resume the next time; a server's sessions lie in a cache that its connections
  // share. Both may be null, or empty.
  TlsSessionEntry session;
  std::shared_ptr<SessionCache> session_cache;

  [[nodiscard]] int Start();
  [[nodiscard]] int ReceiveData(ByteView bytes);

  // Takes application data. `sent` bytes of them are on their way, or will be; SocketError::kWouldBlock when those are not
  // all, and during a renegotiation; kNotConnected before the first handshake has ended and after either side closed.
  [[nodiscard]] int Send(ByteView data, size_t* sent);

  // Sends what the connection didn't take before. To be called whenever it can take more, in every state.
  [[nodiscard]] int Flush();
  bool HasOutput() const { return !output_.IsEmpty(); }

  // Says that nothing follows; once, however often it is called. For whoever is about to close the connection.
  [[nodiscard]] int SendCloseNotify();

  // Ends TLS, not the connection: after this function, and once HasOutput is false, the owner sends plain text by itself.
  // What comes is still opened until the peer's close_notify, and passed on as it is behind that.
  [[nodiscard]] int StopTls();

  // The owner has no more use for the connection: nothing is sent, delivered or reported any more.
  void Abandon();

  bool IsEstablished() const { return phase_ == kEstablished && end_code_ == 0; }
  // The peer has said that nothing follows. Once HasOutput is false, the connection is to be closed.
  bool IsClosedByPeer() const { return is_closed_by_peer_; }

  // ---- For the handshake and the record layer.

  const bool is_client;

  TlsConnectionState current;  // protects records now; what was negotiated last
  TlsConnectionState pending;  // the running handshake's
  TlsProgress progress;        // what it has brought so far
  TlsOffer offer;              // what its last ClientHello offered
  TlsHandshakeNotes notes;     // what else it has to remember

  // Whole messages of the running handshake, sent and received, in their order.
  String transcript;
  String half_message;                      // the beginning of one whose end hasn't come yet
  int record_version = TlsVersion::kTls10;  // on records without TLS 1.3's protection

  // Of the last handshake on this connection, by which the next one is tied to it (RFC 5746).
  String client_verify_data, server_verify_data;
  bool has_secure_renegotiation = false;
  bool is_renegotiating = false;

  // Bytes of records that a server still passes over, since a client may have sent early data that nobody can open.
  size_t early_data_to_skip = 0;

  // With TLS 1.3 a key is replaced before AES-GCM has protected too much with it (RFC 8446, 5.5).
  uint64_t most_records_with_key = 1 << 24;
  // The answer to a KeyUpdate waits to leave; it answers those that come meanwhile, too.
  bool has_key_update_waiting = false;

  TlsNegotiated negotiated;

  // The connection's one way to fail, for whatever the peer did wrong. Sends the alert, unless it is kNone, reports code and
  // text, and answers the code, which the caller returns. Without a text it is "Sent fatal alert: …". A handler that
  // returns a code without having called this fails with kInternalError.
  int Fail(int alert, int code = TlsResult::kHandshakeFailed, std::string_view text = {});
  int FailUnexpectedMessage(std::string_view name);
  // The code with which the connection has failed, or was given up; 0 while it lives. Nobody has to ask: what an ended
  // engine still does leads nowhere.
  int EndCode() const { return end_code_; }

  void FireSSLStatus(std::string_view text);
  void FireError(int code, std::string_view text);  // a warning
  TlsOwner& Owner() { return owner_; }
  int64_t Now() const { return owner_.Now(); }

  // Adds a whole message to the transcript and sends it, in as many records as it needs. Everything leaves in one write
  // when the outermost call returns.
  [[nodiscard]] int SendHandshakeMessage(int message_type, ByteView body);
  // The same without the transcript: HelloRequest, and what follows a handshake.
  [[nodiscard]] int SendMessageOutsideTranscript(int message_type, ByteView body);
  void AddToTranscript(ByteView message);
  // Bytes of an older form, which has records of its own.
  [[nodiscard]] int SendWithoutRecord(ByteView bytes) { return output_.AppendBytes(bytes); }
  [[nodiscard]] int SendAlert(int level, int description);

  // Up to TLS 1.2. The master secret goes into the pending state, and with it the keys of both directions, which
  // ChangeCipherSpec then puts to use one by one.
  [[nodiscard]] int GenerateMasterSecret(ByteView pre_master_secret);
  [[nodiscard]] int DeriveKeyBlock();
  [[nodiscard]] int SendChangeCipherSpec();

  // TLS 1.3: one that changes nothing. Machines on the way that know only TLS 1.2 may wait for it (RFC 8446, D.4).
  [[nodiscard]] int SendIdleChangeCipherSpec();

  // TLS 1.3. After the ServerHello, from the key exchange and the pre-shared key, which is empty without one: both
  // directions then use the handshake's keys.
  [[nodiscard]] int DeriveHandshakeSecrets(ByteView pre_shared_key, ByteView shared_secret);
  // After the server's Finished. Each direction takes them when InstallTls13Keys says so: a server writes with them at once,
  // and reads with them once the client's Finished has come.
  [[nodiscard]] int DeriveApplicationSecrets();
  enum Direction { kRead, kWrite };
  [[nodiscard]] int InstallTls13Keys(Direction direction);
  [[nodiscard]] int UpdateTls13Keys(Direction direction);  // after a KeyUpdate
  // After the client's Finished.
  [[nodiscard]] int DeriveResumptionSecret();

  // After the last Finished: the pending state is the current one, the transcript goes, and data may be sent. The first
  // time the owner is told that the connection is up.
  void CompleteHandshake();
  // Puts a session where the next connection finds it. It goes again when this one fails.
  void KeepSession(TlsSessionEntry entry);

 private:
  enum Phase { kIdle, kNegotiating, kEstablished };

  template <typename Step>
  int Run(Step step);

  int ProcessInput(ByteView bytes);
  int ClassifyInput(ByteView input, size_t* length);
  int DispatchRecord(ByteView record);
  int HandleRecord(int type, ByteView content);
  bool IsProtected(int outer_type) const;
  bool SkipsEarlyData(size_t length);
  int OnChangeCipherSpec();
  int OnAlert(ByteView content);
  int OnCloseNotify();
  void OnRenegotiationDeclined();

  int WriteRecord(int type, ByteView content);
  int WriteMessage(int message_type, ByteView body, bool is_in_transcript);
  int WriteData(ByteView data, size_t* sent);
  int SendRaw();

  void LogKey(const char* label, ByteView secret);
  int UseTrafficSecret(Direction direction, const TlsConnectionState& state, const TlsSecretPair& secrets);
  bool IsTls13() const { return progress.is_tls13 || current.IsTls13(); }
  void ForgetSession();
  void ForgetKeyExchange();
  void Wipe();

  TlsOwner& owner_;
  Phase phase_ = kIdle;
  int calls_ = 0;  // of the owner's that run now, one inside the other
  int end_code_ = 0;

  bool is_silent_ = false;  // the owner gave the connection up

  bool is_receiving_ = false;
  bool is_sending_ = false;
  bool has_received_nothing_ = true;
  String input_;        // what came and isn't a whole record yet
  String later_input_;  // what came while a record was handled
  String opened_;       // the record that is being handled
  String output_;       // what the owner didn't take yet

  int warnings_ = 0;  // in a row
  bool had_protected_record_ = false;
  bool sends_alerts_ = true;
  bool is_closed_by_us_ = false;
  bool has_written_last_ = false;
  bool is_closed_by_peer_ = false;
  bool passes_plain_text_ = false;  // behind the peer's close_notify, for an owner that stopped TLS
  bool has_begun_session_ = false;
};

}  // namespace tarn::tls
