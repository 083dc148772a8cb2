// Every control in one place. The frame's help line shows which events have run. In this folder:
//    kx compile -o /tmp/gallery.kxl *.sr? && kx run /tmp/gallery.kxl gallery
global type gallery from application
   displayname = "Gallery"
   toolbarframetitle = "Tools"
end type

event open
   open(w_gallery)
end event
