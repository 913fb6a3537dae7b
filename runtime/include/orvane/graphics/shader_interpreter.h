// Runs the console GPU's shader microcode on the processor, one vertex at a time. Texture fetches
// are not executed and give constants. What a shader exports goes to a sink, and nowhere else.
// Belongs to one thread; registers and guest memory may change while it runs.
#pragma once

#include <orvane/graphics/registers/microcode.h>
#include <orvane/graphics/registers/register_file.h>

#include <array>
#include <cstdint>
#include <span>
#include <vector>

namespace orvane::graphics {

class TraceWriter;

class ShaderInterpreter {
 public:
  class ExportSink {
   public:
    virtual ~ExportSink() = default;
    virtual void AllocExport(AllocKind kind, uint32_t size) = 0;
    // Of the four values, those in the mask are written.
    virtual void Export(uint32_t export_register, const float* value, uint32_t value_mask) = 0;
  };

  using Float4 = std::array<float, 4>;
  using Registers = std::array<Float4, 64>;

  // Guest memory is seen from physical address 0 on. The trace writer, which may be null, learns of
  // every vertex word that is read.
  ShaderInterpreter(const RegisterFile& register_file, std::span<const uint8_t> physical_memory,
                    TraceWriter* trace_writer)
      : register_file_(register_file),
        physical_memory_(physical_memory),
        trace_writer_(trace_writer) {}

  // The words stay the caller's, and must stay as they are.
  void SetShader(ShaderType type, std::span<const uint32_t> ucode);
  void SetExportSink(ExportSink* sink) { export_sink_ = sink; }  // Null: none.

  // They keep their values between runs.
  Registers& temp_registers() { return temp_registers_; }

  // Runs the shader to its end, or as far as a shader that does not end is let run.
  void Execute();

 private:
  struct Loop {
    uint32_t constant = 0;
    uint32_t iteration = 0;
    int32_t first_index = 0;
  };

  // All of what a run begins with is zero.
  struct State {
    uint32_t vertex_fetch_constant = 0;  // Of the last full vertex fetch, as the address.
    uint32_t vertex_fetch_address = 0;   // Words.
    float previous_scalar = 0.0f;
    uint32_t call_depth = 0;
    std::array<uint32_t, 4> return_addresses{};
    uint32_t loop_depth = 0;
    std::array<Loop, 4> loops{};
    int32_t address_register = 0;
    bool predicate = false;
  };

  // Control flow. These return the index of the next instruction.
  void Run();
  uint32_t StartLoop(const LoopStartRecord& start);
  uint32_t EndLoop(const LoopEndRecord& end);
  // Of a block, a call or a jump.
  template <typename Record>
  bool IsConditionMet(const Record& record) const;
  void ExecuteClause(const ExecRecord& exec);
  int32_t GetLoopIndex() const;
  uint32_t GetRegisterIndex(uint32_t index, AddressingMode addressing) const;

  // Fetches.
  void ExecuteVertexFetch(const MicrocodeSlot& words);
  void ExecuteTextureFetch(const MicrocodeSlot& words);
  uint32_t LoadVertexWord(uint32_t fetch_constant, uint32_t word_address) const;
  void StoreFetchResult(const ResultRecord& result, const Float4& value);

  // Arithmetic.
  const AluRecord& GetAluRecord(uint32_t slot, const MicrocodeSlot& words);
  void ExecuteAlu(const AluRecord& alu, uint32_t export_register);
  Float4 LoadOperand(const OperandRecord& operand) const;
  Float4 ExecuteVectorOperation(AluVectorOpcode opcode, const Float4& a, const Float4& b,
                                const Float4& c);
  float ExecuteScalarOperation(AluScalarOpcode opcode, float a, float b);

  const RegisterFile& register_file_;
  const std::span<const uint8_t> physical_memory_;
  TraceWriter* const trace_writer_;
  ExportSink* export_sink_ = nullptr;
  ShaderType type_ = ShaderType::kVertex;
  std::span<const uint32_t> ucode_;
  Registers temp_registers_{};
  State state_;

  // Arithmetic is decoded once, however often it runs: by slot, 0 when it has not run yet, else one
  // more than its place among the records.
  std::vector<uint32_t> alu_record_numbers_;
  std::vector<AluRecord> alu_records_;
};

}  // namespace orvane::graphics
