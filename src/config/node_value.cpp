// Typed values of nodes: every getter converts from what is stored, every setter into the node's type.

#include <charconv>
#include <cstdlib>
#include <cstring>

#include "base/errors.h"
#include "base/truncate.h"
#include "config/config_node.h"
#include "config/config_state.h"
#include "config/process_state.h"
#include "config/size_units.h"

namespace {

// Enough for every number written here: a 64-bit integer takes at most 20 characters, a double
// with 16 digits at most 23. The terminator comes on top.
constexpr size_t maximumNumberLength = 32;

// Only these two spellings count; "True", "1" and "yes" are all false.
bool IsTrueText(std::string_view text) {
  return text == "true" || text == "t";
}

// A number in the width of a node's value. Integers wrap, other numbers stop at the ends.
template <class Integer, class Number>
Integer Convert(Number n) {
  // As an unsigned 64-bit number, -1 becomes 18446744073709551615.
  return static_cast<Integer>(n);
}
template <class Integer>
Integer Convert(double x) {
  // A plain cast of a double outside the range of the integer would be undefined behaviour.
  return Truncate<Integer>(x);
}

// Writes the text of a number and its terminator; the length comes back.
size_t WriteNumber(char* text, int64_t n) {
  char* end = std::to_chars(text, text + maximumNumberLength, n).ptr;
  *end = '\0';
  return end - text;
}
size_t WriteNumber(char* text, uint64_t n) {
  char* end = std::to_chars(text, text + maximumNumberLength, n).ptr;
  *end = '\0';
  return end - text;
}
size_t WriteNumber(char* text, double x) {
  // With 16 significant digits the sum of 0.1 and 0.2 is written as 0.3; 17 digits would show the
  // rounding error. Large numbers get an exponent, such as 1e+20.
  char* end = std::to_chars(text, text + maximumNumberLength, x, std::chars_format::general, 16).ptr;
  *end = '\0';
  return end - text;
}

}  // namespace

// --- Storage

std::string_view ConfigNode::TextView() const {
  // textLength is not kept up to date while the text is noText, so it must not be read then.
  return value.text == noText ? std::string_view() : std::string_view(value.text, textLength);
}

// Whether the text is a piece of this node's value, which is about to change.
bool ConfigNode::IsOwnText(std::string_view text) const {
  auto isWithin = [text](const char* start, size_t length) {
    // The function objects order pointers into unrelated memory too, which the plain operators do
    // not promise.
    return std::greater_equal<>()(text.data(), start) && std::less<>()(text.data(), start + length);
  };
  // The inline buffer counts for every type, because GetText writes numbers into it.
  return isWithin(inlineText, sizeof(inlineText)) ||
         (type == NodeType::String && isWithin(value.text, TextView().size()));
}

// Frees what the value owns but leaves type and value as they were, so the caller must set both
// before the node is used again. Tables are not owned and not freed.
void ConfigNode::ReleaseValue() {
  isTemplate = false;
  if (type == NodeType::String) {
    if (value.text != noText && value.text != inlineText) free(const_cast<char*>(value.text));
  } else if (type == NodeType::Data) {
    delete value.data;
  } else if (type == NodeType::NodeReference && textCapacity != 0) {
    delete referenceText;
  }
}

// The old value is released first, so the text must not be part of it. SetStringValue makes a copy
// in that case.
void ConfigNode::StoreText(std::string_view text) {
  ReleaseValue();
  type = NodeType::String;
  value.text = noText;
  AppendText(text);
}

