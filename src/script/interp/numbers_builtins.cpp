// Arithmetic, numerical comparisons, trigonometry and the number forms of addresses and hexadecimal texts.

#include <charconv>
#include <cmath>
#include <cstdlib>
#include <functional>

#include "base/errors.h"
#include "base/ip_address.h"
#include "config/display_format.h"
#include "script/interp/builtin.h"

namespace {

bool FitsInt32(int64_t number) {
  return number == static_cast<int32_t>(number);
}

// How two operands are worked with: as floats when one of them is a float; as 64-bit whole numbers when one does not
// fit 32 bits, or is a size, a time or a node (so that "==" tells nodes apart); otherwise as 32-bit ones. Their results
// wrap around, but not those of texts, such as the fields of the log.
struct Operands {
  explicit Operands(Call& call)
      : left(call.Argument(0)),
        right(call.Argument(1)),
        floating(left.IsFloat() || right.IsFloat()),
        leftNumber(left.Int64()),
        rightNumber(right.Int64()),
        wide(IsWide(left, leftNumber) || IsWide(right, rightNumber)) {}

  // The result in the type of the operation. It comes unsigned because signed numbers must not overflow in C++.
  Value Result(uint64_t result) const {
    const auto number = static_cast<int64_t>(result);
    const bool wraps = !wide && !left.IsText() && !right.IsText();
    if (wraps || (!wide && FitsInt32(number))) return static_cast<int32_t>(result);
    if (number >= 0) return result;
    return number >= INT32_MIN ? Value(static_cast<int32_t>(number)) : Value(static_cast<double>(number));
  }

  const Value& left;
  const Value& right;
  const bool floating;
  const int64_t leftNumber, rightNumber;

 private:
  static bool IsWide(const Value& operand, int64_t number) {
    return operand.Type() == NodeType::Uint64 || operand.Type() == NodeType::NodeReference || !FitsInt32(number);
  }

  const bool wide;
};

}  // namespace

template <class Relation>
static Value Compare(Call& call) {
  Operands operands(call);
  if (operands.floating) return Relation()(operands.left.Float(), operands.right.Float());
  return Relation()(operands.leftNumber, operands.rightNumber);
}

template <class Operation>
static Value Calculate(Call& call) {
  Operands operands(call);
  if (operands.floating) return Operation()(operands.left.Float(), operands.right.Float());
  return operands.Result(
      Operation()(static_cast<uint64_t>(operands.leftNumber), static_cast<uint64_t>(operands.rightNumber)));
}

// Scripts work out shares of totals that may be 0: that gives 0 and no error.
static Value Divide(Call& call) {
  Operands operands(call);
  if (operands.right.Float() == 0) return 0;
  if (operands.floating) return operands.left.Float() / operands.right.Float();
  const int64_t divisor = operands.rightNumber;
  if (divisor == 0) return 0;  // a text such as "0.5"
  if (divisor == -1) return operands.Result(0 - static_cast<uint64_t>(operands.leftNumber));
  return operands.Result(static_cast<uint64_t>(operands.leftNumber / divisor));
}

static Value Modulus(Call& call) {
  Operands operands(call);
  const int64_t divisor = operands.rightNumber;
  if (divisor == 0 || divisor == -1) return 0;
  return operands.Result(static_cast<uint64_t>(operands.leftNumber % divisor));
}

static Value Negate(Call& call) {
  const Value& operand = call.Argument(0);
  if (operand.IsFloat()) return -operand.Float();
  const int64_t number = operand.Int64();
  return FitsInt32(number) ? Value(static_cast<int32_t>(0 - static_cast<uint32_t>(number)))
                           : Value(static_cast<int64_t>(0 - static_cast<uint64_t>(number)));
}

template <double (*function)(double)>
static Value Apply(Call& call) {
  return function(call.Float(0));
}

static Value ArcTangentOfQuotient(Call& call) {
  double y = call.Float(0);
  return std::atan2(y, call.Float(1));
}

// A float, so that addresses from 128.0.0.0 up stay positive.
static Value AddressToNumber(Call& call) {
  return static_cast<double>(IPStringToNumber(call.Text(0)));
}

static Value ConvertBase(Call& call) {
  const Value& value = call.Argument(0);
  int from = call.Int(1);
  int to = call.Int(2);
  if (from == 16 && to == 10) {
    std::string digits(value.Text(call.ctx));
    return std::to_string(static_cast<int32_t>(std::strtoul(digits.c_str(), nullptr, 16)));
  }
  if (from == 10 && to == 16) {
    char digits[8];
    auto end = std::to_chars(digits, std::end(digits), static_cast<uint32_t>(value.Int()), 16).ptr;
    return std::string(digits, end);
  }
  throw PlainError(
      "convert_base() currently only supports base 16 to base 10 conversion, and base 10 to base 16 conversion");
}

// A value as reports show it: see FormatByDisplayType.
static Value Format(Call& call) {
  const std::string value(call.Text(0));
  return FormatByDisplayType(call.ctx, value.c_str(), std::string(call.Text(1)).c_str());
}

static const PureBuiltinFamily numbersBuiltins{
    {"numerical_equal", Compare<std::equal_to<>>},
    {"numerical_not_equal", Compare<std::not_equal_to<>>},
    {"numerical_less_than_or_equal", Compare<std::less_equal<>>},
    {"numerical_less_than", Compare<std::less<>>},
    {"numerical_greater_than_or_equal", Compare<std::greater_equal<>>},
    {"numerical_greater_than", Compare<std::greater<>>},
    {"add", Calculate<std::plus<>>},
    {"subtract", Calculate<std::minus<>>},
    {"multiply", Calculate<std::multiplies<>>},
    {"divide", Divide},
    {"modulus", Modulus},
    {"negate", Negate},
    {"sin", Apply<std::sin>},
    {"cos", Apply<std::cos>},
    {"tan", Apply<std::tan>},
    {"asin", Apply<std::asin>},
    {"acos", Apply<std::acos>},
    {"atan", Apply<std::atan>},
    {"atan2", ArcTangentOfQuotient},
    {"ip_address_to_int", AddressToNumber},
    {"convert_base", ConvertBase},
    {"format", Format},
};
