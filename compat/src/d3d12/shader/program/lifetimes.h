// Which components of temporary registers are still to be read. Translated shaders clear dozens of
// registers that nobody reads, and compute more than they use.
#pragma once

#include "d3d12/shader/shader_code.h"

#include <cstdint>
#include <vector>

namespace compat::shader {

class Lifetimes {
 public:
  // Takes components without a reader out of the destinations in the code, and marks last uses and
  // dead instructions there. Components are numbered register * 4 + component.
  explicit Lifetimes(ShaderCode& code);

  // Read before it is written, on some way at least. Derivatives read registers of pixels that may
  // never have come by.
  bool IsReadFirst(uint32_t component) const {
    return IsLive(component) || observed_until_[component];
  }

  // Whether a value is needed on the way that leads over an instruction of the control flow: into a
  // block, out of a branch or, for a jump, to its target. After a return only the other pixels of
  // the quad may need it.
  bool IsNeeded(uint32_t flow_instruction, uint32_t component) const;

  // Whether derivatives may still read any register of a pixel that returns here.
  bool IsObservedAfter(uint32_t index) const;

 private:
  // A bit per component.
  using Set = std::vector<uint64_t>;

  // Where an instruction of the control flow belongs.
  struct Flow {
    bool is_flow = false;
    uint32_t start = 0;      // What opened its block or, for a jump, the block that it leaves.
    uint32_t end = 0;        // What closes that block.
    uint32_t otherwise = 0;  // The else of an if.
    bool has_default = false;
    Set needed;
    Set after;  // What is live after an end, at the start of a loop's body, an else or a switch.
  };

  void FindObserved();
  // What derivatives may still read of a pixel that returns here.
  Set ObservedAfter(uint32_t index) const;
  // False for blocks that do not fit each other.
  bool FindBlocks();
  void Walk();
  void WalkFlow(uint32_t index);
  void WalkInstruction(uint32_t index);
  void Read(const Operand& operand, uint8_t mask);
  void Join(const Set& other);
  bool IsLive(uint32_t component) const { return live_[component / 64] >> component % 64 & 1; }
  bool IsTemp(const Operand& operand) const;

  ShaderCode& code_;
  // By component: the last instruction before which a derivative may follow; 0 without any.
  std::vector<uint32_t> observed_until_;
  std::vector<Flow> flows_;
  Set live_;
  bool has_changed_ = false;
  bool is_final_ = false;
};

}  // namespace compat::shader
