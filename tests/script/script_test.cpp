/*
 * Runs small scripts to pin down the language itself: operators, loops, subroutines, includes,
 * compiled code and the traces of errors. Scripts print by leaving values, which are joined to one
 * text, so the expected text shows both the results and the order of the steps. Variables and
 * subroutines live on between runs of a test, and several checks rely on that to see whether an
 * early exit or an error left the evaluator in order.
 */
#include "script/script_fixture.h"

TEST_F(ScriptTest, EvaluatesExpressionsInTheOrderOfTheirOperators) {
  Set("volatile.x", "7");
  Set("volatile.rows.a", "1");
  // The dot binds more loosely than + and *: volatile.x + 1 . ' ' is 7 + 1 and then a blank. In
  // the second entry 8 / 4 % 3 goes from left to right and gives 2, so the sum is 1 + 6 - 2 = 5. A
  // node used as text gives its path, which is empty for the root. An unknown escape such as \d
  // keeps its backslash.
  ExpectValues({
      {"10 - 3 - 2", "5"},
      {"1 + 2 * 3 - 8 / 4 % 3", "5"},
      {"(1 + 2) * 3", "9"},
      {"1 + 1 == 2 and 2 < 1 or 'a' lt 'b'", "true"},
      {"-2 * 3 . '|' . - (1 + 1)", "-6|-2"},
      {"2147483647 + 1", "-2147483648"},
      {"2147483648 + 1", "2147483649"},
      {".5 + 1.25", "1.75"},
      {"'a' . volatile.x . \"b\"", "a7b"},
      {"volatile.x + 1 . ' ' . !false . ?'volatile.y'", "8 truefalse"},
      {"'volatile'{'r' . 'ows'}{'a'}", "volatile.rows.a"},
      {"@'volatile'{'x'} + @('volatile.rows'['0' + 0])", "8"},
      {"'volatile.rows'?{'a'} . 'volatile.rows'?{'b'}", "truefalse"},
      {"$('volatile.' . 'x')", "7"},
      {"'it\\'s' . \"\\\\ \\n\\d\"", "it's\\ \n\\d"},
      {"#* a *# 1 # b\n + 1 #", "2"},
      {"true; 'x'; null == null", "truextrue"},
      {"node_parent('volatile') . 'x'", "x"},
      {"", ""},
  });
}

TEST_F(ScriptTest, LoopsAndLeavesThem) {
  Set("volatile.rows.a", "1");
  Set("volatile.rows.b", "2");
  Set("volatile.rows.c", "3");
  // A "next" in a for loop still does the step, so 2 is left out and 3 follows. A semicolon may
  // stand before else, but elsewhere must not be taken for one. A loop over nodes skips b, deleted
  // before its turn, and doesn't reach d, added on the way. A "last" leaves just the inner of two
  // loops.
  ExpectValues({
      {"if 1 == 2 then 'x' else if true then 'y' else 'z'", "y"},
      {"if (false) then ('x'); else ('y'); 'z'", "yz"},
      {"int i = 0; while (i < 3) (i++; i . ',')", "1,2,3,"},
      {"int i; for (i = 0; i < 9; i++) (if i == 2 then next; if i == 4 then last; i)", "013"},
      {"node r; foreach r 'volatile.rows' (@r . ',')", "1,2,3,"},
      // A variable that holds the nodes may be called like a built-in.
      {"node r; node sort = 'volatile.rows'; foreach r sort (@r)", "123"},
      {"string r; foreach r 'volatile.rows' (r . ',')", "volatile.rows.a,volatile.rows.b,volatile.rows.c,"},
      {"node r; foreach r 'volatile.rows' (@r; delete_node('volatile.rows.b'); volatile.rows.d = 1)", "13"},
      {"'a'; return; 'b'", "a"},
      {"int elsewhere = 1; if true then 'x'; elsewhere = 2; elsewhere", "x2"},
      {"int i = 0; while (true) (while (true) (i++; last); if i == 3 then last); i", "3"},
  });
  EXPECT_EQ(Run("'a'"), "a") << "a flag was left behind";
}

