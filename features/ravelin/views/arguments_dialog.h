// The dialog in which a person types the retrieval arguments of a statement. Other features load its library when they
// need it, and find the function by the names below.
#pragma once
#include <functional>
#include <string>
#include <vector>

namespace kx {

struct ObThis;

struct AskedArgument {
  std::u16string name;
  std::u16string type;  // in words, for the person
  bool is_number = false;
  std::u16string text;                               // the answer
  std::function<bool(const std::u16string&)> valid;  // whether a text can be the answer
};

// Fills in the answers. False when the dialog is cancelled.
using AskForArguments = bool(ObThis*, std::vector<AskedArgument>&);
inline constexpr const char16_t* arguments_dialog_library = u"libkxravelin_view.so";
inline constexpr const char* arguments_dialog_function = "kx_ravelin_ask_for_arguments";

}  // namespace kx
