/*
 * Carries typed values between nodes and builtins: a value is read from a node, converted on
 * request and written to another node. The type tells which member of the content counts, and the
 * text member holds characters that the value owns or has rendered. Data needs extra care, because
 * each value owns a separately allocated shared pointer to the buffer, and construction, copying,
 * moving and release must agree on that. Numeric conversions give 0 for types without a number.
 */
#include "script/interp/value.h"

#include <charconv>
#include <limits>

#include "base/errors.h"
#include "base/truncate.h"
#include "config/config_node.h"
#include "config/process_state.h"

Value::Value(std::shared_ptr<DataBuffer> data) : type(NodeType::Data) {
  content.data = new std::shared_ptr<DataBuffer>(std::move(data));
}

// Keeps only the view, so the characters must outlive the value or its use.
Value Value::Borrowed(std::string_view text, TextKind kind) {
  Value value;
  value.textKind = kind;
  value.isBorrowed = true;
  value.content.borrowed = text;
  return value;
}

// Keeps the node's own type, so a number does not pass through text. The node must not be null.
Value Value::Of(ConfigNode* node) {
  switch (node->GetType()) {
    case NodeType::Bool:
      return node->GetBoolValue();
    case NodeType::Int:
      return node->GetInt64Value();
    case NodeType::Uint64:
      return node->GetUint64Value();
    case NodeType::Float:
      return node->GetFloatValue();
    case NodeType::Table:
      return node->GetTableValue();
    case NodeType::Data:
      return node->GetDataValue();
    case NodeType::NodeReference:
      return node->GetNodeValue();
    default:
      return {node->GetText(), node->GetTextKind()};
  }
}

Value::Value(const Value& other)
    : type(other.type),
      isBorrowed(other.isBorrowed),
      textKind(other.textKind),
      content(other.content),
      text(other.text) {
  // The member copy above took over the pointer itself. Without a shared pointer of its own, this
  // value and the other would both delete the same one; the buffer remains shared.
  if (type == NodeType::Data) content.data = new std::shared_ptr<DataBuffer>(*other.content.data);
}

// The source becomes an unborrowed string, so it no longer counts as owner of the data pointer
// that moved here.
Value::Value(Value&& other) noexcept
    : type(std::exchange(other.type, NodeType::String)),
      isBorrowed(std::exchange(other.isBorrowed, false)),
      textKind(other.textKind),
      content(other.content),
      text(std::move(other.text)) {}

// The parameter is already a copy or a moved value, so swapping is enough. It takes the old
// content along and releases it, and assigning a value to itself works too.
Value& Value::operator=(Value other) noexcept {
  std::swap(type, other.type);
  std::swap(isBorrowed, other.isBorrowed);
  std::swap(textKind, other.textKind);
  std::swap(content, other.content);
  text.swap(other.text);
  return *this;
}

void Value::ReleaseData() {
  // Valid only for type Data, as the content otherwise holds something else.
  delete content.data;
}

std::shared_ptr<DataBuffer> Value::Data() const {
  return type == NodeType::Data ? *content.data : nullptr;
}

// Returns a view of a literal, of the data buffer or of the text member, which serves as storage
// here. It must not be used after the value changes or goes. The buffer suffices, as 64-bit
// integers take at most 20 characters.
std::string_view Value::RenderText(RunContext& ctx) const {
  char buffer[32];
  char* end = buffer;
  switch (type) {
    case NodeType::Bool:
      return content.number ? "true" : "false";
    case NodeType::Int:
      end = std::to_chars(buffer, std::end(buffer), content.number).ptr;
      break;
    case NodeType::Uint64:
      // The number is stored signed; without the cast, 18446744073709551615 would be shown as -1.
      end = std::to_chars(buffer, std::end(buffer), static_cast<uint64_t>(content.number)).ptr;
      break;
    case NodeType::Data:
      return *content.data ? std::string_view((*content.data)->bytes) : std::string_view();
    default: {
      // The texts of floats, tables and references are those that a node shows.
      OwnedNode shown(NewStringNode(ctx, ""));
      StoreIn(shown.get());
      // Kept in the text member, because the temporary node is gone when the caller reads the
      // view.
      return text = shown->GetValueAsString();
    }
  }
  return text.assign(buffer, end);
}

