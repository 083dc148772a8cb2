-- Times are seconds since midnight.
local LAST = 24 * 3600 - 1
local function later(time, seconds) return math.max(0, math.min(LAST, time + seconds)) end
local function clock(time) return string.format("%02d:%02d", time // 3600, time // 60 % 60) end

local Timetable = {}
Timetable.__index = Timetable

function Timetable:add_train(number, station, first, minute)
  local leaves = later(first, minute * 60)
  for i = 1, 5 do
    local stop = (station + number % 4 + 1) % 24 + 1
    local ride = {train = number, from_station = station, to_station = stop, departure = leaves,
                  arrival = later(leaves, 420 + number * i % 9 * 60)}
    self.rides[#self.rides + 1] = ride
    leaves = later(ride.arrival, 120)
    station = stop
  end
end

function Timetable:sort_part(low, high)
  local rides, i, j = self.rides, low, high
  local middle = rides[(low + high) // 2].departure
  while i <= j do
    while rides[i].departure < middle do i = i + 1 end
    while rides[j].departure > middle do j = j - 1 end
    if i <= j then
      rides[i], rides[j] = rides[j], rides[i]
      i = i + 1
      j = j - 1
    end
  end
  if low < j then self:sort_part(low, j) end
  if i < high then self:sort_part(i, high) end
end

function Timetable:search(a, b, earliest)
  local reached, ride_to = {}, {}
  for i = 1, 24 do reached[i] = LAST end
  self.origin, self.target, self.start, self.reached, self.ride_to = a, b, earliest, reached, ride_to
  reached[a] = earliest
  for _, ride in ipairs(self.rides) do
    if ride.departure >= earliest then
      if ride.departure >= reached[b] then break end
      local change, before = 180, ride_to[ride.from_station]
      if ride.from_station == a or before and before.train == ride.train then change = 0 end
      if later(reached[ride.from_station], change) <= ride.departure and ride.arrival < reached[ride.to_station] then
        reached[ride.to_station] = ride.arrival
        ride_to[ride.to_station] = ride
      end
    end
  end
  return ride_to[b] ~= nil
end

function Timetable:duration() return self.reached[self.target] - self.start end

function Timetable:journey()
  local text, station, last = "", self.target, 0
  self.changes = -1
  while station ~= self.origin do
    local ride = self.ride_to[station]
    if ride.train ~= last then self.changes = self.changes + 1 end
    last = ride.train
    station = ride.from_station
    text = clock(ride.departure) .. " " .. station .. " - " .. text
  end
  return text .. clock(self.reached[self.target]) .. " " .. self.target
end

local timetable = setmetatable({changes = 0, rides = {}}, Timetable)
for i = 1, 900 do timetable:add_train(i, i * 5 % 24 + 1, 5 * 3600, i * 13 % 1000) end
timetable:sort_part(1, #timetable.rides)
local found, minutes, changes, journey = 0, 0, 0
for i = 1, 600 do
  if timetable:search(i * 11 % 24 + 1, i * 5 % 24 + 1, later(6 * 3600, i * 60)) then
    found = found + 1
    minutes = minutes + timetable:duration() // 60
    journey = timetable:journey()
    changes = changes + timetable.changes
  end
end
print(found .. " found, " .. minutes .. " minutes, " .. changes .. " changes")
print(journey)
