/*
 * Holds the user's permissions in memory and mirrors them to a sealed file. They are read once at
 * construction; afterwards each update changes them under the lock and writes the whole file anew.
 * Without a sealer nothing is read or written, and they last as long as the object.
 */
#include "system/portal/permissions.h"

#include "base/data_folders.h"
#include "base/files.h"
#include "base/log.h"

namespace quillvox::portal {
namespace {

constexpr std::string_view kContext = "quillvox desktop permissions, do not change";
constexpr std::uint64_t kLargestFile = 1 << 16;

std::optional<base::Sealer> users_sealer() {
  auto sealer = base::Sealer::for_user(base::user_key_path());
  return sealer ? std::optional(std::move(*sealer)) : std::nullopt;
}

}  // namespace

PermissionFile::PermissionFile(const std::filesystem::path& data)
    : path_(data / "desktop-permissions"), sealer_(users_sealer()) {
  const auto sealed = base::read_file(path_, kLargestFile);
  const auto text = sealed && sealer_ ? sealer_->open(base::as_bytes(kContext), *sealed)
                                      : std::optional<base::SecretBytes>();
  // If nothing could be read or opened, the defaults stay: no keys and an empty proof.
  if (!text) return;
  if (auto read = records::from_json<Permissions>(base::as_text(*text))) now_ = std::move(*read);
}

Permissions PermissionFile::get() const {
  std::lock_guard lock(mutex_);
  return now_;
}

void PermissionFile::update(const std::function<void(Permissions&)>& change) {
  std::lock_guard lock(mutex_);
  // This runs with the lock held, so `change` must not call `get` or `update`.
  change(now_);
  if (!sealer_) return;
  const auto text = records::to_json(now_);
  const auto sealed = sealer_->seal(base::as_bytes(kContext), base::as_bytes(text));
  if (!base::replace_file(path_, sealed)) {
    base::log_diagnostic(base::LogLevel::Warn, "The desktop's permissions can't be stored");
  }
}

}  // namespace quillvox::portal
