-- Amounts are whole cents.
local floor, format = math.floor, string.format

local function round(x) return floor(x + 0.5) end

local Member = {balance = 0, pension = 0}
Member.__index = Member

function Member:interest(year)
  if year < 2009 then return round(self.balance * 325 / 10000) end
  return round(self.balance * 125 / 10000)
end

function Member:withdraw(amount)
  if amount > self.balance / 2 or self.pension > 0 then
    error({message = self.name .. " can't have " .. format("%.2f", amount / 100)})
  end
  self.balance = self.balance - amount
end

function Member:closeyear(year)
  local entry = {year = year, interest = self:interest(year)}
  if self.pension > 0 then
    entry.paid = -12 * self.pension
  else
    entry.paid = 12 * round(self.salary * 186 / 1000)
    self.salary = round(self.salary * 1021 / 1000)
  end
  self.balance = self.balance + entry.interest + entry.paid
  entry.balance = self.balance
  table.insert(self.years, entry)
end

-- The last three years.
function Member:statement()
  local text = self.number .. " " .. self.name .. ":"
  for i = math.max(1, #self.years - 2), #self.years do
    local entry = self.years[i]
    text = text .. format(" %d %.2f + %.2f = %.2f;", entry.year, entry.paid / 100, entry.interest / 100, entry.balance / 100)
  end
  return text
end

local Official = setmetatable({}, Member)
Official.__index = Official

function Official:interest(year)
  return math.max(Member.interest(self, year), round(self.balance * 2 / 100))
end

local Fund = {}
Fund.__index = Fund

-- A record has number, name, birthday and salary.
function Fund:enter(record, official)
  local number, first, last, year, month, day, salary = record:match("^(%d+);(%S+) ([^;]+);(%d+)-(%d+)-(%d+);(.+)$")
  local member = {
    number = tonumber(number),
    name = last:match("%S+$") .. ", " .. first,
    born = os.time({year = year, month = month, day = day, hour = 12}),
    salary = round(tonumber(salary) * 100),
    years = {}
  }
  table.insert(self.members, setmetatable(member, official and Official or Member))
end

function Fund:retired(member)
  member.pension = round(member.balance / 204)
  self.promised = self.promised + member.pension
  self.pensioners = self.pensioners + 1
end

-- All statements of the year in one letter to the printer.
function Fund:closeyear(year)
  local letter = {}
  local newyearseve = os.time({year = year, month = 12, day = 31, hour = 12})
  for i, member in ipairs(self.members) do
    if (i + year) % 20 == 0 then
      if not pcall(member.withdraw, member, 1500000) then self.refused = self.refused + 1 end
    end
    member:closeyear(year)
    if member.pension == 0 and (newyearseve - member.born) / 86400 > 23741 then self:retired(member) end
    letter[i] = member:statement() .. "\n"
  end
  return table.concat(letter)
end

function Fund:summary()
  return format("%d pensions of %.2f, %d withdrawals refused", self.pensioners, self.promised / 100, self.refused)
end

local fund = setmetatable({members = {}, promised = 0, pensioners = 0, refused = 0}, Fund)
local names = {"Anna Berg", "Paul Stone", "Rita van Dam", "Igor Lund", "Mary Ash"}
for i = 1, 600 do
  local record = 4000 + i .. ";" .. names[i % 5 + 1] .. ";" .. 1935 + i * 7 % 40 .. "-05-17;" .. 1800 + i * 131 % 2900 .. ".40"
  fund:enter(record, i % 3 == 0)
end
local letters = 0
for year = 1996, 2025 do letters = letters + #fund:closeyear(year) end
print(letters .. " letters, " .. fund:summary())
print(fund.members[77]:statement())
print(fund.members[99]:statement())
