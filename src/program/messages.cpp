#include "program/messages.h"

#include <gtk/gtk.h>

#include <algorithm>
#include <cstdio>

#include "base/product.h"
#include "windows/web/texts.h"

namespace quillvox::program {
namespace {

std::string text_of(const std::string& app_language, std::string_view key) {
  return windows::text(windows::interface_language(app_language), key);
}

GtkWidget* new_dialog(GtkMessageType type, const std::string& text, const std::string& detail,
                      GtkButtonsType buttons = GTK_BUTTONS_OK) {
  GtkWidget* dialog =
      gtk_message_dialog_new(nullptr, GtkDialogFlags(0), type, buttons, "%s", text.c_str());
  gtk_window_set_title(GTK_WINDOW(dialog), std::string(base::kVisibleName).c_str());
  gtk_window_set_focus_on_map(GTK_WINDOW(dialog), FALSE);  // it comes while the user types
  if (!detail.empty()) {
    gtk_message_dialog_format_secondary_text(GTK_MESSAGE_DIALOG(dialog), "%s", detail.c_str());
  }
  return dialog;
}

}  // namespace

std::string visible_name(const std::string& app_language) {
  return text_of(app_language, "v7.product");
}

void show_message(const std::string& app_language, const Message& message) {
  std::string text = text_of(app_language, message.text);
  constexpr std::string_view kFile = "{{file}}";
  if (const auto place = text.find(kFile); place != text.npos) {
    text.replace(place, kFile.size(), message.file);
  }
  GtkWidget* dialog = new_dialog(GTK_MESSAGE_WARNING, text, message.detail);
  gtk_window_set_title(GTK_WINDOW(dialog), visible_name(app_language).c_str());
  g_signal_connect(dialog, "response", G_CALLBACK(gtk_widget_destroy), nullptr);
  gtk_widget_show(dialog);
}

int ask(std::string_view question, const std::vector<std::string_view>& buttons) {
  GtkWidget* dialog = new_dialog(GTK_MESSAGE_QUESTION, text_of("", question), {}, GTK_BUTTONS_NONE);
  gtk_window_set_title(GTK_WINDOW(dialog), visible_name("").c_str());
  for (int i = 0; i < int(buttons.size()); ++i) {
    gtk_dialog_add_button(GTK_DIALOG(dialog), text_of("", buttons[i]).c_str(), i);
  }
  gtk_dialog_set_default_response(GTK_DIALOG(dialog), 0);
  return std::max(-1, gtk_dialog_run(GTK_DIALOG(dialog)));
}

int refuse_start(const std::string& reason) {
  std::fprintf(stderr, "%s\n", reason.c_str());
  if (gtk_init_check(nullptr, nullptr)) {
    gtk_dialog_run(GTK_DIALOG(
        new_dialog(GTK_MESSAGE_ERROR, std::string(base::kVisibleName) + " can't start.", reason)));
  }
  return 1;
}

}  // namespace quillvox::program
