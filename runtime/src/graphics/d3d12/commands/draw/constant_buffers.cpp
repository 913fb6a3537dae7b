/*
 * Copies guest constants out of the register file, and the system constants, into upload memory
 * and sets their addresses as root constant buffers. Writes to registers clear the flag of the
 * buffer they touch, Update uploads the buffers whose flag is clear, and Bind passes on the
 * addresses. Bind therefore has to follow an Update that succeeded. Float constants are tracked
 * one by one, so a write to one that the last uploaded map lacks costs nothing.
 */
#include "graphics/d3d12/commands/draw/constant_buffers.h"

#include <orvane/platform/bits.h>
#include <orvane/ui/d3d12/d3d12_upload_buffer_pool.h>

#include <algorithm>
#include <cstring>

#include "graphics/d3d12/services/command_list_state.h"
#include "graphics/d3d12/services/root_signatures.h"

namespace orvane::graphics::d3d12 {
namespace {

constexpr uint32_t kFloatWords = 4;
constexpr uint32_t kFloatSize = kFloatWords * sizeof(float);
constexpr uint32_t kMapWordsPerStage = 4;

// `Root` supplies the parameter numbers of one kind of root signature. The addresses must come in
// the order of kParameters, since they are matched by position alone.
template <typename Root>
void BindAs(CommandListState& list, std::array<D3D12_GPU_VIRTUAL_ADDRESS, 5> addresses) {
  constexpr uint32_t kParameters[] = {Root::kFetchConstants, Root::kFloatConstantsVertex,
                                      Root::kFloatConstantsPixel, Root::kSystemConstants,
                                      Root::kBoolLoopConstants};
  for (size_t i = 0; i < addresses.size(); ++i)
    list.SetRootConstantBuffer(kParameters[i], addresses[i]);
}

}  // namespace

// Takes new memory instead of overwriting the old, which draws recorded earlier may still read. If
// the request fails the flag stays false, so the next draw tries again.
uint8_t* ConstantBufferBinding::Renew(D3D12CommandServices& services, size_t size) {
  const auto upload = services.GetConstantBufferPool().Request(
      services.GetCurrentFrame(), size, D3D12_CONSTANT_BUFFER_DATA_PLACEMENT_ALIGNMENT);
  address = upload.gpu_address;
  up_to_date = bool{upload};
  return upload.data;
}

void ConstantBuffers::Invalidate() {
  system_ = bool_loop_ = fetch_ = {};
  floats_ = {};
}

// Bit n of the map stands for constant n of its stage, 64 to a word. Constants 60 to 70 touch bits
// 60 to 63 of word 0 and bits 0 to 6 of word 1. Words 4 to 7 belong to the pixel stage.
void ConstantBuffers::FloatsWritten(uint32_t first, uint32_t last) {
  for (uint32_t word = first / 64; word <= last / 64; ++word) {
    uint64_t written = UINT64_MAX;
    if (word == first / 64) written &= UINT64_MAX << first % 64;
    if (word == last / 64) written &= UINT64_MAX >> (63 - last % 64);
    Floats& floats = floats_[word / kMapWordsPerStage];
    if (floats.map[word % kMapWordsPerStage] & written) floats.buffer.up_to_date = false;
  }
}

bool ConstantBuffers::Update(const DrawShaders& shaders, const SystemConstants& system_constants) {
  if (std::memcmp(&uploaded_system_constants_, &system_constants, sizeof system_constants) != 0) {
    std::memcpy(&uploaded_system_constants_, &system_constants, sizeof system_constants);
    system_.up_to_date = false;
  }
  // The chain stops at the first failure. Buffers uploaded before it stay up to date, so a later
  // Update goes on with the rest.
  return Upload(system_, std::as_bytes(std::span(&system_constants, 1))) &&
         UpdateFloats(floats_[0], shaders.vertex, reg::SHADER_CONSTANT_000_X) &&
         UpdateFloats(floats_[1], shaders.pixel, reg::SHADER_CONSTANT_256_X) &&
         UploadRegisters(bool_loop_, reg::SHADER_CONSTANT_BOOL_000_031,
                         reg::SHADER_CONSTANT_LOOP_31) &&
         UploadRegisters(fetch_, reg::SHADER_CONSTANT_FETCH_00_0, reg::SHADER_CONSTANT_FETCH_31_5);
}

void ConstantBuffers::Bind() {
  (services_.bindless_resources_used()
       ? BindAs<RootParameterBindless>
       : BindAs<RootParameterBindful>)(services_.list_state(),
                                       {fetch_.address, floats_[0].buffer.address,
                                        floats_[1].buffer.address, system_.address,
                                        bool_loop_.address});
}

bool ConstantBuffers::Upload(ConstantBufferBinding& buffer, std::span<const std::byte> bytes) {
  if (buffer.up_to_date) return true;
  uint8_t* const destination = buffer.Renew(services_, bytes.size());
  if (destination) std::memcpy(destination, bytes.data(), bytes.size());
  return destination != nullptr;
}

bool ConstantBuffers::UploadRegisters(ConstantBufferBinding& buffer, uint32_t first,
                                      uint32_t last) {
  return Upload(buffer, std::as_bytes(registers_.constants(first, last - first + 1)));
}

// Packs the constants in ascending order: a shader that reads 1 and 64 gets them at bytes 0 and
// 16.
bool ConstantBuffers::UpdateFloats(Floats& floats, const Shader* shader, uint32_t first_register) {
  static constexpr ConstantUsage kNone;
  const ConstantUsage& usage = shader ? shader->usage().constant_usage : kNone;
  // A shader that reads none takes any buffer, so this one stays good for the next.
  if (usage.float_count != 0 && floats.map != usage.float_bitmap) floats.buffer.up_to_date = false;
  if (floats.buffer.up_to_date) return true;

  floats.map = usage.float_bitmap;
  // At least one constant is requested, as the root parameter needs an address even when the
  // shader reads none.
  uint8_t* destination =
      floats.buffer.Renew(services_, kFloatSize * std::max(usage.float_count, 1u));
  if (!destination) return false;
  for (uint32_t word = 0; word < kMapWordsPerStage; ++word) {
    // `bits & (bits - 1)` drops the lowest set bit, so 1010 becomes 1000 and then 0. The buffer is
    // large enough as long as float_count equals the number of bits in the map.
    for (uint64_t bits = floats.map[word]; bits; bits &= bits - 1, destination += kFloatSize) {
      const uint32_t first = first_register + (word * 64 + tzcnt(bits)) * kFloatWords;
      std::memcpy(destination, registers_.constants(first, kFloatWords).data(), kFloatSize);
    }
  }
  return true;
}

}  // namespace orvane::graphics::d3d12
