// When something is moved from one program of ours to another, the first program deletes its own copy once the second
// one has everything. With a receipt, the second program says so. The desktop's own ways don't suffice: they can't tell
// a program that has taken only the text from one that has taken all. And on Wayland, GTK also hears a wish to delete
// when KDE's desktop merely reads whatever is dragged across it. Without a receipt nothing is lost, only copied.
#pragma once
#include <string>
#include <string_view>

namespace kx::display {

// The first program's side: a socket that waits for a secret. The socket's name and the secret go along with what is
// dragged, as one more form of it, and whoever sends the secret back has moved it.
class Receipt {
 public:
  static constexpr const char* type = "application/x-kx-receipt";  // of that form
  Receipt();
  ~Receipt();
  Receipt(const Receipt&) = delete;
  Receipt& operator=(const Receipt&) = delete;
  const std::string& form() const { return form_; }
  bool has_come() const;
  static void give(std::string_view form);  // the second program sends the secret back

 private:
  int socket_;
  std::string secret_;
  std::string form_;  // the secret, and after it the socket's name
};

}  // namespace kx::display
