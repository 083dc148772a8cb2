// A small shop, which keeps its books in shop.db in the current folder. On a desktop it opens its frame; without one
// it books the day's mail orders and writes the sales report.
global type shop from application
   displayname = "Shop"
   zqmessagetitle = "Shop"
end type

global variables
   n_books g_books
end variables

event open
   g_books = create n_books
   g_books.open_books("shop.db")
   if is_set("DISPLAY") or is_set("WAYLAND_DISPLAY") then
      open(w_shop)
   else
      batch()
   end if
end event

event close
   disconnect;
end event

subroutine batch ()
   datastore report
   mail_order("Anna Berg", "Hinge, brass", 3)
   mail_order("Lund & Sons", "Door, oak", 50)         // more than there are
   mail_order("Lund & Sons", "Handle", 2)

   report = create datastore
   report.dataobject = "d_sales"
   report.settransobject(sqlca)
   report.retrieve()
   messagebox("", "Sold since the shop opened: " + string(report.getitemdecimal(1, "total"), "#,##0.00"))
   if report.saveas("sales.pdf", pdffile, false) = 1 then
      messagebox("", "The report is in " + getcurrentdirectory() + "/sales.pdf")
   else
      messagebox("", "The report can't be written: " + report.describe("ravelin.error"))
   end if
end subroutine

subroutine mail_order (string customer, string name, long quantity)
   long article
   select id into :article from article where name = :name;
   try
      decimal amount = g_books.sell(customer, article, quantity, today())
      messagebox("", customer + " pays " + string(amount, "#,##0.00") + " for " + string(quantity) + " x " + name)
   catch (n_refusal refusal)
      messagebox("", customer + " must wait for " + name + ". " + refusal.text)
   end try
end subroutine

function boolean is_set (string variable)
   contextkeyword environment
   string values[]
   getcontextservice("Keyword", environment)
   if environment.getcontextkeywords(variable, values) = 1 then return values[1] <> ""
   return false
end function
