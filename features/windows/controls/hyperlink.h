// What the classes statichyperlink and picturehyperlink share.
#pragma once
#include "features/windows/control.h"

namespace kx {

// Opens the control's address after the event `clicked`. While the pointer is over the control, its address stands in
// the micro-help, the line at the bottom of a frame.
class LinkRecord : public CtlData {
 public:
  explicit LinkRecord(uint16_t url_field) : url_field_(url_field) {}
  int32_t procedure(const Message&) override;
  int32_t notified(const ui::Notice&, const Message&) override;
  void ending() override { show_address(false); }

 private:
  void show_address(bool);
  const uint16_t url_field_;
  std::u16string shown_;  // the address that this control has put into the micro-help
};

// For `make` of a class's description: W is the widget.
template <class W, uint16_t url_field>
Ref<CtlData> make_link() {
  auto record = std::make_shared<LinkRecord>(url_field);
  record->widget = std::make_shared<W>();
  return record;
}

}  // namespace kx
