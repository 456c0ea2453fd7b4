// What the two programs take on their command lines, beside the port.
#pragma once

#include <fstream>
#include <iostream>
#include <iterator>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "netlib/base/component/component_base.h"
#include "netlib/pki/formats/store_type.h"
#include "netlib/sockets/transport_settings.h"

namespace tarn {

// "--name value" or, for the flags, "--name".
class Options {
 public:
  Options(int count, char** words, std::set<std::string> flags) {
    for (int i = 1; i < count; ++i) {
      const std::string word = words[i];
      if (!word.starts_with("--"))
        others.push_back(word);
      else if (flags.contains(word))
        values_.emplace(word, "");
      else if (i + 1 < count)
        values_.emplace(word, words[++i]);
    }
  }

  bool Has(const char* name) const { return values_.contains(name); }
  std::string Get(const char* name, const char* otherwise = "") const {
    const auto found = values_.find(name);
    return found != values_.end() ? found->second : otherwise;
  }

  // Applies what clients and servers have in common: "--set Name=Value" any number of times, "--ca FILES", "--platform".
  template <typename Component>
  bool ApplyTo(Component& component) const {
    std::vector<std::string> settings;
    settings.push_back(std::string("UseInternalSecurityAPI=") + (Has("--platform") ? "False" : "True"));
    if (Has("--ca")) settings.push_back("SSLServerCACerts=" + Get("--ca"));
    const auto [first, last] = values_.equal_range("--set");
    for (auto given = first; given != last; ++given) settings.push_back(given->second);
    const char* ignored = nullptr;
    for (const std::string& setting : settings)
      if (component.ConfigText(setting.c_str(), &ignored) != 0) {
        std::cerr << setting << ": " << component.LastErrorText() << "\n";
        return false;
      }
    return component.SetSslProvider(Has("--platform") ? SecurityProvider::kPlatform
                                                      : SecurityProvider::kAutomatic) == 0;
  }

  // "--certificate FILE" of any format, or as PEM with "--key FILE"; "--password TEXT", "--subject TEXT".
  CertificateChoice Certificate() const {
    if (!Has("--certificate")) return {};
    CertificateChoice choice = {.store_type = pki::StoreType::kAuto,
                                .store = Get("--certificate"),
                                .password = Get("--password"),
                                .subject = Get("--subject", "*")};
    if (Has("--key")) {
      choice.store_type = pki::StoreType::kPemBytes;
      choice.store = ReadFile(Get("--certificate")) + "\n" + ReadFile(Get("--key"));
    }
    return choice;
  }

  static std::string ReadFile(const std::string& name) {
    std::ifstream file(name, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
  }

  std::vector<std::string> others;

 private:
  std::multimap<std::string, std::string> values_;
};

}  // namespace tarn
