local Waiter = {}
Waiter.__index = Waiter

function Waiter:ready(station, table_no, portions)
  self.served = self.served + portions
  self.tables[table_no] = self.tables[table_no] + portions
end

function Waiter:failed(table_no, reason)
  if reason == "burnt" then self.complaints = self.complaints + 1 end
  self.tables[table_no] = self.tables[table_no] - 1
end

function Waiter:busiest()
  local best = 1
  for i = 2, 40 do
    if self.tables[i] > self.tables[best] then best = i end
  end
  return best
end

local Station = {}
Station.__index = Station

function Station:ordered(table_no, portions)
  self.waiter:ready(self, table_no, portions)
  return true
end

function Station:delivered(portions) end

local Grill = setmetatable({}, Station)
Grill.__index = Grill

function Grill:ordered(table_no, portions)
  self.heat = self.heat + portions
  if self.heat > 50 then
    self.heat = 0
    self.waiter:failed(table_no, "burnt")
    return false
  end
  return Station.ordered(self, table_no, portions)
end

local Bar = setmetatable({}, Station)
Bar.__index = Bar

function Bar:ordered(table_no, portions)
  if self.bottles < portions then
    self.waiter:failed(table_no, "sold out")
    return false
  end
  self.bottles = self.bottles - portions
  return Station.ordered(self, table_no, portions)
end

function Bar:delivered(portions) self.bottles = self.bottles + portions end

local waiter = setmetatable({served = 0, complaints = 0, tables = {}}, Waiter)
for i = 1, 40 do waiter.tables[i] = 0 end
local stations = {
  setmetatable({waiter = waiter}, Station),
  setmetatable({waiter = waiter, heat = 0}, Grill),
  setmetatable({waiter = waiter, bottles = 500}, Bar),
}
for i = 1, 1200000 do
  stations[i % 3 + 1]:ordered(i % 40 + 1, i % 4 + 1)
  if i % 1000 == 0 then stations[3]:delivered(600) end
end
print(waiter.served .. " " .. waiter.complaints .. " " .. waiter:busiest())
