// The web views: it serves the pages that are built into the program, carries what they call to the
// core, and hands them events.
//
// Pages load from qv://localhost/. A call is a POST to /ipc/NAME with the arguments as JSON; its
// answer has status 200 with the result, or 400 with the core's error, both as they stand.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

using GtkWidget = struct _GtkWidget;

namespace quillvox::windows {

struct Call {
  std::string window;  // the label of the window that the page stands in; a page can't forge it
  std::string name;
  std::string arguments;  // as the page sent them; no JSON has been read yet
};

struct Answer {
  bool ok = false;
  std::string body;
  std::string type = "application/json";  // others for bytes, such as a recording
};

// The graphics card suits what moves. Without a compositor, what it drew stays blank where another
// window has stood in front.
enum class DrawnBy : std::uint8_t { Processor, GraphicsCard };

// Built and destroyed on the main thread, and outlives the windows that show its views.
class WebHost {
 public:
  // Called on the main thread and must return at once. The reply may come from any thread, once; a
  // page that has gone meanwhile does no harm.
  using Core = std::function<void(Call, std::function<void(Answer)> reply)>;

  // The theme is the user's setting, so that the pages begin in the right colours.
  WebHost(std::string theme, Core core);
  ~WebHost();
  WebHost(const WebHost&) = delete;

  // Main thread. `gone` is called there whenever a window's page ends: its process died, or it is
  // loaded anew. Also before the first one.
  void when_page_goes(std::function<void(std::string_view label)> gone);

  // Main thread. The view for the window of that label, loading the page. When the view's process
  // dies the page is loaded again, at the place where it was. It shares the process of the window
  // `beside`, if one is named, which saves some 50 MB.
  GtkWidget* open(std::string_view label, std::string_view page, DrawnBy drawn,
                  std::string_view beside = {});

  // Main thread. Within the page, such as "#settings"; it isn't loaded again.
  void go_to(std::string_view label, std::string_view place);

  // Any thread. The page's listeners for the event get the payload; a page that hasn't loaded yet
  // misses it and reads the state instead.
  void emit(std::string_view label, std::string_view event, std::string payload);

 private:
  struct State;
  std::shared_ptr<State> state_;  // tasks on their way to the main thread keep it
};

}  // namespace quillvox::windows
