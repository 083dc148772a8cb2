// With a receipt, another program of ours says that it has moved what was dragged there. The desktops' own ways don't
// do: they can't tell who has taken only the text from who has taken all, and on Wayland GTK takes a desktop that reads
// whatever is dragged across it for one that wants it deleted. Without a receipt nothing is lost, only copied.
#pragma once
#include <string>
#include <string_view>

namespace kx::display {

// A socket that waits for a secret. Both go along with what is dragged, as one more form of it.
class Receipt {
 public:
  static constexpr const char* type = "application/x-kx-receipt";  // of its form, which goes with the others
  Receipt();
  ~Receipt();
  Receipt(const Receipt&) = delete;
  Receipt& operator=(const Receipt&) = delete;
  const std::string& form() const { return form_; }
  bool has_come() const;
  static void give(std::string_view form);  // by the other program

 private:
  int socket_;
  std::string secret_;
  std::string form_;
};

}  // namespace kx::display
