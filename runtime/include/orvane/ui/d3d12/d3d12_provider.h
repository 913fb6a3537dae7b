// What the whole process shares of the host's GPU: the one device, its one direct queue, and what
// they can do. Made and destroyed on the UI thread by the graphics system; in between it does not
// change, and any thread may ask it.
#pragma once

#include <DXProgrammableCapture.h>
#include <d3dcompiler.h>
#include <dxcapi.h>
#include <orvane/core/cvar_declare.h>
#include <orvane/platform/dynamic_library.h>
#include <orvane/ui/d3d12/d3d12_api.h>
#include <orvane/ui/graphics_provider.h>

#include <array>
#include <cstdint>
#include <memory>

ORVANE_CVAR_DECLARE(bool, d3d12_debug);

namespace orvane::ui::d3d12 {

class D3D12Provider final : public GraphicsProvider {
 public:
  // Ends the process when there is no suitable device.
  static std::unique_ptr<D3D12Provider> Create();
  static bool IsD3D12APIAvailable();

  D3D12Provider() = default;
  ~D3D12Provider() override;
  // False, with the reason logged, when there is no suitable device.
  bool Initialize();

  std::unique_ptr<Presenter> CreatePresenter(
      Presenter::DeviceLostCallback on_device_lost = {}) override;
  std::unique_ptr<ImmediateDrawer> CreateImmediateDrawer() override;

  IDXGIFactory2* GetDXGIFactory() const { return factory_.Get(); }
  ID3D12Device* GetDevice() const { return device_.Get(); }
  ID3D12CommandQueue* GetDirectQueue() const { return direct_queue_.Get(); }
  // Null unless a graphics debugger is attached.
  IDXGraphicsAnalysis* GetGraphicsAnalysis() const { return graphics_analysis_.Get(); }

  uint32_t GetDescriptorSize(D3D12_DESCRIPTOR_HEAP_TYPE type) const {
    return descriptor_sizes_[type];
  }
  // The handle, of the processor or of the GPU, that many descriptors after `start`.
  template <typename Handle>
  Handle OffsetDescriptor(D3D12_DESCRIPTOR_HEAP_TYPE type, Handle start, uint32_t index) const {
    return {start.ptr + uint64_t{index} * GetDescriptorSize(type)};
  }
  template <typename Handle>
  Handle OffsetViewDescriptor(Handle start, uint32_t index) const {
    return OffsetDescriptor(D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV, start, index);
  }
  template <typename Handle>
  Handle OffsetSamplerDescriptor(Handle start, uint32_t index) const {
    return OffsetDescriptor(D3D12_DESCRIPTOR_HEAP_TYPE_SAMPLER, start, index);
  }

  uint32_t GetAdapterVendorID() const { return adapter_vendor_id_; }
  // For memory whose first contents do not matter; no flag where the system does not know it.
  D3D12_HEAP_FLAGS GetHeapFlagCreateNotZeroed() const { return heap_flag_create_not_zeroed_; }
  D3D12_PROGRAMMABLE_SAMPLE_POSITIONS_TIER GetProgrammableSamplePositionsTier() const {
    return programmable_sample_positions_tier_;
  }
  D3D12_RESOURCE_BINDING_TIER GetResourceBindingTier() const { return resource_binding_tier_; }
  D3D12_TILED_RESOURCES_TIER GetTiledResourcesTier() const { return tiled_resources_tier_; }
  uint32_t GetVirtualAddressBitsPerResource() const { return virtual_address_bits_per_resource_; }
  bool IsPSSpecifiedStencilReferenceSupported() const { return has_ps_stencil_reference_; }
  bool AreRasterizerOrderedViewsSupported() const { return has_rasterizer_ordered_views_; }
  bool IsUnalignedBlockCompressedTexturesSupported() const { return has_unaligned_blocks_; }

  HRESULT SerializeRootSignature(const D3D12_ROOT_SIGNATURE_DESC* description,
                                 D3D_ROOT_SIGNATURE_VERSION version, ID3DBlob** blob,
                                 ID3DBlob** error) const {
    return serialize_root_signature_(description, version, blob, error);
  }
  // Tools that list shaders; null where the host does not have them.
  pD3DDisassemble GetD3DDisassemble() const { return disassemble_; }
  DxcCreateInstanceProc GetDxilconvCreateInstance() const { return dxilconv_create_instance_; }
  DxcCreateInstanceProc GetDxcompilerCreateInstance() const { return dxcompiler_create_instance_; }

 private:
  bool LoadRuntime();
  void LoadShaderTools();
  void SetDxgiBreaks() const;
  // Whether the debug layer is on now.
  bool EnableDebugging() const;
  ComPtr<IDXGIAdapter1> ChooseAdapter() const;
  bool CreateDevice();
  void ConfigureDeviceMessages() const;
  bool CreateDirectQueue();
  void QueryCapabilities();

  DynamicLibrary dxgi_library_;
  decltype(&CreateDXGIFactory2) create_factory_ = nullptr;
  decltype(&DXGIGetDebugInterface1) get_dxgi_debug_interface_ = nullptr;
  DynamicLibrary d3d12_library_;
  PFN_D3D12_GET_DEBUG_INTERFACE get_debug_interface_ = nullptr;
  PFN_D3D12_CREATE_DEVICE create_device_ = nullptr;
  PFN_D3D12_SERIALIZE_ROOT_SIGNATURE serialize_root_signature_ = nullptr;
  DynamicLibrary d3dcompiler_library_;
  pD3DDisassemble disassemble_ = nullptr;
  DynamicLibrary dxilconv_library_;
  DxcCreateInstanceProc dxilconv_create_instance_ = nullptr;
  DynamicLibrary dxcompiler_library_;
  DxcCreateInstanceProc dxcompiler_create_instance_ = nullptr;

  ComPtr<IDXGIFactory2> factory_;
  ComPtr<ID3D12Device> device_;
  ComPtr<ID3D12CommandQueue> direct_queue_;
  ComPtr<IDXGraphicsAnalysis> graphics_analysis_;

  std::array<uint32_t, D3D12_DESCRIPTOR_HEAP_TYPE_NUM_TYPES> descriptor_sizes_{};
  uint32_t adapter_vendor_id_ = 0;
  D3D12_HEAP_FLAGS heap_flag_create_not_zeroed_ = D3D12_HEAP_FLAG_NONE;
  D3D12_PROGRAMMABLE_SAMPLE_POSITIONS_TIER programmable_sample_positions_tier_ =
      D3D12_PROGRAMMABLE_SAMPLE_POSITIONS_TIER_NOT_SUPPORTED;
  D3D12_RESOURCE_BINDING_TIER resource_binding_tier_ = D3D12_RESOURCE_BINDING_TIER_1;
  D3D12_TILED_RESOURCES_TIER tiled_resources_tier_ = D3D12_TILED_RESOURCES_TIER_NOT_SUPPORTED;
  uint32_t virtual_address_bits_per_resource_ = 0;
  bool has_ps_stencil_reference_ = false;
  bool has_rasterizer_ordered_views_ = false;
  bool has_unaligned_blocks_ = false;
};

}  // namespace orvane::ui::d3d12
