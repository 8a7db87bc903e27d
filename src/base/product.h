// What the program is called, and where.
#pragma once

#include <string_view>

namespace quillvox::base {

inline constexpr std::string_view kProductName =
    "Quillvox";                                              // packages, files, the autostart entry
inline constexpr std::string_view kVisibleName = "Parlomo";  // titles and texts that users read
inline constexpr std::string_view kVisibleRussianName = "Парломо";
extern const std::string_view kVersion;  // the top CMakeLists.txt has it

// The windows. Which commands a page may call follows from the window that it stands in.
inline constexpr std::string_view kMainWindow = "main";
inline constexpr std::string_view kIndicatorWindow = "recording_overlay";
inline constexpr std::string_view kTrayWindow = "dictation_tray";

inline constexpr std::string_view kMainPage = "/index.html";
inline constexpr std::string_view kIndicatorPage = "/src/indicator/index.html";
inline constexpr std::string_view kTrayPage = "/src/tray/index.html";

}  // namespace quillvox::base
