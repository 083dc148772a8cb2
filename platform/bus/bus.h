// The user's session bus, by which programs on the desktop talk to each other. One thread owns the connection, since
// the message queues of other threads can't wait for descriptors. Those hand it work: functions that call sd-bus
// themselves. A bus is never started from here.
#pragma once
#include <systemd/sd-bus.h>

#include <functional>
#include <string>
#include <string_view>

namespace kx::bus {

using Work = std::function<void(sd_bus*)>;

bool available();  // connects when first asked; false without a bus, and once that has gone

// All work is done in the order given. Neither work nor handlers may ever wait for the thread of a session, which may
// be waiting for the bus. Without a bus nothing is done.
void post(Work);
bool run(const Work&);  // waits until it is done; false: it wasn't

// Hears, on the bus's thread, the unique name of every connection that ends; "" when the bus itself does.
void watch_peers(std::function<void(const std::string& gone)>);

// The bus takes only valid UTF-8 without the character 0: a text ends there, and gets U+FFFD for what isn't valid.
std::string text_for_bus(std::u16string_view);

}  // namespace kx::bus
