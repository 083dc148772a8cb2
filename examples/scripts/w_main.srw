// Stands for the main window of an application
global type w_main from window
   title = "Shop"
end type
