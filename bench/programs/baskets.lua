local function copy(o)
  local lines = {}
  for i = 1, #o.lines do local l = o.lines[i] lines[i] = {part = l.part, count = l.count, price = l.price} end
  return {number = o.number, customer = o.customer, discount = o.discount, lines = lines}
end
local function new(number) return {number = number, customer = "customer " .. number % 50, discount = 0, lines = {}} end
local function add(order, part, count, price)
  order.lines[#order.lines + 1] = {part = part, count = count, price = price}
end
local function total(order)
  local sum = 0
  for i = 1, #order.lines do sum = sum + order.lines[i].count * order.lines[i].price end
  return sum * (1 - order.discount)
end
local function units_of(order)
  local units = 0
  for i = 1, #order.lines do units = units + order.lines[i].count end
  return units
end
local orders, sum, units = {}, 0.0, 0
for i = 1, 100000 do
  local order = new(i)
  for k = 1, i % 5 + 1 do add(order, "part " .. i * k % 30, k, k * 2.5) end
  if total(order) > 40 then order.discount = 0.1 end
  orders[i % 200 + 1] = copy(order)
  sum = sum + total(order)
  units = units + units_of(orders[i % 200 + 1])
end
print(string.format("%.14g", sum) .. " " .. units .. " " .. orders[5].customer .. " " .. orders[5].lines[2].part)
