/*
 * Finds the name and picture of the program that a dictation was pasted into, and stores them with
 * its entry. pasted() only queues a request; a thread of its own takes it up in run(), opens a
 * connection to X for it and asks program_of(). The name comes from the desktop's menus or else
 * from the window's class, the picture from the window itself. As the window may vanish meanwhile,
 * its owner is compared before and after the questions.
 */
#include "dictation/history/programs.h"

#include <gdk-pixbuf/gdk-pixbuf.h>
#include <gio/gdesktopappinfo.h>
#include <unicode/uchar.h>
#include <unicode/unistr.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <span>

#include "base/product.h"
#include "base/thread.h"
#include "text/cleanup/text.h"

namespace quillvox::history {

using desktop::ActiveWindow;
using desktop::X11Connection;

namespace {

constexpr int kSide = 64;  // of a picture, in pixels
// X takes this as a number of 32-bit units, so at most 4 MiB are fetched. A picture cut off by
// that fails the length check in picture_of().
constexpr std::uint32_t kMostPixels = 1 << 20;

// unique_ptr never calls this with null, so a GdkPixbuf that couldn't be made needs no care here.
struct Unref {
  void operator()(gpointer object) const { g_object_unref(object); }
};
template <class T>
using Owned = std::unique_ptr<T, Unref>;

// What other programs call themselves is shown and stored only if it can't be taken for a path or
// an address, and turns no text around.
std::optional<std::string> usable_name(std::string_view name) {
  icu::UnicodeString text = icu::UnicodeString::fromUTF8({name.data(), int(name.size())});
  text.trim();
  // Code points are counted, after trimming: a name of nothing but spaces is refused, and a
  // character that takes two UTF-16 units counts once. The loop steps by moveIndex32 for the same
  // reason.
  const int length = text.countChar32();
  if (length < 1 || length > 80) return {};
  for (int i = 0; i < text.length(); i = text.moveIndex32(i, 1)) {
    const UChar32 character = text.char32At(i);
    const bool is_address =
        character == '/' || character == '\\' || character == ':' || character == '@';
    if (cleanup::turns_text(char32_t(character)) || is_address || u_iscntrl(character)) return {};
  }
  std::string usable;
  text.toUTF8String(usable);
  return usable;
}

// From the menus of the desktop: "XTerm" may be "Terminal" there, in the user's language.
std::optional<std::string> name_in_menus(const std::string& window_class) {
  const auto is_same = [&](const char* text) {
    return text && g_ascii_strcasecmp(text, window_class.c_str()) == 0;
  };
  std::optional<std::string> name;
  GList* const programs = g_app_info_get_all();
  // Ends at the first match with a usable name; a match whose name is refused lets the search go
  // on.
  for (GList* each = programs; each && !name; each = each->next) {
    auto* info = G_DESKTOP_APP_INFO(each->data);
    std::string id = g_app_info_get_id(G_APP_INFO(info)) ?: "";
    if (id.ends_with(".desktop")) id.resize(id.size() - 8);
    if (is_same(g_desktop_app_info_get_startup_wm_class(info)) || is_same(id.c_str())) {
      name = usable_name(g_app_info_get_display_name(G_APP_INFO(info)));
    }
  }
  g_list_free_full(programs, g_object_unref);
  return name;
}

// The window offers its picture in several sizes, each as width, height and the pixels.
std::optional<base::Bytes> picture_of(X11Connection& x, xcb_window_t window) {
  const auto property =
      x.reply(xcb_get_property_reply, xcb_get_property(x, false, window, x.atom("_NET_WM_ICON"),
                                                       XCB_ATOM_CARDINAL, 0, kMostPixels));
  if (!property || (*property)->format != 32) return {};
  const auto* data = static_cast<const std::uint32_t*>(xcb_get_property_value(property->get()));
  const std::span<const std::uint32_t> all(
      data, std::size_t(xcb_get_property_value_length(property->get())) / 4);
  std::span<const std::uint32_t> best;  // the smallest one that is large enough, or the largest
  std::uint32_t width = 0, height = 0;
  for (std::size_t place = 0; place + 2 < all.size();) {
    const std::uint32_t w = all[place], h = all[place + 1];
    // The limit on both sides comes first, so that w * h is at most 2^20 and can't overflow. After
    // a bad size the place of the next one is unknown, so the walk ends, but an earlier picture
    // still counts.
    if (w == 0 || h == 0 || w > 1024 || h > 1024 || w * h > all.size() - place - 2) break;
    // Below 64 any wider one is better, from there on only a narrower one that still has 64.
    // Widths of 16, 128, 48 and 64 lead from 16 to 128 and then to 64.
    const bool is_better = width < kSide ? w > width : w >= kSide && w < width;
    if (is_better) {
      best = all.subspan(place + 2, w * h);
      width = w;
      height = h;
    }
    place += 2 + w * h;
  }
  if (best.empty()) return {};

  base::Bytes pixels;
  pixels.reserve(best.size() * 4);
  bool is_visible = false;
  for (const std::uint32_t pixel : best) {
    // A pixel holds alpha, red, green and blue from the top byte down; GdkPixbuf wants red, green,
    // blue, alpha. Alpha is pushed last, so back() is what tells whether anything can be seen.
    for (const int shift : {16, 8, 0, 24}) pixels.push_back(std::uint8_t(pixel >> shift));
    is_visible |= pixels.back() != 0;
  }
  if (!is_visible) return {};
  // The pixbuf doesn't copy the pixels, so `pixels` must stay unchanged and outlive it.
  const Owned<GdkPixbuf> whole(gdk_pixbuf_new_from_data(pixels.data(), GDK_COLORSPACE_RGB, true, 8,
                                                        int(width), int(height), int(width) * 4,
                                                        nullptr, nullptr));
  const Owned<GdkPixbuf> small(
      gdk_pixbuf_scale_simple(whole.get(), kSide, kSide, GDK_INTERP_BILINEAR));
  gchar* png = nullptr;
  gsize size = 0;
  if (!small || !gdk_pixbuf_save_to_buffer(small.get(), &png, &size, "png", nullptr, nullptr)) {
    return {};
  }
  base::Bytes bytes(png, png + size);
  g_free(png);
  return bytes;
}

}  // namespace

std::optional<Program> program_of(X11Connection& x, const ActiveWindow& target) {
  const auto is_there = [&] { return desktop::window_owner(x, target.active) == target.owner; };
  if (target.active == 0 || target.owner.client == 0 || !is_there()) return {};
  // For a window of this process itself the name is known, and no picture is fetched.
  if (target.owner.process == getpid()) return Program{std::string(base::kProductName), {}};
  const std::string window_class = desktop::window_class(x, target.active);
  Program program{.name = name_in_menus(window_class), .picture = picture_of(x, target.active)};
  if (!program.name) program.name = usable_name(window_class);
  if (!is_there()) return {};  // another program's window may have got the number
  return program;
}

// The thread uses the other members at once, so `thread_` must be declared behind them: that order
// decides, not the one here.
TargetPrograms::TargetPrograms(History& history, std::function<void()> changed)
    : history_(history),
      changed_(std::move(changed)),
      thread_(base::start_thread("history-icons", [this](const std::stop_token&) { run(); })) {}

TargetPrograms::~TargetPrograms() {
  // run() gets no stop token, so closing the requests is what ends its loop.
  requests_.close();
}

void TargetPrograms::pasted(const recordings::DictationId& dictation,
                            const delivery::TargetWindow& target,
                            const delivery::PasteResult& result) {
  if (result.sent) (void)requests_.try_send({dictation.id, target});
}

void TargetPrograms::run() {
  while (!requests_.is_closed()) {
    const auto request = requests_.receive(std::chrono::hours(1));
    // Nothing comes after an hour without requests or once they are closed; the loop's condition
    // tells which.
    if (!request) continue;
    auto x = X11Connection::open();
    if (!x) continue;
    const auto program = program_of(*x, request->target);
    // `changed_` is called on this thread, and only if name_program() answers true.
    if (program && history_.name_program(request->operation_id, *program)) changed_();
  }
}

}  // namespace quillvox::history
