// The container around a transfer's or a dump's code: it describes and declares the bindings, which
// are numbered in the order in which they are added.
#pragma once

#include <orvane/dxbc/assembler.h>
#include <orvane/dxbc/container.h>

#include <functional>
#include <string_view>
#include <vector>

namespace orvane::graphics::d3d12 {

class TargetContainer {
 public:
  struct View {
    std::string_view name;
    uint32_t register_index;
    dxbc::ResourceDimension dimension;
    dxbc::ReturnType type;
    uint32_t components;
  };

  explicit TargetContainer(dxbc::ProgramType type) : type_(type) {}

  // A buffer of one word. These return the operand for the code.
  dxbc::Src AddConstant(std::string_view name, uint32_t register_index);
  dxbc::Src AddTexture(const View& view);
  dxbc::Dest AddUav(const View& view);

  void AddInput(const dxbc::SignatureElement& element) { inputs_.push_back(element); }
  void AddOutput(const dxbc::SignatureElement& element) { outputs_.push_back(element); }
  void RequireFeatures(uint32_t features) { features_ |= features; }

  // `write_code` follows the declarations of the bindings, with the remaining ones first.
  void Write(std::vector<uint32_t>& words,
             const std::function<void(dxbc::Assembler&)>& write_code) const;

 private:
  struct Constant {
    std::string_view name;
    uint32_t register_index;
  };

  void WriteDefinitions(std::vector<uint32_t>& words) const;
  void DeclareBindings(dxbc::Assembler& assembler) const;

  const dxbc::ProgramType type_;
  std::vector<Constant> constants_;
  std::vector<View> textures_;
  std::vector<View> uavs_;
  std::vector<dxbc::SignatureElement> inputs_;
  std::vector<dxbc::SignatureElement> outputs_;
  uint32_t features_ = 0;
};

}  // namespace orvane::graphics::d3d12
