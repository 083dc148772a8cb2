local SIZE = 13
local Grid = {}
Grid.__index = Grid

function Grid.new()
  local cells = {}
  for x = 1, SIZE do
    cells[x] = {}
    for y = 1, SIZE do cells[x][y] = " " end
  end
  return setmetatable({tried = 0, cells = cells}, Grid)
end

function Grid:solve(list)
  self.words = list
  self:put(list[1], 2, 6, true)
  return self:place(2)
end

function Grid:place(number)
  if number > #self.words then return true end
  if self.tried > 6000 then return false end
  local word, across = self.words[number], number % 2 == 1
  for y = 1, SIZE do
    for x = 1, SIZE do
      if self:fits(word, x, y, across) then
        local saved = self:put(word, x, y, across)
        if self:place(number + 1) then return true end
        self:put(saved, x, y, across)
      end
    end
  end
  return false
end

function Grid:fits(word, x, y, across)
  self.tried = self.tried + 1
  if across then
    if x + #word - 1 > SIZE then return false end
  else
    if y + #word - 1 > SIZE then return false end
  end
  local crossings = 0
  for i = 1, #word do
    local c = self.cells[x][y]
    if c == word:sub(i, i) then
      crossings = crossings + 1
    elseif c ~= " " then
      return false
    end
    if across then x = x + 1 else y = y + 1 end
  end
  return crossings > 0 and crossings < #word
end

function Grid:put(word, x, y, across)
  local before = ""
  for i = 1, #word do
    before = before .. self.cells[x][y]
    self.cells[x][y] = word:sub(i, i)
    if across then x = x + 1 else y = y + 1 end
  end
  return before
end

function Grid:line(y)
  local text = {}
  for x = 1, SIZE do text[x] = self.cells[x][y] end
  return table.concat(text)
end

local words = {"invoice", "customer", "ledger", "tax", "order", "salary", "stock", "credit", "debit", "price", "receipt", "account", "cash", "bank", "rent"}
local placed, tried, solved = 0, 0
for i = 1, 400 do
  local grid = Grid.new()
  local list = {}
  for j = 1, 8 do list[j] = words[(i + j * 4) % 15 + 1] end
  if grid:solve(list) then
    placed = placed + 1
    solved = grid:line(5) .. "/" .. grid:line(6) .. "/" .. grid:line(7)
  end
  tried = tried + grid.tried
end
print(placed .. " " .. tried)
print(solved)
