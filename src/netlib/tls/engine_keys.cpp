// When an engine's secrets are made, and which direction uses them from when on.
#include "netlib/tls/engine.h"
#include "netlib/tls/keys/key_log.h"
#include "netlib/tls/keys/key_schedule.h"
#include "netlib/tls/keys/prf.h"

namespace tarn::tls {

// The client random ties a logged secret to its connection. A failed write is dropped, so that
// logging can't end a handshake.
void TlsEngine::LogKey(const char* label, ByteView secret) {
  if (!settings.key_log_file.empty())
    (void)WriteKeyLogLine(settings.key_log_file.c_str(), label, pending.client_random, secret);
}

int TlsEngine::GenerateMasterSecret(ByteView pre_master_secret) {
  if (pending.has_extended_master_secret) FireSSLStatus("Use extended master secret");
  if (int error = TlsComputeMasterSecret(pending, pre_master_secret, transcript)) return error;
  FireSSLStatus("Master Secret Key generated");
  return 0;
}

// The keys go into `pending`, not `current`: a direction starts to use them when its
// ChangeCipherSpec is received or sent, which moves them over.
int TlsEngine::DeriveKeyBlock() {
  LogKey("CLIENT_RANDOM", pending.master_secret);
  TlsRecordKeys client, server;
  if (int error = TlsDeriveKeyBlock(pending, &client, &server)) return error;
  const TlsRecordKeys &own = is_client ? client : server, &peer = is_client ? server : client;
  if (int error = pending.write.SetKeys(*pending.suite, pending.version, own, TlsDirectionState::kProtect))
    return error;
  return pending.read.SetKeys(*pending.suite, pending.version, peer, TlsDirectionState::kOpen);
}

// Unlike those of the key block, these keys are put into `current` at once for both directions, as
// no ChangeCipherSpec switches keys in TLS 1.3. The transcript must already reach up to the
// ServerHello, since the secrets are bound to it.
int TlsEngine::DeriveHandshakeSecrets(ByteView pre_shared_key, ByteView shared_secret) {
  if (int error = TlsDeriveHandshakeSecrets(pending, pre_shared_key, shared_secret, transcript)) return error;
  LogKey("CLIENT_HANDSHAKE_TRAFFIC_SECRET", pending.handshake_traffic.client);
  LogKey("SERVER_HANDSHAKE_TRAFFIC_SECRET", pending.handshake_traffic.server);
  if (int error = UseTrafficSecret(kRead, pending, pending.handshake_traffic)) return error;
  return UseTrafficSecret(kWrite, pending, pending.handshake_traffic);
}

// Makes the secrets without using them. InstallTls13Keys puts them in place for one direction at a
// time, so reading and writing can change over at different points.
int TlsEngine::DeriveApplicationSecrets() {
  if (int error = TlsDeriveApplicationSecrets(pending, transcript)) return error;
  LogKey("CLIENT_TRAFFIC_SECRET_0", pending.application_traffic.client);
  LogKey("SERVER_TRAFFIC_SECRET_0", pending.application_traffic.server);
  LogKey("EXPORTER_SECRET", pending.exporter_secret);
  return 0;
}

int TlsEngine::DeriveResumptionSecret() {
  return TlsDeriveResumptionSecret(pending, transcript);
}

int TlsEngine::InstallTls13Keys(Direction direction) {
  return UseTrafficSecret(direction, pending, pending.application_traffic);
}

// Works on `current`, not `pending`. `secret` is a reference, so the next secret overwrites the
// old one in the pair before the keys are made from it.
int TlsEngine::UpdateTls13Keys(Direction direction) {
  TlsSecretPair& secrets = current.application_traffic;
  TlsSecret& secret = (direction == kWrite) == is_client ? secrets.client : secrets.server;
  if (int error = TlsNextTrafficSecret(*current.suite, secret)) return error;
  return UseTrafficSecret(direction, current, secrets);
}

// `state` supplies the suite and version, but the keys land in `current` whichever state is
// passed.
int TlsEngine::UseTrafficSecret(Direction direction, const TlsConnectionState& state,
                                const TlsSecretPair& secrets) {
  TlsRecordKeys keys;
  // A client that writes gives true == true and takes the client secret; a server that reads gives
  // false == false and takes it too. The two other cases take the server's.
  const TlsSecret& secret = (direction == kWrite) == is_client ? secrets.client : secrets.server;
  if (int error = TlsTrafficKeys(*state.suite, secret, &keys)) return error;
  return direction == kWrite
             ? current.write.SetKeys(*state.suite, state.version, keys, TlsDirectionState::kProtect)
             : current.read.SetKeys(*state.suite, state.version, keys, TlsDirectionState::kOpen);
}

}  // namespace tarn::tls
