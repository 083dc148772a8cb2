local Till = {}
Till.__index = Till

function Till:join(customer)
  if self.waiting == 0 then
    self.first = customer
    self.busy = customer.items * self.speed + 20
  else
    self.last.behind = customer
  end
  self.last = customer
  self.waiting = self.waiting + 1
end

function Till:tick(now)
  if self.waiting == 0 then return end
  self.busy = self.busy - 1
  if self.busy > 0 then return end
  self.shop:leaves(self.first, now)
  self.first = self.first.behind
  self.waiting = self.waiting - 1
  if self.waiting > 0 then self.busy = self.first.items * self.speed + 20 end
end

local Shop = {}
Shop.__index = Shop

function Shop:chance(most)
  self.seed = self.seed * 16807 % 2147483647
  return self.seed % most + 1
end

function Shop:tick(now)
  if self:chance(12) == 1 then
    local customer = {came = now, items = self:chance(40)}
    local best = self.tills[1]
    for i = 2, #self.tills do
      local till = self.tills[i]
      if till.waiting < best.waiting then best = till end
    end
    best:join(customer)
  end
  for _, till in ipairs(self.tills) do till:tick(now) end
end

function Shop:leaves(customer, now)
  self.served = self.served + 1
  self.waited = self.waited + now - customer.came
  if now - customer.came > self.longest then self.longest = now - customer.came end
end

local shop = setmetatable({tills = {}, served = 0, longest = 0, waited = 0, seed = 42}, Shop)
for i = 1, 6 do
  shop.tills[i] = setmetatable({shop = shop, speed = 2 + i % 2, waiting = 0, busy = 0}, Till)
end
for i = 1, 200000 do shop:tick(i) end
print(string.format("%d %.3f %d", shop.served, shop.waited / shop.served, shop.longest))
