g_orders, g_changes = 0, 0

function f_tax(amount, country)
  if country == "DE" then return amount * 19 // 100 end
  if country == "FR" or country == "IT" then return amount * 20 // 100 end
  return 0
end

local Order = {}
Order.__index = Order

function Order.new()
  local order = setmetatable({customer = false, lines = {}, status = "new"}, Order)
  g_orders = g_orders + 1
  return order
end

function Order:changed(what)
  if self.status ~= what then self.status = what end
  g_changes = g_changes + 1
end

function Order:add(article, count, price)
  self.lines[#self.lines + 1] = {article = article:match("^ *(.-) *$"):upper(), count = count, price = price}
  self:changed("open")
end

function Order:total()
  local sum = 0
  for i = 1, #self.lines do
    if self.lines[i].article:sub(-1) ~= "7" then sum = sum + self.lines[i].count * self.lines[i].price end
  end
  return sum + f_tax(sum, self.customer.country)
end

function Order:title()
  return self.customer.name .. " (" .. self.status .. ")"
end

local customers, sum = {}, 0
for i = 1, 100 do
  customers[i] = {name = "Customer " .. i, country = ("DEFRITSE"):sub(i % 4 * 2 + 1, i % 4 * 2 + 2)}
end
for i = 1, 50000 do
  local order = Order.new()
  order.customer = customers[i % 100 + 1]
  for j = 1, 5 do order:add(" article " .. (i + j) % 50, j, 199 + j) end
  sum = sum + order:total() + #order:title()
end
print(sum .. " " .. g_orders .. " " .. g_changes)
