local Listener = {}
Listener.__index = Listener
function Listener:changed(amount) self.seen = self.seen + 1 end
function Listener:refresh() self.last = "refreshed" end
function Listener:told(what, amount)
  self.last = what
  return 1
end

local Alarm = setmetatable({}, Listener)
Alarm.__index = Alarm
function Alarm:changed(amount) if amount < 0 then self.last = "low" end end

local Stock = {}
Stock.__index = Stock

function Stock:register(who)
  local i = 1
  while i <= #self.listeners and self.listeners[i].valid do i = i + 1 end
  self.listeners[i] = who
end

function Stock:change(by)
  self.amount = self.amount + by
  for i = 1, #self.listeners do
    local listener = self.listeners[i]
    if listener.valid then
      listener["changed"](listener, by)
      self.told = self.told + listener["told"](listener, "stock", self.amount)
      local event = listener["refresh"]
      if event then
        event(listener)
        self.told = self.told + 1
      end
      self.told = self.told + 1
    end
  end
end

local function new(class) return setmetatable({valid = true, seen = 0, last = ""}, class) end

local stock, listeners = setmetatable({amount = 100, told = 0, listeners = {}}, Stock), {}
for i = 1, 10 do
  listeners[i] = new(i % 3 == 0 and Alarm or Listener)
  stock:register(listeners[i])
end
for i = 1, 150000 do
  stock:change(i % 7 - 3)
  if i % 1000 == 0 then
    local at = i / 1000 % 10 + 1
    listeners[at].valid = false
    listeners[at] = new(Listener)
    stock:register(listeners[at])
  end
end
local sum = 0
for i = 1, 10 do sum = sum + listeners[i].seen end
print(sum .. " " .. stock.told)
