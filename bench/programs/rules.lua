-- Dates are numbers such as 20240301.
local Condition = {}
Condition.__index = Condition

function Condition:holds() return false end

local function class(base)
  local c = setmetatable({}, base)
  c.__index = c
  return c
end

local AtLeast, Equals = class(Condition), class(Condition)

function AtLeast:holds(answer)
  if answer == nil then return false end
  return answer >= self.value
end

function Equals:holds(answer) return answer == self.value end

local Judge = {}
Judge.__index = Judge

function Judge:add(kind, question, value, points, reason)
  self.conditions[#self.conditions + 1] = setmetatable(
    {question = question, value = value, points = points, reason = reason, hits = 0}, kind)
end

function Judge:points(answers)
  local sum = 0
  for _, condition in ipairs(self.conditions) do
    if condition:holds(answers[condition.question]) then
      sum = sum + condition.points
      condition.hits = condition.hits + 1
    end
  end
  return sum
end

function Judge:summary()
  local text = ""
  for _, condition in ipairs(self.conditions) do
    text = text .. ", " .. condition.reason .. " " .. condition.hits
  end
  return text
end

local towns = {"Bern", "Basel", "Chur", "Zug"}
local judge = setmetatable({conditions = {}}, Judge)
judge:add(AtLeast, 1, 25, 3, "age")
judge:add(AtLeast, 2, 4200.5, 5, "income")
judge:add(Equals, 3, "Bern", 2, "lives here")
judge:add(Equals, 4, false, 4, "no pets")
judge:add(AtLeast, 5, 20240301, 1, "can wait")
local answers, total, invited = {}, 0, 0
for i = 1, 250000 do
  answers[1] = 18 + i % 50
  answers[2] = 2500.0 + i * 7 % 4000
  answers[3] = towns[i % 4 + 1]
  answers[4] = i % 3 == 0
  if i % 5 == 0 then
    answers[5] = nil
  else
    answers[5] = 20240001 + (i % 6 + 1) * 100
  end
  local points = judge:points(answers)
  total = total + points
  if points >= 12 then invited = invited + 1 end
end
print(total .. " " .. invited .. judge:summary())
