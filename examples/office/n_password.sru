global type n_password from nonvisualobject autoinstantiate
end type

external prototypes
function string crypt_r (string password, string salt, ref blob room) library "libcrypt.so.1" alias for "crypt_r;ansi"
function string new_salt (string method, longlong rounds, longlong bytes, long count) library "libcrypt.so.1" alias for "crypt_gensalt_ra;ansi"
end prototypes

public function string hash (string password)        // for the table; a different text each time
   blob(32768) room
   return crypt_r(password, new_salt("$y$", 0, 0, 0), room)
end function

public function boolean fits (string password, string stored)
   blob(32768) room                                  // so that several threads can do this at the same time
   return crypt_r(password, stored, room) = stored
end function
