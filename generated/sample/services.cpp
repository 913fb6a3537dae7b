/*
 * Carries out on the host what the sample game calls as imports: log lines, memory, threads,
 * events, timers, files and a picture of the frame. The _entry functions get the guest's arguments
 * and work on the one kernel state; the macros at the end export them. File functions open,
 * transfer and close within one call, whereas threads, events and timers leave the guest a handle
 * to pass to SampleClose. Where a function gives a result, 0 stands for failure.
 */
#include "services.h"

#include <compat/image.h>
#include <fmt/format.h>
#include <orvane/core/log.h>
#include <orvane/filesystem/file.h>
#include <orvane/filesystem/virtual_file_system.h>
#include <orvane/graphics/graphics_system.h>
#include <orvane/kernel/export.h>
#include <orvane/platform/filesystem.h>
#include <orvane/system/kernel_state.h>
#include <orvane/system/memory.h>
#include <orvane/system/runtime.h>
#include <orvane/system/xevent.h>
#include <orvane/system/xthread.h>
#include <orvane/system/xtimer.h>
#include <orvane/ui/presenter.h>

#include <cstring>
#include <optional>
#include <string>

// An argument of SamplePrint.
struct GuestWord {
  uint32_t value;
};
// A type of its own is needed because fmt refuses 's' for a plain integer. Other formats, such as
// {:04X}, go on to the formatter for uint32_t.
template <>
struct fmt::formatter<GuestWord> : formatter<uint32_t> {
  constexpr auto parse(format_parse_context& context) {
    // For a bare {} there may be nothing to read, hence the check before the first character is
    // looked at. After an 's', the position returned has to be that of the closing brace.
    is_text_ = context.begin() != context.end() && *context.begin() == 's';
    return is_text_ ? context.begin() + 1 : formatter<uint32_t>::parse(context);
  }
  auto format(GuestWord word, format_context& context) const {
    if (!is_text_) return formatter<uint32_t>::format(word.value, context);
    const auto& memory = *orvane::system::kernel_state()->memory();
    // The word is a guest address. It is turned into a host pointer and read up to the zero byte.
    return fmt::format_to(context.out(), "{}", memory.TranslateVirtual<const char>(word.value));
  }

 private:
  bool is_text_ = false;
};

