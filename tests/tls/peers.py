#!/usr/bin/env python3
"""Other people's TLS in both roles against tls_client and tls_server.

    peers.py FOLDER_OF_PROGRAMS          what ./test runs
    peers.py FOLDER_OF_PROGRAMS all      every version, certificate, way and peer
"""
import os, re, shutil, signal, socket, subprocess, sys, tempfile, threading, time

PROGRAMS, ALL = os.path.abspath(sys.argv[1]), len(sys.argv) > 2
HERE = os.path.dirname(os.path.abspath(__file__))
MASKS = {"1.0": 0xC0, "1.1": 0x300, "1.2": 0xC00, "1.3": 0x3000}
OLD = ["-cipher", "ALL:@SECLEVEL=0"]  # what openssl needs for TLS 1.0 and 1.1
failures, tried = [], 0


def run(*words, text="", wait=100):
    """What a program printed to both outputs, and its result."""
    try:
        done = subprocess.run([str(w) for w in words], input=text.encode(), stdout=subprocess.PIPE,
                              stderr=subprocess.STDOUT, timeout=wait)
        return done.stdout.decode(errors="replace"), done.returncode
    except subprocess.TimeoutExpired as late:
        return (late.stdout or b"").decode(errors="replace") + "\n(timeout)", -1


def check(name, output, *patterns):
    global tried
    tried += 1
    missing = [p for p in patterns if not re.search(p, output, re.S)]
    if missing:
        failures.append(name)
        print(f"FAILED {name}: no {missing} in\n{output[-1500:]}\n")


kept_ports = []


def free_port():
    """Nobody else is given it: a socket keeps it, beside which a server may listen, since both reuse addresses."""
    kept = socket.socket()
    kept.setsockopt(socket.SOL_SOCKET, socket.SO_REUSEADDR, 1)
    kept.bind(("127.0.0.1", 0))
    kept_ports.append(kept)
    return kept.getsockname()[1]


class Server:
    """Runs while its block does, from the moment in which it accepts connections."""

    def __init__(self, *words, port, stdin=subprocess.DEVNULL):
        self.words, self.port, self.stdin = [str(w) for w in words], port, stdin

    def __enter__(self):
        self.log = open(f"server-{self.port}.log", "w+")
        self.process = subprocess.Popen(self.words, stdin=self.stdin, stdout=self.log, stderr=subprocess.STDOUT)
        for _ in range(1200):
            with socket.socket() as s:
                if s.connect_ex(("127.0.0.1", self.port)) == 0:
                    return self
            time.sleep(0.05)
        raise RuntimeError(f"{self.words[0]} doesn't listen: {self.text()}")

    def text(self):
        self.log.seek(0)
        return self.log.read()

    def __exit__(self, *_):
        self.process.send_signal(signal.SIGTERM)
        try:
            self.process.wait(5)
        except subprocess.TimeoutExpired:
            self.process.kill()
            self.process.wait()
        self.log.close()


def make_certificates():
    kinds = {"rsa": "rsa:2048", "p256": "ec -pkeyopt ec_paramgen_curve:P-256",
             "p384": "ec -pkeyopt ec_paramgen_curve:P-384", "ed25519": "ed25519",
             "pss": "rsa-pss -pkeyopt rsa_keygen_bits:2048"}
    script = 'set -e; openssl req -x509 -newkey rsa:2048 -nodes -keyout ca.key -out ca.pem -subj "/CN=Test CA"\n'
    script += "printf 'subjectAltName=DNS:localhost,IP:127.0.0.1' > names\n"
    for name, key in kinds.items():
        script += (f"openssl req -newkey {key} -nodes -keyout {name}.key -out {name}.csr -subj /CN=localhost\n"
                   f"openssl x509 -req -in {name}.csr -CA ca.pem -CAkey ca.key -CAcreateserial -days 9 "
                   f"-extfile names -out {name}.pem\n")
    output, result = run("bash", "-c", script)
    if result != 0:
        sys.exit(output)


def ours(name, *words):
    return [f"{PROGRAMS}/{name}", *words]


def client(port, *words, text="", version=None, certificate=None):
    more = ["--set", f"SSLEnabledProtocols={MASKS[version]}"] if version else []
    if certificate:
        more += ["--certificate", f"{certificate}.pem", "--key", f"{certificate}.key"]
    return run(*ours("tls_client", "localhost", port, "--ca", "ca.pem", *more, *words), text=text)[0]


