// The real windows with their real pages, on a display of their own, in front of a text editor.
// With QUILLVOX_SCREENSHOTS=FOLDER each test also leaves pictures of what it saw.
#include <gtest/gtest.h>
#include <gtk/gtk.h>
#include <signal.h>
#include <unistd.h>
#include <webkit2/webkit2.h>

#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <thread>
#include <utility>

#include "base/child_process.h"
#include "base/product.h"
#include "system/desktop/active_window.h"
#include "web/scripted_core.h"
#include "windows/commands/main_window_controls.h"
#include "windows/indicator/indicator.h"
#include "windows/indicator/indicator_window.h"
#include "windows/main/main_window.h"
#include "windows/main/practice.h"
#include "windows/tray/tray_window.h"
#include "windows/web/main_thread.h"

namespace quillvox {
namespace {

using namespace std::chrono_literals;
using state::DictationPhase;
using state::DictationStyle;

constexpr auto kPatience = 60s;  // a first page takes long on a busy machine

// Lets GTK work until the condition holds.
bool wait_until(const std::function<bool()>& holds,
                std::chrono::milliseconds patience = kPatience) {
  // The condition is asked before the clock, so it is tried at least once. It may run GTK itself,
  // as page() does, and then one slow answer can stretch the wait beyond its patience.
  const auto end = std::chrono::steady_clock::now() + patience;
  while (!holds()) {
    if (std::chrono::steady_clock::now() > end) return false;
    if (!gtk_events_pending()) g_usleep(5000);
    while (gtk_events_pending()) gtk_main_iteration();
  }
  return true;
}
// The condition can't hold, so the whole time passes while GTK goes on handling events. A plain
// sleep would leave the windows frozen.
void work_for(std::chrono::milliseconds time) {
  wait_until([] { return false; }, time);
}

// GTK keeps running until the program ends, because xdotool and import work on this process's own
// windows, which have to react meanwhile. The output is read once, after the end, and a failed
// read gives an empty text.
std::string run(const std::string& program, std::vector<std::string> arguments) {
  auto child = base::ChildProcess::start(
      {.program = "/usr/bin/" + program, .arguments = std::move(arguments)});
  if (!child) return "can't start " + program;
  auto output = child->take_output();
  // Whatever it prints is short enough for the pipe.
  wait_until([&] { return child->poll().has_value(); });
  char text[4096];
  const ssize_t size = ::read(output.get(), text, sizeof text);
  return std::string(text, size > 0 ? std::size_t(size) : 0);
}

// Joins real windows to a scripted core. A call from a page goes through host_ to calls_, which is
// built from table_ and core_.app, and the answer takes the same way back. Events from the core
// reach the pages through host_->emit. Tests change the core's state with capture() or change(),
// look at the pages with page() and shows(), and act on the windows from outside with xdotool.
class Windows : public ::testing::Test {
 protected:
  static void SetUpTestSuite() { gtk_init(nullptr, nullptr); }

  Windows() {
    // host_ is still empty while core_ and calls_ are built, since members come up before this
    // body runs. Nothing may be emitted before it is set.
    host_ = std::make_unique<windows::WebHost>(
        "light", [this](windows::Call call, std::function<void(windows::Answer)> reply) {
          calls_.call({call.window}, call.name, call.arguments, [reply](commands::Answer answer) {
            reply({answer.ok, std::move(answer.body), std::move(answer.type)});
          });
        });
    core_.on_capture = [this](const state::DictationView& view) {
      if (indicator_) indicator_->follow(view);
    };
  }
  ~Windows() override {
    // Commands stop first, so that none works on a window that is being taken down. The core's
    // callback goes before the indicator it uses, and practice_ before main_, from which it was
    // built. host_ outlives them as a member declared earlier.
    calls_.stop();
    core_.on_capture = nullptr;
    practice_.reset();
    main_.reset();
    indicator_.reset();
  }

  void open_indicator() {
    indicator_ = std::make_unique<windows::Indicator>(
        std::make_unique<windows::IndicatorWindow>(*host_),
        windows::Indicator::Core{[] { return "bottom-center"; },
                                 [this](std::uint64_t, commands::IndicatorAction) {
                                   answered_ = true;
                                   return true;
                                 },
                                 [this] { settings_opened_ = true; }, [](std::uint64_t) {}});
    core_.app.add<commands::IndicatorControls>(indicator_.get());
    // Until the element is there, page() gives another text or an empty one, which is also what a
    // failing script gives, so asking again is enough.
    ASSERT_TRUE(wait_until([&] {
      return page("document.querySelector('[role=status]') ? 'up' : ''") == "up";
    })) << "the indicator's page did not start";
  }

  // Puts a text editor in front that covers the screen.
  void open_editor() {
    auto editor = base::ChildProcess::start(
        {.program = "/usr/bin/zenity",
         .arguments = {"--text-info", "--editable", "--width=1280", "--height=800"}});
    ASSERT_TRUE(editor);
    editor_ = std::move(*editor);
    // Both must hold: the active window belongs to the editor's process, and the keyboard focus
    // lies within it. xdotool's keys go to whatever has the focus, so typing earlier could send
    // them elsewhere.
    ASSERT_TRUE(wait_until([&] {
      const auto now = desktop::active_window(x_);
      return now.owner.process == editor_->pid() && now.focus_in_active;
    })) << "the editor did not get the focus";
    work_for(300ms);
    run("xdotool", {"type", "hello"});
  }
  bool editor_has_focus() {
    const auto now = desktop::active_window(x_);
    return now.owner.process == editor_->pid() && now.focus_in_active;
  }
  // What stands in the editor; ends it.
  std::string editor_text() {
    // The fixed place holds because the editor fills 1280 by 800. With OK zenity prints its text
    // and ends, and the text waits in the pipe until it is read below.
    run("xdotool", {"mousemove", "1228", "770", "click", "1"});  // "OK"
    auto output = editor_->take_output();
    if (!wait_until([&] { return editor_->poll().has_value(); })) return "(still open)";
    char text[256];
    const ssize_t size = ::read(output.get(), text, sizeof text);
    return std::string(text, size > 0 ? std::size_t(size) : 0);
  }

