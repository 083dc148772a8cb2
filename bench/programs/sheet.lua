local Sum = {}
Sum.__index = Sum
function Sum:compute(sheet, at)
  local sum = 0
  for i = at - 9, at - 1 do
    local cell = sheet:get(i)
    if type(cell) ~= "string" then sum = sum + cell end
  end
  if at > 10 then sum = sum + sheet:get(at - 10) end
  if sum == self.result then return false end
  self.result = sum
  return true
end
local Sheet = {}
Sheet.__index = Sheet
function Sheet:put(at, what)
  if type(what) == "table" then
    self.sums[at] = what
    self.cells[at] = 0
  else
    self.sums[at] = false
    self.cells[at] = what
  end
end
function Sheet:get(at)
  if self.sums[at] then return self.sums[at].result end
  return self.cells[at]
end
function Sheet:number(at)
  local cell = self:get(at)
  if type(cell) == "string" then return 0 end
  return cell
end
function Sheet:text(at)
  local cell = self:get(at)
  if type(cell) == "number" then return string.format("%.14g", cell) end
  return tostring(cell)
end
function Sheet:compute()
  local again = true
  while again do
    again = false
    for i = 1, #self.sums do
      if self.sums[i] then
        self.steps = self.steps + 1
        if self.sums[i]:compute(self, i) then again = true end
      end
    end
  end
end
local sheet, total = setmetatable({steps = 0, sums = {}, cells = {}}, Sheet), 0.0
for i = 1, 400 do
  if i % 10 == 0 then sheet:put(i, setmetatable({result = 0}, Sum))
  elseif i % 10 == 5 then sheet:put(i, "row " .. string.format("%.14g", i / 10 + 1))
  elseif i % 3 == 0 then sheet:put(i, i / 8)
  else sheet:put(i, i) end
end
for round = 1, 2400 do
  sheet:put((round * 10 + 1) % 400 + 1, round)
  sheet:compute()
  total = total + sheet:number(400)
end
print(string.format("%.14g", total) .. " " .. sheet:text(5) .. " " .. sheet:text(10) .. " " .. sheet:text(3) .. " " .. sheet.steps)
