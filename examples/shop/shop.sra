// A day in a small shop: orders come in, the store room gives what it has, and everybody gets an invoice. The shop
// keeps its books in a database, whose file is the command line, so each run is a new day.
global type shop from application
end type

global variables
   n_stock g_stock
end variables

event open (string commandline)
   n_order order
   if commandline = "" then commandline = ":memory:"
   g_stock = create n_stock
   g_stock.open_store(commandline)
   g_stock.put("Door, oak", 189.00, 1)         // what the lorry has brought
   g_stock.put("Hinge, brass", 4.25, 50)
   g_stock.put("Handle", 12.90, 3)

   order = create n_order
   order.customer = "Anna Berg"
   order.add("Door, oak", 1)
   order.add("Hinge, brass", 3)
   order.add("Handle", 1)
   messagebox("", order.invoice())

   order = create n_trade_order               // invoice() calls the discount of this class
   order.customer = "Lund & Sons"
   order.add("Door, oak", 5)                  // more than there are
   order.add("Hinge, brass", 40)
   messagebox("", order.invoice())

   post closing()                             // when this event has ended
end event

subroutine closing ()
   messagebox("", "Left in the store: " + g_stock.summary())
   messagebox("", "Sold since the shop opened: " + string(g_stock.sold()) + " articles")
   g_stock.close_store()
end subroutine
