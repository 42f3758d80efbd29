/*
 * Checks the arithmetic, comparisons and number conversions of scripts, mostly at the edges where
 * 32 bits, 64 bits, floats and texts meet. The scripts are evaluated one by one and their results
 * compared as text; floats are compared within the script, which avoids depending on how they are
 * printed.
 */
#include "script/builtins_fixture.h"

using BuiltinsNumbersTest = BuiltinsTest;

TEST_F(BuiltinsNumbersTest, CalculatesInTheTypeOfTheOperands) {
  SetNodeString(state.volatileNode, "size", "");
  // The text setter above creates the node, so that FindSubnode() has something to find. The
  // number is above 2147483647, the largest in 32 bits with a sign.
  Value(uint64_t{3'000'000'000}).StoreIn(state.volatileNode->FindSubnode("size"));
  // A text counts as a whole number unless it needs 64 bits, so '0.5' is 0, and dividing by 0
  // gives 0. The smallest number divided by -1 has no 32-bit result and is undefined in C++, so it
  // needs a case of its own. Plain ints wrap, while '2000000000' * 2 grows to 4000000000 and stays
  // wide in n.
  ExpectValues({
      // 32 bits, which wrap; the looks of a text make no float.
      {"2147483647 + 1", "-2147483648"},
      {"'1.5' + '1'", "2"},
      {"7 / 2", "3"},
      {"-7 / 2", "-3"},
      {"7 / 0", "0"},
      {"7 / '0.5'", "0"},
      {"(-2147483647 - 1) / -1", "-2147483648"},
      {"-7 % 3", "-1"},
      {"7 % 0", "0"},
      {"(-2147483647 - 1) % -1", "0"},
      {"-'12 apples'", "-12"},
      // A float makes a float.
      {"1.5 + '1' == 2.5", "true"},
      {"7.0 / 2 == 3.5", "true"},
      {"-(0.5) + 0.5 == 0", "true"},
      // A size keeps its 64 bits.
      {"volatile.size + 1", "3000000001"},
      {"volatile.size / 1000000", "3000"},
      {"5 - volatile.size < 0", "true"},
      {"volatile.size > 2147483647", "true"},
      {"now_us() / 1000000 - now() < 2", "true"},
      // So does a text that needs them, or whose result does, such as a field of the log.
      {"'3000000000' + 1", "3000000001"},
      {"'3000000000' / 1024", "2929687"},
      {"'2000000000' * 8", "16000000000"},
      {"'-3000000000' < '-5'", "true"},
      {"'3000000000' > '2999999999'", "true"},
      {"-'3000000000' == -3000000000", "true"},
      {"int n = '2000000000' * 2; n = n + 1; n", "4000000001"},
  });
}

TEST_F(BuiltinsNumbersTest, ComparesNumbersNotTexts) {
  // As texts '10' would come before '9'. A comparison with a value that is not a number is false,
  // except for !=.
  ExpectValues({
      {"'10' < '9'", "false"},
      {"'10' >= '9'", "true"},
      {"'1' == '1.0'", "true"},
      {"1 != 1", "false"},
      {"1 < 1.5", "true"},
      {"1 < asin(2)", "false"},  // not a number
      {"1 >= asin(2)", "false"},
      {"1 != asin(2)", "true"},
  });
}

TEST_F(BuiltinsNumbersTest, ConvertsAnglesAddressesAndBases) {
  // The parts of an address fill the number from the top: '10.1' is 10 * 16777216 + 1 * 65536 =
  // 167837696. Hexadecimal numbers are 32 bits with a sign, so FFFFFFFF and -1 turn into each
  // other.
  ExpectValues({
      {"sin(0) + cos(0) + tan(0) == 1", "true"},
      {"atan2(1, 0) == asin(1) and acos(0) == asin(1)", "true"},
      {"ip_address_to_int('255.255.255.255') == 4294967295.0", "true"},
      {"ip_address_to_int('10.1') == 167837696", "true"},
      {"convert_base('ff', 16, 10)", "255"},
      {"convert_base('FFFFFFFF', 16, 10)", "-1"},
      {"convert_base(255, 10, 16)", "ff"},
      {"convert_base('-1', 10, 16)", "ffffffff"},
      {"convert_base('none', 16, 10)", "0"},
  });
  ExpectErrors({{"convert_base('1', 16, 2)", "convert_base() currently only supports base 16 to base 10"}});
}
