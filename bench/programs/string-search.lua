local text = ("The quick brown fox jumps over the lazy dog, and then it rests for a while. "):rep(10000)
local found, length = 0, 0
for _ = 1, 30 do
  local at = text:find("the lazy", 1, true)
  while at do
    found = found + 1
    at = text:find("the lazy", at + 1, true)
  end
end
for _ = 1, 200000 do
  length = length + #("Dear {name}, your order is on its way. Thank you, {name}!"):gsub("{name}", "Mrs Miller")
end
print(found .. " " .. length)
