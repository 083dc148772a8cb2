local Import = {}
Import.__index = Import

function Import:split(line, parts)
  local at, count = 1, 0
  local next = line:find(";", 1, true)
  while next do
    count = count + 1
    parts[count] = line:sub(at, next - 1)
    at = next + 1
    next = line:find(";", at, true)
  end
  parts[count + 1] = line:sub(at)
  return count + 1
end

function Import:line(line)
  local parts = {}
  if self:split(line, parts) ~= 5 or not tonumber(parts[1]) then
    self.refused = self.refused + 1
    return
  end
  self.rows[#self.rows + 1] = {
    number = tonumber(parts[1]),
    name = parts[2]:match("^ *(.-) *$"),
    amount = tonumber(parts[3]),
    status = parts[4]:lower(),
    street = parts[5]
  }
end

function Import:total()
  local sum = 0
  for i = 1, #self.rows do
    if self.rows[i].status == "open" then sum = sum + self.rows[i].amount end
  end
  return sum
end

function Import:text()
  local all = {}
  for i = 1, #self.rows do
    local row = self.rows[i]
    all[i] = row.number .. "\t" .. row.name .. "\t" .. row.street .. "\r\n"
  end
  return table.concat(all)
end

local import = setmetatable({rows = {}, refused = 0}, Import)
for i = 1, 20000 do
  import:line(i .. ";Customer " .. i .. ";" .. i % 97 .. ".50;open;Main Street " .. i % 50)
end
import:line("7;wrong")
import:line("x;Smith;1.50;open;")
print(string.format("%d %d %.0f", #import.rows, import.refused, import:total()))
print(#import:text())
