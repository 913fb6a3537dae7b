/*
 * Answers the logon, friends and invite messages with fixed replies and keeps no state between
 * them. A reply is either one word written to the guest or just a status code. Ids that the switch
 * does not know go to AnswerUnimplemented.
 */
#include "xlivebase_app.h"

#include "message.h"

namespace orvane::kernel::xam::apps {
namespace {

// The enum is unscoped so that its values can be compared with the raw message id without a cast.
enum MessageId : uint32_t {
  kGetLogonId = 0x00058004,
  kGetNatType = 0x00058006,
  kGetServiceInfo = 0x00058007,
  kEnumerateFriends = 0x00058020,
  kGetAcceptedInvite = 0x00058023,
  kUnknown58046 = 0x00058046,
};

constexpr uint32_t kLogonId = 1;
constexpr uint32_t kOpenNat = 1;
constexpr X_RESULT kNotLoggedOn = 0x80151802;

}  // namespace

X_RESULT XLiveBaseApp::DispatchMessageSync(uint32_t message_id, uint32_t buffer, uint32_t length) {
  const Message message{GuestView(memory_), message_id, buffer, length};
  const LogCategoryId krnl = log::krnl_category();
  switch (message_id) {
    case kGetLogonId:
      log::Debug(krnl, "XLiveBaseGetLogonId({:08X})", buffer);
      // For this message and the next, the buffer is itself the address that receives the answer.
      message.guest.WriteWord(buffer, kLogonId);
      return X_ERROR_SUCCESS;
    case kGetNatType:
      log::Debug(krnl, "XLiveBaseGetNatType({:08X})", buffer);
      message.guest.WriteWord(buffer, kOpenNat);
      return X_ERROR_SUCCESS;
    case kGetServiceInfo:
      log::Debug(krnl, "CXLiveLogon::GetServiceInfo({:08X}, {:08X})", buffer, length);
      // Only the status tells the game that there is no service; the buffer is left as it was.
      return kNotLoggedOn;
    case kEnumerateFriends:
      log::Debug(krnl, "CXLiveFriends::Enumerate({:08X}, {:08X}) unimplemented", buffer, length);
      // Failure keeps the game from taking the untouched buffer for a list of friends.
      return kFailure;
    case kGetAcceptedInvite:
      log::Debug(krnl,
                 "CXLiveMessaging::XMessageGameInviteGetAcceptedInfo({:08X}, {:08X}) unimplemented",
                 buffer, length);
      return kFailure;
    case kUnknown58046:
      log::Debug(krnl, "XLiveBaseUnk58046({:08X}, {:08X}) unimplemented", buffer, length);
      return X_ERROR_SUCCESS;
    default:
      return AnswerUnimplemented("XLIVEBASE", kId, message);
  }
}

}  // namespace orvane::kernel::xam::apps
