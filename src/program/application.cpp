#include "program/application.h"

#include <gtk/gtk.h>
#include <malloc.h>
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <future>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "base/data_folders.h"
#include "base/files.h"
#include "base/installation.h"
#include "base/log.h"
#include "base/log_listener.h"
#include "base/product.h"
#include "base/thread.h"
#include "dictation/file_jobs/file_jobs.h"
#include "dictation/recording/dictation_recorder.h"
#include "dictation/state/notice_store.h"
#include "program/core.h"
#include "program/end_requests.h"
#include "program/messages.h"
#include "program/profile_parts.h"
#include "program/single_instance.h"
#include "service/update/installed_tree.h"
#include "service/update/trial.h"
#include "service/update/updater.h"
#include "speech/fetching/preparation.h"
#include "speech/models/model_manager.h"
#include "store/settings/load_settings.h"
#include "store/settings/product_settings.h"
#include "system/desktop/entries.h"
#include "system/microphone/microphone_access.h"
#include "windows/commands/all_commands.h"
#include "windows/commands/dispatcher.h"
#include "windows/commands/main_window_controls.h"
#include "windows/commands/product_state.h"
#include "windows/indicator/indicator.h"
#include "windows/indicator/indicator_window.h"
#include "windows/main/main_window.h"
#include "windows/main/practice.h"
#include "windows/tray/tray.h"
#include "windows/web/main_thread.h"
#include "windows/web/pages.h"
#include "windows/web/texts.h"
#include "windows/web/web_host.h"

