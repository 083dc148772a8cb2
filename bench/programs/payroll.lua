-- Amounts are whole cents.
local function round(x) return math.floor(x + 0.5) end

local Employee = {}
Employee.__index = Employee

function Employee.new(class, fields)
  fields.taxes, fields.net, fields.salary = 0, 0, fields.salary or 0
  return setmetatable(fields, class)
end

function Employee:gross() return self.salary end

function Employee:tax(income)
  local result = 0
  if income > 300000 then
    result = (income - 300000) * 38
    income = 300000
  end
  if income > 150000 then
    result = result + (income - 150000) * 24
    income = 150000
  end
  if income > 80000 then result = result + (income - 80000) * 14 end
  return round(result / 100)
end

function Employee:pay(month)
  local amount = self:gross()
  if month == 12 or month % 12 == 0 then amount = amount + self.salary // 2 end
  amount = amount - round(amount * 93 / 1000)
  local due = self:tax(amount)
  self.taxes = self.taxes + due
  self.net = amount - due
end

function Employee:slip()
  return string.format("%s: %.2f (%.2f)", self.name, self.net / 100, self.taxes / 100)
end

local Hourly = setmetatable({}, Employee)
Hourly.__index = Hourly

function Hourly:gross()
  if self.hours > 160 then return round(160 * self.wage + (self.hours - 160) * self.wage * 1.25) end
  return self.hours * self.wage
end

local Sales = setmetatable({}, Employee)
Sales.__index = Sales

function Sales:gross()
  return Employee.gross(self) + round(self.sales * self.rate / 100)
end

local function thousands(cents)
  local text = string.format("%.2f", cents / 100)
  local whole, rest = text:match("^(%d+)(%..*)$")
  whole = whole:reverse():gsub("(%d%d%d)", "%1,"):reverse():gsub("^,", "")
  return whole .. rest
end

local staff, by_department = {}, {0, 0, 0, 0, 0}
for i = 1, 300 do
  local employee
  if i % 3 == 0 then
    employee = Employee.new(Hourly, {wage = 1450 + i % 7 * 100})
  elseif i % 3 == 1 then
    employee = Employee.new(Sales, {salary = 180000, rate = 3})
  else
    employee = Employee.new(Employee, {salary = 250000 + i % 40 * 5500})
  end
  employee.name = "Employee " .. i
  employee.department = i % 5 + 1
  staff[i] = employee
end
local longest = ""
for month = 1, 600 do
  for i, employee in ipairs(staff) do
    employee.hours = 140 + (i + month) % 45
    employee.sales = i * month % 97 * 45000
    employee:pay(month)
    by_department[employee.department] = by_department[employee.department] + employee.net
    if month % 12 == 0 then
      local slip = employee:slip()
      if #slip > #longest then longest = slip end
    end
  end
end
local total = 0
for i = 1, 5 do total = total + by_department[i] end
print(thousands(total) .. " " .. string.format("%.2f", by_department[2] / 100))
print(longest)
