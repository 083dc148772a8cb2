// The user's session bus, by which programs on the desktop talk to each other. One thread owns the connection, since
// the message queues of other threads can't wait for descriptors. The other threads post work to it, which are
// functions that call sd-bus. If no bus runs, none is started.
#pragma once
#include <systemd/sd-bus.h>

#include <functional>
#include <string>
#include <string_view>

namespace kx::bus {

using Work = std::function<void(sd_bus*)>;

bool available();  // connects at the first call; false without a bus, and after the bus has gone

// Work is done in the order in which it was posted. Neither work nor handlers may ever wait for the thread of a
// session, since that thread may be waiting for the bus. Without a bus the work is dropped.
void post(Work);
bool run(const Work&);  // waits until the work is done; false: it was dropped

// Adds a function that is called on the bus's thread whenever a connection ends, with the connection's unique name.
// When the bus itself ends, the name is "".
void watch_peers(std::function<void(const std::string& gone)>);

// The bus only takes valid UTF-8 without the character 0. So the text is cut at the first 0, and U+FFFD replaces
// whatever isn't valid.
std::string text_for_bus(std::u16string_view);

}  // namespace kx::bus
