// What those who have a file open do with it and forbid to others, whichever way they have opened it. Whoever writes a
// file, or puts another one in its place, asks here first.
#pragma once

namespace kx {

enum class Claim { reads, writes, keeps_readers_out, keeps_writers_out, has_turn };

// Many can make the same claim. It ends with the open file, also if the program is killed.
void make_claim(int fd, Claim);
bool claimed_by_others(int fd, Claim);

// One at a time has the turn, of those who ask for it. Others wait until it ends with this object.
class WriteTurn {
 public:
  explicit WriteTurn(int fd);
  ~WriteTurn();
  WriteTurn(const WriteTurn&) = delete;

 private:
  const int fd_;
};

}  // namespace kx
