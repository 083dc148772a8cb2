global type n_reader from nonvisualobject autoinstantiate
end type

external prototypes
function longlong converted (blob data, longlong length, string to, string from, longlong read, ref longlong written, longlong error) library "libglib-2.0.so.0" alias for "g_convert;ansi"
function string text_at (longlong address, longlong offset) library "libglib-2.0.so.0" alias for "g_utf8_offset_to_pointer;ansi"
subroutine g_free (longlong address) library "libglib-2.0.so.0"
end prototypes

public function string text_of (string path, string page)        // null: it can't be read, or isn't in that code page
   string text
   blob data
   longlong found, written                                       // where the library has put the text, and its bytes
   int file = fileopen(path, streammode)
   setnull(text)
   if file = -1 then return text
   filereadex(file, data)
   fileclose(file)
   if len(data) = 0 then return ""                               // an empty file
   found = converted(data, len(data), "UTF-8", page, 0, written, 0)
   if found <> 0 then text = text_at(found, 0)
   g_free(found)
   if len(blob(text, encodingutf8)) <> written then setnull(text)        // a zero has ended it: the file is in UTF-16
   return text
end function
