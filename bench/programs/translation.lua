local Unit = {}
Unit.__index = Unit

function Unit:read(sentence)
  self.source = sentence
  self.words = {}
  for word in sentence:lower():gmatch("%S+") do
    word = word:gsub("[.,;]$", "")
    if tonumber(word) then
      self.number = word
      word = "#"
    end
    table.insert(self.words, word)
  end
end

-- How much of the words is the same, in percent: by the fewest words to put in, take out or change.
function Unit:similarity(other)
  local words, others = self.words, other.words
  if math.abs(#words - #others) > 3 then return 0 end
  local last = {}
  for j = 0, #others do last[j] = j end
  for i = 1, #words do
    local row = {[0] = i}
    for j = 1, #others do
      local cost = last[j - 1]
      if words[i] ~= others[j] then cost = cost + 1 end
      row[j] = math.min(cost, last[j] + 1, row[j - 1] + 1)
    end
    last = row
  end
  return math.floor(100 - 100 * last[#others] / math.max(#words, #others))
end

function Unit:answer(asked)
  return self.target
end

local Numbered = setmetatable({}, Unit)
Numbered.__index = Numbered

-- The number of the new sentence takes the place of the old one.
function Numbered:answer(asked)
  local before, after = self.target:match("^(.*)" .. self.number .. "(.*)$")
  return before .. asked.number .. after
end

local Memory = {}
Memory.__index = Memory

function Memory.new()
  local memory = setmetatable({units = {}, glossary = {}, exact = 0, similar = 0}, Memory)
  local terms = {"pump=Pumpe", "filter=Filter", "valve=Ventil", "motor=Motor", "tank=Tank", "clean=reinige", "check=teste",
    "close=sperre", "every=alle", "after=nach", "hours=Stunden", "days=Tage", "minutes=Minuten"}
  for i, pair in ipairs(terms) do
    local source, target = pair:match("(.*)=(.*)")
    memory.glossary[i] = {source = source, target = target}
  end
  return memory
end

function Memory:missing(unit)
  unit.target = unit.source:lower()
  for _, term in ipairs(self.glossary) do unit.target = unit.target:gsub(term.source, term.target, 1) end
  table.insert(self.units, unit)
  return "new " .. unit.target
end

function Memory:translate(sentence)
  local unit = setmetatable({}, sentence:find("%d") and Numbered or Unit)
  unit:read(sentence)
  local best, found = 0
  for _, known in ipairs(self.units) do
    local score = known:similarity(unit)
    if score > best then
      best = score
      found = known
      if best == 100 then break end
    end
  end
  if best < 80 then return self:missing(unit) end
  if best == 100 then
    self.exact = self.exact + 1
  else
    self.similar = self.similar + 1
  end
  return best .. "% " .. found:answer(unit)
end

function Memory:summary()
  return #self.units .. " learnt, " .. self.exact .. " known, " .. self.similar .. " similar; the last: " .. self.units[#self.units].target
end

local memory = Memory.new()
local things = {"pump", "filter", "valve", "motor", "tank", "belt", "fan"}
local acts = {"Clean", "Check", "Replace", "Remove", "Close"}
local whens = {"before each start", "every 20 hours", "when the red lamp is on", "after 3 days", "at once"}
local answer
for i = 1, 600 do
  local sentence = acts[i % 5 + 1] .. " the " .. things[i * 3 % 7 + 1]
  if i % 3 == 0 then sentence = sentence .. " and the " .. things[i * 2 % 7 + 1] end
  sentence = sentence .. " " .. whens[i * i % 5 + 1]
  if i % 4 == 0 then sentence = sentence .. ", then wait " .. i % 50 .. " minutes" end
  answer = memory:translate(sentence .. ".")
end
print(memory:summary())
print(answer)
