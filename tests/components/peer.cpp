// Serves the interface of peer.idl with what omniidl and omniORB make of it, and prints its reference.
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <cstring>
#include <string>

#include "peer.hh"

namespace {

std::string text(const Demo::Bytes& bytes) {
  return {reinterpret_cast<const char*>(bytes.get_buffer()), bytes.length()};
}

class Servant : public POA_Demo::Probe {
 public:
  CORBA::Long level() override { return level_; }
  void level(CORBA::Long value) override { level_ = value; }

  char* show(CORBA::Short i, CORBA::Long l, CORBA::Float r, CORBA::Double d, const Demo::Bytes& dec, const char* s,
             CORBA::Boolean b, CORBA::UShort ui, CORBA::ULong ul, const Demo::Bytes& bl, CORBA::Double dt,
             CORBA::Double tm, CORBA::Double day, CORBA::Double fraction, CORBA::Char c, CORBA::LongLong ll) override {
    char line[400];
    std::snprintf(line, sizeof line, "%d %d %g %g %s %s %d %u %u %s %g %g %g %g %02x %lld", i, int(l), r, d,
                  text(dec).c_str(), s, b, ui, unsigned(ul), text(bl).c_str(), dt, tm, day, fraction,
                  static_cast<unsigned char>(c), static_cast<long long>(ll));
    return CORBA::string_dup(line);
  }
  CORBA::Double change(CORBA::Short& i, char*& s, Demo::Bytes& bl, CORBA::Char& c, CORBA::LongLong& ll) override {
    i = CORBA::Short(-i);
    const std::string longer = s + std::string("!");
    CORBA::string_free(s);
    s = CORBA::string_dup(longer.c_str());
    bl.length(bl.length() + 1);
    bl[bl.length() - 1] = 'x';
    c = 'z';
    ll *= 2;
    return 0.5;
  }
  Demo::Point* move(const Demo::Point& p, CORBA::Double by) override {
    auto* moved = new Demo::Point(p);
    moved->x += 1;
    moved->y += by;
    return moved;
  }
  void spread(Demo::Points& all, Demo::Texts& names) override {
    names.length(all.length());
    for (CORBA::ULong i = 0; i < all.length(); ++i) names[i] = all[i].name;
    all.length(all.length() + 1);
  }
  CORBA::Long sum(const Demo::Grid g) override { return g[0][0] + 10 * g[0][2] + 100 * g[1][0]; }
  Demo::Bytes* echo(const Demo::Bytes& given) override { return new Demo::Bytes(given); }
  Demo::Size* other_size(const Demo::Size& given) override {
    auto* const other = new Demo::Size;
    if (given._d() == 1) other->name((std::to_string(given.cm()) + " cm").c_str());
    else other->cm(CORBA::Long(std::strlen(given.name())));
    return other;
  }
  Demo::Probe_ptr another(Demo::Probe_ptr previous) override {
    auto* const made = new Servant;
    if (!CORBA::is_nil(previous)) made->level_ = previous->level() + 1;
    return made->_this();
  }
  char* either__N(const char* a, const char* b, CORBA::ULong marks, CORBA::Boolean none, CORBA::Boolean a_null,
                  CORBA::Boolean b_null, CORBA::ULong& back, CORBA::Boolean& null, CORBA::Boolean& same_a,
                  CORBA::Boolean& same_b) override {
    if (marks != 3 || none) throw CORBA::MARSHAL();
    back = marks;
    same_a = a_null;
    same_b = b_null;
    null = a_null && b_null;
    return CORBA::string_dup(a_null ? b : a);
  }
  void refuse() override { throw Demo::Refused("no", 2.5); }
  void forbid() override { throw CORBA::NO_PERMISSION(); }
  void count() override { ++counted_; }
  CORBA::Long counted() override { return counted_; }
  void die() override { _exit(1); }

 private:
  std::atomic<int> level_ = 0, counted_ = 0;
};

}  // namespace

int main(int count, char** words) {
  const CORBA::ORB_var orb = CORBA::ORB_init(count, words);
  const CORBA::Object_var root = orb->resolve_initial_references("RootPOA");
  PortableServer::POAManager_var(PortableServer::POA_var(PortableServer::POA::_narrow(root))->the_POAManager())
      ->activate();
  std::puts(CORBA::String_var(orb->object_to_string(Demo::Probe_var((new Servant)->_this()))));
  std::fflush(stdout);
  pause();
}
