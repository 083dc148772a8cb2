-- Amounts are whole cents, rates tenths of a percent. Dates are tables with their day number.
local floor, format = math.floor, string.format

local function date(year, month, day)
  local y, m = year, month - 3
  if m < 0 then y, m = y - 1, m + 12 end
  local number = 365 * y + y // 4 - y // 100 + y // 400 + (153 * m + 2) // 5 + day
  return {year = year, month = month, day = day, number = number}
end

local function nextmonth(d)
  if d.month == 12 then return date(d.year + 1, 1, d.day) end
  return date(d.year, d.month + 1, d.day)
end

local Loan = {}
Loan.__index = Loan

function Loan:plan(amount)
  local before = self.start
  while self.rest > 0 do
    local due = nextmonth(before)
    local interest = floor(self.rest * self.rate * (due.number - before.number) / 365000 + 0.5)
    local paid = amount
    if due.month == 12 then paid = paid + 50000 end
    if paid > self.rest + interest then paid = self.rest + interest end
    self.rest = self.rest - (paid - interest)
    self.instalments[#self.instalments + 1] = {due = due, paid = paid, interest = interest}
    before = due
  end
end

function Loan:interest()
  local sum = 0
  for _, item in ipairs(self.instalments) do sum = sum + item.interest end
  return sum
end

function Loan:finish() return self.instalments[#self.instalments].due end

function Loan:report()
  local lines, paid = {}, 0
  for i, item in ipairs(self.instalments) do
    paid = paid + item.paid
    local due = item.due
    if due.month == 12 or i == #self.instalments then
      lines[#lines + 1] = format("%02d.%02d.%04d: %.2f\n", due.day, due.month, due.year, paid / 100)
      paid = 0
    end
  end
  return table.concat(lines)
end

local months, interest, letters, last = 0, 0, 0, date(1900, 1, 1)
for i = 1, 4000 do
  local loan = setmetatable({rest = 500000 + i % 50 * 25000, rate = 30 + i % 7 * 5,
    start = date(2015 + i % 9, i % 12 + 1, 15), instalments = {}}, Loan)
  loan:plan(18000 + i % 5 * 4000)
  months = months + #loan.instalments
  interest = interest + loan:interest()
  letters = letters + #loan:report()
  if loan:finish().number > last.number then last = loan:finish() end
end
print(format("%d %.2f %d %04d-%02d-%02d", months, interest / 100, letters, last.year, last.month, last.day))
