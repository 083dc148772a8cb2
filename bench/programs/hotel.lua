-- Dates are times at noon, amounts whole cents.
local floor = math.floor
local DAY = 86400

local function round(x) return floor(x + 0.5) end

local Room = {kind = "room", price = 8400}
Room.__index = Room

function Room:rate(night)
  local date = os.date("*t", night)
  local amount = self.price
  if date.month >= 6 and date.month <= 8 then
    amount = round(self.price * 1.25)
  end
  if date.wday >= 6 then amount = amount + 1250 end
  return amount
end

function Room:take(stay)
  for _, other in ipairs(self.stays) do
    if stay.arrival < other.departure and stay.departure > other.arrival then return false end
  end
  for night = stay.arrival, stay.departure - DAY, DAY do stay.total = stay.total + self:rate(night) end
  table.insert(self.stays, stay)
  return true
end

function Room:leave(guest)
  for _, stay in ipairs(self.stays) do
    if stay.guest == guest then
      stay.departure = stay.arrival
      return stay
    end
  end
end

local Suite = setmetatable({kind = "suite", price = 24000}, {__index = Room})
Suite.__index = Suite

function Suite:rate(night)
  return Room.rate(self, night) + 1875
end

local Hotel = {}
Hotel.__index = Hotel

function Hotel.new()
  local hotel = setmetatable({rooms = {}, months = {}, fees = 0}, Hotel)
  for i = 1, 12 do hotel.months[i] = 0 end
  for i = 1, 180 do hotel.rooms[i] = setmetatable({stays = {}}, i % 20 == 0 and Suite or Room) end
  return hotel
end

function Hotel:book(guest, kind, arrival, nights)
  local stay = {guest = guest, arrival = arrival, departure = arrival + nights * DAY, total = 0}
  for _, room in ipairs(self.rooms) do
    if room.kind == kind and room:take(stay) then
      local month = os.date("*t", arrival).month
      self.months[month] = self.months[month] + stay.total
      return
    end
  end
  error({message = "no " .. kind .. " from " .. os.date("%Y-%m-%d", arrival)})
end

function Hotel:cancelled(guest)
  for _, room in ipairs(self.rooms) do
    local stay = room:leave(guest)
    if stay then
      local month = os.date("*t", stay.arrival).month
      self.fees = self.fees + round(stay.total * 0.15)
      self.months[month] = self.months[month] - stay.total
    end
  end
end

function Hotel:report()
  local year, best = 0, 1
  for i, amount in ipairs(self.months) do
    year = year + amount
    if amount > self.months[best] then best = i end
  end
  return string.format("Year %.2f, best month %d, fees %.2f", year / 100, best, self.fees / 100)
end

local hotel = Hotel.new()
local newyear = os.time({year = 2024, month = 1, day = 1, hour = 12})
local refused, last = 0
for i = 1, 5000 do
  local arrival = newyear + i * 37 % 360 * DAY
  local ok, problem = pcall(hotel.book, hotel, "Guest " .. i, i % 9 == 0 and "suite" or "room", arrival, i % 7 + 1)
  if not ok then
    refused = refused + 1
    last = problem.message
  end
  if i % 25 == 0 then hotel:cancelled("Guest " .. i - 4) end
end
print(refused .. " refused, the last: " .. last)
print(hotel:report())