void ConfigNode::AppendText(std::string_view text) {
  if (text.empty()) return;
  if (value.text == noText) {
    value.text = inlineText;
    textLength = textCapacity = 0;
  }
  size_t length = textLength + text.size();
  char* buffer = const_cast<char*>(value.text);
  // Equality already means too small, because the terminator needs a byte. Inline text has
  // capacity 0, so the size of the inline buffer counts instead.
  if (length >= std::max(textCapacity, sizeof(inlineText))) {
    // Room to grow for text that is built piece by piece; a value that is set once gets what it needs.
    size_t capacity = textLength == 0 ? length + 1 : 2 * length;
    bool isInline = value.text == inlineText;
    // Inline text cannot be reallocated, so it gets new memory and is copied below. If this fails,
    // value.text still points to the old text, which remains owned.
    buffer = static_cast<char*>(realloc(isInline ? nullptr : buffer, capacity));
    if (!buffer) throw std::bad_alloc();
    if (isInline) memcpy(buffer, inlineText, textLength);
    value.text = buffer;
    textCapacity = capacity;
  }
  memcpy(buffer + textLength, text.data(), text.size());
  buffer[length] = '\0';
  textLength = length;
}

// Drops the old value without converting it. CopyTypeAndValueFrom relies on this to start from an
// empty value.
void ConfigNode::SetType(NodeType newType) {
  ReleaseValue();
  type = newType;
  value.number = 0;  // all bits 0: no object, or the number 0 of every kind
  if (type == NodeType::String) value.text = noText;
  // A capacity left over from a text would otherwise look like an existing referenceText.
  if (type == NodeType::NodeReference) textCapacity = 0;
}

// --- Reading

std::string_view ConfigNode::GetText(RunContext& ctx) {
  EnsureLoaded(ctx);
  switch (type) {
    case NodeType::String:
      return TextView();
    case NodeType::Bool:
      return value.integer ? "true" : "false";
    case NodeType::Int:
      // The text lies in the node itself, so the view holds only until the value is next written.
      return {inlineText, WriteNumber(inlineText, value.integer)};
    case NodeType::Uint64:
      return {inlineText, WriteNumber(inlineText, value.number)};
    case NodeType::Float:
      return {inlineText, WriteNumber(inlineText, value.real)};
    case NodeType::Table:
      return value.table ? "[TABLE]" : "[NULL TABLE]";
    case NodeType::Data:
      return value.data ? std::string_view((*value.data)->bytes) : std::string_view("");
    case NodeType::NodeReference: {
      ConfigNode* target = GetNodeValue(ctx);
      if (!target) return "NULL";
      // The full name is put together on each call, so the node keeps it in a string of its own
      // for the view to point to. The string is reused by later calls.
      if (textCapacity == 0) referenceText = new std::string;
      textCapacity = 1;
      return *referenceText = target->GetFullName(ctx);
    }
    case NodeType::None:
      break;
  }
  throw InternalError();
}

const char* ConfigNode::GetValueAsString(RunContext& ctx) {
  if (type == NodeType::String && loaded) return value.text;
  return GetText(ctx).data();
}

bool ConfigNode::GetBoolValue(RunContext& ctx) {
  EnsureLoaded(ctx);
  switch (type) {
    case NodeType::String:
      return IsTrueText(TextView());
    case NodeType::Bool:
    case NodeType::Int:
    case NodeType::Uint64:
      // All bits count, so -1 is true as well.
      return value.number != 0;
    case NodeType::Float:
      return value.real != 0;
    case NodeType::None:
      throw InternalError();
    default:
      return false;
  }
}

int32_t ConfigNode::GetIntValue(RunContext& ctx) {
  EnsureLoaded(ctx);
  // Reading stops at the first character that is no digit: "12abc" gives 12, "abc" gives 0.
  if (type == NodeType::String) return static_cast<int32_t>(strtol(value.text, nullptr, 10));
  // Only the low 32 bits are kept, so 4294967297 gives 1.
  return static_cast<int32_t>(GetNumber());
}

uint64_t ConfigNode::GetUint64Value(RunContext& ctx) {
  EnsureLoaded(ctx);
  if (type == NodeType::String) return strtoull(value.text, nullptr, 10);
  // GetNumber would stop at the largest signed number, while 1e19, for example, still fits the
  // unsigned one.
  if (type == NodeType::Float) return Convert<uint64_t>(value.real);
  return static_cast<uint64_t>(GetNumber());
}

int64_t ConfigNode::GetInt64Value(RunContext& ctx) {
  EnsureLoaded(ctx);
  // Of the number getters, only this one understands units in a text.
  if (type == NodeType::String) return static_cast<int64_t>(ParseSizeWithUnits(GetContext(), value.text));
  return GetNumber();
}