  GtkWidget* window(std::string_view title) {
    GtkWidget* found = nullptr;
    GList* all = gtk_window_list_toplevels();
    for (GList* each = all; each; each = each->next) {
      const char* has = gtk_window_get_title(GTK_WINDOW(each->data));
      if (has && title == has) found = GTK_WIDGET(each->data);
    }
    g_list_free(all);
    return found;
  }
  // The value of an expression in the page, as text.
  std::string page(const std::string& script, std::string_view title = "Recording") {
    // Shared between page() and the callback, because page() stops waiting after 10 s and the
    // answer may come later: it then writes to a Reply that still exists.
    struct Reply {
      bool done = false;
      std::string text;
    };
    auto reply = std::make_shared<Reply>();
    auto read = +[](GObject* view, GAsyncResult* result, gpointer to) {
      std::unique_ptr<std::shared_ptr<Reply>> into(static_cast<std::shared_ptr<Reply>*>(to));
      JSCValue* value = webkit_web_view_call_async_javascript_function_finish(WEBKIT_WEB_VIEW(view),
                                                                              result, nullptr);
      // A script that throws gives no value. done is set all the same, so the caller gets an empty
      // text at once and not after 10 s.
      if (value) {
        char* text = jsc_value_to_string(value);
        (*into)->text = text;
        g_free(text);
        g_object_unref(value);
      }
      (*into)->done = true;
    };
    GtkWidget* view = window(title);
    while (!WEBKIT_IS_WEB_VIEW(view)) view = gtk_bin_get_child(GTK_BIN(view));
    // The script becomes the body of an async function, so it may use await, and a promise is
    // waited for. It has to be one expression that starts right away, as a line break after
    // "return " would end the statement. Thus "document.hasFocus()" runs as "return
    // document.hasFocus()" and comes back as "true".
    webkit_web_view_call_async_javascript_function(
        WEBKIT_WEB_VIEW(view), ("return " + script).c_str(), -1, nullptr, nullptr, nullptr, nullptr,
        read, new std::shared_ptr<Reply>(reply));
    wait_until([&] { return reply->done; }, 10s);
    return reply->text;
  }
  // innerText leaves out what isn't displayed, so it isn't enough that the text is somewhere in
  // the page.
  bool shows(const std::string& text, std::string_view title = "Recording") {
    return wait_until(
        [&] { return page("document.body.innerText", title).find(text) != std::string::npos; },
        20s);
  }

  // With the real pointer, in the middle of the element.
  void click(const std::string& selector) {
    // Adds the element's place in the page to the window's place on the screen, which fits while a
    // CSS pixel is a screen pixel. The element has to be on the page already.
    int x = 0, y = 0;
    gdk_window_get_origin(gtk_widget_get_window(window("Recording")), &x, &y);
    std::string place, before;
    EXPECT_TRUE(wait_until([&] {  // it moves at first
      // Holds once two measurements in a row agree. At first before is "" and place "640 712.5";
      // if the next measurement gives "640 712.5" again, the element stands still and can be aimed
      // at.
      before = std::exchange(
          place, page("(box => (box.x + box.width / 2) + ' ' + (box.y + box.height / 2))"
                      "(document.querySelector('" +
                      selector + "').getBoundingClientRect())"));
      return place == before;
    }));
    double in_x = 0, in_y = 0;
    std::istringstream(place) >> in_x >> in_y;
    run("xdotool", {"mousemove", std::to_string(x + int(in_x)), std::to_string(y + int(in_y))});
    // The window takes the mouse once the page has told of its button and drawn it.
    EXPECT_TRUE(wait_until([&] { return pointer_is_on_ours(); }));
    run("xdotool", {"click", "1"});
  }
  // On a window that takes the mouse.
  static bool pointer_is_on_ours() {
    // GDK gives a window here just when it belongs to this program. Where the indicator lets the
    // mouse through, the pointer is on what lies below, and the answer is null.
    GdkSeat* seat = gdk_display_get_default_seat(gdk_display_get_default());
    return gdk_device_get_window_at_position(gdk_seat_get_pointer(seat), nullptr, nullptr);
  }

  // To those that this program started.
  int send_to_web_processes(int signal) {
    int sent = 0;
    for (const auto& entry : std::filesystem::directory_iterator("/proc")) {
      const std::string number = entry.path().filename();
      if (!std::isdigit(number[0])) continue;
      std::ifstream file(entry.path() / "stat");
      std::string text((std::istreambuf_iterator<char>(file)), {});
      // Linux keeps 15 characters of a process's name, which cuts the last letter from
      // WebKitWebProcess. After the name come the state and the parent: from "812
      // (WebKitWebProces) S 790" the lines below read S and 790.
      const auto name = text.find("(WebKitWebProces)");
      if (name == text.npos) continue;
      std::istringstream rest(text.substr(text.find(')') + 1));
      char state = 0;
      pid_t parent = 0;
      rest >> state >> parent;
      // Takes direct children alone, so that browsers and other test runs on the same machine
      // aren't hit. Just the signals that were delivered count, so a test can check that there was
      // a process to hit.
      if (parent == getpid() && ::kill(std::stoi(number), signal) == 0) sent++;
    }
    return sent;
  }

