// Compound files, as the script classes omstorage and omstream use them: a small file system in one file, with storages
// for folders and streams for files. docs/storages.md tells more.
//
// A storage is kept alive by the streams, controls and storages that are opened from it. It knows these by plain
// pointers, and each of them takes itself off the storage's list. Results are codes for scripts: 0 for success, and the
// negative ones that runtime/typedef/builtin/ole/automation.decl explains for each function.
#pragma once
#include <memory>
#include <string>
#include <vector>

#include "platform/com/compound/compound.h"
#include "runtime/model/object.h"

namespace kx::ole {

constexpr int16_t other_failure = -9;

class KXROISTORAGE;

// A control in a window that shows a component, and saves it in a storage.
class StoredControl {
 public:
  virtual bool save_in_storage() = 0;  // false: the component couldn't be saved
  virtual void member_moved(std::u16string_view from, std::u16string_view to) = 0;  // to "": it was deleted
  virtual void storage_moved() = 0;    // to another place, where the component must be saved at once
  virtual void storage_cleared() = 0;  // the control must take itself off the storage's list `controls`

 protected:
  ~StoredControl() = default;
};

class KXROISTREAM {
 public:
  ~KXROISTREAM() { Close(); }

  int16_t Open(const std::shared_ptr<KXROISTORAGE>&, std::u16string_view name, uint16_t read_mode, uint16_t share_mode);
  int16_t Close();
  int32_t Read(std::span<std::byte>);  // the number of bytes, or a code
  int32_t Write(std::span<const std::byte>);
  int16_t Seek(int32_t distance, uint16_t origin);
  int16_t Length(int32_t& length) const;
  const std::u16string& name() const { return name_; }

 private:
  std::shared_ptr<KXROISTORAGE> storage_;
  std::shared_ptr<com::Document> document_;
  std::shared_ptr<com::Element> element_;  // null while the stream is closed
  std::u16string name_;
  uint16_t read_mode_ = 0;  // of ids::stgreadmode
  int64_t position_ = 0;    // in bytes
};

// Changes are written when the outermost storage is saved or closed.
class KXROISTORAGE : public std::enable_shared_from_this<KXROISTORAGE> {
 public:
  ~KXROISTORAGE() { let_go(); }

  // Opens a file or, if there is a parent, the parent's member of this name.
  int16_t Open(std::u16string_view name, uint16_t read_mode, uint16_t share_mode, std::shared_ptr<KXROISTORAGE> parent);
  int16_t Save();
  int16_t SaveAs(std::u16string_view name, std::shared_ptr<KXROISTORAGE> parent);
  int16_t Close();  // saves before
  int16_t Clear();  // closes without saving the controls; what streams and members have changed lasts all the same
  int16_t MemberExists(std::u16string_view name, bool& exists) const;
  int16_t MemberDelete(std::u16string_view name);
  int16_t MemberRename(std::u16string_view from, std::u16string_view to);

  const std::u16string& name() const { return name_; }
  bool writable() const { return writable_; }
  const std::shared_ptr<com::Element>& element() const { return element_; }  // null while the storage is closed
  const std::shared_ptr<com::Document>& document() const { return document_; }

  std::vector<StoredControl*> controls;  // that save in this storage

 private:
  friend class KXROISTREAM;
  void take(std::shared_ptr<com::Document>, std::shared_ptr<com::Element>, std::shared_ptr<KXROISTORAGE> parent);
  void let_go();
  bool save_members();
  int16_t open_file(std::u16string_view name, uint16_t share_mode);
  int16_t open_member(std::u16string_view name, uint16_t share_mode, const std::shared_ptr<KXROISTORAGE>& parent);
  void move_dependents();
  int16_t copy_into(const KXROISTORAGE& parent, std::u16string_view name, const std::shared_ptr<com::Element>& copy);
  int16_t refusal_to_change(std::u16string_view member) const;

  std::shared_ptr<com::Document> document_;  // the whole file
  std::shared_ptr<com::Element> element_;    // this storage within the file
  std::shared_ptr<KXROISTORAGE> parent_;     // null for the outermost storage
  std::vector<KXROISTORAGE*> children_;      // the members that are open
  std::vector<KXROISTREAM*> streams_;
  std::u16string name_;
  bool writable_ = false;
};

// The storage behind a script object of the class omstorage; null when it was cleared.
std::shared_ptr<KXROISTORAGE> storage_of(ObThis*, OB_OBJECT_BASE*);

}  // namespace kx::ole