def server(port, certificate, *words, protocols=0x3FC0):
    return Server(*ours("tls_server", port, "--certificate", f"{certificate}.pem", "--key", f"{certificate}.key",
                        "--set", f"SSLEnabledProtocols={protocols}", *words), port=port)


VERSIONS = list(MASKS) if ALL else ["1.2", "1.3"]
CERTIFICATES = {"rsa": "1.0", "p256": "1.0", "p384": "1.0", "ed25519": "1.3", "pss": "1.2"}  # and their first versions
PATHS = [[], ["--platform"]]


def openssl_servers():
    flag = {"1.0": "-tls1", "1.1": "-tls1_1", "1.2": "-tls1_2", "1.3": "-tls1_3"}
    for certificate in CERTIFICATES if ALL else ["rsa", "ed25519"]:
        for version in VERSIONS:
            if version < CERTIFICATES[certificate]:
                continue
            port = free_port()
            more = OLD if version < "1.2" else []
            with Server("openssl", "s_server", "-accept", port, "-cert", f"{certificate}.pem", "-key",
                        f"{certificate}.key", "-www", "-CAfile", "ca.pem", "-Verify", 1, flag[version], *more, port=port):
                for path in PATHS:
                    if path and version < "1.2":
                        continue  # the machine's rules forbid it
                    output = client(port, "--get", "/", *path, version=version, certificate="p256")
                    check(f"s_server {certificate} {version} {path}", output, "connected: 0 OK", "HTTP/1.0 200 ok",
                          r"Protocol  : TLSv" + version.replace("1.0", "1\n"), "end signed: yes")


def openssl_clients():
    flag = {"1.0": "-tls1", "1.1": "-tls1_1", "1.2": "-tls1_2", "1.3": "-tls1_3"}
    for path in PATHS:
        for certificate in CERTIFICATES if ALL else ["p256"]:
            port = free_port()
            with server(port, certificate, "--authenticate", "--ca", "ca.pem", *path):
                for version in VERSIONS:
                    if version < CERTIFICATES[certificate] or (path and version < "1.2"):
                        continue
                    more = OLD if version < "1.2" else []
                    output = run("openssl", "s_client", "-connect", f"localhost:{port}", "-CAfile", "ca.pem", "-cert",
                                 "rsa.pem", "-key", "rsa.key", "-ign_eof", "-verify_return_error", flag[version], *more,
                                 text="GET / HTTP/1.0\r\n\r\n")[0]
                    check(f"s_client {certificate} {version} {path}", output, "Verify return code: 0", "A page.")


def pss_only():
    """Peers that know no other signature of RSA, and keys that make no other."""
    schemes = "rsa_pss_rsae_sha256:rsa_pss_pss_sha256"
    lists = "NORMAL:-SIGN-ALL:+SIGN-RSA-PSS-SHA256:+SIGN-RSA-PSS-RSAE-SHA256:-VERS-ALL:+VERS-TLS"
    for certificate in ["rsa", "pss"]:
        for version in ["1.2", "1.3"]:
            flag = "-tls" + version.replace(".", "_")
            port, other = free_port(), free_port()
            with server(port, certificate, "--authenticate", "--ca", "ca.pem"):
                output = run("openssl", "s_client", "-connect", f"localhost:{port}", "-CAfile", "ca.pem", flag, "-sigalgs", schemes,
                             "-cert", f"{certificate}.pem", "-key", f"{certificate}.key", "-ign_eof",
                             text="GET / HTTP/1.0\r\n\r\n")[0]
                check(f"s_client by PSS {certificate} {version}", output, "Verify return code: 0", "A page.")
                output = run("gnutls-cli", "--x509cafile", "ca.pem", "-p", port, "--priority", lists + version, "--x509certfile",
                             f"{certificate}.pem", "--x509keyfile", f"{certificate}.key", "localhost",
                             text="GET / HTTP/1.0\r\n\r\n")[0]
                check(f"gnutls-cli by PSS {certificate} {version}", output, "Handshake was completed", "A page.")
            with Server("openssl", "s_server", "-accept", port, "-cert", f"{certificate}.pem", "-key", f"{certificate}.key",
                        "-www", "-CAfile", "ca.pem", "-Verify", 1, flag, "-sigalgs", schemes, port=port), \
                    Server("gnutls-serv", "-p", other, "--x509certfile", f"{certificate}.pem", "--x509keyfile",
                           f"{certificate}.key", "--http", "--priority", lists + version, port=other):
                for peer in [port, other]:
                    output = client(peer, "--get", "/", version=version, certificate=certificate)
                    check(f"servers by PSS {certificate} {version}", output, "connected: 0 OK", "end signed: yes")


