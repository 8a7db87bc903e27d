// What programs answer on the accessibility bus. For this folder alone: others ask accessibility.h.
//
// The bus is spoken to directly. GTK, which shares this process, speaks to it through libatspi, and
// that library is for one thread only.
#pragma once

#include <expected>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "system/desktop/accessibility.h"
#include "system/desktop/dbus.h"

namespace quillvox::desktop {

inline constexpr char kRegistry[] = "org.a11y.atspi.Registry";
inline constexpr char kRegistryPath[] = "/org/a11y/atspi/registry";
inline constexpr char kRoot[] = "/org/a11y/atspi/accessible/root";  // of each program
inline constexpr char kAccessible[] = "org.a11y.atspi.Accessible";

enum class CallError : std::uint8_t { Refused, Hangs };
template <class T>
using Asked = std::expected<T, CallError>;

class Bus {
 public:
  static constexpr int kPatience = 500;  // milliseconds, for each answer

  static std::unique_ptr<Bus> connect();
  explicit Bus(GOwned<GDBusConnection> connection) : connection_(std::move(connection)) {}
  GDBusConnection* connection() const { return connection_.get(); }

  Asked<GOwned<GVariant>> call(const char* program, const char* path, const char* interface,
                               const char* method, GVariant* arguments, const char* answer_type,
                               int patience = kPatience) const;
  Asked<GOwned<GVariant>> call(const AccessibleElement& element, const char* interface,
                               const char* method, GVariant* arguments,
                               const char* answer_type) const;

 private:
  GOwned<GDBusConnection> connection_;
};

// Null: the element has none of this type.
GOwned<GVariant> property(const Bus& bus, const AccessibleElement& element, const char* interface,
                          const char* name, const GVariantType* type);

// Bits of an element's states, as the bus numbers them.
enum ElementState : unsigned {
  kActive = 1,
  kEditable = 7,
  kEnabled = 8,
  kFocused = 12,
  kSensitive = 24,
  kShowing = 25,
  kVisible = 30,
  kManagesDescendants = 31
};
Asked<std::uint64_t> states(const Bus& bus, const AccessibleElement& element);
inline bool has(std::uint64_t states, ElementState state) {
  return (states >> state & 1) != 0;
}

using Elements = std::vector<AccessibleElement>;
Asked<Elements> elements_in(Asked<GOwned<GVariant>> answer);  // which is a list of them
Asked<Elements> children(const Bus& bus, const AccessibleElement& element);

// As in "Qt" or "Gecko"; empty: it doesn't tell.
std::string toolkit(const Bus& bus, const AccessibleElement& element);

// Asks only the bus, never the programs: one that hangs must not stand in another's way. 0: the
// program has ended.
pid_t process_of(const Bus& bus, const AccessibleElement& element);

}  // namespace quillvox::desktop
