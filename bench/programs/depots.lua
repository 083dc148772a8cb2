local Districts = {}
Districts.__index = Districts

function Districts:add(first, last, depot)
  local items = self.items
  local district = {first = first, last = last, depot = depot, parcels = 0, weight = 0}
  local i = #items
  while i > 0 and items[i].first >= first do
    items[i + 1] = items[i]
    i = i - 1
  end
  items[i + 1] = district
  return district
end

function Districts:find(postcode)
  local items = self.items
  local low, high = 1, #items
  while low <= high do
    local middle = (low + high) // 2
    local district = items[middle]
    if postcode < district.first then
      high = middle - 1
    elseif postcode > district.last then
      low = middle + 1
    else
      return district
    end
  end
  return nil
end

function Districts:split(district)
  local middle = (district.first + district.last) // 2
  self:add(middle + 1, district.last, district.depot .. " B")
  district.last = middle
end

function Districts:fullest()
  local best = self.items[1]
  for i = 2, #self.items do
    if self.items[i].weight > best.weight then best = self.items[i] end
  end
  return best
end

local districts = setmetatable({items = {}}, Districts)
for i = 0, 299 do
  local postcode = 1000 + i * 77 % 300 * 300
  districts:add(postcode, postcode + 279, "Depot " .. i % 25 + 1)
end
local lost = 0
for i = 1, 200000 do
  local postcode = 1000 + i * 7919 % 90000
  local district = districts:find(postcode)
  if district then
    district.parcels = district.parcels + 1
    district.weight = district.weight + i % 30 + 1
    if district.parcels == 500 then districts:split(district) end
  else
    lost = lost + 1
  end
end
local fullest = districts:fullest()
print(#districts.items .. " " .. lost .. " " .. fullest.depot .. " " .. fullest.weight)
