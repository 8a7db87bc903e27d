// One use of the desktop's portal, such as its "RemoteDesktop". Private to this folder.
#pragma once

#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "base/budget.h"
#include "system/desktop/dbus.h"

namespace quillvox::portal {

using desktop::GOwned;

void add(GVariantBuilder& options, const char* name, GVariant* value);

// It has a connection of its own, with which it ends. One thread at a time may ask or tell.
class Session {
 public:
  // Calls back on a thread of GLib's, which mustn't wait. The values are only lent.
  using Signal = std::function<void(std::string_view name, GVariant* values)>;
  using Ended = std::function<void()>;

  // Null: the desktop has no such portal. Nobody is asked for anything yet.
  static std::unique_ptr<Session> open(const char* portal, Signal signal = {}, Ended ended = {});
  ~Session();

  const std::string& path() const { return path_; }
  bool has_ended() const;  // the desktop or the user has ended it, or the portal is gone

  // `arguments` puts the options where the method wants them. Whether the answer is a yes tells
  // what stands in it: GNOME 48 calls some of them refused. Null: there was none in time, and a
  // question to the user is taken back.
  using Arguments = std::function<GVariant*(GVariantBuilder* options)>;
  GOwned<GVariant> ask(const char* method, const base::OperationBudget& patience,
                       const Arguments& arguments);

  bool tell(const char* method, GVariant* arguments);

 private:
  struct Ears;

  Session(const char* portal, GOwned<GDBusConnection> bus);
  bool listen(Signal signal, Ended ended);  // false: there is no portal at all
  GOwned<GVariant> call(const char* program, const char* path, const char* interface,
                        const char* method, GVariant* arguments) const;

  const std::string interface_;
  const GOwned<GDBusConnection> bus_;
  const std::shared_ptr<Ears> ears_;
  std::string path_;
  int asked_ = 0;
};

}  // namespace quillvox::portal
