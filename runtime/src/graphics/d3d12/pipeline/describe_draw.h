// Condenses the registers of a draw into the words that choose its translations and its pipeline.
// Stateless; for "GPU Commands", which has analysed the shaders.
#pragma once

#include <orvane/graphics/d3d12/pipeline/pipeline.h>
#include <orvane/graphics/registers/register_file.h>

#include <optional>

namespace orvane::graphics::d3d12 {

// Both begin with the translator's default, which holds the register count and the host type.
uint32_t CountAddressableRegisters(const RegisterFile& registers, const Shader& shader);
VertexShaderModification DescribeVertexShader(const RegisterFile& registers, const Shader& shader,
                                              VertexShaderModification modification,
                                              uint32_t interpolator_mask);
PixelShaderModification DescribePixelShader(const RegisterFile& registers, const PipelineHost& host,
                                            const Shader& shader,
                                            PixelShaderModification modification,
                                            uint32_t interpolator_mask,
                                            uint32_t parameter_interpolator,
                                            reg::DepthControl depth_control);

// Nothing for a pixel shader in a draw that rasterizes nothing.
std::optional<PipelineDescription> DescribePipeline(const RegisterFile& registers,
                                                    const PipelineHost& host,
                                                    const PipelineRequest& request);

// False for a description that DescribePipeline never gives, and that the translator, the geometry
// shaders or the device would choke on. Stored ones come from anybody.
bool CouldComeFromDraw(const PipelineDescription& description);

}  // namespace orvane::graphics::d3d12
