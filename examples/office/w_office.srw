// The main window of the finished application.
global type w_office from w_frame
   title = "Office"; menuname = "m_office"
end type
