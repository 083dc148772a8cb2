global type n_answer from internetresult
   string text
end type

public function integer internetdata (blob data)
   text = fromutf8(data)
   return 1
end function
