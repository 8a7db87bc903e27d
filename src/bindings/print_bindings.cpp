// Prints frontend/src/bindings.ts, the pages' types of all records that reach them.
//   print-bindings               prints it
//   print-bindings --check FILE  says whether FILE is up to date
#include <fstream>
#include <iostream>
#include <iterator>
#include <string>
#include <string_view>

#include "base/notices.h"
#include "base/progress.h"
#include "base/result_view.h"
#include "settings/history_policy.h"
#include "settings/product_settings.h"

int main(int count, char** arguments) {
  using namespace quillvox;
  using records::type_of;

  constexpr records::TypeOf types[] = {
      type_of<base::NoticesChanged>,
      type_of<base::TranscriptionCompleteEvent>,
      type_of<base::ModelStateChanged>,
      type_of<base::StreamTextEvent>,
      type_of<base::StreamPhaseEvent>,
      type_of<base::TranscriptionJob>,
      type_of<base::AvailableAccelerators>,
      type_of<base::OperationOutcome>,
      type_of<base::ResultCommandReply>,
      type_of<settings::AppSettings>,
      type_of<settings::ProductSettings>,
      type_of<settings::ProductSettingsPatch>,
      type_of<settings::ProductSettingsError>,
      type_of<settings::HistoryPolicy>,
  };
  const std::string bindings =
      "// Printed by print-bindings from the tables of the records. Don't edit.\n\n" +
      records::front_end_types(types);

  if (count == 1) {
    std::cout << bindings;
    return 0;
  }
  if (count != 3 || arguments[1] != std::string_view("--check")) {
    std::cerr << "usage: print-bindings [--check FILE]\n";
    return 2;
  }
  std::ifstream file(arguments[2], std::ios::binary);
  if (std::string(std::istreambuf_iterator<char>(file), {}) == bindings) return 0;
  std::cerr << arguments[2] << " is out of date: build/release/bin/print-bindings > "
            << arguments[2] << '\n';
  return 1;
}
