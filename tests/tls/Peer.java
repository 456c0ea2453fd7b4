// Java's TLS, also the versions and ciphers that it has switched off by default. Where the machine's configuration does
// without finite fields, this does, too: its first line says so. Each line of its input is a connection to try:
//
//   client PORT PROTOCOL SUITE                connects, asks for a page, and prints what came
//   server PORT PROTOCOL SUITE KEYSTORE       prints "listening" and answers one connection with such a page
//
// The password of keystores is "secret". Whom it meets is trusted.
import java.io.*;
import java.security.*;
import java.security.cert.X509Certificate;
import java.util.*;
import javax.net.ssl.*;

public class Peer {
    static final TrustManager[] ANYBODY = {new X509ExtendedTrustManager() {
        public void checkClientTrusted(X509Certificate[] c, String t) {}
        public void checkServerTrusted(X509Certificate[] c, String t) {}
        public void checkClientTrusted(X509Certificate[] c, String t, java.net.Socket s) {}
        public void checkServerTrusted(X509Certificate[] c, String t, java.net.Socket s) {}
        public void checkClientTrusted(X509Certificate[] c, String t, SSLEngine e) {}
        public void checkServerTrusted(X509Certificate[] c, String t, SSLEngine e) {}
        public X509Certificate[] getAcceptedIssuers() { return new X509Certificate[0]; }
    }};

    static SSLContext context(String keystore) throws Exception {
        KeyManager[] keys = null;
        if (keystore != null) {
            KeyStore store = KeyStore.getInstance("PKCS12");
            store.load(new FileInputStream(keystore), "secret".toCharArray());
            KeyManagerFactory factory = KeyManagerFactory.getInstance("SunX509");
            factory.init(store, "secret".toCharArray());
            keys = factory.getKeyManagers();
        }
        SSLContext made = SSLContext.getInstance("TLS");
        made.init(keys, ANYBODY, null);
        return made;
    }

    static String describe(SSLSocket socket) {
        return socket.getSession().getProtocol() + " " + socket.getSession().getCipherSuite();
    }

    static void client(String[] words) throws Exception {
        try (SSLSocket socket = (SSLSocket) context(null).getSocketFactory().createSocket(
                 "localhost", Integer.parseInt(words[1]))) {
            socket.setSoTimeout(10000);
            socket.setEnabledProtocols(new String[] {words[2]});
            socket.setEnabledCipherSuites(new String[] {words[3]});
            socket.startHandshake();
            socket.getOutputStream().write("GET / HTTP/1.0\r\n\r\n".getBytes());
            String answer = new String(socket.getInputStream().readAllBytes());
            System.out.println(describe(socket) + " " + answer.replace("\r\n", "|").trim());
        }
    }

    static void server(String[] words) throws Exception {
        try (SSLServerSocket listener = (SSLServerSocket) context(words[4]).getServerSocketFactory()
                 .createServerSocket(Integer.parseInt(words[1]))) {
            listener.setEnabledProtocols(new String[] {words[2]});
            listener.setEnabledCipherSuites(new String[] {words[3]});
            listener.setSoTimeout(10000);
            System.out.println("listening");
            try (SSLSocket socket = (SSLSocket) listener.accept()) {
                socket.setSoTimeout(10000);
                BufferedReader reader = new BufferedReader(new InputStreamReader(socket.getInputStream()));
                while (!reader.readLine().isEmpty()) {}
                socket.getOutputStream().write(("HTTP/1.0 200 OK\r\n\r\n" + describe(socket) + "\n").getBytes());
            }
            System.out.println("served");
        }
    }

    public static void main(String[] args) throws Exception {
        List<String> kept = new ArrayList<>(Arrays.asList(
            Security.getProperty("jdk.tls.disabledAlgorithms").split("\\s*,\\s*")));
        kept.retainAll(List.of("DSA", "DiffieHellman"));
        Security.setProperty("jdk.tls.disabledAlgorithms", String.join(", ", kept));
        System.out.println("without " + kept);
        Security.setProperty("jdk.certpath.disabledAlgorithms", "");
        Security.setProperty("jdk.tls.legacyAlgorithms", "");
        BufferedReader input = new BufferedReader(new InputStreamReader(System.in));
        for (String line; (line = input.readLine()) != null;) {
            String[] words = line.split(" ");
            try {
                if (words[0].equals("client")) client(words);
                else server(words);
            } catch (Exception problem) {
                System.out.println("failed: " + problem);
            }
        }
    }
}
