-- Dates are times at noon.
local DAY = 86400

local function date(y, m, d) return os.time({year = y, month = m, day = d, hour = 12}) end
local function year(t) return os.date("*t", t).year end
local function day(t) return os.date("*t", t).day end

local Person = {}
Person.__index = Person

local Man = setmetatable({word = "father", names = {"John", "Adam", "Peter", "Henry", "Simon"}}, Person)
Man.__index = Man

local Woman = setmetatable({word = "mother", names = {"Anna", "Clara", "Ruth", "Emma", "Judith", "Martha"}}, Person)
Woman.__index = Woman

function Person.new(class, family, born, number)
  local person = setmetatable({family = family, born = born, children = {}}, class)
  person.died = born + (14000 + (number * 977 + year(born) * 31) % 18000) * DAY
  person.name = class.names[(number + year(born)) % #class.names + 1] .. " " .. family
  return person
end

function Person:birth(wife, number)
  local class = (number + day(self.born)) % 2 == 0 and Man or Woman
  local born = wife.born + (7000 + number * 800 + day(self.born) * 37 % 500) * DAY
  local child = Person.new(class, self.family, born, number)
  child.father = self
  child.mother = wife
  table.insert(self.children, child)
  table.insert(wife.children, child)
  return child
end

function Person:ask(what)
  if what == "age" then return (self.died - self.born) / DAY / 365.25 end
  if what == "born" then return self.born end
  if what == "children" then return #self.children end
  error({message = "nobody has told the " .. what .. " of " .. self.name})
end

function Person:steps(ancestor)
  if self.father == ancestor or self.mother == ancestor then return 1 end
  if not self.father then return 0 end
  local above = self.father:steps(ancestor)
  if above == 0 then above = self.mother:steps(ancestor) end
  if above > 0 then above = above + 1 end
  return above
end

function Person:role(steps)
  if steps == 1 then return self.word end
  return ("great-"):rep(steps - 2) .. "grand" .. self.word
end

local Village = {}
Village.__index = Village

function Village.new()
  local people = {}
  for i, family in ipairs({"Miller", "Smith", "Baker", "Fisher", "Cooper", "Weaver", "Mason", "Carter"}) do
    local number = i * 2 - 1
    table.insert(people, Person.new(Man, family, date(1700, 1, 1) + number * 100 * DAY, number))
    table.insert(people, Person.new(Woman, family, date(1702, 1, 1) + number * 100 * DAY, number))
  end
  return setmetatable({people = people, youngest = 1}, Village)
end

function Village:grow()
  local men, women = {}, {}
  for i = self.youngest, #self.people do
    local person = self.people[i]
    table.insert(getmetatable(person) == Man and men or women, person)
  end
  self.youngest = #self.people + 1
  for i = 1, math.min(#men, #women) do
    for j = 1, 2 + i % 3 do table.insert(self.people, men[i]:birth(women[#women + 1 - i], j)) end
  end
end

function Village:top(what)
  local found = self.people[1]
  local best = found:ask(what)
  for i = 2, #self.people do
    local value = self.people[i]:ask(what)
    if value > best then
      best = value
      found = self.people[i]
    end
  end
  return found
end

function Village:kinships()
  local found, text = 0, ""
  for i, person in ipairs(self.people) do
    for j = i % 25 + 1, i, 25 do
      local other = self.people[j]
      local steps = person:steps(other)
      if steps > 0 then
        found = found + 1
        text = person.name .. "'s " .. other:role(steps) .. " was " .. other.name .. ", born " .. os.date("%Y-%m-%d", other.born)
      end
    end
  end
  return found .. " kinships of " .. #self.people .. " people: " .. text
end

local village = Village.new()
for i = 1, 7 do village:grow() end
print(village:kinships())
local text = ""
local ok, problem = pcall(function()
  for _, question in ipairs({"age", "children", "born", "height"}) do
    text = text .. question .. ": " .. village:top(question).name .. "; "
  end
end)
if not ok then print(text .. problem.message) end
