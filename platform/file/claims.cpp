#include "platform/file/claims.h"

#include <fcntl.h>

#include <cerrno>

namespace kx {
namespace {

// Far after any content, each claim has some bytes. Who can read the file claims the first one, which many can lock
// for reading. Who can only write may lock no byte for reading, so he locks one of the others for himself.
constexpr off_t bytes_of_claim = 1000;

struct flock lock_on(Claim claim, short type, off_t first, off_t count) {
  struct flock lock = {};
  lock.l_type = type;
  lock.l_whence = SEEK_SET;
  lock.l_start = (off_t(1) << 62) + off_t(claim) * bytes_of_claim + first;
  lock.l_len = count;
  return lock;
}

}  // namespace

void make_claim(int fd, Claim claim) {
  struct flock lock = lock_on(claim, F_RDLCK, /*first=*/0, /*count=*/1);
  const bool is_write_only = ::fcntl(fd, F_OFD_SETLK, &lock) != 0 && errno == EBADF;
  // Any other failure is that of a file system without locks, where nobody is kept out.
  for (off_t byte = 1; is_write_only && byte < bytes_of_claim; byte++) {
    lock = lock_on(claim, F_WRLCK, byte, /*count=*/1);
    if (::fcntl(fd, F_OFD_SETLK, &lock) == 0 || (errno != EAGAIN && errno != EACCES)) return;
  }
}

// Asks whether a lock for writing would be refused; it isn't taken.
bool claimed_by_others(int fd, Claim claim) {
  struct flock lock = lock_on(claim, F_WRLCK, /*first=*/0, bytes_of_claim);
  return ::fcntl(fd, F_OFD_GETLK, &lock) == 0 && lock.l_type != F_UNLCK;
}

// Where a file system has no locks, this fails at once, and nobody waits.
WriteTurn::WriteTurn(int fd) : fd_(fd) {
  struct flock lock = lock_on(Claim::has_turn, F_WRLCK, /*first=*/0, /*count=*/1);
  while (::fcntl(fd, F_OFD_SETLKW, &lock) != 0 && errno == EINTR) {}
}

WriteTurn::~WriteTurn() {
  struct flock lock = lock_on(Claim::has_turn, F_UNLCK, /*first=*/0, /*count=*/1);
  ::fcntl(fd_, F_OFD_SETLK, &lock);
}

}  // namespace kx
