/*
 * Resolves names to IPv4 addresses with the host's resolver and converts addresses from and to
 * text. A lookup puts its question into shared state, starts a detached thread that asks the
 * resolver, and waits in the dispatcher for the event that the thread sets. Addresses stay in
 * network order throughout, and resolver errors turn into WSA codes.
 */
#include "host_names.h"

#include <arpa/inet.h>
#include <netdb.h>
#include <strings.h>
#include <sys/socket.h>
#include <winerror.h>

#include <memory>
#include <thread>

#include "kernel/sync/event.h"

namespace compat {
namespace {

int ErrorOf(int result) {
  switch (result) {
    case 0:
      return 0;
    case EAI_AGAIN:
      return WSATRY_AGAIN;
    case EAI_MEMORY:
      return WSA_NOT_ENOUGH_MEMORY;
    case EAI_FAIL:
    case EAI_SYSTEM:
      return WSANO_RECOVERY;
    default:
      return WSAHOST_NOT_FOUND;
  }
}

int Ask(const char* name, std::vector<uint32_t>* addresses) {
  // Without a socket type the resolver would list each address once for every type.
  const ::addrinfo hints = {.ai_family = AF_INET, .ai_socktype = SOCK_STREAM};
  ::addrinfo* results = nullptr;
  const int error = ErrorOf(::getaddrinfo(name, nullptr, &hints, &results));
  if (error) return error;
  for (const ::addrinfo* result = results; result; result = result->ai_next) {
    addresses->push_back(reinterpret_cast<const sockaddr_in*>(result->ai_addr)->sin_addr.s_addr);
  }
  ::freeaddrinfo(results);
  return 0;
}

// Both threads own it, so a late answer still has a place when the asker no longer waits.
struct Question {
  std::string name;
  int error = 0;
  std::vector<uint32_t> addresses;
  Event is_answered{/*manual_reset=*/true, /*is_set=*/false};
};

}  // namespace

// The host cannot be interrupted, so a thread of its own asks it.
int LookUp(const std::string& name, std::vector<uint32_t>* addresses) {
  if (strcasecmp(name.c_str(), "localhost") == 0) {  // known also where no hosts file names it
    addresses->push_back(htonl(INADDR_LOOPBACK));
    return 0;
  }
  const auto question = std::make_shared<Question>();
  question->name = name;
  std::thread([question] {
    question->error = Ask(question->name.c_str(), &question->addresses);
    // Set last, since the asker reads the error and addresses as soon as it wakes.
    question->is_answered.Set();
  }).detach();
  Waitable* const answer[] = {&question->is_answered};
  Wait(answer, {});
  *addresses = question->addresses;
  return question->error;
}

uint32_t ParseLooseAddress(const char* text) {
  return ::inet_addr(text);
}
bool ParseAddress(const char* text, void* address) {
  return ::inet_pton(AF_INET, text, address) == 1;
}
const char* FormatAddress(const void* address, char* text, size_t size) {
  return ::inet_ntop(AF_INET, address, text, static_cast<socklen_t>(size));
}

}  // namespace compat
