-- There are few names in each list, and their order counts on paper: a list in both languages.
local Findings = {}
Findings.__index = Findings

function Findings:put(name, value)
  local names = self.names
  for i = 1, #names do
    if names[i] == name then
      self.values[i] = value
      return
    end
  end
  names[#names + 1] = name
  self.values[#names] = value
end

function Findings:find(name)
  for i = 1, #self.names do
    if self.names[i] == name then return self.values[i] end
  end
  return nil
end

local function unusual(name, value)
  local kind = type(value)
  if kind == "string" then return value ~= "negative" end
  if kind == "boolean" then return value end
  if name == "iron" then return value < 6 or value > 28 end
  return value < 4000 or value > 10000
end

function Findings:marked()
  local count = 0
  for i = 1, #self.names do
    if unusual(self.names[i], self.values[i]) then count = count + 1 end
  end
  return count
end

function Findings:changes(before)
  local count = 0
  for i = 1, #self.names do
    local old = before:find(self.names[i])
    if type(old) ~= type(self.values[i]) then
      count = count + 1
    elseif old ~= self.values[i] then
      count = count + 1
    end
  end
  return count
end

local marked, changed = 0, 0
local now, before
for i = 1, 120000 do
  now = setmetatable({names = {}, values = {}}, Findings)
  now:put("iron", i * 7 % 30 + 0.5)
  now:put("leucocytes", 3000 + i * 37 % 9000)
  now:put("pregnant", i % 11 == 0)
  if i % 5 == 0 then now:put("culture", "staphylococci") else now:put("culture", "negative") end
  if i % 3 == 0 then now:put("leucocytes", "clotted") end
  marked = marked + now:marked()
  if before then changed = changed + now:changes(before) end
  before = now
end
print(marked .. " " .. changed .. " " .. now:find("leucocytes"))
