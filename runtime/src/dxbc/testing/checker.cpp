/*
 * Checks a container from the outside in: first the header and the chunk offsets, then the code
 * chunk, whose instructions are read once and handed to the steps that check code, flow and the
 * other chunks. A fault in the header ends the check, since the later steps find their chunks
 * through it. The text functions use the same reader and only sort declarations from the rest.
 */
#include "checker.h"

#include <orvane/dxbc/checksum.h>
#include <orvane/dxbc/container.h>

#include <cstring>

#include "checker_steps.h"

namespace orvane::graphics::dxbc {
namespace {

using Words = std::span<const uint32_t>;

void CheckHeader(std::span<const uint8_t> container, Faults& faults) {
  if (container.size() < 32 || container.size() % 4) {
    faults.Add("a container of {} bytes", container.size());
    return;
  }
  // Eight words: the magic, four of checksum, the version, the size in bytes and the number of
  // chunks. The chunk offsets follow at byte 32.
  uint32_t header[8];
  std::memcpy(header, container.data(), sizeof header);
  if (header[0] != ::dxbc::kContainerFourCc) faults.Add("the magic is wrong");
  if (header[5] != 1) faults.Add("the version is {}", header[5]);
  if (header[6] != container.size()) faults.Add("the size in the header is {}", header[6]);
  uint8_t checksum[16];
  ComputeContainerChecksum(container.data(), static_cast<uint32_t>(container.size()), checksum);
  if (std::memcmp(checksum, &header[1], 16) != 0) faults.Add("the checksum is wrong");

  size_t expected = 32 + size_t{header[7]} * 4;
  if (expected > container.size()) {
    faults.Add("{} chunks do not fit", header[7]);
    return;
  }
  for (uint32_t i = 0; i < header[7]; ++i) {
    uint32_t offset, chunk[2];
    std::memcpy(&offset, container.data() + 32 + size_t{i} * 4, 4);
    // Chunks have to follow each other without gaps: with two chunks the first is at 32 + 8 = 40,
    // and if it holds 12 bytes the next is at 40 + 8 + 12 = 60.
    if (offset != expected || offset + 8 > container.size()) {
      faults.Add("chunk {} is at {} instead of {}", i, offset, expected);
      return;
    }
    std::memcpy(chunk, container.data() + offset, 8);
    expected += 8 + size_t{chunk[1]};
    if (chunk[1] % 4) faults.Add("chunk {} has {} bytes", i, chunk[1]);
  }
  if (expected != container.size()) faults.Add("the chunks end at {}", expected);
}

std::vector<std::string> SelectText(std::span<const uint8_t> container, bool declarations) {
  const Words code = FindChunk(container, kChunkCode);
  std::vector<std::string> lines;
  if (code.size() < 2) return lines;
  std::string error;
  for (const ReadInstruction& instruction : ReadInstructions(code.subspan(2), error)) {
    if (IsDeclaration(instruction) == declarations) lines.push_back(ToText(instruction));
  }
  // Added as a line, so that a comparison with expected text fails and shows it.
  if (!error.empty()) lines.push_back("error: " + error);
  return lines;
}

}  // namespace

// The result points into the container, so it must not be used after the container is gone. The
// first chunk that matches decides.
std::span<const uint32_t> FindChunk(std::span<const uint8_t> container, uint32_t four_cc) {
  const auto* words = reinterpret_cast<const uint32_t*>(container.data());
  const size_t count = container.size() / 4;
  if (count < 8) return {};
  for (size_t i = 0; i < words[7] && 8 + i < count; ++i) {
    const size_t start = words[8 + i] / 4;
    if (start + 2 > count || words[start] != four_cc) continue;
    // The line above leaves start + 2 within count, so this subtraction cannot wrap.
    if (words[start + 1] / 4 > count - start - 2) return {};
    return {words + start + 2, words[start + 1] / 4};
  }
  return {};
}

std::vector<std::string> CheckContainer(std::span<const uint8_t> container) {
  Faults faults;
  CheckHeader(container, faults);
  if (!faults.lines().empty()) return faults.lines();
  const Words code = FindChunk(container, kChunkCode);
  if (code.size() < 2) {
    faults.Add("there is no code");
    return faults.lines();
  }
  // The low half of the first word is the version, the high half the kind of program.
  if ((code[0] & 0xFFFF) != 0x51) faults.Add("the code is not of shader model 5.1");
  if (code[1] != code.size()) faults.Add("the code gives its length as {}", code[1]);
  std::string error;
  const std::vector<ReadInstruction> instructions = ReadInstructions(code.subspan(2), error);
  if (!error.empty()) faults.Add("{}", error);

  const auto type = static_cast<ProgramType>(code[0] >> 16);
  // Comes before CheckOtherChunks, which needs the declarations collected here.
  const DeclaredShader shader = CheckCode(type, instructions, faults);
  CheckFlow(instructions, faults);
  CheckOtherChunks(container, shader, instructions, faults);
  return faults.lines();
}

std::vector<std::string> ContainerToText(std::span<const uint8_t> container) {
  return SelectText(container, false);
}

std::vector<std::string> DeclarationsToText(std::span<const uint8_t> container) {
  return SelectText(container, true);
}

}  // namespace orvane::graphics::dxbc
