// Who makes cabinets, with other people's programs: gcab packs them, openssl makes the certificates, osslsigncode signs.
#pragma once

#include <doctest/doctest.h>

#include <cstdlib>
#include <filesystem>
#include <string>

namespace tarn {

class Maker {
 public:
  // Works in the folder, which it makes.
  explicit Maker(std::string folder) : folder_(std::move(folder)) {
    std::filesystem::create_directories(folder_);
    Run("openssl ecparam -name prime256v1 -genkey -noout -out key.pem");
    Run("printf 'extendedKeyUsage=codeSigning\\nkeyUsage=digitalSignature\\n' >signer.ext");
  }

  void Run(const std::string& command) const {
    const std::string line = "cd " + folder_ + " && { " + command + "; } >out 2>&1 </dev/null";
    REQUIRE_MESSAGE(std::system(line.c_str()) == 0, command);
  }

  // A root of its own.
  void MakeAuthority(const std::string& name) const {
    Run("openssl req -x509 -new -key key.pem -days 9 -subj '/CN=Root of " + name + "' -out " + name +
        ".pem -addext keyUsage=critical,keyCertSign,cRLSign");
  }
  void MakeSigner(const std::string& name, const std::string& authority, const std::string& subject) const {
    Run("openssl req -new -key key.pem -subj '" + subject +
        "' -out request && openssl x509 -req -days 9 -in request -CA " + authority +
        ".pem -CAkey key.pem -CAcreateserial -extfile signer.ext -out " + name + ".pem");
  }

  // Everything in the folder `files`.
  void Pack(const std::string& cabinet, const std::string& files, const std::string& options = "-z") const {
    const std::string out = std::filesystem::absolute(folder_ + "/" + cabinet);
    Run("cd " + files + " && rm -f " + out + " && gcab -c " + options + " " + out +
        " $(find * -type f | sort)");
  }
  void Sign(const std::string& from, const std::string& to, const std::string& signer,
            const std::string& options = "") const {
    Run("rm -f " + to + " && osslsigncode sign -certs " + signer + ".pem -key key.pem -in " + from +
        " -out " + to + " " + options);
  }

  std::string Host(const std::string& name) const { return folder_ + "/" + name; }

 private:
  const std::string folder_;
};

}  // namespace tarn
