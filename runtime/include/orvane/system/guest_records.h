// The kernel's own records in guest memory. Games read and change them, so every offset is a
// contract; what has no name here is never looked at by the runtime.
#pragma once

#include <orvane/core/endian.h>

#include <cstddef>
#include <cstdint>

namespace orvane::system {

// The head of a list points to its first and last entries, and to itself when it is empty.
struct X_LIST_ENTRY {
  be_u32 flink;
  be_u32 blink;
};
static_assert(sizeof(X_LIST_ENTRY) == 8);

// 0 when free, else the owner's X_KPCR.
struct X_KSPINLOCK {
  be_u32 owner;
};
static_assert(sizeof(X_KSPINLOCK) == 4);

struct X_ANSI_STRING {
  be_u16 length;
  be_u16 maximum_length;
  be_u32 characters;  // not NUL-terminated
};
static_assert(sizeof(X_ANSI_STRING) == 8);

struct X_OBJECT_ATTRIBUTES {
  be_u32 root_directory;
  be_u32 name;  // an X_ANSI_STRING
  be_u32 attributes;
};
static_assert(sizeof(X_OBJECT_ATTRIBUTES) == 12);

// The kind of an object, for guest code.
struct X_OBJECT_TYPE {
  be_u32 unknown_00[6];
  char pool_tag[4];
};
static_assert(sizeof(X_OBJECT_TYPE) == 28);

// In front of every object that the runtime makes in guest memory.
struct X_OBJECT_HEADER {
  uint8_t unknown_00[16];
  be_u32 object_type;  // an X_OBJECT_TYPE
  be_u32 unknown_14;
};
static_assert(sizeof(X_OBJECT_HEADER) == 24);

// The first bytes of every guest object that can be waited on. Guest code may initialise one in its
// own memory; the runtime binds it to a host object when it first meets it.
struct X_DISPATCHER_HEADER {
  static constexpr uint8_t kNotificationEvent = 0;
  static constexpr uint8_t kSynchronizationEvent = 1;
  static constexpr uint8_t kMutant = 2;
  static constexpr uint8_t kSemaphore = 5;
  static constexpr uint8_t kThread = 6;

  uint8_t type;
  uint8_t absolute;
  uint8_t size;
  uint8_t inserted;
  be_i32 signal_state;
  be_u32 wait_list_flink;  // kBoundSignature once a host object is bound
  be_u32 wait_list_blink;  // that object's handle
};
static_assert(sizeof(X_DISPATCHER_HEADER) == 16);
inline constexpr uint32_t kBoundSignature = 0x4F525600;  // "ORV\0"

struct X_KEVENT {
  X_DISPATCHER_HEADER header;
};
static_assert(sizeof(X_KEVENT) == 16);

struct X_KSEMAPHORE {
  X_DISPATCHER_HEADER header;  // the signal state is the count
  be_i32 limit;
};
static_assert(sizeof(X_KSEMAPHORE) == 20);

// A routine that is to run on a certain thread.
struct X_KAPC {
  static constexpr uint8_t kType = 0x12;
  static constexpr uint8_t kKernelMode = 0;
  static constexpr uint8_t kUserMode = 1;
  // Routines that mean something to the runtime only.
  static constexpr uint32_t kOwnedByRuntime = 0xF00DFF00;  // as kernel routine
  static constexpr uint32_t kNoRundown = 0xF00DFF01;

  uint8_t type;
  uint8_t unknown_01;
  uint8_t processor_mode;
  uint8_t inserted;
  be_u32 thread;  // an X_KTHREAD
  X_LIST_ENTRY list_entry;
  be_u32 kernel_routine;
  be_u32 rundown_routine;
  be_u32 normal_routine;
  be_u32 normal_context;
  be_u32 system_arguments[2];
};
static_assert(sizeof(X_KAPC) == 40 && offsetof(X_KAPC, list_entry) == 0x08);

// A routine that is to run as soon as a processor may be interrupted.
struct X_KDPC {
  be_u16 type;
  uint8_t processors[2];
  X_LIST_ENTRY list_entry;
  be_u32 routine;
  be_u32 context;
  be_u32 system_arguments[2];
};
static_assert(sizeof(X_KDPC) == 28 && offsetof(X_KDPC, list_entry) == 0x04);

struct X_KPROCESS {
  enum Type : uint8_t { kIdle = 0, kTitle = 1, kSystem = 2 };
  static constexpr uint32_t kTlsSlots = 256;

