// The player: their name, what the system has to say at the start, a task, and an achievement, for
// which there is a toast the first time.
#include "call.h"

namespace sample {
namespace {

constexpr uint32_t kNotificationsAtStart = 8;

struct Variables {
  char name[16];
  be_u32 notification;
  be_u32 event;
  be_u32 size, enumerator;
  struct {
    be_u32 id, texts[3], image, points, unlocked_at[2], flags;
  } achievement;
  struct {
    be_u32 user, achievement;
  } unlock;
  struct {
    be_u32 count, unlocks;
  } message;
};

uint32_t CountNotifications(PPCContext& ctx, uint8_t* base) {
  const auto& id = VariablesOf<Variables>(base).notification;
  const uint32_t listener = Call(ctx, base, __imp__XamNotifyCreateListener, 1, 0);  // the system's
  uint32_t count = 0;
  while (Call(ctx, base, __imp__XNotifyGetNext, listener, 0, &id, 0) != 0) ++count;
  Call(ctx, base, __imp__SampleClose, listener);
  return count;
}

// Has a thread of the system run RunTask. Gives 0 when that worked.
uint32_t AwaitTask(PPCContext& ctx, uint8_t* base) {
  auto& event = VariablesOf<Variables>(base).event;
  event = Call(ctx, base, __imp__SampleCreateEvent);
  const uint32_t failure = Call(ctx, base, __imp__XamTaskSchedule, kRunTaskAddress, &event, 0, 0);
  if (failure == 0) Await(ctx, base, event);
  Call(ctx, base, __imp__SampleClose, event);
  return failure;
}

// Looks at the title's first achievement, and unlocks it. Gives 0 when that worked.
uint32_t Achieve(PPCContext& ctx, uint8_t* base) {
  auto& [name, notification, event, size, enumerator, achievement, unlock, message] =
      VariablesOf<Variables>(base);
  Call(ctx, base, __imp__XamUserCreateAchievementEnumerator, 0, 0, 0, 0, 0, 1, &size, &enumerator);
  const uint32_t failure =
      Call(ctx, base, __imp__XamEnumerate, enumerator, 0, &achievement, size, 0, 0);
  Call(ctx, base, __imp__SampleClose, enumerator);
  const uint32_t is_unlocked = achievement.flags >> 17 & 1;
  Call(ctx, base, __imp__SamplePrint, ADDRESS_OF(player.achievement), achievement.id,
       achievement.points, is_unlocked);

  unlock = {0, achievement.id};
  message = {1, ToGuest(base, &unlock)};
  return failure | Call(ctx, base, __imp__XMsgStartIORequest, kGameInterface, 0xB0008, 0, &message,
                        sizeof message);
}

}  // namespace

void ShowPlayer(PPCContext& ctx, uint8_t* base) {
  const auto& name = VariablesOf<Variables>(base).name;
  const uint32_t notifications = CountNotifications(ctx, base);
  uint32_t failures = Call(ctx, base, __imp__XamUserGetName, 0, name, sizeof name);
  failures |= AwaitTask(ctx, base);
  Call(ctx, base, __imp__SamplePrint, ADDRESS_OF(player.welcome), name, notifications);
  failures |= Achieve(ctx, base);
  ctx.r3 = failures == 0 && notifications == kNotificationsAtStart;
}

// Its message is the handle of an event.
void RunTask(PPCContext& ctx, uint8_t* base) {
  Call(ctx, base, __imp__NtSetEvent, At<be_u32>(base, ctx.r3), 0);
}

}  // namespace sample
