#include <compat/sound_search.h>
#include <dlfcn.h>

#include <chrono>
#include <memory>
#include <thread>
#include <utility>

namespace compat {
namespace {

// SDL loads these libraries by itself, so the program does without them where they are missing.
class Library {
 public:
  explicit Library(const char* name) : handle_(dlopen(name, RTLD_LAZY)) {}

  explicit operator bool() const { return handle_ != nullptr; }
  template <typename Function>
  Function* Find(const char* name) const {
    return reinterpret_cast<Function*>(dlsym(handle_, name));
  }

 private:
  void* const handle_;  // stays, or SDL would load the library anew each time
};

void PrintNothing(const char* /*file*/, int /*line*/, const char* /*function*/, int /*error*/,
                  const char* /*format*/, ...) {}

// PulseAudio's own.
struct Loop;
struct Context;
struct Operation;

void OnDevice(Context*, const void* device, int /*is_last*/, void* has_device) {
  if (device) *static_cast<bool*>(has_device) = true;
}

}  // namespace

void SilenceSoundCards() {
  static const Library alsa("libasound.so.2");
  if (alsa) alsa.Find<int(decltype(&PrintNothing))>("snd_lib_error_set_handler")(&PrintNothing);
}

bool HasPulseDevice() {
  constexpr int kStartNoServer = 1, kReady = 4;  // all states above have failed
  static const Library pulse("libpulse.so.0");
  if (!pulse) return false;
  const auto iterate = pulse.Find<int(Loop*, int is_blocking, int*)>("pa_mainloop_iterate");
  const auto get_state = pulse.Find<int(Context*)>("pa_context_get_state");
  const auto get_device = pulse.Find<Operation*(Context*, const char*, decltype(&OnDevice), void*)>(
      "pa_context_get_sink_info_by_name");

  // Null where no more files may be opened, or no memory is left. Given that, the library would end
  // the program.
  const std::unique_ptr<Loop, void (*)(Loop*)> loop(pulse.Find<Loop*()>("pa_mainloop_new")(),
                                                    pulse.Find<void(Loop*)>("pa_mainloop_free"));
  if (!loop) return false;
  const std::unique_ptr<Context, void (*)(Context*)> context(
      pulse.Find<Context*(void*, const char*)>("pa_context_new")(
          pulse.Find<void*(Loop*)>("pa_mainloop_get_api")(loop.get()), "Sound search"),
      pulse.Find<void(Context*)>("pa_context_unref"));
  if (!context) return false;
  pulse.Find<int(Context*, const char*, int, void*)>("pa_context_connect")(context.get(), nullptr,
                                                                           kStartNoServer, nullptr);
  bool has_asked = false, has_device = false;
  for (int i = 0; i < 100 && !has_device && get_state(context.get()) <= kReady; ++i) {
    if (get_state(context.get()) == kReady && !std::exchange(has_asked, true)) {
      pulse.Find<void(Operation*)>("pa_operation_unref")(
          get_device(context.get(), "@DEFAULT_SINK@", &OnDevice, &has_device));
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
    while (iterate(loop.get(), false, nullptr) > 0) {
    }
  }
  pulse.Find<void(Context*)>("pa_context_disconnect")(context.get());
  return has_device;
}

}  // namespace compat
