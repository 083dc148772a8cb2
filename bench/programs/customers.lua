local Customer = {}
Customer.__index = Customer

function Customer:before(other)
  if self.name == other.name then return self.turnover < other.turnover end
  return self.name < other.name
end

local List = {}
List.__index = List

local function middle_of(a, b) return (a + b - (a + b) % 2) / 2 end

function List:fill(from)
  self.items = {}
  for i = 1, #from do self.items[i] = from[i] end
end

function List:order(first, last)
  local items, i, j = self.items, first, last
  local middle = items[middle_of(first, last)]
  while i <= j do
    while items[i]:before(middle) do i = i + 1 end
    while middle:before(items[j]) do j = j - 1 end
    if i <= j then
      items[i], items[j] = items[j], items[i]
      i = i + 1
      j = j - 1
    end
  end
  if first < j then self:order(first, j) end
  if i < last then self:order(i, last) end
end

function List:of_town(town)
  local found = {}
  for i = 1, #self.items do
    if self.items[i].town == town then found[#found + 1] = self.items[i] end
  end
  return found
end

function List:turnover(list)
  local sum = 0
  for i = 1, #list do sum = sum + list[i].turnover end
  return sum
end

function List:position(name)
  local first, last = 1, #self.items
  while first < last do
    local middle = middle_of(first, last)
    if self.items[middle].name < name then first = middle + 1 else last = middle end
  end
  return first
end

local customers, towns, seed = {}, {"york", "bath", "leeds", "derby", "ely"}, 5
for i = 1, 3000 do
  seed = (seed * 1221 + 7) % 65537
  customers[i] = setmetatable({
    name = string.char(97 + seed % 26) .. string.char(97 + seed % 23) .. string.char(97 + i % 26),
    town = towns[seed % 5 + 1],
    turnover = seed % 1000
  }, Customer)
end
local list, sum, chosen = setmetatable({}, List), 0, nil
for i = 1, 50 do
  list:fill(customers)
  list:order(1, #list.items)
  chosen = list:of_town(towns[i % 5 + 1])
  sum = sum + #chosen + list:turnover(chosen) + list:position("mmm")
end
print(string.format("%d %s", sum, chosen[1].name))
