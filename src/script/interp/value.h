#pragma once

#include <concepts>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <utility>

#include "config/node_type.h"
#include "config/run_context.h"
#include "config/weak_node.h"

class Table;
struct DataBuffer;

// What evaluating a piece of script gives: a text, number or bool, a reference to a node or a table,
// or a data buffer. The types are those of nodes, and so are the conversions between them. A value
// is moved about while a script runs; a node is made only where the script stores one.
class Value {
 public:
  Value() = default;  // the empty text
  Value(std::string text, TextKind kind = TextKind::Data) : textKind(kind), text(std::move(text)) {}
  Value(std::string_view text, TextKind kind = TextKind::Data) : textKind(kind), text(text) {}
  Value(const char* text) : text(text) {}
  template <std::same_as<bool> T>
  Value(T value) : type(NodeType::Bool) {
    content.number = value;
  }
  // Arithmetic of scripts wraps at 32 bits; sizes, row counts, times and sums have 64.
  template <std::signed_integral T>
  Value(T value) : type(NodeType::Int) {
    content.number = value;
  }
  template <std::unsigned_integral T>
  requires(!std::same_as<T, bool>) Value(T value) : type(NodeType::Uint64) {
    content.number = static_cast<int64_t>(value);
  }
  Value(double value) : type(NodeType::Float) { content.real = value; }
  // A reference: the node stays where it is. Null refers to no node.
  Value(ConfigNode* node) : type(NodeType::NodeReference) { content.node = WeakNode(node); }
  Value(Table* table) : type(NodeType::Table) { content.table = table; }
  Value(std::shared_ptr<DataBuffer> data);
  // Text that is not copied: it must live, unchanged, until the evaluation in progress has ended
  // (constants of the script, fields of the current log entry).
  static Value Borrowed(std::string_view text, TextKind kind = TextKind::Data);
  // Copies a borrowed text, for a value that goes on living.
  void Own() {
    if (std::exchange(isBorrowed, false)) text = content.borrowed;
  }
  // A copy of a node's type and value.
  static Value Of(ConfigNode* node);

  Value(const Value& other);
  Value(Value&& other) noexcept;
  Value& operator=(Value other) noexcept;
  ~Value() {
    if (type == NodeType::Data) ReleaseData();
  }

  NodeType Type() const { return type; }
  bool IsText() const { return type == NodeType::String; }
  // A number can do nothing, and so it may become a part of a template.
  TextKind GetTextKind() const { return IsNumber(type) ? TextKind::Template : textKind; }
  bool IsFloat() const { return type == NodeType::Float; }

  // The conversions. The text lives as long as the value.
  std::string_view Text(RunContext& ctx) const { return IsText() ? StoredText() : RenderText(ctx); }
  bool Bool() const;    // a text: "true" and "t"; a number: not 0
  int32_t Int() const;  // 32 bits of any number; a text: the digits it starts with; a reference: which node it is
  uint64_t Uint64() const;
  int64_t Int64() const;
  double Float() const;
  // The node referred to, or the one at the path that a text names (raises when there is none); null for the rest.
  ConfigNode* Node(RunContext& ctx) const;
  Table* GetTable() const { return type == NodeType::Table ? content.table : nullptr; }
  std::shared_ptr<DataBuffer> Data() const;

  // Stores the value in a node: converted into the node's type, or together with its type.
  void AssignTo(ConfigNode* target) const;
  void StoreIn(ConfigNode* target) const;

 private:
  union Content {
    Content() : number(0) {}
    int64_t number;  // Bool, Int, Uint64
    double real;
    std::string_view borrowed;
    WeakNode node;  // a script may delete what its values refer to
    Table* table;
    std::shared_ptr<DataBuffer>* data;  // owned
  };

  std::string_view StoredText() const { return isBorrowed ? content.borrowed : std::string_view(text); }
  std::string_view RenderText(RunContext& ctx) const;
  void ReleaseData();

  NodeType type = NodeType::String;
  bool isBorrowed = false;  // a text that lies in `content`, not in `text`
  TextKind textKind = TextKind::Data;
  Content content;
  mutable std::string text;  // also the rendered text of a value of another type
};