  // Judged by the place on the screen and not by GTK's visible flag: an indicator at negative
  // coordinates counts as hidden.
  bool indicator_is_visible() {
    int x = 0, y = 0;
    gdk_window_get_origin(gtk_widget_get_window(window("Recording")), &x, &y);
    return x >= 0 && y >= 0;
  }

  // Without the folder it returns at once, pause included, so no test may rely on these 400 ms to
  // settle something.
  void look(const std::string& name) {
    const char* folder = std::getenv("QUILLVOX_SCREENSHOTS");
    if (!folder) return;
    work_for(400ms);
    run("import", {"-window", "root", std::string(folder) + "/" + name + ".png"});
  }

  // The order counts: calls_ is built from table_ and core_.app and has to stand after both.
  // Members are destroyed the other way round.
  desktop::X11Connection x_ = *desktop::X11Connection::open();
  std::unique_ptr<windows::WebHost> host_;
  testing::ScriptedCore core_{
      std::getenv("QUILLVOX_TEST_FOLDER"),
      [this](std::string_view label, std::string_view event, std::string payload) {
        host_->emit(label, event, std::move(payload));
      }};
  commands::Commands table_ = commands::all_commands();
  commands::Dispatcher calls_{table_, core_.app};
  std::unique_ptr<windows::Indicator> indicator_;
  std::unique_ptr<windows::MainWindow> main_;
  std::unique_ptr<windows::Practice> practice_;
  std::optional<base::ChildProcess> editor_;
  std::atomic<bool> answered_ = false, settings_opened_ = false;
};

TEST_F(Windows, ADictationRunsInFrontOfAnEditorThatKeepsTheFocus) {
  open_indicator();
  open_editor();
  EXPECT_FALSE(indicator_is_visible());

  core_.capture(DictationPhase::Opening);
  ASSERT_TRUE(wait_until([&] { return indicator_is_visible(); }));
  look("1-opening");
  core_.capture(DictationPhase::Quiet);
  EXPECT_TRUE(shows("Speak now"));
  look("2-quiet");
  core_.capture(DictationPhase::Speech);
  for (std::uint64_t signal = 1; signal <= 25; signal++) {
    // 25 signals at 40 ms make one second of speech. Their numbers rise from 1, and each carries
    // the token of the running dictation.
    core_.events.emit(state::DictationSignal{core_.token, {signal}, true, 0.05});
    work_for(40ms);
  }
  EXPECT_TRUE(shows("Listening"));
  look("3-speech");
  EXPECT_TRUE(editor_has_focus());

  // The editor gets what is clicked "on" the indicator: the caret leaves the start of the text.
  run("xdotool", {"key", "ctrl+Home"});
  // 640 is the middle of the 1280 pixels, where the indicator stands. If the click passes through,
  // the editor puts the caret behind the text and the result is "hello!"; if the indicator kept
  // it, the caret would still be at the start and give "!hello".
  run("xdotool", {"mousemove", "640", "730", "click", "1"});
  run("xdotool", {"type", "!"});
  EXPECT_TRUE(editor_has_focus());

  core_.capture(DictationPhase::Processing);
  EXPECT_TRUE(shows("A little magic"));
  look("4-magic");
  // The result is there before the phase turns Manual, because the words depend on it. The same
  // result leads to "Check the text field" in the test with the copy button, where paste_lands is
  // false.
  core_.change([&](commands::Snapshot& now) {
    now.last_result = core_.result(state::DeliveryUncertain{"ordinary_paste_sent_unverified"});
  });
  core_.capture(DictationPhase::Manual);
  EXPECT_TRUE(shows("Text inserted"));
  look("5-inserted");
  EXPECT_TRUE(editor_has_focus());

  core_.capture(DictationPhase::Idle);
  EXPECT_TRUE(wait_until([&] { return !indicator_is_visible(); }));
  EXPECT_TRUE(editor_has_focus());
  EXPECT_EQ(editor_text(), "hello!");
}

// Where a compositor makes the indicator transparent, white words can come to stand on white.
TEST_F(Windows, TheWordsHaveAGroundOfTheirOwn) {
  open_indicator();
  core_.capture(DictationPhase::Quiet);
  ASSERT_TRUE(shows("Speak now"));
  page("delete document.documentElement.dataset.surface");
  int x = 0, y = 0;
  // The range measures the words themselves, where the label's own box could be wider. x becomes
  // their left edge and y the middle of their height, in whole pixels.
  std::istringstream(
      page("(words => { const range = document.createRange();"
           " range.selectNodeContents(words);"
           " const box = range.getBoundingClientRect();"
           " return Math.floor(box.x) + ' ' + Math.floor(box.y + box.height / 2);"
           "})(document.querySelector('.indicator-label'))")) >>
      x >> y;
  ASSERT_GT(x, 2);

  cairo_surface_t* picture = nullptr;
  auto taken = +[](GObject* view, GAsyncResult* result, gpointer to) {
    *static_cast<cairo_surface_t**>(to) =
        webkit_web_view_get_snapshot_finish(WEBKIT_WEB_VIEW(view), result, nullptr);
  };
  // Without the transparent option WebKit fills the background with white, and pixels that the
  // page leaves open would look opaque.
  webkit_web_view_get_snapshot(WEBKIT_WEB_VIEW(gtk_bin_get_child(GTK_BIN(window("Recording")))),
                               WEBKIT_SNAPSHOT_REGION_VISIBLE,
                               WEBKIT_SNAPSHOT_OPTIONS_TRANSPARENT_BACKGROUND, nullptr, taken,
                               &picture);
  ASSERT_TRUE(wait_until([&] { return picture != nullptr; }));
  const unsigned char* row =
      cairo_image_surface_get_data(picture) + y * cairo_image_surface_get_stride(picture);
  // Four bytes a pixel, with the opacity in the last on a little-endian machine. For x = 40 this
  // is byte 4 * 38 + 3 = 155 of the row; 0 would mean that nothing is painted beside the words.
  // The check on x above keeps the index within the row.
  const int beside_the_words = row[4 * (x - 2) + 3];  // how opaque it is
  cairo_surface_destroy(picture);
  EXPECT_GT(beside_the_words, 0);
}

TEST_F(Windows, ATextThatDidNotArriveCanBeCopiedWithAClick) {
  open_indicator();
  open_editor();
  core_.paste_lands = false;
  core_.change([&](commands::Snapshot& now) {
    now.last_result = core_.result(state::DeliveryUncertain{"ordinary_paste_sent_unverified"});
  });
  core_.capture(DictationPhase::Manual);
  ASSERT_TRUE(shows("Check the text field"));
  // The text can be there while the button still has no width, and a click needs a place to aim
  // at.
  ASSERT_TRUE(wait_until(
      [&] { return page("document.querySelector('.voice-action').offsetWidth") != "0"; }));
  look("copy-offered");
  click(".voice-action");
  EXPECT_TRUE(shows("Copied"));
  EXPECT_EQ(core_.calls(), std::vector<std::string>{"copy from indicator"});
  look("copied");

  // Without a button it lets the mouse through again.
  EXPECT_TRUE(wait_until([&] { return !pointer_is_on_ours(); }));
  run("xdotool", {"key", "ctrl+Home"});
  run("xdotool", {"mousemove", "640", "730", "click", "1"});
  run("xdotool", {"type", "!"});
  EXPECT_TRUE(editor_has_focus());
  EXPECT_EQ(editor_text(), "hello!");
}

TEST_F(Windows, AHandsFreeDictationIsEndedFromTheIndicator) {
  open_indicator();
  open_editor();
  core_.capture(DictationPhase::Speech, [](state::DictationView& view) {
    view.style = DictationStyle::HandsFree;
    view.can_finish = true;
  });
  ASSERT_TRUE(
      wait_until([&] { return page("document.querySelector('.voice-stop') !== null") == "true"; }));
  look("hands-free");
  click(".voice-stop");
  EXPECT_TRUE(wait_until([&] { return core_.calls() == std::vector<std::string>{"stop"}; }));
  click(".voice-cancel");
  EXPECT_TRUE(wait_until([&] { return core_.calls().size() == 2; }));
  EXPECT_EQ(core_.calls().back(), "cancel");
  EXPECT_TRUE(editor_has_focus());
}

TEST_F(Windows, AFeedbackWithButtonsTakesTheMouse) {
  open_indicator();
  // No dictation runs: the feedback alone brings up the indicator in the Idle phase. Its button
  // ends in the callback for the settings that open_indicator() passed in.
  core_.capture(DictationPhase::Idle, [](state::DictationView& view) {
    view.indicator_feedback = state::IndicatorFeedback::Mic;
  });
  ASSERT_TRUE(shows("Check mic"));
  look("mic");
  click(".voice-action");
  EXPECT_TRUE(wait_until([&] { return settings_opened_.load(); }));
}

TEST_F(Windows, TheIndicatorComesBackWhenItsProcessIsKilled) {
  open_indicator();
  core_.capture(DictationPhase::Quiet);
  ASSERT_TRUE(shows("Speak now"));
  // A mark on the window object lives as long as the page. After the kill it is gone, whether no
  // page answers or a new one does, so the words looked for below have to show that a new page is
  // up.
  page("window.before = true");
  ASSERT_GT(send_to_web_processes(SIGKILL), 0);
  EXPECT_TRUE(wait_until([&] { return page("window.before") != "true"; }));
  core_.capture(DictationPhase::Speech);
  EXPECT_TRUE(shows("Listening"));
  EXPECT_TRUE(indicator_is_visible());
  look("after-kill");
}

TEST_F(Windows, TheMainWindowTellsHowToDictateAndWhatIsUnfinished) {
  core_.change([&](commands::Snapshot& now) {
    now.shortcuts.record = {shortcut::RegistrationState::Available, "Right Ctrl"};
    now.preparation = pack::PreparationView{};
    now.preparation->phase = pack::PreparationPhase::Ready;
    now.last_result = core_.result(state::DeliveryVerified{});
    job::RecoveryEntry entry;
    entry.id = base::Uuid::random();
    entry.operation_id = base::Uuid::random();
    entry.actions = {job::RecoveryAction::Preview, job::RecoveryAction::Discard};
    // The page shows this as 1:15: 16000 * 75 = 1,200,000 samples, at 16000 a second, are 75
    // seconds. What follows them is given as unknown, which fits the words "up to".
    entry.coverage = job::AudioCoverage{{16000 * 75}, {job::UnknownTailView{}}};
    now.recoveries.push_back(entry);
  });
  main_ = std::make_unique<windows::MainWindow>(*host_, "Parlomo");
  main_->present();
  for (const char* text : {"Right Ctrl", "The meeting is at eleven.", "Unfinished dictations",
                           "Recording saved up to 1:15"})
    EXPECT_TRUE(shows(text, "Parlomo")) << text;
  look("main");
}

TEST_F(Windows, TheMainWindowIsMovedMaximisedAndClosedByThePage) {
  struct Controls final : commands::MainWindowControls {
    std::optional<std::filesystem::path> choose_file(const std::optional<std::string>&) override {
      return {};
    }
    explicit Controls(windows::MainWindow& shown) : window(shown) {}
    void show_main_window() override {}
    bool is_maximized() override { return window.is_maximized(); }
    void act(commands::WindowAction action) override {
      // GTK belongs to the main thread and a command may run on another, so the action is posted
      // and not done here. It may run later and needs this object to be still alive.
      windows::post([this, action] { window.act(action); });
    }
    windows::MainWindow& window;
  };
  main_ = std::make_unique<windows::MainWindow>(*host_, "Parlomo");
  Controls controls(*main_);
  core_.app.add<commands::MainWindowControls>(&controls);
  main_->present();
  GtkWindow* shown = GTK_WINDOW(window("Parlomo"));
  ASSERT_TRUE(shows("Dictations", "Parlomo"));
  ASSERT_TRUE(wait_until([&] { return gtk_window_is_active(shown); }));
  look("frame");

  int x = 0, y = 0, now_x = 0, now_y = 0;
  gtk_window_get_position(shown, &x, &y);
  // Counts from the first position, which x and y keep while the window moves. At 0 the pointer is
  // 500 to the right and 20 down, at 30 it is at 530 and 50.
  const auto at_title_bar = [&](int more) {
    return std::vector<std::string>{"mousemove", std::to_string(x + 500 + more),
                                    std::to_string(y + 20 + more)};
  };
  const auto has_moved = [&] {
    gtk_window_get_position(shown, &now_x, &now_y);
    return now_x > x + 10 && now_y > y + 10;
  };
  run("xdotool", at_title_bar(0));
  run("xdotool", {"mousedown", "1"});
  // Small steps with pauses let the page notice the drag and hand it on before the pointer is far
  // away. The loop ends once the window has followed by more than 10 pixels both ways, or after
  // 100 steps.
  for (int more = 2; more <= 200 && !has_moved(); more += 2) {
    run("xdotool", at_title_bar(more));
    work_for(20ms);
  }
  run("xdotool", {"mouseup", "1"});
  EXPECT_TRUE(has_moved());
  work_for(500ms);  // the window manager has the pointer until it sees the release

  run("xdotool", {"click", "--repeat", "2", "--delay", "60", "1"});
  EXPECT_TRUE(wait_until(
      [&] { return page("!!document.querySelector('[title=Restore]')", "Parlomo") == "true"; }));
  page("document.querySelector('[data-action=close]').click()", "Parlomo");
  EXPECT_TRUE(wait_until([&] { return !gtk_widget_get_visible(GTK_WIDGET(shown)); }));
  // controls ends with this test while the app lives on in the fixture, so its address has to be
  // taken out.
  core_.app.remove<commands::MainWindowControls>();
}

TEST_F(Windows, TheMainWindowGoesToAPlaceAndComesBackThere) {
  main_ = std::make_unique<windows::MainWindow>(*host_, "Parlomo");
  main_->present();
  ASSERT_TRUE(shows("Dictations", "Parlomo"));
  int gone = 0;
  // Registered after the first load, so that load isn't counted and 0 below means that the page
  // stayed.
  host_->when_page_goes([&](std::string_view) { gone++; });
  page("window.before = true", "Parlomo");
  // Goes to a place within the loaded page, so the mark survives and no page goes. After the kill,
  // the page that comes back must be at that place again and not at the start.
  main_->present("#help");
  EXPECT_TRUE(shows("Frequently asked questions", "Parlomo"));
  EXPECT_EQ(page("window.before", "Parlomo"), "true");
  EXPECT_EQ(gone, 0);
  ASSERT_GT(send_to_web_processes(SIGKILL), 0);
  EXPECT_TRUE(wait_until([&] { return gone > 0; }));
  EXPECT_TRUE(wait_until([&] { return page("window.before", "Parlomo") != "true"; }));
  EXPECT_TRUE(shows("Frequently asked questions", "Parlomo"));
  gone = 0;
  page("location.reload()", "Parlomo");
  EXPECT_TRUE(wait_until([&] { return gone > 0; }));
}

TEST_F(Windows, TheTraysWindowOpensWhileItsPageLoads) {
  int loads = 0;
  // Registered before the windows exist, so first loads count: one for the main window and one for
  // the tray make the 2 below. Showing the tray again must add none.
  host_->when_page_goes([&](std::string_view) { loads++; });
  main_ = std::make_unique<windows::MainWindow>(*host_, "Parlomo");
  windows::TrayWindow tray(*host_);
  tray.set_title("Tray");
  for (int i = 0; i < 10; i++) {
    tray.show_at_pointer();
    work_for(50ms);
    tray.hide();
    work_for(50ms);
  }
  tray.show_at_pointer();
  EXPECT_TRUE(wait_until([&] { return page("document.readyState", "Tray") == "complete"; }));
  EXPECT_EQ(loads, 2);  // the two pages share a process: one that ends would take both along
}

TEST_F(Windows, AChangedSettingShowsInAllWindowsAtOnce) {
  open_indicator();
  main_ = std::make_unique<windows::MainWindow>(*host_, "Parlomo");
  const std::string look =
      "document.documentElement.lang + ' ' + document.documentElement.dataset.theme";
  // With no theme set on the page there is no data-theme, and JavaScript joins that as
  // "undefined".
  ASSERT_TRUE(wait_until([&] { return page(look, "Parlomo") == "en undefined"; }));
  // Each entry becomes one request, for example {"language":"ru"} to change_app_language_setting.
  // The script ends when both are answered. The indicator sends nothing itself, so it must learn
  // of the change from the program.
  page(
      "await Promise.all(Object.entries({app_language: {language: 'ru'}, theme: {theme: 'dark'}})"
      ".map(([name, value]) => fetch(`/ipc/change_${name}_setting`,"
      " {method: 'POST', body: JSON.stringify(value)})))",
      "Parlomo");
  EXPECT_TRUE(wait_until([&] { return page(look, "Parlomo") == "ru dark"; }));
  EXPECT_TRUE(wait_until([&] { return page(look) == "ru dark"; }));
}

TEST_F(Windows, APageGetsARecordingAsItIs) {
  table_.add(
      {}, "sound", commands::From::Pages, commands::On::Pool, +[] {
        // The length is given because the text holds a zero byte and would end after RIFF without
        // it: 4 + 1 + 1 = 6 bytes. The last byte isn't valid UTF-8, so a reply that was turned
        // into text on the way would not keep this size.
        return commands::Bytes{"audio/wav", std::string("RIFF\0\xff", 6)};
      });
  open_indicator();
  EXPECT_EQ(page("fetch('/ipc/sound', {method: 'POST'}).then((reply) => reply.blob())"
                 ".then((sound) => sound.type + ' ' + sound.size)"),
            "audio/wav 6");
}

TEST_F(Windows, TheMainWindowComesBackFromBesideTheScreen) {
  main_ = std::make_unique<windows::MainWindow>(*host_, "Parlomo");
  main_->present();
  GtkWindow* shown = GTK_WINDOW(window("Parlomo"));
  const auto left_edge = [&] {
    int x = 0, y = 0;
    gtk_window_get_position(shown, &x, &y);
    return x;
  };
  ASSERT_TRUE(wait_until([&] { return gtk_window_is_active(shown); }));
  gtk_window_move(shown, 1200, 100);  // where a monitor was
  ASSERT_TRUE(wait_until([&] { return left_edge() > 1000; }));
  main_->present();
  EXPECT_TRUE(wait_until([&] { return left_edge() < 100; }, 10s));
}

// WebKit drops its picture of a page that nobody uses, and makes the next one when a piece of it is
// to be drawn. What had just changed elsewhere on the page wasn't seen until the mouse moved there.
TEST_F(Windows, AMessageIsSeenWhileAnotherWindowHasTheFocus) {
  main_ = std::make_unique<windows::MainWindow>(*host_, "Parlomo");
  main_->present();
  GtkWidget* shown = window("Parlomo");
  ASSERT_TRUE(shows("Dictations", "Parlomo"));
  ASSERT_TRUE(wait_until([&] { return gtk_window_is_active(GTK_WINDOW(shown)); }));
  const auto other =
      base::ChildProcess::start({.program = "/usr/bin/zenity", .arguments = {"--entry"}});
  ASSERT_TRUE(other);
  ASSERT_TRUE(wait_until([&] { return !gtk_window_is_active(GTK_WINDOW(shown)); }));
  // Destroying this popup later uncovers a piece of the page, which then has to be drawn again. It
  // lies low on the left, away from the message at the top right.
  GtkWidget* piece = gtk_window_new(GTK_WINDOW_POPUP);  // which it covers
  gtk_window_move(GTK_WINDOW(piece), 100, 600);
  gtk_widget_show(piece);
  work_for(11s);

  page(
      "window.__event = () => document.body.insertAdjacentHTML('beforeend',"
      " '<h1 style=\"position: fixed; right: 20px; top: 60px; background: red\">Message</h1>')",
      "Parlomo");
  // While the processes are stopped, the message and the uncovered piece both wait for them, and
  // after SIGCONT the page meets them together.
  send_to_web_processes(SIGSTOP);  // so that the page does both at once
  host_->emit(base::kMainWindow, "message", "null");
  work_for(100ms);
  gtk_widget_destroy(piece);
  // The main thread is about to wait for the page in shows(), so another one has to wake the
  // processes. A jthread joins when it is destroyed, so it can't outlive the fixture it uses.
  const std::jthread goes_on([this] {
    std::this_thread::sleep_for(200ms);
    send_to_web_processes(SIGCONT);
  });
  ASSERT_TRUE(shows("Message", "Parlomo"));
  work_for(500ms);
  int x = 0, y = 0;
  gtk_window_get_position(GTK_WINDOW(shown), &x, &y);
  // Copies from the root window, so it gets what stands on the display and not what WebKit holds
  // as drawn. The 360 by 100 pixels lie over the corner with the message.
  const auto screen = [&] {
    GdkPixbuf* picture = gdk_pixbuf_get_from_window(
        gdk_screen_get_root_window(gtk_widget_get_screen(shown)), x + 840, y + 40, 360, 100);
    std::string pixels(reinterpret_cast<const char*>(gdk_pixbuf_read_pixels(picture)),
                       gdk_pixbuf_get_byte_length(picture));
    g_object_unref(picture);
    return pixels;
  };
  const std::string seen = screen();
  look("message");
  // Forces a full drawing. A message that hadn't been on the screen would appear now, and the two
  // copies would differ.
  gtk_widget_queue_draw(shown);
  work_for(500ms);
  EXPECT_TRUE(seen == screen());
}

// ---- The practice at the end of the setup ----

class PracticeWindow : public Windows {
 protected:
  // Puts a small page of its own in place of the real one and leaves helpers on its window object.
  // ask() posts a command with the context's token, place() sends the layout of the element with
  // that id, and heard collects the events. place() counts the sequence up and asks for the epoch
  // each time. Tab on "before" and shift+Tab on "after" are handed to the field, which isn't part
  // of the page.
  void SetUp() override {
    main_ = std::make_unique<windows::MainWindow>(*host_, "Parlomo");
    practice_ = std::make_unique<windows::Practice>(*main_, &core_, core_.events);
    core_.app.add<commands::PracticeControls>(practice_.get());
    main_->present();
    ASSERT_TRUE(shows("Dictations", "Parlomo"));
    ASSERT_TRUE(wait_until([&] { return main_->is_in_front(); }));
    // A button above the place of the field, and one below.
    ask(R"((() => {
      document.body.innerHTML = `<button id=before style="position:fixed;left:300px;top:200px">Before</button>
        <div id=place style="position:fixed;left:300px;top:260px;width:420px;height:110px;outline:3px solid red"></div>
        <button id=after style="position:fixed;left:300px;top:400px">After</button>`;
      window.heard = [];
      window.__event = (name, payload) => heard.push(name + " " + JSON.stringify(payload));
      window.ask = async (command, more) => {
        const body = JSON.stringify({ ...(window.context ? { contextToken: context } : {}), ...more });
        return await (await fetch("/ipc/" + command, { method: "POST", body })).text();
      };
      window.sequence = 0;
      window.place = async (more) => {
        const { x, y, width, height } = document.getElementById("place").getBoundingClientRect();
        return ask("trial_host_layout", { layout: {
          sequence: String(++sequence), placementEpoch: JSON.parse(await ask("trial_host_epoch")),
          rectCss: { x, y, width, height }, clipCss: { x: 0, y: 0, width: innerWidth, height: innerHeight },
          hidden: false, label: "Your notes", description: "Say something", placeholder: "Let's meet tomorrow at ten",
          theme: "light", ...more } });
      };
      addEventListener("keydown", (event) => {
        const side = document.activeElement.id;
        if (event.code !== "Tab" || (side !== "before" && side !== "after")) return;
        if (event.shiftKey !== (side === "after")) return;
        event.preventDefault();
        void ask("trial_host_traverse", { backwards: event.shiftKey });
      });
    })())");
    // The page has no window.context yet, so this one call goes without a token. The answer is a
    // JSON string: 36 characters of the id and two quotes make 38, and it can go into the next
    // script as it stands.
    context_ = ask("ask('open_trial_context')");
    ask("window.context = " + context_);
    ASSERT_EQ(context_.size(), 38u);
  }
  std::string ask(const std::string& script) { return page(script, "Parlomo"); }
  // more is a JavaScript object whose fields win over those that the page fills in, which lets a
  // test send an old sequence or epoch. "null" is the answer when the layout was taken.
  std::string place(const std::string& more = "{}") { return ask("place(" + more + ")"); }
  // heard keeps old events, so a test has to empty it before it waits for the same one again.
  bool hears(const std::string& event) {
    return wait_until([&] { return ask("heard.join()").contains(event); }, 10s);
  }
  // Cuts off the quotes: of 38 characters the 36 from the second on remain.
  base::Uuid context() const { return *base::Uuid::parse(context_.substr(1, context_.size() - 2)); }
  void press(const std::string& key) { run("xdotool", {"key", key}); }

