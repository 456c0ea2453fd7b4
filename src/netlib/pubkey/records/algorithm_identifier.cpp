/*
 * Defines the special members of AlgorithmIdentifier where PssParameters is a complete type, which
 * the unique_ptr needs to copy or delete one.
 */
#include "netlib/pubkey/records/algorithm_identifier.h"

namespace tarn::pubkey {

AlgorithmIdentifier::AlgorithmIdentifier() = default;
AlgorithmIdentifier::~AlgorithmIdentifier() = default;

AlgorithmIdentifier::AlgorithmIdentifier(const char* oid) : algorithm(oid) {}

AlgorithmIdentifier::AlgorithmIdentifier(const AlgorithmIdentifier& other)
    : algorithm(other.algorithm),
      parameters(other.parameters),
      pss_params(other.pss_params ? std::make_unique<PssParameters>(*other.pss_params) : nullptr) {}

AlgorithmIdentifier::AlgorithmIdentifier(AlgorithmIdentifier&& other) noexcept = default;
AlgorithmIdentifier& AlgorithmIdentifier::operator=(AlgorithmIdentifier&& other) noexcept = default;

AlgorithmIdentifier& AlgorithmIdentifier::operator=(const AlgorithmIdentifier& other) {
  // The copy is finished before anything here changes, so assigning an object to itself, or from a
  // part of its own pss_params, works.
  return *this = AlgorithmIdentifier(other);
}

}  // namespace tarn::pubkey
