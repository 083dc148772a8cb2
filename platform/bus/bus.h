// The user's session bus. One thread owns the connection, since a message queue can't wait for descriptors; everybody
// else hands it work, which uses sd-bus as it is. A bus is never started from here.
#pragma once
#include <systemd/sd-bus.h>

#include <functional>
#include <string>
#include <string_view>

namespace kx::bus {

using Work = std::function<void(sd_bus*)>;

bool available();  // connects when first asked; false without a bus, and once that has gone

// All work is done in the order given. Neither work nor handlers may ever wait for a session. Without a bus nothing is
// done.
void post(Work);
bool run(const Work&);  // waits until it is done

// Hears, on the bus's thread, the unique name of every connection that ends; "" when the bus itself does.
void watch_peers(std::function<void(const std::string& gone)>);

// The bus takes only valid UTF-8 without the character 0.
std::string text_for_bus(std::u16string_view);

}  // namespace kx::bus
