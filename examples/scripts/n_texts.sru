// The short scripts of docs/recipes/values.md
global type n_texts from nonvisualobject
end type

external prototypes
function string base64 (blob data, longlong length) library "libglib-2.0.so.0" alias for "g_base64_encode;ansi"
function string checksum (long kind, blob data, longlong length) library "libglib-2.0.so.0" alias for "g_compute_checksum_for_data;ansi"
end prototypes

function datetime later (datetime start, long minutes)
   datetime finish
   long seconds
   seconds = secondsafter(time("0:00"), time(start)) + minutes * 60
   finish = datetime(relativedate(date(start), seconds / 86400), relativetime(time("0:00"), mod(seconds, 86400)))
   return finish
end function

function string in_turkish (string text)
   string capitals, small
   capitals = upper(f_replace(f_replace(text, "i", "İ"), "ı", "I"))         // "iğne ısı" becomes "İĞNE ISI"
   small = lower(f_replace(f_replace(text, "I", "ı"), "İ", "i"))
   return capitals + small
end function

function long throw_dice ()
   long dice
   randomize(0)                                         // once in a program
   dice = rand(6)                                       // 1 to 6
   return dice
end function

function datetime moment_here ()
   datetime moment
   select datetime('now') into :moment;                 // now, in UTC
   select datetime(:moment, 'localtime') into :moment;  // in the user's zone; 'utc' leads back
   commit;
   return moment
end function

function string checksum_of_abc ()
   string text
   blob data = toutf8("ABC")                            // or a whole file
   text = base64(data, len(data))                       // QUJD
   text = checksum(2, data, len(data))                  // SHA-256; 0 is MD5, 1 SHA-1
   return text
end function

function string name_of (datastore names, string code)
   string name
   long row
   row = names.find("key = " + f_quoted(code, "'"), 1, names.rowcount())
   if row > 0 then name = names.getitemstring(row, "value")
   return name
end function