def openssl_session(port, *words, steps=()):
    """s_client with lines that are typed while it runs, each once the one before has shown."""
    shown = {"K": "KEYUPDATE", "k": "KEYUPDATE", "R": "RENEGOTIATING"}
    command = f"openssl s_client -connect localhost:{port} -CAfile ca.pem " + " ".join(words)
    with subprocess.Popen(command.split(), stdin=subprocess.PIPE, stdout=subprocess.PIPE,
                          stderr=subprocess.STDOUT) as process:
        patience = threading.Timer(60, process.kill)
        patience.start()
        output = ""
        try:
            for step in steps:
                os.write(process.stdin.fileno(), f"{step}\n".encode())
                before = len(output)
                while shown.get(step, step) not in output[before:]:
                    piece = os.read(process.stdout.fileno(), 65536).decode(errors="replace")
                    if not piece:
                        return output
                    output += piece
            return output + process.communicate(b"Q\n")[0].decode(errors="replace")
        except BrokenPipeError:
            return output
        finally:
            patience.cancel()


def later_connections():
    """Sessions and tickets, new keys, and what is negotiated anew."""
    for path in PATHS:
        port = free_port()
        with server(port, "p256", "--set", "ReuseSSLSession=True", "--set", "SSLEnableRenegotiation=True", *path):
            for version, flag in [("1.2", "-tls1_2"), ("1.3", "-tls1_3")]:
                first = openssl_session(port, flag, "-sess_out session", steps=["hello"])
                check(f"a first session {version} {path}", first, "\nhello", "New, TLS")
                check(f"a second one {version} {path}", openssl_session(port, flag, "-sess_in session", steps=["hello"]),
                      "\nhello", "Reused, TLS")
            check(f"new keys {path}", openssl_session(port, "-tls1_3", steps=["hello", "K", "world", "k", "again"]),
                  "\nhello.*\nKEYUPDATE.*\nworld.*\nKEYUPDATE.*\nagain")
            check(f"renegotiation {path}", openssl_session(port, "-tls1_2", steps=["hello", "R", "again"]),
                  "\nhello.*RENEGOTIATING.*\nagain")


def odd_hellos():
    """Another group has to be asked for, and a certificate doesn't fit into a record or two."""
    port = free_port()
    with server(port, "rsa", "--set", "TLS13SupportedGroups=ecdhe_secp521r1"):
        check("s_client retries", openssl_session(port, "-tls1_3", "-groups P-256:P-521", steps=["hello"]), "\nhello")
    names = ",".join(f"DNS:host{i}.some.where.example" for i in range(1400)) + ",DNS:localhost"
    with open("long.names", "w") as file:
        file.write("subjectAltName=" + names)
    run("bash", "-c", "openssl x509 -req -in rsa.csr -CA ca.pem -CAkey ca.key -CAcreateserial -days 9 -extfile long.names "
        "-out long.pem; cp rsa.key long.key")
    port = free_port()
    with Server("openssl", "s_server", "-accept", port, "-cert", "long.pem", "-key", "rsa.key", "-www", "-groups", "P-384",
                port=port):
        for path in PATHS:
            for version in ["1.2", "1.3"]:
                more = [] if path else ["--set", "TLS13KeyShareGroups=ecdhe_x25519"]
                check(f"a long certificate, and a retry {version} {path}",
                      client(port, "--get", "/", *more, *path, version=version), "HTTP/1.0 200 ok", "end signed: yes")
    for path in PATHS:
        port = free_port()
        with server(port, "long", *path):
            check(f"an own long certificate {path}", openssl_session(port, steps=["hello"]), "\nhello")


def captures():
    """tshark reads a connection with the file of keys."""
    for version in ["1.2", "1.3"]:
        port = free_port()
        with server(port, "rsa"):
            tshark = subprocess.Popen(["tshark", "-q", "-i", "lo", "-f", f"port {port}", "-w", "capture"],
                                      stderr=subprocess.DEVNULL)
            time.sleep(2)
            client(port, "--get", "/", "--set", f"SSLKeyLogFile={os.getcwd()}/keys", version=version)
            time.sleep(1)
            tshark.terminate()
            tshark.wait()
        check(f"tshark {version}", run("tshark", "-r", "capture", "-o", "tls.keylog_file:keys", "-d", f"tcp.port=={port},tls",
                                       "-z", "follow,tls,ascii,0", "-q")[0], "GET / HTTP/1.0.*A page.")


