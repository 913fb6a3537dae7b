// For tests: finds what a Direct3D runtime or driver would refuse, since none is here to do it.
// Run on every container that the system makes:
//
//   EXPECT_THAT(CheckContainer(container), IsEmpty());
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

namespace orvane::graphics::dxbc {

// One line for each fault.
std::vector<std::string> CheckContainer(std::span<const uint8_t> container);

// The contents of a chunk; empty when there is none.
std::span<const uint32_t> FindChunk(std::span<const uint8_t> container, uint32_t four_cc);

// The instructions of a container as text, without the declarations.
std::vector<std::string> ContainerToText(std::span<const uint8_t> container);
std::vector<std::string> DeclarationsToText(std::span<const uint8_t> container);

}  // namespace orvane::graphics::dxbc