// Expects a loaded node whose type is not String, as the callers deal with texts themselves. A
// Uint64 above the signed range comes back negative.
int64_t ConfigNode::GetNumber() {
  switch (type) {
    case NodeType::Bool:
    case NodeType::Int:
    case NodeType::Uint64:
      return value.integer;
    case NodeType::Float:
      return Convert<int64_t>(value.real);
    case NodeType::None:
      throw InternalError();
    default:
      return 0;
  }
}

double ConfigNode::GetFloatValue(RunContext& ctx) {
  EnsureLoaded(ctx);
  switch (type) {
    case NodeType::String:
      return strtod(value.text, nullptr);
    case NodeType::Bool:
    case NodeType::Int:
      return static_cast<double>(value.integer);
    // Read as unsigned, so that numbers from 2^63 on stay positive.
    case NodeType::Uint64:
      return static_cast<double>(value.number);
    case NodeType::Float:
      return value.real;
    default:
      return 0;
  }
}

ConfigNode* ConfigNode::GetNodeValue(RunContext& ctx) {
  EnsureLoaded(ctx);
  // The life noted with the reference must still match. A target deleted since then gives null,
  // even if its record is in use again.
  if (type == NodeType::NodeReference) return value.target && value.target->life == targetLife ? value.target : nullptr;
  // A text is taken as a path from the root, and one that leads nowhere is an error.
  if (type == NodeType::String) return Tree().root->GetSubnodeByPath(ctx, TextView(), IfMissing::Raise);
  if (type == NodeType::None) throw InternalError();
  return nullptr;
}

::Table* ConfigNode::GetTableValue() {
  if (type == NodeType::None) throw InternalError();
  return type == NodeType::Table ? value.table : nullptr;
}

std::shared_ptr<DataBuffer> ConfigNode::GetDataValue() {
  if (type == NodeType::None) throw InternalError();
  // The caller shares the buffer with the node; the bytes are not copied.
  return type == NodeType::Data && value.data ? *value.data : nullptr;
}

// --- Writing

void ConfigNode::SetValueFromString(RunContext& ctx, std::string_view text, TextKind kind) {
  EnsureLoaded(ctx);
  // The text may lie in a larger one, and the number functions need its end.
  auto terminated = [text] { return std::string(text); };
  switch (type) {
    case NodeType::String:
      return SetStringValue(ctx, text, kind);
    case NodeType::Bool:
      value.integer = IsTrueText(text);
      return;
    case NodeType::Int:
      value.integer = strtol(terminated().c_str(), nullptr, 10);
      return;
    case NodeType::Uint64:
      value.number = strtoull(terminated().c_str(), nullptr, 10);
      return;
    case NodeType::Float:
      value.real = strtod(terminated().c_str(), nullptr);
      return;
    case NodeType::Data:
      return SetDataValue(ctx, std::make_shared<DataBuffer>(DataBuffer{std::string(text)}));
    case NodeType::NodeReference:
      // The path is resolved before the old reference is dropped, so an unknown one leaves the
      // node unchanged.
      return SetNodeReference(ctx, Tree().root->GetSubnodeByPath(ctx, text, IfMissing::Raise));
    case NodeType::Table:
      if (!text.empty()) throw InternalError();
      value.number = 0;  // what a statement without rows gives is no table
      return;
    case NodeType::None:
      throw InternalError();
  }
}

// Fits a number to the node's type, which stays as it is. Types that cannot hold a number raise an
// error.
template <class Number>
void ConfigNode::StoreNumber(RunContext& ctx, Number n) {
  EnsureLoaded(ctx);
  // A local buffer, because StoreText must not be given a piece of the node's own value.
  char text[maximumNumberLength + 1];
  switch (type) {
    case NodeType::String:
      return StoreText({text, WriteNumber(text, n)});
    case NodeType::Bool:
      value.integer = n != 0;
      return;
    case NodeType::Int:
      value.integer = Convert<int64_t>(n);
      return;
    case NodeType::Uint64:
      // An integer -1 wraps to the largest value here, while a floating-point -1 stops at 0.
      value.number = Convert<uint64_t>(n);
      return;
    case NodeType::Float:
      value.real = static_cast<double>(n);
      return;
    default:
      throw InternalError();
  }
}

