#include "platform/file/claims.h"

#include <fcntl.h>

namespace kx {
namespace {

// There are four bytes far behind any content, one for each claim. A claim is a lock for reading on its byte.
struct flock lock_on(Claim claim, short type) {
  struct flock lock = {};
  lock.l_type = type;
  lock.l_whence = SEEK_SET;
  lock.l_start = (off_t(1) << 62) + off_t(claim);
  lock.l_len = 1;
  return lock;
}

}  // namespace

void make_claim(int fd, Claim claim) {
  struct flock lock = lock_on(claim, F_RDLCK);
  ::fcntl(fd, F_OFD_SETLK, &lock);  // fails on a file system without locks, where nobody is kept out
}

// Asks whether a lock for writing would be refused; it isn't taken.
bool claimed_by_others(int fd, Claim claim) {
  struct flock lock = lock_on(claim, F_WRLCK);
  return ::fcntl(fd, F_OFD_GETLK, &lock) == 0 && lock.l_type != F_UNLCK;
}

}  // namespace kx
