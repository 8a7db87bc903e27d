#include "windows/web/texts.h"

#include "base/records.h"
#include "windows/web/pages.h"

namespace quillvox::windows {
namespace {

records::Value read_table(const char* file) {
  GBytes* content =
      g_resource_lookup_data(built_pages(), file, G_RESOURCE_LOOKUP_FLAGS_NONE, nullptr);
  if (!content) return {};
  gsize size = 0;
  const auto* begin = static_cast<const char*>(g_bytes_get_data(content, &size));
  auto table = records::parse({begin, size});
  g_bytes_unref(content);
  return table ? std::move(*table) : records::Value();
}

const records::Value* find(const records::Value& table, std::string_view key) {
  const records::Value* found = &table;
  while (found) {
    const auto dot = key.find('.');
    found = found->find(key.substr(0, dot));
    if (dot == key.npos) break;
    key.remove_prefix(dot + 1);
  }
  return found;
}

}  // namespace

std::string text(std::string_view language, std::string_view key) {
  static const records::Value english = read_table("/locales/en/translation.json");
  static const records::Value russian = read_table("/locales/ru/translation.json");
  const records::Value* found = language.starts_with("ru") ? find(russian, key) : nullptr;
  if (!found) found = find(english, key);
  return found ? found->text : std::string(key);
}

}  // namespace quillvox::windows
