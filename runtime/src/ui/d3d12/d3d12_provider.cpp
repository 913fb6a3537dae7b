/*
 * Loads DXGI and Direct3D 12 at run time, picks an adapter, and creates the device and the direct
 * queue on which presenters and immediate drawers are built. Create runs Initialize, whose steps
 * depend on their order: the library functions come first, debugging is switched on before there
 * is a device, and the queue and the capabilities need the device. A required step that fails logs
 * an error and returns false, which leads Create to FatalError. Shader disassembly and debugging
 * are optional, and without them the provider still starts. The capabilities are read once and
 * kept in members.
 */
#include <d3d12sdklayers.h>
#include <dxgidebug.h>
#include <orvane/core/cvar.h>
#include <orvane/core/fatal_error.h>
#include <orvane/core/log.h>
#include <orvane/platform/string.h>
#include <orvane/ui/d3d12/d3d12_presenter.h>
#include <orvane/ui/d3d12/d3d12_provider.h>
#include <windows.h>

#include <iterator>
#include <string_view>

#include "ui/d3d12/d3d12_immediate_drawer.h"

ORVANE_CVAR(bool, d3d12_debug, false, "UI/D3D12", "Enable Direct3D 12 and DXGI debug layer")
    .lifecycle(orvane::cvar::Lifecycle::InitOnly);
ORVANE_CVAR(bool, d3d12_break_on_error, false, "UI/D3D12",
            "Break on Direct3D 12 validation errors");
ORVANE_CVAR(bool, d3d12_break_on_warning, false, "UI/D3D12",
            "Break on Direct3D 12 validation warnings");
ORVANE_CVAR(int32_t, d3d12_adapter, -1, "UI/D3D12",
            "Index of the DXGI adapter to use (-1 for any physical, -2 for WARP)")
    .lifecycle(orvane::cvar::Lifecycle::InitOnly);
ORVANE_CVAR(int32_t, d3d12_queue_priority, 1, "UI/D3D12",
            "Graphics command queue priority (0=normal, 1=high, 2=realtime)")
    .range(0, 2);

// Drivers of machines with two GPUs look for these in the program, and then take the faster one.
extern "C" {
// The drivers find these by their exact names, hence the C linkage. Nothing in the program reads
// them, so they are marked as used to keep the compiler from dropping them.
[[gnu::used]] uint32_t NvOptimusEnablement = 1;
[[gnu::used]] uint32_t AmdPowerXpressRequestHighPerformance = 1;
}

