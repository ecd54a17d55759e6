#pragma once

#include <sys/syscall.h>
#include <unistd.h>

#include <gtest/gtest.h>

// Lets the thread connect as another user, which only root can.
class AsUser {
public:
   explicit AsUser(uid_t user) { SetUser(user); }
   AsUser(const AsUser&) = delete;
   ~AsUser() { SetUser(0); }

private:
   static void SetUser(uid_t user) {  // the library's function would change all threads
#ifdef SYS_setresuid32
      const long call = SYS_setresuid32;
#else
      const long call = SYS_setresuid;
#endif
      EXPECT_EQ(syscall(call, -1, user, -1), 0);
   }
};
