/*
 * Gives each test a fresh temporary folder, helpers that read and write the settings file
 * directly, past any store, and fixed surroundings to open stores with.
 */
#pragma once

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

#include "store/settings/settings_store.h"

namespace quillvox::settings {

// A data folder of its own, with the settings file in it.
class SettingsTest : public testing::Test {
 protected:
  SettingsTest() {
    std::string name = std::filesystem::temp_directory_path() / "settings-XXXXXX";
    // mkdtemp writes the final name over the X characters, so it needs the string's own buffer.
    if (!mkdtemp(name.data())) throw std::runtime_error("no temporary folder");
    folder = name;
    path = folder / "settings_store.json";
  }
  ~SettingsTest() override { std::filesystem::remove_all(folder); }

  // Replaces the whole content; the stream is closed when the statement ends, so a store can read
  // the file right after.
  void write(const std::string& text) const { std::ofstream(path, std::ios::binary) << text; }
  std::string text() const { return text_of(path); }
  static std::string text_of(const std::filesystem::path& file) {
    std::ifstream stream(file, std::ios::binary);
    return {std::istreambuf_iterator<char>(stream), {}};
  }
  // Yields a default value if the file can't be parsed or lacks the key, so it doesn't tell these
  // cases apart.
  records::Value member(std::string_view key) const {
    auto document = records::parse(text());
    const records::Value* settings = document ? document->find("settings") : nullptr;
    const records::Value* value = settings ? settings->find(key) : nullptr;
    return value ? *value : records::Value{};
  }

  std::filesystem::path folder, path;
  const Surroundings surroundings{
      .installed = true, .system_languages = {"ru-RU", "zh-HK"}, .is_recognised = [](auto code) {
        return code == "ru" || code == "en" || code == "zh" || code == "yue";
      }};
};

}  // namespace quillvox::settings