void ConfigNode::SetBoolValue(RunContext& ctx, bool newValue) {
  EnsureLoaded(ctx);
  // Handled here because StoreNumber would write "1" or "0", which GetBoolValue reads as false in
  // both cases.
  if (type == NodeType::String) return StoreText(newValue ? "true" : "false");
  StoreNumber(ctx, static_cast<int64_t>(newValue));
}

void ConfigNode::SetIntValue(RunContext& ctx, int64_t newValue) {
  StoreNumber(ctx, newValue);
}

void ConfigNode::SetUint64Value(RunContext& ctx, uint64_t newValue) {
  StoreNumber(ctx, newValue);
}

void ConfigNode::SetFloatValue(RunContext& ctx, double newValue) {
  StoreNumber(ctx, newValue);
}

void ConfigNode::SetTableValue(RunContext& ctx, ::Table* table) {
  EnsureLoaded(ctx);
  if (type == NodeType::String) return StoreText(table ? "[TABLE]" : "[NULL TABLE]");
  if (type != NodeType::Table) throw InternalError();
  // Only the pointer is kept, so the table has to outlive its use through this node.
  value.table = table;
}

void ConfigNode::SetDataValue(RunContext& ctx, std::shared_ptr<DataBuffer> data) {
  EnsureLoaded(ctx);
  if (type == NodeType::String) return StoreText(data ? std::string_view(data->bytes) : "");
  if (type != NodeType::Data) throw InternalError();
  // Releases the old data and leaves null, which stays if there is no new data. The parameter
  // holds its own share, so passing the node's present buffer works.
  SetType(NodeType::Data);
  if (data) value.data = new std::shared_ptr<DataBuffer>(std::move(data));
}

void ConfigNode::SetNodeValue(RunContext& ctx, ConfigNode* target) {
  EnsureLoaded(ctx);
  if (type == NodeType::String) return StoreText(target ? std::string_view(target->GetFullName(ctx)) : "NULL");
  if (type == NodeType::NodeReference) return SetNodeReference(ctx, target);
  if (type == NodeType::None || type == NodeType::Table || type == NodeType::Data) throw InternalError();
  // Numbers and Bool cannot hold a node and become 0, whatever the target.
  value.number = 0;
}

void ConfigNode::SetStringValue(RunContext& ctx, std::string_view text, TextKind kind) {
  EnsureLoaded(ctx);
  // StoreText frees the old value before it copies, so a piece of that value has to be saved
  // first.
  if (IsOwnText(text)) return SetStringValue(ctx, std::string(text), kind);
  StoreText(text);
  // Must follow StoreText, which clears the mark by way of ReleaseValue.
  isTemplate = kind == TextKind::Template;
}

void ConfigNode::AppendToStringValue(RunContext& ctx, std::string_view text, TextKind kind) {
  EnsureLoaded(ctx);
  if (IsOwnText(text)) return AppendToStringValue(ctx, std::string(text), kind);
  if (text.empty()) return;
  // Another type turns into a text first: Int 5 with "x" appended becomes "5x". The copy is needed
  // because GetText may point into the value that is about to be released.
  if (type != NodeType::String) StoreText(std::string(GetText(ctx)));
  // The whole is a template only if both parts are. An empty text has no say, so the kind of the
  // first piece decides.
  isTemplate = (isTemplate || TextView().empty()) && kind == TextKind::Template;
  AppendText(text);
}

void ConfigNode::SetNodeReference(RunContext& ctx, ConfigNode* target) {
  EnsureLoaded(ctx);
  SetType(NodeType::NodeReference);
  value.target = target;
  if (!target) return;
  // Tells the pool to advance the life count when the target is deleted; without it, this
  // reference would not notice.
  target->watched = true;
  targetLife = target->life;
}

