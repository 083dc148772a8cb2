// Which system event a message runs.
#include <array>

#include "platform/message/message.h"
#include "runtime/events/system_events.h"

namespace kx {
namespace {

struct Row {
  uint16_t message;
  SystemEvent event;
};

// clang-format off
// Messages that mean the same to all windows and controls.
constexpr Row common_rows[] = {
    {0x003, kxm_move}, {0x005, kxm_size}, {0x006, kxm_activate}, {0x007, kxm_setfocus}, {0x008, kxm_killfocus},
    {0x00A, kxm_enable}, {0x00B, kxm_setredraw}, {0x00C, kxm_settext}, {0x00D, kxm_gettext}, {0x00E, kxm_gettextlength},
    {0x00F, kxm_paint}, {0x010, kxm_close}, {0x011, kxm_queryendsession}, {0x012, kxm_quit}, {0x013, kxm_queryopen},
    {0x014, kxm_erasebkgnd}, {0x015, kxm_syscolorchange}, {0x016, kxm_endsession}, {0x017, kxm_systemerror},
    {0x018, kxm_showwindow}, {0x019, kxm_ctlcolor}, {0x01A, kxm_wininichange}, {0x01B, kxm_devmodechange},
    {0x01C, kxm_activateapp}, {0x01D, kxm_fontchange}, {0x01E, kxm_timechange}, {0x01F, kxm_cancelmode},
    {0x020, kxm_setcursor}, {0x021, kxm_mouseactivate}, {0x022, kxm_childactivate}, {0x023, kxm_queuesync},
    {0x024, kxm_getminmaxinfo}, {0x027, kxm_iconerasebkgnd}, {0x028, kxm_nextdlgctl}, {0x02A, kxm_spoolerstatus},
    {0x02B, kxm_drawitem}, {0x02C, kxm_measureitem}, {0x02D, kxm_deleteitem}, {0x02E, kxm_vkeytoitem},
    {0x02F, kxm_chartoitem}, {0x030, kxm_setfont}, {0x031, kxm_getfont}, {0x037, kxm_querydragicon},
    {0x039, kxm_compareitem}, {0x041, kxm_compacting}, {0x044, kxm_commnotify}, {0x046, kxm_windowposchanging},
    {0x047, kxm_windowposchanged}, {0x04E, kxm_notify}, {0x07B, kxm_contextmenu}, {0x081, kxm_nccreate},
    {0x082, kxm_ncdestroy}, {0x083, kxm_nccalcsize}, {0x084, kxm_nchittest}, {0x085, kxm_ncpaint},
    {0x086, kxm_ncactivate}, {0x087, kxm_getdlgcode}, {0x0A0, kxm_ncmousemove}, {0x0A1, kxm_nclbuttondown},
    {0x0A2, kxm_nclbuttonup}, {0x0A3, kxm_nclbuttondblclk}, {0x0A4, kxm_ncrbuttondown}, {0x0A5, kxm_ncrbuttonup},
    {0x0A6, kxm_ncrbuttondblclk}, {0x0A7, kxm_ncmbuttondown}, {0x0A8, kxm_ncmbuttonup}, {0x0A9, kxm_ncmbuttondblclk},
    {0x100, kxm_keydown}, {0x101, kxm_keyup}, {0x102, kxm_char}, {0x103, kxm_deadchar}, {0x104, kxm_syskeydown},
    {0x105, kxm_syskeyup}, {0x106, kxm_syschar}, {0x107, kxm_sysdeadchar}, {0x110, kxm_initdialog},
    {0x111, kxm_command}, {0x112, kxm_syscommand}, {0x113, kxm_timer}, {0x114, kxm_hscroll}, {0x115, kxm_vscroll},
    {0x116, kxm_initmenu}, {0x117, kxm_initmenupopup}, {0x11F, kxm_menuselect}, {0x120, kxm_menuchar},
    {0x121, kxm_enteridle}, {0x200, kxm_mousemove}, {0x201, kxm_lbuttondown}, {0x202, kxm_lbuttonup},
    {0x203, kxm_lbuttondblclk}, {0x204, kxm_rbuttondown}, {0x205, kxm_rbuttonup}, {0x206, kxm_rbuttondblclk},
    {0x207, kxm_mbuttondown}, {0x208, kxm_mbuttonup}, {0x209, kxm_mbuttondblclk}, {0x210, kxm_parentnotify},
    {0x220, kxm_mdicreate}, {0x221, kxm_mdidestroy}, {0x222, kxm_mdiactivate}, {0x223, kxm_mdirestore},
    {0x224, kxm_mdinext}, {0x225, kxm_mdimaximize}, {0x226, kxm_mditile}, {0x227, kxm_mdicascade},
    {0x228, kxm_mdiiconarrange}, {0x229, kxm_mdigetactive}, {0x230, kxm_mdisetmenu}, {0x233, kxm_dropfiles},
    {0x300, kxm_cut}, {0x301, kxm_copy}, {0x302, kxm_paste}, {0x303, kxm_clear}, {0x304, kxm_undo},
    {0x305, kxm_renderformat}, {0x306, kxm_renderallformats}, {0x307, kxm_destroyclipboard}, {0x308, kxm_drawclipboard},
    {0x309, kxm_paintclipboard}, {0x30A, kxm_vscrollclipboard}, {0x30B, kxm_sizeclipboard},
    {0x30C, kxm_askcbformatname}, {0x30D, kxm_changecbchain}, {0x30E, kxm_hscrollclipboard},
    {0x30F, kxm_querynewpalette}, {0x310, kxm_paletteischanging}, {0x311, kxm_palettechanged}, {0x381, kxm_rcresult},
    {0x382, kxm_hookrcresult}, {0x383, kxm_globalrcchange}, {0x384, kxm_skb}, {0x385, kxm_heditctl},
    {0x3A0, kxm_mmjoy1move}, {0x3A1, kxm_mmjoy2move}, {0x3A2, kxm_mmjoy1zmove}, {0x3A3, kxm_mmjoy2zmove},
    {0x3B5, kxm_mmjoy1buttondown}, {0x3B6, kxm_mmjoy2buttondown}, {0x3B7, kxm_mmjoy1buttonup},
    {0x3B8, kxm_mmjoy2buttonup}, {0x3B9, kxm_mmmcinotify}, {0x3BB, kxm_mmwomopen}, {0x3BC, kxm_mmwomclose},
    {0x3BD, kxm_mmwomdone}, {0x3BE, kxm_mmwimopen}, {0x3BF, kxm_mmwimclose}, {0x3C0, kxm_mmwimdata},
    {0x3C1, kxm_mmmimopen}, {0x3C2, kxm_mmmimclose}, {0x3C3, kxm_mmmimdata}, {0x3C4, kxm_mmmimlongdata},
    {0x3C5, kxm_mmmimerror}, {0x3C6, kxm_mmmimlongerror}, {0x3C7, kxm_mmmomopen}, {0x3C8, kxm_mmmomclose},
    {0x3C9, kxm_mmmomdone}, {0x3E0, kxm_ddeinitiate}, {0x3E1, kxm_ddeterminate}, {0x3E2, kxm_ddeadvise},
    {0x3E3, kxm_ddeunadvise}, {0x3E4, kxm_ddeack}, {0x3E5, kxm_ddedata}, {0x3E6, kxm_dderequest}, {0x3E7, kxm_ddepoke},
    {0x3E8, kxm_ddeexecute},
};

// Messages to a control `ravelin`.
constexpr Row ravelin_rows[] = {
    {1302, kxm_zqescape}, {1324, kxm_zqscrollhome}, {1325, kxm_zqscrolllinehome}, {1326, kxm_zqscrollend},
    {1327, kxm_zqscrolllineend}, {1346, kxm_zqclosedropdown},
};

// The messages of these controls are numbered from WM_USER on without a gap: the first event is that of WM_USER.
constexpr SystemEvent of_buttons[] = {
    kxm_bmgetcheck, kxm_bmsetcheck, kxm_bmgetstate, kxm_bmsetstate, kxm_bmsetstyle,
};
constexpr SystemEvent of_combo_boxes[] = {
    kxm_cbgeteditsel, kxm_cblimittext, kxm_cbseteditsel, kxm_cbaddstring, kxm_cbdeletestring, kxm_cbdir, kxm_cbgetcount,
    kxm_cbgetcursel, kxm_cbgetlbtext, kxm_cbgetlbtextlen, kxm_cbinsertstring, kxm_cbresetcontent, kxm_cbfindstring,
    kxm_cbselectstring, kxm_cbsetcursel, kxm_cbshowdropdown, kxm_cbgetitemdata, kxm_cbsetitemdata,
    kxm_cbgetdroppedcontrolrect, kxm_cbsetitemheight, kxm_cbgetitemheight, kxm_cbsetextendedui, kxm_cbgetextendedui,
    kxm_cbgetdroppedstate, kxm_cbfindstringexact,
};
constexpr SystemEvent of_edits[] = {
    kxm_emgetsel, kxm_emsetsel, kxm_emgetrect, kxm_emsetrect, kxm_emsetrectnp, kxm_emscroll, kxm_emlinescroll, kxm_none,
    kxm_emgetmodify, kxm_emsetmodify, kxm_emgetlinecount, kxm_emlineindex, kxm_emsethandle, kxm_emgethandle,
    kxm_emgetthumb, kxm_none, kxm_none, kxm_emlinelength, kxm_emreplacesel, kxm_emsetfont, kxm_emgetline,
    kxm_emlimittext, kxm_emcanundo, kxm_emundo, kxm_emfmtlines, kxm_emlinefromchar, kxm_emsetwordbreak,
    kxm_emsettabstops, kxm_emsetpasswordchar, kxm_ememptyundobuffer, kxm_emgetfirstvisibleline, kxm_emsetreadonly,
    kxm_emsetwordbreakproc, kxm_emgetwordbreakproc, kxm_emgetpasswordchar,
};
constexpr SystemEvent of_list_boxes[] = {
    kxm_none, kxm_lbaddstring, kxm_lbinsertstring, kxm_lbdeletestring, kxm_none, kxm_lbresetcontent, kxm_lbsetsel,
    kxm_lbsetcursel, kxm_lbgetsel, kxm_lbgetcursel, kxm_lbgettext, kxm_lbgettextlen, kxm_lbgetcount, kxm_lbselectstring,
    kxm_lbdir, kxm_lbgettopindex, kxm_lbfindstring, kxm_lbgetselcount, kxm_lbgetselitems, kxm_lbsettabstops,
    kxm_lbgethorizontalextent, kxm_lbsethorizontalextent, kxm_lbsetcolumnwidth, kxm_none, kxm_lbsettopindex,
    kxm_lbgetitemrect, kxm_lbgetitemdata, kxm_lbsetitemdata, kxm_lbselitemrange, kxm_none, kxm_none,
    kxm_lbsetcaretindex, kxm_lbgetcaretindex, kxm_lbsetitemheight, kxm_lbgetitemheight, kxm_lbfindstringexact,
};
// clang-format on

constexpr auto common = [] {  // by the message's number
  std::array<SystemEvent, WM_USER> map;
  map.fill(kxm_none);
  for (const Row& row : common_rows) map[row.message] = row.event;
  return map;
}();

SystemEvent at(std::span<const SystemEvent> map, uint32_t index) { return index < map.size() ? map[index] : kxm_none; }

SystemEvent of_ravelin(uint32_t message) {
  for (const Row& row : ravelin_rows)
    if (row.message == message) return row.event;
  return kxm_none;
}

}  // namespace

SystemEvent FN_SysEvtFromMsg(uint32_t message, MessageFamily family) {
  if (message < WM_USER) return common[message];
  const uint32_t index = message - WM_USER;
  switch (family) {
    case MessageFamily::none: break;
    case MessageFamily::custom:
      if (index <= kxm_custom75 - kxm_custom01) return SystemEvent(kxm_custom01 + index);
      return kxm_none;
    case MessageFamily::button: return at(of_buttons, index);
    case MessageFamily::combo_box: return at(of_combo_boxes, index);
    case MessageFamily::edit: return at(of_edits, index);
    case MessageFamily::list_box: return at(of_list_boxes, index);
    case MessageFamily::ravelin: return of_ravelin(message);
  }
  return kxm_none;
}

}  // namespace kx
