// The one way to read and write the profile database.
//
// Every operation is a function that the store runs in one immediate transaction. What belongs to
// an account runs `as` the identity that it was begun for, and only while that identity is still
// the signed-in one: a dictation that ends after its user has signed out is stored nowhere.
//
//   auto done = store.as(job.identity, [&](base::Sqlite& db) -> std::expected<void, JobError> {
//     if (!is_live(db, job)) return std::unexpected(JobError::Refused);  // rolls back
//     db.run("UPDATE ...", ...);                                         // throws: rolls back
//     return {};                                                         // commits
//   });
//
// A function answers a std::expected whose error can be made from a Refused, or any other value
// (or nothing), which then comes back as std::expected<value, Refused>. Whatever it throws is
// logged and answered as Refused::Storage; the next operation works again.
//
// Functions are short: one runs at a time. Inside one, the store answers OwnedEffectBusy, and no
// other lock of the program may be taken. Any thread may call the store, but the GTK thread
// shouldn't: a paste may hold it for a while.
#pragma once

#include <chrono>
#include <concepts>
#include <condition_variable>
#include <cstdint>
#include <expected>
#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>

#include "base/budget.h"
#include "base/sealing.h"
#include "base/sqlite.h"
#include "base/time.h"
#include "store/profile/auth_record.h"
#include "store/profile/profile_db.h"
#include "store/profile/refused.h"

namespace quillvox::profile {

template <class T>
struct StoreResult {
  using Type = std::expected<T, Refused>;
};
template <class T, class E>
struct StoreResult<std::expected<T, E>> {
  using Type = std::expected<T, E>;
};

// Lets one at a time in. An effect goes before all that wait: a clean-up is many short operations
// in a row, and a paste can't wait for its end.
class StoreTurn {
 public:
  void take();
  bool take_for_effect(std::chrono::milliseconds patience);
  bool is_wanted_for_effect();
  void give_back();

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
  bool taken_ = false;
  int waiting_effects_ = 0;
};

// Who is here, with what else others may want to know beforehand.
struct StoreView {
  Identity identity;
  std::uint64_t scope_epoch = 0;
  bool is_local = true;  // nobody is signed in at the service

  // The pages hold what they show against this: it is another one after each change of account,
  // even if somebody comes back.
  base::Uuid scope() const;
  // The same for an unfinished draft, which whoever signs in takes along.
  base::Uuid draft_scope() const;
};

class AccessStore {
 public:
  class Effect;

  // Start-up opens the store once and owns it. The error says why, for the log.
  static std::expected<std::unique_ptr<AccessStore>, std::string> open(
      const std::filesystem::path& data_folder, base::Sealer sealer,
      const base::Clock& clock = base::Clock::system(),
      const std::string& name = ProfileDb::kFileName);

  // Whether this thread is inside an operation or effect of a store, where it may wait for nobody.
  static bool is_held_here();

  // Called once after opening. A profile belongs to one user, one installation and one folder: it
  // is refused (Storage) when it was copied or moved, or when the user's key is another.
  std::expected<void, Refused> unseal_scope();

  const std::filesystem::path& folder() const { return db_.folder(); }  // without links
  const base::Uuid& profile_id() const { return db_.profile_id(); }
  const base::Uuid& install_id() const { return install_id_; }

  // body(Sqlite&): rows that belong to no account.
  template <class Body>
  auto write(Body&& body) {
    return perform({}, without_record(body));
  }
  // body(Sqlite&) or body(Sqlite&, const AuthRecord&): rows of the account. SessionRequired when
  // nobody is signed in, Superseded when it is somebody else. A refreshed session is still the
  // same.
  template <class Body>
  auto as(const Identity& who, Body&& body) {
    return perform({.who = &who, .with_record = true}, with_constant_record(body));
  }
  // body(Sqlite&, AuthRecord&): what signs in and out. A changed record is stored.
  template <class Body>
  auto change(Body&& body) {
    return perform({.with_record = true}, body);
  }

  std::expected<StoreView, Refused> current_session();