  X_KSPINLOCK thread_list_lock;
  X_LIST_ENTRY threads;
  be_i32 quantum;
  be_u32 unknown_10;
  be_u32 thread_count;
  uint8_t priorities[3];
  uint8_t unknown_1B;
  be_u32 default_stack_size;
  be_u32 tls_raw_data;
  be_u32 tls_data_size;
  be_u32 tls_raw_data_size;
  be_u16 tls_slot_area_size;  // in bytes
  uint8_t unknown_2E;
  uint8_t process_type;
  be_u32 free_tls_slots[kTlsSlots / 32];  // the first slot is the highest bit of the first word
  be_u32 unknown_50;
  X_LIST_ENTRY unknown_54;
  be_u32 unknown_5C;
};
static_assert(sizeof(X_KPROCESS) == 0x60 && offsetof(X_KPROCESS, thread_count) == 0x14 &&
              offsetof(X_KPROCESS, default_stack_size) == 0x1C &&
              offsetof(X_KPROCESS, process_type) == 0x2F &&
              offsetof(X_KPROCESS, free_tls_slots) == 0x30 &&
              offsetof(X_KPROCESS, unknown_54) == 0x54);

struct X_KTHREAD {
  X_DISPATCHER_HEADER header;
  X_LIST_ENTRY unknown_10;
  uint8_t unknown_18[0x28];
  X_LIST_ENTRY timer_wait;  // the wait block of the thread's own timer
  be_u32 timer_wait_thread;
  be_u32 timer_wait_object;
  be_u32 unknown_50;
  uint8_t unknown_54[4];
  uint8_t unknown_58[4];
  be_u32 stack_base;  // one past the last byte
  be_u32 stack_limit;
  be_u32 kernel_stack;
  be_u32 tls_slots;
  uint8_t unknown_6C[4];
  uint8_t priority;
  uint8_t unknown_71;
  uint8_t process_types[2];
  X_LIST_ENTRY apc_lists[2];  // by processor mode
  be_u32 process;             // an X_KPROCESS
  uint8_t unknown_88[3];
  uint8_t accepts_apcs;
  X_KSPINLOCK apc_lock;
  uint8_t unknown_90[0xC];
  uint8_t unknown_9C[4];
  uint8_t unknown_A0[0x10];
  be_i32 apc_disable_count;  // APCs are delivered at 0
  uint8_t unknown_B4[8];
  uint8_t suspend_count;
  uint8_t unknown_BD;
  uint8_t is_exiting;
  uint8_t current_cpu;
  X_LIST_ENTRY unknown_C0;
  uint8_t unknown_C8[8];
  be_u32 stack_allocation_base;
  uint8_t unknown_D4[0x3C];
  X_LIST_ENTRY process_entry;  // in the process's list of threads
  uint8_t unknown_118[0x18];
  be_u64 creation_time;
  uint8_t unknown_138[8];
  be_u32 exit_code;
  X_LIST_ENTRY unknown_144;
  be_u32 thread_id;
  be_u32 start_address;
  X_LIST_ENTRY unknown_154;
  be_u32 unknown_15C;
  be_u32 last_error;
  uint8_t unknown_164[8];
  be_u32 creation_flags;
  uint8_t unknown_170[0xC];
  be_u32 unknown_17C;
  uint8_t unknown_180[0x930];
};
static_assert(
    sizeof(X_KTHREAD) == 0xAB0 && offsetof(X_KTHREAD, timer_wait) == 0x40 &&
    offsetof(X_KTHREAD, unknown_54) == 0x54 && offsetof(X_KTHREAD, stack_base) == 0x5C &&
    offsetof(X_KTHREAD, tls_slots) == 0x68 && offsetof(X_KTHREAD, priority) == 0x70 &&
    offsetof(X_KTHREAD, apc_lists) == 0x74 && offsetof(X_KTHREAD, process) == 0x84 &&
    offsetof(X_KTHREAD, accepts_apcs) == 0x8B && offsetof(X_KTHREAD, apc_lock) == 0x8C &&
    offsetof(X_KTHREAD, unknown_9C) == 0x9C && offsetof(X_KTHREAD, apc_disable_count) == 0xB0 &&
    offsetof(X_KTHREAD, suspend_count) == 0xBC && offsetof(X_KTHREAD, is_exiting) == 0xBE &&
    offsetof(X_KTHREAD, unknown_C0) == 0xC0 && offsetof(X_KTHREAD, stack_allocation_base) == 0xD0 &&
    offsetof(X_KTHREAD, process_entry) == 0x110 && offsetof(X_KTHREAD, creation_time) == 0x130 &&
    offsetof(X_KTHREAD, exit_code) == 0x140 && offsetof(X_KTHREAD, thread_id) == 0x14C &&
    offsetof(X_KTHREAD, last_error) == 0x160 && offsetof(X_KTHREAD, creation_flags) == 0x16C &&
    offsetof(X_KTHREAD, unknown_17C) == 0x17C);

// The state of the processor that a thread believes to run on: one for each thread, in its r13.
struct X_KPCR {
  be_u32 tls_data;
  uint8_t unknown_04[0x14];
  uint8_t current_irql;
  uint8_t unknown_19[0x17];
  be_u64 own_address;
  uint64_t host_context;  // the thread's PPCContext, in the host's byte order
  uint8_t unknown_40[0x30];
  be_u32 stack_base;
  be_u32 stack_limit;
  uint8_t unknown_78[0x88];
  be_u32 current_thread;  // an X_KTHREAD
  uint8_t unknown_104[8];
  uint8_t current_cpu;
  uint8_t unknown_10D[0x43];
  be_u32 is_at_dispatch_level;
  uint8_t unknown_154[0x154];
  be_u32 unknown_2A8;
  uint8_t unknown_2AC[0x2C];
};
static_assert(sizeof(X_KPCR) == 0x2D8 && offsetof(X_KPCR, current_irql) == 0x18 &&
              offsetof(X_KPCR, own_address) == 0x30 && offsetof(X_KPCR, host_context) == 0x38 &&
              offsetof(X_KPCR, stack_base) == 0x70 && offsetof(X_KPCR, current_thread) == 0x100 &&
              offsetof(X_KPCR, current_cpu) == 0x10C &&
              offsetof(X_KPCR, is_at_dispatch_level) == 0x150 &&
              offsetof(X_KPCR, unknown_2A8) == 0x2A8);

// What the kernel keeps for guest code to read. Games reach parts of it through exported variables.
struct KernelGuestGlobals {
  X_OBJECT_TYPE thread_type;
  X_OBJECT_TYPE event_type;
  X_OBJECT_TYPE mutant_type;
  X_OBJECT_TYPE semaphore_type;
  X_OBJECT_TYPE timer_type;
  X_OBJECT_TYPE io_completion_type;
  X_OBJECT_TYPE io_device_type;
  X_OBJECT_TYPE io_file_type;
  X_OBJECT_TYPE directory_type;
  X_OBJECT_TYPE symbolic_link_type;
  X_DISPATCHER_HEADER unknown_118;
  X_KPROCESS idle_process;
  X_KPROCESS title_process;
  X_KPROCESS system_process;
  uint8_t unknown_248[8];
  X_KSPINLOCK tls_lock;
  X_KEVENT usbd_boot_enumeration_done;
};
static_assert(sizeof(KernelGuestGlobals) == 0x264 &&
              offsetof(KernelGuestGlobals, unknown_118) == 0x118 &&
              offsetof(KernelGuestGlobals, title_process) == 0x188 &&
              offsetof(KernelGuestGlobals, system_process) == 0x1E8 &&
              offsetof(KernelGuestGlobals, tls_lock) == 0x250 &&
              offsetof(KernelGuestGlobals, usbd_boot_enumeration_done) == 0x254);

// An asynchronous call to the system library.
struct XOVERLAPPED {
  be_u32 result;  // written last: games poll it
  be_u32 length;
  be_u32 context;  // the handle of the thread that called
  be_u32 event;    // a handle, or 0
  be_u32 completion_routine;
  be_u32 completion_context;
  be_u32 extended_error;
};
static_assert(sizeof(XOVERLAPPED) == 28);

// What a game gets as the handle of a module.
struct X_LDR_DATA_TABLE_ENTRY {
  uint8_t unknown_00[0x18];
  be_u32 unknown_18;
  be_u32 image_base;
  uint8_t unknown_20[0x18];
  be_u32 image_size;
  be_u32 entry_point;
  uint8_t unknown_40[8];
  be_u32 handle;  // of the module's object
  uint8_t unknown_4C[0xC];
  be_u32 xex_header;
  uint8_t unknown_5C[8];
};
static_assert(sizeof(X_LDR_DATA_TABLE_ENTRY) == 100 &&
              offsetof(X_LDR_DATA_TABLE_ENTRY, image_base) == 0x1C &&
              offsetof(X_LDR_DATA_TABLE_ENTRY, image_size) == 0x38 &&
              offsetof(X_LDR_DATA_TABLE_ENTRY, handle) == 0x48 &&
              offsetof(X_LDR_DATA_TABLE_ENTRY, xex_header) == 0x58);

}  // namespace orvane::system
