/*
 * Reads and changes one small record among the members that the settings store keeps beside its
 * own settings. Reading goes through the store's snapshot; writing goes through update_stored,
 * whose callback may run again when the file has changed, so each run reads the record afresh and
 * sets the outcome anew. A successful update is published to the watch after the store's lock is
 * released.
 */
#include "store/settings/product_settings.h"

#include <limits>

namespace quillvox::settings {
namespace {

using records::Value;
using enum ProductSettingsError;

constexpr char kKey[] = "product_settings";

// Nothing when nothing is stored.
std::expected<std::optional<ProductSettings>, ProductSettingsError> read_product_settings(
    const Value& members) {
  const Value* const stored = members.find(kKey);
  if (!stored) return std::nullopt;
  for (const records::Member& member : stored->members) {
    // The revision has to be text as well: a plain JSON number there makes the whole record answer
    // Storage.
    const auto kind = member.key == "omitShortPeriod" ? Value::Kind::Boolean : Value::Kind::Text;
    if (member.value.kind != kind) return std::unexpected(Storage);
  }
  ProductSettings settings{.omit_short_period = false};
  if (!records::read(records::type_of<ProductSettings>(), &settings, *stored)) {
    return std::unexpected(Storage);
  }
  // The first record may be older than this member, and then gets the default.
  if (settings.revision.value == 0 && !stored->find("omitShortPeriod")) {
    settings.omit_short_period = true;
  }
  return settings;
}

void write_product_settings(Value& members, const ProductSettings& settings) {
  Value stored = records::to_value(settings);
  // The default position is left out, and reading a record without it gives BottomCenter again.
  if (settings.indicator_position == IndicatorPosition::BottomCenter) {
    stored.erase("indicatorPosition");
  }
  members.set(kKey, std::move(stored));
}

}  // namespace

std::expected<ProductSettings, ProductSettingsError> ProductSettingsOwner::current() {
  auto settings = read_product_settings(store_.stored()->members);
  if (!settings) return std::unexpected(settings.error());
  if (*settings) return **settings;

  const auto written = store_.update_stored([&](StoredSettings& stored) {
    settings = read_product_settings(stored.members);
    if (!settings || *settings) return false;  // another thread was first
    settings = ProductSettings{};
    write_product_settings(stored.members, **settings);
    return true;
  });
  // `settings` may already hold the defaults although saving them failed, so the write's outcome
  // is checked too.
  if (!written || !settings) return std::unexpected(Storage);
  return **settings;
}

std::expected<ProductSettings, ProductSettingsError> ProductSettingsOwner::update(
    const ProductSettingsPatch& patch, std::uint64_t expected_revision) {
  if (!patch.text_style && !patch.indicator && !patch.indicator_position &&
      !patch.omit_short_period) {
    return std::unexpected(InvalidPatch);
  }
  // The callback can only answer whether to write. A refusal makes update_stored succeed without
  // writing, and its reason travels out through `result`.
  std::expected<ProductSettings, ProductSettingsError> result;
  const auto written = store_.update_stored([&](StoredSettings& stored) {
    const auto before = read_product_settings(stored.members);
    if (!before) {
      result = std::unexpected(Storage);
      return false;
    }
    ProductSettings settings = before->value_or(ProductSettings{});
    // If 4 is stored and two callers both name 4, the first one stores 5 and the second gets
    // StaleRevision.
    if (settings.revision.value != expected_revision) {
      result = std::unexpected(StaleRevision);
      return false;
    }
    // One more step would wrap to 0, and old revisions would match again.
    if (settings.revision.value == std::numeric_limits<std::uint64_t>::max()) {
      result = std::unexpected(RevisionExhausted);
      return false;
    }
    ++settings.revision.value;
    settings.text_style = patch.text_style.value_or(settings.text_style);
    settings.indicator = patch.indicator.value_or(settings.indicator);
    settings.indicator_position = patch.indicator_position.value_or(settings.indicator_position);
    settings.omit_short_period = patch.omit_short_period.value_or(settings.omit_short_period);
    write_product_settings(stored.members, settings);
    result = settings;
    return true;
  });
  if (!written) return std::unexpected(Storage);
  if (result) {
    // Two updates may arrive here in the other order.
    watch_.change([&](ProductSettings& published) {
      // With 6 already published, a late 5 is dropped, so subscribers never go back to an older
      // record.
      if (result->revision <= published.revision) return false;
      published = *result;
      return true;
    });
  }
  return result;
}

}  // namespace quillvox::settings
