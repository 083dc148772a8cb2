// The short scripts of docs/recipes/files.md and docs/functions.md
global type n_files from nonvisualobject
public:
   long lines                                           // how many were read
   decimal(2) total
end type

external prototypes
function long put_line (string text) library "libc.so.6" alias for "puts;ansi"
function long flush (longlong file) library "libc.so.6" alias for "fflush"
end prototypes

subroutine take (string line)
   lines++
end subroutine

subroutine read_lines ()
   int file
   long result
   string line
   string path, name                               // "/home/ann/orders.txt" and "orders.txt"
   if getfileopenname("Which orders?", path, name, "txt", "Texts,*.txt,All files,*.*") <> 1 then return
   file = fileopen(path)                           // for reading lines; -1: it can't be opened
   result = filereadex(file, line)                 // a long
   while result >= 0                               // 0 is an empty line
      if line <> "" then take(line)
      result = filereadex(file, line)
   end while
   fileclose(file)
   if result <> -100 then messagebox(name, "Only a part of the file could be read.")       // -100 is the end
end subroutine

subroutine write_lines ()
   int file
   file = fileopen("report.txt", linemode, write, lockreadwrite, replace, encodingutf8)      // append: adds to the file
   filewriteex(file, "Paid: " + string(total))     // a line
   fileclose(file)
end subroutine

subroutine write_in_utf8 ()
   int file
   filedelete("report.txt")
   file = fileopen("report.txt", linemode, write, lockreadwrite, replace, encodingutf8)
   fileclose(file)
end subroutine

subroutine read_whole ()
   int file
   string text
   blob bytes
   file = fileopen("letter.txt", textmode)         // a text
   filereadex(file, text)
   fileclose(file)
   file = fileopen("photo.jpg", streammode)        // bytes
   filereadex(file, bytes)
   fileclose(file)
   lines = len(text) + len(bytes)
end subroutine

subroutine measure ()
   string folder, names[]
   long i
   if getfileopenname("Which files?", folder, names, "txt", "All files,*.*") <> 1 then return
   for i = 1 to upperbound(names)
      messagebox(names[i], string(filelength(folder + "/" + names[i])) + " bytes")
   end for
end subroutine

subroutine tidy ()
   if not directoryexists("old") then createdirectory("old")
   if fileexists("report.txt") then filecopy("report.txt", "old/report.txt", true)      // true: replaces an existing one
   filemove("report.txt", "march.txt")             // renames it, or moves it to another folder
   filedelete("march.txt")
end subroutine

subroutine remember (singlelineedit sle_search)
   string search = "all"                      // the default, if there is no such value yet
   registryget("HKEY_CURRENT_USER\Software\Shop", "search", search)
   registryset("HKEY_CURRENT_USER\Software\Shop", "search", sle_search.text)
end subroutine

subroutine begin (string commandline)
   if commandline = "" then open(w_main)
   if left(commandline, 6) = "report" then f_report(mid(commandline, 8))
end subroutine

subroutine use_ini_file ()
   string printer
   printer = profilestring("shop.ini", "printing", "labels", "PDF")          // labels=... below [printing]; otherwise "PDF"
   setprofilestring("shop.ini", "printing", "labels", "Zebra")
end subroutine

subroutine greet ()
   contextkeyword environment
   string values[]
   getcontextservice("Keyword", environment)
   if environment.getcontextkeywords("USER", values) = 1 then messagebox("", "Hello " + values[1])
end subroutine

function string this_computer ()
   int file
   string computer
   environment machine = create environment
   getenvironment(machine)                             // machine.screenwidth, machine.osmajorrevision ...
   file = fileopen("/etc/hostname", linemode, read, shared)
   fileread(file, computer)
   fileclose(file)
   return computer
end function

function int byte_of (blob b, long i)
   blob zero
   int n
   zero = blobmid(blob("a"), 2, 1)                 // the second of the two bytes of a UTF-16 "a"
   n = integer(blobmid(b, i, 1) + zero)            // byte i of the blob b
   return n
end function

subroutine check_order ()
   string reason
   if xmlparsefile("order.xml", reason) <> 0 then messagebox("Order", reason)
end subroutine

subroutine print_done ()
   put_line("Done")
   flush(0)                                        // at once, also into a file or to another program
end subroutine

subroutine import_turkish (datastore entries)
   n_reader reader
   entries.importstring(csvfile, reader.text_of("entries.csv", "CP1254"), 2)      // without the headings
end subroutine

subroutine exchange (datastore rows)
   long count
   rows.saveas("articles.csv", csvfile, true)                   // true: with the names of the columns above; also xmlfile, dbase3file
   count = rows.importfile("articles.csv", 2)                   // from line 2 on, after the existing rows; -1: none
   if count < 0 then messagebox("Import", rows.describe("ravelin.error"))
end subroutine

subroutine write_tables (datastore rows)
   rows.saveas("sales.csv", csvfile, true, encodingutf8)                           // 1234.50 and 2027-04-05
   rows.saveasformattedtext("sales.csv", encodingutf8, ";", '"', "~r~n", true)     // as shown: 1.234,50 and 05.04.2027
end subroutine

subroutine convert (datastore rows)
   string office = "LC_ALL=C soffice --headless '-env:UserInstallation=file://" + f_data_folder() + "/office' "
   wait_for(office + "--convert-to xlsx --infilter=CSV:44,34,76 sales.csv")
   filedelete("prices.csv")                            // otherwise a failure, which LibreOffice doesn't report, would leave the old one
   wait_for(office + "--convert-to csv:'Text - txt - csv (StarCalc)':44,34,76,1,,0,false,true,false prices.xlsx")
   rows.importfile("prices.csv", 2)                    // without the headings
end subroutine

function string customers_as_json ()
   string json
   select json_group_array(json_object('name', name, 'city', city)) into :json from customer;
   commit;
   return json
end function
