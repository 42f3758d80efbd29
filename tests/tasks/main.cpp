#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstring>

// The tests run tasks in processes of their own, which are copies of the running program. Such a copy only tells how
// it was called: it appends its arguments, as one line, to the file "calls" of the installation that it was given.
// An argument "-status" says how it ends.
static int RecordCall(int argc, char** argv, const std::string& installation) {
  std::string line;
  int status = 0;
  for (int i = 1; i < argc && strcmp(argv[i], "-laid") != 0; i++) {
    line += line.empty() ? argv[i] : std::string("|") + argv[i];
    if (strcmp(argv[i], "-status") == 0) status = atoi(argv[i + 1]);
  }
  line += '\n';
  const int file = open((installation + "calls").c_str(), O_WRONLY | O_APPEND | O_CREAT, 0666);
  return write(file, line.data(), line.size()) > 0 ? status : 99;
}

int main(int argc, char** argv) {
  for (int i = 1; i + 1 < argc; i++) {
    if (strcmp(argv[i], "-laid") == 0) return RecordCall(argc, argv, argv[i + 1]);
  }
  testing::InitGoogleTest(&argc, argv);
  return RUN_ALL_TESTS();
}
