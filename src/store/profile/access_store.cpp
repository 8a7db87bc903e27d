/*
 * Lets one operation at a time use the profile database and runs each in a transaction, together
 * with the sealed sign-in record. `transact` takes the turn, unless an effect has it already;
 * `run` then checks the file, loads the record, compares the identity, calls the operation and
 * commits if that answers true. `held` marks the thread that has the store, so that a nested call
 * can be refused. The constructor settles the installation's identifier first, because the key
 * that seals the record and the users' texts is derived from it.
 */
#include "store/profile/access_store.h"

#include <algorithm>
#include <initializer_list>
#include <stdexcept>

#include "base/data_folders.h"
#include "base/digest.h"
#include "base/log.h"

namespace quillvox::profile {
namespace {

// The connection goes back to this when an effect, which sets its own patience, ends.
constexpr std::chrono::seconds kBusyWait{5};
constexpr int kCopiedAtOnce = 64;  // pages

// What the profile's keys are bound to. The address of the service takes no part: texts must stay
// readable when it changes.
constexpr std::string_view kServiceScope = base::kApplicationIdentifier;

// The store that this thread holds. Asked before waiting, so that an operation inside another one
// fails instead of waiting for itself.
thread_local const AccessStore* held = nullptr;

// SHA-256 over the parts, each behind its length, so that no two lists give the same digest.
base::Sha256Digest digest_of(std::initializer_list<base::ByteView> parts) {
  base::Sha256 hash;
  for (base::ByteView part : parts) {
    // Without the lengths, "ab" and "c" would give the same digest as "a" and "bc".
    hash.update(base::counter_blob(part.size()));
    hash.update(part);
  }
  return hash.finish();
}

void log_failure(const std::exception& error) {
  base::log_diagnostic(base::LogLevel::Error, std::string("Profile store: ") + error.what());
}

struct NotOurRecord : std::runtime_error {
  NotOurRecord() : std::runtime_error("the sign-in record can't be opened") {}
};

base::Uuid ensure_install_row(base::Sqlite& db) {
  // An identifier that is already there wins over the new random one, so it is read back below
  // instead of being taken from here.
  db.run("INSERT INTO auth_install (slot, install_id) VALUES (1, ?) ON CONFLICT (slot) DO NOTHING",
         base::Uuid::random().text());
  auto row = db.prepare("SELECT install_id FROM auth_install WHERE slot = 1");
  row.step();
  auto id = base::Uuid::parse(row.text(0));
  if (!id) throw std::runtime_error("the installation's identifier is damaged");
  return *id;
}

base::Uuid scope_of(const base::Uuid& install, std::uint64_t epoch) {
  const auto digest =
      digest_of({base::as_bytes("quillvox-scope-v1"), install.bytes, base::counter_blob(epoch)});
  // A UUID has 16 bytes, so the first half of the digest's 32 is used.
  return *base::Uuid::from_bytes(base::ByteView(digest).first(16));
}

}  // namespace

base::Uuid StoreView::scope() const {
  return scope_of(identity.install, scope_epoch);
}
base::Uuid StoreView::draft_scope() const {
  // A draft begun by nobody at epoch 5 has the scope of 5. Once somebody is signed in at epoch 6,
  // this still answers the scope of 5, and the draft is found again.
  return scope_of(identity.install, is_local ? scope_epoch : scope_epoch - 1);
}

void StoreTurn::take() {
  std::unique_lock lock(mutex_);
  // Waits even while the turn is free if an effect is waiting; this is what lets the effect go
  // first.
  changed_.wait(lock, [&] { return !taken_ && waiting_effects_ == 0; });
  taken_ = true;
}

bool StoreTurn::take_for_effect(std::chrono::milliseconds patience) {
  std::unique_lock lock(mutex_);
  // Counted before the wait, so that `take` holds back from now on.
  ++waiting_effects_;
  const bool free = changed_.wait_for(lock, patience, [&] { return !taken_; });
  --waiting_effects_;
  if (free) taken_ = true;
  changed_.notify_all();
  return free;
}

bool StoreTurn::is_wanted_for_effect() {
  std::lock_guard lock(mutex_);
  return waiting_effects_ > 0;
}

void StoreTurn::give_back() {
  std::lock_guard lock(mutex_);
  taken_ = false;
  // Wakes all, since operations and effects wait on the same condition: a single wake-up could
  // reach an operation that has to go on waiting for the effect.
  changed_.notify_all();
}

class AccessStore::Hold {
 public:
  explicit Hold(AccessStore& store) : turn_(store.turn_) {
    turn_.take();
    held = &store;
  }
  Hold(const Hold&) = delete;
  Hold& operator=(const Hold&) = delete;
  ~Hold() {
    // Cleared while the turn is still ours. `held` belongs to the thread, so a Hold must end on
    // the thread that made it.
    held = nullptr;
    turn_.give_back();
  }

