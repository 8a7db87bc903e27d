#include "windows/web/web_host.h"

#include <gio/gio.h>
#include <webkit2/webkit2.h>

#include <chrono>
#include <map>
#include <utility>

#include "base/languages.h"
#include "base/log.h"
#include "base/product.h"
#include "base/records.h"
#include "windows/web/main_thread.h"
#include "windows/web/pages.h"

namespace quillvox::windows {

using namespace std::chrono_literals;

namespace {

constexpr std::string_view kOrigin = "qv://localhost";

// Megabytes. From a third of it on, a page clears away what it doesn't need any more; by itself
// WebKit would wait until that is a gigabyte.
constexpr unsigned kPageMemory = 400;

std::string_view media_type(std::string_view path) {
  static constexpr std::pair<std::string_view, std::string_view> kTypes[] = {
      {".js", "text/javascript"}, {".css", "text/css"},     {".png", "image/png"},
      {".svg", "image/svg+xml"},  {".woff2", "font/woff2"},
  };
  for (auto [ending, type] : kTypes)
    if (path.ends_with(ending)) return type;
  return "text/html; charset=utf-8";
}

void finish(WebKitURISchemeRequest* request, GBytes* body, const std::string& type, int status) {
  GInputStream* stream = g_memory_input_stream_new_from_bytes(body);
  WebKitURISchemeResponse* response =
      webkit_uri_scheme_response_new(stream, gint64(g_bytes_get_size(body)));
  webkit_uri_scheme_response_set_status(response, guint(status), nullptr);
  webkit_uri_scheme_response_set_content_type(response, type.c_str());
  // Only so the page itself sees the type.
  SoupMessageHeaders* headers = soup_message_headers_new(SOUP_MESSAGE_HEADERS_RESPONSE);
  soup_message_headers_append(headers, "Content-Type", type.c_str());
  webkit_uri_scheme_response_set_http_headers(response, headers);  // which takes them
  webkit_uri_scheme_request_finish_with_response(request, response);
  g_object_unref(response);
  g_object_unref(stream);
  g_bytes_unref(body);
}

// What a page knows before its own code runs. See frontend/src/core/bridge.ts and theme.ts.
std::string first_script(const std::string& theme) {
  const auto& languages = base::system_languages();
  const std::string locale = languages.empty() ? "" : languages.front();
  return "window.__system = {platform: 'linux', version: " +
         records::to_json(std::string(base::kVersion)) + ", locale: " + records::to_json(locale) +
         "};" + base::system_languages_script() +
         "localStorage['tamsel.theme'] ||= " + records::to_json(theme) + ";";
}

// Ten seconds after its window lost the focus, WebKit drops its picture of a page. When a piece is
// to be drawn it asks for a new one, and takes what has changed elsewhere meanwhile for drawn.
gboolean draw_all(GtkWidget* page, cairo_t* canvas) {
  GdkRectangle piece;
  if (gtk_window_is_active(GTK_WINDOW(gtk_widget_get_toplevel(page))) ||
      !gdk_cairo_get_clip_rectangle(canvas, &piece))
    return FALSE;
  if (piece.width < gtk_widget_get_allocated_width(page) ||
      piece.height < gtk_widget_get_allocated_height(page))
    gtk_widget_queue_draw(page);
  return FALSE;
}

}  // namespace

struct WebHost::State : std::enable_shared_from_this<State> {
  struct View {
    WebKitWebView* widget;
    std::chrono::steady_clock::time_point ended;  // its process, the last time
  };

  Core core;
  WebKitWebContext* context = nullptr;
  std::map<std::string, View, std::less<>> views;
  std::string first_script;
  std::function<void(std::string_view label)> page_gone = [](auto) {};

