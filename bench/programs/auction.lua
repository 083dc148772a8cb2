-- Amounts are whole cents.
local floor = math.floor

local function round(x) return floor(x + 0.5) end

local Bidder = {spent = 0}
Bidder.__index = Bidder

function Bidder:bid(lot)
  local limit = round(lot.estimate * 0.8)
  if lot.title:find(self.taste, 1, true) then limit = round(lot.estimate * 1.3) end
  local amount
  if lot.price < 10000 then
    amount = lot.price + 500
  elseif lot.price < 50000 then
    amount = lot.price + 2000
  else
    amount = lot.price + 5000
  end
  if amount > limit then return 0 end
  return amount
end

function Bidder:won(lot)
  self.spent = self.spent + lot.price
  self.last = lot.title
end

local Eager = setmetatable({}, Bidder)
Eager.__index = Eager

function Eager:bid(lot)
  local amount = Bidder.bid(self, lot)
  if amount > 0 and self.spent < self.purse / 2 then amount = amount + round(amount * 0.001) * 100 end
  return amount
end

local Late = setmetatable({}, Bidder)
Late.__index = Late

function Late:bid(lot)
  if lot.calls < 5 then return 0 end
  return Bidder.bid(self, lot)
end

local Lot = {price = 0, calls = 0}
Lot.__index = Lot

function Lot:offer(bidder, amount)
  if amount == 0 then return false end
  if amount > bidder.purse - bidder.spent then
    error({message = bidder.name .. " can't pay " .. string.format("%.2f", amount / 100)})
  end
  self.price = amount
  self.winner = bidder
  return true
end

function Lot:issold()
  if not self.winner then return false end
  if self.reserve == "none" then return true end
  return self.price >= self.reserve
end

local things = {"Clock", "Painting", "Silver spoon", "Atlas", "Vase"}

local House = {}
House.__index = House

function House.new()
  local house = setmetatable({bidders = {}, turnover = 0, commission = 0, unsold = 0, refused = 0}, House)
  local kinds = {Bidder, Eager, Late}
  for i, name in ipairs({"Abel", "Berg", "Cole", "Dorn", "Engel", "Falk", "Gray", "Holm", "Iver"}) do
    local bidder = {name = name, taste = things[i % 5 + 1], purse = 35000000 + i * 2500000}
    house.bidders[i] = setmetatable(bidder, kinds[i % 3 + 1])
  end
  return house
end

function House:sell(number)
  local lot = setmetatable({
    title = things[number % 5 + 1] .. " of " .. 1700 + number * 7 % 250,
    estimate = 4000 + number * 37 % 900 * 150,
    reserve = "none"
  }, Lot)
  if number % 4 == 0 then lot.reserve = round(lot.estimate * 1.1) end
  local bids
  repeat
    bids = 0
    for _, bidder in ipairs(self.bidders) do
      if lot.winner ~= bidder then
        local ok, taken = pcall(lot.offer, lot, bidder, bidder:bid(lot))
        if not ok then
          self.refused = self.refused + 1
        elseif taken then
          bids = bids + 1
        end
      end
    end
    lot.calls = lot.calls + 1
  until bids == 0
  if lot:issold() then
    self.turnover = self.turnover + lot.price
    self.commission = self.commission + round(lot.price * 0.125)
    lot.winner:won(lot)
  else
    self.unsold = self.unsold + 1
  end
end

function House:report()
  return string.format("%.2f and %.2f, %d unsold, %d refused", self.turnover / 100, self.commission / 100, self.unsold, self.refused)
end

function House:champion()
  local first = self.bidders[1]
  for _, bidder in ipairs(self.bidders) do
    if bidder.spent > first.spent then first = bidder end
  end
  return string.format("%s spent %.2f, last for %s", first.name:upper(), first.spent / 100, first.last)
end

local house = House.new()
for i = 1, 4000 do house:sell(i) end
print(house:report())
print(house:champion())
