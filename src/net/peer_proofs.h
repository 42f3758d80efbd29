#pragma once

#include <ctime>
#include <string>
#include <string_view>

// With these a server that asks another one for log entries, and the one that answers, prove to each other that they
// know the shared secret. They say nothing about the entries, which travel as they are.

// The value of "Korvane-Proof" for a request with this target: "SECONDS HEX".
std::string MakeRequestProof(const std::string& secret, std::string_view target, time_t now);
enum class ProofState { Right, Wrong, Late };
ProofState CheckRequestProof(const std::string& secret, std::string_view target, std::string_view proof, time_t now);
// The proof of the answer to a request.
std::string MakeAnswerProof(const std::string& secret, std::string_view requestProof, std::string_view numbering);
