// How dictated text is styled and where the recording indicator stands: a small record with a
// revision of its own. The settings file keeps it under "product_settings", in the form that the
// pages get; older files may lack the last two members.
#pragma once

#include "base/watch.h"
#include "store/settings/settings_store.h"

namespace quillvox::settings {

enum class ProductTextStyle : std::uint8_t { YourVoice, SoftEdit, Business, Friendly, Informal };
TEXTS(ProductTextStyle, {YourVoice, "your_voice"}, {SoftEdit, "soft_edit"}, {Business, "business"},
      {Friendly, "friendly"}, {Informal, "informal"})

enum class Indicator : std::uint8_t { Minimal, Classic };
TEXTS(Indicator, {Minimal, "minimal"}, {Classic, "classic"})

enum class IndicatorPosition : std::uint8_t {
  TopLeft,
  TopCenter,
  TopRight,
  CenterLeft,
  CenterCenter,
  CenterRight,
  BottomLeft,
  BottomCenter,
  BottomRight,
};
TEXTS(IndicatorPosition, {TopLeft, "top-left"}, {TopCenter, "top-center"}, {TopRight, "top-right"},
      {CenterLeft, "center-left"}, {CenterCenter, "center-center"}, {CenterRight, "center-right"},
      {BottomLeft, "bottom-left"}, {BottomCenter, "bottom-center"}, {BottomRight, "bottom-right"})

struct ProductSettings {
  records::Counter revision;
  ProductTextStyle text_style = ProductTextStyle::SoftEdit;
  Indicator indicator = Indicator::Minimal;
  IndicatorPosition indicator_position = IndicatorPosition::BottomCenter;
  bool omit_short_period = true;  // no full stop after a short text
  bool operator==(const ProductSettings&) const = default;
};
RECORD_AS(ProductSettings, "ProductSettings", Strict | NoArray, FIELD(revision),
          FIELD(text_style, "textStyle"), FIELD(indicator),
          FIELD(indicator_position, "indicatorPosition", Defaulted | Present),
          FIELD(omit_short_period, "omitShortPeriod", Defaulted | Present))

// Absent members stay as they are.
struct ProductSettingsPatch {
  std::optional<ProductTextStyle> text_style;
  std::optional<Indicator> indicator;
  std::optional<IndicatorPosition> indicator_position;
  std::optional<bool> omit_short_period;
};
RECORD_AS(ProductSettingsPatch, "ProductSettingsPatch", Strict,
          FIELD(text_style, "textStyle", Omit | NotNull), FIELD(indicator, Omit | NotNull),
          FIELD(indicator_position, "indicatorPosition", Omit | NotNull),
          FIELD(omit_short_period, "omitShortPeriod", Omit | NotNull))

enum class ProductSettingsError : std::uint8_t {
  InvalidPatch,
  StaleRevision,
  RevisionExhausted,
  Storage,
};
TEXTS(ProductSettingsError, {InvalidPatch, "invalid_patch"}, {StaleRevision, "stale_revision"},
      {RevisionExhausted, "revision_exhausted"}, {Storage, "storage"})

// Made after the settings store, which must outlive it. Any thread may call it; `update` and the
// first `current` wait for the disk.
class ProductSettingsOwner {
 public:
  explicit ProductSettingsOwner(SettingsStore& store) : store_(store) {}

  // Stores the defaults when nothing is stored. A stored record that can't be read stays as it is
  // and answers Storage.
  std::expected<ProductSettings, ProductSettingsError> current();
  // The caller names the revision that it saw, so that of two changes at once the later one fails.
  std::expected<ProductSettings, ProductSettingsError> update(const ProductSettingsPatch& patch,
                                                              std::uint64_t expected_revision);

  // Tells of each update. What was stored before the first one is only in `current`.
  base::Watch<ProductSettings>& watch() { return watch_; }

 private:
  SettingsStore& store_;
  base::Watch<ProductSettings> watch_;
};

}  // namespace quillvox::settings
