// PlatformChannel: how a connection comes up, and who may be at its other end.

#include <utility>

#include "netlib/base/errors.h"
#include "netlib/tls/base/names.h"
#include "netlib/tls/base/protocol.h"
#include "netlib/tls/channel/platform_channel.h"
#include "netlib/tls/channel/security_library.h"
#include "netlib/tls/channel/status_texts.h"

namespace tarn::tls {

using platform::ChannelAttribute;
using platform::SecurityBuffer;
using platform::SecurityBufferType;
using platform::SecurityCode;
using platform::SecurityStatus;

namespace {

// Confidential and complete, in order, as a stream, with the package's memory for what it says.
constexpr uint32_t kClientRequirements = 0xC11C, kServerRequirements = 0x1811C;

// Lowest byte first: 18 in a width of 4 becomes 12 00 00 00 in hex. What doesn't fit the width is
// dropped.
void AppendLittleEndian(std::vector<uint8_t>& bytes, size_t value, int width) {
  for (int i = 0; i < width; ++i) bytes.push_back(static_cast<uint8_t>(value >> (8 * i)));
}

// The platform's structure: its size, the kind (ALPN), the size of the list, and each name behind its length.
std::vector<uint8_t> ApplicationProtocols(std::string_view names) {
  // A name's length takes one byte, hence 255. The 6 are the four bytes of the kind and the two of
  // the list's size, which the first number counts together with the list but without itself. For
  // "h2,http/1.1" the list has 3 + 9 = 12 bytes, the first number is 18 and the whole has 22
  // bytes.
  constexpr size_t kMostLetters = 255, kAlpn = 2, kInFrontOfList = 6;
  std::vector<uint8_t> list, bytes;
  for (std::string_view name : TlsListItems(names, ',')) {
    // A name that is too long is left out whole, and the others still go.
    if (name.size() > kMostLetters) continue;
    list.push_back(static_cast<uint8_t>(name.size()));
    list.insert(list.end(), name.begin(), name.end());
  }
  // No bytes at all rather than an empty list: the caller then hands the platform no buffer.
  if (list.empty()) return {};
  AppendLittleEndian(bytes, kInFrontOfList + list.size(), 4);
  AppendLittleEndian(bytes, kAlpn, 4);
  AppendLittleEndian(bytes, list.size(), 2);
  bytes.insert(bytes.end(), list.begin(), list.end());
  return bytes;
}

// The buffer only points at the bytes, so they must outlive the step that reads them.
SecurityBuffer BufferFor(uint32_t type, ByteView bytes) {
  return {static_cast<uint32_t>(bytes.size()), type, const_cast<uint8_t*>(bytes.data())};
}

}  // namespace

// Runs one round of either role's handshake and appends what the platform wants sent to output_;
// sending is up to the caller. The token is taken whatever the status, since a failed step can
// bring an alert for the peer.
SecurityStatus PlatformChannel::PlatformStep(platform::SecurityBuffers input) {
  // Left empty because the requirements make the package allocate the token. It is copied below
  // and has to go back through free_context_buffer.
  SecurityBuffer output[] = {{0, SecurityBufferType::kToken, nullptr}};
  platform::ContextStep step{settings.server_name.c_str(), kClientRequirements, input, output};
  if (!is_client_) {
    step.requirements = kServerRequirements;
    if (settings.authenticate_clients)
      step.requirements |= platform::ContextRequirement::kMutualAuthentication;
  }
  // The judge of the peer, and through it the application, can run before this call returns; the
  // flag is up for just that time.
  is_stepping_ = true;
  const SecurityStatus status = (is_client_ ? table_->initialize_context : table_->accept_context)(
      credentials->Handle(), step, &context_);
  is_stepping_ = false;
  const auto* token = static_cast<const uint8_t*>(output[0].data);
  if (token != nullptr) output_.insert(output_.end(), token, token + output[0].size);
  table_->free_context_buffer(output[0].data);
  return status;
}

void PlatformChannel::StartPlatformHandshake() {
  std::string error_text;
  const int error =
      credentials != nullptr
          ? 0
          : AcquirePlatformCredentials(!is_client_, settings, platform_settings, &credentials, &error_text);
  if (error != 0) {
    Fail(error, error_text, error_text);
    return;
  }
  table_ = LoadSecurityLibrary();
  is_handshaking_ = true;
  Say("Using platform security API.");
  // A server has nothing to say first: its handshake goes on in PlatformHandshake when the
  // ClientHello is there. end_code_ is looked at after Say because the application can end the
  // connection in an event.
  if (!is_client_ || end_code_ != 0) return;
  Say("Socket connection established.");
  Say("Starting secure channel handshake.");

  std::vector<uint8_t> protocols = ApplicationProtocols(settings.alpn_protocols);
  if (!protocols.empty() && !PlatformHasAlpn()) {
    protocols.clear();
    Say("WARNING: The ALPN extension is not supported on this system. "
        "The ALPN extension is only supported on Windows 8.1/Windows Server 2012 or later.");
  }
  if (end_code_ != 0) return;
  SecurityBuffer input = BufferFor(SecurityBufferType::kApplicationProtocols, protocols);
  const SecurityStatus status = PlatformStep({&input, protocols.empty() ? size_t{0} : size_t{1}});
  // The first step has to ask for more and leave a ClientHello in output_. Even kOk counts as a
  // failure here, as no peer has answered yet.
  if (status != SecurityCode::kContinueNeeded || output_.empty()) {
    const std::string text = "error during handshake[2]: " + HexText(status);
    Fail(TlsResult::kHandshakeFailed, text, text);
    return;
  }
  Say(LogEnabledVersions(settings.enabled_protocols));
  Say(LogClientHelloSuites(output_));
  Say("Sending " + std::to_string(output_.size()) + " bytes of handshake data.");
  SendRaw();
}

// Offers the platform all input from used_ on and acts on its answer. True means that there is
// reason to go on at once, false that more bytes are needed or the connection has ended.
bool PlatformChannel::PlatformHandshake() {
  const ByteView received = ByteView(input_).subspan(used_);
  // Read before the step, so the suites are logged even when the step fails. The text is empty
  // unless the input begins with a whole ClientHello.
  if (const std::string suites = is_client_ ? "" : LogClientHelloSuites(received); !suites.empty()) {
    Say(LogEnabledVersions(settings.enabled_protocols));
    Say(suites);
    if (end_code_ != 0) return false;
  }
  // Called by the platform, which passes nothing on but the answer.
  platform::PeerJudge judge = [&](platform::CryptoHandle certificate) {
    try {
      // Logged here so that these lines precede the questions about the certificate. The later
      // call then finds the suite set and does nothing.
      if (is_client_) LogServerHello(received);
      return AcceptsPeer(certificate);
    } catch (const std::bad_alloc&) {
      // Records the refusal and returns false, as an exception must not travel through the
      // platform's own frames.
      return !(is_refused_ = true);
    }
  };
  // In the second, empty buffer the platform reports as kExtra how many bytes at the end it left
  // unused. The judge lives on this stack and is needed only until the step returns.
  SecurityBuffer input[] = {
      BufferFor(SecurityBufferType::kToken, received), {}, {sizeof judge, platform::kPeerJudge, &judge}};
  // Earlier bytes may still wait in output_; only what lies beyond this mark is the step's answer.
  const size_t waiting = output_.size();
  const SecurityStatus status = PlatformStep(input);
  // used_ stays where it is, so the next call offers these bytes again along with the new ones.
  if (status == SecurityCode::kIncompleteMessage) return false;
  const size_t rest = input[1].type == SecurityBufferType::kExtra ? input[1].size : 0;
  const size_t said = output_.size() - waiting;
  // Comes before the status is sorted out, because the platform's code alone doesn't tell that the
  // judge refused.
  if (end_code_ != 0 || is_refused_) {
    FailRefused(status);
    return false;
  }
  LogServerHello(is_client_ ? received : ByteView(output_).subspan(waiting));
  if (said > 0 && end_code_ == 0) {
    Say("Sending " + std::to_string(said) + " handshake bytes" +
        (is_client_ ? "." : " in " + ConnectionName() + "."));
    SendRaw();
  }
  if (end_code_ != 0) return false;
  if (status == SecurityCode::kIncompleteCredentials) return OnCertificateRequest();
  if (status == SecurityCode::kContextExpired && is_established_) return OnPeerClosed(rest);
  if (status == SecurityCode::kContextExpired) {
    Fail(TlsResult::kHandshakeFailed, kTlsPeerLeftText, kTlsPeerLeftText);
  } else if (status == SecurityCode::kNoCredentials) {
    owner_.OnTlsError(TlsResult::kNoClientCertificate,
                      ("Can't find client certificate (connection " +
                       std::to_string(platform_settings.connection_id) + " error " + HexText(status) + ").")
                          .c_str());
    FailRefused(status);
  } else if (status != SecurityCode::kOk && status != SecurityCode::kContinueNeeded) {
    const std::string code = HexText(status);
    if (is_client_)
      Fail(TlsResult::kHandshakeFailed, "error during handshake[2]: " + code,
           "error during handshake[2]: " + code);
    else
      Fail(TlsResult::kHandshakeFailed, code,
           "Error handshaking with " + ConnectionName() + " (code " + code + ").");
  }
  if (end_code_ != 0) return false;
  // Moves only once the step has succeeded. With 900 bytes of input and a rest of 120, used_
  // becomes 780 and the next step starts at those 120.
  used_ = input_.size() - rest;
  if (status == SecurityCode::kOk) return OnHandshakeDone();
  // While an established channel negotiates anew, the peer's data may still come.
  return is_established_ && end_code_ == 0 ? PlatformDecrypt() : rest > 0;
}

// The same bytes are offered again, with a certificate when there is one now.
bool PlatformChannel::OnCertificateRequest() {
  Say("Client certificate requested from server.");
  std::string error_text;
  // Neither a missing certificate nor one that can't be acquired ends the handshake: it goes on
  // with the credentials it had, and the server decides.
  if (settings.own_certificate == nullptr ||
      AcquirePlatformCredentials(false, settings, platform_settings, &credentials, &error_text) != 0)
    Say("Client certificate is not specified.");
  return end_code_ == 0;
}

void PlatformChannel::LogServerHello(ByteView records) {
  constexpr size_t kLargest = 16384;
  ServerHelloSummary summary;
  // The suite doubles as the mark that a ServerHello has been logged, so later calls add no second
  // set of lines.
  if (!negotiated_.cipher_suite.empty() || !SummarizeServerHello(records, &summary)) return;
  Say("Selected TLS Version: " + summary.version);
  Say("Selected Cipher Suite: " + summary.suite);
  negotiated_.cipher_suite = summary.suite.substr(0, summary.suite.find(" ("));
  if (summary.record_length >= kLargest)
    Say("Error in response record: The server returned a record larger than the maximum supported size "
        "(16K).");
}

bool PlatformChannel::OnHandshakeDone() {
  // The order matters: the peer is judged before anything is announced, and sizes and parameters
  // are in place before the owner's event, in which the application may already send or read them.
  if (!AcceptsOldPeer()) return false;
  if (!QueryStreamSizes()) {
    const std::string text =
        is_client_ ? "Out of memory. Aborting connection..." : "Out of memory (" + ConnectionName() + ").";
    Fail(Error::kOutOfMemory, text, text);
    return false;
  }
  is_handshaking_ = false;
  platform::ConnectionInfo info;
  (void)table_->query_attribute(context_, ChannelAttribute::kApplicationProtocol, &negotiated_.alpn);
  const bool is_known =
      table_->query_attribute(context_, ChannelAttribute::kConnectionInfo, &info) == SecurityCode::kOk;
  Say(is_known ? LogPlatformParameters(info, &negotiated_) : "Connection info not available.");
  if (end_code_ != 0) return false;
  // The old value tells a first handshake from one that an established channel negotiated anew,
  // after which the owner only learns that it may send again.
  if (std::exchange(is_established_, true))
    owner_.OnTlsReadyToSend();
  else
    owner_.OnTlsHandshakeDone();
  return end_code_ == 0;
}

bool PlatformChannel::QueryStreamSizes() {
  platform::StreamSizes sizes;
  if (table_->query_attribute(context_, ChannelAttribute::kStreamSizes, &sizes) != SecurityCode::kOk)
    return false;
  header_size_ = sizes.header;
  maximum_message_size_ = sizes.message;
  trailer_size_ = sizes.trailer;
  // With no room for a message no record could carry data, so zero counts as a failure.
  return maximum_message_size_ > 0;
}

std::string PlatformChannel::ChannelBinding() const {
  std::vector<uint8_t> binding;
  if (!IsEstablished() ||
      table_->query_attribute(context_, ChannelAttribute::kEndpointBindings, &binding) != SecurityCode::kOk)
    return {};
  return {binding.begin(), binding.end()};
}

// Who takes a session up again has shown no certificate now, and the settings may be stricter than they were.
bool PlatformChannel::AcceptsOldPeer() {
  // Nothing is left to do when the judge has run during the steps, or when a server asks for no
  // certificates.
  if (is_judged_ || (!is_client_ && !settings.authenticate_clients)) return end_code_ == 0;
  platform::CryptoHandle handle = 0;
  const SecurityStatus status =
      table_->query_attribute(context_, ChannelAttribute::kPeerCertificate, &handle);
  // Holds the certificate until the function returns, since the caller has to release what this
  // query hands out.
  const pki::PlatformCertificate certificate(handle);
  if (status != SecurityCode::kOk)
    owner_.OnTlsError(TlsResult::kNoServerCertificate,
                      ("can't find server certificate (error " + HexText(status) + ")").c_str());
  else if (AcceptsPeer(handle))
    return end_code_ == 0;
  if (end_code_ == 0) PlatformSendAlert(TlsAlertLevel::kFatal, TlsAlert::kCertificateUnknown);
  FailRefused(status);
  return false;
}

// Runs in the midst of the platform's step. What the application does there with the connection counts afterwards.
bool PlatformChannel::AcceptsPeer(platform::CryptoHandle certificate) {
  // Set before the answer is known, so AcceptsOldPeer won't ask a second time.
  is_judged_ = true;
  is_refused_ = !CheckAndAsk(certificate);
  return !is_refused_ && end_code_ == 0;
}

// Decides in stages: a certificate that can't be read is refused, a known one is accepted without
// a question, and for the rest the owner has the last word.
bool PlatformChannel::CheckAndAsk(platform::CryptoHandle certificate) {
  pki::CertificateOwnerBase peer;
  if (peer.SetPeerCertificate(platform::CertContextBytes(certificate)) != 0) return false;
  const bool accepts_by_default = is_client_ && settings.accepts_by_default;
  // An extra question ahead of the check. The owner can refuse here, but a yes only leads on to
  // the check.
  if (platform_settings.parses_server_certificate && is_client_ &&
      !AskOwner(peer, "Parsed", accepts_by_default))
    return false;
  const PeerCheck check = CheckPeer(certificate, peer, is_client_, settings);
  if (check.is_known) return true;
  if (settings.check_crl > 0 || settings.check_ocsp > 0)
    Say(check.status == 0 ? "OCSP/CRL check OK." : check.text);
  // Reports the failed check without deciding anything; the owner may still accept below.
  if (check.status != 0 && end_code_ == 0) {
    const std::string kind =
        is_client_ ? "Error verifying server certificate: " : "error verifying client certificate: ";
    owner_.OnTlsError(TlsResult::kCertificateInvalid, (kind + HexText(check.status)).c_str());
  }
  // Proposes yes after a clean check. After a failed one a client proposes its default and a
  // server no.
  return AskOwner(peer, check.text, check.status == 0 || accepts_by_default);
}

// `accept` goes in as the proposal and stands unless the owner overwrites it. A connection that
// has ended is not asked about and counts as refused.
bool PlatformChannel::AskOwner(pki::CertificateOwnerBase& peer, const std::string& status, bool accept) {
  if (end_code_ != 0) return false;
  owner_.OnTlsPeerCertificate(peer, status.c_str(), &accept);
  return accept;
}

// Does nothing once the connection has ended, so an end the application chose in an event keeps
// its own code.
void PlatformChannel::FailRefused(SecurityStatus status) {
  if (end_code_ != 0) return;
  const std::string peer = is_client_ ? "Server" : "Client";
  Say(peer + " certificate verification failed. Aborting connection...");
  Fail(TlsResult::kHandshakeFailed,
       is_client_ ? "Server certificate verification failed. Connection aborted." : HexText(status), {});
}

}  // namespace tarn::tls
