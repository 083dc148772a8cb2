local Element = {}
Element.__index = Element

function Element.new(name, text)
  return setmetatable({name = name, text = text, children = {}}, Element)
end

function Element:add(name, text)
  local child = Element.new(name, text)
  self.children[#self.children + 1] = child
  return child
end

function Element:find(wanted)
  for _, child in ipairs(self.children) do
    if child.name == wanted then return child end
  end
end

function Element:write()
  local parts = {"<" .. self.name .. ">" .. self.text:gsub("&", "&amp;"):gsub("<", "&lt;")}
  for _, child in ipairs(self.children) do parts[#parts + 1] = child:write() end
  return table.concat(parts) .. "</" .. self.name .. ">"
end

-- The element that begins at this place, and the place behind it.
local function read(source, place)
  local stop = source:find(">", place, true)
  local name = source:sub(place + 1, stop - 1)
  place = source:find("<", stop, true)
  local text = source:sub(stop + 1, place - 1):gsub("&lt;", "<"):gsub("&amp;", "&")
  local result = Element.new(name, text)
  while source:sub(place + 1, place + 1) ~= "/" do
    result.children[#result.children + 1], place = read(source, place)
  end
  return result, source:find(">", place, true) + 1
end

local letters, weight, copy = 0, 0, nil
for i = 1, 4000 do
  local delivery = Element.new("delivery", "")
  delivery:add("number", tostring(i))
  delivery:add("sender", "Smith & Sons <" .. i % 40 .. ">")
  for j = 1, 5 do
    local parcel = delivery:add("parcel", "")
    parcel:add("weight", tostring(i * j % 30 + 1))
    parcel:add("contents", "spare parts, box " .. j)
  end
  local text = delivery:write()
  letters = letters + #text
  copy = read(text, 1)
  if copy:find("sender").text ~= delivery:find("sender").text then print("wrong sender") end
  for _, child in ipairs(copy.children) do
    if child.name == "parcel" then weight = weight + tonumber(child:find("weight").text) end
  end
end
print(letters .. " " .. weight .. " " .. copy:find("sender").text)
