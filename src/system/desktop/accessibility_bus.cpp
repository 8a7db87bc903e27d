#include "system/desktop/accessibility_bus.h"

#include <algorithm>

namespace quillvox::desktop {

std::unique_ptr<Bus> Bus::connect() {
  auto session = connect_to(G_BUS_TYPE_SESSION);
  if (!session) return {};
  const Bus desktop(std::move(session));
  // Asking for the address starts the accessibility bus where it doesn't run yet.
  auto answer = desktop.call("org.a11y.Bus", "/org/a11y/bus", "org.a11y.Bus", "GetAddress", nullptr,
                             "(s)", 5000);
  if (!answer) return {};
  // Browsers tell nothing, not even that a field is for a password, before somebody listens.
  desktop.call("org.a11y.Bus", "/org/a11y/bus", "org.freedesktop.DBus.Properties", "Set",
               g_variant_new("(ssv)", "org.a11y.Status", "IsEnabled", g_variant_new_boolean(true)),
               "()");
  const char* accessibility = nullptr;
  g_variant_get(answer->get(), "(&s)", &accessibility);
  auto bus = connect_to(accessibility);
  return bus ? std::make_unique<Bus>(std::move(bus)) : nullptr;
}

Asked<GOwned<GVariant>> Bus::call(const char* program, const char* path, const char* interface,
                                  const char* method, GVariant* arguments, const char* answer_type,
                                  int patience) const {
  GError* failure = nullptr;
  GOwned<GVariant> answer(g_dbus_connection_call_sync(
      connection_.get(), program, path, interface, method, arguments, G_VARIANT_TYPE(answer_type),
      G_DBUS_CALL_FLAGS_NONE, patience, nullptr, &failure));
  if (answer) return answer;
  GOwned<GError> error(failure);
  return std::unexpected(g_error_matches(failure, G_IO_ERROR, G_IO_ERROR_TIMED_OUT)
                             ? CallError::Hangs
                             : CallError::Refused);
}

Asked<GOwned<GVariant>> Bus::call(const AccessibleElement& element, const char* interface,
                                  const char* method, GVariant* arguments,
                                  const char* answer_type) const {
  return call(element.program.c_str(), element.path.c_str(), interface, method, arguments,
              answer_type);
}

GOwned<GVariant> property(const Bus& bus, const AccessibleElement& element, const char* interface,
                          const char* name, const GVariantType* type) {
  auto answer = bus.call(element, "org.freedesktop.DBus.Properties", "Get",
                         g_variant_new("(ss)", interface, name), "(v)");
  if (!answer) return {};
  GOwned<GVariant> box(g_variant_get_child_value(answer->get(), 0));
  GOwned<GVariant> value(g_variant_get_variant(box.get()));
  if (!g_variant_is_of_type(value.get(), type)) return {};
  return value;
}

Asked<std::uint64_t> states(const Bus& bus, const AccessibleElement& element) {
  auto answer = bus.call(element, kAccessible, "GetState", nullptr, "(au)");
  if (!answer) return std::unexpected(answer.error());
  GOwned<GVariant> words(g_variant_get_child_value(answer->get(), 0));
  std::uint64_t result = 0;
  for (gsize i = 0; i < std::min<gsize>(2, g_variant_n_children(words.get())); ++i) {
    std::uint32_t word;
    g_variant_get_child(words.get(), i, "u", &word);
    result |= std::uint64_t{word} << (32 * i);
  }
  return result;
}

Asked<Elements> elements_in(Asked<GOwned<GVariant>> answer) {
  if (!answer) return std::unexpected(answer.error());
  GOwned<GVariant> list(g_variant_get_child_value(answer->get(), 0));
  Elements result;
  for (gsize i = 0; i < g_variant_n_children(list.get()); ++i) {
    const char *program, *path;
    g_variant_get_child(list.get(), i, "(&s&o)", &program, &path);
    if (*program) result.push_back({program, path});
  }
  return result;
}

Asked<Elements> children(const Bus& bus, const AccessibleElement& element) {
  return elements_in(bus.call(element, kAccessible, "GetChildren", nullptr, "(a(so))"));
}

std::string toolkit(const Bus& bus, const AccessibleElement& element) {
  auto name = property(bus, {element.program, kRoot}, "org.a11y.atspi.Application", "ToolkitName",
                       G_VARIANT_TYPE_STRING);
  return name ? g_variant_get_string(name.get(), nullptr) : "";
}

pid_t process_of(const Bus& bus, const AccessibleElement& element) {
  auto answer = bus.call(kBus, kBusPath, kBus, "GetConnectionUnixProcessID",
                         g_variant_new("(s)", element.program.c_str()), "(u)");
  std::uint32_t number = 0;
  if (answer) g_variant_get(answer->get(), "(u)", &number);
  return static_cast<pid_t>(number);
}

}  // namespace quillvox::desktop
