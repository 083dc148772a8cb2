local function class(name, parent)
  local c = setmetatable({name = name}, parent)
  c.__index = c
  return c
end
local function new(class, fields)
  fields.x, fields.y = 0, 0
  return setmetatable(fields, class)
end

local Shape = class("n_shape")
function Shape:move(dx, dy)
  self.x = self.x + dx
  self.y = self.y + dy
end
function Shape:describe(indent) return indent .. self.name .. " " .. self.note end

local Circle = class("n_circle", Shape)
function Circle:area()
  self.note = self.radius
  return 3.14159 * self.radius * self.radius
end

local Box = class("n_box", Shape)
function Box:area()
  self.note = "wide"
  if self.height > self.width then self.note = "high" end
  return self.width * self.height
end

local Group = class("n_group", Shape)
function Group:add(part) self.parts[#self.parts + 1] = part end
function Group:move(dx, dy)
  Shape.move(self, dx, dy)
  for i = 1, #self.parts do self.parts[i]:move(dx, dy) end
end
function Group:area()
  local sum = 0
  for i = 1, #self.parts do sum = sum + self.parts[i]:area() end
  self.note = #self.parts
  return sum
end
function Group:describe(indent)
  local text = Shape.describe(self, indent) .. "\n"
  for i = 1, #self.parts do text = text .. self.parts[i]:describe(indent .. " ") .. "\n" end
  return text
end

local function picture(depth)
  local group = new(Group, {parts = {}})
  for i = 1, 3 do
    group:add(new(Circle, {radius = i}))
    group:add(new(Box, {width = depth, height = i}))
    if depth > 1 then group:add(picture(depth - 1)) end
  end
  return group
end

local sum, length = 0, 0
for i = 1, 250 do
  local p = picture(5)
  p:move(i, i * 2)
  sum = sum + p:area()
  length = length + #p:describe("")
end
print(string.format("%.0f %d", sum, length))