def gnutls_offers(priority):
    """Not everything that it knows: the machine's configuration may do without finite fields."""
    return "none" not in run("gnutls-cli", "--list", "--priority", priority)[0]


def gnutls():
    ways = {"1.0": "VERS-TLS1.0", "1.1": "VERS-TLS1.1", "1.2": "VERS-TLS1.2", "1.3": "VERS-TLS1.3"}
    exchanges = ["ECDHE-RSA", "DHE-RSA", "RSA"] if ALL else ["RSA", "DHE-RSA"]
    groups = ["X25519", "SECP256R1", "SECP521R1", "X448", "FFDHE2048", "FFDHE4096"] if ALL else ["SECP521R1", "FFDHE2048"]
    lists = [(v, f"NORMAL:-VERS-TLS-ALL:+{ways[v]}:-KX-ALL:+{e}") for v in VERSIONS if v != "1.3" for e in exchanges]
    lists += [("1.3", f"NORMAL:-VERS-TLS-ALL:+VERS-TLS1.3:-GROUP-ALL:+GROUP-{g}") for g in groups]
    lists = [row for row in lists if gnutls_offers(row[1])]
    port = free_port()
    with server(port, "rsa", "--set", "PreferredDHGroupBits=2048"):
        for version, priority in lists:
            output = run("gnutls-cli", "--x509cafile", "ca.pem", "-p", port, "--priority", priority + ":%COMPAT",
                         "localhost", text="GET / HTTP/1.0\r\n\r\n")[0]
            check(f"gnutls-cli {priority}", output, "Handshake was completed", "A page.", "Peer has closed")
    for version, priority in lists:
        port = free_port()
        with Server("gnutls-serv", "-p", port, "--x509certfile", "rsa.pem", "--x509keyfile", "rsa.key", "--x509cafile",
                    "ca.pem", "--http", "--priority", priority, port=port):
            for path in PATHS:
                if path and (version < "1.2" or "X448" in priority or "FFDHE" in priority):
                    continue
                check(f"gnutls-serv {priority} {path}", client(port, "--get", "/", *path, version=version),
                      "connected: 0 OK", "This is .*GnuTLS", "end signed: yes")


def web_clients():
    for path in PATHS:
        port = free_port()
        with server(port, "p256", *path):
            url = f"https://localhost:{port}/"
            for words in [["curl", "-sS", "--cacert", "ca.pem"], ["curl", "-sS", "--cacert", "ca.pem", "--tls-max", "1.2"],
                          ["wget", "-qO-", "--ca-certificate=ca.pem"]]:
                output, result = run(*words, url)
                check(f"{words} {path}", f"{result} {output}", "^0 A page.")


def nginx():
    port, strict = free_port(), free_port()
    with open("nginx.conf", "w") as file:
        file.write("""daemon off; pid nginx.pid; error_log nginx.log; events {} http { access_log off;
  client_body_temp_path b; proxy_temp_path p; fastcgi_temp_path f; uwsgi_temp_path u; scgi_temp_path s;
  ssl_certificate rsa.pem; ssl_certificate_key rsa.key; ssl_client_certificate ca.pem; ssl_protocols TLSv1.2 TLSv1.3;
  server { listen %d ssl http2; location / { return 200 "$ssl_protocol $ssl_session_reused\n"; } }
  server { listen %d ssl; ssl_verify_client on; location / { return 200 "$ssl_client_s_dn\n"; } } }""" % (port, strict))
    with Server("nginx", "-p", os.getcwd(), "-c", "nginx.conf", port=port):
        for path in PATHS:
            for version in ["1.2", "1.3"]:
                check(f"nginx {version} {path}", client(port, "--get", "/", *path, version=version), f"TLSv{version}")
                check(f"nginx resumes {version} {path}",
                      client(port, "--get", "/", "--times", 2, "--set", "ReuseSSLSession=True", *path, version=version),
                      f"TLSv{version} r")
                check(f"nginx wants a certificate {version} {path}",
                      client(strict, "--get", "/", *path, version=version, certificate="p256"), "CN=localhost")
                check(f"nginx gets no certificate {version} {path}", client(strict, "--get", "/", *path, version=version),
                      "400 ")
                check(f"nginx, h2 {version} {path}",
                      client(port, "--get", "/", "--set", "ALPNExtension=h2,http/1.1", *path, version=version), "ALPN: h2")


