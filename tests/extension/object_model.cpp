// Native code drives a session through the component object model.
#include <gtest/gtest.h>

#include <dlfcn.h>
#include <kx/com.h>
#include <kx/object_model.h>

#include <thread>

#include "support.h"

namespace {

// Owns one reference to a component object and releases it when it goes. Because a move
// constructor is declared, a Ptr can't be copied or assigned, so two of them don't release the
// same reference; a new object gets in through out().
template <class T>
struct Ptr {
  Ptr() = default;
  Ptr(Ptr&& other) : p(std::exchange(other.p, nullptr)) {}
  ~Ptr() { out(); }
  // Lets go of the held object first, so one Ptr can serve call after call, and a call that writes
  // nothing leaves null behind. Used alone, as in other.out(), it is a reset. Don't pass s and
  // s.out() to one call: the order in which arguments are evaluated is open, so s may be gone
  // before it is used.
  T** out() {
    if (p) std::exchange(p, nullptr)->Release();
    return &p;
  }
  template <class Face>
  Ptr<Face> as() const {
    // The answer of QueryInterface isn't looked at; callers take an empty Ptr as the refusal. The
    // Ptr that is asked must hold an object.
    Ptr<Face> face;
    p->QueryInterface(Face::iid, reinterpret_cast<void**>(face.out()));
    return face;
  }
  T* operator->() const { return p; }
  // Lends the pointer without a further reference, so the Ptr must outlive its use. It also lets a
  // Ptr stand as a condition.
  operator T*() const { return p; }
  T* p = nullptr;
};

// Calls a getter that has a single out parameter, expects success and returns the value. Base is
// deduced apart from Object because a pointer to an inherited method has the type of the class
// that declares it.
template <class Object, class Base, class T>
auto ask(const Ptr<Object>& object, KXRESULT (Base::*getter)(T*)) {
  T value{};
  EXPECT_GE((object.p->*getter)(&value), 0);
  if constexpr (!std::is_pointer_v<T>) {
    return value;
  } else if constexpr (std::is_base_of_v<KXIUnknown, std::remove_pointer_t<T>>) {
    Ptr<std::remove_pointer_t<T>> held;
    // Set without AddRef: the reference that the getter handed out becomes this Ptr's. A plain
    // pointer, such as the characters of a string, takes the last branch and isn't released.
    held.p = value;
    return held;
  } else {
    return value;
  }
}

Ptr<KXIString> str(const std::string& text) {
  Ptr<KXIString> made;
  CreateKXIString(wide(text).c_str(), made.out());
  return made;
}
std::string text(const Ptr<KXIString>& string) {
  // An empty Ptr and a null text both come out as "null". Each UTF-16 unit is cut down to a char,
  // so this is for ASCII.
  const char16_t* const all = string ? ask(string, &KXIString::GetText) : nullptr;
  return all ? std::string(all, all + ask(string, &KXIString::GetLength)) : "null";
}

TEST(ObjectModel, StringsListsAndIdentifiers) {
  Ptr<KXIString> s = str("abc"), part;
  // Positions count from 0 and must lie inside the text, so 3 is refused for "abc". Then the
  // string is its own argument: inserted at 2 it gives "ab" + "abc" + "c", and appending doubles
  // that.
  EXPECT_EQ(s->Insert(3, str("X")), KXRESULT_FAIL);
  EXPECT_EQ(s->Insert(2, s) + s->Append(s), 0);
  EXPECT_EQ(text(s), "ababccababcc");
  // The numbers are a start and an end that isn't included: 1 and 3 give the characters 1 and 2,
  // "ba". An end equal to the length, 12, is refused.
  EXPECT_EQ(s->Substring(1, 12, part.out()), KXRESULT_FAIL);
  s->Substring(1, 3, part.out());
  EXPECT_EQ(text(part), "ba");
  EXPECT_FALSE(s.as<KXIValue>());

  Ptr<KXIStringList> list;
  CreateKXIStringList(list.out());
  list->Append(s);
  list->Append(part);
  list->Append(str("last"));
  ask(list, &KXIStringList::First);
  EXPECT_EQ(list->Remove(s), 0);  // the cursor goes on to the second
  EXPECT_EQ(text(ask(list, &KXIStringList::Next)), "last");
  // Next at the last element fails and takes the cursor off the list, so Prev fails as well
  // instead of going back to "ba".
  EXPECT_EQ(list->Next(s.out()), KXRESULT_FAIL);
  EXPECT_EQ(list->Prev(s.out()), KXRESULT_FAIL);

  KXIID id{};
  KXUtil_StringForKXIID(KXIClassDef::iid, s.out());
  EXPECT_EQ(text(s), "{9EC821C0-9590-11D0-8ECF-00805F8A5E23}");
  // Parsing accepts a leading blank, small letters and text after the closing brace.
  EXPECT_EQ(KXUtil_KXIIDForString(str(" {08851b6c-9a48-11d0-98b6-00805f8a0da5} x"), &id), 0);
  EXPECT_TRUE(KXUtil_IsEqualKXIID(id, KXIStringList::iid));
  // Whatever stands before the last slash or backslash is replaced, a bare name gets the new
  // folder too, and names and order stay.
  KXUtil_ReplaceLibraryPathsIn(str("c:\\a\\one.kxd;/b/two;three.kxl"), str("/lib"), s.out());
  EXPECT_EQ(text(s), "/lib/one.kxd;/lib/two;/lib/three.kxl");
}

TEST(ObjectModel, DatesDecimalsAndBlobs) {
  Ptr<KXIDate> date, later;
  Ptr<KXITime> time, moved;
  Ptr<KXIDateTime> both;
  int32_t number = 0;
  // Years count from 1900 and months from 0, so this is 27 February 2007. Two days later is 1
  // March, printed as 107/2/1. A time doesn't run past midnight: 23:30 plus 3600 seconds stops at
  // 23:59:59.
  CreateKXIDate(107, 1, 27, date.out());
  CreateKXITime(23, 30, 0, time.out());
  date->AddDays(2, later.out());
  date->DaysTo(later, &number);
  time->AddSeconds(3600, moved.out());
  EXPECT_EQ(number, 2);
  CreateKXIDateTime(later, moved, both.out());
  EXPECT_EQ(text(ask(both.as<KXIDateTimeText>(), &KXIDateTimeText::ToText)), "107/2/1 23:59:59");
  EXPECT_EQ(text(ask(later.as<KXIDateText>(), &KXIDateText::GetDayName)), "Thursday");

  Ptr<KXIDecimal> a, b;
  Ptr<KXIBlob> junk, range;
  CreateKXIDecimal(a.out());
  CreateKXIDecimal(b.out());
  CreateKXIBlob(16, std::string(16, '\xFF').data(), junk.out());
  a.as<KXIDecimalText>()->FromText(str("12.5"));
  // b has no value yet, so there is nothing to compare with. FromDouble gives it one, and the
  // refused blob comes before the good one so that 12.5 can only stem from a.
  EXPECT_EQ(a->Compare(b, &number), KXRESULT_FAIL);
  b->FromDouble(1);
  EXPECT_EQ(b.as<KXIDecimalBlob>()->FromBlob(junk), KXRESULT_FAIL);
  b.as<KXIDecimalBlob>()->FromBlob(ask(a.as<KXIDecimalBlob>(), &KXIDecimalBlob::ToBlob));
  EXPECT_EQ(ask(b, &KXIDecimal::ToDouble), 12.5);
  // Added in 32 bits, the two numbers wrap to 1, which would seem to lie within the 16 bytes.
  EXPECT_EQ(junk->GetRange(2, 0xFFFFFFFF, range.out()), KXRESULT_FAIL);
}

// Gives each test a compiled library, a session over it and one instance of n_account, whose
// balance starts at 5. The expected numbers in the tests follow from that start and from the calls
// made before.
class Component : public InFolder {
 protected:
  void SetUp() override {
    InFolder::SetUp();
    // The overloads of add return texts that tell which one ran. The second collects garbage
    // before it reads its array and object, so its sum is right only if both survive. The property
    // doubled has no storage: it reads 2 * balance and writes n / 2.
    compile(R"(-- n_account.sru --
global type n_account from nonvisualobject
   long balance = 5, history[0 to 1, 2]
   privatewrite string owner = "Ann"
   long doubled get getdoubled set setdoubled
   private long secret
   n_account next
   alignment side
end type
private function long getdoubled ()
   return 2 * balance
end function
private subroutine setdoubled (long n)
   balance = n / 2
end subroutine
public function string add (long n, ref long total)
   balance += n
   total = balance
   return "long"
end function
public function string add (string what, long items[], n_account other)
   garbagecollect()
   return what + string(items[3] + other.balance)
end function
private function string add (date d)
   return "private"
end function
public function long divide (long by)
   return balance / by
end function
public function string stamp (date d, decimal amount, blob b)
   return string(d, "yyyy-mm-dd ") + string(amount) + " " + string(len(b))
end function
public function boolean has_service ()
   service found
   return getcontextservice("mine", found) = 1
end function
-- f_tax.srf --
global function long f_tax (long sum)
   return sum / 5
end function
)");
    ASSERT_EQ(CreateKXISession(nullptr, str(library + ";"), true, nullptr, session.out()), 0);
    ASSERT_EQ(session->CreateInstanceByName(str("n_account"), account.out()), 0);
  }

