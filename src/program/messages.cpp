#include "program/messages.h"

#include <gtk/gtk.h>

#include <cstdio>

#include "base/languages.h"
#include "base/product.h"
#include "store/settings/load_settings.h"

namespace quillvox::program {
namespace {

bool speaks_russian(const std::string& app_language) {
  return settings::resolve_app_language(app_language, base::system_languages()).starts_with("ru");
}

GtkWidget* new_dialog(GtkMessageType type, const std::string& text, const std::string& detail) {
  GtkWidget* dialog =
      gtk_message_dialog_new(nullptr, GtkDialogFlags(0), type, GTK_BUTTONS_OK, "%s", text.c_str());
  gtk_window_set_title(GTK_WINDOW(dialog), std::string(base::kVisibleName).c_str());
  gtk_window_set_focus_on_map(GTK_WINDOW(dialog), FALSE);  // it comes while the user types
  if (!detail.empty()) {
    gtk_message_dialog_format_secondary_text(GTK_MESSAGE_DIALOG(dialog), "%s", detail.c_str());
  }
  return dialog;
}

}  // namespace

std::string visible_name(const std::string& app_language) {
  return std::string(speaks_russian(app_language) ? base::kVisibleRussianName : base::kVisibleName);
}

void show_message(const std::string& app_language, const Message& message) {
  GtkWidget* dialog =
      new_dialog(GTK_MESSAGE_WARNING,
                 speaks_russian(app_language) ? message.russian : message.english, message.detail);
  gtk_window_set_title(GTK_WINDOW(dialog), visible_name(app_language).c_str());
  g_signal_connect(dialog, "response", G_CALLBACK(gtk_widget_destroy), nullptr);
  gtk_widget_show(dialog);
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
