// The messages of the game interface, each group in the file that is named above it. They run on
// the guest thread that sent them.
#pragma once

#include "kernel/xam/apps/message.h"
#include "xgi_state.h"

namespace orvane::kernel::xam::apps {

using XgiHandler = X_RESULT(XgiState& xgi, const Message& message);

// user_messages.cpp
XgiHandler XGIUserSetContextEx, XGIUserGetContext, XGIUserSetPropertyEx, XGIUserWriteAchievements;
XgiHandler XUserGetANID, XInvalidateGamerTileCache, ProbeCapabilities;

// session_messages.cpp
XgiHandler XGISessionCreate, XGISessionDelete, XSessionJoin, XSessionLeave;
XgiHandler XSessionStart, XSessionEnd, XSessionModify;
X_RESULT RejectUnknown(std::string_view message_name, uint32_t session_handle);

// host_messages.cpp
XgiHandler XSessionGetDetails, XSessionArbitrationRegister, XSessionMigrateHost;

// search_messages.cpp
XgiHandler XSessionSearch, XSessionSearchEx, XSessionSearchWeighted;
XgiHandler XSessionSearchByID, XSessionSearchByIds, XSessionGetInvitationData;

// stats_messages.cpp
XgiHandler XSessionWriteStats, XSessionFlushStats, XSessionModifySkill;
XgiHandler XUserReadStats, XUserResetStatsView;

}  // namespace orvane::kernel::xam::apps
