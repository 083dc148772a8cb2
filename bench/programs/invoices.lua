-- Lua has no decimals: amounts are whole cents, rates whole percent.
local floor = math.floor

local Invoice = {}
Invoice.__index = Invoice

function Invoice:add(count, price, reduced)
  local line = {count = count, price = price}
  if reduced then line.rate = 7 else line.rate = 19 end
  self.lines[#self.lines + 1] = line
end

function Invoice:total()
  local net, tax = 0, 0
  for i = 1, #self.lines do
    local line = self.lines[i]
    local amount = line.count * line.price
    if self.discount > 0 then amount = amount - floor(amount * self.discount / 100 + 0.5) end
    net = net + amount
    tax = tax + floor(amount * line.rate / 100 + 0.5)
  end
  return net + tax
end

local totals = {}
for i = 1, 20 do totals[i] = 0 end
for i = 1, 150000 do
  local invoice = setmetatable({discount = 0, lines = {}}, Invoice)
  for j = 1, 4 do invoice:add((i + j) % 9 + 1, 1999 + j * 100, j % 2 == 0) end
  if i % 10 == 0 then invoice.discount = 5 end
  totals[i % 20 + 1] = totals[i % 20 + 1] + invoice:total()
end
local sum = 0
for i = 1, 20 do sum = sum + totals[i] end
print(string.format("%.2f %.2f", sum / 100, totals[11] / 100))
