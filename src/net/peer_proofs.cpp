#include "net/peer_proofs.h"

#include <charconv>
#include <cstdlib>

#include "base/digests.h"

// By so much the clocks of two machines may differ. Who overhears a request can repeat it so long.
constexpr int64_t mostSeconds = 300;

static std::string Sign(const std::string& secret, std::string_view target, std::string_view seconds) {
  return SignWithKey(secret, "ksqlquery " + std::string(seconds) + " " + std::string(target));
}

std::string MakeRequestProof(const std::string& secret, std::string_view target, time_t now) {
  const std::string seconds = std::to_string(now);
  return seconds + " " + Sign(secret, target, seconds);
}

ProofState CheckRequestProof(const std::string& secret, std::string_view target, std::string_view proof, time_t now) {
  const std::string_view seconds = proof.substr(0, proof.find(' '));
  if (!EqualInConstantTime(proof, std::string(seconds) + " " + Sign(secret, target, seconds))) return ProofState::Wrong;
  int64_t time = 0;
  std::from_chars(seconds.data(), seconds.data() + seconds.size(), time);
  return std::abs(time - now) > mostSeconds ? ProofState::Late : ProofState::Right;
}

std::string MakeAnswerProof(const std::string& secret, std::string_view requestProof, std::string_view numbering) {
  return SignWithKey(secret, "answer " + std::string(requestProof) + " " + std::string(numbering));
}