 private:
  StoreTurn& turn_;
};

std::expected<std::unique_ptr<AccessStore>, std::string> AccessStore::open(
    const std::filesystem::path& data_folder, base::Sealer sealer, const base::Clock& clock,
    const std::string& name) {
  try {
    return std::unique_ptr<AccessStore>(
        new AccessStore(data_folder, std::move(sealer), clock, name));
  } catch (const std::exception& error) {
    return std::unexpected(std::string(error.what()));
  }
}

AccessStore::AccessStore(const std::filesystem::path& data_folder, base::Sealer sealer,
                         const base::Clock& clock, const std::string& name)
    : db_(data_folder, name), sealer_(std::move(sealer)), clock_(clock) {
  base::Transaction transaction(db_.connection());
  install_id_ = ensure_install_row(db_.connection());
  transaction.commit();
  // The folder and the identifier are part of the key: a profile copied to another folder derives
  // another key, and its record doesn't open there.
  install_key_ =
      digest_of({base::as_bytes("quillvox-auth-v1"), base::as_bytes(kServiceScope),
                 base::as_bytes(db_.folder().native()), base::as_bytes(install_id_.text())});
}

bool AccessStore::is_held_here() {
  return held != nullptr;
}

std::expected<void, Refused> AccessStore::unseal_scope() {
  const base::Sha256Digest key = digest_of(
      {base::as_bytes("quillvox-published-scope-v1"), base::as_bytes(base::kApplicationIdentifier),
       base::as_bytes(db_.folder().native()), base::as_bytes(install_id_.text()),
       db_.profile_id().bytes});
  return write([&](base::Sqlite& db) -> std::expected<void, Refused> {
    {
      auto row = db.prepare("SELECT envelope FROM profile_published_scope WHERE slot = 1");
      if (row.step()) {
        auto scope = sealer_.open(key, row.bytes(0));
        // An envelope that doesn't open, or that holds another scope, is refused and never
        // replaced.
        if (scope && base::as_text(*scope) == kServiceScope) return {};
        return std::unexpected(Refused::Storage);
      }
    }
    // Only the installation that made the results may take them over.
    auto results = db.prepare("SELECT EXISTS(SELECT 1 FROM result_entry)");
    if (results.step() && results.integer(0)) {
      // Results without an envelope need a record as proof. One sealed with another key makes
      // `load_record` throw, which also ends as Storage; an empty one proves nothing.
      if (load_record(db) == AuthRecord{}) return std::unexpected(Refused::Storage);
    }
    db.run("INSERT INTO profile_published_scope (slot, envelope) VALUES (1, ?)",
           sealer_.seal(key, base::as_bytes(kServiceScope)));
    return {};
  });
}

std::expected<void, Refused> AccessStore::transact(const Terms& terms, const Operation& operation) {
  // The effect took the turn when it was made; taking it again would wait for ourselves.
  if (terms.inside_effect) return run(terms, operation);
  if (held == this) return std::unexpected(Refused::OwnedEffectBusy);
  Hold hold(*this);
  return run(terms, operation);
}

std::expected<void, Refused> AccessStore::run(const Terms& terms, const Operation& operation) {
  try {
    db_.check_physical_file();
    base::Sqlite& db = db_.connection();
    base::Transaction transaction(db);
    AuthRecord record;
    AuthRecord stored;
    if (terms.with_record) {
      // `stored` keeps what the database has, while `record` loses what has expired. An expired
      // session thus counts as signed out, and the comparison further down notices the loss as a
      // change.
      record = stored = load_record(db);
      record.drop_expired(base::unix_milliseconds(clock_.utc()));
    }
    if (terms.who) {
      const auto current = record.identity(install_id_);
      if (!current) return std::unexpected(Refused::SessionRequired);
      if (*current != *terms.who) return std::unexpected(Refused::Superseded);
    }
    // Leaves without a commit, which rolls back. This is still success here: the body's own error
    // waits in `perform`, which hands it on.
    if (!operation(db, record)) return {};
    // Without `with_record` both are empty and equal, so the stored record isn't overwritten.
    if (record != stored) save_record(db, record);
    transaction.commit();
    return {};
  } catch (const base::SqliteError& error) {
    log_failure(error);
    if (error.is_damage()) db_.note_damage();
    // An effect that meets a busy database gets the same answer as one that didn't get its turn;
    // other operations get Storage.
    if (terms.inside_effect && error.is_busy()) return std::unexpected(Refused::OwnedEffectBusy);
  } catch (const std::exception& error) {
    log_failure(error);
  }
  return std::unexpected(Refused::Storage);
}

AuthRecord AccessStore::load_record(base::Sqlite& db) const {
  auto row = db.prepare("SELECT sealed_record FROM auth_install WHERE slot = 1 AND install_id = ?")
                 .bind(install_id_.text());
  if (!row.step()) throw NotOurRecord();
  // Nothing has been sealed yet, as in a new installation: an empty record, not a failure.
  if (row.is_null(0)) return {};
  auto text = sealer_.open(install_key_, row.bytes(0));
  auto record = text ? read_auth_record(*text) : std::nullopt;
  if (!record) throw NotOurRecord();
  return std::move(*record);
}

void AccessStore::save_record(base::Sqlite& db, const AuthRecord& record) const {
  db.run("UPDATE auth_install SET sealed_record = ? WHERE slot = 1 AND install_id = ?",
         sealer_.seal(install_key_, write_auth_record(record)), install_id_.text());
}

std::expected<StoreView, Refused> AccessStore::current_session() {
  // Uses `change` so that expired parts are dropped first; if an identity is left, the record
  // without them is stored as well.
  return change([&](base::Sqlite&, AuthRecord& record) -> std::expected<StoreView, Refused> {
    const auto identity = record.identity(install_id_);
    if (!identity) return std::unexpected(Refused::SessionRequired);
    return StoreView{*identity, record.scope_epoch, record.session_is_guest()};
  });
}

std::expected<AccessStore::Effect, Refused> AccessStore::effect(
    std::chrono::milliseconds patience) {
  if (held == this) return std::unexpected(Refused::OwnedEffectBusy);
  if (!turn_.take_for_effect(patience)) return std::unexpected(Refused::OwnedEffectBusy);
  held = this;
  // Set only after the turn is ours, because the connection is shared with the operations.
  db_.connection().set_busy_wait(patience);
  // From here on the destructor gives the turn back, also when the check below fails. On success
  // the move empties this one, so that it isn't given back twice.
  Effect effect(this);
  try {
    db_.check_physical_file();
  } catch (const std::exception& error) {
    log_failure(error);
    return std::unexpected(Refused::Superseded);
  }
  return effect;
}

bool AccessStore::copy_to(base::Sqlite& empty, const base::OperationBudget& budget) {
  using namespace std::chrono_literals;
  if (held == this) return false;
  std::optional<base::SqliteCopy> copy;
  bool more = true;
  try {
    // In short steps, since a paste may have to wait for one.
    while (more && budget.sleep_for(1ms)) {
      // Held for one step only. The sleep in the loop's condition comes after it is released,
      // which lets others in between.
      Hold hold(*this);
      if (!copy) copy.emplace(db_.connection(), empty);
      more = copy->step(kCopiedAtOnce);
    }
  } catch (const base::SqliteError& error) {
    log_failure(error);
  }
  // Ending the copy touches the connection too, so it needs the turn, also after an error.
  Hold hold(*this);
  copy.reset();
  // `more` is still true when the budget ran out or a step threw, so both answer false.
  return !more;
}

void AccessStore::note_damage() {
  // Takes the turn itself, so a thread that holds the store mustn't call this; `run` tells `db_`
  // directly.
  Hold hold(*this);
  db_.note_damage();
}

AccessStore::Effect::~Effect() {
  if (!store_) return;
  // Restored before the turn is given back, so that the next operation doesn't run with the
  // effect's short patience.
  store_->db_.connection().set_busy_wait(kBusyWait);
  held = nullptr;
  store_->turn_.give_back();
}

base::Sha256Digest AccessStore::scoped_digest(std::string_view label,
                                              base::ByteView context) const {
  base::Sha256 hash;
  hash.update(base::as_bytes(label));
  // Ties the result to this installation and folder: a text sealed under another install key
  // doesn't open, even with the same label and context.
  hash.update(install_key_);
  hash.update(context);
  return hash.finish();
}

base::Bytes AccessStore::scoped_protect(std::string_view label, base::ByteView context,
                                        base::ByteView data) const {
  return sealer_.seal(scoped_digest(label, context), data);
}

std::optional<base::SecretBytes> AccessStore::scoped_unprotect(std::string_view label,
                                                               base::ByteView context,
                                                               base::ByteView sealed) const {
  return sealer_.open(scoped_digest(label, context), sealed);
}

}  // namespace quillvox::profile
