local function wordcap(text)
  return (text:lower():gsub("%f[^%s\0]%l", string.upper))
end

local function clean(text)
  return wordcap((text:match("^ *(.-) *$"):gsub("  +", " ")))
end

local Address = {}
Address.__index = Address

function Address:parse(line)
  local name, street, town = line:match("^(.-);(.-);(.*)$")
  self.name = wordcap(name)
  self.street, self.number = clean(street):match("^(.*) (.-)$")
  self.street = self.street:gsub("Str%.$", "Street"):gsub("Rd%.$", "Road")
  self.postcode, self.town = clean(town):match("^(%S*) ?(.*)$")
  return tonumber(self.postcode) ~= nil and #self.postcode == 4
end

function Address:key()
  return self.postcode .. "/" .. self.street:upper() .. "/" .. self.number
end

function Address:label()
  return self.name .. "\n" .. self.street .. " " .. self.number .. "\n" .. self.postcode .. " " .. self.town:upper()
end

local streets = {"High Street", "HIGH STR.", "Station road", "station  rd.", "Mill Lane", "Castle Str."}
local towns = {"4021 Linz", "8010 GRAZ", " 5020  salzburg", "Wien"}
local address = setmetatable({}, Address)
local doubles, faults, size, last = 0, 0, 0, ""
for i = 1, 60000 do
  local line = "miller, ann;" .. streets[i % 6 + 1] .. " " .. i // 2 % 40 + 1 .. "; " .. towns[i // 8 % 4 + 1]
  if address:parse(line) then
    local key = address:key()
    if key == last then doubles = doubles + 1 end
    last = key
    size = size + #address:label()
  else
    faults = faults + 1
  end
end
print(doubles .. " " .. faults .. " " .. size .. " " .. last)
