// Starting other programs.
#pragma once
#include <future>
#include <string>
#include <string_view>
#include <vector>

namespace kx {

// Blanks separate words, except between double quotes, and \" stands for a quote within a word. Nothing else has a
// meaning: no shell ever sees the command.
std::vector<std::string> words_of(std::u16string_view command);

// Starts a program with arguments: `words` begins with its name. Doesn't wait for its end, at which `succeeded` gets
// whether its exit status was 0. False when it can't start.
bool start_program(std::vector<std::string> words, std::promise<bool> succeeded = {});
// Opens a file or an address with the program that the person's desktop has for it. False without a desktop, and when
// the desktop says that nothing can open it.
bool open_on_desktop(const std::string& target);
// Whether an address begins with one of the schemes that only show something. Scripts can't open other addresses.
bool scripts_may_open(std::u16string_view address);

}  // namespace kx
