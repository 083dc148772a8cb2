global type n_text from richtextedit
end type

public function boolean load (string rtf)           // replaces the text, and all that could be undone
   string path = f_data_folder() + "/text-" + string(handle(getapplication())) + ".rtf"      // the process has its own
   int file
   if isnull(rtf) or rtf = "" then rtf = "{\rtf1\margl1440\margr1440\margt1440\margb1440}"     // otherwise the old margins stay
   try
      file = fileopen(path, textmode, write, lockreadwrite, replace, encodingutf16le)
      filewriteex(file, rtf)
      fileclose(file)
      return insertdocument(path, true) = 1
   finally
      filedelete(path)
   end try
end function

public function string content ()                   // as load takes it: copyrtf leaves out the end of the last paragraph
   string rtf = copyrtf(false)
   return left(rtf, len(rtf) - 1) + "\par}"
end function
