-- Lua has no decimals: amounts are whole cents, the share is in percent.
local floor = math.floor
local SHARE = 25

local Asset = {}
Asset.__index = Asset

function Asset.buy(price, years, by_share)
  return setmetatable({book_value = price, years_left = years, declining = by_share}, Asset)
end

function Asset:improve(amount)
  if self.years_left > 0 then self.book_value = self.book_value + amount end
end

function Asset:write_off()
  local amount = floor(self.book_value / self.years_left + 0.5)
  if self.declining then
    local part = floor(self.book_value * SHARE / 100 + 0.5)
    if part > amount then amount = part end
  end
  if self.years_left == 1 then amount = self.book_value end
  self.book_value = self.book_value - amount
  self.years_left = self.years_left - 1
  return amount
end

local by_year = {}
for i = 1, 12 do by_year[i] = 0 end
local rest = 0
for i = 1, 200000 do
  local price = (500 + i * 13 % 9000) * 100 + 99
  local asset = Asset.buy(price, i % 8 + 3, i % 2 == 0)
  local year = 1
  while asset.book_value > 0 do
    by_year[year] = by_year[year] + asset:write_off()
    if year == 4 and i % 10 == 0 then asset:improve(25050) end
    year = year + 1
  end
  if i % 100 == 0 then rest = rest + floor(price * 5 / 100 + 0.5) end
end
local total = 0
for i = 1, 12 do total = total + by_year[i] end
print(string.format("%.2f %.2f %.2f", total / 100, by_year[3] / 100, rest / 100))
