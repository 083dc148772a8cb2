// What reflection knows of classes, scripts and variables, for native code. There is a class here for each sort of
// definition, which answers from the definition of features/inspect.
#include "features/inspect/reflection/definitions.h"

#include "features/extension/model/model.h"

namespace kx::model {
namespace {

using inspect::ClassDefinition;
using inspect::ScriptDefinition;
using inspect::TypeDefinition;
using inspect::VariableCardinalityDefinition;
using inspect::VariableDefinition;

template <class Definition>
using Shared = std::shared_ptr<Definition>;

// Each of these makes the object that native code gets for a definition. Without a definition, it answers null.
KXRESULT wrap(Shared<TypeDefinition>, KXISession*, KXITypeDef**);
KXRESULT wrap(Shared<ClassDefinition>, KXISession*, KXIClassDef**);
KXRESULT wrap(Shared<ScriptDefinition>, KXISession*, KXIScriptDef**);
KXRESULT wrap(Shared<VariableDefinition>, KXISession*, KXIVariableDef**);
KXRESULT wrap(Shared<VariableCardinalityDefinition>, KXISession*, KXICardinalityDef**);
KXRESULT wrap(Shared<inspect::ArrayBoundsDefinition> bounds, KXISession*, KXIArrayBounds** out) {
  return new_bounds({bounds->lower, bounds->upper}, out);
}

// What the classes below have in common: a definition's face to native code, which is the interface `Main`. The face
// keeps its session, in which further definitions are sought.
template <class Definition, class Main>
class Face : public Counted<Main> {
 public:
  Face(Shared<Definition> definition, KXISession* session)
      : session_(session), home_(home_of(session)), d(std::move(definition)) {}

 protected:
  void end() override {
    end_at_home(home_, [this] { delete this; });
  }
  // For functions of the definition, which look into the session.
  template <class Work>
  KXRESULT in_turn(Work&& work) {
    const Turn turn(home_);
    return turn ? work() : fail;
  }
  template <class Items, class Item>
  KXRESULT item(const Items& items, int32_t index, Item** out) {
    if (size_t(index) >= items.size()) return nothing(out);
    return wrap(items[index], session_, out);
  }
  // All items at once, in a list that belongs to the caller.
  template <class Items, class Item, uint8_t id>
  KXRESULT list(const Items& items, KXIListOf<Item, id>** out) {
    if (create<KXIPtrList<KXIListOf<Item, id>>>(out) < 0) return fail;
    Held<Item> face;
    for (const auto& one : items) {
      wrap(one, session_, face.out());
      (*out)->Append(face);
    }
    return 0;
  }

