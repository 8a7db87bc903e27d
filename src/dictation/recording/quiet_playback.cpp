/*
 * Lowers other programs' playback to a fifth of its amplitude, and puts it back on release.
 * QuietPlayback starts a child process and holds the writing end of its input: closing that, by
 * release() or by this program's death, is the signal to restore. In the child, Quieter drives one
 * PulseAudio main loop on one thread. It lowers the streams on the default sink, waits for the
 * signal, restores the streams it still finds, and finally corrects the volumes that the server
 * remembers for players that have gone.
 */
#include "dictation/recording/quiet_playback.h"

#include <pulse/ext-stream-restore.h>
#include <pulse/pulseaudio.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <string>
#include <thread>
#include <vector>

#include "base/log.h"

namespace quillvox::recording {
namespace {

constexpr double kLeft = 0.2;  // of the amplitude

// `now` is the volume that was set, not one read back later. restore() compares it with the
// stream's to see whether somebody else has moved it.
struct Player {
  std::uint32_t stream;
  std::string kind;  // what the sound server remembers its volume under
  pa_channel_map channels;
  pa_cvolume before, now;
  bool plays = false;  // still, when the user has spoken

  // What the sound server remembers.
  pa_volume_t remembered = 0;
  std::string device = {};
  int mute = 0;
};

std::string property(const pa_sink_input_info& stream, const char* name) {
  const char* value = pa_proplist_gets(stream.proplist, name);
  return value ? value : "";
}

class Quieter {
 public:
  int run() {
    loop_ = pa_mainloop_new();
    context_ = pa_context_new(pa_mainloop_get_api(loop_), "Parlomo");
    if (pa_context_connect(context_, nullptr, PA_CONTEXT_NOAUTOSPAWN, nullptr) < 0) return 1;
    while (pa_context_get_state(context_) != PA_CONTEXT_READY) {
      if (!PA_CONTEXT_IS_GOOD(pa_context_get_state(context_))) return 1;
      pa_mainloop_iterate(loop_, 1, nullptr);
    }
    // Must be answered before the streams are listed, as lower() leaves out those on another sink.
    finish(pa_context_get_sink_info_by_name(
        context_, "@DEFAULT_SINK@",
        [](pa_context*, const pa_sink_info* sink, int, void* self) {
          if (sink) static_cast<Quieter*>(self)->sink_ = sink->index;
        },
        this));
    each_stream([](pa_context*, const pa_sink_input_info* stream, int, void* self) {
      if (stream) static_cast<Quieter*>(self)->lower(*stream);
    });
    auto* api = pa_mainloop_get_api(loop_);
    // Nothing is read: input of any kind, or its end, counts as the release. The event is freed at
    // once because an input at its end stays readable and would fire on each turn of the loop.
    api->io_new(
        api, STDIN_FILENO, pa_io_event_flags_t(PA_IO_EVENT_INPUT | PA_IO_EVENT_HANGUP),
        [](pa_mainloop_api* same, pa_io_event* event, int, pa_io_event_flags_t, void* self) {
          same->io_free(event);
          static_cast<Quieter*>(self)->released_ = true;
        },
        this);
    // If the loop fails, the volumes are still restored as far as possible.
    while (!released_ && pa_mainloop_iterate(loop_, 1, nullptr) >= 0) {
    }
    each_stream([](pa_context*, const pa_sink_input_info* stream, int, void* self) {
      if (stream) static_cast<Quieter*>(self)->restore(*stream);
    });
    // Volume changes are only sent off in the callbacks. The process must not leave before they
    // are answered, or the last ones could be lost.
    for (auto* change : changes_) finish(change);
    correct_memory();
    return 0;
  }

 private:
  // Turns the main loop, so it must not be called from a callback, which already runs inside that
  // loop. This is why set() only collects its operations.
  void finish(pa_operation* operation) {
    if (!operation) return;
    while (pa_operation_get_state(operation) == PA_OPERATION_RUNNING) {
      if (pa_mainloop_iterate(loop_, 1, nullptr) < 0) break;
    }
    pa_operation_unref(operation);
  }
  void each_stream(pa_sink_input_info_cb_t look) {
    finish(pa_context_get_sink_input_info_list(context_, look, this));
  }

  void lower(const pa_sink_input_info& stream) {
    // The program that started this process plays its cues at full volume.
    const bool ours = property(stream, PA_PROP_APPLICATION_PROCESS_ID) == parent_;
    // Streams that are muted or paused, or whose volume can't be set, are left alone. They aren't
    // noted either, so restore() won't touch them.
    const bool silent =
        stream.mute || stream.corked || !stream.has_volume || !stream.volume_writable;
    if (ours || silent || stream.sink != sink_) return;
    if (property(stream, PA_PROP_MEDIA_ROLE) == "event") return;
    Player player{stream.index, property(stream, "module-stream-restore.id"), stream.channel_map,
                  stream.volume, stream.volume};
    // PulseAudio's volume scale is cubic: an amplitude of 0.2 is about 58% of PA_VOLUME_NORM. A
    // stream at 100% thus goes to 58%, one at 50% to 29%.
    pa_sw_cvolume_multiply_scalar(&player.now, &player.before, pa_sw_volume_from_linear(kLeft));
    set(stream.index, player.now);
    players_.push_back(player);
  }

