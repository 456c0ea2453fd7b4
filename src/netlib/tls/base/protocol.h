// The numbers that TLS writes on the wire, and the states of a handshake.
#pragma once

namespace tarn::tls {

struct TlsVersion {
  enum : int {
    kNone = 0,
    kSsl30 = 0x0300,
    kTls10 = 0x0301,
    kTls11 = 0x0302,
    kTls12 = 0x0303,
    kTls13 = 0x0304
  };
};

struct TlsContentType {
  enum : int { kInvalid = 0, kChangeCipherSpec = 20, kAlert = 21, kHandshake = 22, kApplicationData = 23 };
};

struct TlsMessageType {
  enum : int {
    kHelloRequest = 0,
    kClientHello = 1,
    kServerHello = 2,  // in TLS 1.3 also the request for another hello
    kNewSessionTicket = 4,
    kHelloRetryRequest = 6,  // of older drafts
    kEncryptedExtensions = 8,
    kCertificate = 11,
    kServerKeyExchange = 12,
    kCertificateRequest = 13,
    kServerHelloDone = 14,
    kCertificateVerify = 15,
    kClientKeyExchange = 16,
    kFinished = 20,
    kKeyUpdate = 24,
    kMessageHash = 254,  // stands for the first ClientHello in a transcript with a retry
  };
};

struct TlsExtensionType {
  enum : int {
    kServerName = 0,
    kSupportedGroups = 10,
    kPointFormats = 11,
    kSignatureAlgorithms = 13,
    kAlpn = 16,
    kExtendedMasterSecret = 23,
    kSessionTicket = 35,
    kPreSharedKey = 41,
    kEarlyData = 42,
    kSupportedVersions = 43,
    kCookie = 44,
    kPskKeyExchangeModes = 45,
    kSignatureAlgorithmsCert = 50,
    kKeyShare = 51,
    kRenegotiationInfo = 0xFF01,
  };
};

struct TlsAlertLevel {
  enum : int { kWarning = 1, kFatal = 2 };
};

struct TlsAlert {
  enum : int {
    kNone = -1,  // none is sent
    kCloseNotify = 0,
    kUnexpectedMessage = 10,
    kBadRecordMac = 20,
    kRecordOverflow = 22,
    kHandshakeFailure = 40,
    kBadCertificate = 42,
    kCertificateUnknown = 46,
    kIllegalParameter = 47,
    kDecodeError = 50,
    kDecryptError = 51,
    kProtocolVersion = 70,
    kInternalError = 80,
    kUserCanceled = 90,
    kNoRenegotiation = 100,
    kMissingExtension = 109,
    kUnsupportedExtension = 110,
    kCertificateRequired = 116,
  };
};

// What a side waits for. The gate's tables (gate.h) say what may come in each, and what comes then.
struct TlsHandshakeState {
  enum : int {
    kServerHello = 0,        // a client that has sent its hello
    kServerFlight = 1,       // a client up to TLS 1.2
    kClientHello = 2,        // a server; also after it asked for another hello
    kCertificate = 3,        // after a CertificateRequest
    kCertificateVerify = 4,  // also a server's state up to TLS 1.2 while ClientKeyExchange is still to come
    kFinished = 8,           // also a server's up to TLS 1.2 while ClientKeyExchange is still to come
    kDone = 10,
    kClosed = 20,               // the peer sent close_notify
    kEncryptedExtensions = 30,  // the last two are a client's of TLS 1.3
    kServerCertificate = 31,    // or CertificateRequest
  };
};

}  // namespace tarn::tls
