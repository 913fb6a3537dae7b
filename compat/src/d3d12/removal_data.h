// What a lost device answers to those who ask how it ended.
#pragma once

#include <compat/device.h>
#include <d3d12.h>

#include <vector>

#include "com/object.h"

namespace compat::d3d12 {

// The node points into the object itself, at completed_ and history_, so these must not change
// after the constructor, and answers are good only while the object lives.
class RemovalData final : public ComObject<ID3D12DeviceRemovedExtendedData> {
 public:
  explicit RemovalData(const DeviceRemoval& removal)
      : completed_(removal.completed_breadcrumbs), page_fault_(removal.page_fault_address) {
    for (const uint32_t operation : removal.breadcrumbs) {
      history_.push_back(static_cast<D3D12_AUTO_BREADCRUMB_OP>(operation));
    }
    // Taken once the history is complete, since push_back may move its elements.
    node_.BreadcrumbCount = static_cast<UINT32>(history_.size());
    node_.pLastBreadcrumbValue = &completed_;
    node_.pCommandHistory = history_.data();
  }

  // Without breadcrumbs the answer is a null list, and still a success.
  HRESULT GetAutoBreadcrumbsOutput(D3D12_DRED_AUTO_BREADCRUMBS_OUTPUT* output) override {
    if (!output) return E_INVALIDARG;
    *output = {history_.empty() ? nullptr : &node_};
    return S_OK;
  }

  // Gives the address alone; both lists of allocations are null.
  HRESULT GetPageFaultAllocationOutput(D3D12_DRED_PAGE_FAULT_OUTPUT* output) override {
    if (!output) return E_INVALIDARG;
    *output = {page_fault_, nullptr, nullptr};
    return S_OK;
  }

 private:
  const UINT32 completed_;
  const D3D12_GPU_VIRTUAL_ADDRESS page_fault_;
  std::vector<D3D12_AUTO_BREADCRUMB_OP> history_;
  D3D12_AUTO_BREADCRUMB_NODE node_{};
};

}  // namespace compat::d3d12
