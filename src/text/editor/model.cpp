/*
 * Puts a dictation or a selection through the language model, one segment after another over a
 * single channel. Each entry point starts a server for its own call, which goes out of scope when
 * the work is done. A reply is not taken over as it stands: the policy, or the parsed voice
 * instruction, decides what becomes of it. A failure ends the work at once, except that a refused
 * dictation segment doesn't stop those after it.
 */
#include "text/editor/model.h"

#include "text/editor/channel.h"
#include "text/editor/policy.h"
#include "text/editor/request.h"
#include "text/editor/voice_edit.h"

namespace quillvox::editor {
namespace {

// Starts the server and does the work with a channel to it.
template <class Work>
std::optional<Failure> with_channel(const ServerFiles& files, const base::OperationBudget& budget,
                                    Work&& work) {
  // The channel is declared after the server that it uses, so it is destroyed first.
  auto server = EditingServer::start(files, budget);
  if (!server) return server.error();
  auto channel = EditChannel::open(*server, budget);
  const std::optional<Failure> failure = channel ? work(*channel) : channel.error();
  // Only a failed transport is put down to a crash, and the server has to be asked while it still
  // exists.
  return failure == Failure::TransportFailed && server->has_crashed() ? Failure::ServerCrashed
                                                                      : failure;
}

}  // namespace

std::optional<Failure> ask_model(std::vector<Segment>& segments, settings::ProductTextStyle style,
                                 const ServerFiles& files, const base::OperationBudget& budget) {
  return with_channel(files, budget, [&](EditChannel& channel) -> std::optional<Failure> {
    std::optional<Failure> refused;
    for (std::size_t i = 0; i < segments.size(); ++i) {
      const auto reply =
          channel.ask(build_segment_request(segments[i], i, style), EditChannel::About::Dictation);
      if (!reply) return reply.error();
      // A refusal is remembered and the loop goes on: if segment 1 of three is refused, 0 and 2
      // can still be edited.
      if (!apply_reply(segments[i], i, style, *reply)) refused = Failure::Refused;
    }
    return refused;
  });
}

std::expected<std::string, Failure> edit_selection(std::string_view selection,
                                                   std::string_view said, const ServerFiles& files,
                                                   const base::OperationBudget& budget) {
  // Comes before the server starts, so that an instruction which can't be parsed costs no start.
  const auto instruction = parse_voice_instruction(said);
  if (!instruction) return std::unexpected(Failure::Refused);
  const auto segments = cut_into_segments(selection);
  if (!segments) return std::unexpected(segments.error());
  // The others need all of the text at once.
  if (segments->size() > 1 && !std::holds_alternative<ReplaceWordEverywhere>(*instruction)) {
    return std::unexpected(Failure::Inconsistent);
  }
  std::string edited;
  const auto failure =
      with_channel(files, budget, [&](EditChannel& channel) -> std::optional<Failure> {
        for (std::size_t i = 0; i < segments->size(); ++i) {
          const Segment& segment = (*segments)[i];
          const auto reply =
              channel.ask(build_selection_request(segment, i, said), EditChannel::About::Selection);
          if (!reply) return reply.error();
          const auto part = apply_voice_instruction(*instruction, segment.source, *reply, i);
          if (!part) return part.error();
          edited += *part;
        }
        return {};
      });
  if (failure) return std::unexpected(*failure);
  return edited;
}

// Starting the server and opening the channel is the whole test; the work itself does nothing.
std::optional<Failure> try_model(const ServerFiles& files) {
  return with_channel(files, base::OperationBudget(),
                      [](EditChannel&) { return std::optional<Failure>(); });
}

}  // namespace quillvox::editor
