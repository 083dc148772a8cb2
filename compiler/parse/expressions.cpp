// Reading expressions. Operators have levels, from loose to tight: `or`, `and`, `not`, comparisons, + and -, * and /,
// unary minus, ^. A function reads each level, and calls the function of the next one for what stands between the
// operators: expression() reads `or`, both() reads `and`, inverted() reads `not`, and so on down to operand().
#include <algorithm>
#include <cmath>

#include "compiler/parse/parser.h"

namespace kx::compiler {

// The node starts without children. Whoever attaches them has to call with_height() afterwards,
// directly or through join() or suffixes().
Expr* Parser::node(Expr::Kind kind, Place place) {
  Expr* e = arena_.make<Expr>();
  e->kind = kind;
  e->place = place;
  return e;
}

// A node is one higher than its highest child: a name has height 1, and `a + b` has 2. The
// children need their heights first. The loops of sum(), product() and the like build long chains
// without recursion, so Nesting doesn't notice them. This limit does: 1000 operands joined by +
// reach height 1000, and one more stops the parser.
Expr* Parser::with_height(Expr* e) {
  constexpr int max_height = 1000;
  int below = 0;
  if (e->left) below = e->left->height;
  if (e->right) below = std::max<int>(below, e->right->height);
  for (const Expr* x : e->items) below = std::max<int>(below, x->height);
  if (below >= max_height) stop(e->place.line, u"this expression is too long: split it");
  e->height = uint16_t(below + 1);
  return e;
}

// `place` is the place of the operator, not of the left operand, so a message about height names
// the operator's line.
Expr* Parser::join(Op op, Place place, Expr* left, Expr* right) {
  Expr* e = node(Expr::binary, place);
  e->op = op;
  e->left = left;
  e->right = right;
  return with_height(e);
}

// For a text that has to be one expression and nothing else. Line ends and semicolons around it
// are passed over, and any other word left behind is an error. The result is null after an error,
// as the Stop ends here.
Expr* Parser::single_expression() {
  try {
    skip_line_ends();
    Expr* e = expression();
    skip_line_ends();
    if (!at(Tok::end)) expected(u"an operator");
    return e;
  } catch (Stop) {
    return nullptr;
  }
}

Expr* Parser::expression() {
  const Nesting nesting(*this);  // stops the parser before a text that is nested too deeply uses up the stack
  Expr* e = both();
  while (at(Tok::kw_or)) {
    Place p = place();
    take();
    // What has been read so far becomes the left side, so `a or b or c` is `(a or b) or c`. The
    // other loops over binary operators group in the same way.
    e = join(Op::either, p, e, both());
  }
  return e;
}

Expr* Parser::both() {
  Expr* e = inverted();
  while (at(Tok::kw_and)) {
    Place p = place();
    take();
    e = join(Op::both, p, e, inverted());
  }
  return e;
}

// `not a = b` means `not (a = b)`, since the operand is read by comparison(). To the right of a
// comparison, `not` needs brackets, because sum() doesn't lead here. A row of `not` recurses
// without passing expression(), so it counts its own nesting.
Expr* Parser::inverted() {
  if (!at(Tok::kw_not)) return comparison();
  const Nesting nesting(*this);
  Expr* e = node(Expr::invert, place());
  take();
  e->left = inverted();
  return with_height(e);
}

Expr* Parser::comparison() {
  Expr* e = sum();
  for (;;) {
    Op op;
    switch (look().kind) {
      case Tok::equal: op = Op::equal; break;
      case Tok::not_equal: op = Op::not_equal; break;
      case Tok::less: op = Op::less; break;
      case Tok::less_equal: op = Op::less_equal; break;
      case Tok::greater: op = Op::greater; break;
      case Tok::greater_equal: op = Op::greater_equal; break;
      default: return e;
    }
    Place p = place();
    take();
    // `==` arrives as two words of kind Tok::equal. Without this test, sum() would only report
    // that an expression is missing.
    if (op == Op::equal && at(Tok::equal)) stop(p.line, u"write a single = to compare");
    e = join(op, p, e, sum());
  }
}

Expr* Parser::sum() {
  Expr* e = product();
  while (at(Tok::plus) || at(Tok::minus)) {
    Place p = place();
    Op op = take().kind == Tok::plus ? Op::add : Op::subtract;
    e = join(op, p, e, product());
  }
  return e;
}

Expr* Parser::product() {
  Expr* e = negated();
  while (at(Tok::times) || at(Tok::divide)) {
    Place p = place();
    Op op = take().kind == Tok::times ? Op::multiply : Op::divide;
    e = join(op, p, e, negated());
  }
  return e;
}

// A sign is looser than ^, so `-a ^ 2` is `-(a ^ 2)`. A plus leaves no node in the tree. Each sign
// recurses, hence the Nesting.
Expr* Parser::negated() {
  if (!at(Tok::minus) && !at(Tok::plus)) return power();
  const Nesting nesting(*this);
  Place p = place();
  if (take().kind == Tok::plus) return negated();
  Expr* e = node(Expr::negate, p);
  e->left = negated();
  return with_height(e);
}

// Powers group from the left: `2 ^ 3 ^ 2` is `(2 ^ 3) ^ 2`, which is 64.
Expr* Parser::power() {
  Expr* e = operand();
  while (at(Tok::power)) {
    Place p = place();
    take();
    // A minus may follow ^ directly, but negated() then takes the powers after it as well: `2 ^ -3
    // ^ 2` is `2 ^ (-(3 ^ 2))`. A plus isn't accepted here.
    Expr* exponent = at(Tok::minus) ? negated() : operand();
    e = join(Op::power, p, e, exponent);
  }
  return e;
}

// A value, a name or something in brackets, with the fields, calls and subscripts after it.
Expr* Parser::operand() {
  Place p = place();
  switch (look().kind) {
    case Tok::whole:
    case Tok::decimal:
    case Tok::real:
    case Tok::text:
    case Tok::kw_true:
    case Tok::kw_false: return suffixes(literal());
    case Tok::kw_this: take(); return suffixes(node(Expr::self, p));
    case Tok::kw_parent: take(); return suffixes(node(Expr::parent, p));
    case Tok::kw_create: return suffixes(creation());
    case Tok::kw_super: {
      take();
      Expr* e = node(Expr::ancestor, p);
      if (accept(Tok::open_round)) {
        e->name = need_name(u"the name of an ancestor");
        need(Tok::close_round, u"')'");
      }
      if (!at(Tok::dot)) expected(u"'.' and a function of the ancestor");
      return suffixes(e);
    }
    case Tok::open_round: {
      take();
      // Brackets get no node of their own; only the shape of the tree keeps the grouping.
      Expr* e = expression();
      need(Tok::close_round, u"')'");
      return suffixes(e);
    }
    case Tok::open_curly: {
      take();
      Expr* e = node(Expr::list, p);
      e->items = arguments(Tok::close_curly, u"',' or '}'");
      // A list takes no suffixes, so its height has to be set here.
      return with_height(e);
    }
    case Tok::name: break;
    case Tok::kw_end:  // an enumerated value, as in drag(end)
      if (look(1).kind == Tok::close_round || look(1).kind == Tok::comma) break;
      expected(u"an expression");
    case Tok::kw_event: stop(p.line, u"an event is called with its object: this.event clicked()");
    default: expected(u"an expression");
  }
  // Starts as a plain name and turns into a call when a bracket follows.
  Expr* e = node(Expr::named, p);
  e->name = take().name;
  if (accept(Tok::open_round)) {
    e->kind = Expr::call;
    e->items = arguments(Tok::close_round, u"',' or ')'");
  }
  return suffixes(e);
}

// Fields, functions and items of the expression in front: .name, .name(...) and [...].
Expr* Parser::suffixes(Expr* e) {
  for (;;) {
    // Sets the height of each node once its arguments are in place and before it becomes the left
    // child of the next one. In `a.b.c` the heights are 1, 2 and 3.
    with_height(e);
    if (at(Tok::dot)) {
      e = member(e);
    } else if (at(Tok::open_square)) {
      Expr* item = node(Expr::index, place());
      take();
      item->left = e;
      item->items = arguments(Tok::close_square, u"',' or ']'");
      if (item->items.empty()) stop(item->place.line, u"expected a subscript between [ and ]");
      e = item;
    } else {
      return e;
    }
  }
}

// `post`, `dynamic` and `event` count only when a name follows: o.post(h, 1, 2, 3) is a function.
Expr* Parser::member(Expr* object) {
  take();
  const auto flag_here = [&]() -> uint8_t {
    if (at(Tok::kw_event)) return call_event;
    if (at_word(u"post")) return call_post;
    if (at_word(u"dynamic")) return call_dynamic;
    return 0;
  };
  uint8_t flags = 0;
  // The word before the bracket is always left over as the name: in `o.post post(1)` the first
  // `post` is a flag and the second is the function. Flags can be combined in any order.
  while (flag_here() && look(1).name) {
    flags |= flag_here();
    take();
  }
  if (!look().name) expected(u"the name of a field or function");
  Expr* e = node(Expr::member, place());
  e->name = take().name;
  e->left = object;
  if (accept(Tok::open_round)) {
    e->kind = Expr::call;
    e->flags = flags;
    e->items = arguments(Tok::close_round, u"',' or ')'");
  } else if (flags) {
    expected(u"'(' and the arguments of the call");
  }
  return e;
}

// The caller has taken the opening bracket; the closing one is taken here. An empty list is fine,
// but after a comma another expression must follow.
std::span<Expr*> Parser::arguments(Tok close, const char16_t* wanted) {
  std::vector<Expr*> list;
  if (accept(close)) return {};
  for (;;) {
    // `ref` is no keyword: it counts only when a variable follows.
    bool by_ref = false;
    if (close == Tok::close_round && at_word(u"ref")) {
      // In `f(ref a)` the word is a prefix, while in `f(ref)` or `f(ref + 1)` it is a variable of
      // that name.
      const Tok next = look(1).kind;
      by_ref = next == Tok::name || next == Tok::kw_this || next == Tok::kw_parent;
    }
    if (by_ref) take();
    list.push_back(expression());
    list.back()->by_ref = by_ref;
    if (accept(close)) return arena_.list(list);
    need(Tok::comma, wanted);
  }
}

// create CLASS, or create using TEXT
Expr* Parser::creation() {
  Expr* e = node(Expr::create, place());
  take();
  if (at_word(u"using")) {
    // sum() is called without passing expression(), so a chain of `create using create using ...`
    // has to be counted here.
    const Nesting nesting(*this);
    take();
    e->left = sum();  // looser operators don't make texts
  } else {
    e->name = need_name(u"the name of a class, or 'using' and a text that names it");
  }
  return e;
}

// Whole numbers have the smallest type that holds them.
Expr* Parser::literal() {
  const Token t = take();
  Expr* e = node(Expr::literal, {t.line, t.at});
  Constant* c = arena_.make<Constant>();
  const std::u16string_view word = scanner_.text().substr(t.at, t.length);
  switch (t.kind) {
    case Tok::whole: {
      uint64_t value = 0;
      for (const char16_t c : word) {
        const unsigned digit = c - u'0';
        // Tests before multiplying, so that `value` can't overflow. After 922337203685477580 a
        // digit 7 still fits, and an 8 stops the parser.
        if (value > (uint64_t(INT64_MAX) - digit) / 10)
          stop(t.line, u"%s is too large for a whole number; write %s.0 for a decimal", word, word);
        value = value * 10 + digit;
      }
      c->whole = int64_t(value);
      c->type = type_longlong;
      // Each narrower type that fits replaces the one before: 3000000000 stays a longlong, 40000
      // is a long and 32767 an integer. A minus in front isn't seen here, so the 32768 of `-32768`
      // is a long.
      if (value <= INT32_MAX) c->type = type_long;
      if (value <= INT16_MAX) c->type = type_integer;
      break;
    }
    case Tok::decimal:
      c->type = type_decimal;
      if (!dec_from_string(c->decimal, word)) stop(t.line, u"%s has more than 28 digits", word);
      break;
    case Tok::real:
      c->type = type_double;
      c->real = parse_double(word);
      if (!std::isfinite(c->real)) stop(t.line, u"%s is too large for a double", word);
      break;
    case Tok::text:
      c->type = type_string;
      c->text = text_literal(t);
      break;
    // Every other kind ends up as a boolean, so callers must check that a literal stands here
    // before they call.
    default: c->type = type_boolean; c->whole = t.kind == Tok::kw_true;
  }
  e->type = c->type;
  e->constant = c;
  return e;
}

// A variable, field or item after the ':' of a host variable. It ends at the first blank outside of brackets, since
// text for the database may follow.
Expr* Parser::reference() {
  if (!at(Tok::name) && !at(Tok::kw_this) && !at(Tok::kw_parent)) expected(u"the name of a variable after ':'");
  const Token t = take();
  Expr::Kind kind = Expr::named;
  if (t.kind == Tok::kw_this) kind = Expr::self;
  if (t.kind == Tok::kw_parent) kind = Expr::parent;
  Expr* e = node(kind, {t.line, t.at});
  e->name = t.kind == Tok::name ? t.name : nullptr;
  uint32_t end = t.stop();
  // `end` is the position just after the reference so far. A word that doesn't begin exactly there
  // belongs to the text that follows.
  while (look().at == end) {
    with_height(e);
    // The name must touch the dot, too; otherwise the dot is left for the text that follows.
    if (at(Tok::dot) && look(1).name && look(1).at == end + 1) {
      take();
      Expr* field = node(Expr::member, place());
      field->left = e;
      end = look().stop();
      field->name = take().name;
      e = field;
    } else if (at(Tok::open_square)) {
      Expr* item = node(Expr::index, place());
      take();
      item->left = e;
      std::vector<Expr*> list;
      // arguments() would take the closing bracket itself, but its end is needed below to see
      // whether the next word touches it. Blanks within the brackets do no harm.
      do list.push_back(expression());
      while (accept(Tok::comma));
      if (!at(Tok::close_square)) expected(u"',' or ']'");
      end = take().stop();
      item->items = arena_.list(list);
      e = item;
    } else {
      break;
    }
  }
  return e;
}

}  // namespace kx::compiler