  static constexpr char kSuperseded[] = R"({"code":"superseded"})";
  std::string context_;
};

TEST_F(PracticeWindow, TheTextGoesWhereTheDictationBegan) {
  using enum results::OwnedDeliveryOutcome;
  // The field has no place on the page yet, and a dictation can't begin without one.
  EXPECT_EQ(ask("ask('begin_trial_dictation', { style: 'HandsFree' })"), kSuperseded);
  ASSERT_EQ(place(), "null");
  look("practice-empty");
  EXPECT_EQ(ask("ask('trial_host_example', { english: true })"), "true");
  look("practice-example");
  EXPECT_EQ(ask("ask('trial_host_example', { english: true })"), "false");
  run("xdotool", {"type", "Notes: "});  // in place of the example

  // Ties the dictation to the field as it is now; each insert below is measured against that. The
  // answer must name the core's dictation.
  const auto begin = [&] {
    ASSERT_TRUE(ask("ask('begin_trial_dictation', { style: 'HandsFree' })")
                    .contains(core_.token.id.text()));
  };
  begin();
  EXPECT_EQ(practice_->insert(context(), "buy milk"), Verified);
  look("practice-text");
  begin();
  press("period");
  // The typed period has changed the field since begin(), so the text no longer has its place. An
  // unknown context is refused in the same way, and a new begin() makes inserting possible again.
  ASSERT_TRUE(wait_until([&] { return practice_->insert(context(), "lost") == TargetChanged; }));
  EXPECT_EQ(practice_->insert(base::Uuid::random(), "lost"), TargetChanged);
  begin();
  EXPECT_EQ(practice_->insert(context(), " And tea"), Verified);
  look("practice-more");
}