namespace quillvox::program {

using namespace std::chrono_literals;

namespace {

constexpr char kAccountPage[] = "#settings/data/account";

void open_log(const CliArgs& args) {
  const char* filter = std::getenv("TAMSEL_LOG");
  if (filter && *filter) {
    auto level = base::parse_log_filter(filter);
    base::set_console_log_level(level.value_or(base::LogLevel::Info));
    if (!level) base::log_diagnostic(base::LogLevel::Warn, "TAMSEL_LOG is no log filter");
  }
  if (args.debug) base::set_file_log_level(base::LogLevel::Trace);
  base::open_log_file(base::log_folder());
}

// Before any thread starts, since threads read the environment at any time.
void prepare_environment(bool debug) {
  setenv("HF_HOME", base::model_cache_path().c_str(), 1);
  // Graphics drivers and fonts keep caches of their own, which belong to the program that is
  // carried along.
  if (auto& root = base::portable_state().portable_root) {
    setenv("XDG_CACHE_HOME", (*root / "cache").c_str(), 1);
  }
  // Whoever reaches the inspector reads every text that the pages show.
  if (!debug) {
    unsetenv("WEBKIT_INSPECTOR_SERVER");
    unsetenv("WEBKIT_INSPECTOR_HTTP_SERVER");
  }
  setenv("GDK_BACKEND", "x11", 1);  // only there can the indicator be placed and keys be heard
  // Some sixty threads that wait most of the time would each fill a heap of their own.
  mallopt(M_ARENA_MAX, 2);
}

// The windows, and the loop that they live in.
class Application final : public commands::MainWindowControls {
 public:
  Application(const SingleInstance& instance, const CliArgs& args)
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
                dispatcher_.call(
                    {std::move(call.window)}, call.name, call.arguments,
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

  ~Application() override {
    leaving_ = true;
    dispatcher_.stop();      // a command may still be using the indicator
    on_lost_display([] {});  // all is safe by now
    base::set_log_listener({});
    set_windows_stand(false);
  }

  // Only those that always stand.
  template <class Part>
  Part& part() const {
    return *core_.app().find<Part>();
  }
  settings::AppSettings settings() const { return *part<settings::SettingsStore>().get_settings(); }
  bool has_icon() const { return tray_ && settings().show_tray_icon; }

  int run(bool hidden, const std::string& link) {
    // The version before this one takes over.
    if (!core_.trouble().empty() && base::installation() &&
        update::is_on_trial(*base::installation())) {
      (void)core_.prepare_exit();
      return 1;
    }
    // A start can only stay hidden where something can bring the window back, and where nothing
    // keeps dictations from working.
    if (core_.open_link(link))
      main_window_.present(kAccountPage);
    else if (!hidden)
      main_window_.present();
    else if ((has_icon() || base::installation()) && core_.trouble().empty() &&
             microphone::microphone_allowed())
      wait_for_panel();
    else
      main_window_.appear();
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

  // Every way out leads through here: the live dictation is made safe first.
  void request_exit() {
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

  // Once it has ended: the arguments of a start that must follow.
  const std::optional<std::vector<std::string>>& next_start() const { return next_start_; }

 private:
  // The main page asks for something, or somebody dictates. Main thread.
  void works() {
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
  // Events from before the windows stand are lost, as are those to a page that still loads: it
  // reads the state itself.
  void send(std::string_view window, std::string_view event, std::string payload) {
    std::lock_guard lock(windows_mutex_);
    if (!windows_stand_) return;
    host_.emit(window, event, std::move(payload));
    if (tray_ && event == state::NoticesChanged::event_name) windows::post([this] { draw_tray(); });
    if (tray_ && event == commands::Snapshot::event_name) tray_->refresh();
  }
  void follow(const state::DictationView& view) {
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
  void draw_tray() {
    tray_->show(windows::tray_state(capture_, part<state::NoticeStore>().active()));
  }
  void end_what_page_began() {
    page_ends_.post([this] { core_.page_gone(); });
  }
  // A panel may start later than the program, or be started anew. Without one only the menu brings
  // the window back, where an installed copy stands.
  void wait_for_panel() {
    if (base::installation()) return;
    windows::post_after(10s, [this] {
      if (!tray_->is_in_panel() && main_window_.is_hidden()) main_window_.appear();
    });
  }
  bool main_in_front() {
    std::lock_guard lock(windows_mutex_);
    return windows_stand_ && main_window_.is_in_front();
  }
  void follow(const commands::LearningNotice& notice) {
    std::lock_guard lock(windows_mutex_);
    if (windows_stand_) indicator_.learned(notice);
  }
  // On the main thread. What the pages do with the settings is their own matter.
  void follow(const settings::AppSettings& now) {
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

  void set_windows_stand(bool stand) {
    std::lock_guard lock(windows_mutex_);
    windows_stand_ = stand;
  }

  void show_trouble() const {
    show_message(settings().app_language,
                 {.text = core_.has_foreign_profile() ? "v7.message.foreign_data"
                                                      : "v7.message.no_dictation",
                  .detail = core_.trouble() + "\n" + base::data_root().string(),
                  .file = base::user_key_path().string()});
  }

  void show_main_window() override {
    windows::post([this] { main_window_.present(); });
  }
  bool is_maximized() override { return main_window_.is_maximized(); }
  void act(commands::WindowAction action) override {
    windows::post([this, action] { main_window_.act(action); });
  }

  std::optional<std::filesystem::path> choose_file(
      const std::optional<std::string>& new_name) override {
    return wait_for_user<std::optional<std::filesystem::path>>(
        [this, new_name](auto answer) { main_window_.choose_file(new_name, std::move(answer)); });
  }
  std::vector<std::filesystem::path> choose_media_files(const std::string& kind) override {
    return wait_for_user<std::vector<std::filesystem::path>>(
        [this, kind](auto answer) { main_window_.choose_media_files(kind, std::move(answer)); });
  }
  // `ask` runs on the main thread and hands the answer over once there is one.
  template <class Answer, class Ask>
  Answer wait_for_user(Ask ask) {
    const auto answer = std::make_shared<std::promise<Answer>>();
    auto given = answer->get_future();
    windows::post([ask, answer] { ask([answer](Answer now) { answer->set_value(now); }); });
    // At the program's end nobody answers any more.
    while (given.wait_for(100ms) != std::future_status::ready) {
      if (leaving_) return {};
    }
    return given.get();
  }

  windows::Indicator::Core indicator_core() {
    return {
        .position = [this] { return std::string(records::name_of(core_.indicator_position())); },
        .answer =
            [this](std::uint64_t revision, commands::IndicatorAction action) {
              return core_.answer_indicator(revision,
                                            action == commands::IndicatorAction::Settings);
            },
        .open_settings =
            [this] { windows::post([this] { main_window_.present("#settings/mic"); }); },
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

  // Also one that no page may call. What goes wrong is told as a notice.
  void run_command(const std::string& name, const std::string& arguments) {
    menu_.post([this, name, arguments] {
      const auto* command = commands_.find(name);
      (void)command->run(core_.app(), {std::string(base::kTrayWindow)}, arguments);
    });
  }

  windows::TrayChoices tray_choices() {
    auto& models = part<models::ModelManager>();
    windows::TrayChoices now;
    const auto chosen = settings();
    now.model = models.model_in_use(chosen.selected_model);
    for (const auto& model : models.get_available_models()) {
      if (model.is_downloaded) now.models.emplace_back(model.id, model.name);
    }
    std::ranges::sort(now.models, {}, &std::pair<std::string, std::string>::second);
    if (auto* files = core_.app().find<file_jobs::FileJobs>())
      now.files_in_work = files->has_jobs();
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

  windows::Tray::Core tray_core() {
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

  void answer_later_starts() {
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

  // The core starts before the windows and ends after them.
  const bool debug_;  // the log is asked for everything, whatever the settings say
  std::mutex windows_mutex_;
  bool windows_stand_ = false;
  Core core_;
  base::TaskPool page_ends_{1, "page-ends"};
  const commands::Commands commands_;
  commands::Dispatcher dispatcher_;
  base::TaskPool menu_{1, "tray-menu"};  // what was chosen there
  windows::WebHost host_;
  windows::MainWindow main_window_;
  windows::Indicator indicator_;
  windows::Practice practice_;
  std::optional<windows::Tray> tray_;
  state::DictationView capture_;  // as the tray shows it
  std::vector<base::Subscription> subscriptions_;
  const SingleInstance& instance_;
  std::jthread later_starts_;
  bool works_ = false;
  std::jthread settling_;  // what the end of a trial and old versions leave behind
  bool exiting_ = false;
  std::atomic<bool> leaving_ = false;
  std::jthread exit_;
  std::optional<std::vector<std::string>> next_start_;
};

// In the place of this process, whose lock and socket go with it. Returns only if it can't.
void start_anew(std::vector<std::string> arguments) {
  const std::string program = base::lasting_path();
  arguments.insert(arguments.begin(), program);
  std::vector<char*> words;
  for (auto& word : arguments) words.push_back(word.data());
  words.push_back(nullptr);
  execv(program.c_str(), words.data());
}

}  // namespace

extern "C" int quillvox_run_application(const CliArgs& args, const SingleInstance::Claim& claim) {
  prepare_environment(args.debug);
  if (!claim) return refuse_start(claim.error());
  open_log(args);
  if (auto checked = check_data((*claim)->data()); !checked) return refuse_start(checked.error());
  if (!gtk_init_check(nullptr, nullptr)) {
    (void)desktop::keep_menu_entry();  // there may be a desktop later
    std::fprintf(stderr,
                 "Parlomo needs an X11 display. Without one, this turns a recording into text:\n\n"
                 "    %s --transcribe-file speech.wav\n",
                 base::lasting_path().replace_filename("quillvox-tool").c_str());
    return 1;
  }
  // Heard from now on, and acted on in the main loop: dictations begin before the windows stand.
  windows::built_pages();  // with the icon
  gtk_window_set_default_icon_name("quillvox");
  Application* running = nullptr;
  on_end_signals([&] { running->request_exit(); });
  int status = 0;
  std::optional<std::vector<std::string>> next_start;
  {
    Application application(**claim, args);
    running = &application;
    status = application.run(args.start_hidden || application.settings().start_hidden, args.link);
    next_start = application.next_start();
  }
  if (next_start) start_anew(std::move(*next_start));
  return status;
}

}  // namespace quillvox::program