  Ptr<KXIValue> value(int32_t kind) {
    Ptr<KXIValue> made;
    EXPECT_EQ(CreateKXIValue(kind, session, made.out()), 0);
    return made;
  }
  Ptr<KXIValue> number(int32_t n) {
    Ptr<KXIValue> made = value(KXI_LONG);
    made->SetLong(n);
    return made;
  }
  // Reads a long property; -1 stands for a refusal, so a test must not expect -1 as a value.
  int32_t property(const std::string& name) {
    Ptr<KXIValue> got;
    return account->GetPropertyByName(str(name), got.out()) < 0 ? -1 : ask(got, &KXIValue::GetLong);
  }
  // The result, or why there is none.
  std::string call(const std::string& name, std::vector<std::pair<KXIValue*, int32_t>> given) {
    // Keeps the arguments alive until the call is over, while the second vector holds the borrowed
    // pointers in the plain array that InvokeByName takes.
    std::vector<Ptr<KXIArgument>> held(given.size());
    std::vector<KXIArgument*> arguments;
    for (size_t i = 0; i < given.size(); ++i) {
      CreateKXIArgument(given[i].first, given[i].second, held[i].out());
      arguments.push_back(held[i]);
    }
    Ptr<KXIValue> result;
    Ptr<KXIException> why;
    Ptr<KXIString> error;
    if (account->InvokeByName(str(name), arguments.data(), int32_t(given.size()), result.out(), why.out(), nullptr) <
        0) {
      // An error thrown in the script comes with an exception object; a call refused before that
      // has its text in the error info.
      why ? why->GetMessage(error.out()) : KXUtil_GetErrorInfo(error.out(), nullptr);
      return text(error);
    }
    // Results other than a string or a long are read as boolean, which prints as 0 or 1.
    const int32_t kind = ask(result, &KXIValue::GetKind);
    return kind == KXI_STRING
               ? text(ask(result, &KXIValue::GetString))
               : std::to_string(ask(result, kind == KXI_LONG ? &KXIValue::GetLong : &KXIValue::GetBoolean));
  }