namespace {

using namespace orvane;  // NOLINT: as the exports do, which are inside
using kernel::mapped_string;
using kernel::mapped_void;
using kernel::u32;
using system::kernel_state;

// Allocating and freeing both go through here, since memory has to return to the heap it came
// from.
memory::BaseHeap& PhysicalMemory() {
  return *kernel_state()->memory()->HeapForType(/*physical=*/true, 0x10000);
}

LogCategoryId game_category() {
  // Registered once, at the first use, even if several guest threads print at the same time.
  static const LogCategoryId category = RegisterLogCategory("game");
  return category;
}
void SamplePrint_entry(mapped_string format, u32 a, u32 b, u32 c) {
  // The line is formatted first and then passed as an argument, so braces in the guest's text are
  // not taken for places again. All three words are passed each time; fmt ignores those that the
  // format does not use.
  log::Info(game_category(), "{}",
            fmt::format(fmt::runtime(format.get()), GuestWord{a}, GuestWord{b}, GuestWord{c}));
}
void SamplePrintError_entry(mapped_string format, u32 a) {
  log::Error(game_category(), "{}", fmt::format(fmt::runtime(format.get()), GuestWord{a}));
}

u32 SampleAllocate_entry(u32 size) {
  uint32_t address = 0;
  // The result of Alloc is not looked at: the address stays 0 if nothing was allocated, and that
  // is what the guest gets.
  PhysicalMemory().Alloc(size, 0, memory::MemoryAllocation::kReserveCommit,
                         memory::MemoryProtect::kReadWrite, /*top_down=*/true, &address);
  // New pages are not empty with scribble_heap, which the menu offers.
  if (address != 0)
    std::memset(kernel_state()->memory()->TranslateVirtual<uint8_t>(address), 0, size);
  return address;
}
void SampleFree_entry(u32 address) {
  PhysicalMemory().Release(address);
}

u32 SampleCreateThread_entry(u32 start_address, u32 argument) {
  constexpr uint32_t kStackSize = 0x10000;
  const auto thread =
      system::make_object<system::XThread>(kernel_state(), kStackSize, 0, start_address, argument);
  // The local reference ends with this function. What the guest keeps is the handle, until
  // SampleClose releases it.
  return XFailed(thread->Create()) ? 0 : thread->handle();
}
u32 SampleCreateEvent_entry() {
  const auto event = system::make_object<system::XEvent>(kernel_state());
  // Not being reset by hand, the event goes back to unsignaled once it has let a waiter through.
  event->Initialize(/*manual_reset=*/false, /*initial_state=*/false);
  return event->handle();
}
u32 SampleStartTimer_entry(u32 milliseconds) {
  const auto timer = system::make_object<system::XTimer>(kernel_state());
  timer->Initialize(/*timer_type=*/0);
  // A negative time counts from now, in units of 100 ns: 5 ms become -50,000. In 32 bits the
  // product would overflow beyond about 429 seconds, hence the int64_t.
  timer->SetTimer(int64_t{-10'000} * milliseconds, 0, 0, 0, /*resume=*/false);
  return timer->handle();
}
void SampleClose_entry(u32 handle) {
  kernel_state()->object_table()->ReleaseHandle(handle);
}

// A file that cannot be opened gives 0, just as a read of nothing does, so the guest cannot tell
// them apart by the result.
u32 SampleReadFileAt_entry(mapped_string path, mapped_void buffer, u32 size, u32 offset) {
  filesystem::File* file = nullptr;
  filesystem::FileAction action;
  if (XFailed(kernel_state()->file_system()->OpenFile(
          nullptr, path.get(), filesystem::FileDisposition::kOpen, filesystem::kAccessGenericRead,
          /*is_directory=*/false, /*is_non_directory=*/true, &file, &action))) {
    return 0;
  }
  // Starts at 0 because the status of the read is not looked at; the count alone tells the guest
  // how far it got.
  size_t bytes_read = 0;
  file->ReadSync(buffer.get(), size, offset, &bytes_read);
  file->Destroy();
  return static_cast<u32>(bytes_read);
}
u32 SampleReadFile_entry(mapped_string path, mapped_void buffer, u32 size) {
  return SampleReadFileAt_entry(path, buffer, size, 0);
}

u32 SampleWriteFile_entry(mapped_string path, mapped_void bytes, u32 size) {
  filesystem::File* file = nullptr;
  filesystem::FileAction action;
  // kOverwriteIf makes the file if it is missing and empties it if it is there, so nothing of a
  // longer older content remains.
  if (XFailed(kernel_state()->file_system()->OpenFile(
          nullptr, path.get(), filesystem::FileDisposition::kOverwriteIf,
          filesystem::kAccessGenericWrite,
          /*is_directory=*/false, /*is_non_directory=*/true, &file, &action))) {
    return 0;
  }
  size_t bytes_written = 0;
  file->WriteSync(bytes.get(), size, 0, &bytes_written);
  file->Destroy();
  return static_cast<u32>(bytes_written);
}

u32 SampleHasFile_entry(mapped_string path) {
  return kernel_state()->file_system()->ResolvePath(path.get()) != nullptr;
}

std::optional<compat::Image> CaptureFrame() {
  auto* const graphics = kernel_state()->runtime()->graphics_system();
  ui::Presenter* const presenter = static_cast<graphics::GraphicsSystem*>(graphics)->presenter();
  ui::CapturedImage frame;
  // Without a presenter, or without a frame to capture, there is no picture, which
  // SampleSavePicture reports as a failure.
  if (!presenter || !presenter->CaptureGuestOutput(frame)) return std::nullopt;
  compat::Image picture{frame.width, frame.height, {}};
  for (size_t i = 0; i < frame.data.size(); i += 4) {
    // Four bytes make a pixel, and the fourth is dropped: 10 20 30 FF in hexadecimal becomes
    // 0x102030.
    picture.pixels.push_back(frame.data[i] << 16 | frame.data[i + 1] << 8 | frame.data[i + 2]);
  }
  return picture;
}

u32 SampleSavePicture_entry() {
  const auto path = filesystem::GetExecutableFolder() / "sample.png";
  const std::string name = filesystem::PathToUtf8(path);
  const std::optional<compat::Image> picture = CaptureFrame();
  if (!picture || !compat::SaveImage(*picture, path)) {
    log::Error(log::core_category(), "Cannot write {}", name);
    return 0;
  }
  // This goes to the standard output, not to the log; the sample's test looks there for the path
  // with a line break after it.
  fmt::print("The sample game has drawn a picture:\n  {}\n", name);
  return 1;
}

}  // namespace

// A name listed here needs its _entry function above and its __imp__ declaration in services.h, so
// a new service is added in all three places.
ORVANE_EXPORT_TO_IMPORTERS(SamplePrint);
ORVANE_EXPORT_TO_IMPORTERS(SamplePrintError);
ORVANE_EXPORT_TO_IMPORTERS(SampleAllocate);
ORVANE_EXPORT_TO_IMPORTERS(SampleFree);
ORVANE_EXPORT_TO_IMPORTERS(SampleCreateThread);
ORVANE_EXPORT_TO_IMPORTERS(SampleCreateEvent);
ORVANE_EXPORT_TO_IMPORTERS(SampleStartTimer);
ORVANE_EXPORT_TO_IMPORTERS(SampleClose);
ORVANE_EXPORT_TO_IMPORTERS(SampleReadFile);
ORVANE_EXPORT_TO_IMPORTERS(SampleReadFileAt);
ORVANE_EXPORT_TO_IMPORTERS(SampleWriteFile);
ORVANE_EXPORT_TO_IMPORTERS(SampleHasFile);
ORVANE_EXPORT_TO_IMPORTERS(SampleSavePicture);
