// The guest's whole memory: its 4 GiB of addresses and 512 MiB of physical memory over one host
// mapping, seen through nine views. The runtime owns it, creates it first and destroys it last.
#pragma once

#include <orvane/ppc/guest_memory.h>
#include <orvane/system/heap.h>
#include <orvane/system/mmio_handler.h>
#include <orvane/system/physical_heap.h>

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

namespace orvane::memory {

// Where SystemAlloc takes its memory from.
enum class SystemHeap : uint32_t { kVirtual = 1, kPhysical = 2 };

class Memory {
 public:
  static constexpr uint32_t kPhysicalSize = 0x20000000;
  static constexpr uint32_t kHeapsEnd = 0xFFD00000;  // nothing lives from here up
  // From an address of an image to the same byte in the other image heap.
  static constexpr uint32_t kBetweenImageHeaps = 0x10000000;

  Memory();
  ~Memory();
  Memory(const Memory&) = delete;
  Memory& operator=(const Memory&) = delete;

  bool Initialize();

  uint8_t* virtual_membase() const { return virtual_membase_; }
  uint8_t* physical_membase() const { return physical_membase_; }

  // The heap that owns the address, or null. Never the physical heap.
  BaseHeap* HeapForAddress(uint32_t address);
  const BaseHeap* HeapForAddress(uint32_t address) const;
  BaseHeap* HeapForType(bool physical, uint32_t page_size);
  VirtualHeap* physical_heap() { return &physical_heap_; }

  uint8_t* TranslateVirtual(uint32_t address) const {
    const bool is_shifted = address >= ppc::kShiftedHeapStart && address < kHeapsEnd;
    return virtual_membase_ + address + (is_shifted ? ppc::kShiftedHeapOffset : 0);
  }
  template <typename T>
  T* TranslateVirtual(uint32_t address) const {
    return reinterpret_cast<T*>(TranslateVirtual(address));
  }
  uint8_t* TranslatePhysical(PhysicalAddress address) const {
    return physical_membase_ + (ValueOf(address) & (kPhysicalSize - 1));
  }
  uint32_t HostToGuest(const void* host) const;
  // 0xFFFFFFFF when the address is not in a window onto physical memory.
  PhysicalAddress PhysicalAddressOf(uint32_t address) const;

  // Whether length bytes from address on lie in heaps, in one piece, without wrapping. Says nothing
  // about their protection.
  bool IsGuestRange(uint32_t address, uint64_t length) const;
  // Whether the guest itself could read them all.
  bool IsReadable(uint32_t address, uint64_t length);

  void ZeroGuest(uint32_t address, uint32_t size);
  void FillGuest(uint32_t address, uint32_t size, uint8_t value);
  void CopyGuest(uint32_t destination, uint32_t source, uint32_t size);
  // Words compare as they are stored. Only the first one must lie before the end. 0 when not found.
  uint32_t SearchWords(uint32_t start, uint32_t end, std::span<const uint32_t> values);

  // Zeroed memory for the system's own records in guest memory; 0 on failure.
  uint32_t SystemAlloc(uint32_t size, uint32_t alignment, SystemHeap heap = SystemHeap::kVirtual);
  void SystemFree(uint32_t address);

  struct HeapStatistics {
    uint32_t unreserved_pages = 0;
    uint32_t reserved_pages = 0;
    uint32_t used_pages = 0;  // in units of 4 KiB
    uint32_t reserved_bytes = 0;
  };
  static HeapStatistics SumHeapStatistics(std::span<BaseHeap* const> heaps);

  void DumpMap();
  static void DumpGlobalMap();
  bool Save(stream::ByteStream* stream);
  bool Restore(stream::ByteStream* stream);
  void Reset();

  // Write watches on physical memory, in all three windows.
  void WatchPhysicalRange(PhysicalAddress address, uint32_t length, bool watch, bool no_access);
  void* AddPhysicalWatchCallback(PhysicalWatchCallback callback, void* context);
  void RemovePhysicalWatchCallback(void* handle);
  // The caller holds the global critical region.
  bool TriggerPhysicalWatchCallbacks(uint32_t address, uint32_t length, bool is_write,
                                     bool unwatch_exact_range, bool unprotect);
  // The host protects pages in a limited number of runs, of which watches may take most. This gives
  // them all back and tells the watchers that everything was written. False when there were none.
  bool EndAllWatches();

  // Register windows of devices: every access to the range goes to the callbacks.
  bool AddVirtualMappedRange(uint32_t virtual_address, uint32_t mask, uint32_t size, void* context,
                             runtime::MMIOReadCallback read_callback,
                             runtime::MMIOWriteCallback write_callback);
  runtime::MMIORange* FindMmioRange(uint32_t address);

  // Zeroed pages at that place of the image heaps. Both show the same memory, so neither may hold
  // any of it yet.
  bool AllocateImagePages(uint32_t address, uint64_t size);
  // The guest finds a block at the start of these heaps that gives way to images. It comes back
  // when nothing lies there any more. For one thread at a time.
  static constexpr uint32_t kImageStartBlockSize = 0x40000;
  bool AllocateImageStartBlock();
  void ReleaseImageStartBlock();

  // Tables of host functions after the images, one slot of 8 bytes for each 4 bytes of code.
  bool InitializeFunctionTable(uint32_t code_base, uint32_t code_size, uint32_t image_base,
                               uint32_t image_size);
  bool DestroyFunctionTable(uint32_t code_base);
  bool SetFunctionTableEntry(uint32_t guest_address, void* host_function);
  bool HasFunctionTables();
  // Whether any byte of the range lies in a function table, seen through either image heap.
  bool TouchesFunctionTable(uint32_t address, uint64_t length);

 private:
  friend class PhysicalHeap;

  struct FunctionTableRecord {
    uint32_t table_address;
    uint32_t code_base;
    uint32_t code_size;
    uint32_t thunk_reserve;

    uint64_t code_end() const { return uint64_t{code_base} + code_size + thunk_reserve; }
    uint32_t table_size() const { return (code_size + thunk_reserve) * 2; }
  };
  struct WatchCallback {
    PhysicalWatchCallback callback;
    void* context;
  };
  // Physical addresses, the last one included.
  struct AddressSpan {
    uint32_t first;
    uint32_t last;
  };

  bool MapViews(uint8_t* base);
  void UnmapViews();
  void InitializeHeaps();
  bool AllocateStartBlocks();
  bool InstallFaultHandler();

  bool AccessViolationCallback(uint8_t* host_address, bool is_write);
  // What all of the watchers let go when the range is not exact.
  AddressSpan NotifyWatchers(PhysicalAddress start, uint32_t length, bool exact_range);

  uint8_t* virtual_membase_ = nullptr;
  uint8_t* physical_membase_ = nullptr;
  std::vector<FunctionTableRecord> function_tables_;
  std::mutex function_table_mutex_;  // guards the records only; translated code reads without it
  void* mapping_;
  std::array<uint8_t*, 9> views_{};
  std::unique_ptr<runtime::MMIOHandler> mmio_handler_;

  VirtualHeap heap_00000000_;
  VirtualHeap heap_40000000_;
  VirtualHeap heap_80000000_;
  VirtualHeap heap_90000000_;
  VirtualHeap physical_heap_;
  PhysicalHeap heap_A0000000_;
  PhysicalHeap heap_C0000000_;
  PhysicalHeap heap_E0000000_;
  bool has_image_start_block_ = false;

  std::vector<std::unique_ptr<WatchCallback>> watch_callbacks_;  // guarded by the region
};

}  // namespace orvane::memory
