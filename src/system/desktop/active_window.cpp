#include "system/desktop/active_window.h"

#include <xcb/res.h>

namespace quillvox::desktop {
namespace {

bool lies_in(const X11Connection& x, xcb_window_t window, xcb_window_t outer) {
  while (window != outer) {
    auto tree = x.reply(xcb_query_tree_reply, xcb_query_tree(x, window));
    if (!tree || (*tree)->parent == XCB_NONE) return false;
    window = (*tree)->parent;
  }
  return true;
}

}  // namespace

xcb_window_t window_on_root(X11Connection& x, std::string_view property) {
  auto value =
      x.reply(xcb_get_property_reply,
              xcb_get_property(x, false, x.root(), x.atom(property), XCB_ATOM_WINDOW, 0, 1));
  if (!value || xcb_get_property_value_length(value->get()) != sizeof(xcb_window_t)) return 0;
  return *static_cast<xcb_window_t*>(xcb_get_property_value(value->get()));
}

WindowOwner window_owner(const X11Connection& x, xcb_window_t window) {
  xcb_res_client_id_spec_t question{
      window, XCB_RES_CLIENT_ID_MASK_CLIENT_XID | XCB_RES_CLIENT_ID_MASK_LOCAL_CLIENT_PID};
  auto answer = x.reply(xcb_res_query_client_ids_reply, xcb_res_query_client_ids(x, 1, &question));
  if (!answer) return {};
  WindowOwner owner;
  for (auto ids = xcb_res_query_client_ids_ids_iterator(answer->get()); ids.rem > 0;
       xcb_res_client_id_value_next(&ids)) {
    owner.client = ids.data->spec.client;
    if (ids.data->spec.mask == XCB_RES_CLIENT_ID_MASK_LOCAL_CLIENT_PID &&
        xcb_res_client_id_value_value_length(ids.data) == 1) {
      owner.process = static_cast<pid_t>(*xcb_res_client_id_value_value(ids.data));
    }
  }
  return owner;
}

std::string window_class(X11Connection& x, xcb_window_t window) {
  auto property =
      x.reply(xcb_get_property_reply,
              xcb_get_property(x, false, window, XCB_ATOM_WM_CLASS, XCB_ATOM_STRING, 0, 256));
  if (!property) return {};
  // The program's own name comes first, each with a null character behind it.
  std::string_view names(static_cast<char*>(xcb_get_property_value(property->get())),
                         static_cast<std::size_t>(xcb_get_property_value_length(property->get())));
  const auto end = names.find('\0');
  if (end == names.npos) return {};
  names.remove_prefix(end + 1);
  return std::string(names.substr(0, names.find('\0')));
}

ActiveWindow active_window(X11Connection& x) {
  ActiveWindow result;
  result.active = window_on_root(x, "_NET_ACTIVE_WINDOW");
  auto focus = x.reply(xcb_get_input_focus_reply, xcb_get_input_focus(x));
  // The focus may also be "wherever the pointer is", which is no window.
  if (focus && (*focus)->focus != XCB_INPUT_FOCUS_POINTER_ROOT) result.focus = (*focus)->focus;
  result.focus_in_active =
      result.active != 0 && result.focus != 0 && lies_in(x, result.focus, result.active);
  if (result.focus != 0 || result.active != 0) {
    result.owner = window_owner(x, result.focus != 0 ? result.focus : result.active);
  }
  return result;
}

}  // namespace quillvox::desktop
