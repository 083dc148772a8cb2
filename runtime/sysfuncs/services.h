// What a program that embeds the machine can offer to scripts through getcontextservice. The functions of HostService
// answer 0, or a negative status; the status service_absent leaves the answer to the runtime.
#pragma once
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "runtime/model/session.h"

namespace kx {

constexpr int32_t service_absent = int32_t(0x80004001);
constexpr int32_t service_failed = int32_t(0x80004005);

// What the host does for an object of class contextinformation, contextkeyword or inet.
class HostService {
 public:
  virtual ~HostService() = default;

  enum Text { name, short_name, company_name, version_name };
  enum Version { major, minor, fixes };
  virtual int32_t getText(ObThis*, Text, std::u16string&) { return service_absent; }
  virtual int32_t getVersion(ObThis*, Version, int16_t&) { return service_absent; }
  virtual int32_t getHostObject(ObThis*, OB_OBJECT_BASE*&) { return service_absent; }

  virtual int32_t getKeywords(ObThis*, std::u16string_view /*keyword*/, std::vector<std::u16string>&) {
    return service_absent;
  }

  // The host hands what arrives to the result object with deliver_internet_result, now or later.
  virtual int32_t getUrl(ObThis*, std::u16string_view /*url*/, OB_OBJECT_BASE* /*result*/) { return service_absent; }
  virtual int32_t postUrl(ObThis*, std::u16string_view /*url*/, std::span<const uint8_t> /*data*/,
                          std::u16string_view /*headers*/, OB_OBJECT_BASE* /*result*/) {
    return service_absent;
  }
  virtual int32_t hyperlinkToUrl(ObThis*, std::u16string_view /*url*/) { return service_absent; }
};

// A server of components, as its components see it through "TransactionServer" and "ErrorLogging".
class ComponentHost {
 public:
  virtual ~ComponentHost() = default;

  enum Kind : int16_t { activex = 0, tamrix = 1, mts = 2, ejb = 3, application = 4, server = 5 };
  virtual Kind kind() const = 0;
  virtual void log(ObThis*, std::u16string_view text) = 0;

  // With a vote, the running call says what is to become of its transaction. False when the vote doesn't count.
  enum Vote { set_complete, set_abort, enable_commit, disable_commit };
  virtual bool vote(ObThis*, Vote) { return false; }
  virtual bool isInTransaction(ObThis*) { return false; }
  virtual bool isTransactionAborted(ObThis*) { return false; }
  // A call is running whose work is kept or dropped as a whole, so its scripts can't turn on autocommit.
  virtual bool refusesAutocommit() { return false; }

  virtual bool isSecurityEnabled(ObThis*) { return false; }
  virtual bool isCallerInRole(ObThis*, std::u16string_view /*role*/) { return false; }
  // These two begin and end acting in the caller's name, where the host can do that. They answer 0, or a negative
  // status.
  virtual int16_t impersonateClient(ObThis*) { return -1; }
  virtual int16_t revertToSelf(ObThis*) { return -1; }
  virtual bool isImpersonating(ObThis*) { return false; }

  // These two make or find another component of this host, for a script's variable of the class `class_name`. They
  // answer 0, or a negative status. Where `component` or `interface` is null, the class says which component is meant.
  // Hosts of kind mts aren't asked: their scripts get automation objects.
  virtual int32_t createInstance(ObThis*, std::u16string_view /*component*/, std::u16string_view /*class_name*/,
                                 OB_OBJECT_BASE*&) {
    return -1;
  }
  virtual int32_t lookup(ObThis*, std::u16string_view /*class_name*/, const std::u16string* /*component*/,
                         const std::u16string* /*interface*/, OB_OBJECT_BASE*&) {
    return -1;
  }
};
// The service "ContextInformation" for a host of this kind. It only tells the host's names.
std::shared_ptr<HostService> host_information(ComponentHost::Kind);

// A host sets such an object for a session. Calls of getcontextservice by the session's scripts go to it first.
class HostContext {
 public:
  virtual ~HostContext() = default;
  // A new object of a class that descends from the built-in class `service`. `asking` is the object whose script wants
  // it. Null leaves the answer to the runtime.
  virtual OB_OBJECT_BASE* getService(ObThis*, std::u16string_view name, OB_OBJECT_BASE* asking) = 0;
  virtual ComponentHost* componentHost() { return nullptr; }  // null: the application is no component
};

// The object that an application without a host gets for a service's name; null when there is no such service. The
// service "inet" is there only `with_internet`, which sessions with restrictions may lack.
OB_OBJECT_BASE* make_script_service(ObThis*, std::u16string_view name, bool with_internet);
void ob_set_session_icontext(ObThis*, std::shared_ptr<HostContext>);
std::shared_ptr<HostContext> session_context(ObThis*);
// From now on, the functions of an object of class contextinformation, contextkeyword or inet ask this service of the
// host first; null: none. The service lives as long as the object. False for an object of another class.
bool set_host_service(ObThis*, OB_OBJECT_BASE* object, std::shared_ptr<HostService>);
// Hands the data to an internetresult, by calling its function internetdata. Answers whether that function ran.
bool deliver_internet_result(ObThis*, OB_OBJECT_BASE* result, std::span<const uint8_t> data);

}  // namespace kx
