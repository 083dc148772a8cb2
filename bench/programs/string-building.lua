local parts, found = {}, 0
for i = 1, 200000 do parts[i] = i .. "," end
local text = table.concat(parts)
for i = 1, 200000 do
  local part = text:sub(i, i + 5)
  if part:find("7", 1, true) then found = found + #part:upper() end
end
print(#text .. " " .. found)