  // Unless somebody has changed it meanwhile. A player that went on to the next song may have a new
  // stream, which began as quietly as the last one ended.
  void restore(const pa_sink_input_info& stream) {
    const auto kind = property(stream, "module-stream-restore.id");
    for (Player& player : players_) {
      const bool same = player.stream == stream.index || (!kind.empty() && player.kind == kind);
      if (!same) continue;
      // Set even if the volume is left as it is, since correct_memory() must then not overwrite
      // the user's choice.
      player.plays = true;
      // A stream lowered from 100% to 58% goes back if it is still at 58%. If the user has moved
      // it to 80%, it stays there.
      if (pa_cvolume_equal(&player.now, &stream.volume)) set(stream.index, player.before);
    }
  }

  // A player that ended meanwhile would begin as quietly the next time.
  void correct_memory() {
    // A player that still plays has been dealt with in restore(), and one without a kind has no
    // entry to correct.
    std::erase_if(players_, [](auto& player) { return player.plays || player.kind.empty(); });
    if (players_.empty() || !read_memory()) return;
    // PipeWire takes note only of what differs from the last entry.
    remember(&Player::now);
    remember(&Player::before);
  }

  void remember(pa_cvolume Player::*volume) {
    std::vector<pa_ext_stream_restore_info> entries;
    // The device and the mute are those that read_memory() found, so that replacing an entry
    // doesn't reset them.
    for (const Player& player : players_) {
      entries.push_back({player.kind.c_str(), player.channels, player.*volume,
                         player.device.empty() ? nullptr : player.device.c_str(), player.mute});
    }
    finish(pa_ext_stream_restore_write(context_, PA_UPDATE_REPLACE, entries.data(),
                                       unsigned(entries.size()), false, nullptr, nullptr));
    // PipeWire forgets them if we leave before it has passed them on.
    const auto is_known = [&](const Player& player) {
      const auto wanted = std::int64_t(pa_cvolume_avg(&(player.*volume)));
      // A hundredth of full volume is close enough, as the server may round what it was given.
      return std::abs(wanted - std::int64_t(player.remembered)) < PA_VOLUME_NORM / 100;
    };
    // Twenty looks with 10 ms between them: about a fifth of a second of sleep, and then it leaves
    // anyway.
    for (int looks = 0; looks < 20 && read_memory(); ++looks) {
      if (std::ranges::all_of(players_, is_known)) break;
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
  }

  // False: the sound server has none.
  bool read_memory() {
    has_memory_ = false;
    finish(pa_ext_stream_restore_read(
        context_,
        [](pa_context*, const pa_ext_stream_restore_info* known, int end, void* self) {
          auto& quieter = *static_cast<Quieter*>(self);
          // `end` is zero for an entry, positive after the last one and negative on failure, so
          // the last call decides.
          quieter.has_memory_ = end >= 0;
          if (!known) return;
          for (Player& player : quieter.players_) {
            if (player.kind != known->name) continue;
            player.remembered = pa_cvolume_avg(&known->volume);
            player.device = known->device ? known->device : "";
            player.mute = known->mute;
          }
        },
        this));
    return has_memory_;
  }

  void set(std::uint32_t stream, const pa_cvolume& volume) {
    changes_.push_back(
        pa_context_set_sink_input_volume(context_, stream, &volume, nullptr, nullptr));
  }

  const std::string parent_ = std::to_string(getppid());
  pa_mainloop* loop_ = nullptr;  // the process ends with them
  pa_context* context_ = nullptr;
  bool released_ = false, has_memory_ = false;
  std::uint32_t sink_ = PA_INVALID_INDEX;
  std::vector<Player> players_;
  std::vector<pa_operation*> changes_;
};

}  // namespace

QuietPlayback::QuietPlayback() {
  base::ChildOptions options;
  options.arguments = {kQuietPlaybackArgument};
  options.folder = "/";
  options.outlives = true;
  auto keeper = base::ChildProcess::start(options);
  // Recording goes on without it: both members stay empty, and the destructor has nothing to wait
  // for.
  if (!keeper) {
    base::log_diagnostic(base::LogLevel::Warn, "Playback can't be made quieter");
    return;
  }
  held_ = keeper->take_input();
  keeper_ = std::move(*keeper);
}

QuietPlayback::~QuietPlayback() {
  // Closed before the wait, because the child ends only after its input does.
  release();
  // It has long ended, unless the sound server hangs.
  if (keeper_) (void)keeper_->wait(base::OperationBudget::lasting(std::chrono::seconds(1)));
}

int keep_playback_quiet() {
  return Quieter().run();
}

}  // namespace quillvox::recording
