// For tests: a command list that only notes each call, with the bytes of all that it was given.
#pragma once

#include <d3d12.h>
#include <fmt/format.h>
#include <fmt/ranges.h>

#include <span>
#include <string>
#include <vector>

namespace orvane::graphics::d3d12 {

// Stands in for a D3D12 command list: a drawing, copy or state command becomes one string in
// calls, and nothing reaches a GPU. Commands go through Note, which has Text dump plain values,
// while Items dumps what a pointer and a count describe, both as hex of the raw bytes. Two lists
// that got the same values thus hold equal strings. Interfaces are noted by address, so a string
// tells which object was passed and not what it holds.
class RecordingList final : public ID3D12GraphicsCommandList1 {
 public:
  // One entry for a noted call, in call order: the method's name, then its arguments, with a space
  // before each. It grows until the test clears it.
  std::vector<std::string> calls;

  HRESULT QueryInterface(REFIID, void**) override { return E_NOINTERFACE; }
  // The count is fixed and Release never deletes, so the object's lifetime is up to whoever made
  // it.
  ULONG AddRef() override { return 1; }
  ULONG Release() override { return 1; }
  HRESULT SetName(LPCWSTR) override { return S_OK; }
  // Close and Reset are not noted, and Reset leaves the entries in calls alone.
  HRESULT Close() override { return S_OK; }
  HRESULT Reset(ID3D12CommandAllocator*, ID3D12PipelineState*) override { return S_OK; }

