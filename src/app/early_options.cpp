/*
 * Takes the leading mode words and the options -laid and -mpi out of the arguments, so that the
 * words left over are the ordinary command line behind the program's name.
 */
#include "app/early_options.h"

#include <cstdlib>

// A leading word counts only in its turn: "subordinate debug" sets both, after "debug" a "subordinate" is an
// ordinary argument.
static void TakeLeadingWord(std::vector<sstring>& words, const char* word, bool& flag) {
  if (words.size() < 2 || !(words[1] == word)) return;
  flag = true;
  words.erase(words.begin() + 1);
}

static void TakeOptionsWithValue(ProcessArguments& arguments) {
  std::vector<sstring>& words = arguments.words;
  // After a removal i stays, as the next word has moved there: "korvane -laid /d -mpi 12 x" leaves
  // "korvane x". An option at the very end has no value and stays a word.
  for (size_t i = 1; i + 1 < words.size();) {
    const sstring& value = words[i + 1];
    if (words[i] == "-laid") {
      arguments.logAnalysisInfoDirectory = value;
    } else if (words[i] == "-mpi") {
      arguments.masterProcessId = std::strtol(value.c_str(), nullptr, 10);
    } else {
      i++;
      continue;
    }
    // Only now, because value refers into this vector.
    words.erase(words.begin() + i, words.begin() + i + 2);
  }
}

ProcessArguments TakeEarlyOptions(std::vector<sstring> words) {
  ProcessArguments arguments;
  arguments.words = std::move(words);
  if (arguments.words.empty()) arguments.words.push_back("korvane");

  TakeLeadingWord(arguments.words, "subordinate", arguments.subordinate);
  TakeLeadingWord(arguments.words, "debug", arguments.debugFile);
  TakeLeadingWord(arguments.words, "background", arguments.background);
  TakeLeadingWord(arguments.words, "noncgi", arguments.noncgi);
  TakeLeadingWord(arguments.words, "page_worker", arguments.pageWorker);
  TakeOptionsWithValue(arguments);
  return arguments;
}
