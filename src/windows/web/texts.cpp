/*
 * Looks up interface texts in the translation tables among the built pages. A language's table is
 * parsed at its first use and kept, even the empty one that stands for a missing or unreadable
 * file, so that isn't tried again. Dotted keys are followed through nested records, one part at a
 * time.
 */
#include "windows/web/texts.h"

#include <map>
#include <mutex>

#include "base/languages.h"
#include "base/records.h"
#include "windows/web/pages.h"

namespace quillvox::windows {
namespace {

records::Value read_table(const std::string& code) {
  const std::string file = "/locales/" + code + "/translation.json";
  GBytes* content =
      g_resource_lookup_data(built_pages(), file.c_str(), G_RESOURCE_LOOKUP_FLAGS_NONE, nullptr);
  if (!content) return {};
  gsize size = 0;
  const auto* begin = static_cast<const char*>(g_bytes_get_data(content, &size));
  auto table = records::parse({begin, size});
  g_bytes_unref(content);
  return table ? std::move(*table) : records::Value();
}

// Of one language, read when somebody speaks it. An empty one for a language without.
const records::Value& table(const std::string& code) {
  static std::mutex mutex;
  static std::map<std::string, records::Value> tables;
  std::lock_guard lock(mutex);
  const auto known = tables.find(code);
  // The reference stays good after the lock is released: a map's entries don't move, and none is
  // changed or removed.
  return known != tables.end() ? known->second
                               : tables.emplace(code, read_table(code)).first->second;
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

std::string interface_language(const std::string& app_language) {
  const auto& system = base::system_languages();
  return !app_language.empty() || system.empty() ? app_language : system.front();
}

std::string text(std::string_view language, std::string_view key) {
  const auto script = base::chinese_script_for_tag(language);
  const bool traditional = script && script != base::ChineseScript::Simplified;
  // For "de-DE": its own table, then that of its primary subtag, then English, and at last the key
  // itself. This is decided for each key, so a table with gaps still serves what it has.
  for (const std::string& code :
       {std::string(language), traditional ? "zh-TW" : base::primary_language_subtag(language),
        std::string("en")}) {
    if (const auto* found = find(table(code), key)) return found->text;
  }
  return std::string(key);
}

}  // namespace quillvox::windows