def java():
    """One process for all: most of its time is its start."""
    run("bash", "-c", "openssl ecparam -name prime256v1 -genkey -noout -out ec.key; openssl req -x509 -key ec.key "
        "-out ec.pem -days 9 -subj /CN=localhost")
    suites = [("TLSv1.3", "TLS_CHACHA20_POLY1305_SHA256", "rsa"), ("TLSv1.2", "TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256", "rsa"),
              ("TLSv1.2", "TLS_DHE_DSS_WITH_AES_256_CBC_SHA256", "dsa"), ("TLSv1.2", "TLS_ECDH_ECDSA_WITH_AES_128_GCM_SHA256", "ec"),
              ("TLSv1.2", "TLS_ECDH_RSA_WITH_AES_128_CBC_SHA", "p256"), ("TLSv1.2", "TLS_DH_anon_WITH_AES_128_CBC_SHA", "rsa"),
              ("TLSv1.2", "TLS_ECDH_anon_WITH_AES_256_CBC_SHA", "rsa"), ("TLSv1", "SSL_RSA_WITH_RC4_128_MD5", "rsa"),
              ("TLSv1.1", "SSL_DHE_RSA_WITH_3DES_EDE_CBC_SHA", "rsa"), ("TLSv1", "TLS_DHE_DSS_WITH_AES_128_CBC_SHA", "dsa"),
              ("TLSv1.2", "TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256", "pss"), ("TLSv1.3", "TLS_AES_128_GCM_SHA256", "pss")]
    versions = {"TLSv1": "1.0", "TLSv1.1": "1.1", "TLSv1.2": "1.2", "TLSv1.3": "1.3"}
    peer = subprocess.Popen(["java", "-XX:TieredStopAtLevel=1", f"{HERE}/Peer.java"], stdin=subprocess.PIPE,
                            stdout=subprocess.PIPE, stderr=subprocess.STDOUT, text=True)

    def say(*words):
        peer.stdin.write(" ".join(str(w) for w in words) + "\n")
        peer.stdin.flush()
        return peer.stdout.readline()

    if "DiffieHellman" in peer.stdout.readline():
        suites = [row for row in suites if "_DH" not in row[1]]
    if any("_DSS_" in suite for _, suite, _ in suites):
        run("bash", "-c", "openssl genpkey -genparam -algorithm DSA -pkeyopt dsa_paramgen_bits:2048 -out dsa.params && openssl "
            "genpkey -paramfile dsa.params -out dsa.key && openssl req -x509 -key dsa.key -out dsa.pem -days 9 -subj /CN=localhost")
    for certificate in {row[2] for row in suites}:
        run("openssl", "pkcs12", "-export", "-in", f"{certificate}.pem", "-inkey", f"{certificate}.key", "-name", "x",
            "-passout", "pass:secret", "-out", f"{certificate}.p12")
    for protocol, suite, certificate in suites if ALL else suites[:4]:
        own = suite.replace("SSL_", "TLS_").replace("ECDH_anon", "ECDH_ANON")
        settings = ["--set", f"SSLEnabledCipherSuites={own}"]
        port = free_port()
        with server(port, certificate, "--set", "PreferredDHGroupBits=2048", *settings, protocols=MASKS[versions[protocol]]):
            check(f"java client {protocol} {suite}", say("client", port, protocol, suite), f"{protocol} {suite} .*A page.")
        port = free_port()
        started = say("server", port, protocol, suite, f"{certificate}.p12")
        output = client(port, "--get", "/", "--accept-anybody", *settings, version=versions[protocol])
        check(f"java server {protocol} {suite}", started + output, "listening", f"{protocol} {suite}")
        peer.stdout.readline()
    peer.stdin.close()
    peer.wait(60)


if __name__ == "__main__":
    with tempfile.TemporaryDirectory() as folder:
        os.chdir(folder)
        make_certificates()
        parts = [openssl_servers, openssl_clients, later_connections, gnutls, web_clients, nginx, java]
        for part in parts + ([pss_only, odd_hellos, captures] if ALL else []):
            part()
        os.chdir("/")
    print(f"{tried} tried, {len(failures)} failed: {failures}")
    sys.exit(1 if failures else 0)