TEST_F(PracticeWindow, TabGoesThroughTheFieldAsThroughThePage) {
  ASSERT_EQ(place(), "null");
  EXPECT_TRUE(hears("\"focused\":true"));  // as soon as it is there
  press("Tab");
  EXPECT_TRUE(hears("\"backwards\":false"));
  ask("(heard = [], document.getElementById('before').focus())");
  press("Tab");
  EXPECT_TRUE(hears("\"focused\":true"));
  // The focus is in the field by now, so the page has none to hand over.
  EXPECT_EQ(ask("ask('trial_host_traverse', { backwards: false })"), kSuperseded);
  press("Tab");
  EXPECT_TRUE(hears("\"backwards\":false"));
  ask("(heard = [], document.getElementById('after').focus())");
  press("shift+Tab");
  EXPECT_TRUE(hears("\"focused\":true"));
  press("shift+Tab");
  EXPECT_TRUE(hears("\"backwards\":true"));
  EXPECT_EQ(ask("document.hasFocus()"), "true");
}

TEST_F(PracticeWindow, TheFieldStandsWhereThePageHasIt) {
  ASSERT_EQ(place(), "null");
  // The first place() has sent 1 already, and a sequence that isn't newer is refused.
  EXPECT_EQ(place("{ sequence: '1' }"), kSuperseded);
  // The field covers 300 to 720 across and 260 to 370 down. The clip covers 0 to 500 and 300 to
  // 600, so a piece of 200 by 70 pixels stays in sight. In the next call the clip ends at 200,
  // above the field, and nothing remains to be shown.
  EXPECT_EQ(place("{ clipCss: { x: 0, y: 300, width: 500, height: 300 }, theme: 'dark' }"), "null");
  look("practice-clipped");
  EXPECT_EQ(place("{ clipCss: { x: 0, y: 0, width: 500, height: 200 } }"), kSuperseded);
  look("practice-out-of-sight");

  const auto before = ask("ask('trial_host_epoch')");
  GtkWidget* view = window("Parlomo");
  while (!WEBKIT_IS_WEB_VIEW(view)) view = gtk_bin_get_child(GTK_BIN(view));
  webkit_web_view_set_zoom_level(WEBKIT_WEB_VIEW(view), 1.5);
  EXPECT_TRUE(hears("tamsel-trial-layout"));
  // The sequence is a new one here, so it is the old epoch that is refused. Zooming has changed
  // it, and the plain place() after this asks for the current one.
  EXPECT_EQ(place("{ placementEpoch: " + before + " }"), kSuperseded);
  EXPECT_EQ(place(), "null");
  look("practice-zoomed");
}

