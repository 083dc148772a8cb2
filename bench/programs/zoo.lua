-- Days are times at noon, amounts of money whole cents.
local DAY = 86400

local Animal = {kind = "Seal", food = "fish", weight = 70}
Animal.__index = Animal

function Animal:ration(day)
  return self.weight * 60
end

local function inherit(class)
  class.__index = class
  return setmetatable(class, Animal)
end

local Grazer = inherit({kind = "Zebra", food = "hay", weight = 260})

function Grazer:ration(day)
  local month = os.date("*t", day).month
  if month < 4 or month > 10 then return self.weight * 25 end
  return self.weight * 15
end

local Hunter = inherit({kind = "Lion", food = "meat", weight = 150})

function Hunter:ration(day)
  local weekday = os.date("*t", day).wday
  if weekday == 2 or weekday == 5 then return 0 end
  return self.weight * 40
end

local Ape = inherit({kind = "Gibbon", food = "fruit", weight = 8})

function Ape:ration(day)
  return Animal.ration(self, day) + 100 * (os.date("*t", day).month % 3)
end

local Zoo = {}
Zoo.__index = Zoo

function Zoo.new()
  local zoo = setmetatable({animals = {}, foods = {}, spent = 0, missing = 0}, Zoo)
  for i, food in ipairs({{name = "hay", price = 35}, {name = "fruit", price = 210}, {name = "meat", price = 645}, {name = "fish", price = 480}}) do
    food.stock = 1500000
    zoo.foods[i] = food
    zoo.foods[food.name] = food
  end
  local kinds = {Grazer, Hunter, Ape, Animal}
  for i = 1, 300 do
    local class = kinds[i % 4 + 1]
    zoo.animals[i] = setmetatable({name = class.kind .. " " .. i, weight = class.weight + i * 13 % 50}, class)
  end
  return zoo
end

function Zoo:take(name, grams)
  local food = self.foods[name]
  if food.stock < grams then error({message = "no " .. name}) end
  food.stock = food.stock - grams
end

function Zoo:low(food)
  food.stock = food.stock + 1500000
  self.spent = self.spent + 1500 * food.price
end

function Zoo:feed(day)
  local plan = {os.date("%A %Y-%m-%d", day)}
  for _, animal in ipairs(self.animals) do
    local grams = animal:ration(day)
    local text
    if grams == 0 then
      text = " fasts"
    else
      local ok, problem = pcall(self.take, self, animal.food, grams)
      if ok then
        text = string.format(" %.3f kg %s", grams / 1000, animal.food)
      else
        text = " waits: " .. problem.message
        self.missing = self.missing + 1
      end
    end
    plan[#plan + 1] = animal.name .. text
  end
  for _, food in ipairs(self.foods) do
    if food.stock < 800000 and os.date("*t", day).wday ~= 1 then self:low(food) end
  end
  return table.concat(plan, "; ")
end

function Zoo:summary()
  local text = string.format("Spent %.2f, missing %d", self.spent / 100, self.missing)
  for _, food in ipairs(self.foods) do
    text = text .. string.format(", %.3f kg %s", food.stock / 1000, food.name)
  end
  return text
end

local zoo = Zoo.new()
local day = os.time({year = 2025, month = 1, day = 1, hour = 12})
local letters, plan = 0
while os.date("*t", day).year == 2025 do
  plan = zoo:feed(day)
  letters = letters + #plan
  day = day + DAY
end
print(letters .. " letters, the last: " .. plan:match("; ([^;]*)$"))
print(zoo:summary())
