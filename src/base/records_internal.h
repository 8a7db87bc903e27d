// What the parts of records.h share. For the files beside this one only.
#pragma once

#include <charconv>
#include <cmath>

#include "base/records.h"

namespace quillvox::records {

inline bool is_digit(char character) {
  return character >= '0' && character <= '9';
}

// " at line 2 column 9". Columns count the bytes up to the place, the one at fault included.
std::string position(std::string_view text, std::size_t at);

// The text as a JSON string.
void quote(std::string_view text, std::string& out);

template <class T>
void write_number(T number, std::string& out) {
  if constexpr (std::is_floating_point_v<T>) {
    if (!std::isfinite(number)) {
      out += "null";
      return;
    }
  }
  char buffer[40];
  const auto end = std::to_chars(buffer, buffer + sizeof buffer, number).ptr;
  const std::string_view digits(buffer, std::size_t(end - buffer));
  out += digits;
  if (std::is_floating_point_v<T> && digits.find_first_of(".e") == digits.npos) out += ".0";
}

// The record of the members of a variant. Its name is "Union::Variant".
inline bool belongs_to_variant(const Type& type) {
  return type.kind == Type::Kind::Record && type.name.find("::") != type.name.npos;
}

// Where a tagged variant without data has its members.
inline constexpr Type kNoMembers{.kind = Type::Kind::Record, .name = ""};

std::optional<std::size_t> find_text(const Type& type, std::string_view text);

}  // namespace quillvox::records
