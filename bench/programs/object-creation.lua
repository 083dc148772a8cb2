local Counter = {}
Counter.__index = Counter
function Counter:add(by)
  self.total = self.total + by
  return self.total
end

local sum = 0
for i = 1, 10000000 do
  local c = setmetatable({total = 0}, Counter)
  c:add(i)
  c:add(1)
  sum = sum + c.total
end
print(sum)
