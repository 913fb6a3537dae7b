/*
 * Keeps the registered apps and passes a synchronous message to the one with the given id.
 */
#include <orvane/system/kernel_state.h>
#include <orvane/system/xam/app_manager.h>

namespace orvane::system::xam {

App::App(KernelState* kernel_state, uint32_t app_id)
    : kernel_state_(kernel_state), memory_(kernel_state->memory()), app_id_(app_id) {}

void AppManager::RegisterApp(std::unique_ptr<App> app) {
  // The raw pointer is taken before the move below empties app. A second app with a taken id is
  // kept in apps_, but messages still go to the first.
  apps_by_id_.try_emplace(app->app_id(), app.get());
  apps_.push_back(std::move(app));
}

X_RESULT AppManager::DispatchMessageSync(uint32_t app_id, uint32_t message, uint32_t buffer_ptr,
                                         uint32_t buffer_length) {
  const auto app = apps_by_id_.find(app_id);
  return app == apps_by_id_.end()
             ? kNoSuchApp
             : app->second->DispatchMessageSync(message, buffer_ptr, buffer_length);
}

}  // namespace orvane::system::xam