// Goes through the setters, so this node keeps its type and the value is converted: Int 7 copied
// into a String becomes "7".
void ConfigNode::CopyValueFrom(RunContext& ctx, ConfigNode* source) {
  source->EnsureLoaded(ctx);
  switch (source->type) {
    case NodeType::String:
      return SetValueFromString(ctx, source->TextView(), source->GetTextKind(ctx));
    case NodeType::Bool:
      return SetBoolValue(ctx, source->value.integer != 0);
    case NodeType::Int:
      return SetIntValue(ctx, source->value.integer);
    case NodeType::Uint64:
      return SetUint64Value(ctx, source->value.number);
    case NodeType::Float:
      return SetFloatValue(ctx, source->value.real);
    case NodeType::Table:
      return SetTableValue(ctx, source->value.table);
    case NodeType::Data:
      return SetDataValue(ctx, source->GetDataValue());
    case NodeType::NodeReference:
      return SetNodeValue(ctx, source->GetNodeValue(ctx));
    case NodeType::None:
      throw InternalError();
  }
}

void ConfigNode::CopyTypeAndValueFrom(RunContext& ctx, ConfigNode* source) {
  // SetType below would release the very value that is to be copied.
  if (source == this) return;
  source->EnsureLoaded(ctx);
  EnsureLoaded(ctx);
  SetType(source->type);
  // A source of type None has no value, and CopyValueFrom would raise an error for it.
  if (source->type != NodeType::None) CopyValueFrom(ctx, source);
}

// --- Nodes made with a value

ConfigNode* NewStringNode(RunContext& ctx, std::string_view text) {
  // The node has no parent and is in no list, so it lasts until someone deletes it or the pool
  // ends.
  ConfigNode* node = Nodes(ctx).AllocateUntitled();
  node->SetStringValue(ctx, text);
  return node;
}

template <class Value>
static ConfigNode* NewNodeWith(RunContext& ctx, NodeType type, void (ConfigNode::*set)(RunContext&, Value),
                               Value value) {
  ConfigNode* node = Nodes(ctx).AllocateUntitled();
  // The type must come first: the setters convert to the type they find, and a fresh node is a
  // String.
  node->SetType(type);
  (node->*set)(ctx, std::move(value));
  return node;
}

ConfigNode* NewBoolNode(RunContext& ctx, bool value) {
  return NewNodeWith(ctx, NodeType::Bool, &ConfigNode::SetBoolValue, value);
}

ConfigNode* NewIntNode(RunContext& ctx, int64_t value) {
  return NewNodeWith(ctx, NodeType::Int, &ConfigNode::SetIntValue, value);
}

ConfigNode* NewUint64Node(RunContext& ctx, uint64_t value) {
  return NewNodeWith(ctx, NodeType::Uint64, &ConfigNode::SetUint64Value, value);
}

ConfigNode* NewFloatNode(RunContext& ctx, double value) {
  return NewNodeWith(ctx, NodeType::Float, &ConfigNode::SetFloatValue, value);
}

ConfigNode* NewTableNode(RunContext& ctx, Table* table) {
  return NewNodeWith(ctx, NodeType::Table, &ConfigNode::SetTableValue, table);
}

ConfigNode* NewDataNode(RunContext& ctx, std::shared_ptr<DataBuffer> data) {
  return NewNodeWith(ctx, NodeType::Data, &ConfigNode::SetDataValue, std::move(data));
}

ConfigNode* NewNodeReferenceNode(RunContext& ctx, ConfigNode* target) {
  ConfigNode* node = Nodes(ctx).AllocateUntitled();
  // Sets the type as well, so no SetType is needed before it.
  node->SetNodeReference(ctx, target);
  return node;
}

// Takes over type and value only; the name stays "untitled", and subnodes are not copied.
ConfigNode* NewNodeWithValueOf(RunContext& ctx, ConfigNode* source) {
  ConfigNode* node = Nodes(ctx).AllocateUntitled();
  node->CopyTypeAndValueFrom(ctx, source);
  return node;
}
