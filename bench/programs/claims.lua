-- Amounts are whole cents.
local floor, format = math.floor, string.format

local Claim = {}
Claim.__index = Claim

function Claim.new(class, number, amount, complete)
  return setmetatable({number = number, state = "received", history = "", amount = amount, paid = 0,
    complete = complete}, class)
end

function Claim:enter(next, note)
  self.state = next
  self.history = self.history .. next .. ": " .. note .. "; "
end

function Claim:share() return 10 end

function Claim:on_received()
  if self.complete then
    self:enter("checked", "papers are complete")
  else
    self:enter("waiting", "asked for papers")
  end
end

function Claim:on_waiting()
  self.complete = true
  self:enter("received", "papers have come")
end

function Claim:on_checked()
  if self.amount < 10000 then
    self:enter("closed", "below the excess")
  else
    self:enter("approved", format("%.2f", self.amount / 100))
  end
end

function Claim:on_approved()
  self.paid = floor((self.amount - 10000) * self:share() / 10 + 0.5)
  self:enter("closed", "paid " .. format("%.2f", self.paid / 100))
end

local Car = setmetatable({}, Claim)
Car.__index = Car

function Car:on_checked()
  if self.amount > 50000 and not self.inspected then
    self:enter("inspection", "expert is sent")
  else
    Claim.on_checked(self)
  end
end

function Car:on_inspection()
  self.inspected = true
  self.amount = floor(self.amount * 9 / 10 + 0.5)
  self:enter("checked", "expert has seen claim " .. self.number)
end

local Travel = setmetatable({}, Claim)
Travel.__index = Travel

function Travel:share()
  if self.amount > 60000 then return 5 end
  return 8
end

local classes = {Car, Travel, Claim}
local steps, refused, paid, letters = 0, 0, 0, 0
for i = 1, 60000 do
  local claim = Claim.new(classes[i % 3 + 1], i, 4000 + i * 37 % 900 * 100 + 25, i % 6 ~= 0)
  while claim.state ~= "closed" do
    claim["on_" .. claim.state](claim)
    steps = steps + 1
  end
  paid = paid + claim.paid
  if claim.paid == 0 then refused = refused + 1 end
  letters = letters + #claim.history
end
print(format("%d %d %.2f %d", steps, refused, paid / 100, letters))
