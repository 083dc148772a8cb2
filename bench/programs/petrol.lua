-- Litres are counted in hundredths, prices in thousandths, amounts in cents.
local floor = math.floor

local function round(x) return floor(x + 0.5) end

local Tank = {content = 2000000}
Tank.__index = Tank

function Tank:pricefor(hour)
  if hour < 7 then
    return self.price + 60
  elseif hour < 10 then
    return self.price + 110
  elseif hour >= 18 and hour < 20 then
    return self.price - 20
  end
  return self.price
end

function Tank:draw(litres)
  if litres > self.content then error({message = "No " .. self.fuel .. " left"}) end
  self.content = self.content - litres
end

local Pump = {sold = 0}
Pump.__index = Pump

-- Gives the amount to pay.
function Pump:fill(tank, litres, price)
  tank:draw(litres)
  self.sold = self.sold + litres
  return round(litres * price / 1000)
end

local LorryPump = setmetatable({}, Pump)
LorryPump.__index = LorryPump

function LorryPump:fill(tank, litres, price)
  local amount = Pump.fill(self, tank, litres, price)
  if amount > 5000 then amount = amount - round(amount * 0.03) end
  return amount
end

local Station = {}
Station.__index = Station

function Station.new()
  local station = {tanks = {}, pumps = {}, takings = {0, 0, 0}, angry = 0, deliveries = 0}
  local prices = {1739, 1819, 1659}
  for i, fuel in ipairs({"Super", "Super Plus", "Diesel"}) do
    station.tanks[i] = setmetatable({fuel = fuel, price = prices[i]}, Tank)
  end
  for i = 1, 8 do station.pumps[i] = setmetatable({number = i}, i > 6 and LorryPump or Pump) end
  return setmetatable(station, Station)
end

function Station:visit(customer, clock)
  local pump = self.pumps[customer % 8 + 1]
  local tank = self.tanks[customer % 3 + 1]
  local price = tank:pricefor(clock // 3600)
  local litres = 1200 + customer * 71 % 4300
  if customer % 5 == 0 then litres = round(2000000 / price) end
  local ok, amount = pcall(pump.fill, pump, tank, litres, price)
  if ok then
    self.takings[customer % 3 + 1] = self.takings[customer % 3 + 1] + amount
    self.receipt = string.format("%02d:%02d pump %d, %.2f l %s at %.3f: %.2f", clock // 3600, clock // 60 % 60,
      pump.number, litres / 100, tank.fuel:upper(), price / 1000, amount / 100)
  else
    self.angry = self.angry + 1
  end
end

function Station:closed(day)
  if os.date("*t", day).wday == 1 then return end
  for _, tank in ipairs(self.tanks) do
    if tank.content < 900000 then
      tank.content = tank.content + 2500000
      self.deliveries = self.deliveries + 1
    end
  end
end

function Station:summary()
  local texts = {self.deliveries .. " deliveries", self.angry .. " angry"}
  for i, tank in ipairs(self.tanks) do
    table.insert(texts, string.format("%s %.2f", tank.fuel, self.takings[i] / 100))
  end
  for _, pump in ipairs(self.pumps) do table.insert(texts, string.format("%.2f", pump.sold / 100)) end
  return table.concat(texts, ", ")
end

local station = Station.new()
local day = os.time({year = 2026, month = 1, day = 1, hour = 12})
local last = os.time({year = 2026, month = 4, day = 1, hour = 12})
while day < last do
  local clock = 5 * 3600
  for i = 1, 600 do
    clock = clock + 30 + i * 17 % 150
    station:visit(i + os.date("*t", day).day, clock)
  end
  station:closed(day)
  day = day + 86400
end
print(station.receipt)
print(station:summary())
