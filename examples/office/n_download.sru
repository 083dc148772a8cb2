global type n_download from internetresult
   string path
end type

public function integer internetdata (blob data)
   runtimeerror e
   int file = fileopen(path, streammode, write, lockreadwrite, replace)
   long written = filewriteex(file, data)
   fileclose(file)
   if written = len(data) then return 1
   e = create runtimeerror
   e.text = path + " couldn't be written."
   throw e                                          // geturl returns 1 whatever this function returns
end function
