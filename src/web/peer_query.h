#pragma once

#include "web/page_request.h"

class RunContext;

// Servers ask each other for log entries, which merged profiles show together:
//
//   GET /ksqlquery?p=site&q=select%20*%20from%20main_table HTTP/1.0
//   Korvane-Proof: SECONDS HEX        see peer_proofs.h
//
// The answer tells the numbering of the rows (see SQLDatabase::ReadRowNumbering) in "Korvane-Rows" and has a proof,
// too. Its body is the lines of printed_rows.h, each as LENGTH CR LF LINE CR LF. What cannot be answered gets another
// status than 200 and a line of text that says why.
bool IsPeerQuery(const HttpRequest& request);
HttpAnswer AnswerPeerQuery(RunContext& ctx, const PageRequest& request);
