// The validation layer's interfaces. No object here has them; callers ask and go on without.
#pragma once

#include "d3d12.h"

// Gives callers the types to compile against: a filter made of an allow and a deny description
// goes by pointer to the info queue, which also takes a severity to break on.
enum D3D12_MESSAGE_SEVERITY : int {
  // Lower numbers are graver, so "error or worse" is a value <= 1.
  D3D12_MESSAGE_SEVERITY_CORRUPTION = 0,
  D3D12_MESSAGE_SEVERITY_ERROR = 1,
  D3D12_MESSAGE_SEVERITY_WARNING = 2,
  D3D12_MESSAGE_SEVERITY_INFO = 3,
  D3D12_MESSAGE_SEVERITY_MESSAGE = 4,
};

enum D3D12_MESSAGE_CATEGORY : int {
  D3D12_MESSAGE_CATEGORY_APPLICATION_DEFINED = 0,
};

enum D3D12_MESSAGE_ID : int {
  D3D12_MESSAGE_ID_UNKNOWN = 0,
};

// Each count belongs to the pointer after it. The pointers are bare, so a copy shares the arrays
// and frees nothing.
struct D3D12_INFO_QUEUE_FILTER_DESC {
  UINT NumCategories;
  D3D12_MESSAGE_CATEGORY* pCategoryList;
  UINT NumSeverities;
  D3D12_MESSAGE_SEVERITY* pSeverityList;
  UINT NumIDs;
  D3D12_MESSAGE_ID* pIDList;
};

struct D3D12_INFO_QUEUE_FILTER {
  D3D12_INFO_QUEUE_FILTER_DESC AllowList;
  D3D12_INFO_QUEUE_FILTER_DESC DenyList;
};

struct ID3D12Debug : IUnknown {
  virtual void EnableDebugLayer() = 0;
};
COMPAT_INTERFACE_ID(ID3D12Debug);

struct ID3D12InfoQueue : IUnknown {
  virtual HRESULT PushStorageFilter(D3D12_INFO_QUEUE_FILTER* filter) = 0;
  virtual HRESULT SetBreakOnSeverity(D3D12_MESSAGE_SEVERITY severity, BOOL enable) = 0;
};
COMPAT_INTERFACE_ID(ID3D12InfoQueue);
