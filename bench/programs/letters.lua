local Letter = {}
Letter.__index = Letter

function Letter:capitals(text)
  local start, result = true, ""
  for i = 1, #text do
    local c = text:sub(i, i)
    if start then c = c:upper() end
    start = c == " "
    result = result .. c
  end
  return result
end

function Letter:value_of(name)
  for i = 1, #self.names do
    if self.names[i] == name then
      if name == "name" or name == "town" then return self:capitals(self.values[i]) end
      return self.values[i]
    end
  end
  return "?"
end

function Letter:write()
  local text = self.template
  local at = text:find("{", 1, true)
  while at do
    local behind = text:find("}", at, true)
    text = text:sub(1, at - 1) .. self:value_of(text:sub(at + 1, behind - 1)) .. text:sub(behind + 1)
    at = text:find("{", at, true)
  end
  return text
end

local function last_space(text, width)
  for i = width, 1, -1 do
    if text:byte(i) == 32 then return i end
  end
  return width
end

function Letter:wrap(text, width)
  local result, lines = "", 1
  while #text > width do
    local cut = last_space(text, width)
    result = result .. text:sub(1, cut):match("^(.-) *$") .. "\n"
    text = text:sub(cut + 1)
    lines = lines + 1
  end
  return result .. text, lines
end

local letter = setmetatable({}, Letter)
letter.template = "Dear {name}, thank you for your order of {date}. We have sent the {article} to {street} in {town}; " ..
  "it should reach you within three days. If the {article} doesn't please you, {name}, send it back to us."
local length, lines = 0, 0
for i = 1, 25000 do
  letter.names = {"name", "date", "article", "street", "town"}
  letter.values = {"mr miller", i % 28 + 1 .. " May", "lamp number " .. i, "long street " .. i % 90, "york"}
  local text, count = letter:wrap(letter:write(), 40)
  length = length + #text
  lines = lines + count
end
print(length .. " " .. lines)