  void serve(WebKitURISchemeRequest* request);
  void call(WebKitURISchemeRequest* request, std::string name);
  void view_ended(WebKitWebView* widget);
  std::string label_of(WebKitWebView* widget) const;
};

void WebHost::State::serve(WebKitURISchemeRequest* request) {
  const char* requested = webkit_uri_scheme_request_get_path(request);
  std::string path = requested ? requested : "/";
  if (path.starts_with("/ipc/")) return call(request, path.substr(5));
  if (path.size() > 1 && path.ends_with('/')) path.pop_back();
  // An address that names no file shows the main page, which then finds its way by itself.
  for (const std::string& file :
       {path, path + ".html", path + "/index.html", std::string("/index.html")}) {
    if (GBytes* body = g_resource_lookup_data(built_pages(), file.c_str(),
                                              G_RESOURCE_LOOKUP_FLAGS_NONE, nullptr))
      return finish(request, body, std::string(media_type(file)), 200);
  }
  finish(request, g_bytes_new_static("", 0), "text/plain", 404);
}

void WebHost::State::call(WebKitURISchemeRequest* request, std::string name) {
  Call call;
  call.name = std::move(name);
  call.window = label_of(webkit_uri_scheme_request_get_web_view(request));
  // WebKit has the whole body in memory, so this doesn't wait.
  if (GInputStream* body = webkit_uri_scheme_request_get_http_body(request)) {
    char part[16384];
    for (gssize size; (size = g_input_stream_read(body, part, sizeof part, nullptr, nullptr)) > 0;)
      call.arguments.append(part, std::size_t(size));
  }
  std::shared_ptr<WebKitURISchemeRequest> kept(WEBKIT_URI_SCHEME_REQUEST(g_object_ref(request)),
                                               [](WebKitURISchemeRequest* last) {
                                                 // GTK objects are let go on the main thread,
                                                 // wherever the last reply was dropped.
                                                 post([last] { g_object_unref(last); });
                                               });
  core(std::move(call), [kept](Answer answer) {
    post([kept, answer = std::move(answer)] {
      finish(kept.get(), g_bytes_new(answer.body.data(), answer.body.size()), answer.type,
             answer.ok ? 200 : 400);
    });
  });
}

std::string WebHost::State::label_of(WebKitWebView* widget) const {
  for (const auto& [label, view] : views)
    if (view.widget == widget) return label;
  return {};
}

void WebHost::State::view_ended(WebKitWebView* widget) {
  const std::string label = label_of(widget);
  base::log_diagnostic(base::LogLevel::Warn,
                       "The page of window " + label + " ended; loading it again");
  page_gone(label);
  // A page that can't live must not keep the machine busy with new starts.
  const auto now = std::chrono::steady_clock::now();
  const bool ended_before = now - std::exchange(views.at(label).ended, now) < 10s;
  post_after(ended_before ? 2000ms : 0ms, [weak = weak_from_this(), label,
                                           address = std::string(webkit_web_view_get_uri(widget))] {
    auto state = weak.lock();
    if (!state || !state->views.contains(label)) return;
    webkit_web_view_load_uri(state->views.at(label).widget, address.c_str());
  });
}

WebHost::WebHost(std::string theme, Core core) : state_(std::make_shared<State>()) {
  State& state = *state_;
  state.core = std::move(core);
  state.first_script = first_script(theme);

  // In memory: on a full disk WebKit's network process would die, and the pages stay blank.
  WebKitWebsiteDataManager* storage = webkit_website_data_manager_new_ephemeral();
  WebKitMemoryPressureSettings* memory = webkit_memory_pressure_settings_new();
  webkit_memory_pressure_settings_set_memory_limit(memory, kPageMemory);
  state.context =
      WEBKIT_WEB_CONTEXT(g_object_new(WEBKIT_TYPE_WEB_CONTEXT, "website-data-manager", storage,
                                      "memory-pressure-settings", memory, nullptr));
  webkit_memory_pressure_settings_free(memory);
  g_object_unref(storage);
  webkit_web_context_set_cache_model(state.context, WEBKIT_CACHE_MODEL_DOCUMENT_VIEWER);
  webkit_web_context_register_uri_scheme(
      state.context, "qv",
      [](WebKitURISchemeRequest* request, gpointer self) {
        static_cast<State*>(self)->serve(request);
      },
      &state, nullptr);
  WebKitSecurityManager* security = webkit_web_context_get_security_manager(state.context);
  // Secure: random identifiers and the clipboard. With CORS: module scripts.
  webkit_security_manager_register_uri_scheme_as_secure(security, "qv");
  webkit_security_manager_register_uri_scheme_as_cors_enabled(security, "qv");
}

WebHost::~WebHost() {
  for (auto& [label, view] : state_->views) {
    g_signal_handlers_disconnect_by_data(view.widget, state_.get());
    g_object_unref(view.widget);
  }
  state_->views.clear();
  g_object_unref(state_->context);
}

void WebHost::when_page_goes(std::function<void(std::string_view label)> gone) {
  state_->page_gone = std::move(gone);
}

GtkWidget* WebHost::open(std::string_view label, std::string_view page, DrawnBy drawn,
                         std::string_view beside) {
  State& state = *state_;
  WebKitUserContentManager* scripts = webkit_user_content_manager_new();
  WebKitUserScript* first =
      webkit_user_script_new(state.first_script.c_str(), WEBKIT_USER_CONTENT_INJECT_TOP_FRAME,
                             WEBKIT_USER_SCRIPT_INJECT_AT_DOCUMENT_START, nullptr, nullptr);
  webkit_user_content_manager_add_script(scripts, first);
  webkit_user_script_unref(first);
  // A recording starts to play after its bytes were fetched, when the click that asked for it no
  // longer counts.
  WebKitWebsitePolicies* policies =
      webkit_website_policies_new_with_policies("autoplay", WEBKIT_AUTOPLAY_ALLOW, nullptr);
  // The view is made with them. Beside another one its page exists from then on, and a page whose
  // way of drawing changes later ends its process when its size does.
  WebKitSettings* settings = webkit_settings_new();
  webkit_settings_set_enable_back_forward_navigation_gestures(settings, FALSE);
  webkit_settings_set_enable_page_cache(settings, FALSE);
  // Only WEBKIT_INSPECTOR_HTTP_SERVER opens the inspector, and only with --debug: the pages have no
  // such menu.
  webkit_settings_set_enable_developer_extras(settings, TRUE);
  if (drawn == DrawnBy::Processor) {
    webkit_settings_set_hardware_acceleration_policy(settings,
                                                     WEBKIT_HARDWARE_ACCELERATION_POLICY_NEVER);
  }
  const auto neighbour = state.views.find(beside);
  WebKitWebView* related = neighbour == state.views.end() ? nullptr : neighbour->second.widget;
  auto* widget = WEBKIT_WEB_VIEW(g_object_new(WEBKIT_TYPE_WEB_VIEW, "web-context",
                                              related ? nullptr : state.context, "related-view",
                                              related, "settings", settings, "user-content-manager",
                                              scripts, "website-policies", policies, nullptr));
  g_object_unref(settings);
  g_object_unref(policies);
  g_object_unref(scripts);
  g_object_ref_sink(widget);

  // A link or a file that is dropped on a page must not replace it.
  auto decide = +[](WebKitWebView*, WebKitPolicyDecision* decision, WebKitPolicyDecisionType kind,
                    State*) -> gboolean {
    if (kind == WEBKIT_POLICY_DECISION_TYPE_RESPONSE) return FALSE;
    WebKitNavigationAction* action = webkit_navigation_policy_decision_get_navigation_action(
        WEBKIT_NAVIGATION_POLICY_DECISION(decision));
    std::string_view address =
        webkit_uri_request_get_uri(webkit_navigation_action_get_request(action));
    const bool ours = address.starts_with(std::string(kOrigin) + '/');
    if (kind == WEBKIT_POLICY_DECISION_TYPE_NAVIGATION_ACTION && ours) return FALSE;
    webkit_policy_decision_ignore(decision);
    return TRUE;
  };
  g_signal_connect(widget, "decide-policy", G_CALLBACK(decide), &state);
  g_signal_connect(widget, "context-menu", G_CALLBACK(gtk_true), &state);
  auto ended = +[](WebKitWebView* view, WebKitWebProcessTerminationReason, State* self) {
    self->view_ended(view);
  };
  g_signal_connect(widget, "web-process-terminated", G_CALLBACK(ended), &state);
  auto loads = +[](WebKitWebView* view, WebKitLoadEvent event, State* self) {
    if (event == WEBKIT_LOAD_STARTED) self->page_gone(self->label_of(view));
  };
  g_signal_connect(widget, "load-changed", G_CALLBACK(loads), &state);
  if (drawn == DrawnBy::Processor) g_signal_connect(widget, "draw", G_CALLBACK(draw_all), nullptr);

  webkit_web_view_load_uri(widget, (std::string(kOrigin) + std::string(page)).c_str());
  state.views.insert_or_assign(std::string(label), State::View{widget, {}});
  return GTK_WIDGET(widget);
}

void WebHost::go_to(std::string_view label, std::string_view place) {
  WebKitWebView* widget = state_->views.find(label)->second.widget;
  std::string address = webkit_web_view_get_uri(widget);
  address.resize(std::min(address.find('#'), address.size()));
  webkit_web_view_load_uri(widget, (address += place).c_str());
}

void WebHost::emit(std::string_view label, std::string_view event, std::string payload) {
  post([weak = std::weak_ptr(state_), label = std::string(label), event = std::string(event),
        payload = std::move(payload)] {
    auto state = weak.lock();
    if (!state) return;
    auto view = state->views.find(label);
    if (view == state->views.end()) return;
    GVariantDict arguments;
    g_variant_dict_init(&arguments, nullptr);
    g_variant_dict_insert(&arguments, "name", "s", event.c_str());
    g_variant_dict_insert(&arguments, "payload", "s", payload.c_str());
    GVariant* values = g_variant_ref_sink(g_variant_dict_end(&arguments));  // WebKit only reads it
    webkit_web_view_call_async_javascript_function(
        view->second.widget, "window.__event?.(name, JSON.parse(payload))", -1, values, nullptr,
        nullptr, nullptr, nullptr, nullptr);
    g_variant_unref(values);
  });
}

}  // namespace quillvox::windows