  // Declared before account, so it is destroyed after it: the instance is released while its
  // session still exists.
  Ptr<KXISession> session;
  Ptr<KXIInstance> account;
};

TEST_F(Component, DefinitionsByName) {
  Ptr<KXIClassDef> type;
  Ptr<KXITypeDef> simple;
  Ptr<KXIScriptDef> function;
  ASSERT_EQ(session->FindClassDefinition(str("n_account"), type.out()), 0);
  EXPECT_EQ(text(ask(ask(type, &KXIClassDef::GetAncestor), &KXITypeDef::GetName)), "nonvisualobject");
  ASSERT_EQ(session->FindTypeDefinition(str("string"), simple.out()), 0);
  EXPECT_TRUE(simple.as<KXISimpleTypeDef>());
  ASSERT_EQ(session->FindScriptDefinition(str("f_tax"), function.out()), 0);
  EXPECT_EQ(ask(function, &KXIScriptDef::GetArgumentCount), 1);
  EXPECT_LT(session->FindClassDefinition(str("n_none"), type.out()), 0);
}

// Each call is refused or right, and so are the values and the releases around it.
TEST_F(Component, ThreadsDoNotWaitForEachOther) {
  // Both threads share the session and the instance but make their own values and arguments. A
  // refused step skips the round; a result that does arrive must be 5 / i cut to a whole number,
  // such as 2 for i = 2 and 0 from 6 on.
  const auto add_up = [this] {
    for (int i = 1; i <= 2000; ++i) {
      Ptr<KXIArgument> argument;
      Ptr<KXIValue> one, result;
      int32_t half = 0;
      if (CreateKXIValue(KXI_LONG, session, one.out()) < 0 || one->SetLong(i) < 0) continue;
      if (CreateKXIArgument(one, KXI_BY_VALUE, argument.out()) < 0) continue;
      KXIArgument* const given[] = {argument};
      if (account->InvokeByName(str("divide"), given, 1, result.out(), nullptr, nullptr) < 0) continue;
      EXPECT_TRUE(result->GetLong(&half) < 0 || half == 5 / i);
    }
  };
  std::thread other(add_up);
  add_up();
  other.join();
  EXPECT_EQ(call("divide", {{number(2), KXI_READ_ONLY}}), "2");
}

TEST_F(Component, PropertiesAndMethodsByName) {
  const Ptr<KXIValue> total = value(KXI_LONG), word = value(KXI_ANY), date = value(KXI_DATE);
  // A long that was never set reads as INT32_MAX. A value of kind KXI_ANY takes the kind of what
  // is first set, so after the string it refuses a long.
  EXPECT_EQ(ask(total, &KXIValue::GetLong), INT32_MAX);
  word->SetString(str("sum "));
  EXPECT_EQ(word->SetLong(1), KXRESULT_FAIL);
  EXPECT_EQ(account->SetPropertyByName(str("doubled"), number(14)), 0);
  EXPECT_EQ(account->SetPropertyByName(str("owner"), word), KXRESULT_FAIL);
  EXPECT_EQ(account->SetPropertyByName(str("balance"), word), KXRESULT_FAIL);
  // Setting doubled to 14 made balance 7, and the two refused writes changed nothing: 7 + 14 = 21.
  EXPECT_EQ(property("balance") + property("doubled"), 21);
  EXPECT_EQ(property("secret"), -1);

  // Called from a thread that didn't create the session. Balance becomes 7 + 3 = 10, and the ref
  // parameter is written back into total.
  std::thread([&] { EXPECT_EQ(call("add", {{number(3), KXI_BY_VALUE}, {total, KXI_BY_REFERENCE}}), "long"); }).join();
  EXPECT_EQ(ask(total, &KXIValue::GetLong), 10);
  // A ref parameter isn't matched by a value argument, and the private overload for a date isn't
  // offered. A name without a public method, as getdoubled, gets a message of its own.
  EXPECT_EQ(call("add", {{number(3), KXI_BY_VALUE}, {total, KXI_BY_VALUE}}), "No matching method");
  EXPECT_EQ(call("add", {{date, KXI_BY_VALUE}}), "No matching method");
  EXPECT_EQ(call("getdoubled", {}), "No method for member name");
  EXPECT_EQ(call("divide", {{nullptr, KXI_BY_VALUE}}), "Argument conversion failed");
  EXPECT_TRUE(call("divide", {{number(0), KXI_BY_VALUE}}).ends_with("of object n_account. : 1 :"));
  EXPECT_EQ(call("divide", {{number(2), KXI_READ_ONLY}}), "5");

  Ptr<KXIDate> day;
  Ptr<KXIDecimal> amount;
  Ptr<KXIBlob> bytes;
  const Ptr<KXIValue> decimal = value(KXI_DECIMAL), blob = value(KXI_BLOB);
  CreateKXIDate(107, 2, 5, day.out());
  CreateKXIDecimal(amount.out());
  CreateKXIBlob(3, nullptr, bytes.out());
  amount->FromDouble(1.25);
  date->SetDate(day);
  decimal->SetDecimal(amount);
  blob->SetBlob(bytes);
  EXPECT_EQ(call("stamp", {{date, KXI_BY_VALUE}, {decimal, KXI_BY_VALUE}, {blob, KXI_BY_VALUE}}), "2007-03-05 1.25 3");
  EXPECT_EQ(ask(ask(date, &KXIValue::GetDate), &KXIDate::GetDay), 5);
  EXPECT_EQ(ask(ask(blob, &KXIValue::GetBlob), &KXIBlob::GetLength), 3u);
}

TEST_F(Component, ArraysAndObjectsAsArguments) {
  Ptr<KXIArrayBoundsList> bounds;
  Ptr<KXIArrayBounds> three;
  Ptr<KXIArray> array;
  Ptr<KXIInstance> other;
  CreateKXIArrayBoundsList(bounds.out());
  // An empty list of bounds makes no array. With the bounds 1 to 3, index 3 is accepted and 4
  // refused, even in an array created as unbounded.
  EXPECT_EQ(CreateKXIArray(bounds, KXI_LONG, session, array.out()), KXRESULT_FAIL);
  CreateKXIArrayBounds(1, 3, session, three.out());
  bounds->Append(three);
  ASSERT_EQ(CreateKXIUnboundedArray(bounds, KXI_LONG, session, array.out()), 0);
  const Ptr<KXIValue> word = value(KXI_STRING), items = value(KXI_ARRAY), object = value(KXI_OBJECT);
  const int32_t last = 3, beyond = 4, corner[] = {1, 2};
  word->SetString(str("sum "));
  EXPECT_EQ(array->SetItem(&last, 1, number(30)), 0);
  EXPECT_EQ(array->SetItem(&beyond, 1, number(1)), KXRESULT_FAIL);
  EXPECT_EQ(array->SetItem(&last, 1, word), KXRESULT_FAIL);
  session->CreateInstanceByName(str("n_account"), other.out());
  items->SetArray(array);
  object->SetObject(other);
  // Drops the test's own reference, so that the value object alone keeps the instance alive during
  // the call. The sum is 30 from the array plus the fresh balance of 5.
  other.out();
  EXPECT_EQ(call("add", {{word, KXI_BY_VALUE}, {items, KXI_BY_VALUE}, {object, KXI_BY_VALUE}}), "sum 35");

  Ptr<KXIValue> history, item;
  account->GetPropertyByName(str("history"), history.out());
  const Ptr<KXIArray> grid = ask(history, &KXIValue::GetArray);
  // history has two dimensions, 0 to 1 and 1 to 2, so one index isn't enough and {1, 2} is its
  // last element.
  EXPECT_EQ(grid->GetItem(corner, 1, item.out()), KXRESULT_FAIL);
  EXPECT_EQ(grid->GetItem(corner, 2, item.out()), 0);
  EXPECT_EQ(grid->SetItem(corner, 2, number(8)) + history->SetArray(grid) +
                account->SetPropertyByName(str("history"), history),
            0);
  // Fetched anew from the instance, so the 8 proves that the changed array got into the property.
  account->GetPropertyByName(str("history"), history.out());
  ask(history, &KXIValue::GetArray)->GetItem(corner, 2, item.out());
  EXPECT_EQ(ask(item, &KXIValue::GetLong), 8);
  EXPECT_EQ(account->SetPropertyByName(str("next"), object) + account->SetPropertyByName(str("side"), number(2)), 0);
  EXPECT_EQ(account->SetPropertyByName(str("next"), history), KXRESULT_FAIL);
  account->GetPropertyByName(str("side"), item.out());
  EXPECT_EQ(ask(item, &KXIValue::GetKind), 0);

  // What outlives its runtime fails, and the session starts another.
  EXPECT_EQ(session.as<KXISessionRuntime>()->Shutdown(), 0);
  EXPECT_EQ(grid->GetItem(corner, 2, item.out()), KXRESULT_FAIL);
  EXPECT_EQ(property("balance"), -1);
  ASSERT_EQ(session->CreateInstanceByName(str("n_account"), account.out()), 0);
  EXPECT_EQ(call("divide", {{word, KXI_BY_REFERENCE}}), "Argument conversion failed");
}

TEST_F(Component, ScriptsReachTheHostsContext) {
  // Lives on the stack, so its reference count is a constant and nothing deletes it. It collects
  // the names it is asked for: "mine" from the script, then "!" from the direct call.
  struct : KXIHostContext {
    std::u16string asked;
    KXRESULT QueryInterface(const KXIID&, void**) override { return KXRESULT_FAIL; }
    uint32_t AddRef() override { return 1; }
    uint32_t Release() override { return 1; }
    KXRESULT CreateInstance(KXIRuntime*, const char16_t* name, KXIRuntimeInstance*, KXIRuntimeInstance**) override {
      asked += name;
      return KXRESULT_FAIL;
    }
  } host;
  Ptr<KXIContextRuntime> context;
  Ptr<KXIInstance> made;
  CreateKXIContextRuntime(&host, context.out());
  CreateKXISession(nullptr, str(library), true, context, session.out());
  session->CreateInstanceByName(str("n_account"), account.out());
  EXPECT_EQ(call("has_service", {}), "0");
  EXPECT_LT(ask(account, &KXIInstance::GetContext)->CreateInstance(session, str("!"), account, made.out()), 0);
  EXPECT_TRUE(host.asked == u"mine!");
  // The fixture's members outlive this function, but host doesn't, so they are released here.
  account.out();
  session.out();
}

TEST_F(Component, Definitions) {
  Ptr<KXIClassDef> type;
  EXPECT_EQ(CreateKXIClassDef(str("n_none"), str(library), type.out()), KXRESULT_FAIL);
  ASSERT_EQ(CreateKXIClassDef(str("n_account"), str(library), type.out()), 0);
  EXPECT_EQ(text(ask(ask(type, &KXIClassDef::GetAncestor), &KXIClassDef::GetName)), "nonvisualobject");

  Ptr<KXIStringList> types;
  Ptr<KXIScriptDef> add;
  Ptr<KXIVariableDef> variable;
  CreateKXIStringList(types.out());
  // Argument types are given as text, and "ref long" selects the overload with the ref parameter.
  // Arguments count from 0, so 1 is total and 2 is out of range.
  types->Append(str("long"));
  types->Append(str("ref long"));
  ASSERT_EQ(type->FindMatchingFunction(str("add"), types, add.out()), 0);
  EXPECT_TRUE(ask(add, &KXIScriptDef::GetReturnType).as<KXISimpleTypeDef>());
  EXPECT_EQ(add->GetArgument(2, variable.out()), KXRESULT_FAIL);
  add->GetArgument(1, variable.out());
  EXPECT_EQ(text(ask(variable, &KXIVariableDef::GetName)), "total");

  const auto all = ask(type, &KXIClassDef::GetVariableList);
  // At the end of the list variable is left empty, which stops the loop before its name is asked
  // for.
  for (all->First(variable.out()); variable && text(ask(variable, &KXIVariableDef::GetName)) != "owner";)
    all->Next(variable.out());
  ASSERT_TRUE(variable);
  EXPECT_EQ(text(ask(ask(variable, &KXIVariableDef::GetInitialValue), &KXIValue::GetString)), "Ann");
}

TEST_F(Component, ASecuredSessionReachesNoExtension) {
  import("sample");
  // n_user names n_calc from the imported module, so the import has to come first.
  compile(R"(-- n_user.sru --
global type n_user from nonvisualobject
end type
public function long add ()
   n_calc c
   c = create n_calc
   return c.of_add(2, 3)
end function
)");
  CreateKXISession(nullptr, str(library), true, nullptr, session.out());
  const auto options = session.as<KXISessionOptions>();
  EXPECT_EQ(options->SetOption(3, true), KXRESULT_FAIL);  // not started yet

  // The calls go through a second session over the same runtime, which doesn't end it.
  Ptr<KXISessionRuntime> borrowed;
  KXIRuntime* runtime = nullptr;
  session->GetRuntime(&runtime);
  ASSERT_EQ(CreateKXISessionRuntime(runtime, borrowed.out()), 0);
  EXPECT_EQ(text(ask(borrowed.as<KXISession>(), &KXISession::GetLibraryList)), library);
  ASSERT_EQ(borrowed.as<KXISession>()->CreateInstanceByName(str("n_user"), account.out()), 0);
  EXPECT_EQ(borrowed->Shutdown() + options->SetOption(3, true), 0);
  // The option acts on an instance that already exists: while it is on, the call into the
  // extension ends in error 70, and once it is off the same call gives 2 + 3.
  EXPECT_TRUE(call("add", {}).ends_with(" : 70 :")) << call("add", {});
  options->SetOption(3, false);
  EXPECT_EQ(call("add", {}), "5");
}

TEST_F(Component, AResultSetAnswersWithARecordset) {
  IDispatch* rows = nullptr;
  void** const out = reinterpret_cast<void**>(&rows);
  EXPECT_EQ(account->QueryInterface(KXIID_Recordset, out), KXRESULT_FAIL);
  // RTLD_NOLOAD yields a handle only for a library that is loaded already, so the refused query
  // above must not have loaded it.
  EXPECT_FALSE(dlopen("libkxole.so", RTLD_NOW | RTLD_NOLOAD));

  import("sample");
  CreateKXISession(nullptr, str(library), true, nullptr, session.out());
  ASSERT_EQ(session->CreateInstanceByName(str("n_calc"), account.out()), 0);
  Ptr<KXIValue> result;
  ASSERT_EQ(account->InvokeByName(str("rows"), nullptr, 0, result.out(), nullptr, nullptr), 0);
  ASSERT_EQ(ask(result, &KXIValue::GetObject)->QueryInterface(KXIID_Recordset, out), 0);
  session.as<KXISessionRuntime>()->Shutdown();  // the rows are the recordset's own

  const OLECHAR* const name = u"RecordCount";
  DISPID id = 0;
  DISPPARAMS none{};
  VARIANT count{};
  rows->GetIDsOfNames(&IID_NULL, &name, 1, 0, &id);
  EXPECT_EQ(rows->Invoke(id, &IID_NULL, 0, DISPATCH_PROPERTYGET, &none, &count, nullptr, nullptr), S_OK);
  EXPECT_EQ(count.lVal, 2);
  // The count falls to 0 although result is still held, so the test had the last reference.
  EXPECT_EQ(rows->Release(), 0u);
}

using Generators = InFolder;

TEST_F(Generators, AreRegisteredListedAndMade) {
  setenv("KX_REGISTRY", (folder + "/registry").c_str(), true);
  Ptr<KXIGeneratorRegistry> registry;
  Ptr<KXIGeneratorEnumerator> found;
  Ptr<KXIUnknown> made;
  CreateKXIGeneratorRegistry(registry.out());
  const Ptr<KXIString> file = str(binaries + "/libgenerator.so");
  for (uint32_t id = 1; id <= 4; ++id) EXPECT_EQ(registry->Register({id}, file, id == 4 ? 2 : -1), 0);
  EXPECT_EQ(registry->Register({100}, file, -1), KXRESULT_FAIL);
  registry->Unregister({2});
  registry->Enumerate(-1, found.out());
  // Generators 1 and 3 are left: 2 was unregistered, and 4 was registered with 2 instead of -1. It
  // isn't listed here, yet it can be created.
  EXPECT_EQ(ask(found, &KXIGeneratorEnumerator::Count), 2);
  EXPECT_EQ(text(ask(ask(found, &KXIGeneratorEnumerator::First), &KXIGenerator::GetDisplayName)), "Sample");
  EXPECT_EQ(registry->CreateGenerator({4}, made.out()), 0);
  EXPECT_EQ(registry->CreateGenerator({2}, made.out()), KXRESULT_FAIL);
}

}  // namespace
