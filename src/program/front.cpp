#include "program/front.h"

#include <gtk/gtk.h>

#include <algorithm>
#include <future>

#include "base/data_folders.h"
#include "base/installation.h"
#include "base/log.h"
#include "base/log_listener.h"
#include "base/product.h"
#include "dictation/file_jobs/file_jobs.h"
#include "dictation/recording/dictation_recorder.h"
#include "dictation/state/notice_store.h"
#include "program/end_requests.h"
#include "program/messages.h"
#include "service/update/installed_tree.h"
#include "service/update/trial.h"
#include "service/update/updater.h"
#include "speech/fetching/preparation.h"
#include "speech/models/model_manager.h"
#include "system/microphone/microphone_access.h"
#include "windows/commands/all_commands.h"
#include "windows/commands/product_state.h"
#include "windows/indicator/indicator_window.h"
#include "windows/web/main_thread.h"
#include "windows/web/texts.h"

namespace quillvox::program {

using namespace std::chrono_literals;

constexpr char kAccountPage[] = "#settings/data/account";

Front::Front(const SingleInstance& instance, const CliArgs& args)
    : debug_(args.debug),
      core_(instance.data(),
            {.send = [this](auto window, auto event,
                            std::string payload) { send(window, event, std::move(payload)); },
             .indicator = [this](const auto& view) { follow(view); },
             .learned = [this](const auto& notice) { follow(notice); },
             .main_in_front = [this] { return main_in_front(); },
             .main_hidden =
                 [this] {
                   return windows::ask([&] { return main_window_.is_hidden(); }).value_or(false);
                 },
             .practise =
                 [this](const auto&... what) {
                   return windows::ask([&] { return practice_.insert(what...); })
                       .value_or(results::OwnedDeliveryOutcome::TargetChanged);
                 },
             .text =
                 [](const std::string& app_language, std::string_view key) {
                   return windows::text(windows::interface_language(app_language), key);
                 }}),
      commands_(commands::all_commands()),
      dispatcher_(commands_, core_.app()),
      host_(std::string(records::name_of(settings().theme)),
            [this](windows::Call call, std::function<void(windows::Answer)> reply) {
              if (call.window == base::kMainWindow) works();
              dispatcher_.call({std::move(call.window)}, call.name, call.arguments,
                               [reply](commands::Answer answer) {
                                 reply({answer.ok, std::move(answer.body), std::move(answer.type)});
                               });
            }),
      main_window_(host_, visible_name(settings().app_language)),
      indicator_(std::make_unique<windows::IndicatorWindow>(host_), indicator_core()),
      practice_(main_window_, core_.app().find<job::DictationControl>(),
                commands::Events([this](auto window, auto event, std::string payload) {
                  host_.emit(window, event, std::move(payload));
                })),
      instance_(instance) {
  core_.app().add<commands::IndicatorControls>(&indicator_);
  core_.app().add<commands::PracticeControls>(&practice_);
  core_.app().add<commands::MainWindowControls>(this);
  if (!args.no_tray) core_.app().add<commands::TrayControls>(&tray_.emplace(host_, tray_core()));
  host_.when_page_goes([this](std::string_view window) {
    if (window == base::kMainWindow) end_what_page_began();
  });
  main_window_.follow({.can_come_back = [this] { return tray_ && tray_->is_in_panel(); },
                       .closed = [this] { end_what_page_began(); },
                       .left = [this] { page_ends_.post([this] { core_.page_left(); }); },
                       .end = [this] { request_exit(); }});
  set_windows_stand(true);
  follow(settings());
  subscriptions_.push_back(part<settings::SettingsStore>().watch().subscribe(
      [this](const settings::SettingsUpdate& update, std::uint64_t) {
        windows::post([this, now = update.now] { follow(*now); });
      }));
  if (auto* updater = core_.app().find<update::Updater>()) {
    subscriptions_.push_back(
        updater->view().subscribe([this](const update::UpdateView& view, std::uint64_t) {
          if (view.phase == update::Phase::Installing) windows::post([this] { request_exit(); });
        }));
  }
  subscriptions_.push_back(part<settings::ProductSettingsOwner>().watch().subscribe(
      [this](const auto&, std::uint64_t) { indicator_.place_again(); }));
  on_lost_display([this] {
    if (exit_.joinable()) return exit_.join();
    if (core_.prepare_exit()) core_.make_way_for_update();
  });
  answer_later_starts();
}

Front::~Front() {
  leaving_ = true;
  dispatcher_.stop();      // a command may still be using the indicator
  on_lost_display([] {});  // all is safe by now
  base::set_log_listener({});
  set_windows_stand(false);
}

int Front::run(bool hidden, const std::string& link) {
  // The version before this one takes over.
  if (!core_.trouble().empty() && base::installation() &&
      update::is_on_trial(*base::installation())) {
    (void)core_.prepare_exit();
    return 1;
  }
  // A start can only stay hidden where something can bring the window back, and where nothing
  // keeps dictations from working.
  const auto may_hide = [&] {
    return (has_icon() || base::installation()) && core_.trouble().empty() &&
           microphone::microphone_allowed();
  };
  if (core_.open_link(link)) {
    main_window_.present(kAccountPage);
  } else if (!hidden) {
    main_window_.present();
  } else if (may_hide()) {
    wait_for_panel();
  } else {
    main_window_.appear();
  }
  if (!core_.trouble().empty()) show_trouble();
  if (part<settings::SettingsStore>().was_repaired()) {
    show_message(settings().app_language,
                 {.text = "v7.message.settings_reset", .detail = base::data_root().string()});
  }
  if (core_.has_mended_profile()) {
    show_message(settings().app_language,
                 {.text = "v7.message.profile_mended", .detail = base::data_root().string()});
  }
  gtk_main();
  return 0;
}

void Front::request_exit() {
  if (exiting_) return;
  exiting_ = true;
  exit_ = base::start_thread("exit", [this](std::stop_token) {
    later_starts_ = {};  // from now on they wait until they can take this one's place
    const bool safe = core_.prepare_exit();
    if (safe) {
      windows::post([this] {
        main_window_.hide();
        if (tray_) tray_->set_visible(false);
      });
      next_start_ = core_.make_way_for_update();
    }
    windows::post([this, safe] {
      if (safe) return gtk_main_quit();
      exit_ = {};  // when the display is lost, another attempt is due
      base::log_diagnostic(base::LogLevel::Warn,
                           "Product exit withheld after incomplete native cleanup");
      show_message(settings().app_language, {.text = "v7.message.stays_open"});
      answer_later_starts();
      exiting_ = false;
    });
  });
}

void Front::works() {
  if (std::exchange(works_, true)) return;
  settling_ = base::start_thread("settling", [this](std::stop_token stop) {
    const auto& here = base::installation();
    if (here && core_.trouble().empty()) {
      // The version before this one takes over.
      if (update::is_on_trial(*here) && !core_.has_speech_model(stop))
        return windows::post([this] { request_exit(); });
      const auto failed = update::settle(*here, instance_.data());
      if (failed) core_.tell_of_failed_update(*failed);
      update::remove_old_versions(*here);
    }
    core_.begin_upkeep();
  });
}

void Front::send(std::string_view window, std::string_view event, std::string payload) {
  std::lock_guard lock(windows_mutex_);
  if (!windows_stand_) return;
  host_.emit(window, event, std::move(payload));
  if (tray_ && event == state::NoticesChanged::event_name) windows::post([this] { draw_tray(); });
  if (tray_ && event == commands::Snapshot::event_name) tray_->refresh();
}

void Front::follow(const state::DictationView& view) {
  std::lock_guard lock(windows_mutex_);
  if (!windows_stand_) return;
  indicator_.follow(view);
  practice_.follow(view);
  windows::post([this, view] {
    if (view.phase != state::DictationPhase::Idle) works();
    capture_ = view;
    if (tray_) draw_tray();
  });
}

void Front::draw_tray() {
  tray_->show(windows::tray_state(capture_, part<state::NoticeStore>().active()));
}

void Front::end_what_page_began() {
  page_ends_.post([this] { core_.page_gone(); });
}

void Front::wait_for_panel() {
  if (base::installation()) return;
  windows::post_after(10s, [this] {
    if (!tray_->is_in_panel() && main_window_.is_hidden()) main_window_.appear();
  });
}

bool Front::main_in_front() {
  std::lock_guard lock(windows_mutex_);
  return windows_stand_ && main_window_.is_in_front();
}

void Front::follow(const commands::LearningNotice& notice) {
  std::lock_guard lock(windows_mutex_);
  if (windows_stand_) indicator_.learned(notice);
}

void Front::follow(const settings::AppSettings& now) {
  if (!debug_) base::set_file_log_level(now.log_level);
  base::LogListener to_page;
  if (debug_ || now.debug_mode) {
    to_page = [this](base::LogLevel level, std::string_view text) {
      host_.emit(base::kMainWindow, commands::LogRecord::event_name,
                 records::to_json(commands::LogRecord{level, std::string(text)}));
    };
  }
  base::set_log_listener(std::move(to_page));
  main_window_.set_title(visible_name(now.app_language));
  main_window_.fit(now.onboarding_completed ? windows::MainWindowContent::Sections
                                            : windows::MainWindowContent::Setup);
  windows::use_theme(records::name_of(now.theme));
  if (tray_) {
    tray_->set_visible(now.show_tray_icon);
    draw_tray();
  }
}

void Front::set_windows_stand(bool stand) {
  std::lock_guard lock(windows_mutex_);
  windows_stand_ = stand;
}

void Front::show_trouble() const {
  show_message(
      settings().app_language,
      {.text = core_.has_foreign_profile() ? "v7.message.foreign_data" : "v7.message.no_dictation",
       .detail = core_.trouble() + "\n" + base::data_root().string(),
       .file = base::user_key_path().string()});
}

void Front::show_main_window() {
  windows::post([this] { main_window_.present(); });
}

void Front::act(commands::WindowAction action) {
  windows::post([this, action] { main_window_.act(action); });
}

template <class Answer, class Ask>
Answer Front::wait_for_user(Ask ask) {
  const auto answer = std::make_shared<std::promise<Answer>>();
  auto given = answer->get_future();
  windows::post([ask, answer] { ask([answer](Answer now) { answer->set_value(now); }); });
  // At the program's end nobody answers any more.
  while (given.wait_for(100ms) != std::future_status::ready) {
    if (leaving_) return {};
  }
  return given.get();
}

std::optional<std::filesystem::path> Front::choose_file(
    const std::optional<std::string>& new_name) {
  return wait_for_user<std::optional<std::filesystem::path>>(
      [this, new_name](auto answer) { main_window_.choose_file(new_name, std::move(answer)); });
}

std::vector<std::filesystem::path> Front::choose_media_files(const std::string& kind) {
  return wait_for_user<std::vector<std::filesystem::path>>(
      [this, kind](auto answer) { main_window_.choose_media_files(kind, std::move(answer)); });
}

windows::Indicator::Core Front::indicator_core() {
  return {
      .position = [this] { return std::string(records::name_of(core_.indicator_position())); },
      .answer =
          [this](std::uint64_t revision, commands::IndicatorAction action) {
            return core_.answer_indicator(revision, action == commands::IndicatorAction::Settings);
          },
      .open_settings = [this] { windows::post([this] { main_window_.present("#settings/mic"); }); },
      .offers_result = [this](std::uint64_t revision) { core_.prolong_result(revision); },
      .show_learned =
          [this](const auto& notice) {
            send(base::kIndicatorWindow, commands::LearningNotice::event_name,
                 records::to_json(notice));
          },
      .undo_learned = [this] { core_.undo_learned(); },
      .is_wanted = [this] { return settings().overlay_style != settings::OverlayStyle::Hidden; },
      .wants_words = [this] { return settings().overlay_style == settings::OverlayStyle::Live; }};
}

void Front::run_command(const std::string& name, const std::string& arguments) {
  menu_.post([this, name, arguments] {
    const auto* command = commands_.find(name);
    (void)command->run(core_.app(), {std::string(base::kTrayWindow)}, arguments);
  });
}

windows::TrayChoices Front::tray_choices() {
  auto& models = part<models::ModelManager>();
  windows::TrayChoices now;
  const auto chosen = settings();
  now.model = models.model_in_use(chosen.selected_model);
  for (const auto& model : models.get_available_models()) {
    if (model.is_downloaded) now.models.emplace_back(model.id, model.name);
  }
  std::ranges::sort(now.models, {}, &std::pair<std::string, std::string>::second);
  if (auto* files = core_.app().find<file_jobs::FileJobs>()) now.files_in_work = files->has_jobs();
  if (auto* recorder = core_.app().find<recording::DictationRecorder>())
    now.model_loaded = recorder->recognisers().loaded().has_value();

  now.language = chosen.selected_language;
  now.spoken = chosen.expected_languages();
  const auto preparation = part<fetching::Preparation>().view().value();
  std::erase_if(now.spoken, [&](const auto& code) { return !preparation.takes(code); });
  for (const auto& code : preparation.languages) {
    if (std::ranges::count(now.spoken, code) == 0) now.others.push_back(code);
  }
  menu_.post([&models] { models.rescan(); });  // for the next time
  return now;
}

windows::Tray::Core Front::tray_core() {
  return {.language = [this] { return windows::interface_language(settings().app_language); },
          .act =
              [this](const std::string& request) {
                dispatcher_.call({std::string(base::kTrayWindow)}, "tray_action", request,
                                 [](const commands::Answer&) {});
              },
          .panel_changed =
              [this] {
                if (!tray_->is_in_panel()) wait_for_panel();
              },
          .choices = [this] { return tray_choices(); },
          .choose_model =
              [this](const std::string& id) {
                run_command("set_active_model", R"({"modelId":)" + records::to_json(id) + "}");
              },
          .unload_model = [this] { run_command("unload_model_manually", "{}"); },
          .open_main_window =
              [this](const std::string& address) {
                windows::post([this, address] { main_window_.present(address); });
              },
          .quit = [this] { windows::post([this] { request_exit(); }); },
          .listener = core_.listener()};
}

void Front::answer_later_starts() {
  // Starting the program again is how its user tries once more.
  if (!core_.trouble().empty()) {
    later_starts_ = instance_.make_way([this] { windows::post([this] { request_exit(); }); });
    return;
  }
  later_starts_ = instance_.serve([this](const auto& arguments) {
    if (arguments.size() == 2 && is_link(arguments[1])) {
      if (!core_.open_link(arguments[1])) return;
      return windows::post([this] { main_window_.present(kAccountPage); });
    }
    core_.started_again(arguments, [this] { show_main_window(); });
  });
}

}  // namespace quillvox::program
