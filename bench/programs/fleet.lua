local Vehicle = {}
Vehicle.__index = Vehicle

function Vehicle.new(class, plate)
  return setmetatable({plate = plate, services = 0, cost = 0, km = 0, serviced_at = 0, load = 400}, class)
end

function Vehicle:drive(distance)
  self.km = self.km + distance
  self.cost = self.cost + distance * self:consumption() / 100 * 1.75
  if self.km - self.serviced_at >= self:interval() then self:service() end
end

function Vehicle:consumption() return 6.5 end

function Vehicle:interval() return 15000 end

function Vehicle:service()
  self.serviced_at = self.km
  self.services = self.services + 1
  self.cost = self.cost + 240
end

local Car = setmetatable({}, Vehicle)
Car.__index = Car

local Van = setmetatable({}, Vehicle)
Van.__index = Van

function Van:consumption() return 8 + self.load / 500 end

local Truck = setmetatable({}, Van)
Truck.__index = Truck

function Truck:drive(distance)
  self.load = self.km % 7 * 1000
  if distance > 100 then self.cost = self.cost + (distance - 100) * 0.19 end
  Van.drive(self, distance)
end

function Truck:interval() return 40000 end

function Truck:service()
  Van.service(self)
  self.cost = self.cost + 580
end

local fleet = {}
for i = 1, 60 do
  local class = Car
  if i % 3 == 0 then class = Truck elseif i % 3 == 1 then class = Van end
  fleet[i] = Vehicle.new(class, "KX-" .. i)
end
for day = 1, 18000 do
  for i = 1, #fleet do fleet[i]:drive(50 + day * i % 200) end
end
local cost, services = 0, 0
for _, vehicle in ipairs(fleet) do
  cost = cost + vehicle.cost
  services = services + vehicle.services
end
print(string.format("%s %.0f %d", fleet[3].plate, cost, services))
