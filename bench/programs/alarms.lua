local queue, head = {}, 1
local function post(f, ...) queue[#queue + 1] = {f, ...} end
local centre = {meters = {}, reports = 0, sum = 0}
function centre:report(place, times)
  self.reports = self.reports + 1
  self.sum = self.sum + place + times
end
function centre:summary()
  local rises = 0
  for _, m in ipairs(self.meters) do rises = rises + m.rises + m.highest - m.lowest end
  print(self.reports .. " " .. self.sum .. " " .. rises)
end
local Lamp = {}
Lamp.__index = Lamp
function Lamp:changed(sensor, before)
  if (sensor.degrees > self.limit) ~= self.on then
    self.on = not self.on
    self.switched = self.switched + 1
    if self.switched % 50 == 0 then post(centre.report, centre, sensor.place, self.switched) end
  end
end
function Lamp:reset() self.on = false end
local Meter = {}
Meter.__index = Meter
function Meter:changed(sensor, before)
  if sensor.degrees > self.highest then self.highest = sensor.degrees end
  if sensor.degrees < self.lowest then self.lowest = sensor.degrees end
  if sensor.degrees > before then self.rises = self.rises + 1 end
end
function Meter:reset() self.rises = self.rises // 2 end
local Sensor = {}
Sensor.__index = Sensor
function Sensor:listen(who) self.listeners[#self.listeners + 1] = who end
function Sensor:measure(now)
  if now == self.degrees then return end
  local before = self.degrees
  self.degrees = now
  for i = 1, #self.listeners do
    local who = self.listeners[i]
    who:changed(self, before)
    if now == 0 then who["reset"](who) end
  end
end
local sensors = {}
for i = 1, 50 do
  local sensor = setmetatable({place = i, degrees = 0, listeners = {}}, Sensor)
  sensors[i] = sensor
  local meter = setmetatable({highest = 0, lowest = 1000, rises = 0}, Meter)
  sensor:listen(meter)
  if i % 2 == 0 then sensor:listen(setmetatable({limit = 60 + i, switched = 0, on = false}, Lamp)) end
  centre.meters[i] = meter
end
for k = 1, 25000 do
  for i = 1, 50 do sensors[i]:measure(k * i % 101) end
end
post(centre.summary, centre)
while head <= #queue do
  local call = queue[head]
  head = head + 1
  call[1](table.unpack(call, 2))
end
