// Strings, exceptions, and the utilities for identifiers.
#include <cstring>

#include "features/extension/model/model.h"
#include "platform/text/guid.h"

namespace kx::model {
namespace {

// A string can be null, which isn't the same as empty.
class String final : public Counted<KXIString> {
 public:
  explicit String(std::optional<std::u16string_view> text) : text_(text) {}

  KXRESULT GetText(const char16_t** out) override { return answer(out, text_ ? text_->c_str() : nullptr); }
  KXRESULT GetLength(uint32_t* out) override { return answer(out, length()); }
  KXRESULT GetCharAt(uint32_t index, char16_t* out) override {
    if (index >= length()) return fail;
    return answer(out, (*text_)[index]);
  }
  KXRESULT Append(KXIString* other) override {
    const auto more = text_of(other);
    if (more && !more->empty()) text_ = text_.value_or(u"").append(*more);
    return 0;
  }
  KXRESULT Insert(uint32_t before, KXIString* other) override {
    const std::u16string more(text_of(other).value_or(u""));
    if (!text_) return fail;
    if (more.empty()) return 0;
    if (before >= length()) return fail;
    text_->insert(before, more);
    return 0;
  }
  // `end` is the place after the part's last character, and there must be a character of the text at that place. So
  // the part never has the text's last character. Callers rely on this.
  KXRESULT Substring(uint32_t start, uint32_t end, KXIString** out) override {
    if (start >= end || end >= length()) return fail;
    return answer_text(out, text_->substr(start, end - start));
  }
  KXRESULT Duplicate(KXIString** out) override { return create<String>(out, text_); }
  KXRESULT IsNull(int32_t* out) override { return answer(out, !text_); }
  KXRESULT Compare(KXIString* other, int32_t* out) override {
    const auto theirs = text_of(other);
    if (!text_ || !other) return fail;
    if (!theirs) return answer(out, 1);  // any text is greater than null
    return answer(out, text_->compare(*theirs));
  }

 private:
  size_t length() const { return text_ ? text_->size() : 0; }
  std::optional<std::u16string> text_;
};

// Why an operation has failed, as a text.
class Exception final : public Counted<KXIException> {
 public:
  // An object begins without references. `message_` adds one, which is the only one to a string that is made here.
  explicit Exception(KXIString* message) : message_(message ? message : new String(std::nullopt)) {}
  // Unlike other operations, this releases the string to which `out` has led before.
  KXRESULT GetMessage(KXIString** out) override {
    KXIString* const old = out ? *out : nullptr;
    const KXRESULT result = share<KXIString>(out, message_);
    if (old) old->Release();  // only now, since it may be the message itself
    return result;
  }
  KXRESULT SetMessage(KXIString* message) override {
    if (!message) return fail;
    message_ = message;
    return 0;
  }
  KXRESULT Clone(KXIException** out) override { return create<Exception>(out, message_); }

 private:
  Held<KXIString> message_;
};

}  // namespace

KXRESULT answer_text(KXIString** out, std::u16string_view text) { return create<String>(out, text); }

std::optional<std::u16string_view> text_of(KXIString* string) {
  const char16_t* text = nullptr;
  if (!string || string->GetText(&text) < 0 || !text) return {};
  return text;
}

}  // namespace kx::model

using namespace kx;
using namespace kx::model;

KXRESULT CreateKXIString(const char16_t* text, KXIString** out) {
  if (!text) return create<String>(out, std::nullopt);
  return answer_text(out, text);
}
KXRESULT CreateKXIStringList(KXIStringList** out) { return create<KXIPtrList<KXIStringList>>(out); }
KXRESULT CreateKXIException(KXIString* message, KXIException** out) { return create<Exception>(out, message); }

KXRESULT KXUtil_StringForKXIID(const KXIID& id, KXIString** out) {
  return answer_text(out, guid_text(std::bit_cast<Guid>(id)));
}
KXRESULT KXUtil_KXIIDForString(KXIString* text, KXIID* out) {
  const std::optional<Guid> id = parse_guid(text_of(text).value_or(u""));
  if (!id) return fail;
  return answer(out, std::bit_cast<KXIID>(*id));
}
int32_t KXUtil_IsEqualKXIID(const KXIID& a, const KXIID& b) { return !std::memcmp(&a, &b, sizeof a); }
KXRESULT KXUtil_CopyKXIID(KXIID* to, const KXIID& from) { return answer(to, from); }

KXRESULT KXUtil_StringForKXCLSID(const KXCLSID& id, KXIString** out) { return KXUtil_StringForKXIID(id, out); }
KXRESULT KXUtil_KXCLSIDForString(KXIString* text, KXCLSID* out) { return KXUtil_KXIIDForString(text, out); }
int32_t KXUtil_IsEqualKXCLSID(const KXCLSID& a, const KXCLSID& b) { return KXUtil_IsEqualKXIID(a, b); }
KXRESULT KXUtil_CopyKXCLSID(KXCLSID* to, const KXCLSID& from) { return answer(to, from); }

// There is only one failure.
KXRESULT KXUtil_DescriptionFor(KXRESULT, KXIString** out) { return answer_text(out, u"KXRESULT_FAIL"); }

// Answers the list of files ("a/x.kxl;b/y.kxl") as if all of them lay in `folder`.
KXRESULT KXUtil_ReplaceLibraryPathsIn(KXIString* libraries, KXIString* folder, KXIString** out) {
  const auto list = text_of(libraries);
  if (!list || !folder) return nothing(out);
  const std::u16string_view new_folder = text_of(folder).value_or(u"");
  std::u16string moved;
  size_t at = 0;
  while (at <= list->size()) {
    const std::u16string_view path = list->substr(at, list->find(u';', at) - at);
    const std::u16string_view file = path.substr(path.find_last_of(u"/\\:") + 1);
    if (at > 0) moved += u';';
    moved.append(new_folder).append(u"/").append(file);
    at += path.size() + 1;
  }
  return answer_text(out, moved);
}