  void DrawInstanced(UINT vertex_count, UINT instance_count, UINT start_vertex,
                     UINT start_instance) override {
    Note(__func__, vertex_count, instance_count, start_vertex, start_instance);
  }
  void DrawIndexedInstanced(UINT index_count, UINT instance_count, UINT start_index,
                            INT base_vertex, UINT start_instance) override {
    Note(__func__, index_count, instance_count, start_index, base_vertex, start_instance);
  }
  void Dispatch(UINT x, UINT y, UINT z) override { Note(__func__, x, y, z); }
  void CopyBufferRegion(ID3D12Resource* destination, UINT64 destination_offset,
                        ID3D12Resource* source, UINT64 source_offset, UINT64 size) override {
    Note(__func__, destination, destination_offset, source, source_offset, size);
  }
  void CopyTextureRegion(const D3D12_TEXTURE_COPY_LOCATION* destination, UINT x, UINT y, UINT z,
                         const D3D12_TEXTURE_COPY_LOCATION* source,
                         const D3D12_BOX* source_box) override {
    // Both locations are dumped whole, whichever member of their union is in use. A null box,
    // which in D3D12 means the whole source, is noted as "null" and so differs from a box of that
    // size.
    Note(__func__, Items(destination, 1), x, y, z, Items(source, 1), Items(source_box, 1));
  }
  void CopyResource(ID3D12Resource* destination, ID3D12Resource* source) override {
    Note(__func__, destination, source);
  }
  void IASetPrimitiveTopology(D3D12_PRIMITIVE_TOPOLOGY topology) override {
    Note(__func__, topology);
  }
  void RSSetViewports(UINT count, const D3D12_VIEWPORT* viewports) override {
    Note(__func__, count, Items(viewports, count));
  }
  void RSSetScissorRects(UINT count, const D3D12_RECT* rects) override {
    Note(__func__, count, Items(rects, count));
  }
  void OMSetBlendFactor(const FLOAT factor[4]) override { Note(__func__, Items(factor, 4)); }
  void OMSetStencilRef(UINT reference) override { Note(__func__, reference); }
  void SetPipelineState(ID3D12PipelineState* state) override { Note(__func__, state); }
  void ResourceBarrier(UINT count, const D3D12_RESOURCE_BARRIER* barriers) override {
    Note(__func__, count, Items(barriers, count));
  }
  void SetDescriptorHeaps(UINT count, ID3D12DescriptorHeap* const* heaps) override {
    Note(__func__, count, Items(heaps, count));
  }
  void SetComputeRootSignature(ID3D12RootSignature* signature) override {
    Note(__func__, signature);
  }
  void SetGraphicsRootSignature(ID3D12RootSignature* signature) override {
    Note(__func__, signature);
  }
  void SetComputeRootDescriptorTable(UINT parameter, D3D12_GPU_DESCRIPTOR_HANDLE base) override {
    Note(__func__, parameter, base);
  }
  void SetGraphicsRootDescriptorTable(UINT parameter, D3D12_GPU_DESCRIPTOR_HANDLE base) override {
    Note(__func__, parameter, base);
  }
  void SetComputeRoot32BitConstants(UINT parameter, UINT count, const void* values,
                                    UINT first) override {
    // The void pointer is read as 32-bit values, so it must lead to count of them. Constants 1 and
    // 2 are noted as one run, 0100000002000000, and first comes after it as in the call.
    Note(__func__, parameter, count, Items(static_cast<const UINT*>(values), count), first);
  }
  void SetGraphicsRoot32BitConstants(UINT parameter, UINT count, const void* values,
                                     UINT first) override {
    Note(__func__, parameter, count, Items(static_cast<const UINT*>(values), count), first);
  }
  void SetComputeRootConstantBufferView(UINT parameter,
                                        D3D12_GPU_VIRTUAL_ADDRESS address) override {
    Note(__func__, parameter, address);
  }
  void SetGraphicsRootConstantBufferView(UINT parameter,
                                         D3D12_GPU_VIRTUAL_ADDRESS address) override {
    Note(__func__, parameter, address);
  }
  void SetComputeRootShaderResourceView(UINT parameter,
                                        D3D12_GPU_VIRTUAL_ADDRESS address) override {
    Note(__func__, parameter, address);
  }
  void SetGraphicsRootShaderResourceView(UINT parameter,
                                         D3D12_GPU_VIRTUAL_ADDRESS address) override {
    Note(__func__, parameter, address);
  }
  void SetComputeRootUnorderedAccessView(UINT parameter,
                                         D3D12_GPU_VIRTUAL_ADDRESS address) override {
    Note(__func__, parameter, address);
  }
  void SetGraphicsRootUnorderedAccessView(UINT parameter,
                                          D3D12_GPU_VIRTUAL_ADDRESS address) override {
    Note(__func__, parameter, address);
  }
  void IASetIndexBuffer(const D3D12_INDEX_BUFFER_VIEW* view) override {
    Note(__func__, Items(view, 1));
  }
  void IASetVertexBuffers(UINT first_slot, UINT count,
                          const D3D12_VERTEX_BUFFER_VIEW* views) override {
    Note(__func__, first_slot, count, Items(views, count));
  }
  void OMSetRenderTargets(UINT count, const D3D12_CPU_DESCRIPTOR_HANDLE* targets, BOOL is_one_range,
                          const D3D12_CPU_DESCRIPTOR_HANDLE* depth_stencil) override {
    // With one range, targets points at a single handle, the start of a run of count descriptors,
    // so reading count handles would go past it.
    Note(__func__, count, Items(targets, is_one_range ? 1 : count), is_one_range,
         Items(depth_stencil, 1));
  }
  void ClearDepthStencilView(D3D12_CPU_DESCRIPTOR_HANDLE view, D3D12_CLEAR_FLAGS flags, FLOAT depth,
                             UINT8 stencil, UINT count, const D3D12_RECT* rects) override {
    // Widths follow the types: a depth of 1.0 gives 0000803F and a stencil of 0 gives 00. Without
    // rects, the count is noted as 00000000 and the pointer as "null".
    Note(__func__, view, flags, depth, stencil, count, Items(rects, count));
  }
  void ClearRenderTargetView(D3D12_CPU_DESCRIPTOR_HANDLE view, const FLOAT color[4], UINT count,
                             const D3D12_RECT* rects) override {
    Note(__func__, view, Items(color, 4), count, Items(rects, count));
  }
  void ClearUnorderedAccessViewUint(D3D12_GPU_DESCRIPTOR_HANDLE visible_view,
                                    D3D12_CPU_DESCRIPTOR_HANDLE view, ID3D12Resource* resource,
                                    const UINT values[4], UINT count,
                                    const D3D12_RECT* rects) override {
    Note(__func__, visible_view, view, resource, Items(values, 4), count, Items(rects, count));
  }
  void BeginQuery(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, UINT index) override {
    Note(__func__, heap, type, index);
  }
  void EndQuery(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, UINT index) override {
    Note(__func__, heap, type, index);
  }
  void ResolveQueryData(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, UINT first, UINT count,
                        ID3D12Resource* destination, UINT64 offset) override {
    Note(__func__, heap, type, first, count, destination, offset);
  }
  void SetMarker(UINT metadata, const void* data, UINT size) override {
    // Takes size bytes without looking for a terminator: "AB" with size 3 gives 414200, then the
    // size, 03000000.
    Note(__func__, metadata, Items(static_cast<const char*>(data), size), size);
  }
  void BeginEvent(UINT metadata, const void* data, UINT size) override {
    Note(__func__, metadata, Items(static_cast<const char*>(data), size), size);
  }
  void EndEvent() override { Note(__func__); }
  void SetSamplePositions(UINT samples_per_pixel, UINT pixel_count,
                          D3D12_SAMPLE_POSITION* positions) override {
    // D3D12 wants a position for each sample of each pixel, at two bytes: 4 samples and 1 pixel
    // read four positions, which is 16 digits.
    Note(__func__, samples_per_pixel, pixel_count,
         Items(positions, samples_per_pixel * pixel_count));
  }

 private:
  // Joins the items without a separator. Null gives "null" whatever the count, while a valid
  // pointer with count 0 gives empty text, which leaves only the space that Note puts before it.
  template <typename T>
  static std::string Items(const T* items, size_t count) {
    if (!items) return "null";
    std::string text;
    for (T item : std::span(items, count)) {
      // Padding holds whatever was in memory and would make equal structs read differently. It is
      // cleared in the loop's copy, as the caller's items are const.
      __builtin_clear_padding(&item);
      const std::span bytes(reinterpret_cast<const uint8_t*>(&item), sizeof item);
      text += fmt::format("{:02X}", fmt::join(bytes, ""));
    }
    return text;
  }
  template <typename T>
  static std::string Text(const T& value) {
    return Items(&value, 1);
  }
  // Preferred over the template for a std::string, so hex from Items enters the note as it is and
  // is not dumped a second time.
  static std::string Text(const std::string& items) { return items; }

  template <typename... Arguments>
  void Note(const char* method, const Arguments&... arguments) {
    // The fold starts from the name, so EndEvent, without arguments, leaves just "EndEvent".
    // Dispatch(1, 2, 3) becomes "Dispatch 01000000 02000000 03000000", as the lowest byte comes
    // first in memory.
    calls.push_back((std::string(method) + ... + (" " + Text(arguments))));
  }
};

}  // namespace orvane::graphics::d3d12