bool Value::Bool() const {
  switch (type) {
    case NodeType::String:
      // Only these two spellings are true; "1" and "TRUE" are not.
      return StoredText() == "true" || StoredText() == "t";
    case NodeType::Bool:
    case NodeType::Int:
    case NodeType::Uint64:
      return content.number != 0;
    case NodeType::Float:
      return content.real != 0;
    default:
      return false;
  }
}

// The number that a text starts with; 0 without one, the nearest limit when it does not fit.
template <class T>
static T LeadingNumber(std::string_view text) {
  // A blank text has no such place, so the start becomes its end and the number stays 0. For "
  // +42px" the blank and the plus sign, which from_chars does not accept, are skipped and 42 is
  // read.
  size_t start = std::min(text.find_first_not_of(" \t\n\v\f\r"), text.size());
  if (start < text.size() && text[start] == '+') ++start;
  T number = 0;
  auto [end, error] = std::from_chars(text.data() + start, text.data() + text.size(), number);
  // from_chars leaves the number untouched in this case, so the sign chooses the limit:
  // "-99999999999" gives -2147483648 as an int32_t.
  if (error == std::errc::result_out_of_range) {
    return text[start] == '-' ? std::numeric_limits<T>::lowest() : std::numeric_limits<T>::max();
  }
  return number;
}

int32_t Value::Int() const {
  switch (type) {
    case NodeType::String:
      return LeadingNumber<int32_t>(StoredText());
    case NodeType::Bool:
    case NodeType::Int:
    case NodeType::Uint64:
      // Keeps the low 32 bits: 4294967297 becomes 1.
      return static_cast<int32_t>(content.number);
    case NodeType::Float:
      return Truncate<int32_t>(content.real);
    case NodeType::NodeReference:
      return static_cast<int32_t>(Uint64());
    default:
      return 0;
  }
}

uint64_t Value::Uint64() const {
  switch (type) {
    case NodeType::String:
      return LeadingNumber<uint64_t>(StoredText());
    case NodeType::Bool:
    case NodeType::Int:
    case NodeType::Uint64:
      return static_cast<uint64_t>(content.number);
    case NodeType::Float:
      return Truncate<uint64_t>(content.real);
    case NodeType::NodeReference:
      // The address serves as the number, so a null reference gives 0.
      return reinterpret_cast<uintptr_t>(content.node.Get());
    default:
      return 0;
  }
}

int64_t Value::Int64() const {
  if (IsFloat()) return Truncate<int64_t>(content.real);
  const auto number = static_cast<int64_t>(Uint64());
  // An unsigned reading of "-5" gives 0, so a text with that result is read again as signed and
  // gives -5. Reading unsigned first keeps the bits of numbers above the signed range.
  return IsText() && number == 0 ? LeadingNumber<int64_t>(StoredText()) : number;
}

double Value::Float() const {
  switch (type) {
    case NodeType::String:
      return LeadingNumber<double>(StoredText());
    case NodeType::Bool:
    case NodeType::Int:
      return static_cast<double>(content.number);
    case NodeType::Uint64:
      // Restores the unsigned meaning first, or large numbers would turn negative.
      return static_cast<double>(static_cast<uint64_t>(content.number));
    case NodeType::Float:
      return content.real;
    default:
      return 0;
  }
}

// A text is taken as a path from the root, and a missing node raises an error. Other types give
// null, as an empty reference does.
ConfigNode* Value::Node(RunContext& ctx) const {
  if (type == NodeType::NodeReference) return content.node.Get();
  return IsText() ? ctx.processState.root->GetSubnodeByPath(StoredText(), IfMissing::Raise) : nullptr;
}

// Leaves the target's type to its setters, whereas StoreIn first gives the target the type of this
// value.
void Value::AssignTo(ConfigNode* target) const {
  switch (type) {
    case NodeType::Bool:
      return target->SetBoolValue(content.number != 0);
    case NodeType::Int:
      return target->SetIntValue(content.number);
    case NodeType::Uint64:
      return target->SetUint64Value(static_cast<uint64_t>(content.number));
    case NodeType::Float:
      return target->SetFloatValue(content.real);
    case NodeType::Table:
      return target->SetTableValue(content.table);
    case NodeType::Data:
      return target->SetDataValue(*content.data);
    case NodeType::NodeReference:
      return target->SetNodeValue(content.node.Get());
    default:
      return target->SetValueFromString(StoredText(), textKind);
  }
}

void Value::StoreIn(ConfigNode* target) const {
  if (target->GetType() != type) target->SetType(type);
  AssignTo(target);
}