  // Takes the store for something that can't be rolled back, such as a paste. OwnedEffectBusy when
  // others keep it for longer than the patience; Superseded when the file was replaced.
  std::expected<Effect, Refused> effect(
      std::chrono::milliseconds patience = std::chrono::milliseconds(100));

  // Whether an effect waits for the operation that is under way. One that takes long then does best
  // to roll back and begin anew.
  bool is_wanted_for_effect() { return turn_.is_wanted_for_effect(); }

  // Copies the database into an empty one, while others go on using the store. False: it failed,
  // or the budget was used up.
  bool copy_to(base::Sqlite& empty, const base::OperationBudget& budget);
  // Somebody found the database damaged.
  void note_damage();

  // Seals a user's text for this user and installation. The label names the use; the context, such
  // as an account or an operation, must be given again to open it.
  base::Bytes scoped_protect(std::string_view label, base::ByteView context,
                             base::ByteView data) const;
  std::optional<base::SecretBytes> scoped_unprotect(std::string_view label, base::ByteView context,
                                                    base::ByteView sealed) const;

 private:
  struct Terms {
    const Identity* who = nullptr;
    bool with_record = false;
    bool inside_effect = false;
  };
  using Operation = std::function<bool(base::Sqlite&, AuthRecord&)>;  // false: roll back
  class Hold;

  AccessStore(const std::filesystem::path& data_folder, base::Sealer sealer,
              const base::Clock& clock, const std::string& name);

  template <class Body>
  static auto without_record(Body& body) {
    return [&body](base::Sqlite& db, AuthRecord&) { return body(db); };
  }
  template <class Body>
  static auto with_constant_record(Body& body) {
    return [&body](base::Sqlite& db, const AuthRecord& record) {
      if constexpr (std::invocable<Body&, base::Sqlite&, const AuthRecord&>) {
        return body(db, record);
      } else {
        return body(db);
      }
    };
  }

  template <class Body>
  auto perform(const Terms& terms, Body&& body) {
    using Answer = std::invoke_result_t<Body&, base::Sqlite&, AuthRecord&>;
    using Result = typename StoreResult<Answer>::Type;
    std::optional<Result> result;
    auto done = transact(terms, [&](base::Sqlite& db, AuthRecord& record) {
      if constexpr (std::is_void_v<Answer>) {
        body(db, record);
        result.emplace();
      } else {
        result.emplace(body(db, record));
      }
      return result->has_value();
    });
    if (!done) return Result(std::unexpect, typename Result::error_type(done.error()));
    return std::move(*result);
  }

  std::expected<void, Refused> transact(const Terms& terms, const Operation& operation);
  std::expected<void, Refused> run(const Terms& terms, const Operation& operation);
  AuthRecord load_record(base::Sqlite& db) const;
  void save_record(base::Sqlite& db, const AuthRecord& record) const;
  base::Sha256Digest scoped_digest(std::string_view label, base::ByteView context) const;

  // The one lock: of the connection, of the sign-in record, and between pastes and all else.
  StoreTurn turn_;
  ProfileDb db_;
  const base::Sealer sealer_;
  const base::Clock& clock_;
  base::Uuid install_id_;
  base::Sha256Digest install_key_;
};

// Holds the store until it dies, on the thread that made it. In between, nobody else writes, and
// this thread writes through the effect.
class AccessStore::Effect {
 public:
  Effect(Effect&& other) noexcept : store_(std::exchange(other.store_, nullptr)) {}
  Effect& operator=(Effect&&) = delete;
  ~Effect();

  template <class Body>
  auto write(Body&& body) {
    return store_->perform({.inside_effect = true}, without_record(body));
  }
  template <class Body>
  auto as(const Identity& who, Body&& body) {
    return store_->perform({.who = &who, .with_record = true, .inside_effect = true},
                           with_constant_record(body));
  }

 private:
  friend AccessStore;
  explicit Effect(AccessStore* store) : store_(store) {}
  AccessStore* store_;
};

}  // namespace quillvox::profile
