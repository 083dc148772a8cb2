// The connection of an oleobject to a component, and the numbers of the members that scripts have used.
#pragma once
#include <memory>
#include <unordered_map>
#include <unordered_set>

#include "features/ole/ole.h"

namespace kx::ole {

// The codes that scripts get when they connect an oleobject. `of_a_control`: the oleobject belongs to a control, and
// only the control can connect it.
// clang-format off
enum Connected : int16_t {
  connected = 0, of_a_control = -1, no_such_class = -2, not_created = -3, not_callable = -4, not_running = -5,
  no_such_file = -6, file_without_object = -7, takes_no_files = -8, other_connect_failure = -9, no_machine_name = -11,
  machine_unavailable = -14, no_transaction_context = -15, not_for_transactions = -16
};
// clang-format on

constexpr LCID system_locale = 2048;

// The connection. The component's members are remembered, since asking for a member's number takes as long as a call.
class Dispatcher {
 public:
  enum Access { method, get, put };  // what a script does with a member
  struct Member {
    DISPID id;
    Ref<ITypeInfo> type = {};            // keeps `function` alive
    const FUNCDESC* function = nullptr;  // null: the member's parameters aren't known
  };

  ~Dispatcher() {
    Attach({});
    belong_to(nullptr);
  }
  const Ref<IDispatch>& object() const { return object_; }
  void Attach(Ref<IDispatch>);  // null disconnects

  Connected OpenNew(std::u16string_view type, bool in_transaction);
  Connected Open(std::u16string_view file, std::u16string_view type);
  // `failure`, if given, gets the component's answer when there is no such member.
  std::optional<Member> LookUpMember(Access, std::u16string_view name, HRESULT* failure = nullptr);
  // The member for an array's items. Objects of this runtime have a separate member "NAME[]" for the items, which takes
  // several subscripts in the order of the script.
  std::optional<Member> LookUpItems(Access, const std::u16string& name);

  // Says that the oleobject is the `object` of a control, or came from that control. Then scripts can't connect it with
  // another component, and its failures run the control's events. Null ends this.
  void belong_to(OB_OBJECT_BASE* control);
  bool fixed() const { return fixed_; }                        // scripts can't connect the oleobject with anything else
  OB_OBJECT_BASE* control() const { return control_.object; }  // null when there is no control, or when it has gone
  LCID locale = system_locale;                                 // the language in which scripts name the members
  Ref<ITransactionContextEx> transaction;  // only for an oletxnobject; null until it has made its first object

 private:
  Connected connect(IUnknown*);
  Connected load(const CLSID&, std::u16string_view file, Connected if_not_made);

  Ref<IDispatch> object_;
  OBDATA control_;  // watched, so it is null once the control has gone
  bool fixed_ = false;
  std::unordered_map<std::u16string, Member, NameHash, NameEqual> members_[3];  // by Access
  std::unordered_set<std::u16string, NameHash, NameEqual> foreign_items_;       // names without a member "NAME[]"
};

// Scripts get numbers in place of addresses. KXOLE_NativePointer finds the object of such a number until the script
// gives it back. `variable` is the script's variable for the number. Both functions answer 0, or -1 without an object.
int16_t lend_pointer(ObThis*, IUnknown*, RefPackage* variable);
int16_t give_back_pointer(ObThis*, RefPackage* variable);

// The component's default property, if that is a text.
std::optional<std::u16string> default_text(ObThis*, OB_OBJECT_BASE*);
std::shared_ptr<Dispatcher> dispatcher_of(ObThis*, OB_OBJECT_BASE*);  // null for objects of other classes
OB_OBJECT_BASE* create_oleobject(ObThis*, IDispatch*);                // held by nobody; null after an error

}  // namespace kx::ole