// GTK's loop has ended then, and the commands that it was to help with are still there.
TEST_F(PracticeWindow, HoldsUpNoEndOfTheProgram) {
  ASSERT_EQ(place(), "null");
  // Left open at the end: each command below adds its own arguments and the closing brace.
  const std::string field = R"({"contextToken":)" + context_;
  const std::string layout =
      R"(,"layout":{"sequence":"9","placementEpoch":"1","rectCss":{"x":0,"y":0,"width":9,)"
      R"("height":9},"clipCss":{"x":0,"y":0,"width":9,"height":9},"hidden":true,"label":"x",)"
      R"("description":"","placeholder":"","theme":"dark"})";
  const std::pair<std::string, std::string> commands[] = {
      {"open_trial_context", "{}"},
      {"close_trial_context", field + "}"},
      {"trial_host_epoch", field + "}"},
      {"trial_host_layout", field + layout + "}"},
      {"trial_host_example", field + R"(,"english":true})"},
      {"trial_host_traverse", field + R"(,"backwards":true})"},
      {"begin_trial_dictation", field + R"(,"style":"HandsFree"})"},
      {"trial_host_join_completion", field + "}"}};
  std::atomic<int> given_up = 0;
  // The clock starts before the calls, so the 4 s at the end include the sleep of 500 ms.
  const auto end = std::chrono::steady_clock::now();
  for (const auto& [name, arguments] : commands) {
    calls_.call({std::string(base::kMainWindow)}, name, arguments,
                [&](const commands::Answer& answer) { given_up += answer.body == kSuperseded; });
  }
  // sleep_for and not work_for: GTK must stand still, as it does when its loop has ended, so that
  // the commands are waiting for it when stop() comes.
  std::this_thread::sleep_for(500ms);  // all of them have begun
  // Has to end the waits and bring an answer to all eight commands before it returns, as the count
  // is read right after. The fixture's destructor calls it again, so it must bear a second call.
  calls_.stop();
  EXPECT_EQ(given_up, std::size(commands));
  EXPECT_LT(std::chrono::steady_clock::now() - end, 4s);
}

