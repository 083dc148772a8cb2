# Cuts bundles into small inputs, which the fuzzer gets through many times faster: short bundles as they are, and of each
# script a few statements at a time, with its variables and the type that it belongs to. `to` is the folder for them.
function put(text) { printf "%s", text > (file = to "/seed" ++seeds); close(file) }
function put_statements(end) { put(types header variables statements end "\n"); statements = ""; count = 0 }
function put_bundle() { if (bundle != "" && length(bundle) < 2000) put(bundle); bundle = "" }

FNR == 1 { put_bundle() }
{ sub(/(^| +)\/\/.*/, ""); if ($0 == "") next; line = $0 "\n"; sub(/^ +/, "", line); bundle = bundle line }
/^-- .* --$/ { if (types != "") put(types); types = line; header = ""; next }
/^end (event|function|subroutine)/ { put_statements($0); header = ""; next }
header == "" && /^(event|((global|public|private|protected) )?(function|subroutine)) / && !/ (library|native|alias) / {
  header = line; variables = ""; end = "end " ($1 ~ /^(event|function|subroutine)$/ ? $1 : $2); next
}
header == "" { types = types line; next }
/^   [a-z]/ && $1 !~ /^(end|else|elseif|catch|finally)$/ && ++count > 4 { put_statements(end) }
/^   [a-z_0-9()]+ [a-z_0-9]+($|,|\[| =)/ && $1 !~ /^(if|elseif|for|while|end|return|destroy|throw|halt|select|update)$/ {
  variables = variables line; next
}
{ statements = statements line }
END { put_bundle() }