TEST_F(ScriptTest, SubroutinesHaveFramesOfTheirOwn) {
  // In count() the variable mine belongs to each call, so the calls print 0 to 3 on their way
  // back. In the last entry the empty even() lets odd() be read first; its later definition then
  // answers, and odd(7) counts down to even(0).
  const Case cases[] = {
      {"subroutine(sub(int a, int b), (a - b)); sub(10, sub(5, 3))", "8"},
      {"subroutine(fib(int n), (if n < 2 then n else fib(n - 1) + fib(n - 2))); fib(15)", "610"},
      {"subroutine(count(int n), (int mine = n; if n > 0 then count(n - 1); mine)); count(3)", "0123"},
      // What leaves a body early takes the frame with it. "next" goes on to the loop of the caller.
      {"subroutine(f(int x), (x; return; 'never')); int x = 1; f(2) . x", "21"},
      {"subroutine(skip(int x), (if x == 1 then next)); int i; for (i = 0; i < 3; i++) (skip(i); i)", "02"},
      {"subroutine(stop(int x), (last)); int x = 5; while (true) (stop(1); 'never'); x", "5"},
      {"subroutine(name(node n), (@n = 'set')); name('volatile.target'); volatile.target", "set"},
      // A definition that runs later takes the place of an older one, also for calls read before.
      {"subroutine(v(), ('old')); subroutine(show(), (v())); show(); subroutine(v(), ('new')); show()", "oldnew"},
      {"subroutine(even(int n), ('')); subroutine(odd(int n), (if n == 0 then 'odd' else even(n - 1)));"
       "subroutine(even(int n), (if n == 0 then 'even' else odd(n - 1))); odd(7)",
       "even"},
  };
  // The subroutine name() writes through the node it is given, so that node has to exist.
  Set("volatile.target", "");
  for (const Case& c : cases) EXPECT_EQ(Run(c.script), c.value) << c.script;

  // Recursion without end has to become an error of the script before the stack of the process
  // runs out.
  EXPECT_EQ(Run("subroutine(endless(int n), (endless(n + 1))); endless(0)"),
            "The script calls itself without end, or is nested too deeply");
  // The frames of the abandoned calls must be gone, so that a new variable works as usual.
  EXPECT_EQ(Run("int x = 3; x"), "3");
}

TEST_F(ScriptTest, ErrorsNameTheSubroutineAndItsCallers) {
  Set("lib.a", "subroutine(inner(string s),\n  (s;\n   evaluate('lib')));\nsubroutine(outer(), (inner('x')));");
  Set("lib.b", "include 'lib.a';\nint x = 1;\n\nouter()");
  EXPECT_EQ(RunNode("lib.b"), "evaluate() needs what compile() has returned");
  // What precedes the trace is cut off. If the line were missing, substr() would throw.
  EXPECT_EQ(traceback.substr(traceback.find("\n    Error")),
            "\n    Error occurred in Tivlex in subroutine inner() at lib.a:3"
            "\n          called from Tivlex subroutine outer() at lib.a:4"
            "\n          called from Tivlex at lib.b:4");
  EXPECT_EQ(Run("x"), "1") << "the frame of the caller is back";
}

TEST_F(ScriptTest, IncludesEachTextOnce) {
  Set("lib.one", "'1'; int shared = 5;");
  Set("lib.two", "include 'lib.one'; '2'");
  // lib.one prints its 1 once, although lib.two includes it again, and its variable is visible to
  // the script that includes it: 1, 2 and 5.
  EXPECT_EQ(Run("include 'lib.one'; include('lib.two'); shared"), "125");
  Set("lib.circle", "include 'lib.back'");
  Set("lib.back", "include 'lib.circle'");
  // The first 38 characters are enough to tell the error and the node that closes the circle.
  EXPECT_EQ(Run("include lib.circle").substr(0, 38), "Syntax error: lib.circle includes itse");
}

TEST_F(ScriptTest, CompiledCodeRunsInPlace) {
  // The code is compiled once, before volatile.k has a value, and reads it anew at each run. First
  // it prints x; then k is true, and the "last" within the compiled code ends the loop around
  // evaluate().
  EXPECT_EQ(Run("node c = compile('if volatile.k then last; volatile.k'); volatile.k = 'x'; evaluate(c);"
                "while (true) (volatile.k = 'true'; evaluate(c); 'never')"),
            "x");
  // The parsed form is a tree of nodes: the sum holds its type and two operands, and the second
  // operand is the call with its own type and text.
  EXPECT_EQ(Run("node t = get_parsed_node(compile('1 + length(\"ab\")'));"
                "@t{'type'} . @t{'value1'} . @t{'value2'}{'type'} . @t{'value2'}{'string'}"),
            "add1lengthab");
  EXPECT_EQ(Run("evaluate('volatile')"), "evaluate() needs what compile() has returned");
}

TEST_F(ScriptTest, LongExpressionsAreNotDeepOnes) {
  // 20000 repetitions would exceed the limit on nesting if each added a level.
  const auto repeat = [](const std::string& text) {
    std::string all;
    for (int i = 0; i < 20'000; i++) all += text;
    return all;
  };
  EXPECT_EQ(Run("length('a'" + repeat(" . 'a'") + ")"), "20001");
  // The value that decides stands at the far end, so the whole chain has to be evaluated.
  EXPECT_EQ(Run("false" + repeat(" or false") + " or true"), "true");
  EXPECT_EQ(Run("true" + repeat(" and true") + " and false"), "false");
  // x is 1, so each condition fails and the last else is reached.
  EXPECT_EQ(Run("int x = 1;" + repeat("if (x == 0) then 'a' else ") + "'b'"), "b");
  // Operands of other operations lie one in the other.
  EXPECT_EQ(Run("1" + repeat(" + 1")), "The script calls itself without end, or is nested too deeply");
}
