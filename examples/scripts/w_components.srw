// The short scripts of docs/controls.md, automation.md and reflection.md
global type w_components from window
end type

subroutine plan ()
   ole_1.insertclass("Sample.Note")        // new
   ole_1.insertfile("plan.txt")            // the contents of a file, or the file itself
   ole_1.linkto("plan.txt")                // the same, and it follows the file
   ole_1.activate(inplace)                 // a double click does that, too: see the field `activation`
end subroutine

subroutine keep_plan (long id)
   blob saved = ole_1.objectdata
   updateblob orders set plan = :saved where id = :id;
   selectblob plan into :saved from orders where id = :id;
   ole_1.objectdata = saved
end subroutine

subroutine use_thing ()
   long width, height, n
   oleobject o
   o = create oleobject
   if o.connecttonewobject("Sample.Thing") <> 0 then return
   o.title = "Plan"
   o.pages.item(1).measure(ref width, ref height)
   n = o.cells[2, 3]
   o.disconnectobject()
end subroutine

subroutine describe_counter (oleobject session)
   string id, library_id
   session.connecttonewobject("Quarvelstone.Application")
   session.librarylist = "/opt/shop/shop.kxl"            // several: with ";" between them; also session.machinecode; or by functions: setlibrarylist
   session.generateguid(ref id)
   session.generateguid(ref library_id)
   session.generateregfile(id, "n_counter", "Shop.Counter", 1, 0, "Counts", "counter.reg")
   session.generatetypelib(id, "n_counter", "", 0, 1, 0, "Counts", 0, "", library_id, "/opt/shop/counter.tlb", "counter.reg")
end subroutine

subroutine read_grid (oleobject windows)
   string name, text
   oleobject grid
   windows.connecttonewobject("Quarvelstone.Windows")
   long handles[]
   handles = windows.getwindows()                                  // windows and controls, by their `handle`
   name = windows.getobjectclassname(handles[1])
   grid = windows.getcontrolobject(handles[2], "Quarvelstone.Grid")
   grid.setcurrentrow(3)
   text = grid.getcurrentitemstring()
end subroutine

subroutine list_scripts (nonvisualobject o, string s, long cells[2 to 5])
   classdefinition c
   scriptdefinition scripts[]
   long i
   c = findclassdefinition("n_order")
   scripts = c.scriptlist
   for i = 1 to upperbound(scripts)
      if scripts[i].islocallyscripted then messagebox(scripts[i].name, scripts[i].source)
   end for
   if not isnull(c.findmatchingfunction("add", {"long", "ref string", "long[2 to 5]"})) then o.dynamic add(1, s, cells)
end subroutine

type ole_1 from olecontrol within w_components
   x = 40; y = 200; width = 1000; height = 600
end type

type meter from olecustomcontrol within w_components
  x = 40; y = 40; width = 1000; height = 100; binarykey = "Sample.Gauge"; displayname = "Level"
end type

event changing (long value, ref boolean refuse)     // the control's own events
  refuse = value > 80
end event
