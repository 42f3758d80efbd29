#pragma once

#include <deque>
#include <exception>
#include <memory>
#include <string>

#include "loading/merging/merged_entries.h"
#include "loading/merging/subprofiles.h"
#include "net/sockets.h"

// Fetches the log entries of one subprofile, piece by piece: from its database, when that is here, or from its server
// (see web/peer_query.h). All that goes wrong there is raised as an error whose message names the subprofile.
class SubprofileRows {
 public:
  // The rows behind the first ones, which are known.
  SubprofileRows(RunContext& ctx, const Subprofile& subprofile, const SubprofileMark& known);

  // Finds out whether its server answers; otherwise Read fails at once. Any number of threads may do this, each for
  // another subprofile.
  void LookForServer();
  // How many it has at present, with those that are known.
  uint64_t CountRows();

  struct Piece {
    std::string numbering;     // of its rows, see SQLDatabase::ReadRowNumbering
    bool hasKnownRows = true;  // not when others have taken their place, as from a backup
    std::string lastRow;       // a digest; "" when no row has come
    bool isLast = false;       // the subprofile has no more at present
  };
  // After an error neither this object nor the entries are of any more use.
  Piece Read(MergedEntries& entries);

 private:
  struct Request {
    uint64_t first = 0, end = 0;  // of the rows, from 0
    std::string statement;
    std::string target{};
    std::string proof{};
    std::unique_ptr<PISocket> socket{};
  };
  struct AnswerHead {
    std::string status;  // "200 OK"
    std::string type, numbering, proof;
    uint64_t length = 0;  // of what follows the head
  };

  void Ask();
  void Start(Request& request);
  void Send(Request& request);
  AnswerHead ReadHead(PISocket& socket);
  AnswerHead WaitForAnswer(Request& request);
  void CheckAnswer(const Request& request, const AnswerHead& answer);
  std::string Receive(Request& request, const LineSink& take);
  std::string Answer(Request& request, const LineSink& take);
  Piece ReadPiece(MergedEntries& entries);

  RunContext& ctx;
  const Subprofile subprofile;
  const SubprofileMark known;
  std::string secret;
  uint64_t nextRow;  // to ask for
  uint64_t rowsAtOnce;
  std::exception_ptr silence;  // why there is no answer
  bool hasMany = false;        // so that it pays to ask for the next ones before these are here
  std::deque<Request> underWay;
};
