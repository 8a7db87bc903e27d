// Makes a speech pack of a recognition model, a voice-activity model and, perhaps, a language
// model.
#pragma once

#include <expected>
#include <filesystem>
#include <functional>
#include <string>

#include "speech/pack/place.h"

namespace quillvox::pack {

struct PackSources {
  // A folder with one model description (*.model.json or *.gguf), all that it names, and the
  // licence texts: files whose names begin with "license", "licence", "copying", "copyright" or
  // "notice" in any case.
  std::filesystem::path model;
  std::filesystem::path vad;          // one file
  std::filesystem::path vad_license;  // its licence text
  std::filesystem::path signing_key;  // made when it isn't there; it never leaves this machine
  // A language model and the program that runs it, both or none.
  std::filesystem::path editor_model = {}, editor_runtime = {};

  // They try the models, in the files of the pack, before the pack takes the place of an old one.
  // Each answers why its model is of no use. None: it isn't tried.
  std::function<std::expected<void, std::string>(const std::filesystem::path& model)> try_model =
      {};
  std::function<std::expected<void, std::string>(const std::filesystem::path& model,
                                                 const std::filesystem::path& runtime)>
      try_editor = {};
};

// Writes the folder `pack` and, in `deployment`, whom to trust for it. An old pack stays in its
// place until the new one is complete. Nothing is written when the content is the same. Answers
// what went wrong in words for the user.
std::expected<void, std::string> build_pack(const PackSources& sources,
                                            const std::filesystem::path& pack,
                                            const std::filesystem::path& deployment);

// A pack beside the program that another key than the build's has signed is the user's, from when
// it lay there: it moves to their own place, unless they have brought another one since.
void keep_users_pack(const Place& beside, const Place& own, const std::filesystem::path& build_key);

}  // namespace quillvox::pack