// What a page may call follows from its window, whatever it says.
TEST_F(Windows, PagesAreServedAndRefusedByTheirWindow) {
  open_indicator();
  // The header claims to be the main window, while the request comes from the indicator's page.
  const auto answer = [&](const std::string& command) {
    return page("await fetch('/ipc/" + command +
                "', {method: 'POST', body: '{}', headers: {window: 'main'}})"
                ".then(async r => r.status + ' ' + await r.text())");
  };
  // The four answers differ by reason: a command that this window may not call is denied, an
  // unknown one is named, an allowed one without its arguments is malformed, and last_result is
  // served, with null as there is no result yet.
  EXPECT_EQ(answer("list_recoveries"), R"(400 {"code":"access_denied"})");
  EXPECT_EQ(answer("nonsense"), R"(400 "Command nonsense not found")");
  EXPECT_EQ(answer("stop_capture"), R"(400 {"code":"malformed"})");
  EXPECT_EQ(answer("last_result"), "200 null");

  const auto title = [&](const std::string& path) {
    return page("await fetch('" + path +
                "').then(async r => (await r.text()).match(/<title>(.*)</)[1])");
  };
  EXPECT_EQ(title("/"), "Parlomo");
  EXPECT_EQ(title("/assets/missing.js"), "Parlomo");
  EXPECT_EQ(title("/src/indicator/"), "Recording");

  page("location.href = 'file:///etc/hostname'");
  // Gives the navigation time to happen, since right after the call the address could still be the
  // old one even if it were let through.
  work_for(300ms);
  EXPECT_EQ(page("location.href"), "qv://localhost/src/indicator/index.html");
}

}  // namespace
}  // namespace quillvox