  const Held<KXISession> session_;
  const std::shared_ptr<Home> home_;
  const Shared<Definition> d;  // the definition, from which nearly every line below answers
};

// Properties are names with texts, by number or by name.
template <class Base>
struct WithProperties : Base {
  using Base::Base;
  KXRESULT GetPropertyCount(int32_t* out) override {
    return this->in_turn([&] { return answer(out, this->d->properties().items.size()); });
  }
  KXRESULT GetPropertyName(int32_t index, KXIString** out) override {
    const Turn turn(this->home_);
    if (!turn) return fail;
    const auto all = this->d->properties().items;
    if (size_t(index) >= all.size()) return nothing(out);
    return answer_text(out, all[index].first);
  }
  KXRESULT GetPropertyValue(int32_t index, KXIString** out) override {
    const Turn turn(this->home_);
    if (!turn) return fail;
    const auto all = this->d->properties().items;
    if (size_t(index) >= all.size()) return nothing(out);
    return answer_text(out, all[index].second);
  }
  KXRESULT GetProperty(KXIString* name, int32_t* index, KXIString** value) override {
    const Turn turn(this->home_);
    if (!turn) return fail;
    const auto all = this->d->properties().items;
    const auto has_name = [name](const auto& property) { return property.first == text_of(name); };
    const auto found = std::ranges::find_if(all, has_name);
    if (found == all.end()) return nothing(value);
    if (answer(index, found - all.begin()) < 0) return nothing(value);
    return answer_text(value, found->second);
  }
};

// ---- Types

template <class Definition, class Main>
struct TypeFace : Face<Definition, Main> {
  using Face<Definition, Main>::Face;
  using Face<Definition, Main>::d;
  bool has_further_id(const KXIID& id) const override { return KXUtil_IsEqualKXIID(id, KXITypeDef::iid); }
  KXRESULT GetName(KXIString** out) override { return answer_text(out, d->name); }
  KXRESULT GetLibraryName(KXIString** out) override { return answer_text(out, d->library_name.value_or(u"")); }
  KXRESULT GetDataTypeName(KXIString** out) override { return answer_text(out, d->data_type); }
  KXRESULT GetCategory(int32_t* out) override { return answer(out, d->category); }
  KXRESULT IsVariableLength(int32_t* out) override { return answer(out, d->is_variable_length); }
  KXRESULT IsSystemType(int32_t* out) override { return answer(out, d->is_system.value_or(false)); }
  KXRESULT IsVisualType(int32_t* out) override { return answer(out, d->is_visual); }
  KXRESULT IsStructure(int32_t* out) override { return answer(out, d->is_structure); }
};

struct Enumeration final : TypeFace<inspect::EnumerationDefinition, KXIEnumerationDef> {
  using TypeFace::TypeFace;
  KXRESULT GetItemValue(int32_t i, int32_t* out) override {
    if (size_t(i) >= d->items.size()) return fail;
    return answer(out, d->items[i]->value);
  }
  KXRESULT GetItemName(int32_t i, KXIString** out) override {
    if (size_t(i) >= d->items.size()) return nothing(out);
    return answer_text(out, d->items[i]->name);
  }
  KXRESULT GetItemCount(int32_t* out) override { return answer(out, d->items.size()); }
};

struct Class final : WithProperties<TypeFace<ClassDefinition, KXIClassDef>> {
  using WithProperties::WithProperties;
  KXRESULT GetAncestor(KXIClassDef** out) override {
    return in_turn([&] { return wrap(d->ancestor(), session_, out); });
  }
  KXRESULT GetParentClass(KXIClassDef** out) override {
    return in_turn([&] { return wrap(d->parent_class(), session_, out); });
  }
  KXRESULT IsAutoinstantiate(int32_t* out) override { return answer(out, d->is_autoinstantiate); }
  KXRESULT GetNestedClass(int32_t i, KXIClassDef** out) override {
    return in_turn([&] { return item(d->nested_classes(), i, out); });
  }
  KXRESULT GetNestedClassList(KXIClassDefList** out) override {
    return in_turn([&] { return list(d->nested_classes(), out); });
  }
  KXRESULT GetNestedClassCount(int32_t* out) override {
    return in_turn([&] { return answer(out, d->nested_classes().size()); });
  }
  KXRESULT GetVariable(int32_t i, KXIVariableDef** out) override {
    return in_turn([&] { return item(d->variables(), i, out); });
  }
  KXRESULT GetVariableList(KXIVariableDefList** out) override {
    return in_turn([&] { return list(d->variables(), out); });
  }
  KXRESULT GetVariableCount(int32_t* out) override {
    return in_turn([&] { return answer(out, d->variables().size()); });
  }
  KXRESULT GetScript(int32_t i, KXIScriptDef** out) override {
    return in_turn([&] { return item(d->scripts(), i, out); });
  }
  KXRESULT GetScriptList(KXIScriptDefList** out) override {
    return in_turn([&] { return list(d->scripts(), out); });
  }
  KXRESULT GetScriptCount(int32_t* out) override {
    return in_turn([&] { return answer(out, d->scripts().size()); });
  }
  KXRESULT GetBinaryText(KXIString** out) override {
    return in_turn([&] { return answer_text(out, d->binary_text()); });
  }
  KXRESULT FindMatchingFunction(KXIString* name, KXIStringList* types, KXIScriptDef** out) override {
    const Turn turn(home_);
    if (!turn || !text_of(name) || !types) return nothing(out);
    std::vector<std::u16string> texts;
    for (KXIString* type : items_of(*types)) texts.emplace_back(text_of(type).value_or(u""));
    return wrap(d->FindMatchingFunction(*text_of(name), texts), session_, out);
  }
};

// ---- Members

struct Cardinality final : Face<VariableCardinalityDefinition, KXICardinalityDef> {
  using Face::Face;
  KXRESULT GetCardinality(int32_t* out) override { return answer(out, d->cardinality); }
  KXRESULT GetBounds(int32_t i, KXIArrayBounds** out) override { return item(d->bounds, i, out); }
  KXRESULT GetBoundsList(KXIArrayBoundsList** out) override { return list(d->bounds, out); }
  KXRESULT GetDimensionCount(int32_t* out) override { return answer(out, d->dimensions()); }
};

struct Script final : WithProperties<Face<ScriptDefinition, KXIScriptDef>> {
  using WithProperties::WithProperties;
  KXRESULT GetName(KXIString** out) override { return answer_text(out, d->name); }
  KXRESULT GetSignature(KXIString** out) override { return answer_text(out, d->signature); }
  KXRESULT GetKind(int32_t* out) override { return answer(out, !d->is_event); }  // 0: an event, 1: a function
  KXRESULT GetReturnType(KXITypeDef** out) override {
    return in_turn([&] { return wrap(d->return_type(), session_, out); });
  }
  KXRESULT GetReturnCardinality(KXICardinalityDef** out) override {  // no function returns an array
    return wrap(std::make_shared<VariableCardinalityDefinition>(/*bounds=*/std::nullopt), session_, out);
  }
  KXRESULT GetVtableId(int32_t* out) override { return answer(out, d->slot); }
  KXRESULT GetSource(KXIString** out) override {
    return in_turn([&] { return answer_text(out, d->source()); });
  }
  KXRESULT IsScripted(int32_t* out) override { return answer(out, d->is_scripted); }
  KXRESULT IsLocallyDefined(int32_t* out) override { return answer(out, d->is_locally_defined); }
  KXRESULT IsLocallyScripted(int32_t* out) override { return answer(out, d->is_locally_scripted); }
  KXRESULT GetExternalUserFunction(KXIString** out) override { return answer_text(out, d->external_library); }
  KXRESULT GetSystemFunction(KXIString** out) override { return answer_text(out, d->system_library); }
  KXRESULT GetAliasName(KXIString** out) override { return answer_text(out, d->alias); }
  KXRESULT GetEventIdName(KXIString** out) override { return answer_text(out, d->event_id_name); }
  KXRESULT GetEventId(int32_t* out) override { return answer(out, d->event_id); }
  KXRESULT IsRPCFunction(int32_t* out) override { return answer(out, d->is_rpc); }
  KXRESULT IsExternalEvent(int32_t* out) override { return answer(out, d->is_external_event); }
  KXRESULT GetArgumentCount(int32_t* out) override {
    return in_turn([&] { return answer(out, d->arguments().size()); });
  }
  KXRESULT GetArgument(int32_t i, KXIVariableDef** out) override {
    return in_turn([&] { return item(d->arguments(), i, out); });
  }
  KXRESULT GetArgumentList(KXIVariableDefList** out) override {
    return in_turn([&] { return list(d->arguments(), out); });
  }
  KXRESULT CopyArguments(KXIVariableDefList** out) override { return GetArgumentList(out); }
  KXRESULT GetLocalVariableCount(int32_t* out) override {
    return in_turn([&] { return answer(out, d->local_variables().size()); });
  }
  KXRESULT GetLocalVariable(int32_t i, KXIVariableDef** out) override {
    return in_turn([&] { return item(d->local_variables(), i, out); });
  }
  KXRESULT GetLocalVariableList(KXIVariableDefList** out) override {
    return in_turn([&] { return list(d->local_variables(), out); });
  }
  KXRESULT GetAccess(int32_t* out) override { return answer(out, d->access); }
  KXRESULT GetExceptionCount(int32_t* out) override { return answer(out, d->exception_count); }
};

struct Variable final : WithProperties<Face<VariableDefinition, KXIVariableDef>> {
  using WithProperties::WithProperties;
  KXRESULT GetName(KXIString** out) override { return answer_text(out, d->name); }
  KXRESULT GetTypeDef(KXITypeDef** out) override {
    return in_turn([&] { return wrap(d->type(), session_, out); });
  }
  KXRESULT GetKind(int32_t* out) override { return answer(out, d->kind); }
  KXRESULT GetCardinality(KXICardinalityDef** out) override {
    return in_turn([&] { return wrap(d->cardinality(), session_, out); });
  }
  KXRESULT GetInitialValue(KXIValue** out) override {
    const Turn turn(home_);
    ObThis* const s = turn ? runtime_of(session_) : nullptr;
    if (!s) return nothing(out);
    OBDATA value = d->initial_value(s);
    const KXRESULT result = new_value(value, session_, out);
    ot_free_out_node(s, value);
    return result;
  }
  KXRESULT OverridesAncestorValue(int32_t* out) override { return answer(out, d->overrides_ancestor_value); }
  KXRESULT GetReadAccess(int32_t* out) override { return answer(out, d->read_access); }
  KXRESULT GetWriteAccess(int32_t* out) override { return answer(out, d->write_access); }
  KXRESULT IsConstant(int32_t* out) override { return answer(out, d->is_constant); }
  KXRESULT GetCallingConvention(int32_t* out) override { return answer(out, d->convention); }
  KXRESULT IsUserDefined(int32_t* out) override { return answer(out, d->is_user_defined); }
  KXRESULT IsControl(int32_t* out) override { return answer(out, d->is_control); }
  KXRESULT HasApplicationClass(int32_t* out) override { return answer(out, d->has_application_class); }
  KXRESULT GetDimensionCount(int32_t* out) override {
    return in_turn([&] { return answer(out, d->cardinality()->dimensions()); });
  }
  KXRESULT GetBoundsKind(int32_t* out) override {
    return in_turn([&] { return answer(out, d->cardinality()->cardinality); });
  }
};

// `Chosen` is the one of the classes above that fits the definition.
template <class Chosen, class Definition, class Main>
KXRESULT face_of(const Shared<Definition>& d, KXISession* session, Main** out) {
  if (!d) return share(out, nullptr);  // null, but a success: a class without an ancestor, say
  return create<Chosen>(out, d, session);
}

KXRESULT wrap(Shared<TypeDefinition> d, KXISession* session, KXITypeDef** out) {
  if (auto type = std::dynamic_pointer_cast<ClassDefinition>(d)) return face_of<Class>(type, session, out);
  if (auto type = std::dynamic_pointer_cast<inspect::EnumerationDefinition>(d))
    return face_of<Enumeration>(type, session, out);
  return face_of<TypeFace<TypeDefinition, KXISimpleTypeDef>>(d, session, out);
}
KXRESULT wrap(Shared<ClassDefinition> d, KXISession* session, KXIClassDef** out) {
  return face_of<Class>(d, session, out);
}
KXRESULT wrap(Shared<ScriptDefinition> d, KXISession* session, KXIScriptDef** out) {
  return face_of<Script>(d, session, out);
}
KXRESULT wrap(Shared<VariableDefinition> d, KXISession* session, KXIVariableDef** out) {
  return face_of<Variable>(d, session, out);
}
KXRESULT wrap(Shared<VariableCardinalityDefinition> d, KXISession* session, KXICardinalityDef** out) {
  return face_of<Cardinality>(d, session, out);
}

// `find` is the function of features/inspect for this sort of definition.
template <class Find, class Main>
KXRESULT look_up(Find find, KXISession* session, KXIString* name, Main** out) {
  const Turn turn(home_of(session));
  ObThis* const s = turn ? runtime_of(session) : nullptr;
  const std::optional<std::u16string_view> text = text_of(name);
  if (!s || !text) return nothing(out);
  const auto found = find(s, *text, /*libraries=*/{});  // the session's own libraries
  if (!found) return nothing(out);
  return wrap(found, session, out);
}

// For callers without a session: the definition gets a session of its own, which runs nothing.
template <class Main>
KXRESULT look_up_in(KXIString* libraries, KXIString* name, Main** out) {
  Held<KXISession> session;
  CreateKXISession(/*application=*/nullptr, libraries, /*pcode=*/true, /*context=*/nullptr, session.out());
  return find_definition(session, name, out);
}

}  // namespace

KXRESULT find_definition(KXISession* session, KXIString* name, KXIClassDef** out) {
  return look_up(inspect::find_class_definition, session, name, out);
}
KXRESULT find_definition(KXISession* session, KXIString* name, KXITypeDef** out) {
  return look_up(inspect::find_type_definition, session, name, out);
}
KXRESULT find_definition(KXISession* session, KXIString* name, KXIScriptDef** out) {
  return look_up(inspect::find_function_definition, session, name, out);
}

}  // namespace kx::model

using namespace kx::model;

KXRESULT CreateKXIClassDef(KXIString* name, KXIString* libraries, KXIClassDef** out) {
  return look_up_in(libraries, name, out);
}
KXRESULT CreateKXITypeDef(KXIString* name, KXIString* libraries, KXITypeDef** out) {
  return look_up_in(libraries, name, out);
}
KXRESULT CreateKXIScriptDef(KXIString* name, KXIString* libraries, KXIScriptDef** out) {
  return look_up_in(libraries, name, out);
}
KXRESULT CreateKXIClassDefList(KXIClassDefList** out) { return create<KXIPtrList<KXIClassDefList>>(out); }
KXRESULT CreateKXIVariableDefList(KXIVariableDefList** out) { return create<KXIPtrList<KXIVariableDefList>>(out); }
KXRESULT CreateKXIScriptDefList(KXIScriptDefList** out) { return create<KXIPtrList<KXIScriptDefList>>(out); }