namespace orvane::ui::d3d12 {
namespace {

constexpr char16_t kD3D12Library[] = u"D3D12.dll";
// Used both for trying an adapter and for creating its device, so the choice and the creation ask
// for the same thing.
constexpr D3D_FEATURE_LEVEL kFeatureLevel = D3D_FEATURE_LEVEL_11_0;

// A function of a library that the host need not have.
template <typename Function>
Function LoadShaderTool(DynamicLibrary& library, std::string_view name, const char* symbol,
                        std::string_view language, std::string_view advice = "") {
  // The function is valid only as long as its library stays loaded, so the caller hands in a
  // library object that it keeps. A missing library or symbol gives null and a debug message, not
  // an error.
  if (!library.Load(string::ToUtf16(name))) {
    log::Debug(log::core_category(),
               "Failed to load {}, {} disassembly for debugging will be unavailable{}", name,
               language, advice);
    return nullptr;
  }
  const auto function = library.GetSymbol<Function>(symbol);
  if (!function) {
    log::Debug(log::core_category(),
               "Failed to get {} from {}, {} disassembly for debugging will be unavailable", symbol,
               name, language);
  }
  return function;
}

// With 0 or more, the index alone decides, and a software adapter can be chosen too. With -2 the
// adapter must be a software one. Any other negative value, such as -1, asks for one that is not.
bool IsWantedAdapter(uint32_t index, const DXGI_ADAPTER_DESC1& description) {
  constexpr int32_t kSoftwareAdapter = -2;
  const int32_t wanted = cvars::d3d12_adapter();
  if (wanted >= 0) return index == static_cast<uint32_t>(wanted);
  const bool is_software = description.Flags & DXGI_ADAPTER_FLAG_SOFTWARE;
  return is_software == (wanted == kSoftwareAdapter);
}

bool EnableIncreaseBasePriorityPrivilege() {
  TOKEN_PRIVILEGES privileges{.PrivilegeCount = 1,
                              .Privileges = {{.Attributes = SE_PRIVILEGE_ENABLED}}};
  HANDLE token;
  // The lookup comes first, so when either call fails there is no open token to close.
  if (!LookupPrivilegeValueW(nullptr, SE_INC_BASE_PRIORITY_NAME, &privileges.Privileges[0].Luid) ||
      !OpenProcessToken(GetCurrentProcess(), TOKEN_ADJUST_PRIVILEGES, &token)) {
    return false;
  }
  // AdjustTokenPrivileges also reports success when it could not grant the privilege, and tells so
  // through the last error. That has to be read before CloseHandle, which may change it.
  const bool is_enabled =
      AdjustTokenPrivileges(token, FALSE, &privileges, sizeof privileges, nullptr, nullptr) &&
      GetLastError() != ERROR_NOT_ALL_ASSIGNED;
  CloseHandle(token);
  return is_enabled;
}

// Realtime priority needs a privilege that the process may lack. Without it the choice drops to
// high with a warning, so the caller gets realtime only after the privilege was enabled.
D3D12_COMMAND_QUEUE_PRIORITY ChooseQueuePriority() {
  const int32_t wanted = cvars::d3d12_queue_priority();
  if (wanted <= 0) return D3D12_COMMAND_QUEUE_PRIORITY_NORMAL;
  if (wanted == 1) return D3D12_COMMAND_QUEUE_PRIORITY_HIGH;
  if (EnableIncreaseBasePriorityPrivilege()) return D3D12_COMMAND_QUEUE_PRIORITY_GLOBAL_REALTIME;
  log::Warn(log::core_category(),
            "Failed to enable SeIncreaseBasePriorityPrivilege for global realtime Direct3D 12 "
            "command queue priority, falling back to high priority, try launching Brindle as "
            "administrator");
  return D3D12_COMMAND_QUEUE_PRIORITY_HIGH;
}

// The size passed along is that of the answer's type, so the type has to belong to the feature. On
// false the answer must not be read, as a system that does not know the feature has not filled it.
template <typename Answer>
bool QueryFeature(ID3D12Device* device, D3D12_FEATURE feature, Answer& answer) {
  return SUCCEEDED(device->CheckFeatureSupport(feature, &answer, sizeof answer));
}

const char* YesOrNo(bool value) {
  return value ? "yes" : "no";
}

}  // namespace

std::unique_ptr<D3D12Provider> D3D12Provider::Create() {
  auto provider = std::make_unique<D3D12Provider>();
  if (!provider->Initialize()) {
    FatalError(
        "Unable to initialize Direct3D 12 graphics subsystem.\n\nEnsure that you have the latest "
        "drivers for your GPU and it supports Direct3D 12 with the feature level of at least "
        "11_0.");
  }
  return provider;
}

bool D3D12Provider::IsD3D12APIAvailable() {
  // The temporary library object serves this question alone. A true result says that the library
  // can be loaded, not that an adapter supports it.
  return DynamicLibrary().Load(kD3D12Library);
}

D3D12Provider::~D3D12Provider() {
  // What is alive after these is a leak.
  graphics_analysis_.Reset();
  // The queue goes before the device and the device before the factory, so that the report below
  // does not list the provider's own objects.
  direct_queue_.Reset();
  device_.Reset();
  factory_.Reset();
  ComPtr<IDXGIDebug> debug;
  // The pointer is null if loading the runtime failed before reaching it, and the destructor runs
  // after a failed Initialize too.
  if (cvars::d3d12_debug() && get_dxgi_debug_interface_ &&
      SUCCEEDED(get_dxgi_debug_interface_(0, IID_PPV_ARGS(&debug)))) {
    debug->ReportLiveObjects(DXGI_DEBUG_ALL, DXGI_DEBUG_RLO_ALL);
  }
}

bool D3D12Provider::Initialize() {
  if (!LoadRuntime()) return false;
  // Has no result to check, since a host without these tools can do without disassembly.
  LoadShaderTools();
  SetDxgiBreaks();
  // The layer has to be on before the device is created, because enabling it later would remove
  // the device. The flag is tested first, so nothing is enabled unless it was asked for.
  const bool has_debug_layer = cvars::d3d12_debug() && EnableDebugging();
  // The debug flag is passed only if the layer was really found, so a host without it still gets a
  // plain factory.
  if (FAILED(create_factory_(has_debug_layer ? DXGI_CREATE_FACTORY_DEBUG : 0,
                             IID_PPV_ARGS(&factory_)))) {
    log::Error(log::core_category(), "Failed to create a DXGI factory");
    return false;
  }
  if (!CreateDevice()) return false;
  // Done before the queue is created, so that the breaks and the filter already apply to that
  // step.
  ConfigureDeviceMessages();
  if (!CreateDirectQueue()) return false;
  QueryCapabilities();
  // The result is ignored on purpose of the optional interface: if it is not there, the pointer
  // stays null and the provider works without it.
  get_dxgi_debug_interface_(0, IID_PPV_ARGS(&graphics_analysis_));
  return true;
}

std::unique_ptr<Presenter> D3D12Provider::CreatePresenter(
    Presenter::DeviceLostCallback on_device_lost) {
  auto presenter = std::make_unique<D3D12Presenter>(std::move(on_device_lost), *this);
  // A conditional expression does not move a local by itself, so std::move is needed to hand over
  // the presenter. If its setup fails, it is destroyed here and the caller gets null.
  return presenter->InitializeSurfaceIndependent() ? std::move(presenter) : nullptr;
}

std::unique_ptr<ImmediateDrawer> D3D12Provider::CreateImmediateDrawer() {
  auto drawer = std::make_unique<D3D12ImmediateDrawer>(*this);
  return drawer->Initialize() ? std::move(drawer) : nullptr;
}

bool D3D12Provider::LoadRuntime() {
  if (!dxgi_library_.Load(u"dxgi.dll") || !d3d12_library_.Load(kD3D12Library)) {
    log::Error(log::core_category(), "Failed to load dxgi.dll or D3D12.dll");
    return false;
  }
  // The function's type is deduced from the member that receives it, so each symbol is cast to the
  // type under which it is called.
  const auto find = []<typename Function>(const DynamicLibrary& library, const char* name,
                                          Function& function) {
    function = library.GetSymbol<Function>(name);
    return function != nullptr;
  };
  // Stops at the first symbol that is missing. Those after it are not looked up, so their members
  // stay as they were.
  if (!find(dxgi_library_, "CreateDXGIFactory2", create_factory_) ||
      !find(dxgi_library_, "DXGIGetDebugInterface1", get_dxgi_debug_interface_) ||
      !find(d3d12_library_, "D3D12GetDebugInterface", get_debug_interface_) ||
      !find(d3d12_library_, "D3D12CreateDevice", create_device_) ||
      !find(d3d12_library_, "D3D12SerializeRootSignature", serialize_root_signature_)) {
    log::Error(log::core_category(), "Failed to get DXGI or Direct3D 12 functions");
    return false;
  }
  return true;
}

void D3D12Provider::LoadShaderTools() {
  disassemble_ = LoadShaderTool<pD3DDisassemble>(d3dcompiler_library_, "D3DCompiler_47.dll",
                                                 "D3DDisassemble", "DXBC");
  // This library and the next export a function of the same name, so each has to be asked for its
  // own, and the two results are kept apart.
  dxilconv_create_instance_ = LoadShaderTool<DxcCreateInstanceProc>(
      dxilconv_library_, "dxilconv.dll", "DxcCreateInstance", "converted DXIL",
      " - DXIL may be unsupported by your OS version");
  dxcompiler_create_instance_ = LoadShaderTool<DxcCreateInstanceProc>(
      dxcompiler_library_, "dxcompiler.dll", "DxcCreateInstance", "converted DXIL",
      " - if it is needed, place the DirectX Shader Compiler DLL in the program's folder");
}

void D3D12Provider::SetDxgiBreaks() const {
  if (!cvars::d3d12_break_on_error() && !cvars::d3d12_break_on_warning()) return;
  ComPtr<IDXGIInfoQueue> messages;
  // The queue comes with the debugging tools. On a host without them there is nothing to set, and
  // startup goes on.
  if (FAILED(get_dxgi_debug_interface_(0, IID_PPV_ARGS(&messages)))) return;
  if (cvars::d3d12_break_on_error()) {
    // Each severity has a switch of its own and does not include those above it, so corruption has
    // to be named beside errors. Asking for warnings alone does not break on errors.
    messages->SetBreakOnSeverity(DXGI_DEBUG_ALL, DXGI_INFO_QUEUE_MESSAGE_SEVERITY_CORRUPTION, TRUE);
    messages->SetBreakOnSeverity(DXGI_DEBUG_ALL, DXGI_INFO_QUEUE_MESSAGE_SEVERITY_ERROR, TRUE);
  }
  if (cvars::d3d12_break_on_warning()) {
    messages->SetBreakOnSeverity(DXGI_DEBUG_ALL, DXGI_INFO_QUEUE_MESSAGE_SEVERITY_WARNING, TRUE);
  }
}

bool D3D12Provider::EnableDebugging() const {
  ComPtr<ID3D12Debug> debug;
  const bool has_debug_layer = SUCCEEDED(get_debug_interface_(IID_PPV_ARGS(&debug)));
  if (has_debug_layer) {
    debug->EnableDebugLayer();
  } else {
    log::Warn(log::core_category(), "Failed to enable the Direct3D 12 debug layer");
  }
  // These reports are set up apart from the debug layer, and either may be available without the
  // other. They too have to be switched on before the device is created.
  ComPtr<ID3D12DeviceRemovedExtendedDataSettings> removal_reports;
  if (SUCCEEDED(get_debug_interface_(IID_PPV_ARGS(&removal_reports)))) {
    removal_reports->SetAutoBreadcrumbsEnablement(D3D12_DRED_ENABLEMENT_FORCED_ON);
    removal_reports->SetPageFaultEnablement(D3D12_DRED_ENABLEMENT_FORCED_ON);
    log::Info(log::core_category(), "DRED (Device Removed Extended Data) enabled");
  } else {
    log::Warn(log::core_category(),
              "Failed to enable DRED - device removal diagnostics will be limited");
  }
  // Tells about the layer alone, because the caller uses it to decide on the factory's debug flag.
  return has_debug_layer;
}

ComPtr<IDXGIAdapter1> D3D12Provider::ChooseAdapter() const {
  ComPtr<IDXGIAdapter1> adapter;
  // The enumeration fails past the last adapter, which ends the loop. The index counts unsuitable
  // adapters as well, so it matches the number given in the setting.
  for (uint32_t index = 0; SUCCEEDED(factory_->EnumAdapters1(index, &adapter)); ++index) {
    DXGI_ADAPTER_DESC1 description;
    // With null in place of a device, the call only tests whether one could be created. A wanted
    // index whose adapter fails the test gives no adapter at all, not the next best one.
    if (SUCCEEDED(adapter->GetDesc1(&description)) &&
        SUCCEEDED(create_device_(adapter.Get(), kFeatureLevel, IID_ID3D12Device, nullptr)) &&
        IsWantedAdapter(index, description)) {
      return adapter;
    }
  }
  return nullptr;
}

bool D3D12Provider::CreateDevice() {
  const ComPtr<IDXGIAdapter1> adapter = ChooseAdapter();
  if (!adapter) {
    log::Error(log::core_category(),
               "Failed to get an adapter supporting Direct3D 12 with the feature level of at least "
               "11_0");
    return false;
  }
  DXGI_ADAPTER_DESC description;
  if (FAILED(adapter->GetDesc(&description))) {
    log::Error(log::core_category(), "Failed to get the DXGI adapter description");
    return false;
  }
  adapter_vendor_id_ = description.VendorId;
  log::Info(log::gpu_category(), "DXGI adapter: {} (vendor 0x{:04X}, device 0x{:04X})",
            string::ToUtf8(description.Description), description.VendorId, description.DeviceId);
  if (FAILED(create_device_(adapter.Get(), kFeatureLevel, IID_PPV_ARGS(&device_)))) {
    log::Error(log::core_category(), "Failed to create a Direct3D 12 feature level 11_0 device");
    return false;
  }
  return true;
}

void D3D12Provider::ConfigureDeviceMessages() const {
  ComPtr<ID3D12InfoQueue> messages;
  // The device has this interface only when the debug layer is on, so without it there is nothing
  // to set up.
  if (FAILED(device_->QueryInterface(IID_PPV_ARGS(&messages)))) return;
  // Messages of this severity are denied as a whole, while the warnings below are denied one by
  // one.
  D3D12_MESSAGE_SEVERITY denied_severity = D3D12_MESSAGE_SEVERITY_INFO;
  // Warnings about things that imitating the console's GPU does on purpose.
  D3D12_MESSAGE_ID denied_ids[] = {D3D12_MESSAGE_ID{253}, D3D12_MESSAGE_ID{613},
                                   D3D12_MESSAGE_ID{679}, D3D12_MESSAGE_ID{695},
                                   D3D12_MESSAGE_ID{820}, D3D12_MESSAGE_ID{821}};
  D3D12_INFO_QUEUE_FILTER filter{.DenyList = {.NumSeverities = 1,
                                              .pSeverityList = &denied_severity,
                                              .NumIDs = std::size(denied_ids),
                                              .pIDList = denied_ids}};
  messages->PushStorageFilter(&filter);
  // The device's messages have a queue apart from that of DXGI, so the same two settings are
  // applied here again.
  if (cvars::d3d12_break_on_error()) {
    messages->SetBreakOnSeverity(D3D12_MESSAGE_SEVERITY_CORRUPTION, TRUE);
    messages->SetBreakOnSeverity(D3D12_MESSAGE_SEVERITY_ERROR, TRUE);
  }
  if (cvars::d3d12_break_on_warning()) {
    messages->SetBreakOnSeverity(D3D12_MESSAGE_SEVERITY_WARNING, TRUE);
  }
}

bool D3D12Provider::CreateDirectQueue() {
  const auto create = [this](D3D12_COMMAND_QUEUE_PRIORITY priority) {
    const D3D12_COMMAND_QUEUE_DESC description{.Type = D3D12_COMMAND_LIST_TYPE_DIRECT,
                                               .Priority = priority};
    return SUCCEEDED(device_->CreateCommandQueue(&description, IID_PPV_ARGS(&direct_queue_)));
  };
  // May already be high after a fallback from realtime. In that case a failure below is final.
  const D3D12_COMMAND_QUEUE_PRIORITY priority = ChooseQueuePriority();
  if (create(priority)) return true;
  // Enabling the privilege does not guarantee that the driver accepts the priority, so realtime
  // gets a second try with high. If high or normal fails, lowering the priority is not attempted.
  if (priority == D3D12_COMMAND_QUEUE_PRIORITY_GLOBAL_REALTIME) {
    log::Warn(log::core_category(),
              "Failed to create a Direct3D 12 direct command queue with global realtime priority, "
              "falling back to high priority, try launching Brindle as administrator");
    if (create(D3D12_COMMAND_QUEUE_PRIORITY_HIGH)) return true;
  }
  log::Error(log::core_category(), "Failed to create a Direct3D 12 direct command queue");
  return false;
}

void D3D12Provider::QueryCapabilities() {
  ID3D12Device* const device = device_.Get();
  // The array's index is the numeric value of the heap type, so its length sets how many types are
  // asked for. The step between descriptors depends on the device and cannot be a constant.
  for (size_t type = 0; type < descriptor_sizes_.size(); ++type) {
    descriptor_sizes_[type] =
        device->GetDescriptorHandleIncrementSize(static_cast<D3D12_DESCRIPTOR_HEAP_TYPE>(type));
  }
  // A system that understands this question also knows the flag.
  if (D3D12_FEATURE_DATA_D3D12_OPTIONS7 options;
      QueryFeature(device, D3D12_FEATURE_D3D12_OPTIONS7, options)) {
    // Older systems reject heap flags that they do not know, so the member keeps its initial value
    // unless the query succeeds.
    heap_flag_create_not_zeroed_ = D3D12_HEAP_FLAG_CREATE_NOT_ZEROED;
  }
  if (D3D12_FEATURE_DATA_D3D12_OPTIONS options;
      QueryFeature(device, D3D12_FEATURE_D3D12_OPTIONS, options)) {
    // If the query fails, these four members keep their initial values. Each group is asked for
    // separately, so a system that lacks a newer one still answers the others.
    has_ps_stencil_reference_ = options.PSSpecifiedStencilRefSupported;
    has_rasterizer_ordered_views_ = options.ROVsSupported;
    tiled_resources_tier_ = options.TiledResourcesTier;
    resource_binding_tier_ = options.ResourceBindingTier;
  }
  if (D3D12_FEATURE_DATA_D3D12_OPTIONS2 options;
      QueryFeature(device, D3D12_FEATURE_D3D12_OPTIONS2, options)) {
    programmable_sample_positions_tier_ = options.ProgrammableSamplePositionsTier;
  }
  if (D3D12_FEATURE_DATA_D3D12_OPTIONS8 options;
      QueryFeature(device, D3D12_FEATURE_D3D12_OPTIONS8, options)) {
    has_unaligned_blocks_ = options.UnalignedBlockTexturesSupported;
  }
  if (D3D12_FEATURE_DATA_GPU_VIRTUAL_ADDRESS_SUPPORT addresses;
      QueryFeature(device, D3D12_FEATURE_GPU_VIRTUAL_ADDRESS_SUPPORT, addresses)) {
    // The limit for a single resource, which can be lower than that of the whole process.
    virtual_address_bits_per_resource_ = addresses.MaxGPUVirtualAddressBitsPerResource;
  }
  log::Info(log::gpu_category(),
            "Direct3D 12 device and OS features:\n"
            "* Max GPU virtual address bits per resource: {}\n"
            "* Non-zeroed heap creation: {}\n"
            "* Pixel-shader-specified stencil reference: {}\n"
            "* Programmable sample positions: tier {}\n"
            "* Rasterizer-ordered views: {}\n"
            "* Resource binding: tier {}\n"
            "* Tiled resources: tier {}\n"
            "* Unaligned block-compressed textures: {}",
            virtual_address_bits_per_resource_, YesOrNo(heap_flag_create_not_zeroed_),
            YesOrNo(has_ps_stencil_reference_), int{programmable_sample_positions_tier_},
            YesOrNo(has_rasterizer_ordered_views_), int{resource_binding_tier_},
            int{tiled_resources_tier_}, YesOrNo(has_unaligned_blocks_));
}

}  // namespace orvane::ui::d3d12
