local Walker = {}
Walker.__index = Walker
function Walker:go(dx, dy)
  self.x = self.x + dx
  self.y = self.y + dy
end

local w = setmetatable({x = 0.0, y = 0.0, count = 0}, Walker)
for i = 1, 3000000 do
  w:go(1.0, 0.5)
  w.count = w.count + 1
end
print(math.floor(w.x + w.y) + w.count)
